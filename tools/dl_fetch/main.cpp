/*
 * Fetches one URL into a file from the command line, optionally with breaks, and exits with 0 only
 * if both the download and the writing succeeded.
 */
#include <cstdio>

#include "common/osal/number_text.h"
#include "tools/dl_fetch/fetch.h"

int main(int argc, char** argv) {
  if (argc != 3 && argc != 4) {
    fputs("usage: dl_fetch URL FILE [PACKETS_BETWEEN_BREAKS]\n", stderr);
    return 2;
  }
  FILE* file = fopen(argv[2], "wb");
  if (!file) {
    perror(argv[2]);
    return 1;
  }
  // Static, because the stream uses the buffer until it is closed.
  static char buffer[64 * 1024];
  setvbuf(file, buffer, _IOFBF, sizeof(buffer));
  const int32_t result = Fetch(argv[1], file, argc == 4 ? LeadingInteger(argv[3]) : 0);
  if (result != 0) fprintf(stderr, "dl_fetch: result %d\n", result);
  // Closing writes out what is still buffered, so a full disk may show only here.
  const bool written = !ferror(file) && fclose(file) == 0;
  return result == 0 && written ? 0 : 1;
}
