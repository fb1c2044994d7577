// The queue's life, its reading thread and its answers.

#include "media/modules/sourcer/hal_sourcer_queue.h"

extern "C" {
#include <libavutil/common.h>
}

#include <cerrno>

#include "common/osal/number_text.h"
#include "common/osal/zud_log.h"
#include "media/component/actions/manager_actions.h"
#include "media/libnetcache/tools/mv_callbacks.h"
#include "media/rezav/base/seek_window.h"
#include "media/rezav/config/config.h"
#include "media/rezav/module/media_packet.h"
#include "media/rezav/module/sourcer.h"
#include "media/rezav/utils/component_utils.h"
#include "media/streams/interfaces/adaptive_speed.h"

namespace {
// Keeps packets between a reading thread and the modules that consume them. Construct starts OnRun
// on that thread, which alternates between commands and the derived class's ReadSample; samples
// enter through QueueSample, the end through QueueEnd, and both leave through ReadFrame. Either
// side then runs BufferMonitor, whose pending flags let the reader rest or go on. State shared by
// the threads is changed under mMutex, mostly through Locked, while calls to other objects are
// collected by Defer and run with the lock released. Stop has to end the reading thread before the
// queue is flushed.
constexpr const char* kLimitSpeed = "limitspeed";
// A reader that waits for a stalled server must not hold up the seek or stop that would free it.
constexpr std::chrono::milliseconds kPauseWait{100};
// Half a second, in the microseconds of a sample's pts.
constexpr int64_t kOvertakingUs = 500000;
constexpr int64_t kFarApartUs = 10000000;  // no film has sound so far from its pictures
constexpr int64_t kLastSoundUs = 100000;
}  // namespace

// mLimits needs mpEnv, and mDefaults copies mLimits, so these members must be declared in that
// order. mDefaults keeps the configured values, to which EnterHigh returns after a seek or a
// forced start.
CHalSourcerQueue::CHalSourcerQueue(const Kind& kind, CModuleSourcer* owner,
                                   ZudGeneralConfig* config, const AMessage& options)
    : CActiveObject(kind.threadName),
      mKind(kind),
      mTag(kind.tag),
      mpOwner(owner),
      mpEngineConfig(config),
      mpEnv(Query<IConfigEnvContext>(config)),
      mpActionManager(CManagerActions::CreateInstance()),
      mPlayerId(config->GetInt32("data source id")),
      mSourceType(SourceTypeOf(options)),
      mSourceParam(options),
      mLimits(
          BufferLimits::For(options, mpEnv->GetHalBufferConfig(), mvcache_get_free_memory_kb())),
      mSeekSpeedUpMode(Int32Or(options, "source seek mode", 7)),
      mDefaults(mLimits) {
  options.findInt64("source_create_time", &mSourceCreateTime);
  options.findDouble("player.hal.seek.buffer.dynamic_ratio", &mDynamicSeekBufferRatio);
  mSeek.threshold = mLimits.seekHigh;
}

CHalSourcerQueue::~CHalSourcerQueue() {
  // Construct may have failed before it attached.
  if (mbAttached) mpActionManager->Detach(mPlayerId);
  ZudLogPrint(LOG_INFO, mTag, "~%s done.\n", mKind.className);
}

int32_t CHalSourcerQueue::Construct() {
  if (const int32_t error = CActiveObject::Construct()) {
    ZudLogReport(LOG_ERROR, mTag, "CorvaPlayerInterface inherited Construct failed(%d)!", error);
    return error;
  }
  // Creates mStealTime, which the monitor uses without a check, so it must come before the reader
  // starts.
  ReadOptimizeMode(mpEnv->GetHalBufferConfig());
  mpActionManager->Attach(mPlayerId, mpEngineConfig, mSourceParam);
  mbAttached = true;
  if (const auto group = mpEnv->GetABRImpairmentConfig()) {
    ZudLogPrint(LOG_INFO, mTag, "%s %d,%d,%d,%d,,%d, %d", mKind.impairmentText,
                group->collectionEnable, group->thresholdAfterStart, group->thresholdAfterSeek,
                group->segmentCountThreshold, group->bufferThreshold, group->usingTraceRoute);
    mbTraceRoutes = group->usingTraceRoute > 0;
  }
  CreateAdaptiveSpeed();
  // OnRun replies as soon as its state is set, before its loop, so success here means that the
  // thread is running and takes commands.
  const int32_t result = SendCmd(SCmd(CMD_RUN));
  mbReaderRuns = result == ME_OK;
  return result;
}

void CHalSourcerQueue::ReadOptimizeMode(const HalBufferConfig& remote) {
  int32_t mode = std::max(remote.loadingOptimizeMode, 0);
  bool countUnderflows = mode & mKind.countUnderflowsBit;
  if (const auto text = ZudGetProperty("debug.zud.optimize.mode")) {
    // The debug property replaces the remote mode entirely and has its own bit for counting
    // underflows, whatever the kind uses.
    mode = LeadingInt32(*text);
    countUnderflows = mode & 1;
    ZudLogPrint(LOG_INFO, mTag, "Get prop debug.zud.optimize.mode: %s.", text->c_str());
    ZudLogPrint(LOG_INFO, mTag, "Get prop optimize mode: %d.", mode);
  }
  // NotifyUnderflow counts only from zero upwards, so -1 switches the raising of high off.
  mUnderflows = countUnderflows ? 0 : -1;
  StealTime::Rules rules = mKind.stealRules(mode);
  // The remote value is capped at 3 before it is multiplied: 2 gives 2000, 5 gives 3000. Zero or
  // less leaves the unit of the kind's rules.
  if (remote.maxStealTime > 0) rules.unit = std::min(remote.maxStealTime, 3) * 1000;
  mStealTime.emplace(mTag, mSourceType, rules);
}

// May be called repeatedly, as Delete calls it too: the exchange lets only the first call send the
// stop command. Without a work queue there is nothing to end.
void CHalSourcerQueue::Stop() {
  const CThread::NoExit cleanUp;
  if (!mpWorkQ) return;
  if (mbReaderRuns.exchange(false)) {
    ZudLogPrint(LOG_INFO, mTag, "%s Send Stop", mKind.className);
    // The command clears mbRun, which lets OnRun leave its loop; only then can the work queue end.
    SendCmd(SCmd(CMD_HAL_STOP_READING));
    ZudLogPrint(LOG_INFO, mTag, "%s%s Send Stop Done", mKind.className,
                mKind.adaptive ? "::Delete" : "");
  }
  mpWorkQ->End();
  GetCmdQueue()->Close(ME_NOT_NOW);  // whoever still calls waits for nobody
  const std::scoped_lock lock(mMutex);
  FlushBufferQueue();
}

void CHalSourcerQueue::Delete() {
  Stop();
  CActiveObject::Delete();
}

int32_t CHalSourcerQueue::GetId() const { return mpEnv->GetDataSourceId(); }

// One thread at a time works them off, so that they keep their order.
void CHalSourcerQueue::RunDeferred(std::unique_lock<CMutex>& lock) {
  if (mbRunningDeferred) return;
  mbRunningDeferred = true;
  while (!mDeferred.empty()) {
    // Moved out and removed before unlocking, because other threads may change mDeferred during
    // the call.
    const std::function<void()> call = std::move(mDeferred.front());
    mDeferred.pop_front();
    lock.unlock();
    call();
    lock.lock();
  }
  mbRunningDeferred = false;
}

void CHalSourcerQueue::NotifyBufferMsg(SMsg msg) {
  // Has to be read before msg is moved into the lambda.
  mNetInfo.lastMessageCode = msg.code;
  Defer([this, msg = std::move(msg)]() mutable { mpOwner->MsgProc(msg); });
}

void CHalSourcerQueue::Release(PendingFlag flag) {
  if (IsPending(flag)) ClearPending(flag);  // which wakes the reading thread
}

bool CHalSourcerQueue::MayRead() const {
  const std::scoped_lock lock(mMutex);
  // After a failed read the thread only serves commands, until mbReadFailed is cleared.
  return mState == STATE_RUNNING && !mbReadFailed;
}

void CHalSourcerQueue::OnRun() {
  Locked([&] {
    mState = STATE_RUNNING;
    // Nothing is read until CMD_HAL_START_READING lifts this flag.
    SetPending(ETYPE_PENDING_START);
  });
  Reply(ME_OK);
  for (SCmd cmd; mbRun;) {
    if (!MayRead()) {
      // Waits for a command, so a thread that may not read uses no processor time. A change of the
      // pending flags arrives as a command too.
      GetCmd(cmd);
      // Commands waiting in the queue go before the next read, so a seek or stop is delayed by one
      // ReadSample at most, however much there is to read.
      ProcessCmd(cmd);
    } else if (PeekCmd(cmd)) {
      ProcessCmd(cmd);
    } else if (ReadSample() == ME_FAILED) {
      Locked([&] { mbReadFailed = true; });
    }
  }
  ZudLogPrint(LOG_INFO, mTag, "CModuleFFMpegSourcer OnRun Exit.\n");
}

int32_t CHalSourcerQueue::ProcessCmd(SCmd& cmd) {
  ZudLogPrint(LOG_VERBOSE, mTag, "%s  ::ProcessCmd %d", mKind.className, cmd.code);
  const int32_t result = RunCommand(cmd);
  AckCmd(cmd, result);
  return result;
}

int32_t CHalSourcerQueue::RunCommand(const SCmd& cmd) {
  switch (cmd.code) {
    case CMD_HAL_STOP_READING:
      mbRun = false;
      return ME_OK;
    case CMD_HAL_PAUSE:
      Locked([&] { DoPause(Int32Or(cmd.param, kLimitSpeed)); });
      return ME_OK;
    case CMD_HAL_RESUME:
      Locked([&] { DoResume(Int32Or(cmd.param, kLimitSpeed)); });
      return ME_OK;
    case CMD_HAL_START_READING:
      Locked([&] { Release(ETYPE_PENDING_START); });
      return ME_OK;
    // Has no work of its own: it brings the thread out of GetCmd so that OnRun asks MayRead again.
    case CMD_PENDING_CHANGED:
      return ME_OK;
    case CMD_HAL_SEEK:
      return RunSeekCommand(cmd);
  }
  // An empty result means that the derived class doesn't know the command either.
  if (const auto result = ProcessOwnCmd(cmd)) return *result;
  ZudCheck(false, "Should not be here.");
  ZudLogPrint(LOG_ERROR, mTag, "wrong cmd %d.\n", cmd.code);
  return ME_OK;
}

// Limiting the speed is left to mpAdaptiveSpeed and doesn't involve the reading thread. A real
// pause waits for the reader's reply, but no longer than kPauseWait.
int32_t CHalSourcerQueue::Pause(bool limitSpeed) {
  if (limitSpeed) {
    if (mpAdaptiveSpeed) mpAdaptiveSpeed->Pause();
    return ME_OK;
  }
  SCmd pause(CMD_HAL_PAUSE);
  pause.SetNeedReply();
  // After a timeout the pause is still in the command queue. The resume is posted behind it, so
  // the reader carries out both in turn and ends up unpaused.
  const int32_t result = GetCmdQueue()->SendMsgRelative(std::move(pause), kPauseWait);
  // The reader finds the pause only after the seek that was to lift it.
  if (result == ME_TIMEOUT) Resume(false);
  return result;
}

int32_t CHalSourcerQueue::Resume(bool limitSpeed) {
  SCmd resume(CMD_HAL_RESUME);
  resume.param.setInt32(kLimitSpeed, limitSpeed);
  return PostCmd(std::move(resume));
}

void CHalSourcerQueue::DoPause(bool limitSpeed) {
  ZudLogPrint(LOG_INFO, mTag, "CModuleFFMpegSourcer DoPause\n");
  // Playback is waiting for data here, and a paused reader would leave it waiting.
  if (mBufferState == PLAY_BUFFER_LOW) return;
  if (limitSpeed) return Defer([this] { Pause(true); });
  // The reader rests already, for a reason that a resume must not lift.
  if (IsPending(ETYPE_PENDING_EOS) || IsPending(ETYPE_PENDING_WAITOUT)) return;
  SetPending(ETYPE_PENDING_PAUSE);
  ZudLogPrint(LOG_INFO, mTag, "CModuleFFMpegSourcer DoPause need pause\n");
}

void CHalSourcerQueue::DoResume(bool limitSpeed) {
  if (limitSpeed && mpAdaptiveSpeed) Defer([this] { mpAdaptiveSpeed->Resume(); });
  if (mKind.adaptive) ZudLogPrint(LOG_INFO, mTag, "DoResume in hal");
  // Also done when only the speed limit is to be lifted.
  Release(ETYPE_PENDING_PAUSE);
}

void CHalSourcerQueue::QueueSample(QueuedSample sample) {
  Locked([&] {
    // What was read before a waiting seek must not count as having reached its target.
    if (mSeek.waiting > 0 || !PassesAccurateFilter(sample) || IsLeftOver(sample)) return;
    CheckFirstFrameTime();
    // Everything taken from the sample must be read before it is moved into the queue, and the
    // monitor must run after that, so that it counts the new sample.
    mLastQueuedPts = sample.PtsMs();
    mNetInfo.nothingQueuedYet = false;
    mDownloaded.Add(sample);
    mDataQueue.Push(std::move(sample));
    BufferMonitor(true);
    OnSampleQueued();
  });
}

// Beyond the end of the sound a demuxer seeks to its last sample, by which the clock would be set.
bool CHalSourcerQueue::IsLeftOver(const QueuedSample& sample) const {
  if (sample.type != MEDIA_AUDIO || sample.spare) return false;
  const int64_t end = SpanOfTrack(MEDIA_AUDIO).end;
  // Not all behind that end: the header of a fragmented film may tell the first fragment's.
  return end < mLastSeek * 1000 / kTicksPerMs && std::abs(sample.pts - end) < kLastSoundUs;
}

// A source that was slow to start would stall at once: let it fill the buffer first.
void CHalSourcerQueue::CheckFirstFrameTime() {
  if (mSourceCreateTime <= 0) return;
  // Resetting the creation time makes this a one-time check. With the default of 800 ms, a first
  // sample after 1000 ms makes ReadFrame hold everything back while the state is IDLE; live
  // sources are exempt.
  const int64_t elapsed = (GetTimeUs() - std::exchange(mSourceCreateTime, 0)) / 1000;
  const int32_t timeout = Int32Or(mSourceParam, "source_video_start_timeout_ms", 800);
  mShouldWaitBuffer = !IsLive(mSourceType) && timeout > 0 && elapsed > timeout;
  ZudLogPrint(LOG_INFO, mTag,
              "check first frame time: %ld, mStartPlayTimeout: %d, sourceType:%d, "
              "mShouldWaitBuffer: %d",
              elapsed, timeout, mSourceType, mShouldWaitBuffer);
}

void CHalSourcerQueue::QueueEnd(std::optional<int32_t> result) {
  Locked([&] {
    mLastReadRet = result.value_or(mLastReadRet);
    // The invalid sample marks the end. It lies behind all that was read before, so ReadFrame
    // reports the end only once it gets there. Without a result, the last one stays.
    mDataQueue.Push({{.valid = false}});
    HandleEOS();
  });
}

void CHalSourcerQueue::HandleEOS() {
  ZudLogPrint(LOG_INFO, mTag, "%s HandleEOS.", mKind.className);
  // No more data will come to reach the threshold, so the wait is declared over with whatever is
  // queued.
  if (mBufferState == PLAY_BUFFER_LOW) {
    ZudLogPrint(LOG_INFO, mTag, "Notify bufferdone on handleEOS.");
    NotifyEstimate(SMsg(MSG_DATASOURCE_BUFFERDONE));
    mpActionManager->LoadingEnd(mPlayerId);
  }
  SetPending(ETYPE_PENDING_EOS);
  // A stream too short to fill the buffer would otherwise be held back in ReadFrame although
  // nothing more follows.
  mShouldWaitBuffer = false;
}

int32_t CHalSourcerQueue::RetryAfter(std::chrono::milliseconds pause) {
  if (mpEnv->TakeForcePlay()) {
    Locked([&] {
      mbForcedPlay |= mBufferState != PLAY_BUFFER_HIGH;  // the monitor can't take it a second time
      BufferMonitor(true);
    });
  }
  // Sleeps without the lock, so consumers can go on taking samples. With ME_PENDING handed on by
  // ReadSample, OnRun looks at its commands before it tries again.
  CThread::Sleep(pause);
  return ME_PENDING;
}

bool CHalSourcerQueue::IsConnectionTrouble(int32_t error) {
  return error == -ECONNREFUSED || error == -ETIMEDOUT || error == -EIO;
}

// Gives the first sample whose track isn't in full. kNoDataYet means there is nothing to give now;
// ME_PENDING means that the full pipes must drain first; kEndOfStream uses up the end marker.
// These last two return early and skip the monitor, since neither shows a lack of data.
int32_t CHalSourcerQueue::ReadFrame(CMediaSample* sample, const FullTracks& full) {
  int32_t result = kNoDataYet;
  Locked([&] {
    const bool held = mShouldWaitBuffer && mBufferState == PLAY_BUFFER_IDLE;
    if (held) ZudLogPrint(LOG_VERBOSE, mTag, "Buffer State is IDLE, wait buffer");
    // While a seek waits, the queue still holds samples from the old position, which must not go
    // out.
    const std::optional<size_t> next =
        held || mSeek.waiting > 0 ? std::nullopt : mDataQueue.FindFirst(full);
    if (!next) {
      // With a single stream whose pipe is full, finding nothing is normal and must not be taken
      // for an underflow.
      if (full && HasOneStream()) {
        result = ME_PENDING;
        return;
      }
      ZudLogPrint(LOG_WARNING, mTag, "%s", mKind.emptyText);
    } else if (full && !MayOvertake(mDataQueue[*next], full)) {
      result = ME_PENDING;
      return;
    } else if (!mDataQueue[*next].valid) {
      mDataQueue.Take(*next);
      mbEndTaken = true;
      ZudLogPrint(LOG_INFO, mTag, "%s", mKind.endText);
      result = kEndOfStream;
      return;
    } else {
      // Has to come before TakeSample, after which the index stands for another sample or none.
      if (!mDataQueue[*next].spare) mHandedOut.insert(mDataQueue[*next].type);
      *sample = TakeSample(*next);
      result = ME_OK;
    }
    BufferMonitor(false);
  });
  return result;
}

// No further than a full pipe needs it: what has left the queue can't be sought any more, and the
// limits of the queue count it no longer.
bool CHalSourcerQueue::MayOvertake(const QueuedSample& sample, const FullTracks& full) {
  // With full.since at 2,000,000 a sample up to 2,500,000 may pass. The end marker may not, so the
  // end isn't reported while samples are held back. The saturating sum can't overflow for a very
  // large since.
  return sample.valid && sample.pts <= av_sat_add64(full.since, kOvertakingUs);
}

// Tells whether a track has no sample soon after pts, so that nobody need wait for one. It answers
// true only on evidence: the track's span, the end of the stream or what is queued. In doubt it
// answers false, and the caller has to ask again later.
bool CHalSourcerQueue::HasNothingNear(MediaType type, int64_t pts) {
  const std::scoped_lock lock(mMutex);
  if (mSeek.waiting > 0) return false;
  const int64_t near = av_sat_add64(pts, kEmptyAfterTarget * 1000 / kTicksPerMs);
  const TrackSpan span = SpanOfTrack(type);
  if (span.begin > near) return true;
  // A sample has gone out since the last flush, so the track isn't empty here.
  if (mHandedOut.contains(type)) return false;
  if (mbEndTaken || span.end < pts) return true;
  FullTracks others;
  // Marking the other tracks as full makes FindFirst stop at this track's first sample or at the
  // end marker.
  for (const MediaType other : {MEDIA_VIDEO, MEDIA_AUDIO, MEDIA_SUBTITLE}) {
    if (other != type) others.Add(other, 0);
  }
  const std::optional<size_t> first = mDataQueue.FindFirst(others);
  if (first) return !mDataQueue[*first].valid || mDataQueue[*first].pts > near;
  // None of this track is queued, but reading has gone far past the target. With near at 5 s, a
  // newest sample at 16 s settles it, one at 14 s doesn't.
  return !mDataQueue.empty() &&
         mDataQueue[mDataQueue.size() - 1].pts > av_sat_add64(near, kFarApartUs);
}

QueuedSample CHalSourcerQueue::TakeSample(size_t index) {
  QueuedSample sample = mDataQueue.Take(index);
  mBitrateWindow.Add(sample);
  // Spare samples don't count as progress of their track.
  if (!sample.spare) mTakenUntil[sample.type] = sample.pts;
  if (sample.packet) mCurrentSegment = GetPacketOrigin(*sample.packet).segment;
  // Reported once in the queue's life: a flush doesn't reset the flag, on which MonitorIdle relies
  // too.
  if (!std::exchange(mbFirstSampleTaken, true)) mpActionManager->NotifyFirstFrame(mPlayerId);
  return sample;
}

// Needs the lock held. Drops what belongs to the old position, including the record of what was
// handed out and of the end, so that HasNothingNear judges afresh.
void CHalSourcerQueue::FlushBufferQueue() {
  mDataQueue.Clear();
  mBitrateWindow = {};
  mTakenUntil.clear();
  mHandedOut.clear();
  mbEndTaken = false;
  mSpeedWindow = {};
  mSeek.tooSlow = false;
  ShowFill(FILL_LOW);
}

void CHalSourcerQueue::CheckBuffer() {
  Locked([&] { BufferMonitor(false); });
}

bool CHalSourcerQueue::HasOneStream() const {
  // Also true if neither kind is enabled.
  return mpOwner->GetEnabledIdentities(MEDIA_VIDEO).empty() ||
         mpOwner->GetEnabledIdentities(MEDIA_AUDIO).empty();
}

int64_t CHalSourcerQueue::Playable() const {
  // With sound and pictures, playback stalls when the shorter one runs out: 3000 ms of video and
  // 1200 ms of audio give 1200. With one stream the other's duration would be a meaningless zero.
  return HasOneStream() ? Queued().Longer() : Queued().Shorter();
}

// The name found in the query is the question, and the answer is stored under it. False means that
// this method wasn't asked, so the caller can try another.
bool CHalSourcerQueue::AnswerReadState(AMessage* query) const {
  if (Asks(*query, "buffer duration")) {
    query->setInt32("buffer duration", Saturated(Queued().Longer()));
    return true;
  }
  if (!Asks(*query, "hal source last read ret")) return false;
  query->setInt32("hal source last read ret", mLastReadRet);
  return true;
}

bool CHalSourcerQueue::AnswerBufferState(AMessage* query) {
  if (!Asks(*query, "buffer state set")) return false;
  // One lock for the whole answer, so that the sizes and limits belong to the same moment.
  Locked([&] {
    ZudLogPrint(LOG_DEBUG, mTag,
                "[Buffer State Notify] hal buffer state set: bufferSizeInMs(%ld), "
                "bufferMaxInMs(%ld), bufferMinInMs(%d), bufferSizeInBytes(%ld), "
                "bufferMaxInBytes(%ld)",
                Playable(), mLimits.full, mLimits.low, Queued().Bytes(), mLimits.maxBytes);
    query->setInt64("buffer size in ms", Playable());
    query->setInt64("buffer max in ms", mLimits.full);
    query->setInt32("buffer min in ms", mLimits.low);
    query->setInt32("buffer size in bytes", Saturated(Queued().Bytes()));
    query->setInt32("buffer max in bytes", Saturated(mLimits.maxBytes));
    query->setInt32("adaptive speed limit", -1);
    query->setInt32("current video bitrate", mCurrentVideoBitrate);
  });
  // Comes after the -1 above so that it can replace it, and runs without the queue's lock.
  if (mpAdaptiveSpeed) mpAdaptiveSpeed->GetInfo(query);
  return true;
}

bool CHalSourcerQueue::AnswerHistory(AMessage* query) const {
  // Both values date from the last underflow, when NotifyUnderflow saved them. A query gets only
  // the first one it names.
  for (const auto& [name, value] :
       {std::pair{"avg bitrate before buffering", mBitrateBeforeBuffering},
        {"avg speed before buffering", mSpeedBeforeBuffering}}) {
    if (!Asks(*query, name)) continue;
    query->setInt32(name, value);
    return true;
  }
  if (!Asks(*query, "source seek info")) return false;
  query->setInt32("seek in buffer", mSeek.inBuffer);
  query->setInt32("index before seek", mSeek.segmentBefore);
  query->setInt32("index after seek", mSeek.segmentAfter);
  query->setInt64("seek consumed time", mSeek.doneTime - mSeek.startTime);
  // In whole seconds, unlike the times in the other answers: 4500 ms gives 4.
  query->setInt32("buffer after seek", Saturated(Playable() / 1000));
  query->setInt32("seek in buffer need load", mSeek.needLoad);
  return true;
}
