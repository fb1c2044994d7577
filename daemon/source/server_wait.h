#pragma once

#include <algorithm>
#include <cstdint>
#include <mutex>

namespace mxget {

/// How a source waits for a server that is away, which has no limit. After a few seconds the wait
/// is long; from the attempt after that on, further ones come only now and then, and the rarer the
/// longer it lasts, as each asks the service too. Any thread may call.
class server_wait {
 public:
  /// Of the task's ticks, so that a pause or a wait for a slot uses up none.
  static constexpr int kTicksUntilLong = 3;
  static constexpr int64_t kShortestPause = 10;
  static constexpr int64_t kLongestPause = 60;

  /// True when an attempt is due.
  [[nodiscard]] bool tick() {
    const std::scoped_lock lock(mLock);
    if (mFailing) ++mTicks;
    return mTicksLeft == 0 || --mTicksLeft == 0;
  }

  void count_failure() {
    const std::scoped_lock lock(mLock);
    mFailing = true;
    if (mTicks > kTicksUntilLong)
      mTicksLeft = std::clamp(mTicks / 4, kShortestPause, kLongestPause);
  }

  bool is_long() const {
    const std::scoped_lock lock(mLock);
    return mTicks >= kTicksUntilLong;
  }

  void ask_at_next_tick() {
    const std::scoped_lock lock(mLock);
    mTicksLeft = 0;
  }

  void end() {
    const std::scoped_lock lock(mLock);
    mFailing = false;
    mTicks = mTicksLeft = 0;
  }

 private:
  mutable std::mutex mLock;
  bool mFailing = false;
  int64_t mTicks = 0;      // since the first failure
  int64_t mTicksLeft = 0;  // until the next attempt
};

}  // namespace mxget
