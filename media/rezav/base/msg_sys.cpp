/*
 * Carries messages from ports to their receivers, at once or after a delay. A port puts an
 * envelope into its own queue; MainLoop hears through the main queue which port has data, takes
 * the envelope and delivers it or stores it in mDelayed. TimeNotify, on the clock's thread,
 * delivers the stored ones once they are due. Port and envelopes share a Target, so a port can
 * close while its messages are still under way.
 */
#include "media/rezav/base/msg_sys.h"

#include <algorithm>
#include <cstdio>
#include <functional>
#include <iterator>
#include <utility>

#include "common/osal/zud_log.h"

namespace {
constexpr const char* kTag = "fw_base_msgsys";
constexpr int64_t kHeartBeat = 100 * kTicksPerMs;
}  // namespace

void CMsgSys::Envelope::Deliver() {
  // Held while MsgProc runs, so Close waits for a running call and none begins after it.
  // TimeNotify already holds the lock when it comes here, so it has to be recursive.
  const std::scoped_lock lock(target->lock);
  if (!target->receiver) return;
  target->receiver->MsgProc(msg);
  if (result) *result = ME_OK;
}

int32_t CMsgSys::Construct() {
  auto* managers = Query<IConfigManager>(mpOwner);
  mpClock = managers ? managers->GetManager<CManagerClock>() : nullptr;
  if (mpClock) mpObserver = mpClock->CreateObserver();
  if (!mpObserver) return ME_FAILED;
  mpObserver->AddListener(this);

  mpMainQueue = CQueue<int32_t>::Create(nullptr, this, nullptr);
  if (!mpMainQueue) return ME_NO_RESOURCE;
  // Comes last because MainLoop uses the queue and the observer at once.
  mpThread = CThread::Create("ZudMsgSys", [this] { MainLoop(); });
  return mpThread ? ME_OK : ME_NO_RESOURCE;
}

void CMsgSys::Delete() {
  if (mpObserver) mpObserver->RemoveListener(this);
  // This message ends the loop in MainLoop, which then replies. Without a thread nobody would
  // reply, so nothing is sent.
  if (const int32_t error = mpThread ? mpMainQueue->SendMsg(0) : ME_OK) {
    printf("ERROR code %d\n\tAt %s : %s: %d\n", error, __FILE__, "~CMsgSys", __LINE__);
  }
  mpThread.reset();
  CObject::Delete();
}

void CMsgSys::MainLoop() {
  ZudLogPrint(LOG_VERBOSE, kTag, "CMsgSys MainLoop");
  int32_t stop = 0;
  for (SDataQueueReport report; mpMainQueue->WaitDataMsgCircularly(stop, report) == QUEUE_DATA;) {
    StartHeartBeat();
    Envelope envelope;
    if (TakeMessage(report, envelope)) Dispatch(std::move(envelope));
  }
  mpMainQueue->Reply(ME_OK);
}

void CMsgSys::StartHeartBeat() {
  // The clock may not run yet at Construct, so each message tries again until it does. SyncTime
  // has to come first, as SetNotifyTime is refused before it.
  if (mbHeartBeat || !mpClock->IsRunning()) return;
  mpObserver->SyncTime(0);
  mpObserver->SetNotifyTime(this, kHeartBeat);
  mbHeartBeat = true;
}

bool CMsgSys::TakeMessage(const SDataQueueReport& report, Envelope& envelope) {
  // Held over both the search and the taking, so that the port's destructor cannot come between
  // them.
  const std::scoped_lock lock(mPortsLock);  // the port may have gone since the report
  const auto port = mPorts.find(report.owner);
  if (port == mPorts.end() || !port->second->PeekData(envelope)) return false;
  ZudAssert(envelope.port == report.owner, "pMsgPort == MSG.port");
  return true;
}

void CMsgSys::Dispatch(Envelope envelope) {
  if (envelope.delayMs <= 0) {
    envelope.Deliver();
    return;
  }
  // The delay counts from here, and delivery waits for a heartbeat: with beats at 100 and 200 ms,
  // a message taken at 30 with a delay of 100 is due at 130 and goes out at 200.
  envelope.dueTime = mpObserver->GetTime() + envelope.delayMs * kTicksPerMs;
  const std::scoped_lock lock(mDelayedLock);
  mDelayed.push_back(std::move(envelope));
}

int32_t CMsgSys::TimeNotify(int64_t now) {
  // Due messages are moved out first, so that mDelayedLock is not held while receivers run.
  std::vector<Envelope> due;
  {
    const std::scoped_lock lock(mDelayedLock);
    const auto isDue = [now](const Envelope& envelope) { return envelope.dueTime <= now; };
    const auto firstDue = std::ranges::stable_partition(mDelayed, std::not_fn(isDue)).begin();
    due.assign(std::make_move_iterator(firstDue), std::make_move_iterator(mDelayed.end()));
    mDelayed.erase(firstDue, mDelayed.end());
  }
  // Of messages that are due together the newest goes first.
  for (auto envelope = due.rbegin(); envelope != due.rend(); ++envelope) {
    // A busy receiver may be waiting for the clock, so its message waits for the next tick.
    if (const std::unique_lock idle(envelope->target->lock, std::try_to_lock); idle) {
      envelope->Deliver();
      continue;
    }
    const std::scoped_lock lock(mDelayedLock);
    // The loop runs from newest to oldest, so putting each one in front restores the old order: of
    // A, B and C, all busy, C goes in first and A ends up foremost.
    mDelayed.insert(mDelayed.begin(), std::move(*envelope));
  }
  // A notify time is good for one call only, so each beat has to set the next.
  return mpObserver->SetNotifyTime(this, now + kHeartBeat);
}

CMsgPort::CMsgPort(IMsgSink* receiver, CMsgSys* msgSys)
    : mMsgSys(*msgSys), mTarget(std::make_shared<CMsgSys::Target>()) {
  mTarget->receiver = receiver;
}

int32_t CMsgPort::Construct() {
  mpQueue = CMsgSys::PortQueue::Create(mMsgSys.mpMainQueue.get(), this, nullptr);
  if (!mpQueue) return ME_NO_MEMORY;
  const std::scoped_lock lock(mMsgSys.mPortsLock);
  mMsgSys.mPorts.emplace(this, mpQueue.get());
  return ME_OK;
}

void CMsgPort::Close() {
  const std::scoped_lock lock(mTarget->lock);
  mTarget->receiver = nullptr;
}

CMsgPort::~CMsgPort() {
  // With the receiver gone first, an envelope that MainLoop has already taken is dropped in
  // Deliver, even if it reaches mDelayed after the clearing below.
  Close();
  {
    const std::scoped_lock lock(mMsgSys.mPortsLock);
    mMsgSys.mPorts.erase(this);
  }
  const std::scoped_lock lock(mMsgSys.mDelayedLock);
  std::erase_if(mMsgSys.mDelayed,
                [this](const auto& waiting) { return waiting.target == mTarget; });
}

void* CMsgPort::QueryInterface(const InterfaceId& id) {
  void* answer = Answer<CMsgPort>(this, id);
  return answer ? answer : CObject::QueryInterface(id);
}

int32_t CMsgPort::PostMsg(SMsg msg, int64_t delayMs) {
  return mpQueue->PutData(
      {.msg = std::move(msg), .port = this, .target = mTarget, .delayMs = delayMs});
}

int32_t CMsgPort::SendMsg(SMsg msg) {
  struct Answer {
    // Stands unless Deliver writes ME_OK, so a dropped message gives ME_NOT_NOW.
    int32_t result = ME_NOT_NOW;
    CEvent given;
  };
  // Shared with the deleter below, so the event outlives the signal even if the sender has
  // returned by then.
  const auto answer = std::make_shared<Answer>();
  // Goes with the message, whether that is handled or dropped.
  sp<int32_t> result(&answer->result, [answer](int32_t*) { answer->given.Signal(); });
  // The result is moved, not copied: a copy kept here would hold back the deleter, and Wait would
  // never end. A receiver must not call this from MsgProc on the message thread, which would then
  // wait for itself.
  const int32_t queued = mpQueue->PutData(
      {.msg = std::move(msg), .port = this, .target = mTarget, .result = std::move(result)});
  if (queued != ME_OK) {
    ZudLogPrint(LOG_VERBOSE, kTag, "!SendMsg\n");
    return queued;
  }
  answer->given.Wait();
  return answer->result;
}
