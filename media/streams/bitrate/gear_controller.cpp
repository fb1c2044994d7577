/*
 * Keeps what is known of a stream's gears, with their bandwidths, names and size ratios, and
 * answers questions about the gear in use, the segment playing and the measured speeds.
 * SetSourceInfo takes the state on from kCreated, and several answers are refused until it is
 * kReady. TakeLadder fills the gears whose ratios later scale the segment bitrates, and AcceptGear
 * switches between them. The setters and most getters lock mMutex, while helpers such as
 * TakeLadder, AcceptGear and the Answer methods take no lock of their own. Rates are kept in bytes
 * per second and divided by kBytesPerKbit on their way out.
 */
#include "media/streams/bitrate/gear_controller.h"

#include "common/osal/clock_time.h"
#include "common/osal/log_text.h"
#include "common/osal/saturated.h"
#include "common/osal/truncated.h"
#include "common/osal/zud_log.h"

namespace {
constexpr int32_t kHighestSourceType = 3;
constexpr int64_t kLeastPtsStepUs = 5000;

// The value is written on failure too, so the caller finds the negative number next to ME_FAILED.
int32_t Stored(int32_t* answer, int32_t value) {
  *answer = value;
  return value < 0 ? ME_FAILED : ME_OK;
}
}  // namespace

// Presence alone counts: an item whose value is 0 is there too.
bool HasItem(const AMessage& query, const char* name) {
  int32_t value = 0;
  return query.findInt32(name, &value);
}

CGearController::CGearController(const char* tag, const char* name, IBufferQuery* sourcer,
                                 int32_t gearCount)
    : mTag(tag), mGearCount(gearCount), mSpeeds(tag), mName(name), mpHalSourcer(sourcer) {}

void CGearController::LogEnter(const char* operation) const {
  ZudLogPrint(LOG_DEBUG, mTag, "%s Ruv Enter %s", mName, operation);
}

// The line logged is taken from `at`, because a line in this method would not tell which call was
// refused.
bool CGearController::IsReady(std::source_location at) const {
  if (mState == State::kReady) return true;
  ZudLogPrint(LOG_INFO, mTag, "%s state not ready ! LINE:%d", mName, static_cast<int>(at.line()));
  return false;
}

int32_t CGearController::PreUpdateStreamType(int32_t gear, std::string_view name) {
  // Checked against the size of the table and not against mGearCount, so a name can be set before
  // the number of gears is known. TakeLadder overwrites the names of the gears it fills.
  if (gear < 0 || gear >= kMaxGears) return ME_FAILED;
  const Lock lock(mMutex);
  mGears[gear].streamType = name;
  ZudLogPrint(LOG_INFO, mTag, "PreUpdateStreamType(%d, %s) ", gear, LogText(name).c_str());
  return ME_OK;
}

int32_t CGearController::PreUpdateGearCount(int32_t count) {
  // A count and not an index, so kMaxGears itself is allowed.
  if (count < 0 || count > kMaxGears) return ME_FAILED;
  const Lock lock(mMutex);
  mGearCount = count;
  ZudLogPrint(LOG_INFO, mTag, "PreUpdateGearCount(%d) ", count);
  return ME_OK;
}

int32_t CGearController::SetSourceInfo(bool live, int32_t sourceId, int32_t sourceType) {
  LogEnter("SetSourceInfo");
  const Lock lock(mMutex);
  // Once a source is accepted, later calls change nothing and still get ME_OK, even with bad
  // values. A refused source leaves the state as it was, so the call can be repeated.
  if (mState != State::kCreated) return ME_OK;
  if (sourceType < 0 || sourceType > kHighestSourceType || sourceId < 0) {
    ZudLogPrint(LOG_ERROR, mTag, "Soruce Info invald ! %d,%d,%d", live, sourceId, sourceType);
    return ME_FAILED;
  }
  mbLive = live;
  mSourceId = sourceId;
  mSourceType = sourceType;
  mState = State::kSourceKnown;
  ZudLogPrint(LOG_INFO, mTag, "SetSourceInfo:(%d,%d,%d), state:%d", live, sourceId, sourceType,
              static_cast<int>(mState));
  return ME_OK;
}

// Both gears are used as indexes without a check, so the caller must pass valid ones.
void CGearController::TakeLadder(const GearLadder& ladder, int32_t currentGear,
                                 int32_t referenceGear) {
  mGearCount = std::clamp(ladder.gearCount, 0, kMaxGears);
  // The ladder counts bits and the gears count bytes, so 8000000 becomes 1000000.
  const int32_t reference = ladder.bandwidth[referenceGear] / 8;
  for (int32_t i = 0; i < mGearCount; ++i) {
    Gear& gear = mGears[i];
    gear.bandwidth = ladder.bandwidth[i] / 8;
    gear.streamType = ladder.streamType[i];
    // How large a segment of this gear is next to one of the reference gear: 500000 against
    // 1000000 gives 500000.5 / 1000000, a hair above one half. Gear 0, and any gear when the
    // reference is 0, gets 1.0.
    gear.sizeRatio = i > 0 && reference > 0 ? (gear.bandwidth + 0.5) / reference : 1.0;
  }
  mCurrentGear = currentGear;
  mBandwidth = mGears[currentGear].bandwidth;
}

void CGearController::LogDescription() const {
  ZudLogPrint(LOG_INFO, mTag,
              "UpdateDescription, live:%d, id:%d, type:%d, gearCount:%d, gearIndex:%d, "
              "segmentCount:%zu, start index:%d",
              mbLive, mSourceId, mSourceType, mGearCount, mCurrentGear, ReferenceSegments().size(),
              TypeOf(mCurrentGear));
}

int32_t CGearController::SetHalSourcer(IBufferQuery* sourcer) {
  const Lock lock(mMutex);
  // Null is accepted and takes the source away; AskSourcer then has no answer.
  mpHalSourcer = sourcer;
  if (!sourcer) ZudLogPrint(LOG_INFO, mTag, "SetHalSourcer is NULL!");
  return ME_OK;
}

int32_t CGearController::SetNetCacheQueueSize(int32_t segments) {
  const Lock lock(mMutex);
  // Just a number of segments; BufferedSeconds turns it into time.
  mWaitingSegments = segments;
  ZudLogPrint(LOG_DEBUG, mTag, "GetPredictedGear, SetNetCacheueueSize:(%d)", segments);
  return ME_OK;
}

int32_t CGearController::SetCurrentGearIndex(int32_t gear) {
  if (gear < 0 || gear >= kMaxGears) return ME_FAILED;
  const Lock lock(mMutex);
  mCurrentGear = gear;
  ZudLogPrint(LOG_INFO, mTag, "GetPredictedGear, SetCurrentGearIndex:%d", gear);
  return ME_OK;
}

// Finds the segment that holds `pts`, then the gear it was loaded in, and notes its bitrate and
// bandwidth for GetPlayingSegmentProperty. A failure part of the way leaves the values noted up to
// there.
int32_t CGearController::PlayingSegment(int64_t pts) {
  const Lock lock(mMutex);
  if (!IsReady()) return ME_FAILED;
  // Time must not run backwards: an earlier pts is refused and the former values stay. The check
  // is off while the last pts is 0.
  if (mPlaying.pts > 0 && pts < mPlaying.pts) {
    ZudLogPrint(LOG_WARNING, mTag, "PlayingSegment pts input error :%ld/%ld", pts, mPlaying.pts);
    return ME_FAILED;
  }
  if (mPlaying.pts > 0 && pts - mPlaying.pts < kLeastPtsStepUs)
    ZudLogPrint(LOG_INFO, mTag, "PlayingSegment pts input warning :%ld/%ld", pts, mPlaying.pts);
  // Gear and bitrate fall back to their defaults while the bandwidth is carried over, so it is
  // still there if no segment or gear is found below.
  mPlaying = {.pts = pts, .bandwidth = mPlaying.bandwidth};

  const std::span<const SegInfo> segments = ReferenceSegments();
  int64_t end = 0;
  const auto playing = std::ranges::find_if(
      segments, [&](const SegInfo& segment) { return (end += segment.duration) > pts; });
  if (playing == segments.end()) return ME_FAILED;
  mPlaying.bitrate = ByteRate(*playing) / kBytesPerKbit;
  // Asked from the history because a segment that plays now may have been loaded before the latest
  // switch, so mCurrentGear could be wrong for it.
  const int32_t gear = mHistory.GearOf(playing - segments.begin());
  if (!IsGear(gear)) return ME_FAILED;
  mPlaying.gear = gear;
  // The segment list describes the reference gear, so the rate is scaled: 800 at a ratio of 0.5
  // becomes 400.
  mPlaying.bitrate = Truncated(mPlaying.bitrate * mGears[gear].sizeRatio);
  mPlaying.bandwidth = mGears[gear].bandwidth;
  return ME_OK;
}

// Takes the member by reference, so that it is read here under the lock and not when the arguments
// are prepared.
int32_t CGearController::Tell(int32_t* answer, const int32_t& member) const {
  const Lock lock(mMutex);
  if (!IsReady()) return ME_FAILED;
  *answer = member;
  return ME_OK;
}

int32_t CGearController::GetCurrentGearIndex() {
  const Lock lock(mMutex);
  // Answers the gear itself and no status, and does so in any state.
  return mCurrentGear;
}

int32_t CGearController::GetCurrentSegmentBitrate(int64_t* bitrate) {
  const Lock lock(mMutex);
  if (!IsReady()) return ME_FAILED;
  *bitrate = 0;
  const std::span<const SegInfo> segments = ReferenceSegments();
  // A position outside the list or an invalid gear is no failure: the answer is 0 with ME_OK. A
  // controller that is not ready leaves the caller's value untouched.
  if (mPosition < 0 || mPosition >= std::ssize(segments) || !IsGear(mCurrentGear)) return ME_OK;
  const int64_t reference = ByteRate(segments[mPosition]) / kBytesPerKbit;
  *bitrate = Truncated(reference * mGears[mCurrentGear].sizeRatio);
  return ME_OK;
}

int32_t CGearController::GetLatestSpeed(int32_t* speed) {
  const Lock lock(mMutex);
  // A negative speed is answered as 0. Tell locks mMutex again, so the mutex must let its holder
  // in a second time.
  return Tell(speed, std::max(mSpeeds.Latest(), 0) / kBytesPerKbit);
}

int32_t CGearController::GetPredictedSpeed(int32_t* speed) {
  const Lock lock(mMutex);
  return Tell(speed, mPredictedSpeed / kBytesPerKbit);
}

int32_t CGearController::GetPlayingSegmentProperty(int32_t* gear, int32_t* bandwidth,
                                                   int64_t* bitrate) {
  // One lock for all three, so that they come from the same PlayingSegment call.
  const Lock lock(mMutex);
  if (!IsReady()) return ME_FAILED;
  *gear = mPlaying.gear;
  *bandwidth = mPlaying.bandwidth;
  *bitrate = mPlaying.bitrate;
  return ME_OK;
}

int32_t CGearController::TypeOf(int32_t gear) const {
  return IsGear(gear) ? TypeIndexOfName(mGears[gear].streamType) : QUALITY_UNKNOWN;
}

int32_t CGearController::GetStreamTypeByGearIndex(int32_t gear, int32_t* streamType) {
  const Lock lock(mMutex);
  // An invalid gear becomes -1, which Stored turns into ME_FAILED.
  return Stored(streamType, IsGear(gear) ? StreamTypeOfName(mGears[gear].streamType) : -1);
}

int32_t CGearController::GetTypeIndexByGearIndex(int32_t gear, int32_t* typeIndex) {
  const Lock lock(mMutex);
  return Stored(typeIndex, TypeOf(gear));
}

int32_t CGearController::GetTypeIndexByStreamType(int32_t streamType, int32_t* typeIndex) {
  return Stored(typeIndex, TypeIndexOfStreamType(streamType));
}

// Several gears may have the same type; the lowest index wins, and -1 means that no gear has it.
int32_t CGearController::FirstGear(QualityType type, const char* name) const {
  int32_t gear = 0;
  while (gear < mGearCount && TypeOf(gear) != type) ++gear;
  if (gear == mGearCount) gear = -1;
  ZudLogPrint(LOG_VERBOSE, mTag, "Get%sResolutionGearIndex (%d)", name, gear);
  return gear;
}

int32_t CGearController::GetResolutionGearIndexByTypeIndex_EX(int32_t typeIndex) const {
  constexpr std::array kFinders{
      &CGearController::GetLDResolutionGearIndex, &CGearController::GetSDResolutionGearIndex,
      &CGearController::GetHDResolutionGearIndex, &CGearController::GetHD2ResolutionGearIndex,
      &CGearController::GetHD3ResolutionGearIndex};
  // The clamped type is itself the index, so the finders must stand in the order of the types from
  // QUALITY_LD to QUALITY_HD3. A type beyond either end is treated as the nearest one.
  const int32_t gear = (this->*kFinders[std::clamp<int32_t>(typeIndex, QUALITY_LD, QUALITY_HD3)])();
  ZudLogPrint(LOG_VERBOSE, mTag, "GetResolutionGearIndexByTypeIndex_EX (%d, %d)", typeIndex, gear);
  return gear;
}

bool CGearController::HasLDResolution() const {
  const bool has = GetLDResolutionGearIndex() >= 0;
  ZudLogPrint(LOG_VERBOSE, mTag, "HasLDResolution (%d)", has);
  return has;
}

// Empty just when there is no sourcer. A query that fails is logged and answers what the message
// holds, which is 0 unless the sourcer has changed it.
std::optional<int32_t> CGearController::AskSourcer(const char* item, const char* what) const {
  if (!mpHalSourcer) {
    ZudLogPrint(LOG_WARNING, mTag, "mpHalSourcer is NULL, please check !");
    return std::nullopt;
  }
  int32_t milliseconds = 0;
  AMessage query;
  // The item goes in with 0 to name what is asked for, and the answer is read back from the same
  // message.
  query.setInt32(item, milliseconds);
  if (mpHalSourcer->GetBufferInfo(&query) != ME_OK)
    ZudLogPrint(LOG_WARNING, mTag, "Query %s size failed!", what);
  query.findInt32(item, &milliseconds);
  return milliseconds;
}

// Adds what the sourcer has buffered to the segments still waiting. With 12500 ms queued and 3
// segments of 4 seconds, that is 12 + 12 = 24.
std::optional<int32_t> CGearController::BufferedSeconds(float secondsPerWaitingSegment) const {
  const std::optional<int32_t> queued = AskSourcer("buffer duration", "current buffer");
  if (!queued) return std::nullopt;
  const int32_t cached = Truncated(mWaitingSegments * secondsPerWaitingSegment);
  // Summed in 64 bits, since two large 32-bit values could overflow before Saturated brings the
  // sum back into range.
  const int32_t seconds = Saturated(int64_t{*queued} / 1000 + cached);
  ZudLogPrint(LOG_DEBUG, mTag, "GetCurrentBufferSize size(%d,%d,%d,%d)", seconds, *queued, cached,
              mWaitingSegments);
  return seconds;
}

// A timeout makes sense just when there is a lower gear to fall back to, so fewer than two gears
// or a gear already at the lowest say no. A factor of 0 says no as well.
bool CGearController::WantsTimeout(int32_t lowestGear, float factor, const char* logPrefix) const {
  if (mState != State::kReady || mGearCount < 2) return false;
  if (mCurrentGear <= lowestGear) {
    ZudLogPrint(LOG_DEBUG, mTag, "%sGetPredictDownloadTimeout gear is lowest(%d, %d)", logPrefix,
                mCurrentGear, lowestGear);
    return false;
  }
  if (factor == 0)
    ZudLogPrint(LOG_DEBUG, mTag, "%sGetPredictDownloadTimeout factor is zero", logPrefix);
  return factor != 0;
}

// Lets a download end at least `margin` before the buffer runs out: a timeout of 10 with a buffer
// of 12 and a margin of 3 becomes 9. A buffer smaller than the margin gives a negative result.
int32_t CGearController::TimeoutBelowBuffer(int32_t timeout, int32_t buffer, int32_t margin,
                                            const char* logPrefix) const {
  if (timeout <= buffer - margin) return timeout;
  ZudLogPrint(LOG_DEBUG, mTag,
              "%sGetPredictDownloadTimeout  timeout large then curBuf(%d, %d, %d)!", logPrefix,
              timeout, buffer, margin);
  return buffer - margin;
}

int32_t CGearController::TimeoutAboveSafeBuffer(int32_t timeout, int32_t safeBuffer) const {
  // Raises a timeout of 3 to a safe buffer of 5. Compared as unsigned numbers, a negative timeout
  // counts as very large and is returned unchanged.
  if (static_cast<uint32_t>(timeout) >= static_cast<uint32_t>(safeBuffer)) return timeout;
  ZudLogPrint(LOG_DEBUG, mTag,
              "GetPredictDownloadTimeout  timeout large then min safe size(%d, %d)!", timeout,
              safeBuffer);
  return safeBuffer;
}

void CGearController::AddSpeed(int32_t bytesPerSecond, double measuredKbits) {
  mSpeeds.Add(bytesPerSecond);
  // Without a positive measurement the recent speeds stay as they are, so a 0 does not pull down
  // their mean. The measurement is converted to bytes, the unit of the other speeds.
  if (measuredKbits > 0) mRecentSpeeds.Add(Truncated(measuredKbits * kBytesPerKbit));
}

int64_t CGearController::SinceFirstPrediction() const {
  // 0 as long as no prediction has been made.
  return mFirstPredictionMs ? SteadyMs() - *mFirstPredictionMs : 0;
}

void CGearController::CountTimeout(int32_t segment) {
  // The segment and the time are those of the latest timeout, while the count adds up.
  mTimeouts.segment = segment;
  ++mTimeouts.count;
  mTimeouts.sinceStartMs = SinceFirstPrediction();
}

void CGearController::CountDecision(int32_t gear, int32_t lowestGear) {
  // Gear 0 counts as lowest whatever lowestGear is, and any higher gear starts over: with a lowest
  // gear of 1, the gears 1, 0, 2, 1 give 1, 2, 0, 1.
  mCounts.lowestInARow = gear == lowestGear || gear == 0 ? mCounts.lowestInARow + 1 : 0;
}

void CGearController::AcceptGear(int32_t gear) {
  // Recorded before mCurrentGear is overwritten, as the history is given the old gear too. The
  // gear indexes the table unchecked and must be valid.
  mHistory.Record(mPosition, gear, mCurrentGear);
  mCurrentGear = gear;
  mBandwidth = mGears[gear].bandwidth;
}

// The keys are the contract with whoever reads the message, so a renamed key is lost to its
// reader. Speeds and the bitrate are converted to kbit, but the variance goes out as it was
// calculated.
void CGearController::AnswerSwitchInfo(AMessage* info) const {
  info->setInt32("current_chunk_speed", mSpeeds.Latest() / kBytesPerKbit);
  info->setInt32("current_chunk_avg_speed", mSpeeds.CalcMeanSpeed() / kBytesPerKbit);
  info->setInt32("current_chunk_variance", mSpeeds.CalcVarianceSpeed());
  info->setInt32("predict_chunk_bitrate", mPredictedBitrate / kBytesPerKbit);
  info->setInt32("predict_chunk_speed", mPredictedSpeed / kBytesPerKbit);
  info->setInt32("abrGearImpairmentCount", mCounts.loadings);
  info->setInt32("abrTimeoutIndex", mTimeouts.segment);
  info->setInt32("abrTimeoutCount", mTimeouts.count);
  info->setInt64("abrTimeoutDurationFromStart", mTimeouts.sinceStartMs);
  info->setInt32("abrTimeoutCurrentSetting", mTimeouts.setting);
  info->setInt32("abrChangeGearNumber", mCounts.changes);
  info->setInt32("abrChangeGearOnSeekNumber", mCounts.changesSinceSeek);
}

// Reading resets nothing, so the counts are totals and not the change since the last query.
void CGearController::AnswerCounts(AMessage* info) const {
  info->setInt32("bwe_gear_count", mGearCount);
  info->setInt32("bwe_upgear_count", mCounts.ups);
  info->setInt32("bwe_downgear_count", mCounts.downs);
  info->setInt32("bwe_adaptive_count", mCounts.results);
  info->setInt32("bwe_real_adaptive_count", mCounts.realChanges);
  info->setInt32("bwe_adaptive_wrong_count", mCounts.wrongSwitches);
  info->setInt32("predict_wrong_count", mCounts.wrongSpeeds);
  ZudLogPrint(LOG_INFO, mTag, "QueryInfo LINE:%d, info(%d,%d,%d,%d,%d,%d,%d)", __LINE__, mGearCount,
              mCounts.ups, mCounts.downs, mCounts.results, mCounts.realChanges,
              mCounts.wrongSwitches, mCounts.wrongSpeeds);
}

// Gears are answered as quality types and not as indexes. A negative lowestType leaves the
// caller's lowestGear as it was, and the mean speed is not converted to kbit here.
void CGearController::AnswerImpairment(AbrImpairmentInfo* info, int32_t lowestType) const {
  info->currentGear = TypeOf(mCurrentGear);
  if (lowestType >= 0) info->lowestGear = lowestType;
  info->availableLowestGear = TypeOf(0);
  info->lowestGearSegments = mCounts.lowestInARow;
  info->windowMinimum = mRecentBuffers.Minimum();
  info->averageSpeed = mRecentSpeeds.Mean();
}
