#pragma once

// The player's tuning of the bitrate controllers; Zeruvid is the heuristic one.
//
// Read takes a group from the player's parameters. It returns false, and reads nothing, without the
// item that announces the group. Members whose items are missing stay as they are.

#include <cstdint>

#include "common/foundation/a_message.h"

// Weights of the quality of experience.
struct ZeruvidValue1 {
  bool Read(const AMessage& params);

  int32_t predictDeviation = -1;
  float qoeFactor1 = -1.0f;
  float qoeFactor2 = -1.0f;
  float qoeFactor3 = -1.0f;
};

// When to shift up and down.
struct ZeruvidValue2 {
  bool Read(const AMessage& params);

  int32_t maxGearKeep = -1;
  int32_t usingFixedGear = -1;
  int32_t fixedGearIndex = -1;
  int32_t sdUpGearNeedBuffer = -1;
  int32_t hdUpGearNeedBuffer = -1;
  float minUpGearFactor = -1.0f;
  float maxUpGearFactor = -1.0f;
  float minDownGearFactor = -1.0f;
  float maxDownGearFactor = -1.0f;
  int32_t hd2UpGearNeedBuffer = -1;
  int32_t hd3UpGearNeedBuffer = -1;
};

// The safe buffer, and how it follows the speed.
struct ZeruvidValue3 {
  bool Read(const AMessage& params);

  int32_t minSafeBuffer = -1;
  int32_t maxSafeBuffer = -1;
  int32_t disableAdaptSpeed = -1;
  int32_t adaptSpeedMinSafeBufferDiff = -1;
  int32_t minSafeBufferLowValue = -1;
  int32_t maxMinSafeBufferDiff = -1;
  int32_t segmentSpeedCount = -1;
  int32_t bufferBaseAdaptMethod = -1;
  int32_t bufferBaseLowGearIndex = -1;
  int32_t bufferBaseSafeGearIndex = -1;
  int32_t bufferBaseHighGearIndex = -1;
  float adaptSpeedMaxSafeBufferFactor = -1.0f;
  float lightShakeVariance = -1.0f;
  float seriousShakeVariance = -1.0f;
};

// Speed samples, first gears and the cost of stalls.
struct ZeruvidValue4 {
  bool Read(const AMessage& params);

  int32_t nextSegmentSpeedCount = -1;
  int32_t nextDownloadSpeedCount = -1;
  int32_t startPlayGearIndex = -1;
  int32_t seekGearIndex = -1;
  float sdLoadingFactorStep = -1.0f;
  float hdLoadingFactorStep = -1.0f;
  float hd2LoadingFactorStep = -1.0f;
  float hd3LoadingFactorStep = -1.0f;
};

// Time-outs of a segment.
struct ZeruvidValue5 {
  bool Read(const AMessage& params);

  int32_t usingTimeoutLogic = -1;
  int32_t timeoutLogicKeepCount = -1;
  int32_t maxDurationInStart = -1;
  float downloadTimeoutFactor = -1.0f;
  float lastSpeedFactor = -1.0f;
};

// Time-outs against the buffer, and the gear after a seek.
struct ZeruvidValue6 {
  bool Read(const AMessage& params);

  int32_t usingTimeoutLessThanBuffer = -1;
  int32_t timeoutLessThanBufferDiff = -1;
  int32_t usingDownGearPunish = -1;
  int32_t seekKeepMaxCount = -1;
  int32_t seekGearSelectWhenGearKeep = -1;
};

// What the caches hold.
struct ZeruvidValue7 {
  bool Read(const AMessage& params);

  int32_t usingFastDownloadFromExtCache = -1;
  int32_t fastDownloadMaxCount = -1;
  int32_t lowestGearIndex = -1;
  int32_t usingNetCacheBufferState = -1;
  float segmentMeanDuration = -1.0f;
};

// The highest gear.
struct ZeruvidValue8 {
  static constexpr size_t kMaxControlLength = 255;

  bool Read(const AMessage& params);

  AString highestGearControl{};
  int32_t bufferMonitorSafeBuffer = -1;
};

// Fast start and fast gear change.
struct ZeruvidValue9 {
  bool Read(const AMessage& params);

  int32_t gearContinue = -1;
  int32_t fastStartPlaying = -1;
  int32_t fastStartPlayingMaxCount = -1;
  int32_t fastChangeGear = -1;
  int32_t fastChangeGearSafeBuffer = -1;
  int32_t fastChangeGearDiffBuffer = -1;
  int32_t fastStartInNetCache = -1;
  int32_t fastGearChangeInNetCache = -1;
};

// The first gear by the time that the play information took.
struct ZeruvidValue10 {
  bool Read(const AMessage& params);

  int32_t enableUpsCost = -1;
  int32_t upsCostForHd3 = -1;
  int32_t upsCostForHd2 = -1;
  int32_t upsCostForHd = -1;
};

// Time-outs at start and seek, and limits of shifting down.
struct ZeruvidValue11 {
  bool Read(const AMessage& params);

  int32_t timeoutSafeBuffer = -1;
  int32_t maxDownGearCount = -1;
  int32_t downGearWhenBufferLess = -1;
  float startAndSeekTimeoutFactor = -1.0f;
  float fastModeSpeedFactor = -1.0f;
};

// The buffer needed at start and seek.
struct ZeruvidValue12 {
  bool Read(const AMessage& params);

  int32_t preloadSelectStart = -1;
  int32_t startNeedLowBuffer = -1;
  int32_t startNeedMidBuffer = -1;
  int32_t seekNeedLowBuffer = -1;
  int32_t seekNeedMidBuffer = -1;
};

// For the controller that follows a model.
struct AIBitRateConfig {
  bool Read(const AMessage& params);

  int32_t timeoutScheme = -1;
  int32_t lowestTimeout = -1;
  int32_t baseTimeout = -1;
  int32_t bufferTimeoutProtection = -1;
  int32_t lowestGear = -1;
  int32_t assignedTimeout = -1;
  int32_t hasNoTimeoutCase = -1;
  int32_t timeoutEffectScheme = -1;
  int32_t usingNetCacheState = -1;
  float timeoutFactor = -1.0f;
  float meanSegmentDuration = -1.0f;
};

// What is collected about stalls.
struct ABRImpairmentConfig {
  bool Read(const AMessage& params);

  int32_t collectionEnable = -1;
  int32_t thresholdAfterStart = -1;
  int32_t thresholdAfterSeek = -1;
  int32_t segmentCountThreshold = -1;
  int32_t bufferThreshold = -1;
  int32_t segmentCountForAvgSpeed = -1;
  int32_t usingTraceRoute = -1;
};
