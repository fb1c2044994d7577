#pragma once

#include <optional>
#include <string_view>

#include "media/streams/interfaces/data_source.h"
#include "media/streams/interfaces/media_sample.h"

class CAdaptiveSpeed;
class IBitrateController;
class IInterruptQuery;
class ZudGeneralConfig;

constexpr int32_t kExtractorEndOfStream = 11;

// How long the stages before the first sample took, in milliseconds.
struct StartPlayTimes {
  int64_t ffmpegOpen = 0;
  int64_t avioOpen = 0;
  int64_t probe = 0;
  int64_t readHeader = 0;
  int64_t findStreamInfo = 0;
  int64_t m3u8Download = 0;
  int64_t m3u8Parse = 0;
};

struct TrackFormat {
  MediaType type = MEDIA_NONE;
  int64_t startUs = 0;
  const char* mime = "";
};

enum ExtractorState : int32_t {
  EXTRACTOR_IDLE = 0,
  EXTRACTOR_STARTED = 1,
  EXTRACTOR_AWAITED = 3,  // somebody is in WaitReady
  EXTRACTOR_READY = 4,
  EXTRACTOR_STOPPED = 6,
  EXTRACTOR_FAILED = 7,
  EXTRACTOR_REFUSES = 8,  // FFmpeg can play the stream, and the extractor can't
};

// Loads and demuxes an adaptive stream on threads of its own. Any thread may call; one at a time
// reads or seeks. What the setters are given stays until Stop has returned.
class CExtractor : public virtual CObject {
 public:
  virtual int32_t Start() = 0;
  // May come more than once, and without a Start.
  virtual int32_t Stop() = 0;
  // ME_OK once the tracks stand in the media info; ME_NO_MODULE when it refuses the stream.
  virtual int32_t WaitReady(int32_t timeoutMs) = 0;
  // ME_OK; ME_PENDING, AVERROR(EAGAIN) or AVERROR_EXIT while it has none; kExtractorEndOfStream;
  // or an error.
  virtual int32_t read(CMediaSample* sample) = 0;
  virtual int32_t Seek(int64_t timeMs, int32_t mode) = 0;
  virtual void SetInerrupt(bool interrupt) = 0;

  virtual int32_t SetListener(IDataSourceListener* listener) = 0;
  virtual void SetInterruptCallback(IInterruptQuery* query) = 0;
  virtual void SetOwner(ZudGeneralConfig* config) = 0;
  virtual int32_t SetEnvironment(sp<SMediaInfo> tracks, ZudGeneralConfig* config) = 0;
  virtual int32_t SetBitrateController(IBitrateController*) { return ME_OK; }
  virtual int32_t SetAbrScheme(int32_t adaptiveType) = 0;
  virtual int32_t SetAdaptiveSpeed(CAdaptiveSpeed*) { return ME_OK; }

  virtual int32_t SetParameter(std::string_view type, std::string_view argument) = 0;
  virtual int32_t SetDownloadDataEndPosition(int64_t position) = 0;
  virtual void SetRenderStreamType(int32_t) {}
  // Seconds.
  virtual void NotifyCurrentBuffer(int32_t) {}

  virtual int32_t GetTrackCount() { return 0; }
  virtual std::optional<TrackFormat> GetTrackFormat(int32_t) { return std::nullopt; }
  virtual int32_t SelectTrack(int32_t) { return ME_OK; }
  virtual int32_t UnselectTrack(int32_t) { return ME_OK; }

  virtual int32_t GetState() { return EXTRACTOR_IDLE; }
  // Of the sample read last; -1 when it is unknown.
  virtual int32_t GetCurrentStreamType() { return -1; }
  // Adds the milliseconds of the segment with this sequence number; false when there is none.
  virtual bool AddSegmentDuration(int32_t, int64_t*) { return true; }
  // Microseconds; 0 when it is unknown.
  virtual int64_t GetDuration() = 0;
  // Both in bits per second.
  virtual int64_t GetCurrentBitrate() = 0;
  virtual int64_t GetAverageBitrate() = 0;
  virtual StartPlayTimes getStartPlayParam() = 0;
  // The segment that the last seek led to, once; then -1.
  virtual int32_t TakeSeekSeqNumber() { return 0; }
  // Both answer the items that the message holds.
  virtual int32_t GetInfo(AMessage*) { return ME_OK; }
  virtual int32_t GetQoeInfo(AMessage*) { return ME_OK; }
};

class CExtractorFactory {
 public:
  static CExtractorFactory* GetInstance();

  // Null without a source, and for one that is no adaptive stream.
  Owned<CExtractor> Create(const sp<CDataSource>& source) const;
};
