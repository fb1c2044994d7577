#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>

#include "media/modules/sourcer/buffer_limits.h"

// How long a live stream loads after a stall. It comes no faster than it plays, so the viewer waits
// for each second that it is to load. Only where it soon stalls again is more worth the wait.
// Times are milliseconds.
class LiveRefill {
 public:
  // `inParts`: seconds of it come at once, and the next ones as much later. Played at once, they
  // are over just before.
  explicit LiveRefill(bool inParts) : mInParts(inParts) {}

  void Begin(const BufferLimits& limits, int64_t now) {
    const bool soon = mBegan && now - *mBegan < kSoon;
    mWanted = std::min(soon ? 2 * mWanted : limits.first, limits.high);
    mBegan = now;
    mBackSince.reset();
  }
  bool IsEnough(int64_t buffered, int64_t now) {
    if (buffered > 0 && !mBackSince) mBackSince = now;
    return buffered > mWanted && (!mInParts || now - *mBackSince >= mWanted);
  }

 private:
  static constexpr int64_t kSoon = 60000;

  const bool mInParts;
  int32_t mWanted = 0;
  std::optional<int64_t> mBegan;
  std::optional<int64_t> mBackSince;
};
