/*
 * Takes in what happens around the decisions, such as measured speeds, finished switches, stalls,
 * seeks and timeouts, and answers questions that depend on that history. SetSegmentSpeed supplies
 * the speed that UpdateGearSwitchResult later compares with the forecast, and the same call
 * compares the buffer with the one of the last normal decision. Counts of stalls and the
 * punishment for a switch down feed back into the factors for going up. The public methods lock
 * mMutex, while CountSwitch, JudgeSwitch, JudgeSpeed and EndSeek rely on a lock that is already
 * held.
 */
#include <utility>

#include "common/osal/clock_time.h"
#include "common/osal/saturated.h"
#include "common/osal/truncated.h"
#include "common/osal/zud_log.h"
#include "media/streams/bitrate/zeruvid_controller.h"

namespace {
// A switch was wrong when the buffer then fell by so many seconds, or a low one grew no more.
constexpr int32_t kWrongFall = 31;
constexpr int32_t kTooSlowGrowth = 4;
// A forecast may miss by this share of itself before it counts as wrong.
constexpr int32_t kWrongSpeedPercent = 50;
}  // namespace

int32_t CZeruvidController::SetSegmentSpeed(double speed) {
  const Lock lock(mMutex);
  const int32_t kbits = Truncated(speed);
  // Counts the unbroken run of cache hits; one segment from the network ends it.
  mCacheSegments = kbits < 0 ? mCacheSegments + 1 : 0;
  // The cache tells nothing of the line: take it to be good enough for the next gear.
  const int32_t next = std::max(std::min(mCurrentGear + 1, mGearCount - 1), 0);
  AddSpeed(kbits < 0 ? Truncated(mGears[next].bandwidth * mTunables.lastSpeedFactor)
                     : Saturated(int64_t{kbits} * kBytesPerKbit),
           speed);
  ZudLogPrint(LOG_DEBUG, kTag, "Zeruvid SetSegmentSpeed: (%d, %d,%d)", kbits, mSpeeds.Latest(),
              mCacheSegments);
  return ME_OK;
}

// Must run while mCurrentGear is still the old gear. A step up is booked on the gear it leads to,
// a step down on the gear it leaves.
void CZeruvidController::CountSwitch(int32_t gear) {
  if (gear > mCurrentGear) {
    ++mCounts.ups;
    // UpdateGearSwitchResult rejects a bad gear only after this count, so the index has to be
    // checked here.
    if (IsGear(gear)) ++mGears[gear].ups;
  } else {
    ++mCounts.downs;
    ++mGears[mCurrentGear].downs;
  }
  ++mCounts.changes;
  ++mCounts.changesSinceSeek;
  mSegments.atThisGear = 1;
  mSegments.previousGear = mCurrentGear;
}

int32_t CZeruvidController::UpdateGearSwitchResult(int32_t gear, bool success) {
  LogEnter("UpdateGearSwitchResult");
  const Lock lock(mMutex);
  // A failed switch means that the old gear goes on, so it counts as one more segment there.
  if (!success) gear = mCurrentGear;
  if (gear != mCurrentGear) {
    CountSwitch(gear);
  } else {
    ++mSegments.atThisGear;
    if (success)
      ZudLogPrint(LOG_DEBUG, kTag, "UpdateGearSwitchResult switch same gear ! %d,%d", gear,
                  mCurrentGear);
  }
  ZudLogPrint(LOG_DEBUG, kTag, "UpdateGearSwitchResult change Gear: (%d)(%d,%d)(%d, %d)", success,
              mCurrentGear, gear, mCounts.changes, mCounts.changesSinceSeek);
  if (!IsGear(gear)) {
    ZudLogPrint(LOG_WARNING, kTag, "UpdateGearSwitchResult wrong param! %d", gear);
    return ME_FAILED;
  }

  ++mSegments.sinceStart;
  ++mSegments.sinceSeek;
  // A step down from gear 1 is not punished, nor is one during the start or a seek. A step from 2
  // to 1 in normal play is, and GetUpGearFactor then keeps to up.min.
  if (gear < mCurrentGear && mCurrentGear != 1 && !InStartPhase() && !mSeek.on &&
      mTunables.usingDownGearPunish == 1) {
    ZudLogPrint(LOG_INFO, kTag, "UpdateGearSwitchResult has down gear before. %d,%d", gear,
                mCurrentGear);
    mbPunished = true;
  }
  if (gear != mCurrentGear) {
    mPredictions.sinceChange = 0;
    ++mCounts.realChanges;
  }
  // Counted before the percentages below, which divide by it.
  ++mCounts.results;
  // A failed switch says nothing about the decision, so it is not judged, though it is part of the
  // total.
  if (success) {
    JudgeSwitch();
    JudgeSpeed();
  }
  // Comes after the judging, which needs the gear that was in use until now.
  AcceptGear(gear);
  const auto percentRight = [&](int32_t wrong) {
    return (mCounts.results - wrong) * 100.0 / mCounts.results;
  };
  ZudLogPrint(
      LOG_DEBUG, kTag,
      "UpdateGearSwitchResult, result:%s, switch(%d,%d,%d,%d), speed(%d,%d), percent(%f,%f)",
      success ? "true" : "false", mCounts.results, mCounts.realChanges, mCounts.ups, mCounts.downs,
      mSpeeds.Latest(), mPredictedSpeed, percentRight(mCounts.wrongSwitches),
      percentRight(mCounts.wrongSpeeds));
  return ME_OK;
}

// Judges the outgoing gear by what the buffer did since the last normal decision. With a
// minSafeBuffer of 20, a fall from 60 to 29 is 31 seconds and counts as wrong, as does a rise from
// 10 to 14, while 10 to 15 passes. Gear 0 can't go lower, so it is judged the other way: it was
// wrong if a low buffer rose above maxSafeBuffer on a line with a mean over 1.2 times the
// bandwidth of gear 1.
void CZeruvidController::JudgeSwitch() {
  const std::optional<int32_t> buffer = GetCurrentBufferSize();
  if (!buffer) return ZudLogPrint(LOG_WARNING, kTag, "GetCurrentBufferSize failed!");
  const int32_t growth = *buffer - mLast.buffer;
  const bool wasSafe = mLast.buffer > mTunables.minSafeBuffer;
  const bool starved = wasSafe ? *buffer < mTunables.minSafeBuffer || growth <= -kWrongFall
                               : growth <= kTooSlowGrowth;
  if (mCurrentGear != 0 && starved) {
    ++mCounts.wrongSwitches;
    ZudLogPrint(LOG_DEBUG, kTag, "Last gear should switch to lower! LINE:%d, val(%d,%d,%d,%d,%d)",
                __LINE__, mCurrentGear, *buffer, mLast.buffer, growth, mTunables.minSafeBuffer);
  } else if (mCurrentGear == 0 && !wasSafe && *buffer > mTunables.maxSafeBuffer &&
             mSpeeds.CalcMeanSpeed() > mGears[1].bandwidth * 1.2) {
    ++mCounts.wrongSwitches;
    ZudLogPrint(LOG_DEBUG, kTag, "Last gear should switch to higher! LINE:%d, val(%d,%d,%d,%d)",
                __LINE__, mCurrentGear, *buffer, mLast.buffer, mGears[1].bandwidth);
  }
}

void CZeruvidController::JudgeSpeed() {
  const int64_t miss = std::abs(int64_t{mPredictedSpeed} - mSpeeds.Latest());
  // The share is cut to whole percent: a forecast of 1000 with 1509 measured misses by 50 and
  // passes, 1510 misses by 51 and does not. A forecast of 0 is handled apart to avoid the division
  // and is right only if 0 was measured. One of -1 is never counted as wrong.
  if (mPredictedSpeed == 0 ? miss == 0 : miss * 100 / mPredictedSpeed <= kWrongSpeedPercent) return;
  ++mCounts.wrongSpeeds;
  ZudLogPrint(LOG_DEBUG, kTag, "Last speed predict is not accuracy! %d,%d,%d,%d", mPredictedSpeed,
              mSpeeds.Latest(), Saturated(miss), mTunables.predictDeviation);
}

int32_t CZeruvidController::NotifyLoading() {
  const Lock lock(mMutex);
  // A wait at the start or after a seek is expected and must not count against the gear.
  if (mSeek.on || InStartPhase()) return ME_FAILED;
  ++mCounts.loadings;
  // CalcUpGearFactorDiff turns this count into a larger factor difference for going up to this
  // gear.
  ++mGears[mCurrentGear].loadings;
  ZudLogPrint(LOG_INFO, kTag, "Zeruvid NotifyLoading(%d, %d, %d, %ld)", mCounts.loadings,
              mGears[mCurrentGear].loadings, mCurrentGear, SinceFirstPrediction());
  return ME_OK;
}

// Besides opening the seek, this cuts the run of cache hits, since segments at the new position
// tell a new story.
int32_t CZeruvidController::StartSeek() {
  const Lock lock(mMutex);
  mSeek.on = true;
  mSeek.predictions = 0;
  mCacheSegments = 0;
  mCounts.changesSinceSeek = 0;
  mSegments.sinceSeek = 1;
  ZudLogPrint(LOG_INFO, kTag, "StartSeek:%d", mSeek.on);
  return ME_OK;
}

void CZeruvidController::EndSeek() {
  mSeek.on = false;
  mSeek.predictions = 0;
}

// Fixes a gear only for a type from 0 to seekType and returns that type; otherwise it returns the
// limit and leaves no fixed gear. With a limit of 2, type 1 is fixed and returned, while type 3
// gives 2 and a fixedGear of -1.
int32_t CZeruvidController::GetSeekFixedGearIndex(int32_t typeIndex) {
  const Lock lock(mMutex);
  const int32_t limit = mTunables.seekType;
  ZudLogPrint(LOG_DEBUG, kTag, "GetPredictedGear, GetSeekFixedGearIndex(%d,%d)", typeIndex, limit);
  mSeek.fixedGear = -1;
  if (limit <= 0 || typeIndex < 0 || typeIndex > limit) return limit;
  mSeek.fixedGear = GetResolutionGearIndexByTypeIndex(typeIndex);
  ZudLogPrint(LOG_DEBUG, kTag, "GetPredictedGear, GetSeekFixedGearIndex(%d,%d,%d)", typeIndex,
              limit, mSeek.fixedGear);
  return typeIndex;
}

int32_t CZeruvidController::GetSeekGearBySpeed(int32_t gear) {
  const Lock lock(mMutex);
  const int32_t best = GetBestGearBySpeed();
  // GetBestGearBySpeed answers 0 for an unknown speed, so without the second check a seek before
  // the first download would drop to the lowest gear. A faster line never raises the gear here.
  if (best >= gear || mSpeeds.Latest() <= 0) return gear;
  mLast.method = METHOD_SEEK_BY_SPEED;
  ZudLogPrint(LOG_DEBUG, kTag, "GetPredictedGear GetSeekGearBySpeed seek method 26");
  // Sets the current gear directly, so this change is not counted as a switch.
  return mCurrentGear = WithinAllowedGears(best);
}

int32_t CZeruvidController::SetCurrentGearIndex(int32_t gear) {
  const Lock lock(mMutex);
  // Compared before the base class gets the new gear. Unlike CountSwitch, this doesn't sort
  // changes into ups and downs.
  if (gear == mCurrentGear) {
    ++mSegments.atThisGear;
  } else {
    ++mCounts.changes;
    ++mCounts.changesSinceSeek;
    mSegments.atThisGear = 1;
  }
  return CGearController::SetCurrentGearIndex(gear);
}

int32_t CZeruvidController::SetSwitchMethod(int32_t method) {
  const Lock lock(mMutex);
  mLast.method = method;
  return ME_OK;
}

int32_t CZeruvidController::SetSeekGear(int32_t gear) {
  const Lock lock(mMutex);
  mSeek.gear = gear;
  return ME_OK;
}

// True when the buffer is above minSafeBuffer, mode 1 or 2 counts the network cache, and at least
// fastDownloadCount segments in a row came from the cache.
bool CZeruvidController::CurrentBufferGreaterThanMaxSafeBuffer() {
  const Lock lock(mMutex);
  const std::optional<int32_t> buffer = GetCurrentBufferSize();
  if (!buffer) {
    ZudLogPrint(LOG_WARNING, kTag,
                "CurrentBufferGreaterThanMaxSafeBuffer GetCurrentBufferSize failed!");
    return false;
  }
  const int32_t mode = mTunables.usingNetCacheBuffer;
  if (*buffer <= mTunables.minSafeBuffer || (mode != 1 && mode != 2) ||
      mCacheSegments < mTunables.fastDownloadCount)
    return false;
  ZudLogPrint(LOG_DEBUG, kTag, "GetPredictedGear, CurrentBufferGreaterThanMaxSafeBuffer true");
  return true;
}

bool CZeruvidController::GetSyncChangeGear() {
  const Lock lock(mMutex);
  const bool sync =
      mTunables.fastStart == 1 || mLast.fastMode || mTimedOut.lastSegment || mPredictions.wentDown;
  ZudLogPrint(LOG_DEBUG, kTag, "GetSyncChangeGear(%d),(%d, %d)(%d)(%d)", sync, mTunables.fastStart,
              mLast.fastMode, mTimedOut.lastSegment, mPredictions.wentDown);
  return sync;
}

// Starts from a multiple of the segment's length, or from a fixed span in fast mode, and then fits
// that to the buffer.
int32_t CZeruvidController::GetPredictDownloadTimeout(int32_t* seconds, int32_t segment, int32_t) {
  const Lock lock(mMutex);
  const ZeruvidTunables& t = mTunables;
  // Reset first, so that each failure below leaves no old timeout behind.
  mTimeouts.setting = -1;
  if (!WantsTimeout(LowestGear(), t.timeoutFactor)) return ME_FAILED;
  const float duration = SegmentSeconds(segment);
  ZudLogPrint(LOG_DEBUG, kTag, "GetPredictDownloadTimeout duration:%d, %f,%ld", segment, duration,
              GetSegmentDuration(segment));
  int32_t timeout = mLast.fastMode
                        ? t.fastChangeSafeBuffer - t.fastChangeDiffBuffer
                        : std::max(Truncated(t.timeoutFactor * duration), kLeastTimeoutSeconds);
  const std::optional<int32_t> buffer = GetCurrentBufferSize();
  if (!buffer) {
    ZudLogPrint(LOG_WARNING, kTag, "GetPredictDownloadTimeout GetCurrentBufferSize failed!");
    return ME_FAILED;
  }
  // A rich buffer replaces the first value altogether. With a timeoutSafeBuffer of 100, a buffer
  // of 150 gives 50 seconds, 110 gives 30 and 200 gives 60.
  if (t.timeoutSafeBuffer > 0 && *buffer > t.timeoutSafeBuffer)
    timeout = std::clamp(*buffer - t.timeoutSafeBuffer, 30, 60);
  if (t.timeoutBelowBuffer) {
    // The factor is tested here because the floor is divided by it.
    const bool hurried = (mLast.checkedBuffer || mLast.fastMode) && t.startAndSeekTimeoutFactor > 0;
    // When hurried, a factor of 2 halves the floor, so a slow download can be given up sooner.
    const int32_t floor =
        Truncated(kLeastTimeoutSeconds / (hurried ? t.startAndSeekTimeoutFactor : 1));
    timeout = std::max(TimeoutBelowBuffer(timeout, *buffer, t.timeoutBufferDiff), floor);
  } else {
    timeout = TimeoutAboveSafeBuffer(timeout, t.minSafeBuffer);
  }
  ZudLogPrint(LOG_DEBUG, kTag,
              "Zeruvid GetPredictDownloadTimeout(%d, %d)(%d,%d)(%d, %d)(%d)(%d, %f)", timeout,
              segment, *buffer, t.timeoutSafeBuffer, t.timeoutBelowBuffer, t.timeoutBufferDiff,
              mLast.fastMode, mLast.checkedBuffer, t.startAndSeekTimeoutFactor);
  *seconds = mTimeouts.setting = timeout;
  return ME_OK;
}

int32_t CZeruvidController::UpdateDownloadTimeout(bool timedOut, int32_t segment) {
  const Lock lock(mMutex);
  const int64_t now = SteadyMs();
  // Shifts the last duration to the previous one and stores the new one, in whole seconds between
  // two reports. Reports at 0, 7400 and 12000 ms leave 4 as the last and 7 as the previous.
  if (const std::optional<int64_t> before = std::exchange(mSegments.finishedMs, now))
    mSegments.previousSeconds = std::exchange(mSegments.lastSeconds, (now - *before) / 1000);
  mTimedOut.lastSegment = timedOut;
  if (!timedOut) return ME_OK;
  CountTimeout(segment);
  const int32_t safe = mTunables.timeoutSafeBuffer;
  // An unknown buffer counts as empty, so the timeout is then acted on. With a limit of 0 or less
  // no buffer excuses it.
  if (const int32_t buffer = GetCurrentBufferSize().value_or(0); safe > 0 && buffer > safe) {
    ZudLogPrint(LOG_INFO, kTag, "Zeruvid UpdateDownloadTimeout in Safe Buffer:%d, %d,", buffer,
                safe);
    return ME_OK;
  }
  mTimedOut.on = true;
  // A further timeout starts the rounds afresh.
  mTimedOut.round = 0;
  ZudLogPrint(LOG_INFO, kTag, "Zeruvid UpdateDownloadTimeout duration:(%d, %d,%ld)", segment,
              mTimeouts.count, mTimeouts.sinceStartMs);
  return ME_OK;
}

// Tells whether the buffer has sunk so low that something should be done during a running
// download. It is true only if a lower gear exists and neither the start nor a fresh seek explains
// the low buffer. The caller's figure is used, not GetCurrentBufferSize, and one exactly at the
// limit already counts as low.
bool CZeruvidController::GetBufferMonitorSatus(int32_t bufferedSeconds) {
  const Lock lock(mMutex);
  const int32_t safe = mTunables.monitorSafeBuffer;
  if (mState != State::kReady || mGearCount <= 1) {
    ZudLogPrint(LOG_VERBOSE, kTag, "GetBufferMonitorSatus gear is not switch");
  } else if (safe == 0) {
    ZudLogPrint(LOG_VERBOSE, kTag, "GetBufferMonitorSatus safe buffer is zero");
  } else if (mCurrentGear <= LowestGear()) {
    ZudLogPrint(LOG_VERBOSE, kTag, "GetBufferMonitorSatus gear is lowest(%d, %d)", mCurrentGear,
                LowestGear());
  } else if (InStartPhase()) {
    ZudLogPrint(LOG_VERBOSE, kTag, "GetBufferMonitorSatus in start");
  } else if (mSeek.on && mSeek.predictions == 0) {
    ZudLogPrint(LOG_VERBOSE, kTag, "GetBufferMonitorSatus in seek");
  } else if (bufferedSeconds > safe) {
    ZudLogPrint(LOG_VERBOSE, kTag, "GetBufferMonitorSatus buffer is safe(%d, %d)", bufferedSeconds,
                safe);
  } else {
    ZudLogPrint(LOG_INFO, kTag, "Zeruvid GetBufferMonitorSatus(%d,%d,%d,%d)", bufferedSeconds, safe,
                mCurrentGear, mPosition);
    return true;
  }
  return false;
}
