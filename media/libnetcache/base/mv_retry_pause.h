#pragma once

#include <algorithm>
#include <chrono>
#include <cstdint>

// The growing pause between tries that fail. A worker spends it waiting on its message queue:
//   handle(mMessages.getMessage(pause.left()));
//   if (pause.isOver()) startDownload();
// One thread.
class MVRetryPause {
 public:
  using Clock = std::chrono::steady_clock;
  static constexpr std::chrono::milliseconds kFirst{100};
  static constexpr std::chrono::milliseconds kLongest{2000};
  // A server that has sent nothing of use so often never will. The pauses between take 3 s.
  static constexpr int32_t kMostUselessAnswers = 6;
  // One that is overloaded or restarts is given as long as a line that has broken down.
  static constexpr std::chrono::seconds kLongestOutage{36};
  // One that refuses the film won't change its mind for long. Nor is one waited for longer that
  // can't be reached when the film is opened: the viewer may take another one.
  static constexpr std::chrono::seconds kLongestRefusal{5};

  // After a failure: twice as long as the last one.
  void begin(Clock::time_point now = Clock::now()) {
    mFirstFailure = std::min(mFirstFailure, now);
    mEnd = now + mNext;
    mNext = std::min(2 * mNext, kLongest);
  }
  // When data has arrived.
  void reset() { *this = {}; }

  Clock::duration left(Clock::time_point now = Clock::now()) const {
    return std::max(mEnd - now, Clock::duration::zero());
  }
  bool isOver(Clock::time_point now = Clock::now()) const { return now >= mEnd; }
  // Whether the failures have gone on for longer than they are waited for.
  bool isVain(std::chrono::seconds longest = kLongestOutage,
              Clock::time_point now = Clock::now()) const {
    return now - mFirstFailure > longest;
  }

 private:
  std::chrono::milliseconds mNext = kFirst;
  Clock::time_point mEnd;
  Clock::time_point mFirstFailure = Clock::time_point::max();
};
