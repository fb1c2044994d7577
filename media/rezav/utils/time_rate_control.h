#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <functional>
#include <optional>

#include "media/rezav/base/records.h"

// Paces the frames of one consumer against the clock, and says for each whether it is shown. When
// the consumer keeps falling behind, every fourth, then third, then second frame is dropped.
// For the consumer's thread only, which sleeps in here for at most half a second.
class TimeRateControl {
 public:
  using Microseconds = std::chrono::microseconds;

  // How time passes. By default it is the steady clock's, and a forced stop ends a sleep.
  struct Timer {
    std::function<Microseconds()> now;
    std::function<void(Microseconds)> sleep;
  };

  struct Report {
    // ME_OK: show the frame. ME_DROP_LATE, ME_DROP_RATIO: drop it. ME_NOT_NOW: no rate is set.
    int32_t result = ME_OK;
    SMsg message{};  // for the engine, when its code is MSG_AVSYNC_DETECT
    int32_t dropRatio = 0;
    int32_t dropRatioCopy = 0;
  };

  TimeRateControl();
  explicit TimeRateControl(Timer timer) : mTimer(std::move(timer)) {}

  // Frames per second.
  int32_t SetRate(ZudRational rate);
  // How fast the film's time passes. The rate is that of the frames as they are shown.
  void SetSpeed(ZudRational speed) { mSpeed = speed; }
  // The time stamps never jump: each gap between them is a still, however long.
  void SetSteadyStamps(bool steady) { mbSteadyStamps = steady; }
  // Time for which playback was paused. Without a clock, the next frame waits that much longer.
  void Postpone(Microseconds time) { mLastDue += time; }
  // After a seek: the next frame does not follow the last.
  void Restart() { mLastFrameTime.reset(); }
  // The time at which a frame is due. A wrong bit makes one lead far away, while `later`, the time
  // of a frame behind it, goes on from the last: that one isn't waited for.
  int64_t DueTime(int64_t frameTime, int64_t later) const;
  // Times are ticks. A forced frame follows the last by the difference of their times, whatever the
  // clock says; by one interval when that has jumped.
  Report GetReport(int64_t clockTime, int64_t frameTime, bool forced);
  // Frames that lie further apart than GetReport waits would run ahead. For one of those that is
  // not due, this sleeps a moment and answers true: serve commands, then ask again with the clock's
  // new time.
  bool HoldBack(int64_t clockTime, int64_t frameTime, bool forced);
  // Paces one frame without a clock.
  int32_t WaitNext();

 private:
  enum State { kFarAhead, kEarly, kInTime, kLate, kThinnedOut, kForced, kNoState };

  struct Wait {
    Microseconds time{0};
    bool sparse = false;  // it may be long, and shrinks as time passes
  };

  bool IsReady() const;
  // The one rule for how long a frame waits.
  Wait WaitFor(int64_t clockTime, int64_t frameTime, bool forced) const;
  // How long after the last one a forced frame is due.
  Microseconds StepOver(Microseconds gap) const;
  // As they pass on the wall, at the speed.
  int64_t RealTicksBetween(int64_t from, int64_t to) const;
  void Sleep(Wait wait) const;
  State Pace(int64_t lateness, Wait wait, bool forced);
  void PaceLate(int64_t lateness);
  // False when the time of the next frame has come already.
  bool SleepUntilNextFrame(Microseconds limit);
  void TrackState(State state);
  void AdaptDropRatio();
  void CountFrame();
  void LogPeriod(bool withCounters);
  SMsg ReportSync(State state);

  const Timer mTimer;
  ZudRational mRate{};
  ZudRational mSpeed{1, 1};
  Microseconds mInterval{0};
  bool mbSteadyStamps = false;

  int64_t mFrameCount = 0;
  int64_t mPeriodCount = 0;
  Microseconds mStartTime{0};
  Microseconds mLastTime{0};
  Microseconds mPeriodStart{0};
  std::optional<int64_t> mLastFrameTime;
  int32_t mSameTimes = 0;  // frames in a row that had the time of the one before
  // Without a clock, frames are counted from when the last one was due, so that no delay adds up.
  Microseconds mLastDue{0};
  std::optional<Microseconds> mDue;  // of the frame at hand, when it follows the last one
  int32_t mLateWaits = 0;            // very late frames in a row that were paced all the same
  std::array<int64_t, kNoState> mCounts{};

  State mState = kNoState;
  int32_t mStateRun = 0;   // how often it has repeated
  int32_t mDropRatio = 0;  // n drops every n-th frame, 0 none
  int32_t mDropRatioCopy = 0;

  State mReportState = kNoState;
  int32_t mReportRun = 0;
  Microseconds mReportStart{0};
};
