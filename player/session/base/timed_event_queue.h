#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <list>
#include <memory>
#include <mutex>
#include <thread>

namespace MirvoPlayerNS {

class ZlogBase;

// One thread that fires events when they come due; equal times in the order of posting. Times are
// microseconds of the steady clock. Any thread may post, cancel and clear, also a firing event.
class TimedEventQueue {
 public:
  class Event {
   public:
    virtual ~Event() = default;
    virtual void fire(TimedEventQueue* queue, int64_t nowUs) = 0;
    // 0 while it is in no queue.
    int32_t eventId() const { return mEventId; }

   private:
    friend TimedEventQueue;
    std::atomic<int32_t> mEventId = 0;
  };
  using EventPtr = std::shared_ptr<Event>;
  using Hook = std::function<void()>;

  TimedEventQueue();
  // The owner stops the queue first.
  ~TimedEventQueue();

  void attachLogBase(ZlogBase* logBase) { mLogBase = logBase; }
  // `name` must stay alive. The hooks run on the thread, before its first event and after its last.
  void start(const char* name, Hook before = {}, Hook after = {});
  // With `flush` every pending event fires first, each at its time. Never from the queue's thread.
  void stop(bool flush);

  // The event's id; -1 while the queue does not run, 0 when the event is refused.
  int32_t postTimedEvent(EventPtr event, int64_t dueUs);
  int32_t postImmediateEvent(EventPtr event);
  int32_t postEventAtBack(EventPtr event);
  int32_t postEventWithDelay(EventPtr event, int64_t delayUs);

  // These miss an event that is being fired.
  void cancelEvents(const std::function<bool(const Event&)>& matches, bool stopAfterFirst);
  bool cancelEventById(int32_t id);
  void clearEvents();

 private:
  class StopEvent;
  struct QueueItem {
    EventPtr event;
    int64_t dueUs;
  };

  void threadwrapper(const Hook& before, const Hook& after);
  // Null when the queue was stopped.
  EventPtr awaitDueEvent();
  [[gnu::format(printf, 2, 3)]] void logTagged(const char* format, ...) const;

  std::thread mThread;
  std::list<QueueItem> mQueue;  // by due time
  std::mutex mLock;
  std::condition_variable mQueueNotEmpty;
  std::condition_variable mQueueHeadChanged;
  int32_t mNextEventId = 1;
  std::atomic<bool> mRunning = false;
  std::atomic<bool> mStopped = false;
  std::atomic<const char*> mName = "";
  ZlogBase* mLogBase = nullptr;
};

}  // namespace MirvoPlayerNS
