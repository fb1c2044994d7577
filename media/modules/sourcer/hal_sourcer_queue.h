#pragma once

#include <functional>
#include <map>
#include <set>

#include "media/component/actions/play_info.h"
#include "media/modules/sourcer/hal_sourcer.h"
#include "media/modules/sourcer/live_refill.h"
#include "media/modules/sourcer/rate_windows.h"
#include "media/modules/sourcer/route_trace.h"
#include "media/modules/sourcer/source_values.h"
#include "media/modules/sourcer/steal_time.h"
#include "media/rezav/base/active_object.h"

class CAdaptiveSpeed;
class CManagerActions;
class CModuleSourcer;
class IConfigEnvContext;
class ZudGeneralConfig;

// What the two packet queues have in common: the reading thread, the buffer monitor, the control of
// the download, and seeks. A subclass adds the source.
//
// One lock guards all that changes, the pending flags included. The source is never read or sought
// under it, and what could call back (the owner, the limiter, a controller) is put off with Defer.
class CHalSourcerQueue : public CActiveObject, public CHalSourcer {
 public:
  ~CHalSourcerQueue() override;

  void Delete() override;
  int32_t GetId() const override;

  int32_t Start() override { return SendCmd(SCmd(CMD_HAL_START_READING)); }
  void Stop() override;
  int32_t ReadFrame(CMediaSample* sample, const FullTracks& full) override;
  int32_t Seek(int64_t position, bool asynchronous) override;
  void ResetLastSeek() override;
  int32_t Pause(bool limitSpeed) override;
  int32_t Resume(bool limitSpeed) override;
  void CheckBuffer() override;
  bool HasNothingNear(MediaType type, int64_t pts) override;
  int32_t ConfigHal(const AMessage& settings) override;

  void OnRun() override;
  int32_t ProcessCmd(SCmd& cmd) override;

 protected:
  static constexpr int32_t kDefaultBitrate = 204800;
  static constexpr int64_t kRecentMs = 1000;

  // Where the two differ by a name or a number.
  struct Kind {
    const char* threadName;
    const char* className;
    const char* tag;
    const char* impairmentText;
    const char* emptyText;
    const char* endText;
    // An adaptive stream is measured by its longer track, and shows its state in the settings.
    bool adaptive;
    int32_t countUnderflowsBit;  // in the remote optimize mode
    StealTime::Rules (*stealRules)(int32_t optimizeMode);
  };
  // The "hal_buffer_state" of the engine's settings.
  enum Fill : int32_t { FILL_LOW, FILL_PLAYABLE, FILL_FULL };

  // The owner and its configuration outlive the queue.
  CHalSourcerQueue(const Kind& kind, CModuleSourcer* owner, ZudGeneralConfig* config,
                   const AMessage& options);
  int32_t Construct();

  // The source's side, without the lock and on the reading thread.

  // ME_OK, ME_PENDING to try again, kEndOfStream after QueueEnd, or ME_FAILED to read no more.
  virtual int32_t ReadSample() = 0;
  virtual int32_t DoSeekOutOfBuffer(int64_t position) = 0;
  // Nothing for a command that the subclass doesn't know either.
  virtual std::optional<int32_t> ProcessOwnCmd(const SCmd&) { return std::nullopt; }

  // The source's side, with the lock held.

  // False when the source has to be sought.
  virtual bool DoSeekInBuffer(int64_t position) = 0;
  // A caller is about to wait for the reading thread.
  virtual void InterruptForSeek() {}
  virtual bool DataQueueIsHungry() const = 0;
  // Bytes per second.
  virtual int32_t GetRecentBitrate() const = 0;
  // Where a track lies in the film, as far as its container tells. Microseconds.
  struct TrackSpan {
    int64_t begin = INT64_MIN;
    int64_t end = INT64_MAX;
  };
  virtual TrackSpan SpanOfTrack(MediaType) const { return {}; }
  virtual void OnMonitorRun() {}
  virtual void OnStateReport() {}
  virtual void OnLoading() {}
  virtual void OnSampleQueued() {}
  virtual void ConfigOwn(const AMessage&) {}

  // Runs `work` under the lock, and then what was deferred.
  template <class Work>
  void Locked(Work work) {
    std::unique_lock lock(mMutex);
    work();
    RunDeferred(lock);
  }

  // For ReadSample, without the lock.
  void QueueSample(QueuedSample sample);
  void QueueEnd(std::optional<int32_t> result);
  int32_t RetryAfter(std::chrono::milliseconds pause);
  static bool IsConnectionTrouble(int32_t error);
  // Without the lock too. Bytes per second.
  void SetBitrate(int64_t bitrate);

  // The rest needs the lock.
  void Defer(std::function<void()> call) { mDeferred.push_back(std::move(call)); }
  void NotifyBufferMsg(SMsg msg);
  void FlushBufferQueue();
  void BeginSeek(int32_t segment);
  int32_t SeekBufferQueue(int64_t position);
  // `segment` is the one that the seek has led to.
  void setParamsAfterSeek(int64_t position, int32_t segment);
  // Each is true when the query asked for it.
  bool AnswerReadState(AMessage* query) const;
  bool AnswerHistory(AMessage* query) const;
  // Takes the lock itself.
  bool AnswerBufferState(AMessage* query);
  const SampleTotals& Queued() const { return mDataQueue.Totals(); }
  // Milliseconds that can be played: until the first of two streams runs out.
  int64_t Playable() const;
  bool HasOneStream() const;

  const Kind& mKind;
  const char* const mTag;
  CModuleSourcer* const mpOwner;
  ZudGeneralConfig* const mpEngineConfig;
  IConfigEnvContext* const mpEnv;
  CManagerActions* const mpActionManager;
  const int32_t mPlayerId;
  const SourceType mSourceType;
  std::unique_ptr<CAdaptiveSpeed> mpAdaptiveSpeed;  // null when the download is not limited

  mutable CMutex mMutex;  // guards the rest
  AMessage mSourceParam;
  SampleQueue mDataQueue;
  BufferLimits mLimits;
  RouteTrace mRouteTrace;
  SampleTotals mDownloaded;  // all that was ever queued
  int32_t mBitrate = kDefaultBitrate;
  int32_t mLastReadRet = 0;
  int32_t mCurrentSegment = -1;  // of the last sample handed out
  // Both since the last seek. What it leaves out before its target is taken, but not handed out.
  std::map<MediaType, int64_t> mTakenUntil;  // microseconds
  std::set<MediaType> mHandedOut;
  bool mbEndTaken = false;
  bool mbFirstSampleTaken = false;
  std::optional<LiveRefill> mLiveRefill;  // for a source without an end

  struct SeekState {
    int32_t waiting = 0;  // commands that the reading thread has not finished
    bool accurate = false;
    bool videoFound = true;
    bool audioFound = true;
    bool landed = false;  // a sample from before the target or near it was read
    bool inBuffer = false;
    bool needLoad = false;   // it left too little in the buffer
    bool refilling = false;  // `threshold` holds in place of the high limit
    bool tooSlow = false;    // the refill has taken so long that it doesn't any more
    bool firstPtsPending = false;
    int32_t threshold = 0;
    int32_t segmentBefore = -1;
    int32_t segmentAfter = -1;
    int64_t startTime = 0;
    int64_t doneTime = 0;
  };
  SeekState mSeek;
  int64_t mLastSeek = 0;
  const int32_t mSeekSpeedUpMode;

 private:
  void ReadOptimizeMode(const HalBufferConfig& remote);
  void RunDeferred(std::unique_lock<CMutex>& lock);
  bool MayRead() const;
  int32_t RunCommand(const SCmd& cmd);
  bool IsLeftOver(const QueuedSample& sample) const;
  void CheckFirstFrameTime();
  static bool MayOvertake(const QueuedSample& sample, const FullTracks& full);
  QueuedSample TakeSample(size_t index = 0);
  void HandleEOS();
  void DoPause(bool limitSpeed);
  void DoResume(bool limitSpeed);
  void Release(PendingFlag flag);

  // hal_sourcer_monitor.cpp
  void BufferMonitor(bool afterRead);
  void MonitorIdle(bool afterRead);
  void MonitorLow();
  void MonitorHigh(bool afterRead);
  bool IsPipelineDry(int32_t* video, int32_t* audio) const;
  void CheckUnderflow();
  void StopReadingWhenFull(bool afterRead);
  bool DataQueueIsFull() const;
  bool DataQueueIsHigh();
  int32_t HighThreshold();
  int32_t EnterLow(bool seeking);
  void EnterHigh(const char* from);
  void NotifyUnderflow();
  void NotifyEstimate(SMsg msg);
  void AskForContentTimes();
  void DoStealTime();
  void ShowFill(Fill fill);
  void LogState(const char* text) const;

  // hal_sourcer_speed.cpp
  void CreateAdaptiveSpeed();
  void FollowTargetBuffer();
  void SetFullDuration(int32_t seconds);
  void ReportState(int64_t now);
  void UpdateNetInfo();
  void GetSpeedAndBitrate(double* speed, int32_t* bitrate);
  void ConfigBufferSpeed(int32_t bitrate);
  void DoActionManagerCmd(int32_t actions);
  void SwitchFullDuration(int64_t duration);
  void EnableSpeedLimit(bool enable);
  void SetDownloadLimit(int32_t speed) const;
  void PauseDownload(bool pause) const;
  double PlaySpeed() const;

  // hal_sourcer_seek.cpp
  int32_t RunSeekCommand(const SCmd& cmd);
  std::optional<size_t> FindSeekKey(int64_t targetMs) const;
  void DropBeforeTarget(int64_t targetMs);
  bool ReachesTarget(const QueuedSample& sample);
  bool PassesAccurateFilter(QueuedSample& sample);
  bool IsDisposable(const QueuedSample& sample) const;
  void PostFirstFrameMsgAfterSeek(const QueuedSample& sample);
  void CalcSeekBufferHighDuration();

  const BufferLimits mDefaults;
  bool mbAttached = false;
  std::atomic<bool> mbReaderRuns{false};
  bool mbTraceRoutes = false;
  int32_t mAdaptiveSpeedMode = 0;
  double mDynamicSeekBufferRatio = 0.667;
  int64_t mSourceCreateTime = 0;  // wall clock, microseconds; 0 from the first sample on

  std::deque<std::function<void()>> mDeferred;
  bool mbRunningDeferred = false;
  bool mbReadFailed = false;
  bool mShouldWaitBuffer = false;  // nothing is handed out while the state is idle
  int64_t mLastQueuedPts = 0;      // milliseconds

  PlayBufferState mBufferState = PLAY_BUFFER_IDLE;
  std::optional<Fill> mShownFill;
  bool mbWasHigh = false;
  bool mbForcedPlay = false;
  int32_t mUnderflows = -1;  // -1 when they are not counted
  std::optional<StealTime> mStealTime;

  BitrateWindow mBitrateWindow;
  DownloadSpeedWindow mSpeedWindow;
  PlayInfo mNetInfo;
  int64_t mLastReportTime = SteadyMs();
  int64_t mLastSpeedSampleTime = mLastReportTime;
  uint32_t mReports = 0;
  int32_t mCurrentVideoBitrate = 0;
  int32_t mBitrateBeforeBuffering = 0;
  int32_t mSpeedBeforeBuffering = 0;
  std::optional<int64_t> mSavedFullDuration;  // while "buffer_full_switch" holds
  bool mbSpeedLimitSuspended = false;
};
