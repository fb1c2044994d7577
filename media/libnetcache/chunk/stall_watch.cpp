/*
 * Times a silence from the first empty read after data or a seek, and judges it at each further
 * one. A long silence earns one reset of the download; another is granted only after a seek or
 * once the stream has played well past the first.
 */
#include "media/libnetcache/chunk/stall_watch.h"

#include "media/libnetcache/chunk/chunk_log.h"
#include "media/libnetcache/tools/mv_clock.h"

namespace {
// A stream that has played so long since a reset may have another.
constexpr int64_t kRecoveredMs = 10'000;
// Some servers don't tell the end of a recording: they fall silent close to it.
constexpr int64_t kSilenceAtEndUs = 3 * kUsPerSecond;
constexpr int64_t kCloseToEndMs = 999;
}  // namespace

void StallWatch::onData(int64_t timestamp) {
  mTimeStamp = timestamp;
  mReadTimeoutStart = 0;
  // After a reset at 5000 ms, reading a chunk of 15000 ms or later allows the next one.
  if (timestamp - kRecoveredMs >= mStallTimeStamp) mStallCount = 0;
}

void StallWatch::onSeek(int64_t timestamp) {
  mTimeStamp = timestamp;
  mReadTimeoutStart = 0;
  mStallTimeStamp = -1;
  mStallCount = 0;
}

StallWatch::Verdict StallWatch::onNothing(int64_t nowUs, int32_t stallLimitMs, int32_t duration) {
  kTimedLog.trace("mReadTimeoutStart: %ld, current_time: %ld", mReadTimeoutStart, nowUs);
  if (mReadTimeoutStart == 0) mReadTimeoutStart = nowUs;
  const int64_t silenceUs = nowUs - mReadTimeoutStart;
  // Nothing is decided in the first three seconds, even if the stall limit is shorter.
  if (silenceUs <= kSilenceAtEndUs) return Verdict::kWait;

  kTimedLog.log(LOG_INFO, "read timeout(%d), ts: %ld, duration: %d", mId, mTimeStamp, duration);
  if (hasEnded(duration)) return Verdict::kEnded;
  if (silenceUs <= stallLimitMs * kUsPerMs) return Verdict::kWait;
  mReadTimeoutStart = 0;
  if (mStallCount++ > 0) return Verdict::kWait;
  mStallTimeStamp = mTimeStamp;
  return Verdict::kResetDownload;
}

bool StallWatch::hasEnded(int32_t duration) const {
  const int64_t endMs = duration * int64_t{1000};
  // For a duration of 60 s, a last timestamp from 59001 to 60999 ms counts as the end.
  if (duration <= 0 || mTimeStamp < endMs - kCloseToEndMs || mTimeStamp > endMs + kCloseToEndMs)
    return false;
  kTimedLog.report(LOG_ALWAYS, mId, "reach the eof, current timestamp: %ld, duration: %ld",
                   mTimeStamp, endMs);
  return true;
}
