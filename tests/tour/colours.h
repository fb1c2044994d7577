#pragma once

#include <algorithm>

#include "tests/desktop/picture.h"

// What a viewer tells apart.
namespace tour {

using desktop::Colour;

// The windows and the placeholders of pictures are grey.
inline bool isColourful(Colour c) {
  return std::max({c.red, c.green, c.blue}) - std::min({c.red, c.green, c.blue}) > 25;
}
inline bool isRed(Colour c) { return c.red > 180 && c.green < 70 && c.blue < 70; }
inline bool isOrange(Colour c) {
  return c.red > 180 && c.green > 100 && c.green < 190 && c.blue < 90;
}
inline bool isYellow(Colour c) { return c.red > 180 && c.green > 180 && c.blue < 70; }
inline bool isWhite(Colour c) { return c.red > 180 && c.green > 180 && c.blue > 180; }
inline bool isButtonBlue(Colour c) { return c.red < 80 && c.green > 110 && c.blue > 220; }

}  // namespace tour
