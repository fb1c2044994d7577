/*
 * Lays the player's values over the defaults, field by field, and converts units where the two
 * sides differ. Apply can run repeatedly: a value that is not given leaves the present setting,
 * not the default.
 */
#include "media/component/monitor/monitor_settings.h"

#include "common/osal/zud_log.h"
#include "media/rezav/config/buffer_tuning.h"

namespace {
// Marks a value as absent, so 0 stays usable as a real setting.
constexpr int32_t kNotGiven = -1;
constexpr int32_t kMsPerSecond = 1000;
}  // namespace

void MonitorSettings::Apply(const PlayerMonitorConfig& given) {
  const auto take = [](int32_t value, int32_t& setting) {
    if (value != kNotGiven) setting = value;
  };
  take(given.videoFrameRate, mVideoFrameTolerance);
  take(given.audioFrameRate, mAudioFrameTolerance);
  take(given.avUnsyncCount, mAVUnsyncTolerance);
  take(given.maxReportCount, mMaxReportTolerance);
  take(given.startTime, mMinStartToleranceMs);
  take(given.maxExceptionCount, mExceptionTolerance);
  take(given.videoStopFrame, mVideoStopTolerance);
  take(given.audioStopFrame, mAudioStopTolerance);
  take(given.screenDetectMode, mDetectMode);
  take(given.screenDetectInterval, mDetectInterval);

  // Any number other than 0 and the mark switches the check on.
  if (given.enable != kNotGiven) mbEnableCheck = given.enable != 0;
  // Both forms of the period change together. 5500 milliseconds are kept as such and give 5 whole
  // seconds.
  if (given.checkInterval != kNotGiven) {
    mCyclicityEventCheckInterval = given.checkInterval;
    mCheckTimeS = given.checkInterval / kMsPerSecond;
  }
  // Given in seconds and kept in milliseconds: 600 becomes 600000. Widening before the product
  // matters, since 3000000 seconds would overflow 32 bits.
  if (given.screenDetectDuration != kNotGiven)
    mDetectDurationTolerance = int64_t{given.screenDetectDuration} * kMsPerSecond;
}

void MonitorSettings::Log() const {
  ZudLogReport(LOG_ALWAYS, kMonitorTag,
               "CManagerDaduzarur: mbEnableCheck(%d),mVideoFrameTolerance(%d),"
               "mAudioFrameTolerance(%d), mAVUnsyncTolerance(%d), mMaxReportTolerance(%d), "
               "mCyclicityEventCheckInterval(%ld), mExceptionTolerance(%d), "
               "mVideoStopTolerance(%d), mAudioStopTolerance(%d)",
               mbEnableCheck, mVideoFrameTolerance, mAudioFrameTolerance, mAVUnsyncTolerance,
               mMaxReportTolerance, mCyclicityEventCheckInterval, mExceptionTolerance,
               mVideoStopTolerance, mAudioStopTolerance);
  ZudLogReport(LOG_ALWAYS, kMonitorTag,
               "CManagerDaduzarur: mMinStartToleranceMs(%d), mDetectMode(%d),mDetectInterval(%d), "
               "mDetectDurationTolerance(%ld), mCheckTimeS(%d)",
               mMinStartToleranceMs, mDetectMode, mDetectInterval, mDetectDurationTolerance,
               mCheckTimeS);
}
