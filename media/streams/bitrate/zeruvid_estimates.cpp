/*
 * Works out the numbers on which the gear decisions rest: coming bitrates, the speed to expect,
 * the buffered seconds and the factors that depend on them. Bitrates come from the reference
 * segments, scaled to a gear by its sizeRatio, and are set against a speed to tell how the buffer
 * will change or which gear the line can carry. GetSafeBufferRange sets the bounds between which
 * FactorAtBuffer interpolates, so it has to run before the factors are read if the configuration
 * has changed. Except for GetSegmentBitrate, which locks, the methods expect mMutex to be held.
 */
#include "common/osal/saturated.h"
#include "common/osal/truncated.h"
#include "common/osal/zud_log.h"
#include "media/rezav/config/config.h"
#include "media/streams/bitrate/zeruvid_controller.h"

int32_t CZeruvidController::GetSegmentSize(int32_t segment) const {
  return segment >= 0 && segment < std::ssize(mSegInfoQueue) ? mSegInfoQueue[segment].size : -1;
}

int64_t CZeruvidController::GetSegmentDuration(int32_t segment) const {
  return segment >= 0 && segment < std::ssize(mSegInfoQueue) ? mSegInfoQueue[segment].duration : -1;
}

// Durations are kept in microseconds. One that is missing, zero or negative is replaced by the
// usual length, so callers can multiply by the result without checking it.
float CZeruvidController::SegmentSeconds(int32_t segment) const {
  const int64_t duration = GetSegmentDuration(segment);
  return duration > 0 ? duration / 1e6f : kUsualSegmentSeconds;
}

// Of `count` segments from this one on; the gear's bandwidth when they tell nothing.
int32_t CZeruvidController::MeanBitrate(int32_t segment, int32_t count, int32_t gear,
                                        const char* caller) const {
  // The sum is made in 64 bits so that a large count can't overflow before it is cut to the end of
  // the queue.
  const int32_t end = std::min(int64_t{segment} + count, std::ssize(mSegInfoQueue));
  int64_t sum = 0;
  int32_t counted = 0;
  for (int32_t i = segment; i < end; ++i) {
    // Drops segments without a usable duration, which would spoil the rate. It also drops negative
    // indexes, for which GetSegmentDuration gives -1, before the queue is read with them.
    if (GetSegmentDuration(i) <= 0) continue;
    const int64_t rate = ByteRate(mSegInfoQueue[i]);
    sum += rate;
    ++counted;
    ZudLogPrint(LOG_VERBOSE, kTag, "%s: %d, %d,%d,%d,%ld,%ld,%f", caller, segment, i, gear,
                GetSegmentSize(i), GetSegmentDuration(i), rate, mGears[gear].sizeRatio);
  }
  // This is the mean of the rates, not weighted by duration: 100000 and 300000 with a sizeRatio of
  // 0.5 give 200000 * 0.5 = 100000. A positive sum implies that something was counted, so the
  // division can't be by zero. `gear` is not checked here and has to be valid.
  return sum > 0 ? Truncated(sum / counted * mGears[gear].sizeRatio) : mGears[gear].bandwidth;
}

// With a nextSegmentCount of 0 the loop in MeanBitrate never runs and the gear's bandwidth is the
// answer.
int32_t CZeruvidController::GetPredictBitrate(int32_t segment, int32_t gear) const {
  if (!IsReady()) return -1;
  const int32_t count = mTunables.nextSegmentCount;
  if (!IsGear(gear)) {
    ZudLogPrint(LOG_WARNING, kTag, "GetPredictBitrate Params check failed %s%d", count ? "1!" : "!",
                gear);
    return -1;
  }
  const int32_t bitrate = MeanBitrate(segment, count, gear, "GetPredictBitrate");
  ZudLogPrint(LOG_VERBOSE, kTag, "GetPredictBitrate(%d, %d, %d, %d)", segment, gear, count,
              bitrate);
  return bitrate;
}

// The limiter plans with the highest gear, so that it does not keep the stream from getting there.
int32_t CZeruvidController::GetSegmentBitrate(int32_t segment) {
  const Lock lock(mMutex);
  // Without gears the index below would become -1.
  if (!IsReady() || mGearCount == 0) return -1;
  int32_t gear = mGearCount - 1;
  if (mTunables.highestType >= 0) {
    gear = GetResolutionGearIndexByTypeIndex(mTunables.highestType);
    ZudLogPrint(LOG_DEBUG, kTag, "GetSegmentBitrate highest gear(%d,%d)", mTunables.highestType,
                gear);
  }
  const int32_t count = mSegInfoQueue.size();
  if (segment >= count) {
    ZudLogPrint(LOG_INFO, kTag, "GetSegmentBitrate Params check failed ! %d,%d", segment, count);
    return -1;
  }
  const int32_t bitrate =
      MeanBitrate(segment, mTunables.nextDownloadCount, gear, "GetSegmentBitrate");
  ZudLogPrint(LOG_DEBUG, kTag, "GetSegmentBitrate(%d,%d,%d, %d)(%d,%d)", segment, gear,
              mTunables.nextDownloadCount, bitrate, mCurrentGear, mGears[gear].bandwidth);
  return bitrate;
}

// Picks between the latest speed, the mean and no speed at all by how far the speeds scatter. With
// a mean of 1000, lightShake 0.2 and seriousShake 0.6, a deviation of 150 gives the latest speed,
// 400 gives the mean and 700 gives -1. A deviation equal to either limit counts as light. The
// early returns leave mLast.shake as it was.
int32_t CZeruvidController::GetPredictSpeed() {
  const int32_t latest = mSpeeds.Latest();
  if (mTunables.lightShake < 0 || mTunables.seriousShake < 0) {
    ZudLogPrint(LOG_DEBUG, kTag,
                "GetPredictSpeed() Variance value is invalid, we use latest speed value. %d",
                latest);
    return latest;
  }
  if (!mbStatisticsReady) {
    ZudLogPrint(LOG_DEBUG, kTag, "GetPredictSpeed() get speed at begining.");
    return latest;
  }
  const int32_t mean = mSpeeds.CalcMeanSpeed();
  const int32_t deviation = mSpeeds.CalcVarianceSpeed();
  ZudLogPrint(LOG_DEBUG, kTag, "GetPredictSpeed() VarianceSpeed/MeanSpeed(%d:%d)", deviation, mean);
  int32_t speed = mean;
  if (deviation > Truncated(mTunables.seriousShake * mean)) {
    mLast.shake = SHAKE_SERIOUS;
    speed = -1;
    ZudLogPrint(LOG_DEBUG, kTag,
                "GetPredictSpeed() Network shake serious, we don't trust predict speed ! %d,%d",
                deviation, mean);
  } else if (deviation < Truncated(mTunables.lightShake * mean)) {
    mLast.shake = SHAKE_NONE;
    // A latest speed of 0 or less is no use as a forecast, so the mean stays.
    if (latest > 0) speed = latest;
    ZudLogPrint(LOG_DEBUG, kTag,
                "GetPredictSpeed() Network very smooth, we use latest speed value!%d,%d", latest,
                mean);
  } else {
    mLast.shake = SHAKE_LIGHT;
    ZudLogPrint(LOG_DEBUG, kTag, "GetPredictSpeed() Network shake light, we use mean speed value.");
  }
  ZudLogPrint(LOG_DEBUG, kTag, "GetPredictSpeed(%d)", speed);
  return speed;
}

std::optional<int32_t> CZeruvidController::GetCurrentBufferSize() const {
  const int32_t mode = mTunables.usingNetCacheBuffer;
  // Mode 1 always lets the waiting segments count, mode 2 only while the latest segment came from
  // the cache, and any other mode passes a length of 0 for them.
  const bool cacheCounts = mode == 1 || (mode == 2 && mCacheSegments > 0);
  return BufferedSeconds(cacheCounts ? mTunables.segmentMeanDuration : 0);
}

// What waits in the network cache counts half.
int32_t CZeruvidController::ReducedBuffer(int32_t buffer) const {
  if (mTunables.usingNetCacheBuffer != 1) return buffer;
  // With 4 segments waiting at a mean of 5 seconds, a buffer of 40 becomes 40 - 10 = 30. Mode 2 is
  // not reduced.
  return buffer - Truncated(mWaitingSegments * 0.5 * mTunables.segmentMeanDuration);
}

// The safe range follows the buffer that the limiter and the sourcer aim at.
void CZeruvidController::GetSafeBufferRange() {
  // Without a configuration the range stays as the tunables have it.
  if (!mpConfig) return;
  ZeruvidTunables& t = mTunables;
  if (int64_t ms = 0; mpConfig->FindInt64("hal_min_buffer_ms", &ms)) {
    // With minSafeBufferDiff 5 and a low value of 10, 30000 ms give 25 seconds, while 12000 ms
    // give 7, which is raised to 10.
    const int32_t min = Saturated(ms / 1000 - t.minSafeBufferDiff);
    if (min != t.minSafeBuffer) {
      ZudLogPrint(LOG_DEBUG, kTag,
                  "GetPredictedGear, GetSafeBufferRage minsafebuffer change (%d,%ld)",
                  t.minSafeBuffer, ms / 1000);
      t.minSafeBuffer = std::max(min, t.minSafeBufferLowValue);
    }
  }
  // The maximum comes second because its lower limit is the new minimum plus maxMinSafeBufferDiff.
  // With a minimum of 25 and a difference of 10, a computed 30 becomes 35.
  if (int64_t ms = 0; mpConfig->FindInt64("hal_max_buffer_ms", &ms)) {
    const int32_t max = Truncated(ms / 1000 * t.maxSafeBufferFactor);
    ZudLogPrint(LOG_DEBUG, kTag,
                "GetPredictedGear, GetSafeBufferRage maxsafebuffer change (%d,%ld) factor(%f)",
                t.maxSafeBuffer, ms / 1000, t.maxSafeBufferFactor);
    if (max != t.maxSafeBuffer)
      t.maxSafeBuffer = std::max(max, Saturated(int64_t{t.minSafeBuffer} + t.maxMinSafeBufferDiff));
  }
}

// Interpolates in a straight line between the factor for minSafeBuffer and the one for
// maxSafeBuffer; `min` and `max` name those ends, not the smaller and larger factor. With bounds
// 20 and 60 and factors 1 and 2, a buffer of 30 gives 2 - 1 * 30 / 40 = 1.25. The division is
// reached only with a buffer strictly between the bounds, so they differ. An unknown buffer gives
// -1.
float CZeruvidController::FactorAtBuffer(ZeruvidTunables::Factors factors) const {
  const std::optional<int32_t> buffer = GetCurrentBufferSize();
  if (!buffer) {
    ZudLogPrint(LOG_WARNING, kTag, "GetCurrentBufferSize failed!");
    return -1;
  }
  const int32_t min = mTunables.minSafeBuffer;
  const int32_t max = mTunables.maxSafeBuffer;
  if (*buffer <= min) return factors.min;
  if (*buffer >= max) return factors.max;
  return factors.max - (factors.max - factors.min) * (max - *buffer) / (max - min);
}

float CZeruvidController::GetUpGearFactor() const {
  // After a punishment both ends are up.min, so the factor no longer depends on the buffer as long
  // as that is known.
  return FactorAtBuffer({mTunables.up.min, mbPunished ? mTunables.up.min : mTunables.up.max});
}

// By how many seconds the buffer grows while so many segments are fetched with this gear.
int32_t CZeruvidController::CalcDiffBufAfterPredict(int32_t gear, int32_t segments,
                                                    bool useLatestSpeed) {
  if (segments < 1 || segments > 3 || !IsGear(gear)) {
    ZudLogPrint(LOG_WARNING, kTag, "CalcDiffBufAfterPredict params check failed ! %d,%d", gear,
                segments);
    return -1;
  }
  // Near the end of the stream there are too few segments left for a forecast.
  if (mPosition + segments >= std::ssize(mSegInfoQueue)) {
    ZudLogPrint(LOG_DEBUG, kTag, "Source play end, zeruvid do nothing. %d,%d,%zu", mPosition,
                segments, mSegInfoQueue.size());
    return -1;
  }
  const int32_t speed = useLatestSpeed ? mSpeeds.Latest() : GetPredictSpeed();
  // This also ends the forecast when GetPredictSpeed gave -1 for a serious shake, and it keeps the
  // division below from a zero speed.
  if (speed <= 0) {
    ZudLogPrint(LOG_DEBUG, kTag, "Predict speed invalid ! %d", speed);
    return -1;
  }
  float bitrates = 0;
  for (int32_t i = 0; i < segments; ++i) bitrates += GetPredictBitrate(mPosition + i, gear);
  const float seconds = SegmentSeconds(mPosition + 1);
  ZudLogPrint(LOG_VERBOSE, kTag, "CalcDiffBufAfterPredict duration: %d, %f,%ld", mPosition + 1,
              seconds, GetSegmentDuration(mPosition + 1));
  // Playing uses up `segments` lengths and fetching takes bitrates / speed of them. Two segments
  // of 10 seconds at 500000 each on a line of 1000000 give (2 - 1) * 10 = 10 seconds gained. The
  // length of one segment stands for all of them.
  const float change = (segments - bitrates / speed) * seconds;
  ZudLogPrint(LOG_DEBUG, kTag, "CalcDiffBufAfterPredict, count:%d,bit:%d,speed:%d,dur:%f,ret:%f",
              segments, Truncated(bitrates), speed, seconds, change);
  return Truncated(change);
}

// Goes by the latest speed alone, so the shake plays no part. It answers 0 when nothing is known,
// which a caller can't tell from a slow line without looking at the speed itself.
int32_t CZeruvidController::GetBestGearBySpeed() const {
  if (mSegInfoQueue.empty()) {
    ZudLogPrint(LOG_DEBUG, kTag, "GetBestGearBySpeed Source play end, zeruvid do nothing. %d,%zu",
                mPosition, mSegInfoQueue.size());
    return 0;
  }
  const int32_t speed = mSpeeds.Latest();
  if (speed <= 0) {
    ZudLogPrint(LOG_DEBUG, kTag, "GetBestGearBySpeed speed invalid ! %d", speed);
    return 0;
  }
  // Behind the last segment a seek may follow.
  const int32_t segment = std::min<int32_t>(mPosition + 1, mSegInfoQueue.size() - 1);
  int32_t best = 0;
  int32_t bitrate = 0;
  // `best` moves up only after a gear has passed, so a break leaves it at the last gear that did.
  // With a factor of 1.5, bitrates of 100000, 200000 and 400000 and a speed of 350000, the needs
  // are 150000, 300000 and 600000, and gear 1 wins. If even gear 0 is too much, the answer is
  // still 0.
  for (int32_t gear = 0; gear < mGearCount; best = gear++) {
    bitrate = GetPredictBitrate(segment, gear);
    if (speed < Truncated(bitrate * mTunables.fastModeSpeedFactor)) break;
  }
  ZudLogPrint(LOG_DEBUG, kTag, "GetBestGearBySpeed, count:%d,bit:%d,speed:%d,index:%d,factor:%f",
              mGearCount, bitrate, speed, best, mTunables.fastModeSpeedFactor);
  return best;
}

// Which of the values for SD to HD3 holds for a step up to this gear.
std::optional<size_t> CZeruvidController::UpGearClass(int32_t gear) const {
  // An LD gear at the bottom pushes the others up by one, so gear 1 has index 0 with it and index
  // 1 without it. No step leads up to gear 0, which has no class.
  const int32_t index = HasLDResolution() ? gear - 1 : gear;
  if (gear < 1 || index >= std::ssize(mTunables.upGearNeedBuffer)) return std::nullopt;
  return index;
}

bool CZeruvidController::IsCanUpGear(int32_t gear, int32_t buffer) const {
  const std::optional<size_t> index = UpGearClass(gear);
  // A need of 0 means no condition, and gears without a class are treated the same way.
  const int32_t needed = index ? mTunables.upGearNeedBuffer[*index] : 0;
  const bool allowed = needed == 0 || needed <= buffer;
  ZudLogPrint(LOG_DEBUG, kTag, "IsCanUpGear (%d), (%d, %d)", allowed, gear, buffer);
  return allowed;
}

float CZeruvidController::CalcUpGearFactorDiff(int32_t gear) const {
  const std::optional<size_t> index = UpGearClass(gear);
  // Each stall counted by NotifyLoading at the target gear adds one step: 3 stalls with a step of
  // 0.1 give 0.3.
  const float diff = index ? mTunables.loadingFactorStep[*index] * mGears[gear].loadings : 0;
  ZudLogPrint(LOG_DEBUG, kTag, "CalcUpGearFactorDiff gear(%d), diff(%f)", gear, diff);
  return diff;
}
