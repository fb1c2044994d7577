#pragma once

#include <cstdint>

#include "media/libnetcache/tools/mv_clock.h"

// 0 when no time has passed.
inline double BytesPerSecond(int64_t bytes, int64_t elapsedUs) {
  return elapsedUs > 0 ? static_cast<double>(bytes) * kUsPerSecond / elapsedUs : 0;
}

// Measures a speed over one period after another. It has no lock.
class SpeedWindow {
 public:
  explicit SpeedWindow(int64_t shortestUs) : mShortestUs(shortestUs) {}

  // True when this ends a period, so that there is a new speed.
  bool add(int64_t bytes, int64_t nowUs) {
    mBytes += bytes;
    if (mStartUs == 0) mStartUs = nowUs;
    const int64_t elapsedUs = nowUs - mStartUs;
    if (elapsedUs <= mShortestUs) return false;
    mSpeed = BytesPerSecond(mBytes, elapsedUs);
    mBytes = 0;
    mStartUs = nowUs;
    return true;
  }
  // The period goes on, or the first one begins.
  void dropBytes(int64_t nowUs) {
    mBytes = 0;
    if (mStartUs == 0) mStartUs = nowUs;
  }
  // Bytes per second of the last period.
  double speed() const { return mSpeed; }

 private:
  const int64_t mShortestUs;
  int64_t mStartUs = 0;
  int64_t mBytes = 0;
  double mSpeed = 0;
};
