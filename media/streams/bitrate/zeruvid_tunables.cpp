/*
 * Fills the controller's tunables from the optional configuration groups. Read visits the groups
 * in turn; a missing group leaves its tunables alone, and most single values go through TakeGiven.
 * Values that must fit together, such as the factor pairs and the safe buffer range, pass through
 * setters that check, raise or derive them before storing. The highest allowed type depends on the
 * local time at which Read runs, and the last played type comes from a shared record outside the
 * groups.
 */
#include "media/streams/bitrate/zeruvid_tunables.h"

#include <cstdio>
#include <ctime>
#include <sstream>

#include "common/osal/saturated.h"
#include "common/osal/zud_log.h"
#include "media/rezav/config/tuning_groups.h"
#include "media/streams/bitrate/zeruvid_controller.h"

namespace {
constexpr const char* kTag = CZeruvidController::kTag;

// Takes both values by copy, so a setter can judge the merged result before any member changes.
template <class T>
T GivenOr(T given, T otherwise) {
  TakeGiven(otherwise, given);
  return otherwise;
}

// A pair is accepted or refused as a whole. The lower bound also keeps out zero and negative
// factors, and NaN fails both comparisons.
bool IsValid(ZeruvidTunables::Factors factors) { return factors.min >= 0.001f && factors.max <= 5; }

// Runs from 0 to 1439 in local time; 13:05 gives 785. localtime_r fills our own struct instead of
// a shared static one.
int32_t MinuteOfDay() {
  const std::time_t now = std::time(nullptr);
  std::tm local{};
  localtime_r(&now, &local);
  return local.tm_hour * 60 + local.tm_min;
}
}  // namespace

// The order matters: later groups derive values from the safe range and the lowest type.
void ZeruvidTunables::Read(const TuningGroups& groups) {
  if (const auto group = groups.GetZeruvidValue1()) {
    TakeGiven(qoeFactors[0], group->qoeFactor1);
    TakeGiven(qoeFactors[1], group->qoeFactor2);
    TakeGiven(qoeFactors[2], group->qoeFactor3);
    TakeGiven(predictDeviation, group->predictDeviation);
  }
  if (const auto group = groups.GetZeruvidValue2()) ReadShifting(*group);
  // Must precede groups 9 and 11: one may override the fast start count derived here, the other
  // falls back to maxSafeBuffer.
  if (const auto group = groups.GetZeruvidValue3()) ReadSafeBuffer(*group);
  // Sets lowestType, against which ReadFastModes checks the last played type.
  ReadPrediction(groups);
  if (const auto group = groups.GetZeruvidValue8()) {
    // The time is sampled once per Read, so entering or leaving a time window has no effect until
    // the next Read.
    SetHighestGearBoundary(group->highestGearControl, MinuteOfDay());
    TakeGiven(monitorSafeBuffer, group->bufferMonitorSafeBuffer);
    ZudLogPrint(LOG_INFO, kTag, "GetPredictedGear,SetBufferMonitorBoundary(%d)", monitorSafeBuffer);
  }
  if (const auto group = groups.GetZeruvidValue9()) ReadFastModes(*group);
  ReadTimeouts(groups);
  ReadStart(groups);
}

// A missing end of a factor pair is filled from the current one. If only a minimum of 0.9 is given
// and the maximum is 1.5, the setter judges 0.9 and 1.5 together.
void ZeruvidTunables::ReadShifting(const ZeruvidValue2& group) {
  SetUpGearFactorBoundary(
      {GivenOr(group.minUpGearFactor, up.min), GivenOr(group.maxUpGearFactor, up.max)});
  SetDownGearFactorBoundary(
      {GivenOr(group.minDownGearFactor, down.min), GivenOr(group.maxDownGearFactor, down.max)});
  TakeGiven(maxGearKeep, group.maxGearKeep);
  TakeGiven(usingFixedGear, group.usingFixedGear);
  TakeGiven(fixedType, group.fixedGearIndex);
  // Slots 0 to 3 stand for sd, hd, hd2 and hd3, the same order as in loadingFactorStep.
  TakeGiven(upGearNeedBuffer[0], group.sdUpGearNeedBuffer);
  TakeGiven(upGearNeedBuffer[1], group.hdUpGearNeedBuffer);
  TakeGiven(upGearNeedBuffer[2], group.hd2UpGearNeedBuffer);
  TakeGiven(upGearNeedBuffer[3], group.hd3UpGearNeedBuffer);
}

// A refused pair leaves the old boundary in force.
void ZeruvidTunables::SetUpGearFactorBoundary(Factors factors) {
  if (!IsValid(factors)) {
    return ZudLogPrint(LOG_WARNING, kTag, "Up gear factor boundary value is invalid. %f,%f",
                       factors.min, factors.max);
  }
  up = factors;
  ZudLogPrint(LOG_INFO, kTag, "GetPredictedGear,SetUpGearFactorBoundary(%f,%f)", up.min, up.max);
}

// Keeps the old pair on refusal, just as for the up factors.
void ZeruvidTunables::SetDownGearFactorBoundary(Factors factors) {
  if (!IsValid(factors)) {
    return ZudLogPrint(LOG_WARNING, kTag, "Up gear factor boundary value is invald. %f,%f",
                       factors.min, factors.max);
  }
  down = factors;
  ZudLogPrint(LOG_INFO, kTag, "GetPredictedGear,SetDownGearFactorBoundary(%f,%f)", down.min,
              down.max);
}

void ZeruvidTunables::ReadSafeBuffer(const ZeruvidValue3& group) {
  TakeGiven(disableAdaptSpeed, group.disableAdaptSpeed);
  TakeGiven(maxSafeBufferFactor, group.adaptSpeedMaxSafeBufferFactor);
  TakeGiven(minSafeBufferDiff, group.adaptSpeedMinSafeBufferDiff);
  // The floor and the minimum spread must be stored before SetBufferSafeBoundary, which applies
  // both.
  TakeGiven(minSafeBufferLowValue, group.minSafeBufferLowValue);
  TakeGiven(maxMinSafeBufferDiff, group.maxMinSafeBufferDiff);
  SetBufferSafeBoundary(GivenOr(group.minSafeBuffer, minSafeBuffer),
                        GivenOr(group.maxSafeBuffer, maxSafeBuffer));
  SetSpeedStatisticsSegmentCount(GivenOr(group.segmentSpeedCount, speedSamples));
  TakeGiven(lightShake, group.lightShakeVariance);
  TakeGiven(seriousShake, group.seriousShakeVariance);
  TakeGiven(bufferOnlyMethod, group.bufferBaseAdaptMethod);
  // Copied without TakeGiven, in the order low, safe, high that GetPredictGearByBufferOnly
  // indexes. A -1 therefore gets through, and there it means keeping the current gear.
  bufferOnlyTypes = {group.bufferBaseLowGearIndex, group.bufferBaseSafeGearIndex,
                     group.bufferBaseHighGearIndex};
}

// Raises the minimum to its floor, then the maximum to at least the minimum plus the spread. With
// 5 and 20 given, floor 10 and spread 30, the range becomes 10 to 40.
void ZeruvidTunables::SetBufferSafeBoundary(int32_t min, int32_t max) {
  minSafeBuffer = std::max<uint32_t>(min, minSafeBufferLowValue);
  // The sum is formed in 64 bits, so it cannot overflow before Saturated narrows it.
  maxSafeBuffer = std::max<uint32_t>(max, Saturated(int64_t{minSafeBuffer} + maxMinSafeBufferDiff));
  // Integer division: a minimum of 30 gives 6 rounds, and 39 gives 6 as well. Every call resets
  // the count, so an explicit count has to be applied afterwards.
  fastStartMaxCount = minSafeBuffer / 10 + 3;
  ZudLogPrint(
      LOG_INFO, kTag,
      "GetPredictedGear,SetBufferSafeBoundary(%d,%d) low_diff(%d, %d), adapt speed(%d, %f, %d)",
      minSafeBuffer, maxSafeBuffer, minSafeBufferLowValue, maxMinSafeBufferDiff, disableAdaptSpeed,
      maxSafeBufferFactor, minSafeBufferDiff);
}

// A count equal to the capacity is still accepted; a larger one is refused and the old count
// stays.
void ZeruvidTunables::SetSpeedStatisticsSegmentCount(int32_t count) {
  if (count > SpeedSamples::kCapacity) {
    return ZudLogPrint(LOG_WARNING, kTag,
                       "GetPredictedGear Speed statistics segment count too large ! %d", count);
  }
  speedSamples = count;
}

void ZeruvidTunables::ReadPrediction(const TuningGroups& groups) {
  if (const auto group = groups.GetZeruvidValue4()) {
    TakeGiven(nextSegmentCount, group->nextSegmentSpeedCount);
    TakeGiven(nextDownloadCount, group->nextDownloadSpeedCount);
    TakeGiven(startType, group->startPlayGearIndex);
    // Assigned directly, so whenever the group is present its value replaces the old one, whatever
    // it is.
    seekType = group->seekGearIndex;
    TakeGiven(loadingFactorStep[0], group->sdLoadingFactorStep);
    TakeGiven(loadingFactorStep[1], group->hdLoadingFactorStep);
    TakeGiven(loadingFactorStep[2], group->hd2LoadingFactorStep);
    TakeGiven(loadingFactorStep[3], group->hd3LoadingFactorStep);
  }
  if (const auto group = groups.GetZeruvidValue7()) {
    TakeGiven(usingFastDownload, group->usingFastDownloadFromExtCache);
    TakeGiven(fastDownloadCount, group->fastDownloadMaxCount);
    TakeGiven(lowestType, group->lowestGearIndex);
    TakeGiven(usingNetCacheBuffer, group->usingNetCacheBufferState);
    TakeGiven(segmentMeanDuration, group->segmentMeanDuration);
  }
  if (const auto group = groups.GetABRImpairmentConfig()) {
    TakeGiven(recentBuffers, group->segmentCountThreshold);
    TakeGiven(recentSpeeds, group->segmentCountForAvgSpeed);
  }
}

void ZeruvidTunables::ReadTimeouts(const TuningGroups& groups) {
  if (const auto group = groups.GetZeruvidValue5()) {
    TakeGiven(timeoutFactor, group->downloadTimeoutFactor);
    TakeGiven(usingTimeoutLogic, group->usingTimeoutLogic);
    TakeGiven(timeoutKeepCount, group->timeoutLogicKeepCount);
    TakeGiven(maxDurationInStartMs, group->maxDurationInStart);
    TakeGiven(lastSpeedFactor, group->lastSpeedFactor);
  }
  if (const auto group = groups.GetZeruvidValue6()) {
    TakeGiven(timeoutBelowBuffer, group->usingTimeoutLessThanBuffer);
    TakeGiven(timeoutBufferDiff, group->timeoutLessThanBufferDiff);
    TakeGiven(usingDownGearPunish, group->usingDownGearPunish);
    TakeGiven(seekKeepMaxCount, group->seekKeepMaxCount);
    TakeGiven(seekGearSelectWhenGearKeep, group->seekGearSelectWhenGearKeep);
  }
  if (const auto group = groups.GetZeruvidValue11()) {
    TakeGiven(startAndSeekTimeoutFactor, group->startAndSeekTimeoutFactor);
    // The fallback is the safe maximum, not the previous timeout value, so this must run after
    // ReadSafeBuffer. Fast change holds its gear above this level.
    timeoutSafeBuffer = GivenOr(group->timeoutSafeBuffer, maxSafeBuffer);
    TakeGiven(fastModeSpeedFactor, group->fastModeSpeedFactor);
    TakeGiven(maxDownGearCount, group->maxDownGearCount);
    TakeGiven(downGearWhenBufferLess, group->downGearWhenBufferLess);
    ZudLogPrint(LOG_INFO, kTag, "GetPredictedGear,SetTimeOutSafeBufferBoundary(%d,%d)",
                timeoutSafeBuffer, maxSafeBuffer);
  }
}

void ZeruvidTunables::ReadFastModes(const ZeruvidValue9& group) {
  // Needs lowestType from ReadPrediction to reject a last played type that is too low.
  SetVVGearContinueBoundary(GivenOr(group.gearContinue, gearContinue));
  // Prediction sets this tunable to 0 after a timeout or a very low buffer; a value given here can
  // turn fast start on again.
  TakeGiven(fastStart, group.fastStartPlaying);
  // When given, replaces the count that SetBufferSafeBoundary derived from the safe minimum.
  TakeGiven(fastStartMaxCount, group.fastStartPlayingMaxCount);
  TakeGiven(fastChange, group.fastChangeGear);
  TakeGiven(fastChangeSafeBuffer, group.fastChangeGearSafeBuffer);
  TakeGiven(fastChangeDiffBuffer, group.fastChangeGearDiffBuffer);
  TakeGiven(fastStartInNetCache, group.fastStartInNetCache);
  TakeGiven(fastChangeInNetCache, group.fastGearChangeInNetCache);
  ZudLogPrint(LOG_INFO, kTag, "GetPredictedGear,SetFastStartPlayingBoundary(%d, %d)", fastStart,
              fastStartMaxCount);
  ZudLogPrint(LOG_INFO, kTag, "GetPredictedGear,SetFastGearChangeBoundary(%d, %d, %d)", fastChange,
              fastChangeSafeBuffer, fastChangeDiffBuffer);
  ZudLogPrint(LOG_INFO, kTag, "GetPredictedGear,SetFastInNetCachBoundary(%d, %d)",
              fastStartInNetCache, fastChangeInNetCache);
}

void ZeruvidTunables::ReadStart(const TuningGroups& groups) {
  if (const auto group = groups.GetZeruvidValue10()) {
    TakeGiven(enableUpsCost, group->enableUpsCost);
    TakeGiven(upsCostForHd3, group->upsCostForHd3);
    TakeGiven(upsCostForHd2, group->upsCostForHd2);
    TakeGiven(upsCostForHd, group->upsCostForHd);
    ZudLogPrint(LOG_INFO, kTag, "GetPredictedGear,SetUpsConstBoundary(%d, %d, %d, %d)",
                enableUpsCost, upsCostForHd3, upsCostForHd2, upsCostForHd);
  }
  if (const auto group = groups.GetZeruvidValue12()) {
    TakeGiven(preloadSelectStart, group->preloadSelectStart);
    // GuardBuffer tests low before mid, so the single step down can only happen when mid is
    // greater than low.
    TakeGiven(startNeeds.low, group->startNeedLowBuffer);
    TakeGiven(startNeeds.mid, group->startNeedMidBuffer);
    TakeGiven(seekNeeds.low, group->seekNeedLowBuffer);
    TakeGiven(seekNeeds.mid, group->seekNeedMidBuffer);
    ZudLogPrint(LOG_INFO, kTag, "GetPredictedGear,SetStartAndSeekNeedBuffer(%d,%d,%d,%d)",
                startNeeds.low, startNeeds.mid, seekNeeds.low, seekNeeds.mid);
  }
}

// Items are separated by semicolons and hold a type, a start time and an end time. For
// "2,18:00,23:30;1,0:00,6:00", 19:05 is minute 1145, which lies between 1080 and 1410 and gives 2;
// 3:00 gives 1, and noon matches nothing.
void ZeruvidTunables::SetHighestGearBoundary(std::string_view text, int32_t minuteOfDay) {
  // A string_view need not end in a null character, which the %s in the log below relies on.
  const std::string whole(text);
  std::istringstream items(whole);
  // Cleared first, so that text without a matching item means no cap.
  highestType = -1;
  // The first item that yields a type of 0 or more ends the search; a matching item with a
  // negative type lets it go on.
  for (std::string item; highestType < 0 && std::getline(items, item, ';');) {
    // Fields that fail to parse keep these defaults. An item with only a type has the empty window
    // 0:00 to 0:00 and never matches. The width of 4 keeps the minute arithmetic small.
    int type = -1, fromHour = 0, fromMinute = 0, toHour = 0, toMinute = 0;
    std::sscanf(item.c_str(), "%4d,%4d:%4d,%4d:%4d", &type, &fromHour, &fromMinute, &toHour,
                &toMinute);
    // The end minute is excluded. A window cannot cross midnight, so 22:00 to 6:00 has to be
    // written as two items, 22:00 to 24:00 and 0:00 to 6:00.
    if (minuteOfDay >= fromHour * 60 + fromMinute && minuteOfDay < toHour * 60 + toMinute)
      highestType = std::max(type, -1);
    ZudLogPrint(LOG_INFO, kTag,
                "GetPredictedGear,SetHighestGearBoundary for test:str(%s), para(%d, %d:%d, %d:%d), "
                "cur(%d:%d), flag(%d, %d)",
                item.c_str(), type, fromHour, fromMinute, toHour, toMinute, minuteOfDay / 60,
                minuteOfDay % 60, highestType >= 0, highestType);
  }
  ZudLogPrint(LOG_INFO, kTag, "GetPredictedGear,SetHighestGearBoundary:strs(%s), flag(%d, %d)",
              whole.c_str(), highestType >= 0, highestType);
}

void ZeruvidTunables::SetVVGearContinueBoundary(int32_t value) {
  // Stored before the checks, so gearContinue reflects the setting even when no last played type
  // is taken over.
  gearContinue = value;
  ZudLogPrint(LOG_INFO, kTag, "GetPredictedGear,SetVVGearContinueBoundary(%d)", value);
  const int32_t streamType = CLastPlayGear::GetInstance()->GetGear();
  const int32_t type = TypeIndexOfStreamType(streamType);
  // Only a value of 1 together with a known type goes further; otherwise lastPlayedType keeps what
  // it had.
  if (value != 1 || type == QUALITY_UNKNOWN) return;
  // A type below the allowed minimum is dropped rather than raised to it.
  if (type < lowestType) {
    return ZudLogPrint(LOG_INFO, kTag, "GetZeruvidConfig LastPlayGear error lowest gear(%d, %d)",
                       type, lowestType);
  }
  lastPlayedType = type;
  ZudLogPrint(LOG_INFO, kTag,
              "GetPredictedGear,SetVVGearContinueBoundary:%d, stream type:%d, stream type "
              "reverse:%d, gear index:%d, start gear:%d",
              value, streamType, type, startType, lastPlayedType);
}
