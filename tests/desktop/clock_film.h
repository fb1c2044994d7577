#pragma once

#include <filesystem>
#include <optional>

#include "tests/desktop/screen.h"

// Long films whose picture tells which of them it is, and where: a row of green cells on dark blue
// is a binary number.
namespace desktop {

constexpr int kClockFilmSeconds = 600;

struct ClockReading {
  int film = 0;
  double seconds = 0;
};

// `film` is from 1 to 15.
std::filesystem::path clockFilm(int film);
// Nothing unless such a film fills the window.
std::optional<ClockReading> readClock(const Screen& screen, WindowId window);
bool isClockGround(Colour colour);

}  // namespace desktop
