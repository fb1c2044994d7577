#pragma once

#include <cstdint>

struct PlayerMonitorConfig;

// What the quality monitor puts up with.
struct MonitorSettings {
  // Takes the values that the player has named.
  void Apply(const PlayerMonitorConfig& given);
  void Log() const;

  bool mbEnableCheck = false;
  // Per second:
  int32_t mVideoFrameTolerance = 10;  // this many pictures are too few
  int32_t mAudioFrameTolerance = 8;   // this many missing frames of sound are too many
  int32_t mAVUnsyncTolerance = 5;     // and this many pictures out of step
  // Per period:
  int64_t mCyclicityEventCheckInterval = 5000;  // its length in milliseconds
  int32_t mCheckTimeS = 5;                      // and in whole seconds
  int32_t mExceptionTolerance = 3;              // this many bad seconds make a report
  int32_t mVideoStopTolerance = 5;              // this many frames count as a standstill
  int32_t mAudioStopTolerance = 8;

  int32_t mMaxReportTolerance = 10;
  int32_t mMinStartToleranceMs = 5000;  // no report for this long after a start or resume

  // Image detection, for films that last longer than the given milliseconds.
  int32_t mDetectMode = 0;
  int32_t mDetectInterval = 100;
  int64_t mDetectDurationTolerance = 0;
};

constexpr const char* kMonitorTag = "manager_daduzarur";
