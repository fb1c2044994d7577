/*
 * Condenses a stream of buffer levels into the points where the level turned and into spaced
 * samples, each with a health score. updateBufferLevel() feeds the turning points and
 * addBufferSample() the samples; the two keep separate state and are reset separately. One mutex
 * guards all of it. The clock is read while that mutex is held, so the clock function must not
 * call back into the object.
 */
#include "player/session/base/impair_info.h"

#include <algorithm>
#include <cmath>

#include "player/session/base/report_text.h"
#include "player/session/base/session_log.h"

namespace MirvoPlayerNS {
namespace {

constexpr const char* kTag = "MVStructs";
constexpr size_t kMaxPoints = 10;
constexpr size_t kMaxBitrates = 20;
constexpr size_t kScoredLevels = 30;
constexpr int64_t kSampleIntervalMs = 5000;
constexpr int kFullSeconds = 300;

}  // namespace

// Adds up to 40 points, which fall steeply with the number of empty levels, and up to 60, which
// shrink with the mean shortfall. A single level of 200 s has a square of 1 and a shortfall of 2,
// so it scores 40 + 60 / 3 = 60. An empty span scores 100.
double healthScore(std::span<const int32_t> levels, bool weighted) {
  const double count = static_cast<double>(levels.size());
  double empty = 0;
  double shortfall = 0;
  for (size_t i = 0; i < levels.size(); ++i) {
    // Cut to whole seconds, so anything below 1000 ms counts as empty.
    const int seconds = levels[i] / 1000;
    // A skipped level still counts in the divisor and so dilutes the shortfall of the others.
    if (seconds > kFullSeconds) continue;
    if (seconds <= 0) ++empty;
    const double square = std::pow((seconds - kFullSeconds) / 100.0, 2);
    // Later levels weigh more: the first weighs 0, and the last approaches tanh(2), about 0.96.
    const double weight = weighted ? std::tanh(2.0 * static_cast<double>(i) / count) : 1;
    shortfall += weight * (square + square * square) / count;
  }
  return 40 * (1 + std::tanh(-empty)) + 60 / (1 + shortfall);
}

void MVImpairInfo::reset() {
  const std::scoped_lock lock(mLock);
  bufInflectPoints.clear();
  timePoints.clear();
  recentBitrates.clear();
  maxBufLevelInMs = 0;
  isAsc = -1;
}

void MVImpairInfo::resetSamples() {
  const std::scoped_lock lock(mLock);
  // 0 stands for no sample yet and lets the next one through at once.
  lastSampleTime = 0;
  bufferLevels.clear();
  healthScores.clear();
}

void MVImpairInfo::updateBufferLevel(int32_t level) {
  if (level < 0) return;
  const std::scoped_lock lock(mLock);
  const int32_t newest = bufInflectPoints.empty() ? 0 : bufInflectPoints.back();
  // While rising only a lower level turns, while falling only a higher one, and without a
  // direction any change does. An empty list compares with 0, so recording starts with the first
  // level above 0.
  const bool turns = isAsc == 1 ? level < newest : isAsc == 0 ? level > newest : level != newest;
  if (turns) {
    addPoint(level);
    // A single point gives no direction; the second one does.
    if (bufInflectPoints.size() > 1) isAsc = level > newest;
  } else if (isAsc != -1) {
    // The level goes on the same way or stands still, so the newest point moves along and ends
    // with the value and time of the extreme. Rising through 3000 to 5000 leaves one point, 5000.
    bufInflectPoints.back() = level;
    timePoints.back() = mNowMs();
    maxBufLevelInMs = std::max(maxBufLevelInMs, level);
  }
}

// The caller must hold mLock. Dropping the oldest point does not lower the maximum, which covers
// everything since reset().
void MVImpairInfo::addPoint(int32_t level) {
  if (bufInflectPoints.size() == kMaxPoints) {
    bufInflectPoints.pop_front();
    timePoints.pop_front();
  }
  bufInflectPoints.push_back(level);
  timePoints.push_back(mNowMs());
  maxBufLevelInMs = std::max(maxBufLevelInMs, level);
}

void MVImpairInfo::addBufferSample(int32_t level, bool force) {
  if (level < 0) return;
  const std::scoped_lock lock(mLock);
  const int64_t now = mNowMs();
  if (!force && lastSampleTime != 0 && now - lastSampleTime < kSampleIntervalMs) return;
  bufferLevels.push_back(level);
  lastSampleTime = now;
  const size_t scored = std::min(bufferLevels.size(), kScoredLevels);
  // The score covers this sample and up to 29 before it, so there is one score for each level.
  healthScores.push_back(healthScore(std::span(bufferLevels).last(scored), false));
}

void MVImpairInfo::addRecentBitrate(int32_t bitrate) {
  if (bitrate <= 0) return;
  const std::scoped_lock lock(mLock);
  if (recentBitrates.size() == kMaxBitrates) recentBitrates.pop_front();
  recentBitrates.push_back(bitrate);
}

std::string MVImpairInfo::getImpairInfoStr() const {
  std::unique_lock lock(mLock);
  if (bufInflectPoints.empty()) return "";
  std::deque<int32_t> levels = bufInflectPoints;
  std::vector<int64_t> intervals = {0};
  for (size_t i = 1; i < timePoints.size(); ++i) {
    intervals.push_back(timePoints[i] - timePoints[i - 1]);
  }
  // The report is asked for when the buffer has run dry.
  if (levels.back() != 0) {
    // Only the copies get this closing point, so asking for the report leaves the recorded points
    // as they were.
    levels.push_back(0);
    intervals.push_back(mNowMs() - timePoints.back());
  }
  const std::string text = ReportText::list()
                               .add("maxBufLevelInMs:", maxBufLevelInMs)
                               .add("bufInflectPoints:", joinValues(levels, ','))
                               .add("timeIntervForInflectPoints:", joinValues(intervals, ','))
                               .unclosed();
  // dump() takes the same mutex, which is not recursive, so holding it here would deadlock.
  lock.unlock();
  dump();
  playerLog(kLogInfo, kTag, "getImpairInfoStr:%s", text.c_str());
  return text;
}

std::string MVImpairInfo::getRecentBitrateStr() const {
  const std::scoped_lock lock(mLock);
  return recentBitrates.empty() ? "" : "recentBitrate:" + joinValues(recentBitrates, ',');
}

std::string MVImpairInfo::bufferLevelsText() const {
  const std::scoped_lock lock(mLock);
  return joinValues(bufferLevels, ',');
}

std::string MVImpairInfo::healthScoresText() const {
  const std::scoped_lock lock(mLock);
  return joinValues(healthScores, ',');
}

void MVImpairInfo::dump() const {
  const std::scoped_lock lock(mLock);
  playerLog(kLogInfo, kTag, "**** impair info dump ****");
  playerLog(kLogInfo, kTag, "\tmaxBufLevelInMs:%d\n\tisAsc:%d\n\tsize:%zu\n\tpoints:\n",
            maxBufLevelInMs, isAsc, bufInflectPoints.size());
  for (size_t i = 0; i < bufInflectPoints.size(); ++i) {
    playerLog(kLogInfo, kTag, "\t[%zu] %d", i, bufInflectPoints[i]);
  }
  playerLog(kLogInfo, kTag, "\ttime points:");
  for (size_t i = 0; i < timePoints.size(); ++i) {
    playerLog(kLogInfo, kTag, "\t[%zu] %" PRId64, i, timePoints[i]);
  }
}

}  // namespace MirvoPlayerNS
