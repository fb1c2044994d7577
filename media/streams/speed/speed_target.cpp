// How the limiter's target moves with the time that was played.

#include <utility>

#include "common/osal/saturated.h"
#include "common/osal/truncated.h"
#include "common/osal/zud_log.h"
#include "media/streams/speed/speed_limiter.h"

int32_t SpeedLimiter::GetTargetBuffer() {
  const std::scoped_lock lock(mMutex);
  return mTarget;
}

// All three change together, so that Reset returns to the new value and CalcTargetBuffer takes its
// shares of it.
int32_t SpeedLimiter::SetTargetBuffer(int32_t seconds) {
  const std::scoped_lock lock(mMutex);
  mTarget = mBaseTarget = mSafeTarget = seconds;
  return ME_OK;
}

int64_t SpeedLimiter::PlayedInPeriodMs() const {
  return mPlayed.inPeriodMs + (mPlayed.sinceMs ? mNowMs() - *mPlayed.sinceMs : 0);
}

// The running stretch must be added before its start is forgotten. A second call changes nothing,
// as no stretch is running then.
void SpeedLimiter::StopPlayTimer() {
  mPlayed.inPeriodMs = PlayedInPeriodMs();
  mPlayed.sinceMs.reset();
}

void SpeedLimiter::Clear() {
  const std::scoped_lock lock(mMutex);
  // Fields not named here fall back to their defaults. The target, the phase and the time played
  // are outside mRun and stay.
  mRun = {.startMs = mNowMs()};
  ZudLogPrint(LOG_DEBUG, kTag, "CAdaptiveSpeed::Clear");
}

void SpeedLimiter::Pause() {
  const std::scoped_lock lock(mMutex);
  mRun.state = PlayState::kPaused;
  StopPlayTimer();
  ZudLogPrint(LOG_DEBUG, kTag, "CAdaptiveSpeed::Pause");
}

void SpeedLimiter::Resume() {
  const std::scoped_lock lock(mMutex);
  mRun.state = PlayState::kPlaying;
  // A repeated Resume keeps the earlier start, or the stretch already running would be lost.
  if (!mPlayed.sinceMs) mPlayed.sinceMs = mNowMs();
  ZudLogPrint(LOG_DEBUG, kTag, "CAdaptiveSpeed::Resume");
}

void SpeedLimiter::Reset() {
  const std::scoped_lock lock(mMutex);
  ZudLogPrint(LOG_DEBUG, kTag,
              "enter reset: start_play_time(%ld), total_period(%ld), total_play(%ld), "
              "TargetBuffer(%d), LastSafe(%d)",
              mPlayed.sinceMs.value_or(0), mPlayed.inPeriodMs, mPlayed.totalMs, mTarget,
              mSafeTarget);
  if (HasMode(SPEED_GROW_TARGET)) {
    // The timer stops first, so that the running stretch is part of what moves to the total. The
    // next UpdateTargetFsm then begins a period at zero.
    StopPlayTimer();
    mPlayed.totalMs += std::exchange(mPlayed.inPeriodMs, 0);
    mTarget = mSafeTarget;
    mPhase = Phase::kInitial;
  }
  if (HasMode(SPEED_SMART)) mpSmart->Reset();
}

// A stable buffer that drops below half the target goes to taxi, and comes back only above two
// thirds. With a target of 90 that is below 45 and above 60, so small swings between them don't
// flip the phase.
bool SpeedLimiter::UpdateTargetFsm(int32_t buffer, int32_t playSpeed) {
  if (!mPlayed.sinceMs) {
    mPlayed.sinceMs = mNowMs();
    ZudLogPrint(
        LOG_DEBUG, kTag,
        "start timer for play, current time: %ld, totalPlayTimeInPeriod: %ld, totalPlayTime: %ld",
        *mPlayed.sinceMs, mPlayed.inPeriodMs, mPlayed.totalMs);
  }
  // 64 bits keep the products below from overflowing.
  const int64_t target = mTarget;
  switch (mPhase) {
    case Phase::kTaxi:
      if (buffer <= 2 * target / 3) break;
      mPhase = Phase::kStable;
      ZudLogPrint(LOG_INFO, kTag,
                  "buffer change to normal, change state to stable, TargetBuffer(%d)", mTarget);
      break;
    case Phase::kStable:
      if (buffer >= target / 2) {
        GrowTarget(buffer, playSpeed);
        break;
      }
      mPhase = Phase::kTaxi;
      // Three times the buffer exceeds the target only if the buffer is above a third of it: with
      // a target of 90, a buffer of 40 raises it to 120, one of 10 leaves it. Reset starts from
      // the result too.
      mTarget = mSafeTarget = Saturated(std::max(3L * buffer, target));
      ZudLogPrint(LOG_INFO, kTag, "buffer change to low, change state to taxi, TargetBuffer(%d)",
                  mTarget);
      break;
    case Phase::kInitial:
      if (buffer >= 2 * target / 3) {
        mPhase = Phase::kStable;
        ZudLogPrint(
            LOG_INFO, kTag,
            "time_waste(%ld) to get normal buffer, change state to statble, TargetBuffer(%d)",
            PlayedInPeriodMs(), mTarget);
        break;
      }
      // The limit is two thirds of the target in milliseconds: a target of 30 allows 20,000 ms at
      // speed 1, then doubles to 60.
      if (PlayedInPeriodMs() <= target * 2000 / 3 * playSpeed) return true;
      mPhase = Phase::kTaxi;
      mTarget = mSafeTarget = Saturated(2 * target);
      ZudLogPrint(LOG_INFO, kTag,
                  "too long to get target buffer, change state to taxi, TargetBuffer(%d)", mTarget);
  }
  return false;
}

// Who has watched for long is likely to watch on.
void SpeedLimiter::GrowTarget(int32_t buffer, int32_t playSpeed) {
  const Tunables& t = mTunables;
  const int64_t played = PlayedInPeriodMs() / 1000 * playSpeed;
  if (mTarget >= t.maxBuffer || played <= t.launchSeconds) return;
  double weight = 1;
  // With buffers from 30 to 300, the weight falls from 2 at 30 s through 1.25 at 165 s to 0.5 at
  // 300 s. The divisor is at least 1, in case both bounds are equal.
  if (HasMode(SPEED_GROW_BY_BUFFER))
    weight = 2 - 1.5 * std::max(buffer - t.minBuffer, 0) / std::max(t.maxBuffer - t.minBuffer, 1);
  // Worked out afresh from the minimum, not added to the target, so a target that UpdateTargetFsm
  // raised can also drop here. Ten minutes at weight 1 give 30 + 600 * 10 / 100 = 90.
  mTarget = Truncated(t.minBuffer + (played - t.launchSeconds) * t.growthPercent * weight / 100);
}

SMsg SpeedLimiter::TargetNotice(int32_t before, const Demand& demand) const {
  SMsg notice(MSG_TARGET_BUFFER_CHANGED);
  notice.param.setInt32("beforeTargetBuffer", before);
  notice.param.setInt32("afterTargetBuffer", mTarget);
  notice.param.setInt32("currentBuffer", demand.buffer);
  notice.param.setInt32("currentBitrate", demand.bitrate / 125);  // kbit/s
  notice.param.setInt64("playDuration", mPlayed.totalMs + PlayedInPeriodMs());
  return notice;
}

// A line that filled the buffer quickly gets along with a smaller one.
int32_t SpeedLimiter::CalcTargetBuffer(int32_t buffer) {
  if (!IsOn()) return kNothingNew;
  // No share is below the high water mark. With a base of 90 and a mark of 10, the shares used
  // below are 67, 45 and 60.
  const auto share = [this](int64_t of, int32_t numerator, int32_t denominator) {
    return std::max<int32_t>(of * numerator / denominator, mTunables.highWater);
  };
  const int64_t now = mNowMs();
  if (!mRun.overflowed && buffer > share(mBaseTarget, 3, 4)) {
    mRun.overflowed = true;
    ZudLogPrint(LOG_INFO, kTag, "CalcTargetBuffer first overbrim time :%ldms", now - mRun.startMs);
    // Taking half the base target's time or longer to pass three quarters of it fixes the target
    // until Clear. With a base of 90, that is 45 s or more to pass 67 s.
    mRun.targetFixed = now - mRun.startMs >= share(mBaseTarget, 1, 2) * 1000L;
    if (mRun.targetFixed)
      ZudLogPrint(LOG_INFO, kTag, "CalcTargetBuffer target buffer fixed!");
    else
      mRun.practice = Run::HALF;
  }
  if (mRun.overflowed && buffer < share(mTarget, 1, 2)) mRun.practice = Run::TWO_THIRDS;
  if (mRun.targetFixed) return mTarget;
  if (!mRun.adaptedMs) mRun.adaptedMs = now;
  // With a period of 3, more than 15 s must pass between two changes, and before the first.
  if (now - *mRun.adaptedMs <= mTunables.periodSeconds * 5000L) return mTarget;

  // Taken from the base and not from the current target, so repeated rounds don't shrink it
  // further.
  if (mRun.practice == Run::HALF) mTarget = share(mBaseTarget, 1, 2);
  if (mRun.practice == Run::TWO_THIRDS) mTarget = share(mBaseTarget, 2, 3);
  mRun.adaptedMs = now;
  ZudLogPrint(LOG_INFO, kTag, "CalcTargetBuffer adaptive target:%d,%d, buffer:%d, value:%d",
              mTarget, mBaseTarget, buffer, mRun.practice);
  return mTarget;
}
