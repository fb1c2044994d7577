#include "media/libnetcache/tools/mv_jitter_monitor.h"

#include "media/libnetcache/tools/cache_log.h"

namespace {
constexpr CacheLogger kLog("MVJitterMonitor");
}

void MVJitterMonitor::setDurationThreshold(int32_t ms) {
  kLog.log(LOG_INFO, "duration: %d ms", ms);
  const std::scoped_lock lock(mLock);
  mDurationThresholdMs = ms;
}

void MVJitterMonitor::setLowSpeedThreshold(int32_t kbps) {
  kLog.log(LOG_INFO, "low_speed: %d kbps", kbps);
  const std::scoped_lock lock(mLock);
  mLowSpeedKbps = kbps;
}

void MVJitterMonitor::addIncome(int64_t bytes) {
  const std::scoped_lock lock(mLock);
  if (mIncome >= 0) mIncome += bytes;
}

void MVJitterMonitor::reset() {
  const std::scoped_lock lock(mLock);
  mStartUs = 0;
}

bool MVJitterMonitor::check(bool pause, int64_t* durationMs, int64_t* incomeBytes, double speed,
                            int64_t nowUs) {
  const std::scoped_lock lock(mLock);
  const bool slow = speed * 8 / 1000 <= mLowSpeedKbps;
  if (pause) {
    pauseTimer(nowUs);
    if (slow || !reportPeriod(nowUs, durationMs, incomeBytes)) return false;
    endPeriod();
    return true;
  }

  if (mAccumulatedUs > 0 && mStartUs == 0) mStartUs = nowUs;
  bool reported = false;
  if (!slow) {
    reported = mStartUs > 0 && reportPeriod(nowUs, durationMs, incomeBytes);
    endPeriod();
  } else if (mStartUs == 0) {
    mStartUs = nowUs;
    mIncome = 0;
    kLog.trace("start timer, time_stamp: %ld", nowUs);
  }
  kLog.trace("ret: %d, cur_speed: %f Bps, force: %d, dur: %ld ms, income: %ld Bytes", reported,
             speed, 0, reported ? *durationMs : 0, reported ? *incomeBytes : 0);
  return reported;
}

void MVJitterMonitor::pauseTimer(int64_t nowUs) {
  if (mStartUs == 0) return;
  mAccumulatedUs += nowUs - mStartUs;
  kLog.trace("pause timer, cur_time: %ld, start_timestamp: %ld, total_time: %ld", nowUs, mStartUs,
             mAccumulatedUs);
  mStartUs = 0;
}

bool MVJitterMonitor::reportPeriod(int64_t nowUs, int64_t* durationMs, int64_t* incomeBytes) const {
  const int64_t lengthMs = (mAccumulatedUs + (mStartUs > 0 ? nowUs - mStartUs : 0)) / kUsPerMs;
  if (lengthMs < mDurationThresholdMs) return false;
  *durationMs = lengthMs;
  *incomeBytes = mIncome;
  kLog.trace("stop timer, cur_time: %ld, start_time: %ld, total_time: %ld", nowUs, mStartUs,
             mAccumulatedUs);
  return true;
}

void MVJitterMonitor::endPeriod() {
  mStartUs = 0;
  mIncome = -1;
  mAccumulatedUs = 0;
}
