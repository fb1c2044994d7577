/*
 * Tells listeners when the playback reaches the times they asked for. Source ticks pass through
 * CManagerClock, which takes out the pauses, and CClockObserver, which maps them to stream time by
 * a sync point and a speed. The manager's thread beats while a notify time is set and otherwise
 * sleeps; whatever moves a due time calls EndRest to wake it. Locks nest in one order: the
 * manager's observer list, an observer's mLock, then mTimeLock.
 */
#include "media/rezav/base/clock.h"

extern "C" {
#include <libavutil/common.h>
}

#include <algorithm>
#include <chrono>
#include <cmath>
#include <ranges>

#include "common/osal/clock_time.h"
#include "common/osal/zud_log.h"

namespace {
using SteadyClock = std::chrono::steady_clock;

// Least distance between two beats, and so the precision of a notification.
constexpr auto kHeartBeat = std::chrono::milliseconds(5);
constexpr int64_t kLongestRestTicks = 50 * kTicksPerMs;
// Keeps the rounded wait far inside int64_t, so that adding mStartTime to it does not overflow at
// very low speeds or for very late times.
constexpr double kLongestWaitTicks = 1e15;
// Marks an entry without a notify time, so -1 itself cannot be asked for.
constexpr int64_t kNoTime = -1;
constexpr int64_t kUsPerSecond = 1000000;
constexpr const char* kTag = "manager_clock";

const void* Address(const IObject* object) { return object; }

int32_t NoListener(IClockListener* listener) {
  ZudLogPrint(LOG_ERROR, kTag, "Donot exist listener:%p", Address(listener));
  return ME_NOT_EXIST;
}
}  // namespace

Owned<CClockSourceSystem> CClockSourceSystem::Create() {
  ZudLogPrint(LOG_VERBOSE, kTag, "Default the clock frequency to 90KHZ");
  return Owned<CClockSourceSystem>(new CClockSourceSystem);
}

CClockSourceSystem::~CClockSourceSystem() {
  ZudLogPrint(LOG_INFO, kTag, "Destroy CClockSourceSystem Done!");
}

void* CClockSourceSystem::QueryInterface(const InterfaceId& id) {
  void* answer = Answer<IClockSource>(this, id);
  return answer ? answer : CObject::QueryInterface(id);
}

// Steady, so that setting the computer's clock does not move the playback.
void CClockSourceSystem::Start() { mOriginUs = SteadyUs(); }

int64_t CClockSourceSystem::GetTime() {
  const int64_t elapsedUs = SteadyUs() - mOriginUs;
  // Multiplies first to keep the fraction: with a time base of 1/90000, 20 us give 20 * 90000 /
  // 1000000 = 1 tick, while dividing first would give 0.
  return elapsedUs * mTimeBase.den / kUsPerSecond / mTimeBase.num;
}

int64_t CClockSourceSystem::GetSystemTimeUs() { return WallUs(); }

void CClockSourceSystem::SetTimeBase(const ZudRational& timeBase) {
  // GetTime divides by num, so a zero is ignored and the old time base stays.
  if (timeBase.num != 0) mTimeBase = timeBase;
}

sp<CClockObserver> CClockObserver::Create(CManagerClock* manager) {
  if (!ZudCheck(manager != nullptr, "CHECK (mpManagerClock no NULL) failed!")) return nullptr;
  return {new CClockObserver(manager), ObjectDeleter()};
}

CClockObserver::~CClockObserver() { ZudLogPrint(LOG_INFO, kTag, "Destroy CClockObserver Done!"); }

void CClockObserver::Delete() {
  ZudLogPrint(LOG_INFO, kTag, "CClockObserver Delete...");
  CObject::Delete();
}

// Freezes the observer at its present reading, as others may hold it longer than the manager
// lives. The reading is taken before the fields change; afterwards ManagerTime gives 0, and with
// mStartTime at 0 TimeAt(0) is just mSyncedTime.
void CClockObserver::LeaveManager() {
  const std::scoped_lock lock(mLock);
  mSyncedTime = TimeAt(ManagerTime());
  mStartTime = 0;
  mpManager = nullptr;
}

int64_t CClockObserver::ManagerTime() const { return mpManager ? mpManager->GetCurrentTime() : 0; }

// Stream time at a given manager time; the caller holds mLock. Synced to 9000 at manager time 1000
// with speed 1.5, manager time 3000 gives 9000 + 2000 * 1.5 = 12000.
int64_t CClockObserver::TimeAt(int64_t managerTime) const {
  return mSyncedTime + std::llround(static_cast<double>(managerTime - mStartTime) * mSpeed);
}

// The inverse of TimeAt for the earliest notify time: 12000 in that example gives 1000 + 3000 /
// 1.5 = 3000. The result may lie in the past; nullopt means that no listener waits.
std::optional<int64_t> CClockObserver::DueTime() const {
  const std::scoped_lock lock(mLock);
  std::optional<int64_t> first;
  for (const auto& [listener, entry] : mListeners) {
    if (entry.notifyTime != kNoTime) first = std::min(first.value_or(INT64_MAX), entry.notifyTime);
  }
  if (!first) return std::nullopt;
  // Saturates, because a very late notify time minus a negative synced time would overflow.
  const double left = static_cast<double>(av_sat_sub64(*first, mSyncedTime)) / mSpeed;
  return mStartTime + std::llround(std::min(left, kLongestWaitTicks));
}

int64_t CClockObserver::GetTime() const {
  const std::scoped_lock lock(mLock);
  return TimeAt(ManagerTime());
}

int64_t CClockObserver::GetCurrentTime() const {
  const std::scoped_lock lock(mLock);
  const int64_t now = TimeAt(ManagerTime());
  ZudLogPrint(LOG_VERBOSE, kTag, "CClockObserver GetCurrentTime:%ld, start time%ld, synced:%ld",
              now, mStartTime, mSyncedTime);
  return now;
}

// Pins timeStamp to the present manager time, from which TimeAt counts on. This is also what
// allows SetNotifyTime. The due times in manager time shift with it, so a resting clock has to
// look again.
int32_t CClockObserver::SyncTime(int64_t timeStamp) {
  const std::scoped_lock lock(mLock);
  mbSynced = true;
  mSyncedTime = timeStamp;
  mStartTime = ManagerTime();
  if (mpManager) mpManager->EndRest();
  ZudLogPrint(LOG_VERBOSE, kTag, "SyncTime: start%ld, synced%ld", mStartTime, mSyncedTime);
  return ME_OK;
}

void CClockObserver::SetSpeed(double speed) {
  const std::scoped_lock lock(mLock);
  // DueTime divides by the speed, so zero and negative values are refused.
  if (speed <= 0 || speed == mSpeed) return;
  const int64_t managerTime = ManagerTime();
  // Moves the sync point to now at the old speed, so that the reading does not jump. From 0 at
  // speed 1, a change to 2 at manager time 1000 keeps the reading at 1000 and gives 1200 at 1100;
  // without this step it would leap to 2000.
  mSyncedTime = TimeAt(managerTime);
  mStartTime = managerTime;
  mSpeed = speed;
  if (mpManager) mpManager->EndRest();
}

int32_t CClockObserver::OnHeartBeat(int64_t managerTime) {
  // Held for the whole beat, unlike mLock, so that RemoveListener can wait for a call in progress.
  const std::scoped_lock calling(mCalling);
  std::unique_lock lock(mLock);
  const int64_t now = TimeAt(managerTime);
  ZudLogPrint(LOG_VERBOSE, kTag, "OnHeartBeat:(%ld), observer:(%ld)", managerTime, now);
  // A listener may change the table while it is called.
  int index = 0;
  for (auto entry = mListeners.begin(); entry != mListeners.end();) {
    auto& [listener, state] = *entry;
    // Copied, because the entry may be erased during the call.
    IClockListener* const due = listener;
    ZudLogPrint(LOG_VERBOSE, kTag, "Listener:%d, time%ld", index++, state.notifyTime);
    if (state.notifyTime != kNoTime && state.notifyTime <= now) {
      if (state.repeatMode == 0) {
        // Cleared before the call, not after it, or a new time that the listener sets inside
        // TimeNotify would be lost.
        state.notifyTime = kNoTime;
      } else {
        ZudLogPrint(LOG_INFO, kTag, "No Support other notify repeat yet.");
      }
      // The listener may call this observer, whose methods take mLock.
      lock.unlock();
      due->TimeNotify(now);
      lock.lock();
    }
    // Searches by key instead of stepping the iterator, which works even if the entry was removed.
    // A listener that sets another time already reached waits for the next beat.
    entry = mListeners.upper_bound(due);
  }
  return ME_OK;
}

int32_t CClockObserver::AddListener(IClockListener* listener, int32_t repeatMode) {
  if (!ZudCheck(listener != nullptr, "CHECK (listener != NULL) failed!")) return ME_FAILED;
  const std::scoped_lock lock(mLock);
  // try_emplace leaves an existing entry alone, so adding twice changes neither its notify time
  // nor its repeat mode.
  const auto [entry, added] = mListeners.try_emplace(listener, ListenerEntry{kNoTime, repeatMode});
  if (added) return ME_OK;
  ZudLogPrint(LOG_ERROR, kTag, "Already exist listener:%p, index:%d", Address(listener),
              static_cast<int>(std::distance(mListeners.begin(), entry)));
  return ME_ALREADY_ADDED;
}

int32_t CClockObserver::RemoveListener(IClockListener* listener) {
  if (!ZudCheck(listener != nullptr, "CHECK (listener != NULL) failed!")) return ME_FAILED;
  // Waits for a running beat of another thread, so that none calls the listener after this
  // returns. The caller must not hold a lock that TimeNotify needs, or both threads wait for each
  // other.
  const std::scoped_lock lock(mCalling, mLock);
  if (mpMainListener == listener) mpMainListener = nullptr;
  return mListeners.erase(listener) > 0 ? ME_OK : NoListener(listener);
}

int32_t CClockObserver::RemoveAllListeners() {
  const std::scoped_lock lock(mCalling, mLock);
  mpMainListener = nullptr;
  mListeners.clear();
  return ME_OK;
}

bool CClockObserver::HasListener(IClockListener* listener) const {
  const std::scoped_lock lock(mLock);
  return mListeners.contains(listener);
}

// Runs work on the listener's entry with mLock held, so work must not call methods of this
// observer that lock it. A null listener gives ME_FAILED, an unknown one ME_NOT_EXIST, and work is
// not run.
template <class Work>
int32_t CClockObserver::WithEntry(IClockListener* listener, Work work) {
  if (!ZudCheck(listener != nullptr, "CHECK (listener != NULL) failed!")) return ME_FAILED;
  const std::scoped_lock lock(mLock);
  const auto entry = mListeners.find(listener);
  return entry != mListeners.end() ? work(entry->second) : NoListener(listener);
}

int32_t CClockObserver::SetNotifyTime(IClockListener* listener, int64_t time) {
  return WithEntry(listener, [&](ListenerEntry& entry) -> int32_t {
    if (!mbSynced) {
      ZudLogPrint(LOG_ERROR, kTag, "Main Listener must sync the start time first!");
      return ME_WRONG_STATE;
    }
    ZudLogPrint(LOG_VERBOSE, kTag, "Observer SetNotifyTime:%ld", time);
    entry.notifyTime = time;
    // Comes after the new time is stored: the clock either sees the time when it works out its
    // rest or is woken from it.
    if (mpManager) mpManager->EndRest();
    return ME_OK;
  });
}

int64_t CClockObserver::GetNotifyTime(IClockListener* listener) const {
  if (!ZudCheck(listener != nullptr, "CHECK (listener != NULL) failed!")) return kNoTime;
  const std::scoped_lock lock(mLock);
  const auto entry = mListeners.find(listener);
  const int64_t time = entry != mListeners.end() ? entry->second.notifyTime : kNoTime;
  ZudLogPrint(LOG_VERBOSE, kTag, "Video GetNotifyTime:%ld", time);
  return time;
}

// Needs no EndRest. At worst the clock wakes for the old time and finds nothing due.
int32_t CClockObserver::ClearNotifyTime(IClockListener* listener) {
  return WithEntry(listener, [&](ListenerEntry& entry) {
    ZudLogPrint(LOG_VERBOSE, kTag, "%s, ClearNotifyTime", listener->GetObjectName());
    entry.notifyTime = kNoTime;
    return ME_OK;
  });
}

int32_t CClockObserver::PermitMainListener(IClockListener* listener) {
  return WithEntry(listener, [&](ListenerEntry&) {
    if (mpMainListener) {
      ZudLogPrint(LOG_INFO, kTag, "Multi main listener, already: %p, new :%p",
                  Address(mpMainListener), Address(listener));
    }
    mpMainListener = listener;
    return ME_OK;
  });
}

// Only the present main listener can be demoted, so a late call from a former one does not take
// the role from its successor.
int32_t CClockObserver::DemoteMainListener(IClockListener* listener) {
  return WithEntry(listener, [&](ListenerEntry&) -> int32_t {
    if (mpMainListener != listener) {
      ZudLogPrint(LOG_INFO, kTag, "Main listener(%p) is different the listener(%p) demoted",
                  Address(mpMainListener), Address(listener));
      return ME_NOT_NOW;
    }
    mpMainListener = nullptr;
    return ME_OK;
  });
}

// Does not set mpMainListener but asks the consumers behind the listeners to hand over the role.
// Both consumers are looked up before either is told, so a failed query leaves the old main
// listener in place.
int32_t CClockObserver::SwitchMainListener(IClockListener* listener) {
  if (!ZudCheck(listener != nullptr, "CHECK (newListener != NULL) failed!")) return ME_FAILED;
  IClockListener* before = nullptr;
  const int32_t known = WithEntry(listener, [&](ListenerEntry&) {
    before = mpMainListener;
    return ME_OK;
  });
  if (known != ME_OK) return known;

  // The consumers call back, so the lock is free from here on.
  if (!before) {
    ZudLogPrint(LOG_INFO, kTag, "SwitchMainListener, main listener is no setted yet.");
    auto* consumer = Query<IModuleConsumer>(listener);
    ZudLogPrint(LOG_INFO, kTag, "Get IModuleConsumer(%p) form IClockListener(%p)",
                Address(consumer), Address(listener));
    if (!ZudCheck(consumer != nullptr, "CHECK (consumer no NULL) failed!")) return ME_FAILED;
    consumer->PermitMainObserver();
    return ME_OK;
  }

  ZudLogPrint(LOG_INFO, kTag, "SwitchMainListener, before main listener(%p).", Address(before));
  if (before == listener) return ME_OK;
  auto* newConsumer = Query<IModuleConsumer>(listener);
  ZudLogPrint(LOG_INFO, kTag, "Get new IModuleConsumer(%p) form IClockListener(%p)",
              Address(newConsumer), Address(listener));
  if (!ZudCheck(newConsumer != nullptr, "CHECK (newConsumer no NULL) failed!")) return ME_FAILED;
  auto* consumer = Query<IModuleConsumer>(before);
  ZudLogPrint(LOG_INFO, kTag, "Get IModuleConsumer(%p) form IClockListener(%p)", Address(consumer),
              Address(before));
  if (!ZudCheck(consumer != nullptr, "CHECK (consumer no NULL) failed!")) return ME_FAILED;
  consumer->DemoteMainObserver();
  newConsumer->PermitMainObserver();
  return ME_OK;
}

CManagerClock::~CManagerClock() { ZudLogPrint(LOG_INFO, kTag, "Destroy CManagerClock Done!"); }

int32_t CManagerClock::Construct() {
  const auto fail = [](const char* text) {
    ZudLogPrint(LOG_ERROR, kTag, "%s", text);
    return ME_FAILED;
  };
  // Starts the thread before the event and the mutex exist. That works because the thread only
  // idles until Start sends CMD_RUN, so Start must wait for a successful Construct.
  if (CActiveObject::Construct() != ME_OK) return fail("CActiveObject Construct Failed!");
  mEvent = CEvent::Create();
  if (!mEvent) return fail("CManagerClock::Construct(), CEvent::Create() Failed\n");
  mLock = CMutex::Create(true);
  if (!mLock) return fail("CManagerClock::Construct(), CMutex::Create(true) Failed\n");
  return ME_OK;
}

// Ends the thread first, since its beats use the observers, and then cuts the observers off from
// the manager. mLock is null if Construct failed early, and then there are no observers to
// release.
void CManagerClock::Delete() {
  ZudLogPrint(LOG_INFO, kTag, "CManagerClock Delete...");
  if (mpWorkQ) mpWorkQ->End();
  if (mLock) DeleteAllObservers();
  ZudAssert(mObservers.empty(), "mClockObserver.isEmpty()");
  CActiveObject::Delete();
}

// Does not start the source. StartSource does that when the run loop begins, so the source belongs
// in place before Start.
int32_t CManagerClock::SetClockSource(Owned<IClockSource> source) {
  const std::scoped_lock lock(mTimeLock);
  mSource = std::move(source);
  return ME_OK;
}

int32_t CManagerClock::Start() {
  mEvent->Reset();
  // Returns once OnRun has answered, when the source has been started.
  return SendCmd(SCmd(CMD_RUN));
}

int64_t CManagerClock::GetCurrentTime() const {
  const std::scoped_lock lock(mTimeLock);
  // While paused the time stands at mPauseTime. Paused at 1000 and resumed at source time 1500,
  // mTotalPaused is 500, so source time 1600 reads as 1100.
  return (mbPaused ? mPauseTime : SourceTime()) - mTotalPaused;
}

// Asks the clock's own thread, which fills the local variable before it answers. If the run loop
// is not active or is in the error state, nobody writes and the result is 0. Not for the clock's
// thread, which would wait for itself.
int64_t CManagerClock::QueryTime() {
  const CThread::NoExit answered;  // the clock writes into this frame
  int64_t time = 0;
  SCmd cmd(CMD_CLOCK_GET_TIME);
  cmd.first = &time;
  SendCmd(std::move(cmd));
  return time;
}

sp<CClockObserver> CManagerClock::CreateObserver() {
  const std::scoped_lock lock(*mLock);
  auto observer = CClockObserver::Create(this);
  if (observer) {
    mObservers.push_back(observer);
  } else {
    ZudLogPrint(LOG_ERROR, kTag, "Create CClockObserver Failed!");
  }
  return observer;
}

sp<CClockObserver> CManagerClock::FindObserverOfListener(IClockListener* listener) const {
  const std::scoped_lock lock(*mLock);
  // If a listener is registered with several observers, the latest one created wins.
  const auto newestFirst = std::views::reverse(mObservers);
  const auto found = std::ranges::find_if(
      newestFirst, [=](const auto& observer) { return observer->HasListener(listener); });
  return found != newestFirst.end() ? *found : nullptr;
}

void CManagerClock::OnRun() {
  StartSource();
  // A pause left over from an earlier run would otherwise turn the next CMD_PAUSE into a mere
  // ME_PENDING.
  if (IsPending(ETYPE_PENDING_PAUSE)) ClearPending(ETYPE_PENDING_PAUSE);
  mState = STATE_RUNNING;
  Reply(ME_OK);

  auto nextBeat = SteadyClock::now() + kHeartBeat;
  for (SCmd cmd; mbRun;) {
    switch (mState) {
      case STATE_RUNNING:
        // nextBeat moves only after a beat, so a steady stream of commands cannot put beats off
        // for ever: once it has passed and a time is due, AwaitCmd returns false without fetching
        // a command.
        if (AwaitCmd(cmd, nextBeat)) {
          ProcessCmd(cmd);
        } else {
          HeartBeat();
          nextBeat = SteadyClock::now() + kHeartBeat;
        }
        break;
      case STATE_PENDING:
        // No beats while paused, as the time stands still and nothing new can fall due.
        GetCmd(cmd);
        ProcessCmd(cmd);
        break;
      case STATE_ERROR:
        GetCmd(cmd);
        if (cmd.code == CMD_STOP_RUN) {
          ProcessCmd(cmd);
        } else {
          // Commands other than the stop are refused but still answered, so their senders do not
          // hang.
          AckCmd(cmd, ME_FAILED);
        }
        break;
      default:
        ZudCheck(false, "Should not be here.");
        ZudLogPrint(LOG_ERROR, kTag, "mState:%d", mState.load());
    }
  }
  ZudLogPrint(LOG_VERBOSE, kTag, "CManagerClock::OnRun Exit");
}

void CManagerClock::StartSource() {
  const std::scoped_lock lock(mTimeLock);
  if (mSource) mSource->Start();
  mbPaused = false;
  mTotalPaused = 0;
}

void CManagerClock::HeartBeat() {
  std::vector<sp<CClockObserver>> observers;
  {
    const std::scoped_lock lock(*mLock);
    // The copy lets observers be called without the list lock, so that listeners can create or
    // look up observers, and it keeps each observer alive during its call.
    observers = mObservers;
  }
  for (const auto& observer : observers) observer->OnHeartBeat(GetCurrentTime());
}

// Returns true with a command, or false when it is time for a beat. With no notify time set it
// waits for a command without limit.
bool CManagerClock::AwaitCmd(SCmd& cmd, std::chrono::steady_clock::time_point nextBeat) {
  mbResting = true;  // before the look, so that a time that is set after it ends the rest
  const auto idle = IdleTime();
  if (!idle) {
    GetCmd(cmd);
    return true;
  }
  // The later of the two: due in 2 ms with the next beat in 4 ms waits 4, due in 30 ms waits 30.
  // Due in 200 ms is cut to 50 by IdleTime, and the beat after that finds nothing due and the
  // clock looks again.
  const auto rest = std::max<SteadyClock::duration>(*idle, nextBeat - SteadyClock::now());
  const bool came = rest.count() > 0 && GetCmdQueue()->WaitMsgRelative(cmd, rest) == ME_OK;
  mbResting = false;
  return came;
}

std::optional<std::chrono::microseconds> CManagerClock::IdleTime() const {
  const std::scoped_lock lock(*mLock);
  std::optional<int64_t> due;
  for (const auto& observer : mObservers) {
    if (const auto time = observer->DueTime()) due = std::min(due.value_or(*time), *time);
  }
  if (!due) return std::nullopt;
  // The source need not keep pace with the steady clock.
  const int64_t ticks =
      std::clamp<int64_t>(av_sat_sub64(*due, GetCurrentTime()), 0, kLongestRestTicks);
  // Rounds up, so that the clock does not wake just before the time is reached. With 90 ticks to
  // the millisecond, 1 tick gives (1000 + 89) / 90 = 12 us, not 11.
  return std::chrono::microseconds((ticks * 1000 + kTicksPerMs - 1) / kTicksPerMs);
}

void CManagerClock::EndRest() {
  // The exchange lets several changes during one rest post a single command. ProcessCmd does
  // nothing with it; its arrival alone makes the loop work out the rest anew.
  if (mbResting.exchange(false)) PostCmd(SCmd(CMD_PENDING_CHANGED));
}

int32_t CManagerClock::ProcessCmd(SCmd& cmd) {
  int32_t result = ME_OK;
  switch (cmd.code) {
    case CMD_STOP_RUN:
      ZudLogPrint(LOG_VERBOSE, kTag, "Stop the manager clock");
      DeleteAllObservers();
      break;
    case CMD_PAUSE:
      result = DoPause();
      break;
    case CMD_RESUME:
      result = DoResume();
      break;
    case CMD_CLOCK_GET_TIME:
      if (auto* time = cmd.First<int64_t>()) *time = GetCurrentTime();
      break;
    case CMD_CLOCK_ERROR:
      result = EnterErrorState(2);
      break;
    default:
      result = ME_FAILED;
  }
  AckCmd(cmd, result);
  return result;
}

int32_t CManagerClock::DoPause() {
  // A second pause must not move mPauseTime, or the time paused so far would count as played.
  if (SetPending(ETYPE_PENDING_PAUSE) == ME_PENDING) return ME_PENDING;
  const std::scoped_lock lock(mTimeLock);
  mbPaused = true;
  mPauseTime = SourceTime();
  return ME_OK;
}

int32_t CManagerClock::DoResume() {
  if (!IsPending(ETYPE_PENDING_PAUSE)) {
    ZudLogPrint(LOG_VERBOSE, kTag, "Manager Clock get resume but no paused!");
    return ME_OK;
  }
  ClearPending(ETYPE_PENDING_PAUSE);
  const std::scoped_lock lock(mTimeLock);
  mbPaused = false;
  // Uses the mPauseTime that DoPause stored, so that the time continues from where it stood.
  mTotalPaused += SourceTime() - mPauseTime;
  return ME_OK;
}

void CManagerClock::DeleteAllObservers() {
  const std::scoped_lock lock(*mLock);
  // Also ends the run loop: CMD_STOP_RUN relies on this line, as ProcessCmd does not clear mbRun
  // itself.
  mbRun = false;
  // Each observer leaves before the list drops it, because other holders may keep it and would go
  // on asking a manager that is gone.
  for (; !mObservers.empty(); mObservers.pop_back()) mObservers.back()->LeaveManager();
}
