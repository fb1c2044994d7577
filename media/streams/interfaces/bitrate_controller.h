#pragma once

#include <memory>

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

// Chooses the gear of each segment of an adaptive stream. Any thread may call.
class IBitrateController {
 public:
  virtual ~IBitrateController() = default;

  virtual int32_t GetCurrentGear(int32_t* gear) = 0;
  // Microseconds.
  virtual int32_t PlayingSegment(int64_t pts) = 0;
  // The bandwidth in bytes per second, the bitrate in kbit/s.
  virtual int32_t GetPlayingSegmentProperty(int32_t* gear, int32_t* bandwidth,
                                            int64_t* bitrate) = 0;
  virtual int32_t StartSeek() = 0;
  virtual int32_t NotifyLoading() = 0;
  // Null for none. Once this returns, the one before is not asked any more.
  virtual int32_t SetHalSourcer(IBufferQuery* sourcer) = 0;
  // Adds its account of the switches.
  virtual int32_t QueryInfo(AMessage* info) = 0;
  virtual int32_t GetTypeIndexByStreamType(int32_t streamType, int32_t* typeIndex) = 0;
  // Overwrites the members that it knows.
  virtual int32_t GetImpairmentInfo(AbrImpairmentInfo* info) = 0;
  virtual int32_t UpdateUPSCost(int32_t milliseconds) = 0;
  virtual int32_t UpdateUPSStartGear(int32_t gear) = 0;
};

// By "source adaptive type": the model-based controller for 2, the heuristic one for any other
// above 0. Null when there is none to be had.
std::unique_ptr<IBitrateController> CreateBitrateController(int32_t adaptiveType,
                                                            IBufferQuery* sourcer,
                                                            ZudGeneralConfig* config);

// The version of the bitrate model's library. We have none: logs and answers 0.
int32_t ABRM_getModelVersion();
