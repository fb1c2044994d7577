/*
 * Chooses gears with the model and computes download time-outs. GetPredictedGear first settles a
 * pending time-out and otherwise shifts fresh values into mWindows and asks the model; the start
 * gear overrides either result at the beginning and after a seek. Between decisions,
 * SetSegmentSpeed adds the measured speed and delay of the segment last decided on, and
 * UpdateDownloadTimeout leaves a mark for the next decision. The time-out methods do not ask the
 * model: they work from segment durations, factors and the buffer.
 */
#include <utility>

#include "common/osal/clock_time.h"
#include "common/osal/saturated.h"
#include "common/osal/truncated.h"
#include "common/osal/zud_log.h"
#include "media/streams/bitrate_model/ai_bitrate_controller.h"
#include "media/streams/bitrate_model/bitrate_model.h"

namespace {
// Works on a copy, so the stored window keeps its own unit while the model gets the scaled one.
ModelWindow<float> Divided(ModelWindow<float> window, float divisor) {
  for (float& value : window) value /= divisor;
  return window;
}
}  // namespace

int32_t CAIBitRateController::GetPredictedGear(int32_t* gear, int32_t segment) {
  LogEnter("GetPredictedGear");
  const Lock lock(mMutex);
  // Without a column for gear 0 there are no usable segment tables, and no decision is made.
  const bool hasClass = ClassOf(0) >= 0;
  if (!IsReady() || !hasClass) return ME_FAILED;
  const int32_t buffer = GetCurrentBufferSize().value_or(0);
  const bool timedOut = HandleTimeout(gear, segment);
  if (!mFirstPredictionMs) mFirstPredictionMs = SteadyMs();
  // Remembered for AddModelSpeed, which takes the next speed report to be about this segment.
  mPosition = segment;
  if (timedOut) {
    ZudLogPrint(
        LOG_INFO, kTag,
        "[AIABR timeout handled] : index: %i, buff(s):%d, using gear:%d(rel), old gear:%d(rel)",
        segment, buffer, *gear, mCurrentGear);
  } else if (!AskModel(gear, segment, buffer)) {
    return ME_FAILED;
  }
  // Comes after the model has been asked, so the model's windows fill even when its answer is
  // replaced. A failed decision returns earlier and leaves the flag set for the next attempt.
  if (std::exchange(mbUseStartGear, false)) *gear = GetStartGearIndex();
  mPredictedBitrate = GetPredictBitrate(segment, *gear);
  mbAfterSeek = false;
  // ChargeTimeout measures from here, so only successful decisions move it.
  mLastDecisionMs = SteadyMs();
  CountDecision(*gear, LowestGear());
  return ME_OK;
}

// Returns true when a time-out was pending, and the model is then not asked. With timeoutEffect 0
// the first test ends the method before the mark is cleared.
bool CAIBitRateController::HandleTimeout(int32_t* gear, int32_t segment) {
  if (mTunables.timeoutEffect == 0 || !std::exchange(mbTimeoutPending, false)) return false;
  // Climbs from gear 0 to the first gear whose type is not below lowestType, which relies on types
  // rising with the gear index.
  int32_t lowest = 0;
  while (IsGear(lowest) && TypeOf(lowest) < mTunables.lowestType) ++lowest;
  if (mTunables.lowestType < 0 || !IsGear(lowest)) return true;
  *gear = lowest;
  // Overwrites the newest entry instead of appending: the last decision is restated as the lowest
  // gear, not followed by another.
  if (mTunables.timeoutEffect >= 2) mWindows.gears.back() = lowest;
  // The time went into the segment before the one now being decided.
  if (mTunables.timeoutEffect >= 3) ChargeTimeout(lowest, segment - 1);
  return true;
}

// Shows the model a segment of this gear that took all the time since the last decision.
void CAIBitRateController::ChargeTimeout(int32_t gear, int32_t segment) {
  const int64_t elapsed = SteadyMs() - mLastDecisionMs;
  ZudLogPrint(LOG_DEBUG, kTag, "lastGearIndex is %d", gear);
  ZudLogPrint(LOG_DEBUG, kTag, "segInfo i is %d", ClassOf(gear));
  const int32_t size = Cell(segment, ClassOf(gear)).size;
  // With no earlier decision, no time passed or an unknown size, the windows keep their last
  // values.
  if (mLastDecisionMs == 0 || elapsed <= 0 || size <= 0) return;
  mWindows.delays.back() = elapsed;
  // Bytes per millisecond divided by 1000 are megabytes per second: 600000 bytes in 6000 ms give
  // 0.1.
  mWindows.speeds.back() = size / (elapsed * 1000.0);
}

bool CAIBitRateController::AskModel(int32_t* gear, int32_t segment, int32_t buffer) {
  Windows& w = mWindows;
  Append(w.remains, mRows > 0 ? float(mRows - segment) / mRows : 0);
  // The first decision after a seek does not record the buffer, either for the model or in
  // mRecentBuffers.
  if (!mbAfterSeek) {
    Append(w.buffers, buffer);
    mRecentBuffers.Add(buffer);
  }
  ZudLogPrint(LOG_DEBUG, kTag,
              "[AIABR state last] : index: %i, quality(gear):%i, buff(s):%f, speed(MB/s):%f, "
              "delay(ms):%f, remain(percent):%f ",
              segment, w.gears.back(), w.buffers.back(), w.speeds.back(), w.delays.back(),
              w.remains.back());
  const ModelWindow<float> sizes = NextChunkSizes(segment);
  const ModelWindow<float> bitrates = AllowedBitrates();
  // Tested after the windows have moved on, so the history grows even while the model cannot
  // answer.
  if (!ABRM_isReady()) return false;

  // The scaled copies are temporaries that live until the call returns, so the model must not keep
  // these pointers.
  int64_t answer =
      ABRM_predict(kModelSteps, w.gears.data(), Divided(w.buffers, 10).data(), w.speeds.data(),
                   Divided(w.delays, 1000).data(), w.remains.data(), sizes.data(), bitrates.data());
  // Stored before the shift below, so the model gets its answer back in its own count. With LD in
  // the ladder and a lowestType of 1, answer 0 stands for gear 1.
  if (IsGear(answer)) Append(w.gears, answer);
  ZudLogPrint(LOG_DEBUG, kTag, "[AIABR output] : index: %i, standard gear:%d, factual gear:%ld",
              segment, ClassOf(answer), answer);
  // The model counts from the first gear that is allowed.
  if (mTunables.lowestType > 0 && HasLDResolution()) ++answer;
  // An answer outside the ladder leaves the caller's gear in place, yet the decision still counts
  // as made.
  if (IsGear(Saturated(answer))) *gear = answer;
  return true;
}

// Fills the window from slot 0 without gaps: a quality with neither size nor duration takes no
// slot, so a slot number is not a quality.
ModelWindow<float> CAIBitRateController::NextChunkSizes(int32_t segment) const {
  ModelWindow<float> s{};
  size_t count = 0;
  for (int32_t quality = std::max(mTunables.lowestType, 0); quality < kClasses; ++quality) {
    const SegInfo cell = Cell(segment, quality);
    float bytes = cell.size;
    // Estimates an unknown size from the duration in microseconds: 6000000 at 37500 bytes per
    // second gives 225000 bytes, stored as 0.225. A positive duration also shows that the column
    // is filled, so its gear can index the ladder.
    if (bytes <= 0 && cell.duration > 0)
      bytes = cell.duration / 1e6 * mGears[mColumns[quality].gear].bandwidth;
    if (bytes > 0) s[count++] = bytes / 1e6f;
  }
  ZudLogPrint(LOG_DEBUG, kTag,
              "[AIABR next chunk size] : chunk size(MB), [0]: %f, [1]: %f, [2]: %f, [3]: %f, [4]: "
              "%f, [5]: %f, [6]: %f, [7]: %f",
              s[0], s[1], s[2], s[3], s[4], s[5], s[6], s[7]);
  return s;
}

// Lists the gears from lowestType up, in kilobits per second: a bandwidth of 187500 bytes per
// second becomes 1500. Unused slots stay 0.
ModelWindow<float> CAIBitRateController::AllowedBitrates() const {
  ModelWindow<float> b{};
  for (int32_t gear = 0, count = 0; gear < mGearCount && count < kModelSteps; ++gear) {
    if (mTunables.lowestType < 0 || TypeOf(gear) >= mTunables.lowestType)
      b[count++] = mGears[gear].bandwidth / 1000.0f * 8;
  }
  if (mbUseStartGear) {
    ZudLogPrint(LOG_DEBUG, kTag,
                "[AIABR bitrate] : bitrate(kbps), [0]: %f, [1]: %f, [2]: %f, [3]: %f, [4]: %f",
                b[0], b[1], b[2], b[3], b[4]);
  }
  return b;
}

int32_t CAIBitRateController::SetSegmentSpeed(double speed) {
  const Lock lock(mMutex);
  // Runs before the ladder check, so the model's window takes the speed even when the method then
  // returns ME_FAILED.
  if (!mbAfterSeek) AddModelSpeed(speed);
  const int32_t kbits = Truncated(speed);
  ZudLogPrint(LOG_DEBUG, kTag, "SetSegmentSpeed, speed:%d, count:%d", kbits, mSpeeds.Count());
  if (mGearCount < 1) return ME_FAILED;
  // A negative speed marks a segment from the cache, and here it counts as 1.2 times the top
  // gear's bandwidth, unlike in the model's window. Measured speeds are multiplied in 64 bits and
  // then limited, so a huge value cannot overflow.
  AddSpeed(kbits < 0 ? Truncated(1.2 * mGears[mGearCount - 1].bandwidth)
                     : Saturated(int64_t{kbits} * kBytesPerKbit),
           speed);
  return ME_OK;
}

void CAIBitRateController::AddModelSpeed(double kbits) {
  // A segment from the cache counts like the one before it, else like the lowest gear.
  enum Origin { MEASURED, AS_BEFORE, LOWEST_GEAR, UNKNOWN } origin = MEASURED;
  // 8000 kbit/s become 1 megabyte per second.
  float megabytes = kbits * kBytesPerKbit / 1e6;
  if (kbits < 0 && mWindows.speeds.back() > 0.001f) {
    origin = AS_BEFORE;
    megabytes = mWindows.speeds.back();
  } else if (kbits < 0) {
    origin = mGears[0].bandwidth != 0 ? LOWEST_GEAR : UNKNOWN;
    megabytes = mGears[0].bandwidth / 1e6;
  }
  Append(mWindows.speeds, megabytes);
  // The speed is already stored at this point; without a valid position there is no size to derive
  // a delay from, so the delays stay as they are.
  if (mPosition < 0 || mPosition >= mRows || mCurrentGear >= kClasses) return;

  ZudLogPrint(LOG_DEBUG, kTag, "lastGearIndex is %d", mCurrentGear);
  ZudLogPrint(LOG_DEBUG, kTag, "segInfo i is %d", ClassOf(mCurrentGear));
  const float size = Cell(mPosition, ClassOf(mCurrentGear)).size;
  // Bytes over megabytes per second times 1000 give milliseconds: 600000 bytes at 1 MB/s take 600.
  // An unknown size or speed is stored as 0.
  Append(mWindows.delays, size > 0 && megabytes > 0 ? size / (megabytes * 1000) : 0);
  ZudLogPrint(LOG_DEBUG, kTag,
              "[AIABR speed callback] : index: %i, latest speed(KB/s): %f, using speed(KB/s): %f , "
              "speed cal flag: %i, file size(B): %f, duration(ms): %f ",
              mPosition, kbits / 8, megabytes * 1000, origin, size, mWindows.delays.back());
}

int32_t CAIBitRateController::StartSeek() {
  const Lock lock(mMutex);
  mbAfterSeek = mbUseStartGear = true;
  // Zeroes all five windows, so the model does not judge the new position by what came before the
  // seek.
  mWindows = {};
  return ME_OK;
}

int32_t CAIBitRateController::UpdateDownloadTimeout(bool timedOut, int32_t segment) {
  if (!timedOut) return ME_OK;
  const Lock lock(mMutex);
  CountTimeout(segment);
  // A flag, not a count: several time-outs before the next decision are handled as one.
  mbTimeoutPending = true;
  return ME_OK;
}

// Takes the first known duration from the highest quality down and turns microseconds into
// seconds; empty when no quality knows this segment.
std::optional<float> CAIBitRateController::SegmentSeconds(int32_t segment,
                                                          const char* logPrefix) const {
  for (int32_t quality = kClasses - 1; quality >= 0; --quality) {
    const int64_t duration = Cell(segment, quality).duration;
    if (duration <= 0) continue;
    ZudLogPrint(LOG_DEBUG, kTag, "%sGetPredictDownloadTimeout duration:%d, %f,%ld", logPrefix,
                segment, duration / 1e6, duration);
    return duration / 1e6f;
  }
  return std::nullopt;
}

int32_t CAIBitRateController::GetPredictDownloadTimeout(int32_t* seconds, int32_t segment,
                                                        int32_t) {
  const Lock lock(mMutex);
  const std::optional<int32_t> timeout = mTunables.timeoutScheme == 0   ? SimpleTimeout(segment)
                                         : mTunables.timeoutScheme == 1 ? HeuristicTimeout(segment)
                                                                        : ModelTimeout(segment);
  // The caller's value is left untouched on failure.
  if (!timeout) return ME_FAILED;
  *seconds = *timeout;
  return ME_OK;
}

// Three times the segment's length, but at least three usual lengths: 6 seconds give 30 and 12
// seconds give 36. With fewer than two gears there is no time-out.
std::optional<int32_t> CAIBitRateController::SimpleTimeout(int32_t segment) const {
  if (mState != State::kReady || mGearCount < 2) return std::nullopt;
  return Truncated(3 *
                   std::max<float>(SegmentSeconds(segment, "").value_or(0), kUsualSegmentSeconds));
}

std::optional<int32_t> CAIBitRateController::HeuristicTimeout(int32_t segment) {
  const Tunables& t = mTunables;
  // Cleared first, so an early return leaves no earlier time-out behind.
  mTimeouts.setting = -1;
  if (!WantsTimeout(LowestGear(), t.heuristicFactor)) return std::nullopt;
  const float duration = SegmentSeconds(segment, "").value_or(kUsualSegmentSeconds);
  int32_t timeout = std::max(Truncated(t.heuristicFactor * duration), kLeastTimeoutSeconds);
  const std::optional<int32_t> buffer = GetCurrentBufferSize();
  if (!buffer) {
    ZudLogPrint(LOG_WARNING, kTag, "GetPredictDownloadTimeout GetCurrentBufferSize failed!");
    return std::nullopt;
  }
  // The buffer may push the time-out down again, so the least value is applied a second time in
  // that branch.
  timeout = t.timeoutBelowBuffer
                ? std::max(TimeoutBelowBuffer(timeout, *buffer, t.timeoutBufferDiff),
                           kLeastTimeoutSeconds)
                : TimeoutAboveSafeBuffer(timeout, t.minSafeBuffer);
  ZudLogPrint(LOG_DEBUG, kTag, "AIBitRateController GetPredictDownloadTimeout(%d, %d)(%d)(%d, %d)",
              timeout, segment, *buffer, t.timeoutBelowBuffer, t.timeoutBufferDiff);
  return mTimeouts.setting = timeout;
}

std::optional<int32_t> CAIBitRateController::ModelTimeout(int32_t segment) {
  constexpr const char* kPrefix = "(AI)";
  const Tunables& t = mTunables;
  if (t.assignedTimeout > 0) return t.assignedTimeout;
  // -1 says that the buffer was not measured, which skips the protection further down; an empty
  // value says that measuring failed.
  std::optional<int32_t> buffer = -1;
  if (t.noTimeoutCase > 0) {
    if (!WantsTimeout(LowestGear(), t.timeoutFactor, kPrefix)) return std::nullopt;
    buffer = GetCurrentBufferSize();
  }
  if (!buffer) {
    ZudLogPrint(LOG_WARNING, kTag, "(AI)GetPredictDownloadTimeout GetCurrentBufferSize failed!");
    return std::nullopt;
  }
  const float duration = SegmentSeconds(segment, kPrefix).value_or(t.timeoutBase);
  // A 6 second segment with factor 3 gives 18, while a 2 second one gives 6 and is raised to the
  // default floor of 10.
  int32_t timeout = std::max(t.timeoutLowest, Truncated(duration * t.timeoutFactor));
  if (t.bufferProtection > 0 && *buffer >= 0)
    timeout = std::max(TimeoutBelowBuffer(timeout, *buffer, t.bufferProtection, kPrefix),
                       kLeastTimeoutSeconds);
  ZudLogPrint(LOG_DEBUG, kTag, "AIBitRateController GetPredictDownloadTimeout(%d, %d)(%d)(%d)",
              timeout, segment, *buffer, t.bufferProtection);
  return timeout;
}
