#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <mutex>
#include <span>
#include <string>
#include <vector>

#include "common/osal/clock_time.h"

namespace MirvoPlayerNS {

// 100 for buffer levels (ms) of 300 s; low levels and above all empty buffers lower it.
double healthScore(std::span<const int32_t> levels, bool weighted);

// Follows the movie's buffer level for the loading report and the heartbeat. Any thread.
class MVImpairInfo {
 public:
  explicit MVImpairInfo(std::function<int64_t()> nowMs = SteadyMs) : mNowMs(std::move(nowMs)) {}

  // Forgets turning points and bitrates.
  void reset();
  // Forgets the sampled levels and their scores.
  void resetSamples();

  // Levels are milliseconds; negative ones are ignored.
  void updateBufferLevel(int32_t level);
  // Takes one sample in five seconds, unless forced.
  void addBufferSample(int32_t level, bool force);
  void addRecentBitrate(int32_t bitrate);

  // Each is empty while there is nothing to tell.
  std::string getImpairInfoStr() const;
  std::string getRecentBitrateStr() const;
  std::string bufferLevelsText() const;
  std::string healthScoresText() const;
  void dump() const;

 private:
  void addPoint(int32_t level);

  const std::function<int64_t()> mNowMs;
  mutable std::mutex mLock;
  std::deque<int32_t> bufInflectPoints;  // where the level turned, oldest first
  std::deque<int64_t> timePoints;        // one for each of them
  int32_t maxBufLevelInMs = 0;
  int32_t isAsc = -1;  // 1 rising, 0 falling, -1 not known yet
  std::vector<int32_t> bufferLevels;
  int64_t lastSampleTime = 0;
  std::vector<double> healthScores;
  std::deque<int32_t> recentBitrates;
};

}  // namespace MirvoPlayerNS
