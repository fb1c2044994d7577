#pragma once

#include <cstdint>
#include <mutex>

#include "media/libnetcache/general/speed_window.h"
#include "media/libnetcache/tools/mv_jitter_monitor.h"
#include "media/libnetcache/tools/mv_message.h"

// How fast a controller's transfers run, taken together. Any thread.
class SliceSpeedMeter {
 public:
  void setJitterThresholds(int32_t durationMs, int32_t lowKbps);

  void transferStarts(int64_t nowUs);
  // MV_NOTICE_JITTER when a slow period has ended, else null.
  MVMessageRef add(int32_t bytes, int64_t nowUs);
  // What a finished slice has taken.
  void addTime(int64_t elapsedUs);

  // Bytes per second, over the last second or more.
  double currentSpeed() const;
  // In kbit/s; -1 until a slice has come over the network.
  double averageSpeed() const;
  int64_t totalBytes() const;

 private:
  MVJitterMonitor mJitter;
  mutable std::mutex mLock;  // guards the rest
  SpeedWindow mWindow{kUsPerSecond};
  int64_t mTotalBytes = 0;
  int64_t mTotalTimeUs = 0;
};

inline double KbitPerSecond(int64_t bytes, int64_t elapsedUs) {
  return BytesPerSecond(bytes, elapsedUs) * 8 / 1000;
}
