#pragma once

#include <array>
#include <cstdint>
#include <string_view>

class TuningGroups;
struct ZeruvidValue2;
struct ZeruvidValue3;
struct ZeruvidValue9;

// What steers the heuristic controller. Buffers are in seconds; a type is a resolution type index.
struct ZeruvidTunables {
  // For the least and for the most buffer that is called safe.
  struct Factors {
    float min;
    float max;
  };
  struct NeededBuffer {
    int32_t low = 3;  // below it, the lowest gear
    int32_t mid = 5;  // below it, one gear down
  };

  // A group that was not given, and a key that a group lacks, keep their defaults.
  void Read(const TuningGroups& groups);
  // Items "type,hh:mm,hh:mm" with ";" between them; the first that holds now caps the type.
  void SetHighestGearBoundary(std::string_view text, int32_t minuteOfDay);

  std::array<float, 3> qoeFactors{1.0f, 4.3f, 1.0f};
  int32_t predictDeviation = 200000;

  Factors up{0.3f, 0.8f};
  Factors down{0.8f, 2.0f};
  int32_t maxGearKeep = 5;
  int32_t usingFixedGear = 0;
  int32_t fixedType = 0;
  // These two are for SD, HD, HD2 and HD3.
  std::array<int32_t, 4> upGearNeedBuffer{0, 0, 0, 100};
  std::array<float, 4> loadingFactorStep{};

  int32_t minSafeBuffer = 60;
  int32_t maxSafeBuffer = 120;
  int32_t disableAdaptSpeed = 0;
  float maxSafeBufferFactor = 0.6667f;
  int32_t minSafeBufferDiff = 10;
  int32_t minSafeBufferLowValue = 10;
  int32_t maxMinSafeBufferDiff = 10;

  int32_t speedSamples = 3;
  float lightShake = 0.04f;
  float seriousShake = 0.54f;
  float lastSpeedFactor = 2.0f;
  int32_t nextSegmentCount = 0;
  int32_t nextDownloadCount = 1;

  int32_t bufferOnlyMethod = 1;
  // Below, within and above the safe range; -1 keeps the gear.
  std::array<int32_t, 3> bufferOnlyTypes{1, 1, 1};

  int32_t startType = 1;
  int32_t lowestType = 1;
  int32_t highestType = -1;     // -1: no cap at this time of day
  int32_t lastPlayedType = -1;  // when playback is to go on with it
  int32_t gearContinue = 1;
  int32_t maxDurationInStartMs = 3000;
  int32_t preloadSelectStart = 1;
  int32_t enableUpsCost = 1;
  int32_t upsCostForHd3 = 300;
  int32_t upsCostForHd2 = 800;
  int32_t upsCostForHd = 1000;
  NeededBuffer startNeeds;

  int32_t seekType = -1;  // or kSeekKeepsType, kSeekGoesBySpeed
  int32_t seekKeepMaxCount = 5;
  int32_t seekGearSelectWhenGearKeep = 0;
  NeededBuffer seekNeeds;

  float timeoutFactor = 5.0f;
  int32_t usingTimeoutLogic = 1;
  int32_t timeoutKeepCount = 5;
  int32_t timeoutBelowBuffer = 1;
  int32_t timeoutBufferDiff = 10;
  float startAndSeekTimeoutFactor = 2.0f;
  int32_t timeoutSafeBuffer = 120;
  int32_t monitorSafeBuffer = 0;
  int32_t usingDownGearPunish = 1;

  int32_t usingFastDownload = 1;
  int32_t fastDownloadCount = 3;
  int32_t usingNetCacheBuffer = 1;
  float segmentMeanDuration = 10.0f;

  int32_t fastStart = 0;
  int32_t fastStartMaxCount = 9;
  int32_t fastStartInNetCache = 1;
  int32_t fastChange = 0;
  int32_t fastChangeSafeBuffer = 20;
  int32_t fastChangeDiffBuffer = 5;
  int32_t fastChangeInNetCache = 1;
  float fastModeSpeedFactor = 2.0f;
  int32_t maxDownGearCount = 5;
  int32_t downGearWhenBufferLess = 1;

  int32_t recentBuffers = 10;
  int32_t recentSpeeds = 10;

 private:
  void ReadShifting(const ZeruvidValue2& group);
  void ReadSafeBuffer(const ZeruvidValue3& group);
  void ReadPrediction(const TuningGroups& groups);
  void ReadTimeouts(const TuningGroups& groups);
  void ReadFastModes(const ZeruvidValue9& group);
  void ReadStart(const TuningGroups& groups);
  void SetUpGearFactorBoundary(Factors factors);
  void SetDownGearFactorBoundary(Factors factors);
  void SetBufferSafeBoundary(int32_t min, int32_t max);
  void SetSpeedStatisticsSegmentCount(int32_t count);
  void SetVVGearContinueBoundary(int32_t value);
};
