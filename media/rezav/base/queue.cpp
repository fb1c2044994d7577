/*
 * Implements what queues share whatever their items are: the exchange between a sender and the
 * reader, and the membership of sub queues in a ring. BeginSend numbers a send, taking its item
 * copies the number to mRead, and Reply compares that with mOutstanding before it wakes the
 * sender. Only one send is outstanding at a time. The ring's lock guards items, counters and
 * replies of the queues in it. A sub queue can change rings, so mAttachLock is taken first to keep
 * mRing fixed while that ring's lock is held.
 */
#include "media/rezav/base/queue.h"

namespace {
constexpr const char* kTag = "fw_base_queue";

unsigned Low(const void* address) {
  return static_cast<unsigned>(reinterpret_cast<uintptr_t>(address));
}
}  // namespace

CQueueBase::CQueueBase(CQueueBase* main, IObject* owner, const char* name)
    : mbMain(!main),
      mName(name ? name : ""),
      mpOwner(owner),
      mHome(main ? main->mRing : std::make_shared<QueueRing>()),
      mRing(mHome) {}

void CQueueBase::Join() {
  if (IsMain()) return;
  const std::scoped_lock lock(mRing->lock);
  mRing->subQueues.push_back(this);
}

size_t CQueueBase::GetDataCnt() const {
  const std::scoped_lock attached(mAttachLock);
  const std::scoped_lock ring(mRing->lock);
  return Count();
}

uint64_t CQueueBase::BeginSend(Lock& lock) {
  ++mnSendMsg;
  struct Waiting {
    int32_t& senders;
    ~Waiting() { --senders; }
  } waiting{mnSendMsg};
  if (mOutstanding != 0) Trace("SendMsg4");
  // Closing ends this wait too, so mClosed is tested before a number is given out. The 0 returned
  // then tells Send not to queue the item.
  mSenders.Wait(lock, [this] { return mOutstanding == 0 || mClosed; });
  if (mClosed) return 0;
  Trace("SendMsg");
  mReply.reset();
  return mOutstanding = ++mLastSend;
}

int32_t CQueueBase::WaitForReply(Lock& lock, Time time) {
  // Reached with a closed queue only when BeginSend gave no number, as the lock is held in
  // between. Returning before Done exists keeps this sender from clearing the number of another
  // send that still waits.
  if (mClosed) return *mClosed;

  // The next sender may go on however this wait ends, also when the thread is told to exit.
  struct Done {
    CQueueBase& queue;
    ~Done() {
      queue.mOutstanding = 0;
      queue.mSenders.SignalAll();
    }
  } done{*this};

  Trace("SendMsg2");
  Trace("SendMsg3");
  const auto answered = [this] { return mReply || mClosed; };
  if (!time) {
    mSenders.Wait(lock, answered);
  } else if (mSenders.WaitRelative(lock, *time, answered) == ME_TIMEOUT) {
    ZudLogPrint(LOG_WARNING, kTag, "SendMsg Time Out... ");
    ++mTimeouts;
    return ME_TIMEOUT;
  }
  // A reply that arrived before the queue was closed takes precedence over the closing value.
  return mReply ? *mReply : *mClosed;
}

void CQueueBase::ReplaceUnread() {
  ZudLogPrint(LOG_WARNING, kTag,
              "tid(%lu) sendBuffer is dirty, we handle this case, no change the list pointer",
              pthread_self());
  // The overwritten item belonged to a sender that had given up, since only one send is
  // outstanding. It will never be read or answered, so it no longer counts as a late reply to
  // expect.
  if (mTimeouts > 0) --mTimeouts;
}

int32_t CQueueBase::Reply(int32_t value) {
  const Lock lock = LockMain();
  const uint64_t answered = std::exchange(mRead, 0);
  // Zero must be ruled out, or a reply to a posted item would match when nobody waits. The numbers
  // also keep late replies apart: if send 5 was read but timed out and send 6 now waits, the reply
  // to 5 finds 5 against 6 and returns ME_NOT_NOW, leaving 6 waiting.
  if (answered != 0 && answered == mOutstanding) {
    mReply = value;
    mSenders.SignalAll();
    return ME_OK;
  }
  ZudLogPrint(LOG_INFO, kTag, "tid(%lu) Reply but no one wait(timeout count:%d)!!!", pthread_self(),
              mTimeouts);
  if (mTimeouts > 0) --mTimeouts;
  return ME_NOT_NOW;
}

void CQueueBase::Close(int32_t value) {
  const Lock lock = LockMain();
  mClosed = value;
  mSenders.SignalAll();
}

void CQueueBase::Enable(bool on) {
  const Lock lock = LockMain();
  mbEnabled = on;
  // Readers in GetMsgEx test mbEnabled in their wait condition and must wake to see it change.
  mRing->data.SignalAll();
}

bool CQueueBase::ReportFirst(SDataQueueReport& report) const {
  const auto& subs = mRing->subQueues;
  const auto ready = std::ranges::find_if(subs, [](auto* sub) { return sub->Count() > 0; });
  if (ready == subs.end()) return false;
  report = {*ready, (*ready)->mpOwner};
  return true;
}

// Moves the turn on before it looks at each queue. With A, B and C, the turn at B and data only in
// C, it passes B, reports C and leaves the turn at A. If all are empty, one full circle brings the
// turn back to where it began.
bool CQueueBase::ReportNext(SDataQueueReport& report) {
  if (!mRing->current && swicthToNextDataQueue(nullptr) != ME_OK) return false;
  CQueueBase* const start = mRing->current;
  do {
    CQueueBase* const sub = mRing->current;
    swicthToNextDataQueue(sub);
    if (sub->Count() == 0) continue;
    report = {sub, sub->mpOwner};
    return true;
  } while (mRing->current != start);
  return false;
}

int32_t CQueueBase::swicthToNextDataQueue(const CQueueBase* current) {
  const auto& subs = mRing->subQueues;
  if (subs.empty()) return ME_NOT_EXIST;
  // A queue that is not found, null included, leads to the front, just as the last one does. This
  // starts the first turn and closes the circle.
  auto next = std::ranges::find(subs, current);
  if (next != subs.end()) ++next;
  mRing->current = next == subs.end() ? subs.front() : *next;
  return ME_OK;
}

bool CQueueBase::HasData(const CQueueBase& sub) const {
  // Membership is tested first because Count needs the lock of the ring that the sub queue is in,
  // and only this ring is locked here.
  return std::ranges::count(mRing->subQueues, &sub) > 0 && sub.Count() > 0;
}

int32_t CQueueBase::Attach(CQueueBase* main) {
  if (!ZudAssert(!IsMain(), "0")) return ME_OK;
  const std::scoped_lock attached(mAttachLock);
  if (main && main->mRing != mHome) return AttachNew(main->mRing);
  if (!mbDetached) return ME_OK;
  mbDetached = false;
  mRing = mHome;
  const std::scoped_lock lock(mRing->lock);
  auto& subs = mRing->subQueues;
  // Other sub queues may have left meanwhile: one detached from position 2 goes to the end,
  // position 1, when a single queue remains.
  subs.insert(subs.begin() + static_cast<ptrdiff_t>(std::min(mPosition, subs.size())), this);
  // Items put while the queue was detached signalled only its private ring, so the reader must be
  // told now.
  SignalData();
  return ME_OK;
}

int32_t CQueueBase::AttachNew(std::shared_ptr<QueueRing> ring) {
  if (!ZudAssert(mbDetached, "oldMutex == NULL")) Leave();
  mbDetached = false;
  mHome = mRing = std::move(ring);
  const std::scoped_lock lock(mRing->lock);
  if (!mRing->subQueues.empty()) {
    ZudLogReport(LOG_ALWAYS, kTag, "VuvLog address error, mpPrevQ(%X), mainQ(%X) !",
                 Low(mRing->subQueues.back()), Low(mRing.get()));
    return ME_FAILED;
  }
  mRing->subQueues.push_back(this);
  SignalData();
  return ME_OK;
}

int32_t CQueueBase::Detach() {
  if (!ZudAssert(!IsMain(), "0")) return ME_OK;
  const std::scoped_lock attached(mAttachLock);
  if (mbDetached) return ME_OK;
  Leave();
  // A ring of its own gives producers a lock and a condition to go on with, while the main queue's
  // reader no longer sees the items.
  mRing = std::make_shared<QueueRing>();
  mbDetached = true;
  return ME_OK;
}

void CQueueBase::End() {
  if (!IsMain()) {
    Leave();
    return;
  }
  {
    const std::scoped_lock lock(mRing->lock);
    const int32_t readers = mRing->data.GetWaiting();
    if (readers > 0) ZudLogPrint(LOG_INFO, kTag, "CQueue mnGet:%d", readers);
    ZudAssert(mnSendMsg == 0, "mnSendMsg == 0");
    ZudAssert(mRing->subQueues.empty(), "mpPrevQ == this");
    ZudAssert(mRing->subQueues.empty(), "mpNextQ == this");
    ZudAssert(mOutstanding == 0, "mpMsgResult == NULL");
    // Set before the conditions are closed, because a woken sender without a reply returns
    // *mClosed. A value given to Close earlier is kept.
    if (!mClosed) mClosed = ME_NOT_NOW;
  }
  mSenders.Close();
  mRing->data.Close();
}

void CQueueBase::Leave() {
  const std::scoped_lock lock(mRing->lock);
  auto& subs = mRing->subQueues;
  // Otherwise ReportNext would start from a queue that is gone; null makes it start at the front
  // again.
  if (mRing->current == this) mRing->current = nullptr;
  const auto self = std::ranges::find(subs, this);
  if (self == subs.end()) return;
  mPosition = static_cast<size_t>(self - subs.begin());
  subs.erase(self);
}

void CQueueBase::Dump(const char* caller) const {
  const Lock lock = LockMain();
  ZudLogPrint(LOG_VERBOSE, kNoTag, "%s Call Dump Queue%p:  ", caller,
              static_cast<const void*>(this));
  for (const CQueueBase* sub : mRing->subQueues) {
    ZudLogPrint(LOG_VERBOSE, kNoTag, "A SubQ: %p, Has Data%d         ",
                static_cast<const void*>(sub), static_cast<int>(sub->Count()));
  }
  ZudLogPrint(LOG_VERBOSE, kNoTag, "\nCur Read Queue on Wait:%p",
              static_cast<const void*>(mRing->current));
  ZudLogPrint(LOG_VERBOSE, kNoTag, "\n");
}

// Call with the ring locked, since Count reads the items.
void CQueueBase::Trace(const char* step) const {
  if (ZudLogLevel() < LOG_VERBOSE) return;
  ZudLogPrintId(LOG_VERBOSE, "CQueue Base", ZudLogPlayerId(),
                "%s owner:%p, name %s, PostMsg , mnData %d, mnGet%d", step,
                static_cast<const void*>(mpOwner), mName.c_str(), static_cast<int>(Count()),
                mRing->data.GetWaiting());
}
