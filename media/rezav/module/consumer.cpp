/*
 * Paces buffers against a shared clock. ConsumerSync judges each buffer: the main consumer
 * corrects the clock by it, while a follower presents it or puts a copy into the sync queue. The
 * first buffer held books a notify time with the clock; RemoveFromSyncQueue later takes what is
 * due and books the next. The clock's observer and the queue share mSyncLock, so methods copy what
 * they need under it and call the clock after letting go.
 */
#include "media/rezav/module/consumer.h"

extern "C" {
#include <libavutil/common.h>
}

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "common/osal/zud_log.h"
#include "media/rezav/config/config.h"
#include "media/rezav/module/decoder.h"
#include "media/rezav/utils/device_info.h"
#include "media/rezav/utils/time_rate_control.h"

namespace {
constexpr const char* kTag = "fw_base_consumer";

constexpr int64_t kOnTime = 15015;    // five frames at 29.97 a second
constexpr int64_t kTimeJump = 45045;  // further ahead is a jump, and nobody waits for it
constexpr int64_t kDeviceJitter = 15 * kTicksPerMs;  // a card takes its sound in steps
constexpr int64_t kPositionDrift = 3 * kTicksPerSecond;
// Counted after the insertion: the fifth buffer held still gets ME_NOT_NOW, the sixth gets
// ME_PENDING.
constexpr int32_t kEnoughHeld = 6;
constexpr int32_t kSyncNone = 0;
constexpr int32_t kSyncToClock = 2;
constexpr int32_t kDropConsumerPaces = 4;  // of the drop mask: early frames are not held
constexpr int32_t kPlatformWithDrift = 15;
}  // namespace

CModuleConsumer::CModuleConsumer(const ModuleRequest& request)
    : CModule(request), mpConfigHAL(Query<IConfigHAL>(request.config)) {}

// The clock was given a plain pointer to this object, so it has to go before the members do. The
// qualified name shows that no override runs here: the derived part is already destroyed.
CModuleConsumer::~CModuleConsumer() { CModuleConsumer::StopListening(); }

// A consumer with a video input takes its frame rate from the decoder before it, so that module
// must be connected and have a current video track by now. Other consumers need no upstream module
// here.
int32_t CModuleConsumer::Construct() {
  if (!ZudCheck(mpConfig != nullptr, "CHECK (mpConfig no NULL) failed!")) return ME_FAILED;
  mpRateControl = std::make_unique<TimeRateControl>();
  if (mSpec.inputs.contains(MEDIA_VIDEO)) {
    auto* decoder = Query<IModuleDecoder>(mpUpModule.get());
    if (!ZudCheck(decoder != nullptr, "CHECK (upModule no NULL) failed!")) return ME_FAILED;
    const VideoTrackInfo* video = decoder->GetCurVideoInfo();
    if (!ZudCheck(video != nullptr, "CHECK (codecInfo no NULL) failed!")) return ME_FAILED;
    mpRateControl->SetRate(video->codec.frameRate);
  }
  mpManagerHAL = mpConfig->GetManager<IManagerHAL>();
  return ME_OK;
}

void* CModuleConsumer::QueryInterface(const InterfaceId& id) {
  void* answer = Answer<IModuleConsumer, IClockListener>(this, id);
  return answer ? answer : CModule::QueryInterface(id);
}

// Takes the observer out under the lock and calls it without. A second call finds nothing to
// remove, so both Delete and the destructor may come here.
void CModuleConsumer::StopListening() {
  sp<CClockObserver> observer;
  {
    const std::scoped_lock lock(mSyncLock);
    observer = std::move(mpClockObserver);
  }
  if (observer && observer->HasListener(this)) observer->RemoveListener(this);
}

int32_t CModuleConsumer::SetClockObserver(sp<CClockObserver> observer) {
  // An observer that is still set is left first, or it would go on calling this consumer after
  // being replaced.
  if (!ZudAssert(GetClockObserver() == nullptr, "mpClockObserver == NULL"))
    CModuleConsumer::StopListening();
  if (observer) observer->AddListener(this);
  const std::scoped_lock lock(mSyncLock);
  mpClockObserver = std::move(observer);
  return ME_OK;
}

// Returns a counted reference, so the caller can go on using the observer without the lock even if
// another thread replaces it meanwhile.
sp<CClockObserver> CModuleConsumer::GetClockObserver() {
  const std::scoped_lock lock(mSyncLock);
  return mpClockObserver;
}

int32_t CModuleConsumer::PermitMainObserver() {
  mbMainConsumer = true;
  if (const auto observer = GetClockObserver()) observer->PermitMainListener(this);
  return ME_OK;
}

int32_t CModuleConsumer::DemoteMainObserver() {
  mbMainConsumer = false;
  if (const auto observer = GetClockObserver()) observer->DemoteMainListener(this);
  return ME_OK;
}

// Fails without a clock, because nothing would ever wake the held buffer; InsertToSyncQueue relies
// on this to refuse it. ClearClockNotify succeeds in the same case, as there is nothing to clear.
int32_t CModuleConsumer::SetNotifyTime(int64_t time) {
  const auto observer = GetClockObserver();
  return observer ? observer->SetNotifyTime(this, time) : ME_FAILED;
}

int32_t CModuleConsumer::ClearClockNotify() {
  const auto observer = GetClockObserver();
  return observer ? observer->ClearNotifyTime(this) : ME_OK;
}

int32_t CModuleConsumer::TimeNotify(int64_t now) {
  const auto oldest = OldestTime();
  if (!oldest) return ME_OK;
  ZudAssert(*oldest <= now, "buffer.GetPTS() <= curr_pts");
  ZudLogPrint(LOG_INFO, kTag, "TimeNotify: Notify:%ld, PTS:%ld", now, *oldest);
  return ME_OK;
}

int32_t CModuleConsumer::NotifyEOS() {
  ZudAssert(false, "0");
  ZudLogPrint(LOG_ERROR, kTag, "Should Overwrite NotifyEOS!!");
  return ME_FAILED;
}

// Only ever sets the flag. From then on CurrentPosition may answer with the clock's time when no
// main time is known.
void CModuleConsumer::CheckFirstSyncOnRunning() {
  if ((mpConfigHAL->GetConsumerFlags() & ECONFIG_CONSUMER_DISABLE_FIRST_SYNC) == 0) return;
  ZudLogPrint(LOG_INFO, kTag, "Consumer dis firstsync on running.");
  mbFirstSyncDisabled = true;
}

int32_t CModuleConsumer::SyncMode() const {
  return Query<IConfigTimeStamp>(mpConfig)->GetAVSyncPolicy();
}

double CModuleConsumer::PlaySpeed() const { return mpEnv->GetPlaySpeed(); }

int32_t CModuleConsumer::ConsumerSync(const CGBuffer& buffer, int64_t time) {
  const MediaType type = buffer.GetMediaType();
  switch (buffer.GetBufferType()) {
    case ETYPE_BUFFER_EOS:
      ZudLogPrint(LOG_VERBOSE, kTag, "Consumer get EOS(%s)", MediaTypeName(type));
      if (type == MEDIA_SUBTITLE) return ME_PENDING;
      // An end mark is never queued. With buffers still held the answer differs, so the caller can
      // tell that the end has come ahead of them.
      return GetSyncQueueSize() > 0 ? ME_CONSUME_NOW : ME_OK;
    case ETYPE_BUFFER_NONE:
      ZudLogPrint(LOG_WARNING, kTag, "Get Noinit cur buffer");
      return ME_WRONG_STATE;
    case ETYPE_BUFFER_HANDLE:
      ZudLogPrint(LOG_WARNING, kTag, "Get HANDLE cur buffer");
      return ME_OK;
    case ETYPE_BUFFER_DATA:
      break;
  }

  const auto observer = GetClockObserver();
  if (!observer) return ME_OK;  // no clock to wait for
  if (time < 0) time = buffer.pts;
  ZudLogPrint(LOG_VERBOSE, kTag,
              "type[%s], buffer pts[%ld], current time[%ld], mbMainConsumer[%d].",
              MediaTypeName(type), time, observer->GetTime(), mbMainConsumer.load());
  if (mbMainConsumer) return SyncMain(*observer, type, time);
  // In the other sync modes a follower presents everything at once and its queue stays empty.
  return SyncMode() == kSyncToClock ? SyncFollower(buffer, time) : ME_OK;
}

// What is handed to the device now is heard later: by the configured latency, unless the device
// knows better. Then only what was configured beyond the usual counts, as for a wireless speaker.
int64_t CModuleConsumer::ClockTimeOf(std::optional<int64_t> presented, int64_t next) const {
  const int64_t latency = mpConfigHAL->GetAudioLatency() * kTicksPerMs;
  if (!presented) return next - latency;
  // With a configured latency 150 ms above the usual, the device's answer is set back by 150 ms;
  // with exactly the usual one it stays as it is. The saturating sum keeps an extreme time stamp
  // from wrapping round.
  return av_sat_add64(*presented, IConfigHAL::kUsualAudioLatency * kTicksPerMs) - latency;
}

int32_t CModuleConsumer::SyncMain(CClockObserver& observer, MediaType type, int64_t time) {
  const std::optional<int64_t> presented = PresentedTime(time);
  time = ClockTimeOf(presented, time);
  // The value -1 means that no main time is known yet. Latency can push the first times below 0: a
  // time of -500 stores 0 as the first pts and leaves mLastMainTime at -1, so a following 2500
  // counts as the first again and replaces it.
  if (mLastMainTime == -1) mpConfigHAL->SetFirstPts(std::max<int64_t>(time, 0));
  mLastMainTime = std::max<int64_t>(time, -1);

  // The exchange takes the request and clears it in one step, so one request forces at most one
  // correction, and one made by another thread right after it is kept for the next buffer.
  const bool forced = mbResync.exchange(false);
  const int64_t tolerance = presented ? kDeviceJitter : kOnTime;
  // Below normal speed the clock follows every main buffer, whatever the tolerance or sync mode.
  // Otherwise it runs on by itself and is set only when forced or too far off, since small
  // corrections would make the followers jitter.
  if (PlaySpeed() < 1.0) {
    observer.SyncTime(time);
  } else if ((forced || std::abs(time - observer.GetTime()) > tolerance) &&
             SyncMode() != kSyncNone) {
    ZudLogPrint(LOG_VERBOSE, kTag, "Audio Main SyncTime To%ld", time);
    observer.SyncTime(time);
  }
  ZudLogPrint(LOG_VERBOSE, kTag, "[%s] Main Decode pts:%ld", MediaTypeName(type), time);
  return ME_OK;
}

int32_t CModuleConsumer::SyncFollower(const CGBuffer& buffer, int64_t time) {
  const char* const typeName = MediaTypeName(buffer.GetMediaType());
  if (ShouldComsunerPts(time)) {
    const int64_t held = GetSyncQueueSize();
    ZudLogPrint(LOG_VERBOSE, kTag, "%s consumer pts:%ld, size:%ld", typeName, time, held);
    // The buffer is due either way; the second answer tells the caller that it overtakes those
    // still held.
    if (held == 0) return ME_OK;
    ZudLogPrint(LOG_VERBOSE, kTag, "Video Consumer the left size:%ld, pts:%ld", held, time);
    return ME_CONSUME_NOW;
  }

  // Early pictures are not held at another speed or when the drop mask says so. Subtitles still
  // are, or they would appear long before their time.
  if (buffer.GetMediaType() != MEDIA_SUBTITLE &&
      (PlaySpeed() != 1.0 || (ZudLogGetConfig().dropComponent & kDropConsumerPaces) != 0)) {
    return ME_CONSUME_NOW;
  }
  if (InsertToSyncQueue(buffer) != ME_OK) return ME_MORE;
  if (GetSyncQueueSize() < kEnoughHeld) return ME_NOT_NOW;
  ZudLogPrint(LOG_VERBOSE, kTag, "%s Pending in Sync Queue, pts%ld", typeName, time);
  return ME_PENDING;
}

// With the clock at 1000000 and nothing held, a time up to 1015015 is due, one up to 1045045 has
// to wait, and anything later is taken for a jump and presented at once. Without a clock
// everything is due.
bool CModuleConsumer::ShouldComsunerPts(int64_t time) {
  const auto observer = GetClockObserver();
  if (!observer) return true;
  const int64_t now = observer->GetTime();
  if (time <= now + kOnTime) return true;

  // Subtitles lie far apart by nature.
  const auto subtitles = mSpec.inputs.find(MEDIA_SUBTITLE);
  if (subtitles != mSpec.inputs.end() && subtitles->second == 1) return false;

  const auto oldest = OldestTime();
  if (oldest) {
    ZudLogPrint(LOG_VERBOSE, kTag, "ShouldComsunerPts: pts %ld, lasttime %ld, diff(%ld)", time,
                *oldest, time - *oldest);
  }
  // Measured from the oldest held buffer, so that a growing queue isn't cut off by its own length:
  // with 1020000 at the front, the limit moves to 1065045.
  return time > oldest.value_or(now) + kTimeJump;
}

int32_t CModuleConsumer::GetSyncQueueSize() const {
  const std::scoped_lock lock(mSyncLock);
  return static_cast<int32_t>(mSyncQueue.size());
}

std::optional<int64_t> CModuleConsumer::OldestTime() const {
  const std::scoped_lock lock(mSyncLock);
  return mSyncQueue.empty() ? std::nullopt : std::optional(mSyncQueue.front().pts);
}

int32_t CModuleConsumer::InsertToSyncQueue(const CGBuffer& buffer) {
  const int64_t held = GetSyncQueueSize();
  ZudLogPrint(LOG_VERBOSE, kTag, "%s InsertToSyncQueue, pts%ld, Queue size:%ld",
              MediaTypeName(buffer.GetMediaType()), buffer.pts, held);
  // Only the first buffer books a time; the later ones get theirs from RemoveFromSyncQueue when
  // they reach the front. Booking comes before the insertion, so a failure leaves no buffer in the
  // queue that nobody would wake.
  if (const int32_t error = held == 0 ? SetNotifyTime(buffer.pts) : ME_OK) {
    ZudLogPrint(LOG_WARNING, kTag, "InsertToSyncQueue failed, free this current buffer.");
    return error;
  }
  const std::scoped_lock lock(mSyncLock);
  mSyncQueue.push_back(buffer);
  return ME_OK;
}

// Books no notify time for the next buffer, unlike RemoveFromSyncQueue, so it suits a caller that
// empties the queue in one go.
int32_t CModuleConsumer::PopSyncedBuffer(CGBuffer& buffer) {
  const std::scoped_lock lock(mSyncLock);
  if (mSyncQueue.empty()) return ME_NOT_NOW;
  buffer = std::move(mSyncQueue.front());
  mSyncQueue.pop_front();
  ZudLogPrint(LOG_VERBOSE, kTag, "Get Synced buffer:type:%s, pts:%ld",
              MediaTypeName(buffer.GetMediaType()), buffer.pts);
  return mSyncQueue.empty() ? ME_OK : ME_MORE;
}

int32_t CModuleConsumer::RemoveFromSyncQueue(CGBuffer& buffer, int64_t now) {
  ZudLogPrint(LOG_VERBOSE, kTag, "RemoveFromSyncQueue, pts%ld, Queue size:%ld", now,
              int64_t{GetSyncQueueSize()});
  const auto oldest = OldestTime();
  if (!oldest) return ME_NOT_NOW;
  // The clock may have been set back since the time was booked. With the front at 1020000 and now
  // at 1000000, the buffer is more than 15015 early, so it stays and its time is booked again.
  if (*oldest > now + kOnTime) {
    ZudLogPrint(LOG_INFO, kTag, "Notify time is changed, reset notify time");
    SetNotifyTime(*oldest);
    return ME_NOT_NOW;
  }

  PopSyncedBuffer(buffer);
  const auto next = OldestTime();
  if (!next) return ME_OK;
  // No tolerance here: a next buffer slightly ahead gets its own notification. On ME_MORE none is
  // booked, so the caller must call again until the answer changes, or the rest would stay
  // unannounced.
  if (*next <= now) return ME_MORE;
  SetNotifyTime(*next);
  return ME_OK;
}

int32_t CModuleConsumer::OffsetTimeSyncQueue(int64_t offset) {
  int64_t oldest = 0;
  {
    const std::scoped_lock lock(mSyncLock);
    ZudLogPrint(LOG_VERBOSE, kTag, "OffsetTimeSyncQueue, offsetTime%ld, Queue size:%ld", offset,
                std::ssize(mSyncQueue));
    if (mSyncQueue.empty()) return ME_NOT_NOW;
    // Times stop at 0, so several buffers may end up with the same one; their order stays.
    for (CGBuffer& buffer : mSyncQueue) buffer.pts = std::max<int64_t>(buffer.pts + offset, 0);
    oldest = mSyncQueue.front().pts;
  }
  // The booked time belongs to the old time stamps, so it is replaced by the new one of the front
  // buffer. The block above has released mSyncLock by now.
  ClearClockNotify();
  SetNotifyTime(oldest);
  return ME_OK;
}

// A notify time already booked stays with the clock. That does no damage, as TimeNotify and
// RemoveFromSyncQueue both accept an empty queue.
void CModuleConsumer::DropSyncQueue() {
  const std::scoped_lock lock(mSyncLock);
  mSyncQueue.clear();
}

int32_t CModuleConsumer::ConsumerSyncQueue() {
  ZudLogPrint(LOG_ERROR, kTag, "You Should Overwrite ConsumerSyncQueue!!!");
  DropSyncQueue();
  return ME_OK;
}

int32_t CModuleConsumer::CleanSyncQueue() {
  ZudLogPrint(LOG_ERROR, kTag, "You Should Overwrite CleanSyncQueue!!!");
  DropSyncQueue();
  return ME_OK;
}

int32_t CModuleConsumer::CaptureConsumerPicture(const char* path) {
  ZudLogPrint(LOG_VERBOSE, kTag, "CModuleConsumer::CaptureConsumerPicture (%s)", path);
  const std::scoped_lock lock(mConsumerLock);
  return mCaptureTarget ? mCaptureTarget(path) : ME_FAILED;
}

// The presence of a key selects the question, whatever its value, and the position is written back
// under the same key. A message with both keys gets only the position; one with neither is left
// alone and still returns ME_OK.
int32_t CModuleConsumer::QueryModuleInfo(AMessage* query) {
  if (int64_t position = 0; query->findInt64("current position", &position)) {
    query->setInt64("current position", CurrentPosition());
    return ME_OK;
  }
  if (int32_t capture = 0; query->findInt32("capture picture", &capture)) {
    AString path;
    query->findString("picfile", &path);
    return CaptureConsumerPicture(path.c_str());
  }
  return ME_OK;
}

int64_t CModuleConsumer::CurrentPosition() {
  // Read once, so that the test and the answer use the same value even if the consumer's thread
  // stores a new one in between.
  const int64_t presented = mLastMainTime;
  if (mbMainConsumer && presented != -1) return MainPosition(presented);
  // Also for sound that sets in later than the pictures. Until playback begins, though, the clock
  // shows how long it has waited.
  const auto observer = GetClockObserver();
  return observer && mbFirstSyncDisabled ? observer->GetTime() : -1;
}

int64_t CModuleConsumer::MainPosition(int64_t presented) {
  const int64_t byTime = mPositionBase + mpConfigHAL->GetFirstPts();
  // A gap in either direction counts: 10 s by time against 14 s presented exceeds the 3 s allowed.
  // The flag is kept in the configuration and not cleared here, so later calls stay with the
  // time-based position even when the gap closes.
  if (std::abs(byTime - presented) > kPositionDrift && SourceAsksPositionByTime()) {
    ZudLogPrint(LOG_INFO, kTag, "ECONFIG_CONSUMER_POSITION_BY_TIME");
    mpConfigHAL->SetConsumerFlag(ECONFIG_CONSUMER_POSITION_BY_TIME);
  }
  const bool useTime = (mpConfigHAL->GetConsumerFlags() & ECONFIG_CONSUMER_POSITION_BY_TIME) != 0;
  return useTime ? byTime : presented;
}

// Without a decoder or a current video track the answer is no, so a consumer of sound alone keeps
// the presented time.
bool CModuleConsumer::SourceAsksPositionByTime() const {
  auto* decoder = Query<IModuleDecoder>(mpUpModule.get());
  const VideoTrackInfo* video = decoder ? decoder->GetCurVideoInfo() : nullptr;
  return video && video->codec.positionByTime && GetPlatformType() == kPlatformWithDrift;
}
