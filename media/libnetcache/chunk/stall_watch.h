#pragma once

#include <cstdint>

// Tells the reader of a timed stream what it means that nothing comes. One thread.
class StallWatch {
 public:
  enum class Verdict { kWait, kResetDownload, kEnded };

  // `id` is for the log.
  explicit StallWatch(int32_t id) : mId(id) {}

  // Times of the stream are in ms.
  void onData(int64_t timestamp);
  void onSeek(int64_t timestamp);
  // `duration` is in seconds, and not above 0 when it is unknown.
  Verdict onNothing(int64_t nowUs, int32_t stallLimitMs, int32_t duration);

  int64_t timestamp() const { return mTimeStamp; }

 private:
  bool hasEnded(int32_t duration) const;

  const int32_t mId;
  int64_t mTimeStamp = -1;        // of what was read last
  int64_t mReadTimeoutStart = 0;  // 0 while data flows
  int64_t mStallTimeStamp = -1;   // where the last reset was asked for
  int32_t mStallCount = 0;        // since the stream last got well beyond that
};
