/*
 * Compares each frame's time stamp with the clock, sleeps while the frame is early and decides
 * whether it is shown or dropped. GetReport computes the wait, lets Pace act on it, then counts
 * the frame and builds the report; HoldBack applies the same wait rule in short naps and is to be
 * repeated until it answers false. Forced frames and WaitNext do without the clock and count from
 * the time the last frame was due. A rate with a numerator other than zero must be set first.
 */
#include "media/rezav/utils/time_rate_control.h"

extern "C" {
#include <libavutil/common.h>
#include <libavutil/mathematics.h>
}

#include <algorithm>
#include <string>
#include <utility>

#include "common/osal/clock_time.h"
#include "common/osal/zud_log.h"

using namespace std::chrono_literals;

namespace {

// Has two uses: the gap from which frames count as sparse, and the cap on one sleep for a sparse
// frame or one suspiciously far ahead.
constexpr auto kShortWait = 100ms;
constexpr auto kLongWait = 500ms;
constexpr auto kMoment = 20ms;
constexpr auto kOutputDelay = 167ms;  // the most by which sound is heard after it was handed out
constexpr auto kLongestStill = 1h;    // a longer gap counts as a jump of the time stamps
constexpr auto kLongestForced = 10s;  // the same without a clock, which would follow the jump
constexpr auto kCatchesUp = 100ms;    // a frame that comes later was held up: the count begins anew
constexpr int32_t kMostTogether = 8;  // more frames with one time have none
constexpr int64_t kFarAheadTicks = 5 * kTicksPerSecond;
constexpr int64_t kVeryLateTicks = 2 * kTicksPerSecond;
constexpr int32_t kMaxLateWaits = 60;

constexpr int32_t kRunBeforeAdapting = 21;
constexpr int32_t kFirstDropRatio = 4;
constexpr int32_t kMinDropRatio = 2;
constexpr int32_t kMaxDropRatio = 8;

// A state that lasts is reported after one, two and three steps of frames; the last tells which.
struct SyncRule {
  int32_t step;
  int32_t lastType;
};
constexpr SyncRule kFarAheadRule{128, 2};
constexpr SyncRule kLateRule{50, 3};
constexpr SyncRule kThinningRule{256, 4};
constexpr int32_t kWarningType = 1;
constexpr int32_t kReportsPerRun = 3;
constexpr auto kReportLifetime = 300s;

TimeRateControl::Microseconds SteadyNow() { return TimeRateControl::Microseconds(SteadyUs()); }

// The tests put 90 ticks in a millisecond: 4500 ticks become 50000 us.
TimeRateControl::Microseconds TimeOf(int64_t ticks) {
  return TimeRateControl::Microseconds(ticks * 1000 / kTicksPerMs);
}

}  // namespace

TimeRateControl::TimeRateControl() : mTimer{SteadyNow, CThread::Sleep} {}

int32_t TimeRateControl::SetRate(ZudRational rate) {
  ZudLogPrint(LOG_INFO, kNoTag, "TimeRateControl SetRate, num:%d, den:%d", rate.num, rate.den);
  mRate = rate;
  // 25/1 gives 40000 us and 30000/1001 gives 33366, the fraction being cut off. A zero numerator
  // gives 0 instead of a division by zero.
  const float interval = rate.num == 0 ? 0 : static_cast<float>(rate.den) * 1e6f / rate.num;
  mInterval = Microseconds(static_cast<int64_t>(interval));
  ZudLogPrint(LOG_INFO, kNoTag, "TimeRateControl time interval:%ld(us)", mInterval.count());
  return ME_OK;
}

TimeRateControl::Report TimeRateControl::GetReport(int64_t clockTime, int64_t frameTime,
                                                   bool forced) {
  // In the order of State.
  static constexpr int32_t kResults[] = {ME_DROP_LATE, ME_OK,         ME_OK,
                                         ME_DROP_LATE, ME_DROP_RATIO, ME_OK};
  if (!IsReady()) return {ME_NOT_NOW, SMsg(), mDropRatio, mDropRatioCopy};

  // Has to come before mLastFrameTime is overwritten below, because the gap to the last frame is
  // measured from it.
  const Wait wait = WaitFor(clockTime, frameTime, forced);
  // Keeps the planned time, not the one at which the sleep really ends, so that CountFrame can
  // continue from it. It lies in the past when the frame is overdue.
  if (forced) mDue = mTimer.now() + wait.time;
  const State state = Pace(RealTicksBetween(frameTime, clockTime), wait, forced);
  ++mCounts[state];
  mSameTimes = mLastFrameTime == frameTime ? mSameTimes + 1 : 0;
  mLastFrameTime = frameTime;
  CountFrame();
  // ReportSync reads mLastTime and mCounts, so the frame must have been counted by now.
  Report report{kResults[state], ReportSync(state), mDropRatio, mDropRatioCopy};
  LogPeriod(true);
  return report;
}

// With the last frame at 10 s, a frame at 70 s with 11 s behind it leads away and is due at 10 s,
// that is at once. With 71 s behind it the film itself has moved on, and 70 s stands. A first
// frame, or a `later` before the last frame, leaves the time as it is.
int64_t TimeRateControl::DueTime(int64_t frameTime, int64_t later) const {
  if (!mLastFrameTime || later < *mLastFrameTime) return frameTime;
  const Microseconds step = TimeOf(av_sat_sub64(frameTime, *mLastFrameTime));
  const bool leads = step >= kShortWait && frameTime > later;
  return leads || step <= -kShortWait ? *mLastFrameTime : frameTime;
}

bool TimeRateControl::HoldBack(int64_t clockTime, int64_t frameTime, bool forced) {
  const Wait wait = WaitFor(clockTime, frameTime, forced);
  // The last 20 ms or less are left to the sleep in GetReport.
  if (!wait.sparse || wait.time <= kMoment) return false;
  mTimer.sleep(kMoment);
  return true;
}

TimeRateControl::Wait TimeRateControl::WaitFor(int64_t clockTime, int64_t frameTime,
                                               bool forced) const {
  const Microseconds gap = TimeOf(RealTicksBetween(mLastFrameTime.value_or(frameTime), frameTime));
  if (forced) {
    if (!mLastFrameTime) return {};
    const Microseconds step = StepOver(gap);
    // If the last frame was due at 0 ms, the step is 40 ms and it is now 3 ms, 37 ms remain. A
    // negative result means overdue, and Sleep then returns at once.
    return {mLastDue + step - mTimer.now(), step >= kShortWait};
  }

  Microseconds ahead = TimeOf(RealTicksBetween(clockTime, frameTime));
  // A film of variable rate has gaps that its nominal rate does not tell.
  const bool sparse = mFrameCount > 0 && std::max(mInterval, gap) >= kShortWait;
  // The clock has not jumped while it is where the last frame has left it.
  const bool stands = ahead <= gap + kOutputDelay && gap <= kLongestStill;
  // At one frame a second, a frame 1.5 s ahead after a gap of 1 s is waited for in full, being
  // under 5 s. One 60 s ahead after the same gap is not, and falls through to the short cap; at 60
  // s ahead after a gap of 60 s the clock stands, and the whole wait is kept.
  if (sparse && (stands || ahead < std::max(TimeOf(kFarAheadTicks), 2 * mInterval)))
    return {ahead, true};
  // The next frame is waited for. Further ahead, the clock or the time stamps may have jumped.
  if (ahead <= std::min<Microseconds>(mInterval, kShortWait) + kOutputDelay) return {ahead};
  // Beyond four intervals a quarter counts: at 100 frames a second, 200 ms ahead becomes 40 + 160
  // / 4 = 80 ms. At 25 a second the cap of 100 ms below decides instead.
  if (ahead > 4 * mInterval) ahead = 4 * mInterval + (ahead - 4 * mInterval) / 4;
  return {std::min<Microseconds>(ahead, kShortWait)};
}

// At 25 frames a second a backward step, or a gap of 60 s without steady stamps, becomes 40 ms.
// For very low rates the limit grows to two intervals. A gap of zero is kept until too many frames
// in a row have shared one time.
TimeRateControl::Microseconds TimeRateControl::StepOver(Microseconds gap) const {
  const Microseconds longest = mbSteadyStamps ? kLongestStill : kLongestForced;
  const bool jumped = gap < 0us || gap > std::max(longest, 2 * mInterval);
  return jumped || (gap == 0us && mSameTimes >= kMostTogether) ? mInterval : gap;
}

int64_t TimeRateControl::RealTicksBetween(int64_t from, int64_t to) const {
  constexpr int64_t kAbsurd = int64_t{1} << 40;
  // At double speed 90000 ticks of film are 45000 on the wall. The clamp keeps a wild stamp from
  // overflowing later products.
  return av_rescale(std::clamp(av_sat_sub64(to, from), -kAbsurd, kAbsurd), mSpeed.den, mSpeed.num);
}

// Most of a sparse frame's wait is for HoldBack, which lets commands through.
void TimeRateControl::Sleep(Wait wait) const {
  if (wait.time > 0us)
    mTimer.sleep(wait.sparse ? std::min<Microseconds>(wait.time, kShortWait) : wait.time);
}

int32_t TimeRateControl::WaitNext() {
  if (!IsReady()) return ME_NOT_NOW;
  SleepUntilNextFrame(kLongWait);
  CountFrame();
  LogPeriod(false);
  return ME_OK;
}

bool TimeRateControl::IsReady() const {
  if (mRate.num == 0) ZudLogPrint(LOG_WARNING, kNoTag, "TimeRateControl no inited correct!");
  return mRate.num != 0;
}

TimeRateControl::State TimeRateControl::Pace(int64_t lateness, Wait wait, bool forced) {
  if (forced) {
    Sleep(wait);
    return kForced;
  }
  // Dropped frames are counted too, so a ratio of 4 takes those met at counts 4, 8 and 12. They
  // return before TrackState and neither prolong nor break a run.
  if (mFrameCount > 0 && mDropRatio != 0 && mFrameCount % mDropRatio == 0) return kThinnedOut;

  if (lateness <= kVeryLateTicks) mLateWaits = 0;
  if (lateness <= -kFarAheadTicks) {
    // A jump makes the earlier lateness meaningless, so thinning ends at once instead of step by
    // step.
    if (mDropRatio != 0) {
      mDropRatio = mDropRatioCopy = mStateRun = 0;
      mState = kNoState;
    }
    SleepUntilNextFrame(kShortWait);
    return kFarAhead;
  }

  // The interval's microseconds are read as ticks here: at 25 frames a second it allows 320 ms.
  const int64_t tolerance = 2 * (36 * mInterval.count() / 100);
  // At 25 frames a second the tolerance is 2 * (36 * 40000 / 100) = 28800 ticks: a lateness of
  // 28800 is in time, 28801 is late.
  const State state = lateness < 0 ? kEarly : lateness <= tolerance ? kInTime : kLate;
  if (state == kEarly) Sleep(wait);
  if (state == kInTime) mLateWaits = 0;
  if (state == kLate) PaceLate(lateness);
  TrackState(state);
  return state;
}

// That far behind, the clock has probably jumped: don't race through the film at once.
void TimeRateControl::PaceLate(int64_t lateness) {
  // Up to 2 s late there is no sleep, so that dropping can catch up. Beyond that, up to 60 frames
  // are paced; then dropping runs unslept until the lateness shrinks.
  if (lateness <= kVeryLateTicks || mLateWaits >= kMaxLateWaits) return;
  if (SleepUntilNextFrame(kLongWait)) ++mLateWaits;
}

bool TimeRateControl::SleepUntilNextFrame(Microseconds limit) {
  if (mFrameCount == 0) return false;
  // Set even when no time is left, so that CountFrame goes on from the planned time.
  mDue = mLastDue + mInterval;
  const Microseconds left = *mDue - mTimer.now();
  if (left <= 0us) return false;
  mTimer.sleep(std::min(left, limit));
  return true;
}

// The first frame of a state only opens the run. It takes 21 repeats, so the 22nd late frame is
// the one that starts thinning.
void TimeRateControl::TrackState(State state) {
  if (state != mState) {
    mState = state;
    mStateRun = mDropRatioCopy = 0;
    return;
  }
  if (++mStateRun < kRunBeforeAdapting) return;
  AdaptDropRatio();
  mStateRun = 0;
}

// Lateness leads from 0 to 4, 3 and 2, where it stays. Earliness adds 2 each time, from 2 to 4, 6
// and 8, then to 0. Frames in time leave the ratio alone.
void TimeRateControl::AdaptDropRatio() {
  if (mState == kLate && mDropRatio == 0) {
    mDropRatio = mDropRatioCopy = kFirstDropRatio;
  } else if (mState == kLate) {
    mDropRatio = std::max(mDropRatio - 1, kMinDropRatio);
    --mDropRatioCopy;
  } else if (mState == kEarly && mDropRatio != 0) {
    mDropRatio = mDropRatioCopy = mDropRatio + 2 > kMaxDropRatio ? 0 : mDropRatio + 2;
  }
}

void TimeRateControl::CountFrame() {
  mLastTime = mTimer.now();
  const Microseconds due = std::exchange(mDue, std::nullopt).value_or(mLastTime);
  // A frame due at 1000 ms and counted at 1003 leaves 1000 as the base, so small delays don't add
  // up. Counted at 1250, it makes 1250 the base, and the following frames don't race.
  mLastDue = std::chrono::abs(mLastTime - due) <= kCatchesUp ? due : mLastTime;
  if (mFrameCount == 0) mStartTime = mPeriodStart = mLastTime;
  ++mFrameCount;
  ++mPeriodCount;
}

void TimeRateControl::LogPeriod(bool withCounters) {
  const Microseconds period = mLastTime - mPeriodStart;
  if (period < 1s) return;
  // The divisor is in whole seconds. It is at least 1 here, as the period has lasted a second and
  // began no earlier than the start.
  const double average = static_cast<double>(mFrameCount) / ((mLastTime - mStartTime) / 1s);
  char counters[160] = "";
  if (withCounters)
    snprintf(counters, sizeof(counters), ", dbg(%ld,%ld,%ld, %ld, %ld, %d)", mCounts[kFarAhead],
             mCounts[kEarly], mCounts[kInTime], mCounts[kLate], mCounts[kThinnedOut], mDropRatio);
  ZudLogPrint(LOG_VERBOSE, kNoTag,
              "Report rate count each %ld ms, this prior count:%ld, all average rate:%f%s",
              period / 1ms, mPeriodCount, average, counters);
  mPeriodStart = mLastTime;
  mPeriodCount = 0;
}

SMsg TimeRateControl::ReportSync(State state) {
  // Thinned and forced frames leave the run untouched, so a lasting lateness is still recognised
  // between them.
  if (state == kThinnedOut || state == kForced) return SMsg();
  if (state != mReportState) {
    mReportState = state;
    mReportRun = 0;
    mReportStart = mLastTime;
    return SMsg();
  }
  ++mReportRun;
  if (state == kEarly || (state == kInTime && mDropRatio == 0)) return SMsg();

  const SyncRule rule = state == kFarAhead ? kFarAheadRule
                        : state == kLate   ? kLateRule
                                           : kThinningRule;
  if (mReportRun % rule.step != 0) return SMsg();
  const int32_t number = mReportRun / rule.step;
  if (number > kReportsPerRun) {
    // After the third report the run stays silent. Once it is older than 300 s, forgetting the
    // state lets the next frame open a new run.
    if (mLastTime - mReportStart > kReportLifetime) mReportState = kNoState;
    return SMsg();
  }

  SMsg message(MSG_AVSYNC_DETECT);
  message.param.setInt32("av_sync_info_type",
                         number == kReportsPerRun ? rule.lastType : kWarningType);
  for (int32_t i = kFarAhead; i <= kThinnedOut; ++i)
    message.param.setInt32("count" + std::to_string(i), static_cast<int32_t>(mCounts[i]));
  message.param.setInt32("dropratio", mDropRatio);
  return message;
}
