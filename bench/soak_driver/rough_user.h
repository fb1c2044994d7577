#pragma once

#include <random>
#include <string>

#include "tests/desktop/stage.h"

namespace soak {

// Uses the client at random. It stays out of the file choosers, which reach the machine's files.
class RoughUser {
 public:
  RoughUser(desktop::Stage& stage, unsigned seed) : mStage(stage), mRandom(seed) {}

  // Does one thing, and tells what.
  std::string act();

 private:
  int upTo(int limit) { return static_cast<int>(mRandom() % std::max(limit, 1)); }
  template <typename Items>
  auto oneOf(const Items& items) {
    return items[upTo(static_cast<int>(std::size(items)))];
  }
  // Mostly near the upper and lower edge, where the controls are.
  std::string pointSomewhere();

  std::string click();
  std::string doubleClick();
  std::string drag();
  std::string scroll();
  std::string pressKey();
  std::string typeWord();
  std::string resize();
  std::string close();
  std::string changeWindow();
  std::string openAddress();
  std::string openFile();
  std::string startAgain();

  desktop::Stage& mStage;
  const desktop::Screen& mScreen = mStage.screen();
  std::mt19937 mRandom;
  desktop::WindowId mWindow = 0;
};

}  // namespace soak
