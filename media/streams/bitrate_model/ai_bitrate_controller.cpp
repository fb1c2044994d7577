/*
 * Builds the model-driven gear controller, loads its segment tables and answers queries about
 * gears, bitrates and counts. The configuration is read once, in create, before a description
 * arrives. UpdateMasterDescription then files the variants' segments by quality in mColumns,
 * brings in the ladder and sets the ready state that the bitrate getters wait for. Lookups go from
 * a gear to its quality through ClassOf and on to a segment through Cell. The public methods here
 * that read or change tables and counts take mMutex, and the private lookups rely on their caller
 * holding it.
 */
#include "media/streams/bitrate_model/ai_bitrate_controller.h"

#include "common/osal/clock_time.h"
#include "common/osal/truncated.h"
#include "common/osal/zud_log.h"
#include "media/rezav/config/config.h"

std::unique_ptr<CAIBitRateController> CAIBitRateController::create(IBufferQuery* sourcer,
                                                                   ZudGeneralConfig* config) {
  std::unique_ptr<CAIBitRateController> controller(new CAIBitRateController(sourcer));
  controller->LogEnter("create");
  // Without tuning groups the defaults in Tunables stand. The two readers set different fields, so
  // neither depends on running first.
  if (const auto* env = Query<IConfigEnvContext>(config)) {
    controller->ReadHeuristicTunables(*env);
    controller->ReadTunables(*env);
  }
  return controller;
}

CAIBitRateController::CAIBitRateController(IBufferQuery* sourcer)
    : CGearController(kTag, "AIBasedABR", sourcer, kClasses), mCreatedMs(SteadyMs()) {}

CAIBitRateController::~CAIBitRateController() {
  LogEnter("~CAIBitRateController");
  ZudLogPrint(LOG_INFO, kTag, "~AIBitRateController done.");
}

void CAIBitRateController::ReadHeuristicTunables(const TuningGroups& groups) {
  if (const auto g = groups.GetZeruvidValue3()) {
    ZudLogPrint(LOG_INFO, kTag,
                "AIBitRate GetZeruvidValue3 %d, %d, %d, %f, %d, %d, %d, %d, %f, %f, %d, %d, %d, %d",
                g->minSafeBuffer, g->maxSafeBuffer, g->disableAdaptSpeed,
                g->adaptSpeedMaxSafeBufferFactor, g->adaptSpeedMinSafeBufferDiff,
                g->minSafeBufferLowValue, g->maxMinSafeBufferDiff, g->segmentSpeedCount,
                g->lightShakeVariance, g->seriousShakeVariance, g->bufferBaseAdaptMethod,
                g->bufferBaseLowGearIndex, g->bufferBaseSafeGearIndex, g->bufferBaseHighGearIndex);
    // The low value is a floor: a minSafeBuffer of 5 with a low value of 10 is taken as 10.
    // HeuristicTimeout uses the result when timeoutBelowBuffer is 0.
    TakeGiven(mTunables.minSafeBuffer, std::max(g->minSafeBuffer, g->minSafeBufferLowValue));
  }
  if (const auto g = groups.GetZeruvidValue4()) {
    ZudLogPrint(LOG_INFO, kTag, "AIBitRate GetZeruvidValue4 %d, %d, %d, %d, %f, %f, %f, %f",
                g->nextSegmentSpeedCount, g->nextDownloadSpeedCount, g->startPlayGearIndex,
                g->seekGearIndex, g->sdLoadingFactorStep, g->hdLoadingFactorStep,
                g->hd2LoadingFactorStep, g->hd3LoadingFactorStep);
    // The start type comes from the group, but the seek type is fixed to QUALITY_SD; the group's
    // seekGearIndex goes to the log alone.
    SetStartSeekGearIndexBoundary(g->startPlayGearIndex, QUALITY_SD);
  }
  if (const auto g = groups.GetZeruvidValue5()) {
    ZudLogPrint(LOG_INFO, kTag, "AIBitRate GetZeruvidValue5 %f,%d, %d, %d, %f",
                g->downloadTimeoutFactor, g->usingTimeoutLogic, g->timeoutLogicKeepCount,
                g->maxDurationInStart, g->lastSpeedFactor);
    // Kept apart from timeoutFactor, which ReadTunables fills: this one serves HeuristicTimeout,
    // the other ModelTimeout.
    TakeGiven(mTunables.heuristicFactor, g->downloadTimeoutFactor);
  }
  if (const auto g = groups.GetZeruvidValue6()) {
    ZudLogPrint(LOG_INFO, kTag, "AIBitRate GetZeruvidValue6 %d,%d, %d, %d, %d",
                g->usingTimeoutLessThanBuffer, g->timeoutLessThanBufferDiff, g->usingDownGearPunish,
                g->seekKeepMaxCount, g->seekGearSelectWhenGearKeep);
    TakeGiven(mTunables.timeoutBelowBuffer, g->usingTimeoutLessThanBuffer);
    TakeGiven(mTunables.timeoutBufferDiff, g->timeoutLessThanBufferDiff);
  }
}

void CAIBitRateController::ReadTunables(const TuningGroups& groups) {
  if (const auto g = groups.GetAIBitRateConfig()) {
    ZudLogPrint(LOG_INFO, kTag,
                "AIBitRate GetAIBitRateControlValue %d,%d, %d, %d, %f, %d, %d, %d, %d, %d, %f",
                g->timeoutScheme, g->lowestTimeout, g->baseTimeout, g->bufferTimeoutProtection,
                g->timeoutFactor, g->lowestGear, g->assignedTimeout, g->hasNoTimeoutCase,
                g->timeoutEffectScheme, g->usingNetCacheState, g->meanSegmentDuration);
    TakeGiven(mTunables.timeoutScheme, g->timeoutScheme);
    TakeGiven(mTunables.timeoutLowest, g->lowestTimeout);
    TakeGiven(mTunables.timeoutBase, g->baseTimeout);
    TakeGiven(mTunables.bufferProtection, g->bufferTimeoutProtection);
    TakeGiven(mTunables.timeoutFactor, g->timeoutFactor);
    TakeGiven(mTunables.lowestType, g->lowestGear);
    TakeGiven(mTunables.assignedTimeout, g->assignedTimeout);
    TakeGiven(mTunables.noTimeoutCase, g->hasNoTimeoutCase);
    TakeGiven(mTunables.timeoutEffect, g->timeoutEffectScheme);
    TakeGiven(mTunables.usingNetCache, g->usingNetCacheState);
    TakeGiven(mTunables.segmentMeanDuration, g->meanSegmentDuration);
  }
  if (const auto g = groups.GetABRImpairmentConfig()) {
    ZudLogPrint(LOG_INFO, kTag, "GetABRImpairmentConfigValue %d,%d,%d,%d,,%d", g->collectionEnable,
                g->thresholdAfterStart, g->thresholdAfterSeek, g->segmentCountThreshold,
                g->bufferThreshold);
    // A negative count leaves the window at the length it has. AskModel feeds mRecentBuffers.
    if (g->segmentCountThreshold >= 0) mRecentBuffers.SetLength(g->segmentCountThreshold);
    if (g->segmentCountForAvgSpeed >= 0) mRecentSpeeds.SetLength(g->segmentCountForAvgSpeed);
  }
}

void CAIBitRateController::SetStartSeekGearIndexBoundary(int32_t startType, int32_t seekType) {
  TakeGiven(mTunables.startType, startType);
  mTunables.seekType = seekType;
  ZudLogPrint(LOG_INFO, kTag, "GetPredictedGear,SetStartSeekGearIndexBoundary(%d,%d)",
              mTunables.startType, seekType);
}

int32_t CAIBitRateController::UpdateDescription(const SourceDescription* source) {
  // currentGear is passed on as the gear to begin with, so it has to lie within the source's own
  // gear count.
  if (!source || source->currentGear < 0 || source->currentGear >= source->gearCount) {
    ZudLogPrint(LOG_INFO, kTag, "UpdateDescription pInfo is NULL !");
    return ME_FAILED;
  }
  // A single source is treated as a master with one variant, so both kinds of description share
  // one path.
  const MasterDescription master{*source, {*source}};
  return UpdateMasterDescription(&master, source->currentGear);
}

int32_t CAIBitRateController::UpdateMasterDescription(const MasterDescription* master,
                                                      int32_t gear) {
  LogEnter("UpdateMasterDescription");
  if (!master || master->variants.empty() || gear < 0 || gear >= kMaxGears) {
    ZudLogPrint(LOG_WARNING, kTag, "UpdateMasterDescriptions pInfo is NULL !");
    return ME_FAILED;
  }
  const Lock lock(mMutex);
  // The first description wins: a later one is answered with ME_OK but changes nothing, so the
  // columns stay as they were for the controller's lifetime.
  if (mState == State::kReady) {
    ZudLogPrint(LOG_DEBUG, kTag, "UpdateMasterDescriptions has got source info.");
    return ME_OK;
  }
  // The first variant sets the number of segments for all columns.
  mRows = master->variants[0].segments.size();
  // Walks qualities and variants together, and next moves on only at a match, so variants must
  // come in ascending quality. With types 1 and 2, column 0 keeps gear -1 while columns 1 and 2
  // get gears 0 and 1. A variant that matches no remaining quality ends the filling, as those
  // after it are not reached.
  for (int32_t quality = 0, next = 0; quality < kClasses && next < std::ssize(master->variants);
       ++quality) {
    const SourceDescription& variant = master->variants[next];
    if (TypeIndexOfName(variant.streamType[std::clamp(variant.currentGear, 0, kMaxGears - 1)]) !=
        quality)
      continue;
    mColumns[quality] = {next++, variant.segments};
    // Shorter variants are padded with unknown cells and longer ones cut, so that each filled
    // column has mRows cells.
    mColumns[quality].cells.resize(mRows, kNoCell);
  }
  TakeLadder(*master, gear, 0);
  for (int32_t i = 0; i < mGearCount; ++i) {
    ZudLogPrint(LOG_INFO, kTag,
                "UpdateMasterDescription BandwidthInfo, index:%d, band:%d, ratio:%f", i,
                mGears[i].bandwidth, mGears[i].sizeRatio);
  }
  mHistory = {};
  // Set after the columns and the ladder are in place, since IsReady lets the getters use them.
  mState = State::kReady;
  LogDescription();
  return ME_OK;
}

// Searches the columns for the one that holds this gear. The test for a negative gear matters
// because unfilled columns hold -1, and a search for -1 would otherwise find one of them.
int32_t CAIBitRateController::ClassOf(int32_t gear) const {
  const auto found = std::ranges::find(mColumns, gear, &Column::gear);
  return gear < 0 || found == mColumns.end() ? -1 : found - mColumns.begin();
}

// Takes the -1 of ClassOf and segments out of range, giving kNoCell for both, so callers can chain
// the two lookups unchecked. The quality must be below kClasses.
SegInfo CAIBitRateController::Cell(int32_t segment, int32_t quality) const {
  if (quality < 0 || segment < 0 || segment >= std::ssize(mColumns[quality].cells)) return kNoCell;
  return mColumns[quality].cells[segment];
}

// The span points into the column of the current gear and is empty when that gear has none.
std::span<const SegInfo> CAIBitRateController::ReferenceSegments() const {
  const int32_t quality = ClassOf(mCurrentGear);
  return quality < 0 ? std::span<const SegInfo>() : mColumns[quality].cells;
}

// The mean segment duration is handed on only when usingNetCache is exactly 1. If there is no
// result, decisions and queries count the buffer as 0, while the time-out methods that need it
// give up.
std::optional<int32_t> CAIBitRateController::GetCurrentBufferSize() const {
  return BufferedSeconds(mTunables.usingNetCache == 1 ? mTunables.segmentMeanDuration : 0);
}

// A negative lookup result becomes gear 0, so the answer can index the ladder once it is loaded.
// GetPredictedGear calls this with the lock already held, so mMutex must let its own thread in
// again.
int32_t CAIBitRateController::GetResolutionGearIndexByTypeIndex(int32_t typeIndex) {
  const Lock lock(mMutex);
  const int32_t gear = std::max(GetResolutionGearIndexByTypeIndex_EX(typeIndex), 0);
  ZudLogPrint(LOG_VERBOSE, kTag, "GetResolutionGearIndexByTypeIndex (%d, %d)", typeIndex, gear);
  return gear;
}

// Answers with the gear's ladder bandwidth whether or not the segment's size is known; the cell
// only decides what is logged. -1 means not ready, a segment past the end or an unknown gear.
int32_t CAIBitRateController::GetPredictBitrate(int32_t segment, int32_t gear) const {
  if (!IsReady()) return -1;
  if (segment >= mRows || !IsGear(gear)) {
    ZudLogPrint(LOG_INFO, kTag, "Params check failed ! %d,%d", segment, gear);
    return -1;
  }
  if (const SegInfo cell = Cell(segment, ClassOf(gear)); ByteRate(cell) > 0) {
    ZudLogPrint(LOG_DEBUG, kTag, "GetPredictBitrate: %d,%d,%d,%ld,%ld,%f", segment, gear, cell.size,
                cell.duration, ByteRate(cell), mGears[gear].sizeRatio);
  } else {
    ZudLogPrint(LOG_DEBUG, kTag, "GetPredictBitrate failed !");
  }
  return mGears[gear].bandwidth;
}

int32_t CAIBitRateController::GetSegmentBitrate(int32_t segment) {
  const Lock lock(mMutex);
  if (!IsReady()) return -1;
  // The bitrate is that of the gear the history holds for this segment, not of the current gear; a
  // segment without one gives -1.
  const int32_t gear = mHistory.GearOf(segment);
  if (segment >= mRows || gear < 0) {
    ZudLogPrint(LOG_DEBUG, kTag, "Params check failed ! segIndex: %d", segment);
    return -1;
  }
  if (!IsGear(gear)) {
    ZudLogPrint(LOG_WARNING, kTag, "gear check failed ! %d,%d", gear, mGearCount);
    return -1;
  }
  const SegInfo cell = Cell(segment, ClassOf(gear));
  // With no usable rate for the segment, the gear's bandwidth stands in for it.
  if (ByteRate(cell) == 0) {
    ZudLogPrint(LOG_DEBUG, kTag, "GetSegmentBitrate failed !");
    return mGears[gear].bandwidth;
  }
  ZudLogPrint(LOG_DEBUG, kTag, "GetSegmentBitrate: %d,%d,%d,%ld,%ld,%f", segment, gear, cell.size,
              cell.duration, ByteRate(cell), mGears[gear].sizeRatio);
  // The segment's own rate is scaled by the gear's ratio: 100000 with a ratio of 1.5 gives 150000.
  return Truncated(ByteRate(cell) * mGears[gear].sizeRatio);
}

int32_t CAIBitRateController::UpdateGearSwitchResult(int32_t gear, bool success) {
  LogEnter("UpdateGearSwitchResult");
  const Lock lock(mMutex);
  // A failed switch counts as staying. From gear 2, a success with gear 1 adds one each to downs,
  // results and realChanges, while a failure adds one to results alone.
  if (!success) gear = mCurrentGear;
  mCounts.ups += gear > mCurrentGear;
  mCounts.downs += gear < mCurrentGear;
  if (success && gear == mCurrentGear)
    ZudLogPrint(LOG_WARNING, kTag, "UpdateGearSwitchResult switch same gear ! %d,%d", gear,
                mCurrentGear);
  if (!IsGear(gear)) {
    ZudLogPrint(LOG_WARNING, kTag, "UpdateGearSwitchResult wrong param! %d", gear);
    return ME_FAILED;
  }
  if (gear < mCurrentGear)
    ZudLogPrint(LOG_INFO, kTag, "UpdateGearSwitchResult has down gear before. %d,%d", gear,
                mCurrentGear);
  ++mCounts.results;
  mCounts.realChanges += gear != mCurrentGear;
  AcceptGear(gear);
  ZudLogPrint(LOG_DEBUG, kTag,
              "UpdateGearSwitchResult, result:%s, switch(%d,%d,%d,%d), speed(%d,%d)",
              success ? "true" : "false", mCounts.results, mCounts.realChanges, mCounts.ups,
              mCounts.downs, mSpeeds.Latest(), mPredictedSpeed);
  return ME_OK;
}

int32_t CAIBitRateController::NotifyLoading() {
  const Lock lock(mMutex);
  // Loading right after a seek is not held against the gear. The flag falls with the next decision
  // that succeeds.
  if (mbAfterSeek) return ME_FAILED;
  ++mCounts.loadings;
  ++mGears[mCurrentGear].loadings;
  ZudLogPrint(LOG_INFO, kTag,
              "AIBitRateController NotifyLoading( time: %ld, total:%d, for this gear: %d, gear: "
              "%d, duration: %ld)",
              SteadyMs() - mCreatedMs, mCounts.loadings, mGears[mCurrentGear].loadings,
              mCurrentGear, SinceFirstPrediction());
  return ME_OK;
}

int32_t CAIBitRateController::QueryInfo(AMessage* info) {
  const Lock lock(mMutex);
  // If both items are present the switch info is answered; with neither, the message is left as it
  // is and the result is still ME_OK.
  if (HasItem(*info, "switch gear info")) {
    AnswerSwitchInfo(info);
    info->setInt32("current_buffer_in_ms", GetCurrentBufferSize().value_or(0));  // seconds
  } else if (HasItem(*info, "BA count info")) {
    AnswerCounts(info);
  }
  return ME_OK;
}

int32_t CAIBitRateController::GetImpairmentInfo(AbrImpairmentInfo* info) {
  const Lock lock(mMutex);
  if (mGearCount == 0) return ME_FAILED;
  // Marks fields for which this controller has no value. The assignment below resets the whole
  // structure except lowestGear and switchMethod, which are read from the caller's copy before it
  // is overwritten.
  constexpr int32_t kNotKept = -2;
  *info = {.lowestGear = info->lowestGear,
           .switchMethod = info->switchMethod,
           .previousDownloadGear = 0,
           .startGearMethod = 0,
           .startGearIndex = mTunables.startType,
           .previousSwitchMethod = kNotKept,
           .seekGearIndex = kNotKept};
  AnswerImpairment(info, mTunables.lowestType);
  return ME_OK;
}
