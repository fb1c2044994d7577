#pragma once

#include <atomic>
#include <chrono>
#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "media/rezav/base/active_object.h"
#include "media/rezav/base/config_manager.h"

class CClockObserver;
class CManagerClock;

class IClockListener : public virtual IObject {
 public:
  static constexpr InterfaceId kId = interface_id::kClockListener;

  // The time that was asked for has come. Runs on the clock's thread: hand the time on and return.
  virtual int32_t TimeNotify(int64_t now) = 0;
};

// How the clock sees a consumer module.
class IModuleConsumer : public virtual IObject {
 public:
  static constexpr InterfaceId kId = interface_id::kModuleConsumer;

  virtual int32_t SetClockObserver(sp<CClockObserver> observer) = 0;
  virtual sp<CClockObserver> GetClockObserver() = 0;
  // Both call back PermitMainListener or DemoteMainListener of the observer.
  virtual int32_t PermitMainObserver() = 0;
  virtual int32_t DemoteMainObserver() = 0;
  // What the clock has to tell now if the record that is presented next has this time stamp.
  virtual int64_t ClockTimeBefore(int64_t next) = 0;
};

// Where the clock takes its time from.
class IClockSource : public virtual IObject {
 public:
  static constexpr InterfaceId kId = interface_id::kClockSource;

  // Ticks since Start.
  virtual int64_t GetTime() = 0;
  virtual int64_t GetSystemTimeUs() = 0;
  // Seconds per tick.
  virtual void SetTimeBase(const ZudRational& timeBase) = 0;
  virtual void GetTimeBase(ZudRational* timeBase) = 0;
  virtual void Start() = 0;
};

class CClockSourceSystem : public virtual CObject, public IClockSource {
 public:
  static Owned<CClockSourceSystem> Create();
  ~CClockSourceSystem() override;

  void* QueryInterface(const InterfaceId& id) override;
  const char* GetObjectName() const override { return "CClockSourceSystem"; }

  int64_t GetTime() override;
  int64_t GetSystemTimeUs() override;
  void SetTimeBase(const ZudRational& timeBase) override;
  void GetTimeBase(ZudRational* timeBase) override { *timeBase = mTimeBase; }
  void Start() override;

 private:
  ZudRational mTimeBase{1, kTicksPerSecond};
  std::atomic<int64_t> mOriginUs{0};
};

// The clock in media time, for the listeners that have to stay together. One of them, the main
// listener, sets it with SyncTime; the others follow. TimeNotify may call the observer back.
class CClockObserver : public virtual CObject {
 public:
  static sp<CClockObserver> Create(CManagerClock* manager);
  ~CClockObserver() override;

  void Delete() override;
  const char* GetObjectName() const override { return "Observer Clock"; }

  int64_t GetCurrentTime() const;
  // The same, for those who ask often: it does not log.
  int64_t GetTime() const;
  // From now on the time runs on from `timeStamp`.
  int32_t SyncTime(int64_t timeStamp);
  // Media time for each unit of the manager's. Sound that ends before the pictures leaves them to
  // the clock alone.
  void SetSpeed(double speed);
  int32_t OnHeartBeat(int64_t managerTime);

  int32_t AddListener(IClockListener* listener, int32_t repeatMode = 0);
  // Once it returns the listener is not called any more. Hold no lock that its TimeNotify takes.
  int32_t RemoveListener(IClockListener* listener);
  int32_t RemoveAllListeners();
  bool HasListener(IClockListener* listener) const;

  // One call of TimeNotify at `time`. ME_WRONG_STATE before the first SyncTime.
  int32_t SetNotifyTime(IClockListener* listener, int64_t time);
  // -1 when none is set.
  int64_t GetNotifyTime(IClockListener* listener) const;
  int32_t ClearNotifyTime(IClockListener* listener);

  int32_t PermitMainListener(IClockListener* listener);
  int32_t DemoteMainListener(IClockListener* listener);
  // Makes the listener's consumer the main one in place of the present one.
  int32_t SwitchMainListener(IClockListener* listener);

 private:
  friend class CManagerClock;

  struct ListenerEntry {
    int64_t notifyTime = -1;
    int32_t repeatMode = 0;
  };

  explicit CClockObserver(CManagerClock* manager) : mpManager(manager) {}
  // The clock goes; the observer stays for those who still hold it, and stands.
  void LeaveManager();
  int64_t ManagerTime() const;
  // What it shows at that time of the manager's. Needs mLock.
  int64_t TimeAt(int64_t managerTime) const;
  // The manager's time at which the first listener is due. Nothing while none has a notify time.
  std::optional<int64_t> DueTime() const;
  // Runs `work` on the listener's entry, with the lock held.
  template <class Work>
  int32_t WithEntry(IClockListener* listener, Work work);

  CMutex mCalling{true};  // held during TimeNotify; taken before mLock
  mutable CMutex mLock;   // guards the rest
  CManagerClock* mpManager;
  std::map<IClockListener*, ListenerEntry> mListeners;
  IClockListener* mpMainListener = nullptr;
  bool mbSynced = false;
  int64_t mSyncedTime = 0;
  int64_t mStartTime = 0;  // the manager's time at the last SyncTime or SetSpeed
  double mSpeed = 1;
};

// The engine's clock: the time of its source without the pauses.
class CManagerClock : public CActiveObject {
 public:
  static constexpr ManagerKind kManager = MANAGER_CLOCK;

  static Owned<CManagerClock> Create() { return CreateObject<CManagerClock>(); }
  CManagerClock() : CActiveObject("Manager Clock") {}
  ~CManagerClock() override;

  int32_t Construct();
  void Delete() override;
  const char* GetObjectName() const override { return "Manager Clock"; }

  int32_t SetClockSource(Owned<IClockSource> source);
  int32_t Start();
  // While paused, and once Stop has returned, no listener is called.
  int32_t Pause() { return SendCmd(SCmd(CMD_PAUSE)); }
  int32_t Resume() { return SendCmd(SCmd(CMD_RESUME)); }
  int32_t Stop() { return SendCmd(SCmd(CMD_STOP_RUN)); }
  // From here on only Stop is obeyed.
  int32_t EnterError() { return SendCmd(SCmd(CMD_CLOCK_ERROR)); }
  bool IsRunning() const { return mbRun; }

  int64_t GetCurrentTime() const;
  // The same, as the clock's own thread sees it.
  int64_t QueryTime();

  // The clock keeps it until Stop.
  sp<CClockObserver> CreateObserver();
  // Null when no observer knows the listener.
  sp<CClockObserver> FindObserverOfListener(IClockListener* listener) const;

  void OnRun() override;
  int32_t ProcessCmd(SCmd& cmd) override;

 private:
  friend class CClockObserver;

  int64_t SourceTime() const { return mSource ? mSource->GetTime() : 0; }
  void StartSource();
  void HeartBeat();
  // Rests until a listener is due, since beats before would only cost processor time, but at least
  // until `nextBeat`. True when a command has come first.
  bool AwaitCmd(SCmd& cmd, std::chrono::steady_clock::time_point nextBeat);
  // Until the first listener is due. Nothing while none has a notify time.
  std::optional<std::chrono::microseconds> IdleTime() const;
  void EndRest();
  int32_t DoPause();
  int32_t DoResume();
  void DeleteAllObservers();

  std::atomic<bool> mbResting{false};
  std::unique_ptr<CEvent> mEvent;
  std::unique_ptr<CMutex> mLock;  // guards the observers
  std::vector<sp<CClockObserver>> mObservers;

  mutable CMutex mTimeLock;  // guards the rest
  Owned<IClockSource> mSource;
  bool mbPaused = true;    // before the first run too
  int64_t mPauseTime = 0;  // the source's time at the last pause
  int64_t mTotalPaused = 0;
};
