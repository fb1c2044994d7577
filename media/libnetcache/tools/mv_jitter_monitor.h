#pragma once

#include <cstdint>
#include <mutex>

#include "media/libnetcache/tools/mv_clock.h"

// Finds the periods in which a download is slow. Any thread: a loader feeds it from the transfer's
// thread and resets it from its own.
class MVJitterMonitor {
 public:
  // The shortest period that is reported.
  void setDurationThreshold(int32_t ms);
  // Speeds up to this one are low.
  void setLowSpeedThreshold(int32_t kbps);

  // Counted while a period runs or is paused.
  void addIncome(int64_t bytes);
  // For a new download.
  void reset();
  // Takes a speed sample, in bytes per second; `pause` while the loader rests, which doesn't count.
  // True when it ends a period that was long enough: the outputs then tell of it.
  bool check(bool pause, int64_t* durationMs, int64_t* incomeBytes, double speed,
             int64_t nowUs = mv_steady_us());

 private:
  // These need mLock.
  void pauseTimer(int64_t nowUs);
  bool reportPeriod(int64_t nowUs, int64_t* durationMs, int64_t* incomeBytes) const;
  void endPeriod();

  std::mutex mLock;      // guards all others
  int64_t mStartUs = 0;  // 0 while no period runs
  int64_t mIncome = -1;  // -1 while none is counted
  int32_t mDurationThresholdMs = 10000;
  int32_t mLowSpeedKbps = 100;
  int64_t mAccumulatedUs = 0;  // of this period, before its last pause
};
