// Seeks within the queue, and what follows any seek.

extern "C" {
#include <libavcodec/packet.h>
}

#include <algorithm>

#include "common/osal/zud_log.h"
#include "media/component/actions/manager_actions.h"
#include "media/modules/sourcer/hal_sourcer_queue.h"
#include "media/rezav/base/seek_window.h"
#include "media/rezav/config/config.h"
#include "media/rezav/module/sourcer.h"
#include "media/rezav/utils/bitstream.h"
#include "media/rezav/utils/codec_tables.h"
#include "media/streams/interfaces/adaptive_speed.h"

namespace {
// Bits of mSeekSpeedUpMode, tested one by one. Calculating wins over SEEK_NO_THRESHOLD: a mode of
// 12 calculates, and so does 9 unless "source enable calc seek buffer" is 0.
enum SeekMode : int32_t {
  SEEK_TRY_BUFFER = 1,
  SEEK_CALC_THRESHOLD = 4,
  SEEK_NO_THRESHOLD = 8,
};

// Holds for the whole queue, and for what is left from the key frame on unless the seek is
// accurate in an adaptive stream.
constexpr size_t kFewestSamples = 50;
// With a target of 10000 ms, a key frame at 9000 is near, and one at 8999 is only a candidate for
// an accurate seek.
constexpr int64_t kNearKeyMs = 1000;
constexpr int64_t kLittleSoundUs = 100000;  // that may be missing after a seek
constexpr int64_t kEarlyMs = kMaxBeforeTarget / kTicksPerMs;
constexpr int64_t kLongSoundMs = 100;
constexpr int64_t kUntoldSoundMs = 1000;
constexpr int64_t kLongestSoundMs = kMaxSoundBeforeTarget / kTicksPerMs;
static_assert(kUntoldSoundMs <= kLongestSoundMs);

const char* TrackName(const QueuedSample& sample) {
  return sample.type == MEDIA_VIDEO ? "video" : "audio";
}

// How long before the target a sample may begin. Not all codecs tell how much sound they pack.
int64_t EarlyMs(const QueuedSample& sample) {
  // In milliseconds: sound of 150 may begin 150 early, sound of 40 gets kEarlyMs, and an untold
  // length (0) gets 1000. A length above kLongestSoundMs is not believed and gets kEarlyMs as
  // well.
  if (sample.type != MEDIA_AUDIO || sample.duration > kLongestSoundMs) return kEarlyMs;
  if (sample.duration == 0) return kUntoldSoundMs;
  return sample.duration > kLongSoundMs ? sample.duration : kEarlyMs;
}

bool IsPictureOrSound(const QueuedSample& sample) {
  return sample.type == MEDIA_VIDEO || sample.type == MEDIA_AUDIO;
}
}  // namespace

// Tries the queue first, on the caller's thread and under the lock. Failing that, the reading
// thread gets CMD_HAL_SEEK and goes on in RunSeekCommand.
int32_t CHalSourcerQueue::Seek(int64_t position, bool asynchronous) {
  const bool accurate = mpEngineConfig->GetInt32("source enable accurate seek") != 0;
  const bool readsVideo = !mpOwner->GetEnabledIdentities(MEDIA_VIDEO).empty();
  const bool readsAudio = !mpOwner->GetEnabledIdentities(MEDIA_AUDIO).empty();
  bool served = false;
  Locked([&] {
    ZudLogPrint(LOG_INFO, mTag, "[accurate]: %s enableAccurateSeek(%d), mLastSeek(%ld)!",
                mKind.adaptive ? "hls DropFrame" : "DoSeek", accurate, mLastSeek);
    mSeek.accurate = accurate;
    // A track that isn't read counts as found from the start. Otherwise the filter would wait for
    // a sample that never comes.
    mSeek.videoFound = !accurate || !readsVideo;
    mSeek.audioFound = !accurate || !readsAudio;
    mSeek.landed = mSeek.inBuffer = mSeek.needLoad = mSeek.firstPtsPending = false;
    // An earlier seek may have raised it in CalcSeekBufferHighDuration.
    mLimits.low = mDefaults.low;
    SetDownloadLimit(-1);
    // Holds until setParamsAfterSeek clears it.
    mbSpeedLimitSuspended = true;
    PauseDownload(false);

    // What is queued while an earlier seek waits is about to go.
    served = (mSeekSpeedUpMode & SEEK_TRY_BUFFER) && mSeek.waiting == 0 && DoSeekInBuffer(position);
    // SeekBufferQueue sets this itself when it succeeds. Here it is also cleared again when
    // DoSeekInBuffer says no after that.
    mSeek.inBuffer = served;
    if (served) return;
    // Raised under the same lock as the attempt above and before the command goes out, so that
    // another Seek can't use the old queue in between.
    ++mSeek.waiting;
    if (!asynchronous) InterruptForSeek();
  });
  if (served) return ME_OK;
  // Sent without the lock: RunSeekCommand takes it on the reading thread, and a caller that waited
  // with it held would never wake up.
  SCmd seek(CMD_HAL_SEEK);
  seek.param.setInt64("position", position);
  return asynchronous ? PostCmd(std::move(seek)) : SendCmd(std::move(seek));
}

int32_t CHalSourcerQueue::RunSeekCommand(const SCmd& cmd) {
  int64_t position = 0;
  if (!cmd.param.findInt64("position", &position)) return ME_NO_TARGET;
  // Moves the source, so it runs before the lock is taken.
  const int32_t result = DoSeekOutOfBuffer(position);
  Locked([&] {
    // Matches the increment in Seek, and is done even when the source could not be sought. From 0
    // on, seeks may be tried in the buffer again.
    --mSeek.waiting;
    mbReadFailed = false;
  });
  return result;
}

void CHalSourcerQueue::ResetLastSeek() {
  Locked([&] {
    mLastSeek = 0;
    mSeek.videoFound = mSeek.audioFound = true;  // there is no target to filter for any more
  });
}

void CHalSourcerQueue::BeginSeek(int32_t segment) {
  mSeek.segmentBefore = segment;
  mSeek.startTime = SteadyMs();
}

// The key frame to go on from: the first one near or behind the target, but for an accurate seek
// the one before that.
std::optional<size_t> CHalSourcerQueue::FindSeekKey(int64_t targetMs) const {
  // Take a target of 10000 ms and key frames at 4000, 8000 and 9500. The loop passes the first
  // two, keeping 8000 as `lastKey`, and stops at 9500. A plain seek gets 9500, an accurate one
  // 8000.
  std::optional<size_t> lastKey;
  for (size_t index = 0; index < mDataQueue.size(); ++index) {
    if (!mDataQueue[index].IsVideoKey()) continue;
    const int64_t pts = mDataQueue[index].PtsMs();
    if (pts < targetMs - kNearKeyMs) {
      lastKey = index;
      continue;
    }
    ZudLogPrint(LOG_INFO, mTag,
                "[accurate]:SeekBufferQueue get index(%zu), seek_target(%ld), curPts(%ld), "
                "lastIndex(%d), lastKeyPts(%ld)",
                index, targetMs, pts, lastKey ? static_cast<int>(*lastKey) : -1,
                lastKey ? mDataQueue[*lastKey].PtsMs() : -1);
    if (!mSeek.accurate) return index;
    // Without an earlier key frame the near one will do, unless it lies more than kEarlyMs behind
    // the target: the pictures in between would be missing.
    return lastKey || pts > targetMs + kEarlyMs ? lastKey : index;
  }
  // Also reached when all key frames lie too far before the target, even though `lastKey` is set.
  return std::nullopt;
}

int32_t CHalSourcerQueue::SeekBufferQueue(int64_t position) {
  // Also keeps the access to the first sample below valid. This and the other refusals come before
  // anything is taken out, so a seek that fails here leaves the queue whole.
  if (mDataQueue.size() < kFewestSamples) return kNoDataYet;
  const int64_t target = position / kTicksPerMs;
  const int64_t oldest = mDataQueue[0].PtsMs();
  ZudLogPrint(LOG_INFO, mTag, "[accurate]:index from(%zu), seek_target(%ldms), firstPts(%ldms)",
              mDataQueue.size() - 1, target, oldest);
  if (target < oldest) {
    ZudLogPrint(LOG_INFO, mTag, "[accurate]:SeekBufferQueue seek back! %ldms,%ldms", target,
                oldest);
    return ME_NOT_EXIST;
  }
  const std::optional<size_t> key = FindSeekKey(target);
  // Otherwise a key frame at index 80 of 120 samples is refused, as only 40 are left.
  const bool anyRestWillDo = mKind.adaptive && mSeek.accurate;
  if (!key || (!anyRestWillDo && mDataQueue.size() - *key < kFewestSamples)) return ME_NOT_EXIST;
  const int64_t keyPts = mDataQueue[*key].pts;
  const auto sound = mTakenUntil.find(MEDIA_AUDIO);
  // Sound that was already taken can't be had again from the queue. With the key frame at 9500000
  // us, sound taken up to 9650000 leaves a gap of 150000, which is too much.
  if (sound != mTakenUntil.end() && keyPts + kLittleSoundUs < sound->second) return ME_NOT_EXIST;

  // Sound may lie far before its pictures.
  size_t kept = 0;
  // Goes once over each sample before the key frame. `kept` moves on only past sound that stays,
  // because taking a sample brings the next one to the same index. In the end `kept` is the index
  // of the key frame.
  for (size_t left = *key; left > 0; --left) {
    const QueuedSample& sample = mDataQueue[kept];
    const bool stays = sample.type == MEDIA_AUDIO && sample.pts >= keyPts;
    stays ? void(++kept) : void(TakeSample(kept));
  }
  // Both count from the last seek. They can go only now, since the check for missing sound needed
  // the old times.
  mTakenUntil.clear();
  mHandedOut.clear();
  ZudLogPrint(LOG_INFO, mTag, "[accurate]:SeekBufferQueue index(%zu), size(%zu), count(%d)", *key,
              mDataQueue.size(), Queued().video.count + Queued().audio.count);
  // Set before anything is reported, because PostFirstFrameMsgAfterSeek compares with it.
  mLastSeek = position;
  mSeek.inBuffer = true;
  mSeek.firstPtsPending = true;
  // An accurate seek doesn't report the key frame as such, but the first sample that reaches the
  // target.
  if (mSeek.accurate) {
    DropBeforeTarget(target);
  } else {
    PostFirstFrameMsgAfterSeek(mDataQueue[kept]);
  }
  ZudLogPrint(LOG_INFO, mTag,
              "[accurate]:inbuffer seek done! remainBufferDuration: %ld, get index(%zu), "
              "size(%zu)\n",
              Queued().Shorter(), *key, mDataQueue.size());
  LogState("SeekBufferQueue");
  return ME_OK;
}

// Notes that the sample's track has reached the target; a spare track doesn't count.
bool CHalSourcerQueue::ReachesTarget(const QueuedSample& sample) {
  // Whatever isn't video counts as sound below, so callers sort out other types with
  // IsPictureOrSound first.
  if (sample.spare) return false;
  (sample.type == MEDIA_VIDEO ? mSeek.videoFound : mSeek.audioFound) = true;
  return true;
}

void CHalSourcerQueue::DropBeforeTarget(int64_t targetMs) {
  // Stops short of the last sample, so the queue is never emptied here. It ends early once both
  // tracks have reached the target.
  for (size_t index = 0; index + 1 < mDataQueue.size();) {
    const QueuedSample& sample = mDataQueue[index];
    const int64_t pts = sample.PtsMs();
    if (mSeek.videoFound && mSeek.audioFound) {
      return ZudLogPrint(LOG_INFO, mTag,
                         "[accurate]:inbuffer seek to accurate pos(%zu), curPts(%ld)!", index, pts);
    }
    const bool found = sample.type == MEDIA_VIDEO ? mSeek.videoFound : mSeek.audioFound;
    if (!sample.packet) {
      ZudLogPrint(LOG_DEBUG, mTag, "[accurate]:inbuffer seek drop %s pos(%zu)!",
                  sample.valid ? "packet == NULL" : "ETYPE_EOS", index);
    } else if (!IsPictureOrSound(sample)) {
      ZudLogPrint(LOG_DEBUG, mTag, "[accurate]:SeekBufferQueue invalid stream index(%d)",
                  sample.packet->stream_index);
    } else if (found || targetMs - pts <= EarlyMs(sample)) {
      if (ReachesTarget(sample)) PostFirstFrameMsgAfterSeek(sample);
      ZudLogPrint(LOG_DEBUG, mTag,
                  "[accurate]:inbuffer %s PostFirstFrameMsgAfterSeek pts(%ld), pos(%zu)!",
                  TrackName(sample), pts, index);
    } else if (sample.type == MEDIA_AUDIO || IsDisposable(sample)) {
      ZudLogPrint(LOG_DEBUG, mTag,
                  "[accurate]:inbuffer seek drop %s frame pts(%ld), seek_target(%ld), pos(%zu)!",
                  TrackName(sample), pts, targetMs, index);
      // The index stays, as the next sample has moved up to it.
      TakeSample(index);
      continue;
    } else {
      // Later pictures may need this one for decoding, so it stays although it lies before the
      // target.
      ZudLogPrint(LOG_DEBUG, mTag,
                  "[accurate]:inbuffer seek we cannt drop video frame pts(%ld), pos(%zu)!", pts,
                  index);
    }
    ++index;
  }
}

// Also reports where the seek has led. The pictures that only lead up to the target don't tell.
bool CHalSourcerQueue::PassesAccurateFilter(QueuedSample& sample) {
  // After a seek in the buffer, DropBeforeTarget has done the filtering, and new samples pass
  // untouched.
  if (mSeek.inBuffer || (mSeek.videoFound && mSeek.audioFound)) {
    if (!sample.spare) PostFirstFrameMsgAfterSeek(sample);
    return true;
  }
  if (!sample.packet) return false;
  if (!IsPictureOrSound(sample)) return true;

  // The queue keeps microseconds, while mLastSeek is in ticks.
  const int64_t pts = MicrosToTicks(sample.pts);
  // Once reading has come by the target, nothing is too late: a track may have a gap there.
  if (pts - kMaxAfterTarget <= mLastSeek) mSeek.landed = true;
  const bool found = sample.type == MEDIA_VIDEO ? mSeek.videoFound : mSeek.audioFound;
  // Lying behind the target is not enough. Until a sample at most kMaxAfterTarget behind it has
  // landed, a track that is still sought doesn't count as found.
  if (found || (mSeek.landed && pts + EarlyMs(sample) * kTicksPerMs >= mLastSeek)) {
    ZudLogPrint(LOG_DEBUG, mTag,
                "[accurate]: %s PostFirstFrameMsgAfterSeek pts(%ld), mLastSeek(%ld)!",
                TrackName(sample), pts, mLastSeek);
    if (ReachesTarget(sample)) PostFirstFrameMsgAfterSeek(sample);
    return true;
  }
  if (sample.type == MEDIA_VIDEO && !IsDisposable(sample)) {
    // It is gone in no time. Only what follows the target keeps a slow line from a stall.
    if (mSourceType != SOURCE_LOCAL) sample.duration = 0;
    return true;
  }
  ZudLogPrint(LOG_DEBUG, mTag, "[accurate]: seek drop %s frame pts(%ld), mLastSeek(%ld)!",
              TrackName(sample), pts, mLastSeek);
  return false;
}

// Whether no other picture needs this one.
bool CHalSourcerQueue::IsDisposable(const QueuedSample& sample) const {
  // Reads the packet without a check, so callers must have made sure that there is one.
  const VideoTrackInfo* const video = mpOwner->GetCurVideoInfo();
  // For other codecs the answer is no, which keeps the picture: one too many does less harm than a
  // missing reference.
  if (!video || video->codec.codecType != ETYPE_VIDEO_CODEC_H264) return false;
  const ByteSpan data = SpanOf(sample.packet->data, sample.packet->size);
  const ByteSpan extradata = SpanOf(video->codec.extradata, video->codec.extraSize);
  int32_t nalType = 0;
  // Without extradata nothing tells the size of the length fields in MP4 form, so the data is read
  // as Annex B.
  if (video->codec.annexB || extradata.empty()) return GetAnnexbStreamNalInfo(data, &nalType) == 0;
  return GetMP4StreamNalInfo(data, extradata, &nalType) == 0;
}

void CHalSourcerQueue::PostFirstFrameMsgAfterSeek(const QueuedSample& sample) {
  // Reports once per seek, as the flag is cleared on the way. For an accurate seek to 10000 ms, a
  // sample at 9960 is reported as 10000 and one at 10020 as 10020.
  if (!std::exchange(mSeek.firstPtsPending, false)) return;
  // Of a sample that begins before the target, that part isn't played.
  const int64_t first = std::max(sample.PtsMs(), mSeek.accurate ? mLastSeek / kTicksPerMs : 0);
  ZudLogPrint(LOG_INFO, mTag, "NotifyBufferMsg mFirstPtsAfterSeek:%ld", first);
  SMsg message(MSG_HAL_FIRST_PTS_AFTER_SEEK);
  message.param.setInt64("first pts after seek", first);
  NotifyBufferMsg(std::move(message));
  if (!mbFirstSampleTaken) mpActionManager->NotifyFirstFrameAfterSeek(mPlayerId);
  ZudLogPrint(LOG_INFO, mTag, "[accurate]: PostFirstFrameMsgAfterSeek mLastSeek(%ld)!", mLastSeek);
}

void CHalSourcerQueue::setParamsAfterSeek(int64_t position, int32_t segment) {
  ZudLogPrint(LOG_INFO, mTag, "%s setParamsAfterSeek enter", mKind.className);
  mSeek.segmentAfter = segment;
  const bool calcWanted = Int32Or(mSourceParam, "source enable calc seek buffer", 1) != 0;
  // Has to come before `needLoad` is read below, as the calculation sets it. When neither branch
  // is taken, the threshold of the previous seek stays.
  if ((mSeekSpeedUpMode & SEEK_CALC_THRESHOLD) ||
      ((mSeekSpeedUpMode & SEEK_TRY_BUFFER) && calcWanted)) {
    CalcSeekBufferHighDuration();
  } else if (mSeekSpeedUpMode & SEEK_NO_THRESHOLD) {
    mSeek.threshold = 0;
  }
  mLastSeek = position;
  mSeek.doneTime = SteadyMs();

  // A seek in the buffer doesn't move the source, so an end that it has reached still holds.
  if (!mSeek.inBuffer) {
    Release(ETYPE_PENDING_EOS);
    mLastReadRet = 0;
  }
  Release(ETYPE_PENDING_WAITOUT);
  Release(ETYPE_PENDING_PAUSE);
  if (!mSeek.inBuffer || mSeek.needLoad) mSeek.refilling = true;
  if (mpAdaptiveSpeed) {
    // The controller may call back, so this waits until the lock is released, and BufferMonitor
    // below runs before it.
    Defer([this] {
      mpAdaptiveSpeed->Reset();
      FollowTargetBuffer();
      if (!mKind.adaptive) mpAdaptiveSpeed->Clear();
    });
  }
  if (mStealTime->Reset()) NotifyEstimate(SMsg(MSG_HAL_PLAY_NORMAL));
  BufferMonitor(true);

  // Within the buffer, the next sample that is read lies far behind the target.
  mSeek.firstPtsPending = !mSeek.inBuffer;
  mbSpeedLimitSuspended = false;
  // Keeps the time spent on the seek out of the next speed measurement.
  mLastSpeedSampleTime = mSeek.doneTime;
  ZudLogPrint(LOG_INFO, mTag, "%s setParamsAfterSeek done", mKind.className);
}

void CHalSourcerQueue::CalcSeekBufferHighDuration() {
  ZudLogPrint(LOG_INFO, mTag, "%s CalcSeekBufferHighDuration enter.\n", mKind.className);
  double speed = 0;
  int32_t bitrate = 0;
  GetSpeedAndBitrate(&speed, &bitrate);
  // A measured speed from the window goes before the one just fetched.
  if (mSpeedWindow.Value() > 0) speed = mSpeedWindow.Value();
  mSeek.threshold = mLimits.seekHigh;

  const int32_t control = Int32Or(mSourceParam, "source_enable_seek_inbuffer_control", 1);
  const int64_t remaining = Playable();
  // An unknown bitrate or speed counts as slow. With the ratio at 0.667 and a speed of 300000, the
  // line is 200100, so a bitrate of 204800 is slow.
  const bool slow = bitrate <= 0 || speed <= 0 || bitrate > mDynamicSeekBufferRatio * speed;
  if (mSeek.inBuffer && control == 1 && remaining < mSeek.threshold &&
      mDynamicSeekBufferRatio > 0 && slow) {
    // Asks for the default low limit on top of what is queued: 3000 ms in the longer track and a
    // default of 2000 make 5000. The next Seek puts the default back.
    mLimits.low = Saturated(Queued().Longer() + mDefaults.low);
    mSeek.needLoad = true;
  }
  ZudLogPrint(LOG_INFO, mTag,
              "CalcSeekBufferHighDuration(): seek in buffer %d, need load %d, enable %d, seek_high "
              "%d, low %d, remain_dur %ld(v:%ld, a:%ld), bitrate %d, speed %f, dynamic seek ratio "
              "%f.",
              mSeek.inBuffer, mSeek.needLoad, control, mSeek.threshold, mLimits.low, remaining,
              Queued().video.duration, Queued().audio.duration, bitrate, speed,
              mDynamicSeekBufferRatio);
}
