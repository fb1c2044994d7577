// When playback has to wait for the queue, and reading for playback. All runs under the lock.

#include "common/osal/zud_log.h"
#include "media/component/actions/manager_actions.h"
#include "media/modules/sourcer/hal_sourcer_queue.h"
#include "media/rezav/config/config.h"
#include "media/rezav/module/sourcer.h"

namespace {
// Decides whether playback must wait for data and whether reading may rest, by comparing what is
// queued with mLimits. BufferMonitor acts on mBufferState: in IDLE the first fill is awaited, in
// LOW playback waits, in HIGH it runs and the reader may be stopped. EnterLow and EnterHigh carry
// out the changes between these states, tell the action manager and send the matching message.
// Calls to the owner are put off with Defer, because the queue's lock is held while the state is
// judged.
constexpr int64_t kReportIntervalMs = 500;
constexpr int64_t kSlowRunMs = 1000;
constexpr int32_t kUnderflowsForgiven = 3;
// In milliseconds, like mLimits.high, which NotifyUnderflow raises by this step.
constexpr int32_t kHighStep = 2000;
constexpr int32_t kHighestHigh = 18000;
}  // namespace

// Adding to the queue passes afterRead as true, taking from it or merely checking passes false.
// Only the latter looks for an underflow, as a sample that has just arrived can't have drained the
// queue.
void CHalSourcerQueue::BufferMonitor(bool afterRead) {
  const int64_t now = SteadyMs();
  if (mbTraceRoutes) mRouteTrace.StartIfDue(mPlayerId, Queued().Longer(), mTag);
  OnMonitorRun();
  if (now - mLastReportTime > kReportIntervalMs) ReportState(now);
  UpdateNetInfo();
  // The lambda takes a copy of mNetInfo, since it runs with the lock released, when the reading
  // thread may already be changing the original.
  Defer([this, info = mNetInfo] { mpActionManager->UpdateEveryFrame(mPlayerId, info); });

  switch (mBufferState) {
    case PLAY_BUFFER_IDLE:
      MonitorIdle(afterRead);
      break;
    case PLAY_BUFFER_LOW:
      MonitorLow();
      break;
    case PLAY_BUFFER_HIGH:
      MonitorHigh(afterRead);
      break;
  }
  if (const int64_t took = SteadyMs() - now; took > kSlowRunMs)
    ZudLogPrint(LOG_WARNING, mTag, "BufferMonitor too long ! %ld", took);
}

void CHalSourcerQueue::MonitorIdle(bool afterRead) {
  // At the end of the stream nothing would ever end the wait.
  if (!afterRead && mDataQueue.empty() && mbFirstSampleTaken && !IsPending(ETYPE_PENDING_EOS)) {
    int32_t video = 0;
    int32_t audio = 0;
    // Both counts are filled in even when the answer is false; here they only serve the report
    // below.
    if (IsPipelineDry(&video, &audio)) {
      LogState("BufferMonitor DataQueueIsEmpty in idle.");
      // Running dry before the first fill is announced like a wait after a seek. The amount that
      // EnterLow returns is ignored here, while CheckUnderflow uses it.
      EnterLow(true);
      const SampleTotals& queued = Queued();
      ZudLogReport(LOG_INFO, mTag,
                   "BufferMoniter: change buffer state to LOW from IDLE (a:%ld/%ld, v:%ld/%ld, "
                   "pl:%d/%d)",
                   queued.audio.duration, queued.audio.bytes, queued.video.duration,
                   queued.video.bytes, audio, video);
    }
  }
  if (DataQueueIsHigh()) {
    LogState("BufferMonitor DataQueueIsHigh in idle.");
    EnterHigh("IDLE");
  }
  DoStealTime();
}

void CHalSourcerQueue::MonitorLow() {
  if (const int32_t enough = mpActionManager->GetLoadingEndTimeMs(mPlayerId); enough > 0) {
    // HighThreshold takes the smaller of this and the usual threshold: with 800 here and 2000
    // usual, playback resumes above 800; with 3000 here it stays at 2000. EnterHigh undoes both
    // settings.
    mLimits.almostHigh = enough;
    mbForcedPlay = true;
    ZudLogPrint(LOG_DEBUG, mTag, "BufferMonitor: get force play buffer time %d", enough);
  }
  // The live refill has a say only after the queue has been high once, so the first fill still
  // goes by HighThreshold.
  const bool refilled =
      mLiveRefill && mbWasHigh && mLiveRefill->IsEnough(Queued().Longer(), SteadyMs());
  if (refilled || DataQueueIsHigh()) EnterHigh("LOW");
}

void CHalSourcerQueue::MonitorHigh(bool afterRead) {
  if (IsPending(ETYPE_PENDING_EOS)) return LogState("BufferMonitor ETYPE_PENDING_EOS.");
  const bool full = DataQueueIsFull();
  // Full wins over hungry: a queue above its byte limit mustn't restart the reader, however short
  // its duration is.
  if (!full && DataQueueIsHungry()) {
    ShowFill(FILL_PLAYABLE);
    if (IsPending(ETYPE_PENDING_WAITOUT)) {
      // The download resumes before Release wakes the reading thread.
      PauseDownload(false);
      LogState("BufferMonitor ETYPE_PENDING_WAITOUT.");
      Release(ETYPE_PENDING_WAITOUT);
    }
    // A short queue alone is no underflow yet, as the pipelines behind it may still hold samples;
    // CheckUnderflow asks them.
    if (!afterRead && Queued().Longer() < mLimits.low) CheckUnderflow();
  }
  if (full) StopReadingWhenFull(afterRead);
  DoStealTime();
}

// Of sound or pictures alone, the other pipeline is always empty.
bool CHalSourcerQueue::IsPipelineDry(int32_t* video, int32_t* audio) const {
  mpEnv->GetBufferedCounts(video, audio);
  const auto plays = [this](MediaType type) {
    return !mpOwner->GetEnabledIdentities(type).empty();
  };
  // One empty pipeline is enough: with 3 pictures and 0 sounds buffered and both kinds enabled
  // this is dry, but with no sound track enabled it isn't.
  return (*video < 1 && plays(MEDIA_VIDEO)) || (*audio < 1 && plays(MEDIA_AUDIO));
}

void CHalSourcerQueue::CheckUnderflow() {
  int32_t video = 0;
  int32_t audio = 0;
  // A seek that had to load and is still refilling counts as an underflow even if the pipelines
  // hold something. IsPipelineDry stands first so that the counts are filled for the report in
  // either case.
  if (!IsPipelineDry(&video, &audio) && !(mSeek.needLoad && mSeek.refilling)) return;

  if (!mKind.adaptive) {
    ZudLogPrint(LOG_INFO, mTag, "[REZURE]:DataQueueIsLow plVideoCount(%d), plAudioCount(%d)", video,
                audio);
  }
  LogState("BufferMonitor DataQueueIsLow.");
  // Begin gets the limits as they were during playback, before the action manager's answer can
  // replace high.
  if (mLiveRefill) mLiveRefill->Begin(mLimits, SteadyMs());
  const int32_t high = EnterLow(mSeek.refilling);
  // This also overrides the raise that NotifyUnderflow may just have made.
  if (high > 0 && mSourceType != SOURCE_FEED) mLimits.high = high;
  const SampleTotals& queued = Queued();
  ZudLogReport(LOG_INFO, mTag,
               "BufferMoniter: change buffer state to LOW from HIGH (a:%ld/%ld, v:%ld/%ld), "
               "(low:%d), pl(%d/%d), bufferHighTime(%d)",
               queued.audio.duration, queued.audio.bytes, queued.video.duration, queued.video.bytes,
               mLimits.low, audio, video, high);
}

void CHalSourcerQueue::StopReadingWhenFull(bool afterRead) {
  LogState("BufferMonitor DataQueueIsFull.");
  ShowFill(FILL_FULL);
  if (mKind.adaptive) ZudLogPrint(LOG_VERBOSE, mTag, "BufferMonitor: maxBuffer: %ld", mLimits.full);
  // Once WAITOUT is set the download has already been dealt with, so later runs on a full queue
  // don't abort it again.
  if (!IsPending(ETYPE_PENDING_WAITOUT) && mSavedFullDuration) {
    if (mKind.adaptive) {
      ZudLogPrint(LOG_INFO, mTag, "Abort Download when switch 1");
    } else {
      ZudLogPrint(LOG_INFO, mTag, "Buffer Full, abort download, max buffer: %ld", mLimits.full);
    }
    PauseDownload(true);
  }
  // Trimming is left to runs after a read, which are the ones that made the queue grow. The cast
  // keeps the sum from being computed in 32 bits.
  if (mSourceType == SOURCE_LIVE_TRIMMED && afterRead)
    mDataQueue.FlushBufferQueueTime(int64_t{mLimits.high} + BufferLimits::kTrimMargin, mTag);
  // A stream without key frames can't be trimmed, and must not take all memory.
  if (mSourceType != SOURCE_LIVE_TRIMMED || Queued().Bytes() > mLimits.maxBytes)
    SetPending(ETYPE_PENDING_WAITOUT);
}

bool CHalSourcerQueue::DataQueueIsFull() const {
  return Queued().Longer() > mLimits.full || Queued().Bytes() > mLimits.maxBytes;
}

// A refill after a seek has its own threshold; otherwise the first fill uses first and later ones
// use high. Asking has side effects: it may use up the force-play request and set mSeek.tooSlow.
int32_t CHalSourcerQueue::HighThreshold() {
  const bool first = !mbWasHigh || mBufferState == PLAY_BUFFER_IDLE;
  int32_t threshold = mSeek.refilling ? mSeek.threshold : first ? mLimits.first : mLimits.high;
  if (mbForcedPlay || mpEnv->TakeForcePlay()) threshold = std::min(threshold, mLimits.almostHigh);
  if (!mSeek.refilling || mDynamicSeekBufferRatio <= 0) return threshold;

  // A buffer that fills hardly faster than it plays would run dry again soon.
  const int64_t buffered = Queued().Longer();
  const int64_t elapsed = SteadyMs() - mSeek.startTime;
  // With a ratio of 0.5, a threshold of 1000 and 1200 ms buffered, the limit is 600 ms: after 500
  // ms the threshold stands, after 700 ms high applies instead.
  if (buffered < threshold || elapsed < buffered * mDynamicSeekBufferRatio) return threshold;
  // Keeps the log to one line per refill, until FlushBufferQueue resets the flag.
  if (!std::exchange(mSeek.tooSlow, true)) {
    ZudLogPrint(LOG_INFO, mTag,
                "Seek costs too much time, buffered:%ld, elapsed:%ld, seek buffer:%d, change to:%d",
                buffered, elapsed, threshold, mLimits.high);
  }
  return mLimits.high;
}

bool CHalSourcerQueue::DataQueueIsHigh() {
  const int32_t threshold = HighThreshold();
  if (Queued().Longer() > threshold) {
    ZudLogPrint(LOG_INFO, mTag,
                "BufferMonitor DataQueueIsHigh highDuration: %d, isSeeking: %d, "
                "mFirstBufferHighDurations: %d, mPacketBufferHighDurations: %d, "
                "mPacketBufferAlmostHighDurations: %d\n",
                threshold, mSeek.refilling, mLimits.first, mLimits.high, mLimits.almostHigh);
    return true;
  }
  // Outside HIGH nothing else looks at the byte limit. Without this, a stream of high bitrate
  // could go on filling memory while playback waits for a duration. With a limit of 40 MB, more
  // than 30 MB counts as high.
  if (Queued().Bytes() <= mLimits.maxBytes * 3 / 4) return false;
  ZudLogPrint(LOG_INFO, mTag, "BufferMonitor DataQueueIsHigh pktDuration: %ld, isSeeking: %d\n",
              Queued().Longer(), mSeek.refilling);
  return true;
}

// Returns how much the action manager wants loaded, if it has an opinion.
int32_t CHalSourcerQueue::EnterLow(bool seeking) {
  // Must come before the state changes, because the message tells a wait in IDLE from one during
  // playback.
  NotifyUnderflow();
  mBufferState = PLAY_BUFFER_LOW;
  ShowFill(FILL_LOW);
  Release(ETYPE_PENDING_PAUSE);  // playback waits for the reader now
  OnLoading();
  return mpActionManager->LoadingStart(mPlayerId, seeking);
}

void CHalSourcerQueue::EnterHigh(const char* from) {
  if (std::exchange(mSeek.refilling, false)) {
    mpActionManager->NotifyFirstFrameAfterSeek(mPlayerId);
    mLimits.low = mDefaults.low;
  }
  // Only the first time, and deferred, because AskForContentTimes takes the lock itself.
  if (!std::exchange(mbWasHigh, true)) Defer([this] { AskForContentTimes(); });
  mbForcedPlay = false;
  mLimits.almostHigh = mDefaults.almostHigh;

  NotifyEstimate(SMsg(MSG_DATASOURCE_BUFFERDONE));
  mBufferState = PLAY_BUFFER_HIGH;
  ShowFill(FILL_PLAYABLE);
  mpActionManager->LoadingEnd(mPlayerId);
  const SampleTotals& queued = Queued();
  ZudLogReport(LOG_INFO, mTag,
               "BufferMoniter: change buffer state to HIGH from %s (a:%ld/%ld, v:%ld/%ld), "
               "(high:%d, first:%d, seek:%d)",
               from, queued.audio.duration, queued.audio.bytes, queued.video.duration,
               queued.video.bytes, mLimits.high, mLimits.first, mSeek.threshold);
}

// Without the lock.
void CHalSourcerQueue::AskForContentTimes() {
  const auto ask = [this](const char* name) {
    AMessage query;
    int64_t ticks = 0;
    // The entry under this name is the question; the zero stays as the answer if nobody overwrites
    // it.
    query.setInt64(name, ticks);
    mpOwner->QueryModuleInfo(&query);
    query.findInt64(name, &ticks);
    return ticks / kTicksPerMs;
  };
  const int64_t duration = ask("duration");
  const int64_t start = ask("start position");
  Locked([&] { mStealTime->SetContent(start, duration); });
}

void CHalSourcerQueue::NotifyUnderflow() {
  mBitrateBeforeBuffering = mBitrateWindow.Value();
  mSpeedBeforeBuffering = mSpeedWindow.Value();
  // The fourth underflow is the first to raise high: 5000 becomes 7000, 17000 becomes 18000, and
  // from there it stays. A negative mUnderflows means that counting is switched off.
  if (mSourceType == SOURCE_ON_DEMAND && mUnderflows >= 0 && ++mUnderflows > kUnderflowsForgiven)
    mLimits.high = std::min(mLimits.high, kHighestHigh - kHighStep) + kHighStep;

  SMsg underflow(MSG_DATASOURCE_UNDERFLOW);
  if (mSeek.refilling || mBufferState == PLAY_BUFFER_IDLE)
    underflow.param.setInt32("hal buffer underflow during state idle", mSeek.refilling ? 1 : 2);
  const int32_t score = mpActionManager->GetNetInfoValue();
  ZudLogPrint(LOG_INFO, mTag, "%s network score(%d).\n", mKind.className, score);
  underflow.param.setInt32("source current network score", score);
  NotifyEstimate(std::move(underflow));
}

void CHalSourcerQueue::NotifyEstimate(SMsg msg) {
  // The estimate is taken now, with the lock held, though the message itself goes out later.
  msg.param.setInt64("estimate buffer time in ms", Playable());
  NotifyBufferMsg(std::move(msg));
}

void CHalSourcerQueue::DoStealTime() {
  const StealTime::Buffer buffer{.duration = Queued().Longer(),
                                 .high = mLimits.high,
                                 .wasHigh = mbWasHigh,
                                 .newestPts = mLastQueuedPts,
                                 .now = SteadyMs()};
  // Each code returned becomes a message of its own with a fresh estimate.
  for (const int32_t code : mStealTime->DoStealTime(buffer)) NotifyEstimate(SMsg(code));
}

void CHalSourcerQueue::ShowFill(Fill fill) {
  // Writes the setting only when the value changes, as the monitor calls this on nearly every run.
  if (mKind.adaptive && std::exchange(mShownFill, fill) != fill)
    mpEngineConfig->SetInt32("hal_buffer_state", fill);
}

void CHalSourcerQueue::LogState(const char* text) const {
  if (ZudLogLevel() < LOG_DEBUG) return;
  const AString bufferState =
      mKind.adaptive ? "" : AString::format(" bufferstate(%d)", mBufferState);
  const SampleTotals& queued = Queued();
  ZudLogPrint(
      LOG_DEBUG, mTag,
      "[%s], state(%d)%s pending(%d). Count(%zu): video (%d, %ld, %ld), audio (%d, %ld, %ld)", text,
      mState.load(), bufferState.c_str(), mPending.flags.load(), mDataQueue.size(),
      queued.video.count, queued.video.duration, queued.video.bytes, queued.audio.count,
      queued.audio.duration, queued.audio.bytes);
}
