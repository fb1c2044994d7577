/*
 * Declares a gear controller that asks a model which gear to fetch next and works out how long a
 * download may take. Its decisions draw on segment tables, one column per quality, and on rolling
 * windows of recent buffers, speeds and delays. A description has to be taken before a decision
 * can succeed; speed and time-out reports then shape the next one, and a seek clears the windows.
 */
#pragma once

#include "media/streams/bitrate/gear_controller.h"
#include "media/streams/interfaces/model_window.h"

class TuningGroups;

// Leaves the choice of gears to a model, with a few rules around it. Without a model it makes no
// decision, and the caller keeps its gear.
class CAIBitRateController : public CGearController {
 public:
  static constexpr const char* kTag = "AIBitRateController";

  // The configuration may be null.
  static std::unique_ptr<CAIBitRateController> create(IBufferQuery* sourcer,
                                                      ZudGeneralConfig* config);
  ~CAIBitRateController() override;

  int32_t GetStartGearIndex() override {
    return GetResolutionGearIndexByTypeIndex(mTunables.startType);
  }
  int32_t UpdateDescription(const SourceDescription* source) override;
  int32_t UpdateMasterDescription(const MasterDescription* master, int32_t gear) override;

  int32_t GetPredictedGear(int32_t* gear, int32_t segment) override;
  int32_t UpdateGearSwitchResult(int32_t gear, bool success) override;
  int32_t GetPredictDownloadTimeout(int32_t* seconds, int32_t segment,
                                    int32_t variantCount) override;
  int32_t GetSegmentBitrate(int32_t segment) override;
  int32_t SetSegmentSpeed(double speed) override;
  int32_t UpdateDownloadTimeout(bool timedOut, int32_t segment) override;
  int32_t StartSeek() override;
  // Gives a type index, not a position in the ladder.
  int32_t GetSeekFixedGearIndex(int32_t) override { return mTunables.seekType; }
  int32_t NotifyLoading() override;
  int32_t QueryInfo(AMessage* info) override;
  int32_t GetImpairmentInfo(AbrImpairmentInfo* info) override;
  int32_t GetResolutionGearIndexByTypeIndex(int32_t typeIndex) override;

  // The model has no use for these.
  int32_t UpdateUPSCost(int32_t) override { return ME_OK; }
  int32_t UpdateUPSStartGear(int32_t) override { return ME_OK; }
  bool CurrentBufferGreaterThanMaxSafeBuffer() override { return false; }
  bool GetSyncChangeGear() override { return false; }
  bool GetBufferMonitorSatus(int32_t) override { return false; }
  int32_t GetSeekGearBySpeed(int32_t) override { return 0; }
  int32_t SetSwitchMethod(int32_t) override { return ME_OK; }
  int32_t SetSeekGear(int32_t) override { return ME_OK; }

 private:
  static constexpr int32_t kClasses = QUALITY_HD3 + 1;
  // Both fields are negative, so tests for a size or duration above 0 treat the cell as unknown.
  static constexpr SegInfo kNoCell{-1, -1};

  // Times are seconds.
  struct Tunables {
    // 0 gives three segment lengths, 1 the heuristic rule, and any other value goes to
    // ModelTimeout.
    int32_t timeoutScheme = 2;
    // A floor for duration times factor, applied before the buffer is considered.
    int32_t timeoutLowest = 10;
    // Stands in for the segment's duration when no quality has one.
    int32_t timeoutBase = 10;
    // Works only above 0, and in ModelTimeout only if noTimeoutCase is above 0 too, as the buffer
    // is not measured otherwise.
    int32_t bufferProtection = 10;
    float timeoutFactor = 3.0f;
    // Above 0, ModelTimeout returns it unchanged.
    int32_t assignedTimeout = 0;
    int32_t noTimeoutCase = 0;
    // After a time-out: 1 the lowest gear, 2 the model is told so, 3 also of the time it took.
    int32_t timeoutEffect = 0;
    // Negative lifts the limit on what the model is shown; after a time-out the caller's gear then
    // stays.
    int32_t lowestType = QUALITY_SD;
    int32_t startType = QUALITY_SD;
    int32_t seekType = QUALITY_SD;
    int32_t usingNetCache = 1;
    float segmentMeanDuration = 10.0f;
    // Scheme 1 follows the heuristic controller's values.
    float heuristicFactor = 5.0f;
    int32_t timeoutBelowBuffer = 1;
    int32_t timeoutBufferDiff = 10;
    int32_t minSafeBuffer = 60;
  };
  // One quality's segments.
  struct Column {
    // An index into the ladder, or -1 while no variant has this quality.
    int32_t gear = -1;
    std::vector<SegInfo> cells{};
  };
  struct Windows {
    ModelWindow<int32_t> gears{};
    ModelWindow<float> buffers{};  // seconds
    ModelWindow<float> speeds{};   // megabytes per second
    ModelWindow<float> delays{};   // milliseconds
    // Share of the segments still to come, this one included: segment 10 of 50 gives 0.8.
    ModelWindow<float> remains{};
  };

  explicit CAIBitRateController(IBufferQuery* sourcer);
  void ReadTunables(const TuningGroups& groups);
  void ReadHeuristicTunables(const TuningGroups& groups);
  void SetStartSeekGearIndexBoundary(int32_t startType, int32_t seekType);

  std::span<const SegInfo> ReferenceSegments() const override;
  // -1 for a gear that has none.
  int32_t ClassOf(int32_t gear) const;
  SegInfo Cell(int32_t segment, int32_t quality) const;
  std::optional<float> SegmentSeconds(int32_t segment, const char* logPrefix) const;
  std::optional<int32_t> GetCurrentBufferSize() const;
  int32_t GetPredictBitrate(int32_t segment, int32_t gear) const;
  int32_t LowestGear() { return GetResolutionGearIndexByTypeIndex(mTunables.lowestType); }

  bool HandleTimeout(int32_t* gear, int32_t segment);
  void ChargeTimeout(int32_t gear, int32_t segment);
  bool AskModel(int32_t* gear, int32_t segment, int32_t buffer);
  ModelWindow<float> NextChunkSizes(int32_t segment) const;
  ModelWindow<float> AllowedBitrates() const;
  void AddModelSpeed(double kbits);

  // These three return an empty value when no time-out can be given, which the caller sees as
  // ME_FAILED.
  std::optional<int32_t> SimpleTimeout(int32_t segment) const;
  std::optional<int32_t> HeuristicTimeout(int32_t segment);
  std::optional<int32_t> ModelTimeout(int32_t segment);

  Tunables mTunables;
  const int64_t mCreatedMs;
  std::array<Column, kClasses> mColumns;
  int32_t mRows = 0;
  Windows mWindows;
  // 0 until a decision has succeeded, which tells ChargeTimeout that there is no time to measure
  // from.
  int64_t mLastDecisionMs = 0;
  // From StartSeek to the next successful decision; meanwhile speeds and buffers are kept out of
  // the model's windows.
  bool mbAfterSeek = false;
  // Makes the next successful decision take the start gear, at first and after each seek.
  bool mbUseStartGear = true;
  // Set by UpdateDownloadTimeout and used up by the next decision, unless timeoutEffect is 0.
  bool mbTimeoutPending = false;
};
