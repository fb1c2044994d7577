#pragma once

#include <filesystem>
#include <vector>

namespace desktop {

struct Point {
  int x = 0, y = 0;
};

struct Area {
  int x = 0, y = 0, width = 0, height = 0;

  Point centre() const { return {x + width / 2, y + height / 2}; }
  bool operator==(const Area&) const = default;
};

struct Colour {
  unsigned char red = 0, green = 0, blue = 0;

  bool operator==(const Colour&) const = default;
};

using ColourTest = bool (*)(Colour);

// Part of the screen, as it was at one moment.
struct Picture {
  int width = 0;
  std::vector<Colour> pixels;  // row by row; none of a window that has gone

  bool operator==(const Picture&) const = default;

  int count(ColourTest matches) const;
  // Of all pixels, from 0 to 1.
  double share(ColourTest matches) const;
  // The first column with such a pixel, or the width.
  int leftmost(ColourTest matches) const;
  void savePng(const std::filesystem::path& file) const;
};

}  // namespace desktop
