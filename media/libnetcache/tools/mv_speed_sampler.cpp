#include "media/libnetcache/tools/mv_speed_sampler.h"

#include <algorithm>

#include "media/libnetcache/tools/cache_log.h"

namespace {
constexpr CacheLogger kLog("MVDownloadSpeedSampler");
constexpr int64_t kBytesPerKbit = 125;
}  // namespace

MVDownloadSpeedSampler& MVDownloadSpeedSampler::getInstance() {
  static auto* const instance = new MVDownloadSpeedSampler;
  return *instance;
}

MVDownloadSpeedSampler::~MVDownloadSpeedSampler() {
  kLog.log(LOG_INFO, "enter ~MVDownloadSpeedSampler");
}

void MVDownloadSpeedSampler::start(int64_t nowUs) {
  const std::scoped_lock lock(mLock);
  if (mState.active++ > 0) return;
  mState.periodStartUs = mState.sampleStartUs = nowUs;
  mState.sampleBytes = 0;
}

void MVDownloadSpeedSampler::stop(int64_t nowUs) {
  const std::scoped_lock lock(mLock);
  if (mState.active == 0 || --mState.active > 0) return;
  mState.totalTimeUs += nowUs - mState.periodStartUs;
}

void MVDownloadSpeedSampler::addBytes(int64_t count, int64_t nowUs) {
  const std::scoped_lock lock(mLock);
  mState.totalBytes += count;
  if (mState.active == 0) return;
  mState.sampleBytes += count;
  const int64_t seconds = (nowUs - mState.sampleStartUs) / kUsPerSecond;
  if (seconds < 1) return;

  const int64_t speed = mState.sampleBytes / seconds;
  mState.highest = std::max(mState.highest, speed);
  if (mState.lowest == 0 || speed < mState.lowest) mState.lowest = speed;
  mState.sampleStartUs = nowUs;
  mState.sampleBytes = 0;
}

void MVDownloadSpeedSampler::getStats(int64_t* average, int64_t* highest, int64_t* lowest,
                                      int64_t nowUs) const {
  const std::scoped_lock lock(mLock);
  const int64_t runningUs = mState.active > 0 ? nowUs - mState.periodStartUs : 0;
  const int64_t seconds = (mState.totalTimeUs + runningUs) / kUsPerSecond;
  if (average) *average = seconds < 1 ? 0 : mState.totalBytes / seconds / kBytesPerKbit;
  if (highest) *highest = mState.highest / kBytesPerKbit;
  if (lowest) *lowest = mState.lowest / kBytesPerKbit;
}

void MVDownloadSpeedSampler::reset() {
  const std::scoped_lock lock(mLock);
  mState = {};
}
