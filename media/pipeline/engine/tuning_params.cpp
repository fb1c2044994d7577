/*
 * Moves tuning values from a parameter message into TuningGroups, group by group. Both entry
 * functions pass one setter after another to Store, which derives the group's type from the
 * setter, reads the group, logs it if a Log overload exists, and hands it over. A group the
 * message does not announce is skipped, so its setter is not called. Nothing is kept here between
 * calls; the result lives in the TuningGroups the caller supplies.
 */
#include "media/pipeline/engine/tuning_params.h"

#include <type_traits>

#include "media/pipeline/engine/engine_log.h"
#include "media/rezav/config/tuning_groups.h"

namespace {
// In all these overloads the format's specifiers must match the arguments in number, order and
// type, because the values go through a variadic call. Change both together when a field is added.
void Log(const ZeruvidValue1& v) {
  ZudLogPrint(LOG_INFO, kEngineTag, "SetZeruvidValue1 %f,%f,%f,%d", v.qoeFactor1, v.qoeFactor2,
              v.qoeFactor3, v.predictDeviation);
}

void Log(const ZeruvidValue2& v) {
  ZudLogPrint(LOG_INFO, kEngineTag, "SetZeruvidValue2 %f,%f,%f,%f,%d,%d,%d,%d,%d,%d,%d",
              v.minUpGearFactor, v.maxUpGearFactor, v.minDownGearFactor, v.maxDownGearFactor,
              v.maxGearKeep, v.usingFixedGear, v.fixedGearIndex, v.sdUpGearNeedBuffer,
              v.hdUpGearNeedBuffer, v.hd2UpGearNeedBuffer, v.hd3UpGearNeedBuffer);
}

void Log(const ZeruvidValue3& v) {
  ZudLogPrint(LOG_INFO, kEngineTag,
              "SetZeruvidValue3 %d, %d, %d, %f, %d, %d, %d, %d, %f, %f, %d, %d, %d, %d",
              v.minSafeBuffer, v.maxSafeBuffer, v.disableAdaptSpeed,
              v.adaptSpeedMaxSafeBufferFactor, v.adaptSpeedMinSafeBufferDiff,
              v.minSafeBufferLowValue, v.maxMinSafeBufferDiff, v.segmentSpeedCount,
              v.lightShakeVariance, v.seriousShakeVariance, v.bufferBaseAdaptMethod,
              v.bufferBaseLowGearIndex, v.bufferBaseSafeGearIndex, v.bufferBaseHighGearIndex);
}

void Log(const ZeruvidValue4& v) {
  ZudLogPrint(LOG_INFO, kEngineTag, "SetZeruvidValue4 %d, %d, %d, %d, %f, %f, %f, %f",
              v.nextSegmentSpeedCount, v.nextDownloadSpeedCount, v.startPlayGearIndex,
              v.seekGearIndex, v.sdLoadingFactorStep, v.hdLoadingFactorStep, v.hd2LoadingFactorStep,
              v.hd3LoadingFactorStep);
}

void Log(const ZeruvidValue5& v) {
  ZudLogPrint(LOG_INFO, kEngineTag, "SetZeruvidValue5 %f,%d, %d, %d, %f", v.downloadTimeoutFactor,
              v.usingTimeoutLogic, v.timeoutLogicKeepCount, v.maxDurationInStart,
              v.lastSpeedFactor);
}

void Log(const ZeruvidValue6& v) {
  ZudLogPrint(LOG_INFO, kEngineTag, "SetZeruvidValue6 %d,%d, %d, %d, %d",
              v.usingTimeoutLessThanBuffer, v.timeoutLessThanBufferDiff, v.usingDownGearPunish,
              v.seekKeepMaxCount, v.seekGearSelectWhenGearKeep);
}

void Log(const ZeruvidValue7& v) {
  ZudLogPrint(LOG_INFO, kEngineTag, "SetZeruvidValue7 %d,%d,%d,%d,%f",
              v.usingFastDownloadFromExtCache, v.fastDownloadMaxCount, v.lowestGearIndex,
              v.usingNetCacheBufferState, v.segmentMeanDuration);
}

// The one group with text: c_str() is needed, as %s cannot take a string object.
void Log(const ZeruvidValue8& v) {
  ZudLogPrint(LOG_INFO, kEngineTag, "SetZeruvidValue8 %s,%d", v.highestGearControl.c_str(),
              v.bufferMonitorSafeBuffer);
}

void Log(const ZeruvidValue9& v) {
  ZudLogPrint(LOG_INFO, kEngineTag, "SetZeruvidValue9 %d,%d,%d,%d,%d,%d,%d,%d", v.gearContinue,
              v.fastStartPlaying, v.fastStartPlayingMaxCount, v.fastChangeGear,
              v.fastChangeGearSafeBuffer, v.fastChangeGearDiffBuffer, v.fastStartInNetCache,
              v.fastGearChangeInNetCache);
}

void Log(const ZeruvidValue10& v) {
  ZudLogPrint(LOG_INFO, kEngineTag, "SetZeruvidValue10 %d,%d,%d,%d", v.enableUpsCost,
              v.upsCostForHd3, v.upsCostForHd2, v.upsCostForHd);
}

void Log(const ZeruvidValue11& v) {
  ZudLogPrint(LOG_INFO, kEngineTag, "SetZeruvidValue11 %f,%d,%f,%d,%d", v.startAndSeekTimeoutFactor,
              v.timeoutSafeBuffer, v.fastModeSpeedFactor, v.maxDownGearCount,
              v.downGearWhenBufferLess);
}

void Log(const ZeruvidValue12& v) {
  ZudLogPrint(LOG_INFO, kEngineTag, "SetZeruvidValue12 %d,%d,%d,%d,%d", v.preloadSelectStart,
              v.startNeedLowBuffer, v.startNeedMidBuffer, v.seekNeedLowBuffer, v.seekNeedMidBuffer);
}

// The label in the log differs from the type's name here and in the next two overloads, which
// matters when searching a log.
void Log(const AIBitRateConfig& v) {
  ZudLogPrint(LOG_INFO, kEngineTag, "AIBitRateControllerConfigValue %d,%d,%d,%d,%f, %d",
              v.timeoutScheme, v.lowestTimeout, v.baseTimeout, v.bufferTimeoutProtection,
              v.timeoutFactor, v.lowestGear);
}

void Log(const ABRImpairmentConfig& v) {
  ZudLogPrint(LOG_INFO, kEngineTag, "ABRImpairmentConfigValue %d,%d,%d,%d,%d", v.collectionEnable,
              v.thresholdAfterStart, v.thresholdAfterSeek, v.segmentCountThreshold,
              v.bufferThreshold);
}

void Log(const ExtBufferConfig& v) {
  ZudLogPrint(LOG_INFO, kEngineTag, "ExtBufferValue %d,%d,%d,%d,%f", v.enable, v.totalSize,
              v.memorySize, v.prefetchCount, v.loadFactor);
}

// False when the parameters do not announce the group.
template <class Setter, class Group = std::remove_cvref_t<Setter>>
bool Store(const AMessage& params, TuningGroups& groups, int32_t (TuningGroups::*set)(Setter)) {
  // Starts from a new group, not from the stored one. A message that announces a group thus
  // replaces it as a whole; earlier values are not merged in.
  Group group;
  if (!group.Read(params)) return false;
  // Groups without an overload, such as those for buffering, are stored silently. A new Log must
  // stand above this template: declared below it, the overload would not be found, and the group
  // would go unlogged without an error.
  if constexpr (requires { Log(group); }) Log(group);
  (groups.*set)(group);
  // Tells that the group was announced, not that the setter accepted it; the setter's own result
  // is not passed on.
  return true;
}

// For a group that another one announces.
template <class Group>
Group Read(const AMessage& params) {
  Group group;
  // The result is ignored on purpose of the call: the caller already knows from the announcing
  // group that this one is wanted, so it is returned even if the message holds nothing for it.
  group.Read(params);
  return group;
}
}  // namespace

void StoreBufferTuning(const AMessage& params, TuningGroups& groups) {
  Store(params, groups, &TuningGroups::SetHalBufferConfig);
  if (Store(params, groups, &TuningGroups::SetSpeedControlConfig)) {
    // These three depend on the speed control group alone. Without it they are left untouched,
    // even if the message has values for them; with it all three are set.
    groups.SetSpeedControlBufferConfig(Read<SpeedControlBufferConfig>(params));
    groups.SetSpeedControlBoundaryConfig(Read<SpeedControlBoundaryConfig>(params));
    groups.SetSpeedControlAiConfig(Read<SpeedControlAiConfig>(params));
  }
  Store(params, groups, &TuningGroups::SetLoadingControlConfig);
  Store(params, groups, &TuningGroups::SetPlayerMonitorConfig);
  Store(params, groups, &TuningGroups::SetMultiDownloadConfig);
  // Set only when the item is present, so a missing one does not overwrite the stored coefficient
  // with the initial 0. A 0 that was sent does get through.
  if (int32_t coefficient = 0; params.findInt32("ip_table_ctl_timeout_coef", &coefficient))
    groups.SetIpTableTimeoutCoef(coefficient);
}

// Each group is looked for by itself, so one that is missing does not keep the later ones from
// being stored. All the groups here have a Log overload, so each one stored also leaves a line in
// the log.
void StoreBitrateTuning(const AMessage& params, TuningGroups& groups) {
  Store(params, groups, &TuningGroups::SetZeruvidValue1);
  Store(params, groups, &TuningGroups::SetZeruvidValue2);
  Store(params, groups, &TuningGroups::SetZeruvidValue3);
  Store(params, groups, &TuningGroups::SetZeruvidValue4);
  Store(params, groups, &TuningGroups::SetZeruvidValue5);
  Store(params, groups, &TuningGroups::SetZeruvidValue6);
  Store(params, groups, &TuningGroups::SetZeruvidValue7);
  Store(params, groups, &TuningGroups::SetZeruvidValue8);
  Store(params, groups, &TuningGroups::SetZeruvidValue9);
  Store(params, groups, &TuningGroups::SetZeruvidValue10);
  Store(params, groups, &TuningGroups::SetZeruvidValue11);
  Store(params, groups, &TuningGroups::SetZeruvidValue12);
  Store(params, groups, &TuningGroups::SetAIBitRateConfig);
  Store(params, groups, &TuningGroups::SetABRImpairmentConfig);
  Store(params, groups, &TuningGroups::SetExtBufferConfig);
}
