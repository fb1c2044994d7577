#pragma once

#include <span>
#include <string>
#include <vector>

#include "tests/desktop/picture.h"

namespace soak {

struct Step {
  enum Way { kClick, kPoint, kClose };

  std::string window;     // part of its title, or one of those below
  desktop::Area where;    // anywhere in it
  std::string text = {};  // typed then, and ended with Return
  Way way = kClick;
};

inline constexpr char kAnyPlayWindow[] = "";
inline constexpr char kOpenedWindow[] = "\n";  // the active one, unless it is the main window

// What a viewer does on purpose, and random clicks hardly ever bring about.
struct Errand {
  std::string name;
  std::vector<Step> steps;
};

const std::vector<Errand>& errands();

}  // namespace soak
