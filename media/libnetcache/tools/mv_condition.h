#pragma once

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <mutex>

// The cache's condition variable, on the steady clock. Unlike CCondition it never unwinds the
// waiting thread: readers wait here from within callbacks of C libraries.
class MVCondition {
 public:
  using Lock = std::unique_lock<std::mutex>;

  // Without `ready` a wait may end for no reason.
  int32_t wait(Lock& lock) {
    mCondition.wait(lock);
    return 0;
  }
  template <class Ready>
  int32_t wait(Lock& lock, Ready ready) {
    mCondition.wait(lock, ready);
    return 0;
  }

  // -1 when the time ran out, else 0.
  int32_t waitRelative(Lock& lock, std::chrono::nanoseconds time) {
    return mCondition.wait_for(lock, time) == std::cv_status::timeout ? -1 : 0;
  }
  template <class Ready>
  int32_t waitRelative(Lock& lock, std::chrono::nanoseconds time, Ready ready) {
    return mCondition.wait_for(lock, time, ready) ? 0 : -1;
  }

  void signal() { mCondition.notify_one(); }
  void signalAll() { mCondition.notify_all(); }

 private:
  std::condition_variable mCondition;
};
