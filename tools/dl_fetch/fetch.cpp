/*
 * Downloads a URL into a file, with one Output shared by both callbacks of the download library.
 * OnEvent writes the data and counts packets, and MustBreak tells the library when to stop. For
 * RTMP, OnEvent also keeps the last chunk header, from which Fetch builds the start line of the
 * next connection.
 */
#include "tools/dl_fetch/fetch.h"

#include <cstring>

#include "media/libnetcache/download/dl_api.h"

namespace {
struct Output {
  FILE* file;
  bool isRtmp;
  int64_t breakEvery;
  int64_t packets = 0;  // of this connection
  DL_ChunkHeader last{-1, -1, -1};

  bool mustBreak() const { return isRtmp && breakEvery > 0 && packets >= breakEvery; }

  std::string startLine() const {
    return DL_RTMP_START_PREFIX + std::to_string(last.timestamp) + '/' +
           std::to_string(last.stream) + '/' + std::to_string(last.chunkIndex);
  }
};

void OnEvent(void*, void* userData, int32_t event, const void* data, int32_t length) {
  if (event != DL_ET_DATA) return;
  Output& output = *static_cast<Output*>(userData);
  // Other streams carry no chunk header: the size is 0, nothing is copied, and the data is written
  // whole.
  const size_t header = output.isRtmp ? sizeof(DL_ChunkHeader) : 0;
  std::memcpy(&output.last, data, header);
  ++output.packets;
  fwrite(static_cast<const char*>(data) + header, 1, length - header, output.file);
}

int32_t MustBreak(void* userData) { return static_cast<Output*>(userData)->mustBreak(); }
}  // namespace

int32_t Fetch(const std::string& url, FILE* file, int64_t breakEvery) {
  Output output{file, url.starts_with("rtmp"), breakEvery};
  DLCurl* handle = DL_CreateHandle();
  int32_t result;
  do {
    // Without this reset mustBreak() would hold at once on the new connection. The last header is
    // kept, as the resumption depends on it.
    output.packets = 0;
    const DL_Strings headers = output.isRtmp ? DL_Strings{output.startLine()} : DL_Strings{};
    result = DL_Download(handle, url, 0, 0, false, OnEvent, &output, headers, MustBreak);
  } while (result == DL_ERR_ABORTED);
  DL_CloseHandle(handle);
  return result;
}
