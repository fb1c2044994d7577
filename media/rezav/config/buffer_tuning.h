#pragma once

// The player's tuning of buffering, downloading and monitoring.
//
// Read takes a group from the player's parameters. It returns false, and reads nothing, without the
// item that announces the group. Members whose items are missing stay as they are.

#include <cstdint>

#include "common/foundation/a_message.h"

// How much the sourcers buffer.
struct HalBufferConfig {
  bool Read(const AMessage& params);

  int32_t startBufferSec = -1;
  int32_t loadingBufferSec = -1;
  int32_t almostStartBufferSec = -1;
  int32_t maxBufferBytes = -1;
  int32_t maxBufferSec = -1;
  double speedToBitrateRatio = 0.0;
  int32_t bufferUseRatio = -1;
  int32_t minHighBufferSec = -1;
  int32_t speedRatioToAdjustHighBuffer = -1;
  int32_t liveMaxDelay = -1;
  int32_t seekLoadingBufferSec = -1;
  int32_t maxStealTime = -1;
  int32_t loadingOptimizeMode = -1;
  int32_t seekLoadingBufferMs = -1;
  int32_t changeIpBufferDuration = -1;
  int32_t changeIpThreshold = -1;
};

// How the download is held back while the buffer is full.
struct SpeedControlConfig {
  bool Read(const AMessage& params);

  int32_t adaptiveMode = -1;
  int32_t targetBufferSize = -1;
  int32_t bufferHungryGap = -1;
  int32_t windowSize = -1;
  int32_t frequency = -1;
  float bufferHungryGapFactor = -1.0f;
  float pauseDownloadFactor = -1.0f;
  float bitrateFactor = -1.0f;
  float bitrateChangeFactor = -1.0f;
  float bufferFactor = -1.0f;
};

// This group and the next two come with SpeedControlConfig.
struct SpeedControlBufferConfig {
  void Read(const AMessage& params);

  int32_t minBuffer = -1;
  int32_t maxBuffer = -1;
  int32_t bufferIncreaseRate = -1;
  int32_t launchTime = -1;
};

struct SpeedControlBoundaryConfig {
  void Read(const AMessage& params);

  int32_t lowBoundaryMin = -1;
  int32_t lowBoundaryRate = -1;
  int32_t highBoundaryRate = -1;
  int32_t ratioOfBitrate = -1;
};

struct SpeedControlAiConfig {
  void Read(const AMessage& params);

  int32_t unlimit = -1;
  int32_t switchOut = -1;
  float buffer = -1.0f;
  float ratio = -1.0f;
};

// What the quality monitor watches.
struct PlayerMonitorConfig {
  bool Read(const AMessage& params);

  int32_t enable = -1;
  int32_t videoFrameRate = -1;
  int32_t audioFrameRate = -1;
  int32_t avUnsyncCount = -1;
  int32_t avUnsyncInterval = -1;
  int32_t maxReportCount = -1;
  int32_t startTime = -1;
  int32_t checkInterval = -1;
  int32_t maxExceptionCount = -1;
  int32_t videoStopFrame = -1;
  int32_t audioStopFrame = -1;
  int32_t screenDetectMode = -1;
  int32_t screenDetectInterval = -1;
  int32_t screenDetectDuration = -1;
};

// Stage 4 of the loading control, and part of that group.
struct DownloadSpeedControlConfig {
  void Read(const AMessage& params);

  int32_t enable = -1;
  int32_t count = -1;
  int32_t duration = -1;
};

// How long the player loads after a stall. The texts are lists of numbers.
struct LoadingControlConfig {
  bool Read(const AMessage& params);

  int32_t s1TimeoutInit = -1;
  int32_t s1TimeoutIncrease = -1;
  int32_t s1PlayBufferInit = -1;
  int32_t s1PlayBufferDecrease = -1;
  int32_t s1PlayBufferMin = -1;
  int32_t s2Enable = -1;
  int32_t s2PlayerBufferMax = -1;
  int32_t s2PlayerBufferMin = -1;
  int32_t s2PlayerBufferIncrease = -1;
  AString s2PlayerBufferDecrease{};
  AString s2DecreaseTimeInterval{};
  int32_t s2EnableFirst = -1;
  int32_t s2FirstPlayerBufferMin = -1;
  AString s2FirstPlayerBufferDecrease{};
  AString s2FirstDecreaseTimeInterval{};
  int32_t s3EnableFuse = -1;
  int32_t s3FuseWaitTimeout = -1;
  int32_t s3FuseBufferTime = -1;
  DownloadSpeedControlConfig s4{};
};

// When several segments are loaded at once.
struct MultiDownloadConfig {
  bool Read(const AMessage& params);

  bool valid = false;  // whether the player has set the group
  int32_t forceMultiTask = -1;
  int32_t forceMultiConnection = -1;
  int32_t bufferWaterLow = -1;
  int32_t bufferWaterNormal = -1;
  int32_t bufferWaterHigh = -1;
  double bitrateRatio = 0.0;
  int32_t detectSeconds = -1;
  int32_t taskNumber = -1;
  int32_t multiConnCount = -1;
  int32_t multiConnThresholdKB = -1;
  int32_t stableSeconds = -1;
};

// The buffer that extends onto the disk.
struct ExtBufferConfig {
  bool Read(const AMessage& params);

  int32_t enable = -1;
  int32_t totalSize = -1;
  int32_t memorySize = -1;
  int32_t prefetchCount = -1;
  float loadFactor = -1.0f;
};
