/*
 * Keeps the state and interface of a rule-based gear chooser. For each segment the owner reports
 * the download speed through SetSegmentSpeed, asks GetPredictedGear for a gear and hands the
 * outcome to UpdateGearSwitchResult, in that order, since the choice rests on the speed and the
 * result is judged against the choice. Seeks, stalls and timeouts are reported by calls of their
 * own, which leave marks in the grouped state below for later calls to read. The private estimates
 * take no lock, so the public method that uses them has to hold mMutex.
 */
#pragma once

#include "media/streams/bitrate/gear_controller.h"
#include "media/streams/bitrate/zeruvid_tunables.h"

// Why a gear was chosen, for the statistics.
enum SwitchMethod : int32_t {
  // The values count on from -1, so METHOD_FIXED is 0 and METHOD_SEEK_BY_SPEED is 26, the number
  // that GetSeekGearBySpeed spells out in its log text. An entry put in the middle would shift all
  // that follow it and change what the statistics mean.
  METHOD_NONE = -1,
  METHOD_FIXED,
  METHOD_TIMEOUT,
  METHOD_SEEK,
  METHOD_NO_SPEED,
  METHOD_NO_FACTORS,
  METHOD_BUFFER_LOW,
  METHOD_START_GEAR,
  METHOD_NORMAL,
  METHOD_NORMAL_FROM_CACHE,
  METHOD_NORMAL_RAISED,
  METHOD_DURING_SEEK,
  METHOD_NORMAL_CAPPED,
  METHOD_FAST_START_CACHE,
  METHOD_FAST_START_NETWORK,
  METHOD_FAST_START_RAISED,
  METHOD_FAST_START_CAPPED,
  METHOD_FAST_CHANGE_CACHE,
  METHOD_FAST_CHANGE_NETWORK,
  METHOD_FAST_CHANGE_RAISED,
  METHOD_FAST_CHANGE_CAPPED,
  METHOD_FAST_CHANGE_AVOIDED,
  METHOD_FAST_CHANGE_HELD,
  METHOD_SEEK_VERY_LOW,
  METHOD_SEEK_LOW,
  METHOD_FAST_START_VERY_LOW,
  METHOD_FAST_START_LOW,
  METHOD_SEEK_BY_SPEED,
  METHOD_START_VERY_LOW,
  METHOD_START_LOW,
  METHOD_OUT_OF_RANGE,
};

enum StartGearMethod : int32_t {
  START_DEFAULT,
  START_LAST_PLAYED,
  START_UPS_COST,
  START_UPS_GEAR,
  START_LAST_PLAYED_KEPT,
  START_LOWERED,
};

// Chooses gears by rules: from the last download speeds, the sizes of the coming segments and the
// seconds that are buffered. Inside, speeds and bitrates are bytes per second.
class CZeruvidController : public CGearController {
 public:
  static constexpr const char* kTag = "ZeruvidController";

  // Null when the sourcer's buffer settings make no sense. The configuration may be null.
  static std::unique_ptr<CZeruvidController> create(IBufferQuery* sourcer,
                                                    ZudGeneralConfig* config);

  int32_t UpdateUPSCost(int32_t milliseconds) override;
  int32_t UpdateUPSStartGear(int32_t gear) override;
  int32_t GetStartGearIndex() override;
  int32_t UpdateDescription(const SourceDescription* source) override;
  int32_t UpdateMasterDescription(const MasterDescription*, int32_t) override { return ME_OK; }

  // The caller's gear goes in through `gear` and the chosen one comes out of it.
  int32_t GetPredictedGear(int32_t* gear, int32_t segment) override;
  int32_t UpdateGearSwitchResult(int32_t gear, bool success) override;
  bool CurrentBufferGreaterThanMaxSafeBuffer() override;
  bool GetSyncChangeGear() override;
  // On ME_FAILED `seconds` is left as it was, so the result has to be checked before the value is
  // used.
  int32_t GetPredictDownloadTimeout(int32_t* seconds, int32_t segment,
                                    int32_t variantCount) override;
  int32_t GetSegmentBitrate(int32_t segment) override;
  bool GetBufferMonitorSatus(int32_t bufferedSeconds) override;
  // Takes kilobits per second, unlike the bytes that are kept inside. A negative speed says that
  // the segment came from the cache.
  int32_t SetSegmentSpeed(double speed) override;
  int32_t UpdateDownloadTimeout(bool timedOut, int32_t segment) override;

  int32_t StartSeek() override;
  int32_t GetSeekFixedGearIndex(int32_t typeIndex) override;
  int32_t GetSeekGearBySpeed(int32_t gear) override;
  int32_t SetCurrentGearIndex(int32_t gear) override;
  int32_t SetSwitchMethod(int32_t method) override;
  int32_t SetSeekGear(int32_t gear) override;

  int32_t NotifyLoading() override;
  int32_t QueryInfo(AMessage* info) override;
  int32_t GetImpairmentInfo(AbrImpairmentInfo* info) override;
  int32_t GetResolutionGearIndexByTypeIndex(int32_t typeIndex) override;

 protected:
  CZeruvidController(IBufferQuery* sourcer, ZudGeneralConfig* config);

 private:
  // A gear travels with the SwitchMethod that explains it, so a guard or clamp that replaces the
  // gear can replace the reason too.
  struct Choice {
    int32_t gear;
    int32_t method;
  };
  // How unsteady the speeds are, judged by GetPredictSpeed from their deviation against their
  // mean. SHAKE_SERIOUS goes together with a predicted speed of -1.
  enum Shake : int32_t { SHAKE_NONE, SHAKE_LIGHT, SHAKE_SERIOUS };

  // This is a view into the vector, so it must not be kept across a change of mSegInfoQueue.
  std::span<const SegInfo> ReferenceSegments() const override { return mSegInfoQueue; }

  // zeruvid_controller.cpp: the start.
  int32_t Construct();
  int32_t GetBufferSettingValue() const;
  void ApplyStartGearIndex();
  void ApplyUPSStartGear();
  int32_t UpsGearIndexMapMasterGearIndex(int32_t upsGear) const;
  bool InStartPhase() const;
  // Looked up at each call, so it follows a change of lowestType.
  int32_t LowestGear() { return GetResolutionGearIndexByTypeIndex(mTunables.lowestType); }

  // zeruvid_estimates.cpp: what the decisions rest on. Numbers are -1 when they can't be told.
  int32_t GetSegmentSize(int32_t segment) const;
  int64_t GetSegmentDuration(int32_t segment) const;
  float SegmentSeconds(int32_t segment) const;
  int32_t MeanBitrate(int32_t segment, int32_t count, int32_t gear, const char* caller) const;
  // Not const, because it also records the shake it found in mLast.
  int32_t GetPredictSpeed();
  int32_t GetPredictBitrate(int32_t segment, int32_t gear) const;
  std::optional<int32_t> GetCurrentBufferSize() const;
  int32_t ReducedBuffer(int32_t buffer) const;
  void GetSafeBufferRange();
  float FactorAtBuffer(ZeruvidTunables::Factors factors) const;
  float GetUpGearFactor() const;
  float GetDownGearFactor() const { return FactorAtBuffer(mTunables.down); }
  int32_t CalcDiffBufAfterPredict(int32_t gear, int32_t segments, bool useLatestSpeed);
  int32_t GetBestGearBySpeed() const;
  std::optional<size_t> UpGearClass(int32_t gear) const;
  bool IsCanUpGear(int32_t gear, int32_t buffer) const;
  float CalcUpGearFactorDiff(int32_t gear) const;

  // zeruvid_prediction.cpp: the decisions.
  void CheckStartGear();
  std::optional<Choice> Choose(int32_t callersGear, int32_t segment);
  Choice ChooseAfterTimeout();
  Choice ChooseFastStart(int32_t buffer);
  Choice ChooseInSeek(int32_t buffer);
  Choice ChooseFastChange(int32_t buffer);
  Choice ChooseFastChangeBySpeed(int32_t buffer);
  std::optional<Choice> ChooseByBufferOnly(SwitchMethod method);
  std::optional<int32_t> GetPredictGearByBufferOnly();
  int32_t GearAtBufferFraction(int32_t buffer) const;
  std::optional<Choice> ChooseNormally(int32_t callersGear, int32_t segment, int32_t buffer);
  Choice ChooseAtLowBuffer(int32_t callersGear, int32_t buffer);
  int32_t BalanceBuffer(int32_t buffer);
  int32_t StepUp(int32_t buffer);
  bool MayShiftUp(int32_t buffer) const;
  int32_t GearUpUnlessKept() const;
  Choice GuardBuffer(Choice choice, int32_t buffer, ZeruvidTunables::NeededBuffer needs,
                     SwitchMethod veryLow, SwitchMethod low);
  Choice Clamped(Choice choice, SwitchMethod raised, SwitchMethod capped);
  int32_t WithinAllowedGears(int32_t gear);
  void LogPrediction(int32_t gear, int32_t segment) const;

  // zeruvid_events.cpp
  void EndSeek();
  void CountSwitch(int32_t gear);
  void JudgeSwitch();
  void JudgeSpeed();

  // Not owned and possibly null. It is read again whenever GetSafeBufferRange runs, so it has to
  // outlive the controller.
  ZudGeneralConfig* const mpConfig;
  ZeruvidTunables mTunables;
  std::vector<SegInfo> mSegInfoQueue;
  LadderKind mLadderKind = LADDER_UNCLASSIFIED;
  int32_t mCacheSegments = 0;  // that came from the cache, in a row
  bool mbStatisticsReady = false;
  bool mbPunished = false;  // a switch down has pinned the up factor

  struct {
    int32_t type = QUALITY_SD;
    StartGearMethod method = START_DEFAULT;
    int32_t upsGear = -1;
    bool fastStartLimited = false;
  } mStart;
  struct {
    int32_t count = 0;
    // Goes back to 0 when UpdateGearSwitchResult takes a gear that differs from the current one.
    int32_t sinceChange = 0;
    int32_t byBufferOnly = 0;
    std::optional<int64_t> lastMs;
    int64_t spanMs = 0;  // from the first to the last
    bool wentDown = false;
  } mPredictions;
  struct {
    // A plain integer rather than a SwitchMethod, since SetSwitchMethod stores whatever number it
    // is given.
    int32_t method = METHOD_NONE;
    bool fastMode = false;
    bool checkedBuffer = false;
    Shake shake = SHAKE_NONE;
    // JudgeSwitch measures from this value how much the buffer has grown or shrunk since the
    // decision.
    int32_t buffer = 0;  // these are of the last normal decision
    float upFactor = 0;
    float downFactor = 0;
    std::array<int32_t, kMaxGears> bufferChange{};
  } mLast;
  struct {
    bool on = false;
    // While this is 0 during a seek, GetBufferMonitorSatus raises no alarm.
    int32_t predictions = 0;
    // Stays -1 unless GetSeekFixedGearIndex was asked for a type within seekType.
    int32_t fixedGear = -1;
    int32_t gear = -1;
  } mSeek;
  struct {
    // Set only for a timeout that the buffer could not absorb, whereas lastSegment follows every
    // report, good or bad.
    bool on = false;
    int32_t round = 0;
    bool lastSegment = false;
  } mTimedOut;
  struct {
    // A switch sets this to 1 and not to 0, so the first segment at the new gear is already
    // counted.
    int32_t atThisGear = 1;
    int32_t sinceStart = 1;
    int32_t sinceSeek = 0;
    int32_t previousGear = -1;
    // Empty until the first report, which therefore yields no duration.
    std::optional<int64_t> finishedMs;
    int32_t lastSeconds = 0;  // that a download took
    int32_t previousSeconds = 0;
  } mSegments;
};
