#pragma once

#include <cstdint>
#include <mutex>

namespace mxget {

/// Tells when it is of no more use to ask a server again: after four attempts in a row, and half a
/// minute of ticks, that have brought no new byte. Any thread may call.
class retry_limit {
 public:
  static constexpr int kAttempts = 4;
  static constexpr int kTicks = 30;

  /// Time is counted in the task's ticks, so that a pause or a wait for a slot uses up none.
  void tick() {
    const std::scoped_lock lock(mLock);
    if (mAttempts > 0) ++mTicks;
  }

  /// Takes note of an attempt that has ended with this many bytes of the video stored.
  [[nodiscard]] bool is_reached(int64_t stored) {
    const std::scoped_lock lock(mLock);
    const bool fruitless = stored == mStored;
    if (fruitless && (++mAttempts < kAttempts || mTicks < kTicks)) return false;
    mStored = stored;
    mTicks = mAttempts = 0;
    return fruitless;
  }

  void reset(int64_t stored) {
    const std::scoped_lock lock(mLock);
    mStored = stored;
    mTicks = mAttempts = 0;
  }

 private:
  std::mutex mLock;
  int64_t mStored = 0;
  int mAttempts = 0;   // since `mStored` last changed
  int64_t mTicks = 0;  // since the first of those
};

}  // namespace mxget
