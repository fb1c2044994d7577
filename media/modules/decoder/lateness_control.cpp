/*
 * Weighs the cost of decoding against the playing time of the pictures and picks packets to leave
 * out. Costs gather until MoniterFrameFinished books them for a picture and works out the backlog,
 * which switches the skipping on and off and sets the interval that IsDropCandidate goes by.
 * NoteCandidate books a skipped packet as a picture too, which brings the backlog down.
 */
#include "media/modules/decoder/lateness_control.h"

#include <algorithm>
#include <utility>

#include "common/osal/zud_log.h"

namespace {
constexpr const char* kTag = kFFMpegVideoDecoderTag;
constexpr int64_t kSecond = 1'000'000;
constexpr int64_t kToleratedBacklog = kSecond / 2;
constexpr int64_t kReportInterval = 3 * kSecond;
constexpr int64_t kCatchUpSeconds = 3;

int32_t WholeFrames(int64_t time, int64_t frameDuration) {
  constexpr float kLimit = 1e9f;
  // Truncates towards zero, so 60000 at 40000 a frame is 1. The clamp keeps the result within what
  // an int32_t can hold.
  const float frames = static_cast<float>(time) / static_cast<float>(frameDuration);
  return static_cast<int32_t>(std::clamp(frames, -kLimit, kLimit));
}
}  // namespace

LatenessControl::LatenessControl(ZudRational frameRate) {
  if (frameRate.num <= 0 || frameRate.den <= 0) return;
  // 30000/1001 gives 29 and 33366 us. A quotient of 0 keeps the default, as WholeFrames divides by
  // the duration and NoteExcess needs a window of at least one.
  if (const int32_t fps = frameRate.num / frameRate.den) mFps = fps;
  if (const int64_t duration = frameRate.den * kSecond / frameRate.num) mFrameDuration = duration;
}

// With an interval of 5 the fifth packet is a candidate. If it cannot be skipped, the sixth is one
// too, as NoteCandidate resets the counter only for a skip.
bool LatenessControl::IsDropCandidate() { return mbDropBegin && ++mDropCounter >= mInterval; }

std::optional<int32_t> LatenessControl::NoteCandidate(bool skipped, uint64_t decodedFrames,
                                                      int64_t now) {
  ++(skipped ? mTotalDropped : mTotalNotDroppable);
  ZudLogPrint(LOG_INFO, kTag,
              "VideoDecoder drop status, totaldrop(%ld),totalcannodrop(%ld), finishframe(%ld).",
              mTotalDropped, mTotalNotDroppable, static_cast<long>(decodedFrames));
  ++mDropCycle;
  const std::optional<int32_t> report = TakeReport(now);
  if (skipped) {
    MoniterFrameFinished(now);
    mDropCounter = 0;
  }
  return report;
}

std::optional<int32_t> LatenessControl::TakeReport(int64_t now) {
  if (now - mLastReportTime < kReportInterval || mDropCycle < mFps) return std::nullopt;
  ZudLogPrint(LOG_VERBOSE, kTag,
              "VideoDecoder report drop status, dropcycle(%d), totaldrop(%ld), dropbegin(%ld), "
              "dropend(%ld)",
              mDropCycle, mTotalDropped, mLastReportTime, now);
  mLastReportTime = now;
  return std::exchange(mDropCycle, 0);
}

void LatenessControl::NoteExcess(int64_t excess) {
  if (std::ssize(mExcess) >= mFps) {
    mExcessSum -= mExcess.front();
    mExcess.pop_front();
  }
  mExcess.push_back(excess);
  mExcessSum += excess;
  // The division is signed, as the sum is negative when decoding is faster than playing. The push
  // before it keeps the divisor above 0.
  mTimeAveDiff = mExcessSum / std::ssize(mExcess);
}

void LatenessControl::MoniterFrameFinished(int64_t now) {
  const int64_t cost = std::exchange(mCurrentCost, 0);
  mTotalCost += cost;
  mTotalDuration += mFrameDuration;
  if (cost > 0) NoteExcess(cost - mFrameDuration);
  const int64_t backlog = mTotalCost - mTotalDuration;
  ZudLogPrint(LOG_VERBOSE, kTag,
              "VideoDecoder MoniterFrameFinished, totalcost(%ld), totalduration(%ld), diff(%ld), "
              "Avediff(%ld).",
              mTotalCost, mTotalDuration, backlog, mTimeAveDiff);

  // Skipping starts above 500 ms but stops only at 0 or below, so it does not flicker around a
  // single threshold.
  if (backlog > kToleratedBacklog && !mbDropBegin) {
    mbDropBegin = true;
    mDropBeginTime = mLastReportTime = now;
    mDropCycle = 0;
    ZudLogPrint(LOG_VERBOSE, kTag, "VideoDecoder MoniterFrameFinished, dropbegin(%ld).", now);
  }
  if (!mbDropBegin) return;
  if (backlog > 0) {
    mInterval = ComputeInterval(backlog);
    ZudLogPrint(LOG_VERBOSE, kTag, "VideoDecoder MoniterFrameFinished, drop interval(%d).",
                mInterval);
    return;
  }
  ZudLogPrint(LOG_VERBOSE, kTag,
              "VideoDecoder MoniterFrameFinished, dropbegin(%ld), dropend(%ld), diff(%ld).",
              mDropBeginTime, now, now - mDropBeginTime);
  mbDropBegin = false;
}

// The next three seconds are to absorb the backlog, and what their own pictures will add to it.
int32_t LatenessControl::ComputeInterval(int64_t backlog) const {
  // At 25 a second, with 600 ms of backlog and 10 ms of average excess, 75 - 15 = 60 frames are
  // left and add 600 ms. So 30 have to go, and the interval is 75 / 30 = 2.
  const int64_t horizon = kCatchUpSeconds * mFps;
  const int32_t framesBehind = WholeFrames(backlog, mFrameDuration);
  const int64_t framesLeft = horizon - framesBehind;
  const int64_t comingExcess = mTimeAveDiff * framesLeft;
  const int32_t toDrop = WholeFrames(backlog + comingExcess, mFrameDuration);
  ZudLogPrint(LOG_VERBOSE, kTag,
              "VideoDecoder mbDropBegin, diff(%ld), mTimeAveDiff(%ld), leftTotalDiff(%ld), "
              "touchdropFrames(%d), dropFrames(%d).",
              backlog, mTimeAveDiff, comingExcess, framesBehind, toDrop);
  // Three seconds or more behind: each packet becomes a candidate.
  if (framesLeft <= 0) return 1;
  if (toDrop > 0) return static_cast<int32_t>(std::clamp<int64_t>(horizon / toDrop, 1, INT32_MAX));
  ZudLogReport(LOG_ALWAYS, kTag,
               "VideoDecoder dropframes no need but diff(%ld), set mInterval default.", backlog);
  return mFps / 2;
}

void LatenessControl::Reset() {
  mDropCounter = 0;
  mInterval = kIdleInterval;
  mCurrentCost = mTotalCost = mTotalDuration = 0;
  mbDropBegin = false;
}
