#pragma once

#include <algorithm>
#include <deque>
#include <memory>
#include <new>
#include <optional>
#include <source_location>
#include <string>
#include <utility>
#include <vector>

#include "common/osal/osal.h"
#include "common/osal/zud_log.h"
#include "media/rezav/base/object.h"

class CQueueBase;
template <class T>
class CQueue;

// What the waits for several queues found.
enum QueueWait : int32_t {
  QUEUE_MSG = 0,   // an item of the main queue, taken out
  QUEUE_DATA = 1,  // a sub queue with data, named in the report
  QUEUE_NONE = 2,
};

struct SDataQueueReport {
  // The sub queue, to take its item with PeekData; null when its items are of another type.
  template <class T>
  CQueue<T>* As() const {
    return dynamic_cast<CQueue<T>*>(queue);
  }

  CQueueBase* queue = nullptr;
  IObject* owner = nullptr;
};

// A main queue and the sub queues attached to it: one lock, one reader that waits for all of them.
struct QueueRing {
  CMutex lock;
  CCondition data;
  std::vector<CQueueBase*> subQueues;
  CQueueBase* current = nullptr;  // the sub queue that is served next in turn
};

// What queues of all items have in common.
class CQueueBase {
 public:
  virtual ~CQueueBase() = default;
  CQueueBase(const CQueueBase&) = delete;
  CQueueBase& operator=(const CQueueBase&) = delete;

  size_t GetDataCnt() const;
  void DumpHook() const {}

  // Main queues:
  // Answers the sender of the item read last. ME_NOT_NOW when it has its answer or gave up.
  int32_t Reply(int32_t value);
  // Nobody will read any more: every waiting and later sender gets `value`.
  void Close(int32_t value);
  // Off, GetMsgEx returns without an item.
  void Enable(bool on);
  void Dump(const char* caller) const;

  // Sub queues; safe while producers put:
  // Joins a main queue without sub queues, else ME_FAILED. Without an argument, goes back to the
  // place it was detached from.
  int32_t Attach(CQueueBase* main = nullptr);
  // The items stay; no reader hears of them until the next Attach.
  int32_t Detach();

 protected:
  using Lock = CCondition::Lock;
  using Time = std::optional<std::chrono::nanoseconds>;
  using Place = std::source_location;

  CQueueBase(CQueueBase* main, IObject* owner, const char* name);
  virtual size_t Count() const = 0;  // called with the ring locked
  // For the constructor and the destructor of CQueue, while Count works.
  void Join();
  void End();

  bool IsMain() const { return mbMain; }
  Lock LockMain(Place at = Place::current()) const {
    ZudAssert(IsMain(), "IsMain()", at);
    return Lock(mRing->lock);
  }
  template <class Work>
  auto WithSub(Work work, Place at = Place::current()) const {
    ZudAssert(!IsMain(), "IsSub()", at);
    const std::scoped_lock attached(mAttachLock);
    const std::scoped_lock ring(mRing->lock);
    return work();
  }
  void SignalData() const { mRing->data.Signal(); }

  template <class Ready>
  int32_t WaitData(Lock& lock, Time time, Ready ready) {
    return time ? mRing->data.WaitRelative(lock, *time, ready) : mRing->data.Wait(lock, ready);
  }
  bool ReportFirst(SDataQueueReport& report) const;
  bool ReportNext(SDataQueueReport& report);
  bool HasData(const CQueueBase& sub) const;

  // Waits until no other send is outstanding. The number of the new one; 0 on a closed queue.
  uint64_t BeginSend(Lock& lock);
  int32_t WaitForReply(Lock& lock, Time time);
  void ReplaceUnread();

  void Trace(const char* step) const;

  uint64_t mRead = 0;  // the send whose item was read last, until it is answered
  bool mbEnabled = true;

 private:
  void Leave();
  int32_t AttachNew(std::shared_ptr<QueueRing> ring);
  int32_t swicthToNextDataQueue(const CQueueBase* current);

  const bool mbMain;
  const std::string mName;
  IObject* const mpOwner;

  std::shared_ptr<QueueRing> mHome;  // the one of the main queue it belongs to
  std::shared_ptr<QueueRing> mRing;  // the one it is in; a detached sub queue is alone
  size_t mPosition = 0;              // in the home ring, while detached
  bool mbDetached = false;
  mutable CMutex mAttachLock;  // guards the last four; taken before the ring's lock

  CCondition mSenders;
  int32_t mnSendMsg = 0;  // senders that wait for their turn
  int32_t mTimeouts = 0;  // sends that timed out and may still be answered
  uint64_t mLastSend = 0;
  uint64_t mOutstanding = 0;  // the send that waits for its reply
  std::optional<int32_t> mReply;
  std::optional<int32_t> mClosed;
};

// Items go through by value. Any thread posts, sends and puts; one thread reads a main queue and
// the sub queues attached to it.
// No queue is ever full: whoever needs a bound asks GetDataCnt before.
// Whoever still waits when a queue is deleted comes back with ME_NOT_NOW, or without an item.
template <class T>
class CQueue : public CQueueBase {
 public:
  // A main queue, or with `main` a sub queue of that one. The owner is told to whoever finds data
  // in the sub queue.
  static std::unique_ptr<CQueue> Create(CQueueBase* main, IObject* owner, const char* name) {
    return std::unique_ptr<CQueue>(new (std::nothrow) CQueue(main, owner, name));
  }
  ~CQueue() override { End(); }

  // Main queues:
  int32_t PostMsg(T item) {
    const Lock lock = LockMain();
    Trace("PostMsg");
    const int32_t result = Put(std::move(item));
    Trace("PostMsg1");
    return result;
  }

  // Blocks until the reader has replied. Not for the reader's own thread.
  int32_t SendMsg(T item) { return Send(std::move(item), std::nullopt, nullptr); }
  // Gives the caller's lock back once the item is queued.
  int32_t SendMsg(T item, std::unique_lock<CMutex>& caller) {
    return Send(std::move(item), std::nullopt, &caller);
  }
  // ME_TIMEOUT when the reply is late. The item is still delivered, unless another send comes
  // before it was read.
  int32_t SendMsgRelative(T item, std::chrono::nanoseconds time) {
    return Send(std::move(item), time, nullptr);
  }

  int32_t GetMsg(T& item) { return Get(item, std::nullopt); }
  int32_t WaitMsg(T& item) { return GetMsg(item); }
  // ME_TIMEOUT when none came in time.
  int32_t WaitMsgRelative(T& item, std::chrono::nanoseconds time) { return Get(item, time); }

  // False when the queue is off.
  bool GetMsgEx(T& item) {
    Lock lock = LockMain();
    const auto ready = [this] { return !mbEnabled || !mItems.empty(); };
    if (WaitData(lock, std::nullopt, ready) != ME_OK || !mbEnabled) return false;
    Take(item);
    return true;
  }

  // Whether there is an item; with `item`, takes it out.
  bool PeekMsg(T* item = nullptr) {
    const Lock lock = LockMain();
    if (mItems.empty()) return false;
    if (item) Take(*item);
    return true;
  }

  // Own items come first, then the first sub queue that has data.
  QueueWait WaitDataMsg(T& item, SDataQueueReport& report) {
    return WaitAny(item, [&] { return ReportFirst(report); });
  }
  // The same, with the sub queues served in turn.
  QueueWait WaitDataMsgCircularly(T& item, SDataQueueReport& report) {
    return WaitAny(item, [&] { return ReportNext(report); });
  }
  // False with an own item, true when `sub` has data.
  bool WaitDataMsgWithSpecifiedQueue(T& item, const CQueueBase& sub) {
    return WaitAny(item, [&] { return HasData(sub); }) == QUEUE_DATA;
  }
  // Does not wait. Without `item`, an own one stays in the queue.
  QueueWait PeekDataMsg(T* item, SDataQueueReport& report) {
    const Lock lock = LockMain();
    if (mItems.empty()) return ReportFirst(report) ? QUEUE_DATA : QUEUE_NONE;
    if (item) Take(*item);
    return QUEUE_MSG;
  }

  // Sub queues:
  int32_t PutData(T item) {
    return WithSub([&] { return Put(std::move(item)); });
  }
  // Takes the next item if there is one.
  bool PeekData(T& item) {
    return WithSub([&] {
      if (mItems.empty()) return false;
      Take(item);
      return true;
    });
  }

 private:
  struct Entry {
    T item;
    uint64_t send;  // 0 for one that was not sent
  };

  CQueue(CQueueBase* main, IObject* owner, const char* name) : CQueueBase(main, owner, name) {
    Join();
  }

  size_t Count() const override { return mItems.size(); }

  int32_t Put(T item) {
    try {
      mItems.push_back({std::move(item), 0});
    } catch (const std::bad_alloc&) {
      return ME_NO_MEMORY;
    }
    SignalData();
    return ME_OK;
  }

  void PutSend(T item, uint64_t send) {
    const auto unread = std::ranges::find_if(mItems, [](const Entry& e) { return e.send != 0; });
    if (unread == mItems.end()) {
      mItems.push_back({std::move(item), send});
    } else {
      *unread = {std::move(item), send};
      ReplaceUnread();
    }
    SignalData();
  }

  int32_t Get(T& item, Time time) {
    Lock lock = LockMain();
    const int32_t result = WaitData(lock, time, [this] { return !mItems.empty(); });
    if (result == ME_OK) Take(item);
    return result;
  }

  void Take(T& item) {
    Entry entry = std::move(mItems.front());
    mItems.pop_front();
    if (entry.send != 0) mRead = entry.send;
    item = std::move(entry.item);
  }

  int32_t Send(T item, Time time, std::unique_lock<CMutex>* caller) {
    Lock lock = LockMain();
    if (const uint64_t send = BeginSend(lock)) PutSend(std::move(item), send);
    if (caller) caller->unlock();
    return WaitForReply(lock, time);
  }

  template <class SubHasData>
  QueueWait WaitAny(T& item, SubHasData subHasData) {
    Lock lock = LockMain();
    Trace("WaitDataMsg");
    const auto ready = [&] { return !mItems.empty() || subHasData(); };
    if (WaitData(lock, std::nullopt, ready) != ME_OK) return QUEUE_NONE;
    if (mItems.empty()) return QUEUE_DATA;
    Take(item);
    return QUEUE_MSG;
  }

  std::deque<Entry> mItems;
};
