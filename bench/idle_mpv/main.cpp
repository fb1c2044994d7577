// idle_mpv ADDRESS: prints "picture_shown" with the milliseconds that a running mpv takes from the
// address to the first picture.

#include <cstdio>
#include <stdexcept>

#include "bench/idle_mpv/first_picture.h"

int main(int argc, char** argv) try {
  if (argc != 2) throw std::runtime_error("usage: idle_mpv ADDRESS");
  const std::chrono::duration<double, std::milli> took = TimeToFirstPicture(argv[1]);
  std::printf("picture_shown %.1f\n", took.count());
  return 0;
} catch (const std::runtime_error& error) {
  std::fprintf(stderr, "idle_mpv: %s\n", error.what());
  return 1;
}
