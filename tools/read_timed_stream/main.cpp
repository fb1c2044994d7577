/*
 * Copies a stream from the network cache to a file, from its beginning or from a given time. With
 * START_MS the header and first tags are copied before the seek, and the rest follows them in the
 * same file. Copy reports how reading ended, and the end of the stream counts as success.
 */
#include <algorithm>
#include <array>
#include <cstdio>
#include <fstream>
#include <sstream>

#include "common/osal/big_endian.h"
#include "common/osal/number_text.h"
#include "media/libnetcache/api/mvcache.h"

namespace {
// 0 when all `limit` bytes came, else what ended the reading.
int32_t Copy(int32_t id, std::ostream& out, int64_t limit) {
  std::array<char, 32 * 1024> buffer;
  while (limit > 0) {
    const auto wanted = static_cast<int32_t>(std::min<int64_t>(limit, buffer.size()));
    const int32_t count = mvcache_read(id, buffer.data(), wanted);
    // A stall brings no bytes, so the limit stays and the same read is tried again.
    if (count == MVERR_STALL) continue;
    if (count < 0) return count;
    if (!out.write(buffer.data(), count).flush()) return MVERR_FILE_IO;
    limit -= count;
  }
  return 0;
}

// The FLV header and the first tags: they tell the codecs, and don't come again after a seek.
int32_t CopyBeginning(int32_t id, std::ostream& out) {
  // The file header is 9 bytes and an empty previous tag size of 4. After type and size, a tag has
  // 7 more header bytes, its data and a closing size of 4, hence 11.
  constexpr int32_t kFileHeader = 13, kTypeAndSize = 4, kRestOfTag = 11, kTags = 10;
  int32_t result = Copy(id, out, kFileHeader);
  for (int32_t tag = 0; tag < kTags && result == 0; ++tag) {
    std::ostringstream head;
    result = Copy(id, head, kTypeAndSize);
    if (result != 0) break;
    // Leaves out the type byte. The size bytes 00 01 2C give 300, so 311 more bytes are copied.
    const std::string_view digits = head.view().substr(1);
    const auto size = static_cast<int64_t>(GetBE(digits.data(), digits.size()));
    result = Copy(id, out << head.view(), size + kRestOfTag);
  }
  return result;
}
}  // namespace

int main(int argc, char** argv) {
  if (argc != 4 && argc != 5) {
    fputs("usage: read_timed_stream CACHE_FOLDER URL FILE [START_MS]\n", stderr);
    return 2;
  }
  std::ofstream out(argv[3], std::ios::binary);
  mvcache_init(argv[1], 0, 0, nullptr, 0);
  const int32_t id = mvcache_create_from_uri(argv[2], nullptr);
  int32_t result = mvcache_open(id, false);
  if (result == 0 && argc == 5) {
    result = CopyBeginning(id, out);
    mvcache_read_seek(id, LeadingInteger(argv[4]), 0, 0);
  }
  // This limit is out of reach, so the copy ends with a code: MVERR_EOF after a whole stream.
  if (result == 0) result = Copy(id, out, INT64_MAX);
  mvcache_finish();
  if (result == MVERR_EOF) return 0;
  fprintf(stderr, "read_timed_stream: error %d\n", result);
  return 1;
}
