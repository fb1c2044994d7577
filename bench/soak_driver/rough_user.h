#pragma once

#include <map>
#include <optional>
#include <random>
#include <string>

#include "bench/soak_driver/errands.h"
#include "tests/desktop/stage.h"

namespace soak {

// Uses the client at random, and now and then runs an errand, which it may leave for something
// else. It stays out of the file choosers, which reach the machine's files.
class RoughUser {
 public:
  // With part of the name of errands, they are all it does.
  RoughUser(desktop::Stage& stage, unsigned seed, const std::string& partOfErrands = {});

  // Does one thing, and tells what.
  std::string act();
  // Runs an errand to its end.
  void finish(const std::string& errand);
  // Closes all windows and opens the main one anew, at its first page.
  void startAtHome();
  // The main window is alone, in the size that errands give it.
  bool isAtHome() const;
  // How often each errand was run, and how often to its end.
  std::string describeErrands() const;

 private:
  struct Runs {
    int begun = 0, finished = 0;
  };

  int upTo(int limit) { return static_cast<int>(mRandom() % std::max(limit, 1)); }
  template <typename Items>
  const auto& oneOf(const Items& items) {
    return items[upTo(static_cast<int>(std::size(items)))];
  }
  // Mostly near the upper and lower edge, where the controls are.
  std::string pointSomewhere();

  void begin(const Errand& errand);
  std::string goOnWithErrand();
  void takeStep(const Step& step);
  void prepareWindow(const Step& step);
  std::optional<desktop::WindowId> findWindow(const std::string& title) const;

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
  std::vector<Errand> mErrands;
  const bool mOnlyErrands;
  desktop::WindowId mWindow = 0;

  const Errand* mErrand = nullptr;  // the one under way
  size_t mNextStep = 0;
  int mTries = 0;  // in vain, since it began
  std::map<std::string, Runs> mRuns;
};

}  // namespace soak
