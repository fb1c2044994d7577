// idle_mpv ADDRESS: prints "picture_shown" with the milliseconds that a running mpv takes from the
// address to the first picture. With SECOND...: "seek_ms", from an exact seek to each until it
// plays.

#include <cstdio>
#include <stdexcept>

#include "bench/idle_mpv/first_picture.h"

int main(int argc, char** argv) try {
  using Milliseconds = std::chrono::duration<double, std::milli>;
  if (argc < 2) throw std::runtime_error("usage: idle_mpv ADDRESS [SECOND...]");
  if (argc == 2) {
    std::printf("picture_shown %.1f\n", Milliseconds(TimeToFirstPicture(argv[1])).count());
  } else {
    std::printf("seek_ms %.1f\n",
                Milliseconds(TimeToSeek(argv[1], {argv + 2, argv + argc})).count());
  }
  return 0;
} catch (const std::runtime_error& error) {
  std::fprintf(stderr, "idle_mpv: %s\n", error.what());
  return 1;
}
