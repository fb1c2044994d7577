#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>

#include "player/session/base/timed_event_queue.h"

namespace MirvoPlayerNS {

// One pending timed event of a session. It is used under the session's lock, and its body runs
// under that lock, but only if it was not cancelled or restarted meanwhile.
class SessionTimer {
 public:
  struct Home {
    TimedEventQueue& queue;
    std::recursive_mutex& lock;
  };

  explicit SessionTimer(Home home) : mHome(home) {}
  SessionTimer(const SessionTimer&) = delete;
  SessionTimer& operator=(const SessionTimer&) = delete;

  void start(int64_t delayUs, std::function<void()> body);
  // The last body once more.
  void again(int64_t delayUs);
  void cancel();
  // False while its body runs.
  bool pending() const { return mEvent != nullptr; }

 private:
  class Shot;

  Home mHome;
  std::function<void()> mBody;
  TimedEventQueue::EventPtr mEvent;
};

// Counts how long an item has been preparing.
class PrepareWatch {
 public:
  explicit PrepareWatch(SessionTimer::Home home) : mTimer(home) {}

  // `check` calls tick(), and again() to go on.
  void start(std::function<void()> check);
  // Whether the limit is reached now.
  bool tick(int limitUs);
  void again() { mTimer.again(kPeriodUs); }
  void cancel();
  int elapsedUs() const { return mElapsedUs; }

 private:
  static constexpr int kPeriodUs = 500'000;

  SessionTimer mTimer;
  int mElapsedUs = 0;
};

}  // namespace MirvoPlayerNS
