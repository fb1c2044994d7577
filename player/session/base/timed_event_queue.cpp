/*
 * Fires events one at a time on a thread of its own, by due time and, for equal times, by order of
 * posting. Posting inserts into a sorted queue under mLock; the loop takes the head through
 * awaitDueEvent() and fires it with the lock released, so an event may post or cancel others.
 * start() must come before posting. stop() queues a StopEvent, whose place in the order decides
 * how much still fires.
 */
#include "player/session/base/timed_event_queue.h"

#include <algorithm>

#include "common/osal/clock_time.h"
#include "player/session/base/session_log.h"

namespace MirvoPlayerNS {
namespace {

constexpr const char* kTag = "TimedEventQueue";
// Longest single wait: an event due in 25 s is waited for in steps of 10, 10 and 5 s.
constexpr int64_t kMaxWaitUs = 10'000'000;

}  // namespace

// Fires on the queue's thread, so the loop finds mStopped set at its next check and takes no
// further event.
class TimedEventQueue::StopEvent : public Event {
 public:
  void fire(TimedEventQueue* queue, int64_t) override {
    if (queue) queue->mStopped = true;
  }
};

TimedEventQueue::TimedEventQueue() {
  playerLog(kLogDebug, kTag, "[%s]ZTimedEventQueue()", mName.load());
}

// Does not end the thread. stop() must have joined it, since destroying a joinable std::thread
// terminates the program.
TimedEventQueue::~TimedEventQueue() {
  playerLog(kLogDebug, kTag, "[%s]~ZTimedEventQueue", mName.load());
  playerLog(kLogDebug, kTag, "[%s]~ZTimedEventQueue done", mName.load());
}

// Both hooks run on the new thread, before the first event and after the last. A queue that is
// already running ignores the call.
void TimedEventQueue::start(const char* name, Hook before, Hook after) {
  logTagged("[%s]TimedEventQueue::start enter", orEmpty(name));
  if (mRunning) return;
  // Keeps the pointer and not a copy, so the text must last as long as the queue logs with it.
  if (name) mName = name;
  // Still set from an earlier stop; left so, the new loop would end at once.
  mStopped = false;
  mThread = std::thread(&TimedEventQueue::threadwrapper, this, std::move(before), std::move(after));
  mRunning = true;
  playerLog(kLogDebug, kTag, "[%s]TimedEventQueue::start done", mName.load());
}

// Waits for the thread to end, so it must not be called from an event or hook of this queue.
void TimedEventQueue::stop(bool flush) {
  logTagged("[%s]TimedEventQueue::stop enter flush: %s", mName.load(), flush ? "true" : "flase");
  if (!mRunning) return;
  // INT64_MAX puts the stop behind everything queued, so flushing also waits for events due later.
  // INT64_MIN puts it ahead even of immediate events.
  postTimedEvent(std::make_shared<StopEvent>(), flush ? INT64_MAX : INT64_MIN);
  if (mThread.joinable()) {
    mThread.join();
  } else {
    logTagged("fatal: mThread can't join!!!");
  }
  clearEvents();
  mRunning = false;
  logTagged("[%s]TimedEventQueue::stop done", mName.load());
}

// Returns the event's id, -1 when the queue is not running, or 0 when the event is null or the
// loop has stopped.
int32_t TimedEventQueue::postTimedEvent(EventPtr event, int64_t dueUs) {
  playerLog(kLogVerbose, kTag, "[%s]TimedEventQueue::postTimedEvent enter %" PRId64, mName.load(),
            dueUs);
  if (!mRunning) return -1;
  if (!event) {
    logTagged("[%s]ZTimedEventQueue::postTimedEvent get nullptr", mName.load());
    return 0;
  }
  const std::scoped_lock lock(mLock);
  if (mStopped) {
    playerLog(kLogVerbose, kTag, "TimedEventQueue has stopped.");
    return 0;
  }
  const int32_t id = mNextEventId;
  // Wraps to 1, because 0 marks an event that is not queued.
  mNextEventId = id == INT32_MAX ? 1 : id + 1;
  event->mEventId = id;
  // Strictly greater, so the event lands behind those with the same due time: 5 goes between 5 and
  // 9.
  const auto later = std::ranges::find_if(mQueue, [&](auto& item) { return item.dueUs > dueUs; });
  // The loop may be sleeping until the old head is due and has to look again.
  if (later == mQueue.begin()) mQueueHeadChanged.notify_one();
  mQueue.insert(later, {std::move(event), dueUs});
  mQueueNotEmpty.notify_one();
  playerLog(kLogVerbose, kTag, "[%s]TimedEventQueue::postTimedEvent id(%d) done", mName.load(), id);
  return id;
}

int32_t TimedEventQueue::postImmediateEvent(EventPtr event) {
  // One above the due time that stop(false) uses, so that stop still goes first.
  return postTimedEvent(std::move(event), INT64_MIN + 1);
}

int32_t TimedEventQueue::postEventAtBack(EventPtr event) {
  return postTimedEvent(std::move(event), INT64_MAX);
}

int32_t TimedEventQueue::postEventWithDelay(EventPtr event, int64_t delayUs) {
  if (delayUs < 0) {
    playerLog(kLogDebug, kTag, "[%s]ZTimedEventQueue::postEventWithDelay invalid message",
              mName.load());
    return 0;
  }
  return postTimedEvent(std::move(event), SteadyUs() + delayUs);
}

// The predicate runs with mLock held and must not call the queue.
void TimedEventQueue::cancelEvents(const std::function<bool(const Event&)>& matches,
                                   bool stopAfterFirst) {
  playerLog(kLogVerbose, kTag, "[%s]TimedEventQueue::cancelEvents enter", mName.load());
  const std::scoped_lock lock(mLock);
  for (auto item = mQueue.begin(); item != mQueue.end();) {
    if (!matches(*item->event)) {
      ++item;
      continue;
    }
    if (item == mQueue.begin()) mQueueHeadChanged.notify_one();
    item->event->mEventId = 0;
    item = mQueue.erase(item);
    if (stopAfterFirst) return;
  }
  playerLog(kLogVerbose, kTag, "[%s]TimedEventQueue::cancelEvents done", mName.load());
}

bool TimedEventQueue::cancelEventById(int32_t id) {
  if (id == 0) return false;
  bool found = false;
  // The search ends at the first match, so found holds the verdict on the last event looked at.
  cancelEvents([&](const Event& event) { return found = event.eventId() == id; }, true);
  return found;
}

void TimedEventQueue::clearEvents() {
  const std::scoped_lock lock(mLock);
  playerLog(kLogVerbose, kTag, "[%s]TimedEventQueue::clearEvents enter, count:%zu", mName.load(),
            mQueue.size());
  mQueue.clear();
}

void TimedEventQueue::threadwrapper(const Hook& before, const Hook& after) {
  if (before) before();
  while (const EventPtr event = awaitDueEvent()) event->fire(this, SteadyUs());
  logTagged("[%s]ZTimedEventQueue Loop thread exit", mName.load());
  if (after) after();
  playerLog(kLogDebug, kTag, "[%s] threadwrapper exit", mName.load());
}

TimedEventQueue::EventPtr TimedEventQueue::awaitDueEvent() {
  std::unique_lock lock(mLock);
  while (!mStopped) {
    mQueueNotEmpty.wait(lock, [&] { return !mQueue.empty(); });
    const int64_t dueUs = mQueue.front().dueUs;
    const int64_t nowUs = SteadyUs();
    // INT64_MAX is no time to wait for: such an event fires as soon as it reaches the head.
    if (dueUs > nowUs && dueUs != INT64_MAX) {
      mQueueHeadChanged.wait_for(lock,
                                 std::chrono::microseconds(std::min(dueUs - nowUs, kMaxWaitUs)));
      // Starts over, because the head may have been replaced or cancelled during the wait.
      continue;
    }
    EventPtr event = std::move(mQueue.front().event);
    mQueue.pop_front();
    event->mEventId = 0;
    return event;
  }
  return nullptr;
}

void TimedEventQueue::logTagged(const char* format, ...) const {
  va_list arguments;
  va_start(arguments, format);
  playerLogTaggedV(mLogBase, mLogBase ? mLogBase->sessionLogId() : -1, kLogError, kTag, format,
                   arguments);
  va_end(arguments);
}

}  // namespace MirvoPlayerNS
