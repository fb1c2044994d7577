#pragma once

#include <cstdint>
#include <mutex>

#include "media/libnetcache/tools/mv_clock.h"

// Measures the network throughput of the loaders that mark their transfers with it. Any thread.
class MVDownloadSpeedSampler {
 public:
  // The one for the process, which is never destroyed.
  static MVDownloadSpeedSampler& getInstance();
  ~MVDownloadSpeedSampler();

  // Around each transfer. Time counts while at least one runs.
  void start(int64_t nowUs = mv_steady_us());
  void stop(int64_t nowUs = mv_steady_us());
  void addBytes(int64_t count, int64_t nowUs = mv_steady_us());

  // In kbit/s; the last two are those of samples of a second or more. Any output may be null.
  void getStats(int64_t* average, int64_t* highest, int64_t* lowest,
                int64_t nowUs = mv_steady_us()) const;
  void reset();

 private:
  struct State {
    int32_t active = 0;
    int64_t totalTimeUs = 0;  // of the periods that have ended
    int64_t totalBytes = 0;
    int64_t periodStartUs = 0;
    int64_t sampleStartUs = 0;
    int64_t sampleBytes = 0;
    int64_t lowest = 0;  // bytes per second; 0 until the first sample
    int64_t highest = 0;
  };

  mutable std::mutex mLock;
  State mState;
};
