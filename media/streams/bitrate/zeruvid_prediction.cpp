/*
 * Picks the quality gear for the next segment from measured speed, buffer level and cached
 * segments. GetPredictedGear holds the lock and refreshes the predicted speed and bitrate, then
 * Choose tries the modes in a fixed order: fixed gear, timeout, fast start, seek, buffer only,
 * fast change and the normal balance. A mode yields a gear together with the method that explains
 * it, and the gear is range checked before it reaches the caller. The modes share state that
 * outlives one prediction: the timeout, seek and start records, and the fastStart tunable, which
 * several of them switch off.
 */
#include "common/osal/clock_time.h"
#include "common/osal/zud_log.h"
#include "media/rezav/config/config.h"
#include "media/streams/bitrate/zeruvid_controller.h"

// The caller's own gear comes in through the pointer, and the choice is written back only on
// ME_OK. A call that fails in Choose has still advanced spanMs and sinceChange, but not count.
int32_t CZeruvidController::GetPredictedGear(int32_t* gear, int32_t segment) {
  LogEnter("GetPredictedGear");
  const Lock lock(mMutex);
  if (!IsReady()) return ME_FAILED;
  if (mGearCount < 2) {
    ++mCounts.lowestInARow;
    return ME_FAILED;
  }
  const int64_t now = SteadyMs();
  // The first call has no earlier time and adds 0. Calls at 1000, 1400 and 2000 ms add 0, 400 and
  // 600.
  mPredictions.spanMs += now - mPredictions.lastMs.value_or(now);
  mPredictions.lastMs = now;
  if (!mFirstPredictionMs) mFirstPredictionMs = now;
  // Must precede the choice, because it may lower mCurrentGear, from which the modes start.
  CheckStartGear();

  // Raised before Choose runs, so the test in GearUpUnlessKept already includes this prediction.
  ++mPredictions.sinceChange;
  mLast.method = METHOD_NONE;
  mLast.checkedBuffer = false;
  mPredictedSpeed = GetPredictSpeed();
  mPredictedBitrate = GetPredictBitrate(segment, *gear);
  ZudLogPrint(LOG_DEBUG, kTag, "GetPredictedGear, Predict Speed:%d, bitrate:%d", mPredictedSpeed,
              mPredictedBitrate);
  std::optional<Choice> choice = Choose(*gear, segment);
  if (!choice) return ME_FAILED;

  // A gear outside the list becomes "stay where we are" with its own method, and the call still
  // succeeds.
  if (!IsGear(choice->gear)) choice = {mCurrentGear, METHOD_OUT_OF_RANGE};
  // Rises only once a choice exists, so failed predictions use up no fast start rounds. With
  // fastStartMaxCount 4, fast start can serve counts 0 to 3.
  ++mPredictions.count;
  mLast.method = choice->method;
  *gear = choice->gear;
  LogPrediction(*gear, segment);
  CountDecision(*gear, LowestGear());
  if (*gear < mCurrentGear) mPredictions.wentDown = true;
  return ME_OK;
}

// The first measured speed may show that the start gear was too bold.
void CZeruvidController::CheckStartGear() {
  // Since count rises only on success, this check can repeat until a first prediction succeeds.
  if (mPredictions.count > 0 || !mTunables.preloadSelectStart || mCacheSegments > 0 ||
      mSpeeds.Latest() <= 0)
    return;
  const int32_t before = mCurrentGear;
  const int32_t gear = WithinAllowedGears(GetBestGearBySpeed());
  // This may only lower the gear. The start type must move with it, because ChooseAtLowBuffer
  // looks the start gear up by type.
  if (TypeOf(gear) >= 0 && gear < mCurrentGear) {
    mCurrentGear = gear;
    mStart.type = TypeOf(gear);
    mStart.method = START_LOWERED;
  }
  ZudLogPrint(LOG_INFO, kTag, "Change gear in start abr check:(%d,%d)(%d,%d)(%d)(%d)", before,
              TypeOf(before), gear, TypeOf(gear), mSpeeds.Latest(), mStart.method);
}

// The first mode that applies wins, so the order of the tests is their priority. An empty result
// makes the whole prediction fail.
std::optional<CZeruvidController::Choice> CZeruvidController::Choose(int32_t callersGear,
                                                                     int32_t segment) {
  const std::optional<int32_t> buffer = GetCurrentBufferSize();
  if (mTunables.usingFixedGear) {
    // This gear skips the lowest and highest type limits; only the range check in GetPredictedGear
    // still applies.
    const int32_t gear = GetResolutionGearIndexByTypeIndex(mTunables.fixedType);
    ZudLogPrint(LOG_DEBUG, kTag,
                "GetPredictedGear,using fixed gear. gear(%d, %d, %d), gearCount(%d)", mCurrentGear,
                mTunables.fixedType, gear, mGearCount);
    return Choice{gear, METHOD_FIXED};
  }
  if (mTunables.usingTimeoutLogic == 1 && mTimedOut.on) return ChooseAfterTimeout();
  mLast.fastMode = false;
  // An unknown buffer counts as empty here and in seek, whereas the fast change and normal modes
  // refuse to go on without one.
  if (mTunables.fastStart == 1 && mPredictions.count < mTunables.fastStartMaxCount)
    return ChooseFastStart(buffer.value_or(0));
  // Seek mode needs at least one result. A seek before that is dropped and the prediction goes on
  // as usual.
  if (mSeek.on && mCounts.results > 0) return ChooseInSeek(buffer.value_or(0));
  if (mSeek.on) {
    EndSeek();
    ZudLogPrint(LOG_DEBUG, kTag, "GetPredictedGear, doSeek at start");
  }
  // Has to come before the modes below, which weigh bitrates against this speed. The mean put in
  // its place does not bring them back; the buffer alone decides.
  if (mPredictedSpeed <= 0) {
    mPredictedSpeed = mSpeeds.CalcMeanSpeed();
    ZudLogPrint(
        LOG_DEBUG, kTag,
        "GetPredictedGear, Predict Speed:%d. GetPredictSpeed failed, we predict by buffer only.",
        mPredictedSpeed);
    return ChooseByBufferOnly(METHOD_NO_SPEED);
  }

  if (mTunables.disableAdaptSpeed)
    ZudLogPrint(LOG_DEBUG, kTag, "GetPredictedGear disalbe GetSafeBufferRange");
  else
    GetSafeBufferRange();
  if (!buffer || *buffer < 0) {
    ZudLogPrint(LOG_WARNING, kTag, "GetPredictedGear %s",
                buffer ? "Current buffer has no data, it may happen at very start or loading."
                       : "GetCurrentBufferSize failed!");
    return std::nullopt;
  }
  if (mTunables.fastChange == 1) return ChooseFastChange(*buffer);
  return ChooseNormally(callersGear, segment, *buffer);
}

CZeruvidController::Choice CZeruvidController::ChooseAfterTimeout() {
  ZudLogPrint(LOG_DEBUG, kTag, "GetPredictedGear,in timeout logic. gearCount(%d)", mGearCount);
  // The round that ends the mode still returns the lowest gear, so timeoutKeepCount 2 gives three
  // such predictions.
  if (++mTimedOut.round > mTunables.timeoutKeepCount) {
    mTimedOut.on = false;
    mTimedOut.round = 0;
  }
  EndSeek();
  // Written to the tunable itself, so fast start stays off after the timeout mode ends, until the
  // tunable is set again.
  mTunables.fastStart = 0;
  return {LowestGear(), METHOD_TIMEOUT};
}

CZeruvidController::Choice CZeruvidController::ChooseFastStart(int32_t buffer) {
  EndSeek();
  mLast.fastMode = true;
  const bool fromCache = mCacheSegments > 0;
  Choice choice{mCurrentGear, fromCache ? METHOD_FAST_START_CACHE : METHOD_FAST_START_NETWORK};
  if (fromCache) {
    // Cached segments allow one step up without looking at speed or buffer.
    if (IsGear(mCurrentGear + 1) && mTunables.fastStartInNetCache == 1) ++choice.gear;
  } else {
    // Once the line has fallen short, the gear follows it downwards only.
    const int32_t best = GetBestGearBySpeed();
    // The flag is not cleared here. If best is 1 at gear 3, gear 1 is chosen; a later best of 4 at
    // gear 1 still gives 1.
    if (best < mCurrentGear) mStart.fastStartLimited = true;
    choice.gear = mStart.fastStartLimited ? std::min(best, mCurrentGear) : best;
  }
  ZudLogPrint(LOG_DEBUG, kTag, "GetPredictedGear,Fast Start Playing in %s(%d, %d, %d, %d)",
              fromCache ? "cache" : "network", mCurrentGear, choice.gear, mPredictions.count,
              mTunables.fastStartMaxCount);
  if (!fromCache) {
    choice = GuardBuffer(choice, buffer, mTunables.startNeeds, METHOD_FAST_START_VERY_LOW,
                         METHOD_FAST_START_LOW);
    // GuardBuffer changes the method only when it overrides the gear, so a different method means
    // the buffer was short.
    if (choice.method != METHOD_FAST_START_NETWORK) mStart.fastStartLimited = true;
    if (choice.method == METHOD_FAST_START_VERY_LOW) mTunables.fastStart = 0;
  }
  // Comes after the guard so that the guard's gear obeys the type limits too.
  return Clamped(choice, METHOD_FAST_START_RAISED, METHOD_FAST_START_CAPPED);
}

CZeruvidController::Choice CZeruvidController::ChooseInSeek(int32_t buffer) {
  ZudLogPrint(LOG_DEBUG, kTag,
              "GetPredictedGear, doSeek (speed:%d, current index:%d, keep count:%d)",
              mPredictedSpeed, mCurrentGear, mSeek.predictions);
  const int32_t type = mTunables.seekType;
  int32_t gear = mCurrentGear;
  // Both special seek types keep the current gear here. For other types, a gear fixed for this
  // seek takes precedence over the type lookup.
  if (type != kSeekKeepsType && type != kSeekGoesBySpeed)
    gear = mSeek.fixedGear >= 0 ? mSeek.fixedGear : GetResolutionGearIndexByTypeIndex(type);
  mLast.checkedBuffer = true;
  const Choice choice = GuardBuffer({gear, METHOD_SEEK}, buffer, mTunables.seekNeeds,
                                    METHOD_SEEK_VERY_LOW, METHOD_SEEK_LOW);
  // With seekKeepMaxCount 3 the fourth prediction ends the seek, yet still returns the seek choice
  // made above.
  if (++mSeek.predictions > mTunables.seekKeepMaxCount || choice.method == METHOD_SEEK_VERY_LOW)
    EndSeek();
  return choice;
}

CZeruvidController::Choice CZeruvidController::ChooseFastChange(int32_t buffer) {
  mLast.fastMode = true;
  const int32_t safe = mTunables.fastChangeSafeBuffer;
  Choice choice{mCurrentGear, METHOD_FAST_CHANGE_CACHE};
  if (mCacheSegments == 0)
    choice = ChooseFastChangeBySpeed(buffer);
  else if (IsGear(mCurrentGear + 1) && mTunables.fastChangeInNetCache == 1)
    ++choice.gear;
  // Placed after both branches, so a short buffer overrides even a held gear or a step up from
  // cache. The method keeps naming the branch taken.
  if (buffer < safe) choice.gear = LowestGear();
  ZudLogPrint(LOG_DEBUG, kTag, "GetPredictedGear,fast change gear in %s(%d, %d, %d, %d, %d)",
              mCacheSegments > 0 ? "cache" : "network", mCurrentGear, choice.gear, buffer, safe,
              choice.method);
  return Clamped(choice, METHOD_FAST_CHANGE_RAISED, METHOD_FAST_CHANGE_CAPPED);
}

CZeruvidController::Choice CZeruvidController::ChooseFastChangeBySpeed(int32_t buffer) {
  const ZeruvidTunables& t = mTunables;
  const int32_t best = GetBestGearBySpeed();
  if (best < mCurrentGear) {
    // A slower line does not force a drop while the buffer is above timeoutSafeBuffer. With 20
    // set, a buffer of 25 holds the gear and 20 lets it fall.
    const bool held =
        t.downGearWhenBufferLess == 1 && t.timeoutSafeBuffer > 0 && buffer > t.timeoutSafeBuffer;
    return held ? Choice{mCurrentGear, METHOD_FAST_CHANGE_HELD}
                : Choice{best, METHOD_FAST_CHANGE_NETWORK};
  }
  if (buffer < t.fastChangeSafeBuffer) return {mCurrentGear, METHOD_FAST_CHANGE_NETWORK};
  // A gear that had to be left too often is not tried again.
  int32_t gear = best;
  // Walks down from best but never below the current gear. With maxDownGearCount 2, current gear 1
  // and best 3, three downs on gear 3 lead to gear 2. A limit of 0 turns this off.
  while (gear > mCurrentGear && t.maxDownGearCount > 0 && mGears[gear].downs > t.maxDownGearCount)
    --gear;
  return {gear, gear == best ? METHOD_FAST_CHANGE_NETWORK : METHOD_FAST_CHANGE_AVOIDED};
}

std::optional<CZeruvidController::Choice> CZeruvidController::ChooseByBufferOnly(
    SwitchMethod method) {
  if (const std::optional<int32_t> gear = GetPredictGearByBufferOnly())
    return Choice{*gear, method};
  ZudLogPrint(LOG_WARNING, kTag, "GetPredictedGear GetPredictGearByLatestSpeed failed!");
  return std::nullopt;
}

std::optional<int32_t> CZeruvidController::GetPredictGearByBufferOnly() {
  const std::optional<int32_t> buffer = GetCurrentBufferSize();
  if (!buffer) {
    ZudLogPrint(LOG_WARNING, kTag, "GetPredictGearByBufferOnly get current buffer failed !");
    return std::nullopt;
  }
  // Both limits belong to the middle range. A negative buffer can arrive from the no-speed path
  // and counts as low.
  const bool low = *buffer < mTunables.minSafeBuffer;
  const bool high = *buffer > mTunables.maxSafeBuffer;
  int32_t gear = mCurrentGear;
  // Without bufferOnlyMethod the gear follows the bandwidth list; with it, a configured type
  // decides, and -1 keeps the current gear.
  if (!mTunables.bufferOnlyMethod)
    gear = low ? 0 : high ? mGearCount - 1 : GearAtBufferFraction(*buffer);
  else if (const int32_t type = mTunables.bufferOnlyTypes[low ? 0 : high ? 2 : 1]; type != -1)
    gear = GetResolutionGearIndexByTypeIndex(type);
  ++mPredictions.byBufferOnly;
  gear = Clamped({gear, METHOD_NONE}, METHOD_NONE, METHOD_NONE).gear;
  ZudLogPrint(LOG_DEBUG, kTag,
              "GetPredictGearByBufferOnly  BufferSize:%d, GearIndex:%d, Bandwidth:%d, method:%d",
              *buffer, gear, mGears[gear].bandwidth, mTunables.bufferOnlyMethod);
  return gear;
}

// The gear that stands in the range of the bandwidths where the buffer stands in the safe range.
int32_t CZeruvidController::GearAtBufferFraction(int32_t buffer) const {
  const float least = mGears[0].bandwidth;
  const float range = mGears[mGearCount - 1].bandwidth - least;
  // Equal bandwidths at both ends would make the fractions below divide by zero.
  if (range == 0) return 0;
  const float safeRange = std::max(mTunables.maxSafeBuffer - mTunables.minSafeBuffer, 1);
  // For a safe range of 10 to 50, a buffer of 30 gives 0.5. Bandwidths 500, 1000 and 2500 stand at
  // 0, 0.25 and 1, so gear 1 is chosen. The search expects bandwidths to rise with the gear.
  const float filled = (buffer - mTunables.minSafeBuffer) / safeRange;
  const auto fraction = [&](int32_t gear) { return (mGears[gear].bandwidth - least) / range; };
  int32_t gear = 0;
  while (IsGear(gear + 1) && fraction(gear + 1) <= filled) ++gear;
  ZudLogPrint(LOG_DEBUG, kTag,
              "GetPredictGearByBufferOnly  curBufFactor:%f, bandwidthFactor:%f selectIndex:%d",
              filled, fraction(gear), gear);
  return gear;
}

std::optional<CZeruvidController::Choice> CZeruvidController::ChooseNormally(int32_t callersGear,
                                                                             int32_t segment,
                                                                             int32_t buffer) {
  mRecentBuffers.Add(buffer);
  mLast.buffer = buffer;
  mLast.upFactor = GetUpGearFactor();
  mLast.downFactor = GetDownGearFactor();
  if (mpConfig) mpConfig->SetFloat("zeruvid cur up gear factor", mLast.upFactor);
  // A negative factor marks a failed calculation and must not reach the speed comparisons.
  if (mLast.upFactor < 0 || mLast.downFactor < 0) {
    ZudLogPrint(LOG_WARNING, kTag, "GetPredictedGear calc gear factor failed!");
    return ChooseByBufferOnly(METHOD_NO_FACTORS);
  }
  // Kept for BalanceBuffer and StepUp, which ask for this segment's bitrate at other gears.
  mPosition = segment;
  mLast.bufferChange = {};
  // In the start phase, enough cached segments bypass the low buffer branch and go straight to
  // balancing.
  const bool fromCache = InStartPhase() && mTunables.usingFastDownload == 1 &&
                         mCacheSegments >= mTunables.fastDownloadCount;
  if (fromCache) {
    ZudLogPrint(LOG_DEBUG, kTag, "GetPredictedGear fast download from extcache(%d, %d, %d)",
                mCacheSegments, mTunables.fastDownloadCount, buffer);
  } else if (static_cast<uint32_t>(buffer) < static_cast<uint32_t>(mTunables.minSafeBuffer)) {
    return ChooseAtLowBuffer(callersGear, buffer);
  }
  return Clamped({BalanceBuffer(buffer), fromCache ? METHOD_NORMAL_FROM_CACHE : METHOD_NORMAL},
                 METHOD_NORMAL_RAISED, METHOD_NORMAL_CAPPED);
}

CZeruvidController::Choice CZeruvidController::ChooseAtLowBuffer(int32_t callersGear,
                                                                 int32_t buffer) {
  // A caller already at gear 0 stays there, even if LowestGear is higher.
  Choice choice{callersGear == 0 ? 0 : LowestGear(), METHOD_BUFFER_LOW};
  if (InStartPhase()) {
    mLast.checkedBuffer = true;
    choice = GuardBuffer({GetResolutionGearIndexByTypeIndex(mStart.type), METHOD_START_GEAR},
                         buffer, mTunables.startNeeds, METHOD_START_VERY_LOW, METHOD_START_LOW);
    if (choice.method == METHOD_START_VERY_LOW) mTunables.fastStart = 0;
  }
  ZudLogPrint(LOG_DEBUG, kTag, "GetPredictedGear buffer is low, select(%d)", choice.gear);
  return choice;
}

// Aims at the gear that leaves the buffer as it is, but goes up by one gear at most.
int32_t CZeruvidController::BalanceBuffer(int32_t buffer) {
  const int32_t change = CalcDiffBufAfterPredict(mCurrentGear, 1, false);
  mbStatisticsReady = true;
  int32_t best = mCurrentGear;
  // The 64-bit type keeps std::abs and the sums below from overflowing. Ties go to the later gear:
  // with gear 1 current and changes of 6, 3 and -3, the loop ends on gear 2.
  int64_t bestChange = change;
  for (int32_t gear = 0; gear < mGearCount; ++gear) {
    const int64_t other = mLast.bufferChange[gear] = CalcDiffBufAfterPredict(gear, 1, false);
    if (std::abs(other) > std::abs(bestChange)) continue;
    best = gear;
    bestChange = other;
  }
  // The test against downFactor below needs the bitrate of best, not of the caller's gear.
  mPredictedBitrate = GetPredictBitrate(mPosition, best);

  const auto staysSafe = [&](int64_t by) { return buffer + by > mTunables.minSafeBuffer; };
  // Staying would drain the buffer to the minimum or below. With buffer 12, minimum 10 and change
  // -4, 8 is too low, but a best change of -1 leaves 11 and best is considered. A drop here may
  // span several gears and skips the speed test.
  if (change < 0 && !staysSafe(change)) {
    if (!staysSafe(bestChange)) {
      ZudLogPrint(LOG_DEBUG, kTag, "GetPredictedGear Buffer is low, select low gear");
      return LowestGear();
    }
    ZudLogPrint(LOG_DEBUG, kTag, "GetPredictedGear LINE:%d, change from %d to %d.", __LINE__,
                mCurrentGear, best);
    if (best <= mCurrentGear) return best;
    return MayShiftUp(buffer) ? GearUpUnlessKept() : mCurrentGear;
  }
  if (best > mCurrentGear) return StepUp(buffer);
  if (best == mCurrentGear) {
    if (change >= 0)
      ZudLogPrint(LOG_DEBUG, kTag,
                  "GetPredictedGear Current gear is most suitable, no need upgear.");
    else
      ZudLogPrint(LOG_DEBUG, kTag,
                  "GetPredictedGear Current gear is most suitable, no need downgear. %d", best);
    return best;
  }
  // Staying is not urgent to avoid here, so the drop must pass a speed test. At speed 2000 and
  // factor 0.8, a bitrate of 1500 for best keeps the gear, while 1700 lets it drop.
  if (mPredictedSpeed * mLast.downFactor > mPredictedBitrate) {
    ZudLogPrint(LOG_DEBUG, kTag,
                "GetPredictedGear LINE:%d, Current gear is no need change. %d,%d,%d,%f", __LINE__,
                mCurrentGear, mPredictedBitrate, mPredictedSpeed, mLast.downFactor);
    return mCurrentGear;
  }
  ZudLogPrint(LOG_DEBUG, kTag, "GetPredictedGear LINE:%d, change from %d to %d. %d,%d,%f", __LINE__,
              mCurrentGear, best, mPredictedBitrate, mPredictedSpeed, mLast.downFactor);
  return best;
}

int32_t CZeruvidController::StepUp(int32_t buffer) {
  const int32_t next = mCurrentGear + 1;
  // Replaces the bitrate of best, which may lie several gears up, with that of the single step
  // tested below.
  mPredictedBitrate = GetPredictBitrate(mPosition, next);
  if (!MayShiftUp(buffer)) return mCurrentGear;
  // A positive difference makes the step harder. Factor 1.2 less 0.3 gives 0.9, so speed 3000
  // admits a bitrate of 2500 but not 2800.
  if (const float diff = CalcUpGearFactorDiff(next); diff > 0) {
    ZudLogPrint(LOG_DEBUG, kTag, "GetPredictedGear LINE:%d, upGearFactor(%d, %f, %f)", __LINE__,
                next, mLast.upFactor, diff);
    mLast.upFactor = std::max(mLast.upFactor - diff, 0.0f);
  }
  return mPredictedBitrate > mPredictedSpeed * mLast.upFactor ? mCurrentGear : GearUpUnlessKept();
}

bool CZeruvidController::MayShiftUp(int32_t buffer) const {
  if (IsCanUpGear(mCurrentGear + 1, buffer)) return true;
  ZudLogPrint(LOG_DEBUG, kTag, "GetPredictedGear LINE:%d, index (%d, %d, %d) dont can up gear",
              __LINE__, mCurrentGear, mCurrentGear + 1, buffer);
  return false;
}

int32_t CZeruvidController::GearUpUnlessKept() const {
  // With maxGearKeep 3 the first step up comes when sinceChange reaches 4. Both callers have
  // already found a higher best gear, so the next gear exists.
  return mPredictions.sinceChange > mTunables.maxGearKeep ? mCurrentGear + 1 : mCurrentGear;
}

// The step down counts from the current gear, not from the proposed one. With needs of 5 and 10,
// current gear 3 and lowest gear 1, a reduced buffer of 4 gives gear 1, 7 gives gear 2, and 12
// leaves the choice alone.
CZeruvidController::Choice CZeruvidController::GuardBuffer(Choice choice, int32_t buffer,
                                                           ZeruvidTunables::NeededBuffer needs,
                                                           SwitchMethod veryLow, SwitchMethod low) {
  const int32_t reduced = ReducedBuffer(buffer);
  if (reduced < needs.low) return {LowestGear(), veryLow};
  if (reduced < needs.mid && mCurrentGear > 0)
    return {std::max(mCurrentGear - 1, LowestGear()), low};
  return choice;
}

CZeruvidController::Choice CZeruvidController::Clamped(Choice choice, SwitchMethod raised,
                                                       SwitchMethod capped) {
  // Limits are compared as types, not gear indexes, and a gear with a negative type is not raised.
  if (const int32_t type = TypeOf(choice.gear); type >= 0 && type < mTunables.lowestType)
    choice = {LowestGear(), raised};
  // Applied last, so the cap wins if the two limits conflict.
  if (mTunables.highestType >= 0 && TypeOf(choice.gear) > mTunables.highestType)
    choice = {GetResolutionGearIndexByTypeIndex(mTunables.highestType), capped};
  return choice;
}

// Applies the limits to gear indexes, for callers that have no method to report; the cap wins here
// as well.
int32_t CZeruvidController::WithinAllowedGears(int32_t gear) {
  gear = std::max(gear, LowestGear());
  if (mTunables.highestType < 0) return gear;
  return std::min(gear, GetResolutionGearIndexByTypeIndex(mTunables.highestType));
}

void CZeruvidController::LogPrediction(int32_t gear, int32_t segment) const {
  std::string changes;
  // In this code only the normal mode refreshes these changes, the buffer and the factors, so
  // after other modes the log may show older values.
  for (int32_t i = 0; i < mGearCount; ++i) changes += ' ' + std::to_string(mLast.bufferChange[i]);
  ZudLogPrint(
      LOG_INFO, kTag,
      "GetPredictedGear seq:%d gear:%d(%d)->%d(%d) method:%d buffer:%d safe:%d-%d changes:%s "
      "speed:%d,%d bitrate:%d factors:%.2f,%.2f seek:%d,%d keep:%d time:%ld count:%d,%d "
      "cache:%d,%d cap:%d fast start:%d,%d",
      segment, mCurrentGear, TypeOf(mCurrentGear), gear, TypeOf(gear), mLast.method, mLast.buffer,
      mTunables.minSafeBuffer, mTunables.maxSafeBuffer, changes.c_str(), mSpeeds.Latest(),
      mPredictedSpeed, mPredictedBitrate, mLast.upFactor, mLast.downFactor, mSeek.on,
      mSeek.predictions, mPredictions.sinceChange, mPredictions.spanMs, mPredictions.count,
      mCounts.results, mCacheSegments, mWaitingSegments, mTunables.highestType, mTunables.fastStart,
      mTunables.fastStartMaxCount);
}
