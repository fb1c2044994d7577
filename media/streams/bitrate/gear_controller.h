#pragma once

#include <optional>
#include <source_location>

#include "common/osal/osal.h"
#include "media/streams/bitrate/measurements.h"
#include "media/streams/bitrate/quality_names.h"

// What both controllers keep: the ladder, the measurements and the counts for the statistics. They
// differ in how they decide.
class CGearController : public IBitrateController {
 public:
  int32_t PreUpdateStreamType(int32_t gear, std::string_view name) override;
  int32_t PreUpdateGearCount(int32_t count) override;
  int32_t SetSourceInfo(bool live, int32_t sourceId, int32_t sourceType) override;
  int32_t SetHalSourcer(IBufferQuery* sourcer) override;
  int32_t SetNetCacheQueueSize(int32_t segments) override;
  int32_t SetCurrentGearIndex(int32_t gear) override;
  int32_t PlayingSegment(int64_t pts) override;

  int32_t GetCurrentGear(int32_t* gear) override { return Tell(gear, mCurrentGear); }
  int32_t GetCurrentGearIndex() override;
  int32_t GetGearCount(int32_t* count) override { return Tell(count, mGearCount); }
  int32_t GetCurrentBandwidth(int32_t* bandwidth) override { return Tell(bandwidth, mBandwidth); }
  int32_t GetCurrentSegmentBitrate(int64_t* bitrate) override;
  int32_t GetLatestSpeed(int32_t* speed) override;
  int32_t GetPredictedSpeed(int32_t* speed) override;
  int32_t GetPlayingSegmentProperty(int32_t* gear, int32_t* bandwidth, int64_t* bitrate) override;

  int32_t GetStreamTypeByGearIndex(int32_t gear, int32_t* streamType) override;
  int32_t GetTypeIndexByGearIndex(int32_t gear, int32_t* typeIndex) override;
  int32_t GetTypeIndexByStreamType(int32_t streamType, int32_t* typeIndex) override;

 protected:
  using Lock = std::scoped_lock<CMutex>;
  enum class State : int32_t { kCreated, kSourceKnown, kReady };

  struct Gear {
    int32_t bandwidth = 0;  // bytes per second
    std::string streamType{};
    float sizeRatio = 1.0f;  // of its segments to those of the reference gear
    int32_t loadings = 0;
    int32_t downs = 0;  // switches down from it
    int32_t ups = 0;    // switches up to it
  };
  struct Counts {
    int32_t results = 0;  // of switches, also of those to the same gear
    int32_t realChanges = 0;
    int32_t ups = 0;
    int32_t downs = 0;
    int32_t changes = 0;
    int32_t changesSinceSeek = 0;
    int32_t wrongSwitches = 0;
    int32_t wrongSpeeds = 0;
    int32_t loadings = 0;
    int32_t lowestInARow = 0;
  };
  struct Timeouts {
    int32_t segment = -1;
    int32_t count = 0;
    int64_t sinceStartMs = 0;
    int32_t setting = -1;  // the one given last
  };

  static constexpr int32_t kUsualSegmentSeconds = 10;
  static constexpr int32_t kLeastTimeoutSeconds = 10;

  // `name` begins some of its log lines.
  CGearController(const char* tag, const char* name, IBufferQuery* sourcer, int32_t gearCount);

  // The segments of the gear that the sizes of the others are derived from.
  virtual std::span<const SegInfo> ReferenceSegments() const = 0;

  // The following need the lock.
  void LogEnter(const char* operation) const;
  bool IsReady(std::source_location at = std::source_location::current()) const;
  bool IsGear(int32_t gear) const { return gear >= 0 && gear < mGearCount; }
  int32_t TypeOf(int32_t gear) const;
  // The ratios compare with `referenceGear`.
  void TakeLadder(const GearLadder& ladder, int32_t currentGear, int32_t referenceGear);
  void LogDescription() const;

  // The lowest gear of that quality, or -1.
  int32_t GetLDResolutionGearIndex() const { return FirstGear(QUALITY_LD, "LD"); }
  int32_t GetSDResolutionGearIndex() const { return FirstGear(QUALITY_SD, "SD"); }
  int32_t GetHDResolutionGearIndex() const { return FirstGear(QUALITY_HD, "HD"); }
  int32_t GetHD2ResolutionGearIndex() const { return FirstGear(QUALITY_HD2, "HD2"); }
  int32_t GetHD3ResolutionGearIndex() const { return FirstGear(QUALITY_HD3, "HD3"); }
  int32_t GetResolutionGearIndexByTypeIndex_EX(int32_t typeIndex) const;
  bool HasLDResolution() const;

  // Milliseconds; nothing without a sourcer.
  std::optional<int32_t> AskSourcer(const char* item, const char* what) const;
  // In seconds, with so many for each segment that waits in the network cache.
  std::optional<int32_t> BufferedSeconds(float secondsPerWaitingSegment) const;
  int32_t TimeoutBelowBuffer(int32_t timeout, int32_t buffer, int32_t margin,
                             const char* logPrefix = "") const;
  int32_t TimeoutAboveSafeBuffer(int32_t timeout, int32_t safeBuffer) const;
  // Whether the current gear could be left for a lower one, so that a time-out is of use.
  bool WantsTimeout(int32_t lowestGear, float factor, const char* logPrefix = "") const;

  void AddSpeed(int32_t bytesPerSecond, double measuredKbits);
  void CountTimeout(int32_t segment);
  void CountDecision(int32_t gear, int32_t lowestGear);
  void AcceptGear(int32_t gear);
  int64_t SinceFirstPrediction() const;

  void AnswerSwitchInfo(AMessage* info) const;
  void AnswerCounts(AMessage* info) const;
  void AnswerImpairment(AbrImpairmentInfo* info, int32_t lowestType) const;

  const char* const mTag;
  // Guards all members, also those of the derived class. The sourcer is asked while it is held.
  mutable CMutex mMutex{true};
  State mState = State::kCreated;
  std::array<Gear, kMaxGears> mGears;
  int32_t mGearCount;
  int32_t mCurrentGear = 0;
  int32_t mPosition = 0;  // the segment that is downloaded
  int32_t mWaitingSegments = 0;
  int32_t mPredictedSpeed = 0;  // bytes per second, like the next
  int32_t mPredictedBitrate = 0;
  std::optional<int64_t> mFirstPredictionMs;
  SpeedSamples mSpeeds;
  RecentValues mRecentBuffers;
  RecentValues mRecentSpeeds;
  GearHistory mHistory;
  Counts mCounts;
  Timeouts mTimeouts;

 private:
  int32_t Tell(int32_t* answer, const int32_t& member) const;
  int32_t FirstGear(QualityType type, const char* name) const;

  const char* const mName;
  IBufferQuery* mpHalSourcer;
  bool mbLive = false;
  int32_t mSourceId = -1;
  int32_t mSourceType = 0;
  int32_t mBandwidth = 0;  // of the current gear
  struct {
    int64_t pts = 0;
    int32_t gear = 0;
    int32_t bandwidth = 0;
    int64_t bitrate = 0;
  } mPlaying;
};

// Whether a query holds this item.
bool HasItem(const AMessage& query, const char* name);

// The player passes -1 for a tunable that it does not name.
template <class T>
void TakeGiven(T& tunable, T given) {
  if (given != T(-1)) tunable = given;
}
