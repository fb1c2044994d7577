#pragma once

// What the controllers remember of the last segments. None of these has a lock.

#include <array>
#include <cstdint>
#include <deque>
#include <map>
#include <span>

#include "media/streams/interfaces/bitrate_controller.h"

constexpr int32_t kBytesPerKbit = 125;

// Bytes per second; 0 for a segment whose size or duration is unknown.
int64_t ByteRate(const SegInfo& segment);

// The last download speeds in bytes per second. Samples that are not positive don't count.
class SpeedSamples {
 public:
  static constexpr int32_t kCapacity = 12;

  explicit SpeedSamples(const char* tag) : mTag(tag) {}

  void SetCount(int32_t count) { mCount = count; }
  int32_t Count() const { return mCount; }
  void Add(int32_t speed);
  int32_t Latest() const { return mSamples[0]; }
  int32_t CalcMeanSpeed() const;
  // The standard deviation.
  int32_t CalcVarianceSpeed() const;

 private:
  std::span<const int32_t> Counted() const;

  const char* const mTag;
  int32_t mCount = 3;
  std::array<int32_t, kCapacity> mSamples{};  // newest first
};

// The last so many values. An empty one answers -1.
class RecentValues {
 public:
  void SetLength(int32_t length) { mLength = length; }
  void Add(int32_t value);
  int32_t Minimum() const;
  int32_t Mean() const;

 private:
  int32_t mLength = 10;
  std::deque<int32_t> mValues;
};

// The gear that each segment was fetched with.
class GearHistory {
 public:
  // Segments that were passed over get the gear from before.
  void Record(int32_t segment, int32_t gear, int32_t gearBefore);
  // -1 for a segment without a record.
  int32_t GearOf(int32_t segment) const;

 private:
  int32_t mLast = 0;
  std::map<int32_t, int32_t> mGears;
};
