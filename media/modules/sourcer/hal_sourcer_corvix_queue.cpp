/*
 * Fills the packet queue of an adaptive stream from its extractor and keeps the bitrate controller
 * informed. The reading thread calls ReadSample, which queues a sample, asks for a retry or queues
 * the end. A seek either finds its target among the queued samples or flushes them and moves the
 * extractor. The source must be bound by SetSource before reading starts, while the controller is
 * optional and checked at each use. Limits, history and the configured bitrate are shared between
 * threads under mMutex.
 */
#include "media/modules/sourcer/hal_sourcer_corvix_queue.h"

extern "C" {
#include <libavutil/common.h>
#include <libavutil/error.h>
}

#include "common/osal/zud_log.h"
#include "media/component/actions/manager_actions.h"
#include "media/streams/interfaces/bitrate_controller.h"
#include "media/streams/interfaces/extractor.h"

namespace {
constexpr std::chrono::milliseconds kRetryPause{10};
// Works in two ways: a preload of 500 ms or less never causes a rebuild, and a longer one causes
// it when at most this much is left to read.
constexpr int32_t kPreloadMarginMs = 500;
}  // namespace

const CHalSourcerQueue::Kind CHalSourcerCorvixQueue::kKind{
    .threadName = "HalCorvixBufQue",
    .className = "CHalSourcerCorvixQueue",
    .tag = "hal_sourcer_corvix_queue",
    .impairmentText = "GetABRImpairmentConfigValue",
    .emptyText = "CHalSourcerCorvixQueue::ReadFrame queue is empty.",
    .endText = "CHalSourcerCorvixQueue::ReadFrame occur eos.",
    .adaptive = true,
    .countUnderflowsBit = 1,
    .stealRules = [](int32_t mode) -> StealTime::Rules {
      // The mode is a set of bits: 6 turns on live and sixtySeconds but not twentySeconds. The
      // test for a positive mode matters because a negative number such as -1 has every bit set
      // and would turn on all three.
      const auto has = [mode](int32_t bit) { return mode > 0 && (mode & bit); };
      return {.live = has(2), .sixtySeconds = has(4), .twentySeconds = has(8)};
    }};

Owned<CHalSourcerCorvixQueue> CHalSourcerCorvixQueue::Create(CModuleSourcer* owner,
                                                             ZudGeneralConfig* config,
                                                             const AMessage& options) {
  return CreateObject<CHalSourcerCorvixQueue>(owner, config, options);
}

CHalSourcerCorvixQueue::CHalSourcerCorvixQueue(CModuleSourcer* owner, ZudGeneralConfig* config,
                                               const AMessage& options)
    : CHalSourcerQueue(kKind, owner, config, options) {}

int32_t CHalSourcerCorvixQueue::Construct() {
  if (const int32_t error = CHalSourcerQueue::Construct()) return error;
  ZudLogPrint(LOG_INFO, mTag, "CHalSourcerCorvixQueue::Construct done!");
  return ME_OK;
}

int32_t CHalSourcerCorvixQueue::SetSource(CExtractor* source) {
  mpSource = source;
  source->SetAdaptiveSpeed(mpAdaptiveSpeed.get());
  // The extractor counts in bits and the queue in bytes per second: 8,000,000 becomes 1,000,000.
  SetBitrate(source->GetCurrentBitrate() / 8);
  return ME_OK;
}

void CHalSourcerCorvixQueue::Stop() {
  ZudLogPrint(LOG_INFO, mTag, "CHalSourcerCorvixQueue::Delete enter.");
  // Has to come before the base class's Stop, which ends the reading thread: a read that still
  // blocks in the extractor would hold that up. The source is null when SetSource was never
  // called.
  if (mpSource) mpSource->SetInerrupt(true);
  CHalSourcerQueue::Stop();
}

int32_t CHalSourcerCorvixQueue::ReadSample() {
  QueuedSample sample;
  const int32_t result = mpSource->read(&sample);
  if (result == ME_OK) {
    QueueSample(std::move(sample));
    RebuildWhenPreloadIsRead();
    return ME_OK;
  }
  // None of these ends the stream. Connection trouble is retried for live sources only; with any
  // other source the same error falls through and is queued as the end.
  if (result == AVERROR_EXIT || result == AVERROR(EAGAIN) || result == ME_PENDING ||
      (IsLive(mSourceType) && IsConnectionTrouble(result))) {
    ZudLogPrint(LOG_VERBOSE, mTag, "extractor ReadSample(err=%d) try next!", result);
    return RetryAfter(kRetryPause);
  }
  // An empty optional marks the regular end, and any other result travels with the end as its
  // error. The return value is the same for both.
  QueueEnd(result == kExtractorEndOfStream ? std::nullopt : std::optional(result));
  return kEndOfStream;
}

// A stream that began with a preloaded segment goes over to its playlist shortly before that ends.
void CHalSourcerCorvixQueue::RebuildWhenPreloadIsRead() {
  // The request goes out once in the life of the queue; seeks don't arm it again.
  if (mbRebuildSent) return;
  // Asked once and then remembered, even when the answer is 0, so a stream without a preload isn't
  // queried after every sample.
  if (!mPreloadDuration) {
    AMessage query;
    query.setInt32("preload segment duration", 0);
    mpSource->GetInfo(&query);
    mPreloadDuration = Int32Or(query, "preload segment duration");
  }
  if (*mPreloadDuration <= kPreloadMarginMs) return;
  // The totals are shared with other threads, so they are copied under the lock and judged outside
  // it.
  SampleTotals read;
  Locked([&] { read = mDownloaded; });
  ZudLogPrint(LOG_VERBOSE, mTag, "BufferMonitor, %d,%ld,%ld", *mPreloadDuration,
              read.video.duration, read.audio.duration);
  // With a preload of 5000 ms the rebuild is requested once the longer of the two tracks has 4500
  // ms read.
  mbRebuildSent = read.Longer() + kPreloadMarginMs >= *mPreloadDuration;
  if (mbRebuildSent) mpSource->SetParameter("rebuild", "rebuild");
}

// Takes no lock of its own, unlike DoSeekOutOfBuffer. False means that the queue couldn't serve
// the position; the seek has then begun but has no new parameters, and DoSeekOutOfBuffer begins it
// afresh.
bool CHalSourcerCorvixQueue::DoSeekInBuffer(int64_t position) {
  ZudLogPrint(LOG_INFO, mTag, "[accurate]:CHalSourcerCorvixQueue, DoSeekInBuffer begin");
  BeginSeek(mCurrentSegment);
  ZudLogPrint(LOG_INFO, mTag,
              "[accurate]:CHalSourcerCorvixQueue DoSeekInBuffer, mSeekSpeedUpMode (%d)\n",
              mSeekSpeedUpMode);
  if (SeekBufferQueue(position) != ME_OK) {
    ZudLogPrint(LOG_INFO, mTag, "DoSeekInBuffer SeekBufferQueue failed, SeekContext");
    return false;
  }
  setParamsAfterSeek(position, mpSource->TakeSeekSeqNumber());
  ZudLogPrint(LOG_INFO, mTag, "CHalSourcerCorvixQueue, DoSeekInBuffer done");
  return true;
}

int32_t CHalSourcerCorvixQueue::DoSeekOutOfBuffer(int64_t position) {
  ZudLogPrint(LOG_INFO, mTag, "[accurate]:CHalSourcerCorvixQueue, DoSeekOutOfBuffer begin");
  ZudLogPrint(LOG_INFO, mTag, "CHalSourcerCorvixQueue DoSeekOutOfBuffer, mSeekSpeedUpMode (%d)\n",
              mSeekSpeedUpMode);
  if (mpZeruvidController) mpZeruvidController->StartSeek();
  // Beginning the seek and emptying the queue share one lock, so that no other thread finds old
  // samples in a seek that has already begun.
  Locked([&] {
    BeginSeek(mCurrentSegment);
    FlushBufferQueue();
  });
  ZudLogPrint(LOG_INFO, mTag, "SeekContext");
  ZudLogPrint(LOG_INFO, mTag, "SeekContextExtractor");
  // The extractor is moved without the lock, which leaves the queue usable for other threads
  // meanwhile. It takes milliseconds, not ticks. The segment number is fetched afterwards, so that
  // it belongs to this seek.
  mpSource->Seek(position / kTicksPerMs, 0);
  const int32_t segment = mpSource->TakeSeekSeqNumber();
  Locked([&] { setParamsAfterSeek(position, segment); });
  ZudLogPrint(LOG_INFO, mTag, "CHalSourcerCorvixQueue, DoSeekOutOfBuffer done");
  return ME_OK;
}

bool CHalSourcerCorvixQueue::DataQueueIsHungry() const {
  // Both duration and bytes must be below nine tenths of their limits: with a full mark of 10000
  // ms, hunger starts under 9000 ms. The gap keeps the answer from flipping with each sample taken
  // at the limit.
  return Queued().Longer() < mLimits.full * 9 / 10 && Queued().Bytes() < mLimits.maxBytes * 9 / 10;
}

int32_t CHalSourcerCorvixQueue::GetRecentBitrate() const {
  // A configured value wins over measuring, even when the queue is empty.
  if (mRecentSliceBitrate > 0) return mRecentSliceBitrate;
  if (mDataQueue.empty()) return 0;
  const SampleTotals recent = mDataQueue.Newest(kRecentMs);
  if (recent.Longer() <= kRecentMs) {
    ZudLogPrint(LOG_VERBOSE, mTag,
                "CHalSourcerCorvixQueue::GetRecentBitrate, DCAL_MAX(audio_duration, "
                "video_duration) = %ld\n",
                recent.Longer());
  }
  // Bytes over milliseconds give bytes per second: 500,000 bytes in 2000 ms are 250,000. Samples
  // without any duration would divide by zero, so they yield 0 here and the default rate below.
  const int64_t rate = recent.Longer() > 0 ? recent.Bytes() * 1000 / recent.Longer() : 0;
  return rate > 0 ? Saturated(rate) : kDefaultBitrate;
}

void CHalSourcerCorvixQueue::OnMonitorRun() { mBufferHistory.Note(Queued().Bytes(), SteadyMs()); }

void CHalSourcerCorvixQueue::OnStateReport() {
  const int32_t seconds = Saturated(Queued().Longer() / 1000);
  // The seconds are worked out now and captured by value, because the queue may have changed when
  // the deferred call runs. Fractions are dropped: 2999 ms are reported as 2.
  if (mpSource) Defer([this, seconds] { mpSource->NotifyCurrentBuffer(seconds); });
}

void CHalSourcerCorvixQueue::OnLoading() {
  if (mpZeruvidController) Defer([this] { mpZeruvidController->NotifyLoading(); });
}

void CHalSourcerCorvixQueue::ConfigOwn(const AMessage& settings) {
  if (settings.findInt32("recent_slice_bitrate", &mRecentSliceBitrate))
    ZudLogPrint(LOG_INFO, mTag, "ConfigHal: update rencent bitrate: %d", mRecentSliceBitrate);
  if (!Asks(settings, "notify_update_switch_ip_startTime")) return;
  ZudLogPrint(LOG_INFO, mTag, "notify update switch ip startTime\n");
  // Only of use while the first sample is still awaited; after that the request is ignored.
  if (!mbFirstSampleTaken) mpActionManager->NotifyFirstFrameAfterSeek(mPlayerId);
}

int32_t CHalSourcerCorvixQueue::GetParameter(AMessage* query) {
  {
    // The lock is held for this block only: AnswerBufferState is called without it, and the
    // history takes it again. ME_OK comes back even when no group knew the query.
    const std::scoped_lock lock(mMutex);
    if (AnswerReadState(query) || AnswerLimits(query)) return ME_OK;
  }
  if (AnswerBufferState(query)) return ME_OK;
  const std::scoped_lock lock(mMutex);
  AnswerHistory(query);
  return ME_OK;
}

// The caller holds the lock. Only the first key that matches is answered, so a query should carry
// one of them.
bool CHalSourcerCorvixQueue::AnswerLimits(AMessage* query) const {
  if (Asks(*query, "buffer high duration")) {
    query->setInt32("buffer high duration", mLimits.high);
  } else if (Asks(*query, "buffer full duration")) {
    query->setInt32("buffer full duration", Saturated(mLimits.full));
    query->setInt64("buffer full bytes", mLimits.maxBytes);
    mRouteTrace.Answer(query);
    query->setInt32("history max buffer size", Saturated(mBufferHistory.Maximum()));
    query->setInt32("buffer bytes", Saturated(Queued().Bytes()));
  } else if (Asks(*query, "buffer low duration")) {
    query->setInt32("buffer low duration", mLimits.low);
  } else {
    return false;
  }
  return true;
}

int32_t CHalSourcerCorvixQueue::UpdateSourceParam(const AMessage& options) {
  Locked([&] { mSourceParam = options; });
  return ME_OK;
}

// Null is refused and leaves an earlier controller in place. The pointer is borrowed, not owned.
int32_t CHalSourcerCorvixQueue::SetZeruvidController(IBitrateController* controller) {
  if (!controller) return -1;
  mpZeruvidController = controller;
  return ME_OK;
}

bool CHalSourcerCorvixQueue::HasController(const char* operation) const {
  if (!mpZeruvidController)
    ZudLogPrint(LOG_DEBUG, mTag, "CHalSourcerCorvixQueue::%s, mpZeruvidController == NULL",
                operation);
  return mpZeruvidController != nullptr;
}

int32_t CHalSourcerCorvixQueue::SetPlayingSegmentPTS(int64_t pts) {
  return HasController("SetPlayingSegmentPTS") ? mpZeruvidController->PlayingSegment(pts)
                                               : ME_FAILED;
}

int32_t CHalSourcerCorvixQueue::GetPlayingSegmentProperty(int32_t* gear, int32_t* bandwidth,
                                                          int64_t* bitrate) {
  // Without a controller the three outputs stay as the caller left them.
  if (!HasController("GetPlayingSegmentProperty")) return ME_FAILED;
  return mpZeruvidController->GetPlayingSegmentProperty(gear, bandwidth, bitrate);
}
