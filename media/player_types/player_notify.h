#pragma once

#include <cstdint>

class Parcel;

// Where instances and data sources report their events.
class IPlayerNotify {
 public:
  // Any thread; never waits for the listeners. `parcel` may be null and stays the caller's.
  virtual void notify(int32_t id, int32_t msg, int32_t ext1, int32_t ext2, Parcel* parcel) = 0;
  virtual ~IPlayerNotify() = default;
};
