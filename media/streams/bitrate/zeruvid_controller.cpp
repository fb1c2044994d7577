/*
 * Picks the gear that playback starts with and reports the controller's state to the statistics.
 * The start is kept as a quality type in mStart: Construct sets it from the tunables,
 * UpdateUPSCost may replace it, and a gear from UpdateUPSStartGear overrides both once it is
 * applied. UpdateDescription then takes the ladder, limits the type and turns it into a gear
 * index, so cost and start gear must arrive before it to affect that choice. Methods that lock
 * call others that lock again, so the mutex has to be recursive.
 */
#include "media/streams/bitrate/zeruvid_controller.h"

#include "common/osal/log_text.h"
#include "common/osal/truncated.h"
#include "common/osal/zud_log.h"
#include "media/rezav/config/config.h"

namespace {
// Limits in milliseconds for what the sourcer reports. The full mark has no lower limit of its
// own, as it must at least reach the high one: 10000 and 200000 pass.
constexpr int32_t kLeastHighBufferMs = 3000;
constexpr int32_t kMostHighBufferMs = 30000;
constexpr int32_t kMostFullBufferMs = 600000;
}  // namespace

std::unique_ptr<CZeruvidController> CZeruvidController::create(IBufferQuery* sourcer,
                                                               ZudGeneralConfig* config) {
  std::unique_ptr<CZeruvidController> controller(new CZeruvidController(sourcer, config));
  controller->LogEnter("create");
  // The conditional builds a new unique_ptr, so the move has to be written out. On failure the
  // controller is destroyed here and the caller gets null.
  return controller->Construct() == ME_OK ? std::move(controller) : nullptr;
}

CZeruvidController::CZeruvidController(IBufferQuery* sourcer, ZudGeneralConfig* config)
    : CGearController(kTag, "Zeruvid", sourcer, 1), mpConfig(config) {}

// The tunables are read before the sample count and the window lengths are taken from them;
// without an IConfigEnvContext their defaults hold. A last played type of 0 is QUALITY_LD and
// still counts as known.
int32_t CZeruvidController::Construct() {
  if (GetBufferSettingValue() != ME_OK) {
    ZudLogPrint(LOG_ERROR, kTag, "GetBufferSettingValue failed !");
    return ME_FAILED;
  }
  if (const auto* env = Query<IConfigEnvContext>(mpConfig)) mTunables.Read(*env);
  mSpeeds.SetCount(mTunables.speedSamples);
  mRecentBuffers.SetLength(mTunables.recentBuffers);
  mRecentSpeeds.SetLength(mTunables.recentSpeeds);
  const bool continues = mTunables.lastPlayedType >= 0;
  mStart.type = continues ? mTunables.lastPlayedType : mTunables.startType;
  mStart.method = continues ? START_LAST_PLAYED : START_DEFAULT;
  return ME_OK;
}

int32_t CZeruvidController::GetBufferSettingValue() const {
  LogEnter("GetBufferSettingValue");
  // A missing low mark fails at once, but its value is only logged. A missing high or full mark
  // becomes 0 and fails the range check below.
  const std::optional<int32_t> low = AskSourcer("buffer low duration", "buffer low");
  if (!low) return ME_FAILED;
  const int32_t high = AskSourcer("buffer high duration", "buffer high").value_or(0);
  const int32_t full = AskSourcer("buffer full duration", "buffer full").value_or(0);
  const bool valid = high >= kLeastHighBufferMs && high <= kMostHighBufferMs && full >= high &&
                     full <= kMostFullBufferMs;
  ZudLogPrint(LOG_INFO, kTag, "GetBufferSettingValue %d,%d,%d,%d", *low, high, full, valid);
  if (!valid) ZudLogPrint(LOG_ERROR, kTag, "Buffer value invald ! %d,%d,%d", *low, high, full);
  return valid ? ME_OK : ME_FAILED;
}

int32_t CZeruvidController::UpdateUPSCost(int32_t milliseconds) {
  const Lock lock(mMutex);
  const ZeruvidTunables& t = mTunables;
  const int32_t before = mStart.type;
  if (milliseconds > 0 && t.enableUpsCost) {
    // A start type of HD2 or better survives a cost that would otherwise lower it. With type 3 and
    // a cost between upsCostForHd2 and upsCostForHd, the type stays 3 instead of falling to
    // QUALITY_HD. The comparison is strict, so a cost equal to upsCostForHd is not kept and gives
    // QUALITY_HD.
    const bool keep = before >= QUALITY_HD2 && t.gearContinue == 1 && milliseconds < t.upsCostForHd;
    mStart.method = keep ? START_LAST_PLAYED_KEPT : START_UPS_COST;
    // The first limit that the cost doesn't exceed wins, so the limits must rise from HD3 to HD
    // for each step to be reachable.
    mStart.type = keep                              ? before
                  : milliseconds <= t.upsCostForHd3 ? QUALITY_HD3
                  : milliseconds <= t.upsCostForHd2 ? QUALITY_HD2
                  : milliseconds <= t.upsCostForHd  ? QUALITY_HD
                                                    : QUALITY_SD;
  }
  ZudLogPrint(LOG_INFO, kTag,
              "GetPredictedGear,UpdateUPSCost(%d, %d),gear(%d, %d), flag(%d,%d)(%d)", milliseconds,
              t.upsCostForHd, before, mStart.type, t.enableUpsCost, t.gearContinue, mStart.method);
  return ME_OK;
}

int32_t CZeruvidController::UpdateUPSStartGear(int32_t gear) {
  const Lock lock(mMutex);
  // Zero or less withdraws a gear given earlier. The value is only stored here and takes effect in
  // ApplyUPSStartGear.
  mStart.upsGear = gear > 0 ? gear : -1;
  ZudLogPrint(LOG_INFO, kTag, "GetPredictedGear,UpdateUPSStartGear(%d, %d)", gear, mStart.upsGear);
  return ME_OK;
}

// The play information counts its gears from 1.
int32_t CZeruvidController::UpsGearIndexMapMasterGearIndex(int32_t upsGear) const {
  // A gear of 3 gives QUALITY_HD, and 9 is cut to QUALITY_HD3, so HD4 and the HDR types can't be
  // reached this way.
  const int32_t type = std::clamp<int32_t>(upsGear - 1, QUALITY_LD, QUALITY_HD3);
  ZudLogPrint(LOG_INFO, kTag, "UpsGearIndexMapMasterGearIndex(%d, %d, %d)(%d)", upsGear,
              QUALITY_LD + 1, QUALITY_HD3 + 1, type);
  return type;
}

void CZeruvidController::ApplyUPSStartGear() {
  // Without a gear from the play information, the type and method set earlier stand.
  if (mStart.upsGear < 1) return;
  mStart.type = UpsGearIndexMapMasterGearIndex(mStart.upsGear);
  mStart.method = START_UPS_GEAR;
  ZudLogPrint(LOG_INFO, kTag, "GetPredictedGear,ApplyUPSStartGear(%d, %d)", mStart.upsGear,
              mStart.type);
}

void CZeruvidController::ApplyStartGearIndex() {
  // Has to come first, so that the limits below also hold for a gear from the play information.
  ApplyUPSStartGear();
  const int32_t before = mStart.type;
  const int32_t topType = TypeOf(mGearCount - 1);
  // Unsigned, so that a limit of -1 is none.
  const uint32_t raised = std::max<uint32_t>(before, mTunables.lowestType);
  // The upper limits are applied last and win over the lower one: with a lowest type of 3 and a
  // ladder that ends at 2, the result is 2. A highest type of -1 becomes the largest unsigned
  // value and limits nothing.
  mStart.type = std::min(raised, std::min<uint32_t>(mTunables.highestType, topType));
  ZudLogPrint(LOG_INFO, kTag, "ApplyStartGearIndex(%d, %d, %d)(%d,%d,%d)(%d)", before, mStart.type,
              mStart.upsGear, mTunables.lowestType, mTunables.highestType, topType, mStart.method);
}

int32_t CZeruvidController::GetStartGearIndex() {
  const Lock lock(mMutex);
  ApplyStartGearIndex();
  return GetResolutionGearIndexByTypeIndex(mStart.type);
}

// Falls back from the wanted type to the lowest allowed one and then to gear 0, so the answer is
// never negative and can serve as an index.
int32_t CZeruvidController::GetResolutionGearIndexByTypeIndex(int32_t typeIndex) {
  const Lock lock(mMutex);
  int32_t gear = GetResolutionGearIndexByTypeIndex_EX(typeIndex);
  if (gear < 0) {
    ZudLogPrint(LOG_DEBUG, kTag,
                "GetResolutionGearIndexByTypeIndex fail using LowestGearIndex(%d, %d)", typeIndex,
                mTunables.lowestType);
    gear = GetResolutionGearIndexByTypeIndex_EX(mTunables.lowestType);
  }
  if (gear < 0) {
    ZudLogPrint(LOG_DEBUG, kTag, "GetResolutionGearIndexByTypeIndex fail using 0(%d, %d)",
                typeIndex, gear);
    gear = 0;
  }
  ZudLogPrint(LOG_VERBOSE, kTag, "GetResolutionGearIndexByTypeIndex (%d, %d)", typeIndex, gear);
  return gear;
}

int32_t CZeruvidController::UpdateDescription(const SourceDescription* source) {
  LogEnter("UpdateDescription");
  // The pointer is tested before its fields. The bound also holds when a source claims more gears
  // than the arrays have room for.
  if (!source || source->currentGear < 0 ||
      source->currentGear >= std::min(source->gearCount, kMaxGears)) {
    ZudLogPrint(LOG_INFO, kTag, "UpdateDescription pInfo is NULL !");
    return ME_FAILED;
  }
  const Lock lock(mMutex);
  // Only the first description that succeeds is taken; later ones get ME_OK and change nothing, so
  // playback keeps its ladder and gear.
  if (mState == State::kReady) {
    ZudLogPrint(LOG_DEBUG, kTag, "UpdateDescription has got source info.");
    return ME_OK;
  }
  if (SetSourceInfo(source->live, source->sourceId, source->sourceType) != ME_OK) {
    ZudLogPrint(LOG_ERROR, kTag, "UpdateDescription SetSourceInfo failed !");
    return ME_FAILED;
  }
  ZudLogPrint(LOG_INFO, kTag, "UpdateDescription currentGearIndex:%d,%d", mCurrentGear,
              source->currentGear);
  // Must precede the calls to TypeOf and GetStartGearIndex, which work on the ladder stored here.
  // The source's current gear is also the reference for the size ratios.
  TakeLadder(*source, source->currentGear, source->currentGear);
  std::vector<int32_t> types;
  for (int32_t i = 0; i < mGearCount; ++i) {
    types.push_back(TypeOf(i));
    ZudLogPrint(LOG_INFO, kTag,
                "UpdateDescription BandwidthInfo, index:%d, band:%d, ratio:%f, streamtype:%s", i,
                mGears[i].bandwidth, mGears[i].sizeRatio, LogText(mGears[i].streamType).c_str());
  }
  // Replaces the gear that the source named with the one chosen from mStart.
  mCurrentGear = GetStartGearIndex();
  ZudLogPrint(LOG_INFO, kTag, "Start Player Gear Index:(%d,%d,%d)（%d）(%d)", mStart.type,
              mTunables.lowestType, mGearCount, mStart.upsGear, mCurrentGear);
  mLadderKind = ClassifyLadder(types);
  ZudLogPrint(LOG_INFO, kTag, "StreamTtypeCodeTest:%d", mLadderKind);

  mHistory = {};
  mSegInfoQueue = source->segments;
  // ByteRate answers 0 for a segment without a size, so an estimate is filled in. Microseconds
  // times bytes per second are divided by 1e6, in double because the product can get large.
  for (SegInfo& segment : mSegInfoQueue) {
    if (segment.size == 0)
      segment.size = Truncated(double(segment.duration) * mGears[0].bandwidth / 1e6);
  }
  // Set only after all steps succeeded, so a description that was refused earlier can be followed
  // by another.
  mState = State::kReady;
  LogDescription();
  return ME_OK;
}

// The phase ends only when both limits are exceeded. With a maxGearKeep of 3, the third result is
// still inside and the fourth is outside, provided the time span has also run out.
bool CZeruvidController::InStartPhase() const {
  return mCounts.results <= mTunables.maxGearKeep ||
         mPredictions.spanMs <= mTunables.maxDurationInStartMs;
}

int32_t CZeruvidController::QueryInfo(AMessage* info) {
  const Lock lock(mMutex);
  // The item in the message selects the answer, which is written into the same message. If both
  // items are present, the switch information wins; with neither, the message stays as it is and
  // the result is still ME_OK.
  if (HasItem(*info, "switch gear info")) {
    AnswerSwitchInfo(info);
    info->setInt32("current_speed_shake_level", mLast.shake);
    // Those who read the next four know that none of them is in milliseconds.
    info->setInt32("current_buffer_in_ms", mLast.buffer);
    info->setInt32("safehold_buffer_in_ms", mPredictions.byBufferOnly);
    info->setInt32("maxBufferInMs", mTunables.maxSafeBuffer);
    info->setInt32("minBufferInMs", mTunables.minSafeBuffer);
    info->setFloat("abrGearSwitchUpFactor", mLast.upFactor);
    info->setFloat("abrGearSwitchDwonFactor", mLast.downFactor);
    info->setInt32("abrSwitchID", mPredictions.count);
    info->setInt32("abrSwitchMethod", mLast.method);
    info->setInt64("abrDurationFromStart", mPredictions.spanMs);
  } else if (HasItem(*info, "BA count info")) {
    AnswerCounts(info);
    info->setInt32("start_gear_method", mStart.method);
    // Despite the item's name this is a quality type, after the limits once ApplyStartGearIndex
    // has run, and not an index into the ladder.
    info->setInt32("start_gear_index", mStart.type);
    info->setInt32("stream_type_code", mLadderKind);
  }
  return ME_OK;
}

int32_t CZeruvidController::GetImpairmentInfo(AbrImpairmentInfo* info) {
  const Lock lock(mMutex);
  // Without gears there is nothing to report, and info is left untouched.
  if (mGearCount == 0) return ME_FAILED;
  AnswerImpairment(info, mTunables.lowestType);
  info->switchMethod = mLast.method;
  info->currentGearSegments = mSegments.atThisGear;
  info->timeoutFlag = mTimedOut.lastSegment;
  info->previousDownloadTime = mSegments.previousSeconds;
  info->currentDownloadTime = mSegments.lastSeconds;
  info->segmentsFromStart = mSegments.sinceStart;
  info->segmentsFromSeek = mSegments.sinceSeek;
  // Gears are reported as quality types, because the same index means different qualities on
  // different ladders.
  info->previousDownloadGear = TypeOf(mSegments.previousGear);
  info->startGearMethod = mStart.method;
  info->startGearIndex = mStart.type;
  // A constant here, so readers learn nothing about earlier switches from this field.
  info->previousSwitchMethod = METHOD_NONE;
  info->seekGearIndex = TypeOf(mSeek.gear);
  return ME_OK;
}
