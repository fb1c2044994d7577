#pragma once

#include <cstdint>
#include <deque>
#include <optional>

#include "common/osal/zud_types.h"

constexpr const char* kFFMpegVideoDecoderTag = "module_ffmpeg_video_decoder";

// Compares the time that decoding takes with the time that the pictures last. Once decoding is
// more than half a second behind, it names packets to skip, evenly spread, until it has caught up.
// Times are microseconds. For one thread.
class LatenessControl {
 public:
  // 25 a second where the rate is unknown.
  explicit LatenessControl(ZudRational frameRate = {});

  int32_t GetFps() const { return mFps; }
  int64_t GetFrameDuration() const { return mFrameDuration; }

  // Asked once for each packet: true when it should be skipped, if it can be.
  bool IsDropCandidate();
  // What became of a candidate. Every few seconds it returns how many there were meanwhile.
  std::optional<int32_t> NoteCandidate(bool skipped, uint64_t decodedFrames, int64_t now);

  void AddDecodeCost(int64_t cost) { mCurrentCost += cost; }
  int64_t GetCurrentCost() const { return mCurrentCost; }
  // A picture came out of the decoder: the cost added since the last one is its own.
  void MoniterFrameFinished(int64_t now);

  // Forgets the backlog and ends the skipping.
  void Reset();

 private:
  static constexpr int32_t kIdleInterval = 1024;

  void NoteExcess(int64_t excess);
  int32_t ComputeInterval(int64_t backlog) const;
  std::optional<int32_t> TakeReport(int64_t now);

  int32_t mFps = 25;
  int64_t mFrameDuration = 40000;

  int64_t mCurrentCost = 0;
  int64_t mTotalCost = 0;
  int64_t mTotalDuration = 0;
  std::deque<int64_t> mExcess;  // cost beyond the duration, of the last second's pictures
  int64_t mExcessSum = 0;
  int64_t mTimeAveDiff = 0;

  bool mbDropBegin = false;
  int64_t mDropBeginTime = 0;
  int32_t mInterval = kIdleInterval;
  int32_t mDropCounter = 0;  // packets since the last one that was skipped

  int64_t mTotalDropped = 0;
  int64_t mTotalNotDroppable = 0;
  int64_t mLastReportTime = 0;
  int32_t mDropCycle = 0;  // candidates since the last report
};
