#pragma once

#include <atomic>
#include <deque>
#include <functional>
#include <memory>
#include <optional>

#include "media/rezav/base/clock.h"
#include "media/rezav/module/module.h"

class IConfigHAL;
class TimeRateControl;

// Decides for each buffer whether it is presented now or held until the clock reaches it. The main
// consumer waits for nobody: it sets the clock by what it presents. Times are ticks.
//
// ConsumerSync and the operations on the sync queue are for the consumer's own thread.
class CModuleConsumer : public CModule, public IModuleConsumer, public IClockListener {
 public:
  explicit CModuleConsumer(const ModuleRequest& request);
  ~CModuleConsumer() override;

  // After the description is filled.
  int32_t Construct();
  void* QueryInterface(const InterfaceId& id) override;
  // Answers "current position", or "capture picture" with its "picfile".
  int32_t QueryModuleInfo(AMessage* query) override;

  int32_t SetClockObserver(sp<CClockObserver> observer) override;
  sp<CClockObserver> GetClockObserver() override;
  int32_t PermitMainObserver() override;
  int32_t DemoteMainObserver() override;
  int64_t ClockTimeBefore(int64_t next) override { return ClockTimeOf(PresentedTime(next), next); }
  // Only checks. A consumer goes on to post itself CMD_CLOCK_NOTIFY with "current_time".
  int32_t TimeNotify(int64_t now) override;

  virtual int32_t NotifyEOS();
  // A negative time stands for the buffer's own.
  //   ME_OK           present it
  //   ME_CONSUME_NOW  the same, without waiting for what is held before it
  //   ME_NOT_NOW      a copy is held for the clock
  //   ME_PENDING      the same, and enough are held: take no more input; also a subtitle's end
  //   ME_MORE         it could not be held
  //   ME_WRONG_STATE  it is empty
  virtual int32_t ConsumerSync(const CGBuffer& buffer, int64_t time = -1);
  // Presents all that is held.
  virtual int32_t ConsumerSyncQueue();
  // Gives back all that is held.
  virtual int32_t CleanSyncQueue();
  virtual int32_t CaptureConsumerPicture(const char* path);

  int32_t GetSyncQueueSize() const;
  int32_t InsertToSyncQueue(const CGBuffer& buffer);
  // Takes the oldest. ME_NOT_NOW when there is none, ME_MORE when others remain.
  int32_t PopSyncedBuffer(CGBuffer& buffer);
  // Takes the oldest if it is due, else ME_NOT_NOW and `buffer` stays. ME_MORE when the next is due
  // too.
  int32_t RemoveFromSyncQueue(CGBuffer& buffer, int64_t now);
  int32_t OffsetTimeSyncQueue(int64_t offset);
  int32_t ClearClockNotify();
  void CheckFirstSyncOnRunning();

 protected:
  void StopListening() override;
  bool ShouldComsunerPts(int64_t time);
  // The time stamp of what the device is putting out now, if the consumer can tell. The record with
  // the time stamp `next` comes next. Any thread may call.
  virtual std::optional<int64_t> PresentedTime(int64_t /*next*/) { return std::nullopt; }

  std::atomic<bool> mbMainConsumer{false};
  std::atomic<bool> mbResync{true};  // the next main time sets the clock however near it is
  std::atomic<bool> mbFirstSyncDisabled{false};  // no first sync is owed, or none any more
  std::atomic<int64_t> mPositionBase{0};
  std::atomic<int64_t> mLastMainTime{-1};
  std::unique_ptr<TimeRateControl> mpRateControl;
  IConfigHAL* const mpConfigHAL;
  IManagerHAL* mpManagerHAL = nullptr;

  // Held while a frame is presented and while a picture is taken.
  CMutex mConsumerLock;
  // Writes the picture to the file. Set it with mConsumerLock held.
  std::function<int32_t(const char* path)> mCaptureTarget;

 private:
  int64_t ClockTimeOf(std::optional<int64_t> presented, int64_t next) const;
  int32_t SyncMain(CClockObserver& observer, MediaType type, int64_t time);
  int32_t SyncFollower(const CGBuffer& buffer, int64_t time);
  int64_t CurrentPosition();
  int64_t MainPosition(int64_t presented);
  bool SourceAsksPositionByTime() const;
  int32_t SyncMode() const;
  double PlaySpeed() const;
  int32_t SetNotifyTime(int64_t time);
  std::optional<int64_t> OldestTime() const;
  void DropSyncQueue();

  mutable CMutex mSyncLock;  // guards the rest; never held while the clock is called
  sp<CClockObserver> mpClockObserver;
  std::deque<CGBuffer> mSyncQueue;  // oldest first
};
