/*
 * Turns the bytes and clock readings of successive transfers into totals, speeds and slow periods.
 * Total bytes and download time run on across transfers, while begin() restarts both windows and
 * the jitter monitor. Then add() counts, leaveScheduler() books the time up to the redirect, and
 * end() books the rest. These calls lock mLock, so none may call another.
 */
#include "media/libnetcache/simple/transfer_meter.h"

#include <algorithm>

#include "media/libnetcache/simple/simple_log.h"

double TransferMeter::Figures::averageKbps() const {
  // Bits per millisecond equal kilobits per second: 1,000,000 bytes in 2,000,000 us give 4000.
  if (downloadTimeUs <= 0) return -1;
  if (downloadTimeUs <= kUsPerMs) return 0;
  return static_cast<double>(totalBytes) * 8 * kUsPerMs / static_cast<double>(downloadTimeUs);
}

double TransferMeter::Window::speed(int64_t nowUs) const {
  // The lower bound of 1 us prevents a division by zero in a window that has just begun.
  return static_cast<double>(bytes) * kUsPerSecond / std::max<double>(nowUs - startUs, 1);
}

TransferMeter::TransferMeter(const MVCacheConfig& config)
    : mAddressWindowUs(config.getInt32("ip_speed_check_duration", 3000) * kUsPerMs) {
  mJitterMonitor.setDurationThreshold(config.getInt32("jitter_duration_threshold", 10000));
  mJitterMonitor.setLowSpeedThreshold(config.getInt32("jitter_low_threshold", 100));
}

void TransferMeter::begin(int64_t nowUs) {
  const std::scoped_lock lock(mLock);
  mRunning = true;
  mFigures.transferBytes = mFigures.schedulerLegUs = 0;
  mFigures.transferStartUs = nowUs;
  mSecond = mAddressWindow = {nowUs};
  mJitterMonitor.reset();
}

TransferMeter::News TransferMeter::add(int64_t bytes, int64_t nowUs) {
  const std::scoped_lock lock(mLock);
  mFigures.totalBytes += bytes;
  mFigures.transferBytes += bytes;
  mAddressWindow.bytes += bytes;
  mSecond.bytes += bytes;

  News news;
  // This call's bytes are already in the window that they close. As only arriving data closes one,
  // it may run long: 300,000 bytes in 1.5 s make 200,000 per second.
  if (nowUs - mAddressWindow.startUs > mAddressWindowUs) {
    news.addressSpeed = mFigures.addressSpeed = mAddressWindow.speed(nowUs);
    mAddressWindow = {nowUs};
  }
  if (nowUs - mSecond.startUs > kUsPerSecond) {
    news.speed = mFigures.speed = mSecond.speed(nowUs);
    kSimpleLog.log(LOG_INFO, "[TEST] update speed (0): speed(%0.2f), income(%ld), time(%ld)",
                   mFigures.speed, mSecond.bytes, (nowUs - mSecond.startUs) / kUsPerMs);
    mSecond = {nowUs};
    // Needs the speed stored above, which checkJitter() passes on.
    news.jitter = checkJitter(false, nowUs);
  }
  mJitterMonitor.addIncome(bytes);
  return news;
}

void TransferMeter::leaveScheduler(int64_t nowUs) {
  const std::scoped_lock lock(mLock);
  if (!mRunning) return;
  mFigures.schedulerLegUs = nowUs - mFigures.transferStartUs;
  mFigures.downloadTimeUs += mFigures.schedulerLegUs;
  // Keeps end() from booking this leg twice: with a redirect at 300 ms and the end at 2000 ms, 300
  // + 1700 are booked.
  mFigures.transferStartUs = nowUs;
}

std::optional<TransferMeter::Jitter> TransferMeter::end(int64_t nowUs) {
  const std::scoped_lock lock(mLock);
  mRunning = false;
  if (mSecond.bytes > 0) mFigures.speed = mSecond.speed(nowUs);
  mFigures.downloadTimeUs += nowUs - mFigures.transferStartUs;
  return checkJitter(true, nowUs);
}

std::optional<double> TransferMeter::exceeds(int32_t seconds, int64_t nowUs) {
  const std::scoped_lock lock(mLock);
  // One window for all transfers, without the pauses between them: 3 s booked and a start at 10 s
  // put its start at 7 s.
  const Window all = {mFigures.transferStartUs - mFigures.downloadTimeUs, mFigures.totalBytes};
  if (nowUs - all.startUs <= seconds * kUsPerSecond) return std::nullopt;
  kSimpleLog.log(LOG_INFO, "Download Timeout, %d", seconds);
  mFigures.speed = all.speed(nowUs);
  mSecond = {nowUs};
  kSimpleLog.log(LOG_INFO, "[TEST] update speed (1): speed(%0.2f), income(%ld), time(%ld)",
                 mFigures.speed, all.bytes, (nowUs - all.startUs) / kUsPerMs);
  return mFigures.speed;
}

TransferMeter::Figures TransferMeter::figures() const {
  const std::scoped_lock lock(mLock);
  return mFigures;
}

std::optional<TransferMeter::Jitter> TransferMeter::checkJitter(bool pause, int64_t nowUs) {
  Jitter jitter;
  if (!mJitterMonitor.check(pause, &jitter.durationMs, &jitter.income, mFigures.speed, nowUs))
    return std::nullopt;
  return jitter;
}
