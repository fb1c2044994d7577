/*
 * Runs one read from the command line, writes the bytes to a file or to /dev/null, and prints the
 * size, the time and the bytes from network and disk. It exits with 2 for bad arguments, 1 when
 * reading or writing failed, and 0 otherwise.
 */
#include <chrono>
#include <cstdio>
#include <fstream>

#include "common/osal/zud_log.h"
#include "tools/cache_read/cache_read.h"

int main(int argc, char** argv) {
  const std::optional<ReadRequest> request = ParseArguments({argv + 1, argv + argc});
  if (!request) {
    fputs(
        "usage: cache_read [--cache FOLDER] [--start N] [--length N] [--address A]... "
        "[--out FILE] URL\n",
        stderr);
    return 2;
  }
  const std::string path = request->outFile.empty() ? "/dev/null" : request->outFile;
  std::ofstream out(path, std::ios::binary);
  if (!out) {
    perror(path.c_str());
    return 1;
  }

  ZudLogSetOutput(0);  // the log would bury the result, and the terminal's speed be measured
  const auto start = std::chrono::steady_clock::now();
  const ReadResult result = ReadThroughCache(*request, [&out](std::span<const uint8_t> bytes) {
    // A failed write returns false, which ends the reading early.
    return out.write(reinterpret_cast<const char*>(bytes.data()), std::ssize(bytes)).good();
  });
  // Closing flushes the last bytes, so it comes before the time is taken and before the stream is
  // checked.
  out.close();
  const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;

  printf("size %ld seconds %.3f network %ld disk %ld\n", result.size, time.count(),
         result.networkBytes, result.diskBytes);
  if (!out) perror(path.c_str());
  if (result.error != 0) fprintf(stderr, "cache_read: error %d\n", result.error);
  return result.error == 0 && out ? 0 : 1;
}
