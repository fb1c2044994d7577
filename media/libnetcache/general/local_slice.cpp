/*
 * Loads a slice from a local file in two ways that share the path taken from the URL.
 * `readLocalUrl` sizes the payload from the file and then appends pieces to it, while
 * `readLocalUrlAsStream` returns the bytes in one vector or none at all.
 */
#include "media/libnetcache/general/local_slice.h"

#include <sys/stat.h>

#include <algorithm>
#include <array>
#include <cstdio>
#include <fstream>
#include <memory>
#include <new>

#include "media/libnetcache/general/controller_log.h"
#include "media/m3u/playlist_url.h"

namespace {
constexpr int32_t kToleratedFailures = 3;

void ReadPieces(FILE* file, int64_t size, SlicePayload& payload) {
  std::array<uint8_t, 32768> piece;
  int64_t done = 0;
  // `failures` isn't reset by a good read: the fourth empty read in the whole file ends the loop.
  for (int32_t failures = 0; done < size;) {
    // The remainder caps the last piece: 40000 bytes are read as 32768 and then 7232.
    const size_t count = fread(piece.data(), 1, std::min(std::ssize(piece), size - done), file);
    payload.append({piece.data(), count});
    done += static_cast<int64_t>(count);
    // End of file and errors stick to the stream, so without this a retry could fail at once.
    clearerr(file);
    if (count > 0 || ++failures <= kToleratedFailures) continue;
    return kSliceLog.log(LOG_INFO,
                         "CMVGeneralLoadController::readLocalUrl,try read data 3 times "
                         "failed[%" PRId64 ",%" PRId64 "]!",
                         size, done);
  }
}
}  // namespace

int64_t readLocalUrl(const std::string& url, SlicePayload& payload,
                     const std::function<void()>& onAllocated) {
  const std::string path = localPathOf(url);
  const std::unique_ptr<FILE, int (*)(FILE*)> file(fopen(path.c_str(), "rbe"), fclose);
  if (!file) {
    kSliceLog.log(LOG_INFO, "CMVGeneralLoadController::readLocalUrl() open failed [%s]",
                  path.c_str());
    return 0;
  }
  struct stat status = {};
  // A failed `fstat` counts as size 0 and leaves by the same way as an empty file.
  const int64_t size = fstat(fileno(file.get()), &status) == 0 ? status.st_size : 0;
  if (size < 1) {
    kSliceLog.log(LOG_INFO, "CMVGeneralLoadController::readLocalUrl() get file size wrong %" PRId64,
                  size);
    return 0;
  }
  if (!payload.allocate(size)) {
    kSliceLog.log(LOG_INFO,
                  "CMVGeneralLoadController::readLocalUrl() malloc playload buffer failed [%s]",
                  path.c_str());
    return 0;
  }
  onAllocated();
  ReadPieces(file.get(), size, payload);
  return size;
}

std::vector<uint8_t> readLocalUrlAsStream(const std::string& url) {
  const std::string path = localPathOf(url);
  std::ifstream file(path, std::ios::binary | std::ios::ate);
  if (!file) {
    kSliceLog.trace("readLocalUrl open local url fail(%d, %s)", 0, path.c_str());
    return {};
  }
  // Opened at its end, the file gives its length as the position, or -1 on failure.
  const std::streamoff length = file.tellg();
  if (length <= 0 || length > INT32_MAX) return {};
  try {
    std::vector<uint8_t> bytes(length);
    // A short read makes the stream false, so a partly filled vector is never returned.
    if (file.seekg(0).read(reinterpret_cast<char*>(bytes.data()), length)) return bytes;
  } catch (const std::bad_alloc&) {
    // The slice fails like one that can't be read.
  }
  return {};
}
