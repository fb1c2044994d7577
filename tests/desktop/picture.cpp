#include "tests/desktop/picture.h"

#include <algorithm>
#include <string>

#include "tests/support/child_process.h"

namespace desktop {

int Picture::count(ColourTest matches) const {
  return static_cast<int>(std::ranges::count_if(pixels, matches));
}

double Picture::share(ColourTest matches) const {
  return pixels.empty() ? 0 : count(matches) / static_cast<double>(pixels.size());
}

int Picture::leftmost(ColourTest matches) const {
  int column = width;
  for (int i = 0; i < std::ssize(pixels); ++i) {
    if (matches(pixels[i])) column = std::min(column, i % width);
  }
  return column;
}

void Picture::savePng(const std::filesystem::path& file) const {
  if (pixels.empty()) return;
  const std::string size = std::to_string(width) + "x" + std::to_string(pixels.size() / width);
  support::ChildProcess ffmpeg(
      {"ffmpeg", "-y", "-f", "rawvideo", "-pix_fmt", "rgb24", "-s", size, "-i", "-", file}, ".");
  ffmpeg.write({reinterpret_cast<const char*>(pixels.data()), pixels.size() * sizeof(Colour)});
  ffmpeg.closeInput();
  ffmpeg.wait();
}

}  // namespace desktop
