#pragma once

#include <array>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "media/streams/interfaces/buffer_query.h"

class ZudGeneralConfig;

// How a controller stood when playback ran dry. Gears are resolution type indexes, times seconds.
struct AbrImpairmentInfo {
  int32_t currentGear = -1;
  int32_t lowestGear = -1;  // as configured
  int32_t availableLowestGear = -1;
  int32_t lowestGearSegments = -1;
  int32_t windowMinimum = -1;  // the least that was buffered of late
  int32_t averageSpeed = -1;   // bytes per second
  int32_t switchMethod = -1;
  int32_t currentGearSegments = 1;
  int32_t timeoutFlag = 0;
  int32_t previousDownloadTime = 0;
  int32_t currentDownloadTime = 0;
  int32_t segmentsFromStart = 1;
  int32_t segmentsFromSeek = 0;
  int32_t previousDownloadGear = -1;
  int32_t startGearMethod = -1;
  int32_t startGearIndex = -1;
  int32_t previousSwitchMethod = -1;
  int32_t seekGearIndex = -1;
};

constexpr int32_t kMaxGears = 10;

struct SegInfo {
  int32_t size = 0;      // bytes; 0 when it is unknown
  int64_t duration = 0;  // microseconds
};

// The variants of a stream, by rising bandwidth.
struct GearLadder {
  int32_t sourceId = -1;
  int32_t sourceType = 1;
  int32_t gearCount = 0;
  std::array<int32_t, kMaxGears> bandwidth{};  // bits per second
  std::array<std::string, kMaxGears> streamType{};
};

// A stream, with the segments of one of its variants.
struct SourceDescription : GearLadder {
  bool live = false;
  int32_t currentGear = 0;  // whose segments these are
  std::vector<SegInfo> segments{};
};

struct MasterDescription : GearLadder {
  std::vector<SourceDescription> variants{};  // in the order of the gears
};

// What GetSeekFixedGearIndex answers in place of a type.
constexpr int32_t kSeekKeepsType = -1;
constexpr int32_t kSeekGoesBySpeed = -2;

// Chooses the gear of each segment of an adaptive stream. Any thread may call.
//
// A quality has three names: its gear, a position in the ladder; its resolution type index, which
// rises with the quality; and the service's stream type code. Results are ME_OK or ME_FAILED. What
// needs the ladder or the segments fails until a description has come.
class IBitrateController {
 public:
  virtual ~IBitrateController() = default;

  // Before playback. Only the first description counts.
  virtual int32_t UpdateUPSCost(int32_t milliseconds) = 0;
  virtual int32_t UpdateUPSStartGear(int32_t gear) = 0;
  virtual int32_t PreUpdateStreamType(int32_t gear, std::string_view name) = 0;
  virtual int32_t PreUpdateGearCount(int32_t count) = 0;
  virtual int32_t GetStartGearIndex() = 0;
  virtual int32_t SetSourceInfo(bool live, int32_t sourceId, int32_t sourceType) = 0;
  virtual int32_t UpdateDescription(const SourceDescription* source) = 0;
  virtual int32_t UpdateMasterDescription(const MasterDescription* master, int32_t gear) = 0;
  // Null for none. Once this returns, the one before is not asked any more.
  virtual int32_t SetHalSourcer(IBufferQuery* sourcer) = 0;

  // Before a segment. `gear` brings the caller's gear and keeps it when no decision is made.
  virtual int32_t GetPredictedGear(int32_t* gear, int32_t segment) = 0;
  virtual int32_t UpdateGearSwitchResult(int32_t gear, bool success) = 0;
  // Either says that a switch is worth waiting for its playlist.
  virtual bool CurrentBufferGreaterThanMaxSafeBuffer() = 0;
  virtual bool GetSyncChangeGear() = 0;
  virtual int32_t GetPredictDownloadTimeout(int32_t* seconds, int32_t segment,
                                            int32_t variantCount) = 0;
  // Bytes per second, or -1.
  virtual int32_t GetSegmentBitrate(int32_t segment) = 0;
  // Whether the download under way is to be given up.
  virtual bool GetBufferMonitorSatus(int32_t bufferedSeconds) = 0;

  // After a segment. The speed is in kbit/s, and negative for one that came from the cache.
  virtual int32_t SetSegmentSpeed(double speed) = 0;
  virtual int32_t SetNetCacheQueueSize(int32_t segments) = 0;
  virtual int32_t UpdateDownloadTimeout(bool timedOut, int32_t segment) = 0;

  // Seeks.
  virtual int32_t StartSeek() = 0;
  virtual int32_t GetSeekFixedGearIndex(int32_t typeIndex) = 0;
  virtual int32_t GetSeekGearBySpeed(int32_t gear) = 0;
  virtual int32_t SetCurrentGearIndex(int32_t gear) = 0;
  virtual int32_t SetSwitchMethod(int32_t method) = 0;
  virtual int32_t SetSeekGear(int32_t gear) = 0;

  // Playback. Microseconds.
  virtual int32_t PlayingSegment(int64_t pts) = 0;
  virtual int32_t NotifyLoading() = 0;

  // Bandwidths are in bytes per second, bitrates and speeds in kbit/s.
  virtual int32_t GetCurrentGear(int32_t* gear) = 0;
  virtual int32_t GetCurrentGearIndex() = 0;
  virtual int32_t GetGearCount(int32_t* count) = 0;
  virtual int32_t GetCurrentBandwidth(int32_t* bandwidth) = 0;
  virtual int32_t GetCurrentSegmentBitrate(int64_t* bitrate) = 0;
  virtual int32_t GetLatestSpeed(int32_t* speed) = 0;
  virtual int32_t GetPredictedSpeed(int32_t* speed) = 0;
  virtual int32_t GetPlayingSegmentProperty(int32_t* gear, int32_t* bandwidth,
                                            int64_t* bitrate) = 0;
  // Answers "switch gear info" or "BA count info".
  virtual int32_t QueryInfo(AMessage* info) = 0;
  // Overwrites the members that it knows.
  virtual int32_t GetImpairmentInfo(AbrImpairmentInfo* info) = 0;

  // Between the three names. A failure stores -1.
  virtual int32_t GetStreamTypeByGearIndex(int32_t gear, int32_t* streamType) = 0;
  virtual int32_t GetTypeIndexByGearIndex(int32_t gear, int32_t* typeIndex) = 0;
  virtual int32_t GetTypeIndexByStreamType(int32_t streamType, int32_t* typeIndex) = 0;
  // Never negative.
  virtual int32_t GetResolutionGearIndexByTypeIndex(int32_t typeIndex) = 0;
};

// By "source adaptive type": the model-based controller for 2, the heuristic one for any other
// above 0. Null when there is none to be had.
std::unique_ptr<IBitrateController> CreateBitrateController(int32_t adaptiveType,
                                                            IBufferQuery* sourcer,
                                                            ZudGeneralConfig* config);

// The version of the bitrate model's library. We have none: logs and answers 0.
int32_t ABRM_getModelVersion();
