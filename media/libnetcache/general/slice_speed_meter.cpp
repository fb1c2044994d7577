/*
 * Turns the byte counts of transfers into a current speed, an average and jitter events. `add`
 * feeds the window and the total, and passes each new sample to the jitter monitor; `addTime`
 * supplies the time by which the average divides.
 */
#include "media/libnetcache/general/slice_speed_meter.h"

#include "media/libnetcache/general/controller_log.h"
#include "media/libnetcache/tools/mv_codes.h"

void SliceSpeedMeter::setJitterThresholds(int32_t durationMs, int32_t lowKbps) {
  mJitter.setDurationThreshold(durationMs);
  mJitter.setLowSpeedThreshold(lowKbps);
}

void SliceSpeedMeter::transferStarts(int64_t nowUs) {
  mJitter.reset();
  const std::scoped_lock lock(mLock);
  mWindow.dropBytes(nowUs);
}

MVMessageRef SliceSpeedMeter::add(int32_t bytes, int64_t nowUs) {
  std::unique_lock lock(mLock);
  mTotalBytes += bytes;
  const bool sampled = mWindow.add(bytes, nowUs);
  const double speed = mWindow.speed();
  // The window's speed has been copied, so logging and the jitter check needn't hold up other
  // threads.
  lock.unlock();

  if (sampled) kSliceLog.log(LOG_INFO, "[Download Speed] %0.2f B/s", speed);
  MVMessageRef event;
  int64_t durationMs = 0, income = 0;
  if (sampled && mJitter.check(false, &durationMs, &income, speed, nowUs)) {
    event = MVMessage::create(MV_NOTICE_JITTER);
    event->setInt64("jitter_event_duration", durationMs);
    event->setInt64("jitter_event_income", income);
  }
  // Comes after the check, which thus runs before the monitor has been told of these bytes.
  mJitter.addIncome(bytes);
  return event;
}

void SliceSpeedMeter::addTime(int64_t elapsedUs) {
  const std::scoped_lock lock(mLock);
  mTotalTimeUs += elapsedUs;
}

double SliceSpeedMeter::currentSpeed() const {
  const std::scoped_lock lock(mLock);
  return mWindow.speed();
}

double SliceSpeedMeter::averageSpeed() const {
  const std::scoped_lock lock(mLock);
  // 1,000,000 bytes in 2 seconds give 4000 kbit/s.
  return mTotalTimeUs > 0 ? KbitPerSecond(mTotalBytes, mTotalTimeUs) : -1;
}

int64_t SliceSpeedMeter::totalBytes() const {
  const std::scoped_lock lock(mLock);
  return mTotalBytes;
}
