/*
 * Makes a timer with at most one pending event out of the session's timed event queue. A new start
 * cancels the former event, and an event that fires compares itself with the pending one under the
 * lock, so a late one does nothing.
 */
#include "player/session/controller/session_timer.h"

#include "common/osal/saturated.h"

namespace MirvoPlayerNS {

class SessionTimer::Shot : public TimedEventQueue::Event {
 public:
  explicit Shot(SessionTimer& timer) : mTimer(timer) {}

  void fire(TimedEventQueue*, int64_t) override {
    const std::scoped_lock lock(mTimer.mHome.lock);
    // The queue's cancel misses an event that already waits for the lock.
    if (mTimer.mEvent.get() != this) return;
    mTimer.mEvent = nullptr;
    // A copy, since the body may start its timer with another.
    const auto body = mTimer.mBody;
    body();
  }

 private:
  SessionTimer& mTimer;
};

void SessionTimer::start(int64_t delayUs, std::function<void()> body) {
  mBody = std::move(body);
  again(delayUs);
}

void SessionTimer::again(int64_t delayUs) {
  cancel();
  auto event = std::make_shared<Shot>(*this);
  // If the queue gives no positive id, nothing is pending and the body will not run.
  if (mHome.queue.postEventWithDelay(event, delayUs) > 0) mEvent = std::move(event);
}

void SessionTimer::cancel() {
  if (mEvent) mHome.queue.cancelEventById(mEvent->eventId());
  mEvent = nullptr;
}

void PrepareWatch::start(std::function<void()> check) {
  mElapsedUs = 0;
  mTimer.start(kPeriodUs, std::move(check));
}

bool PrepareWatch::tick(int limitUs) {
  // Adds up periods instead of reading a clock: a limit of 1,200,000 is reached at the third tick.
  mElapsedUs = Saturated(int64_t{mElapsedUs} + kPeriodUs);
  return mElapsedUs >= limitUs;
}

void PrepareWatch::cancel() {
  mTimer.cancel();
  mElapsedUs = 0;
}

}  // namespace MirvoPlayerNS
