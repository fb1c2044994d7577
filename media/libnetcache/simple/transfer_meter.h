#pragma once

#include <cstdint>
#include <mutex>
#include <optional>

#include "media/libnetcache/tools/mv_cache_config.h"
#include "media/libnetcache/tools/mv_jitter_monitor.h"

// Counts the bytes and the time of one controller's transfers. Any thread. Times are those of
// mv_steady_us, speeds bytes per second.
class TransferMeter {
 public:
  struct Figures {
    int64_t totalBytes = 0;
    int64_t transferBytes = 0;
    int64_t downloadTimeUs = 0;  // of the transfers that have ended
    int64_t transferStartUs = 0;
    int64_t schedulerLegUs = 0;  // how long this transfer took to be redirected
    double speed = 0;            // over the last second
    double addressSpeed = 0;     // over the last "ip_speed_check_duration"

    // -1 before the first transfer has ended.
    double averageKbps() const;
  };
  // A slow period that has ended.
  struct Jitter {
    int64_t durationMs = 0;
    int64_t income = 0;
  };
  // What a count has brought to light.
  struct News {
    std::optional<double> speed;
    std::optional<double> addressSpeed;
    std::optional<Jitter> jitter;
  };

  explicit TransferMeter(const MVCacheConfig& config);

  void begin(int64_t nowUs);
  News add(int64_t bytes, int64_t nowUs);
  void leaveScheduler(int64_t nowUs);
  std::optional<Jitter> end(int64_t nowUs);

  // When all transfers together have taken longer: their speed.
  std::optional<double> exceeds(int32_t seconds, int64_t nowUs);
  Figures figures() const;

 private:
  struct Window {
    int64_t startUs = 0;
    int64_t bytes = 0;

    double speed(int64_t nowUs) const;
  };

  // Needs mLock.
  std::optional<Jitter> checkJitter(bool pause, int64_t nowUs);

  const int64_t mAddressWindowUs;
  mutable std::mutex mLock;  // guards the rest
  Figures mFigures;
  bool mRunning = false;
  Window mSecond;
  Window mAddressWindow;
  MVJitterMonitor mJitterMonitor;
};
