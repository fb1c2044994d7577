#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <mutex>

#include "common/osal/clock_time.h"

// A stopwatch that counts only while it runs. Times are seconds. One thread at a time.
class TimerInternal {
 public:
  // Starts anew, unless it is paused.
  void start();
  void pause();
  void resume();
  // Ends it; 0 when it is idle.
  double duration();
  double currentDuration() const;

  // Of the last start, since 1970.
  double begin() const { return mBegin; }
  double end() const { return 0; }

  // In microseconds. A test may put a clock of its own here.
  static inline std::function<int64_t()> now = SteadyUs;

 private:
  enum class State { kIdle, kRunning, kPaused };

  State mState = State::kIdle;
  double mBegin = 0;
  int64_t mStretchStartUs = 0;
  double mEarlierStretches = 0;
};

// Stopwatches by their type, each made at its first use.
class MXEngineStatisticsTimer {
 public:
  void startTimerOfType(uint64_t type) { p_timerOfType(type).start(); }
  void pauseTimerOfType(uint64_t type) { p_timerOfType(type).pause(); }
  void resumeTimerOfType(uint64_t type) { p_timerOfType(type).resume(); }
  double durationOfTimerType(uint64_t type) { return p_timerOfType(type).duration(); }
  double currentDurationOfTimerType(uint64_t type) { return p_timerOfType(type).currentDuration(); }
  double beginOfTimerType(uint64_t type) { return p_timerOfType(type).begin(); }
  double endOfTimerType(uint64_t type) { return p_timerOfType(type).end(); }

 private:
  TimerInternal& p_timerOfType(uint64_t type);

  std::mutex mLock;
  std::map<uint64_t, TimerInternal> timerCatalog;
};
