/*
 * Turns what was downloaded into figures on speed and gears: byte rates, the mean and spread of
 * recent speeds, short windows of values, and the gear of each segment. Speeds and values drop out
 * oldest first, while gear records stay until the whole history is replaced. Nothing here locks,
 * so callers must hold their own lock.
 */
#include "media/streams/bitrate/measurements.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "common/osal/truncated.h"
#include "common/osal/zud_log.h"

int64_t ByteRate(const SegInfo& segment) {
  // Durations are in microseconds: 600000 bytes over 6000000 give 100000 bytes per second.
  return segment.size > 0 && segment.duration > 0 ? segment.size * 1000000L / segment.duration : 0;
}

void SpeedSamples::Add(int32_t speed) {
  std::shift_right(mSamples.begin(), mSamples.end(), 1);
  mSamples[0] = speed;
}

std::span<const int32_t> SpeedSamples::Counted() const {
  // The count is stored unchecked, so the clamp is what keeps the span inside the array.
  return std::span(mSamples).first(std::clamp(mCount, 0, kCapacity));
}

int32_t SpeedSamples::CalcMeanSpeed() const {
  int64_t sum = 0;
  int32_t count = 0;
  for (const int32_t speed : Counted()) {
    if (speed <= 0) continue;
    sum += speed;
    ++count;
  }
  const int32_t mean = count > 0 ? sum / count : 0;
  ZudLogPrint(LOG_DEBUG, mTag, "CalcMeanSpeed %d,%ld,%d,%d", count, sum, mean, mCount);
  return mean;
}

int32_t SpeedSamples::CalcVarianceSpeed() const {
  const double mean = CalcMeanSpeed();
  double squares = 0;
  int32_t count = 0;
  for (const int32_t speed : Counted()) {
    if (speed <= 0) continue;
    squares += (speed - mean) * (speed - mean);
    ++count;
  }
  const int32_t deviation = count > 0 ? Truncated(std::sqrt(squares / count)) : 0;
  ZudLogPrint(LOG_DEBUG, mTag, "CalcVarianceSpeed %d,%.0f,%d", count, squares, deviation);
  return deviation;
}

void RecentValues::Add(int32_t value) {
  mValues.push_back(value);
  // Drops at most one value per call, so the length has to be set before values arrive.
  if (std::ssize(mValues) > mLength) mValues.pop_front();
}

int32_t RecentValues::Minimum() const { return mValues.empty() ? -1 : std::ranges::min(mValues); }

int32_t RecentValues::Mean() const {
  if (mValues.empty()) return -1;
  return std::accumulate(mValues.begin(), mValues.end(), int64_t{0}) / std::ssize(mValues);
}

void GearHistory::Record(int32_t segment, int32_t gear, int32_t gearBefore) {
  // The first record starts the history at its own segment, with nothing filled in before it.
  if (mLast == 0 || segment == mLast + 1) {
    mGears[mLast = segment] = gear;
    return;
  }
  while (mLast < segment) mGears[++mLast] = gearBefore;
}

int32_t GearHistory::GearOf(int32_t segment) const {
  const auto found = mGears.find(segment);
  return found == mGears.end() ? -1 : found->second;
}
