#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "player/corvaplayer/film/film.h"

struct Action {
  enum Kind { kSeek, kPause };

  FilmTime at{};
  Kind kind = kSeek;
  FilmTime time{};  // where a seek leads, or how long a pause lasts
};

struct Options {
  Film film{};
  std::string framesFile{};
  std::string soundFile{};
  std::string textsFile{};
  FilmTime from{};
  double speed = 1;
  std::vector<Action> actions{};  // the earliest first
  std::optional<int64_t> pictures{};
  std::optional<FilmTime> length{};  // how much of the film is played; what a seek skips is not
};

// Throws std::runtime_error, whose text is one line for the user.
Options ParseOptions(std::span<const char* const> arguments);
