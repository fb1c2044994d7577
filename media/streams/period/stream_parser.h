#pragma once

#include <deque>
#include <span>

#include "media/rezav/base/active_object.h"
#include "media/rezav/utils/ffmpeg_glue.h"
#include "media/streams/catalog/stream_catalog.h"
#include "media/streams/input/media_input.h"
#include "media/streams/interfaces/extractor.h"
#include "media/streams/period/period_source.h"
#include "media/streams/period/repeated_packets.h"

class CFFmpegStreamParser;

// Both are called on the parser's thread.
class IStreamParserReady {
 public:
  // At the end of every preparation.
  virtual void OnParserReady(CFFmpegStreamParser* parser, int32_t result) = 0;

 protected:
  virtual ~IStreamParserReady() = default;
};
class IStreamParserOwner {
 public:
  virtual void NotifyListener(SMsg message) = 0;

 protected:
  virtual ~IStreamParserOwner() = default;
};

enum StreamParserMode : int32_t {
  PARSER_FIRST = 0,
  PARSER_FOLLOWING = 2,  // its first sound sample brings the codec's parameters
  PARSER_PRELOAD = 4,    // its first preparation only opens and probes
};

// Demuxes one period, on a thread of its own and some hundred samples ahead. One thread opens,
// seeks and closes; any may make the other calls. Close comes before the last reference goes.
class CFFmpegStreamParser final : public CActiveObject, private IInterruptQuery {
 public:
  static constexpr int32_t kNoFrameList = -3;

  // `interrupt` may be null.
  static sp<CFFmpegStreamParser> Create(sp<IPeriodSourceInfo> period, IInterruptQuery* interrupt,
                                        StreamParserMode mode);

  void SetReadyCallback(IStreamParserReady* callback);
  void SetOwner(IStreamParserOwner* owner);
  // The preparation describes the first playable stream of each type in `tracks`, which is empty.
  void SetEnvironment(sp<SMediaInfo> tracks, ZudGeneralConfig* config);

  // Prepares, and then reads. The asynchronous form tells its result to the ready callback only.
  int32_t Open(bool async);
  int32_t Close();
  // Returns once earlier seeks are done and nothing is read any more, until the next Seek.
  void Halt();
  // Drops what was read and goes on with the period's seek URL.
  int32_t Seek(int64_t timeMs);
  // The segment handed over last, of this length, is handed over again.
  void ExpectRepeat(int64_t lengthUs) { mRepeated.Expect(lengthUs); }
  bool IsPrepared() const { return mbPrepared; }
  // Its preparation has.
  bool HasFailed();
  // Its period has all its segments.
  bool WillEnd() const { return mpPeriod->IsEos(); }

  // Wait a moment, then answer AVERROR(EAGAIN); after the last sample, whatever ended the reading.
  int32_t ReadSample(CMediaSample* sample) { return _GetSamplesNonBlock(sample, true); }
  int32_t PeekSample(CMediaSample* sample) { return _GetSamplesNonBlock(sample, false); }
  int32_t GetFrameListCount();
  // What the packets from now on are said to come from.
  void UpdateReadingIndex(int32_t segment);
  void UpdateGearIndex(int32_t gear);

  // These tell of the streams as the preparation found them.
  int32_t GetTrackCount();
  std::optional<TrackFormat> GetTrackFormat(int32_t index);
  void SelectTrack(int32_t index) { mSelected |= TrackBit(index); }
  void UnselectTrack(int32_t index) { mSelected &= ~TrackBit(index); }
  int64_t getCurrentBitrate();
  StartPlayTimes getStartPlayParam();
  bool HasDescribed(const SMediaInfo& tracks);
  // The descriptions of the tracks point into it.
  sp<StreamCatalog> GetCatalog();
  // For the ready callback only.
  AVFormatContext* GetFormatContext() const { return mpFormat.get(); }

 private:
  static constexpr const char* kTag = "hlx_adaptive_ffmpeg_streamparser";
  static constexpr int32_t kSelectableTracks = 32;

  struct Surroundings {
    IStreamParserReady* callback = nullptr;
    IStreamParserOwner* owner = nullptr;
    sp<SMediaInfo> tracks{};
    ZudGeneralConfig* config = nullptr;
  };
  struct Findings {
    std::vector<TrackFormat> tracks{};
    int64_t bitrate = 0;
    StartPlayTimes times{};
    sp<StreamCatalog> catalog{};
  };
  struct SampleCount {
    void Add(int64_t pts) { (count++ == 0 ? firstPts : lastPts) = pts; }

    int64_t count = 0;
    int64_t firstPts = 0;
    int64_t lastPts = 0;
  };

  CFFmpegStreamParser(sp<IPeriodSourceInfo> period, IInterruptQuery* interrupt,
                      StreamParserMode mode);
  ~CFFmpegStreamParser() override;

  static MediaType TypeOf(const AVStream& stream);
  bool IsInterrupted() override;
  uint32_t TrackBit(int32_t index);
  int32_t _GetSamplesNonBlock(CMediaSample* sample, bool remove);

  // The rest runs on the parser's thread.
  void OnRun() override;
  int32_t ProcessCmd(SCmd& cmd) override;
  void read_frame_thread();
  int32_t ReadPacket(AVPacket* packet);
  int32_t CauseOfFailure(int32_t result) const;
  CMediaSample MakeSample(sp<AVPacket> packet);
  // From the stream's time base to microseconds in the film.
  int64_t FilmTime(int64_t timeStamp, const AVStream& stream) const;
  void HandleSeekPlay();

  // stream_parser_prepare.cpp
  int32_t HandlePrepare();
  int32_t PreInitFFMpegContext();
  int32_t InitFFMpegContext(const Surroundings& around, Findings* found);
  int32_t OpenInput(int32_t* phaseCode);
  int32_t OpenAndProbe(const Surroundings& around, StartPlayTimes* times);
  int32_t SelectStreamOfMedia(MediaType type, StreamCatalog& catalog, SMediaInfo& tracks);
  void ReportSourceError(const Surroundings& around, const char* statistic, int32_t infoCode);

  const sp<IPeriodSourceInfo> mpPeriod;
  IInterruptQuery* const mpInterrupt;
  std::atomic<bool> mbClosed{false};
  std::atomic<bool> mbSeeking{false};
  std::atomic<bool> mbPrepared{false};
  std::atomic<uint32_t> mSelected{0};
  std::atomic<int32_t> mReadingIndex{0};
  std::atomic<int32_t> mGearIndex{-1};
  std::atomic<bool> mbSegmentBegins{true};
  RepeatedPackets mRepeated;

  // The own thread's.
  StreamParserMode mMode;
  FormatContextPtr mpFormat;
  bool mbPreInitialized = false;
  sp<AVCodecContext> mpVideoCodec;
  SampleCount mVideo;
  SampleCount mAudio;

  CMutex mListLock;  // guards the rest
  CCondition mListChanged;
  std::deque<CMediaSample> mFrameList;
  bool mbListFull = false;  // the thread waits to be told of room
  int32_t mLastError = 0;
  int64_t mSeekTargetMs = -1;
  Surroundings mSurroundings;
  Findings mFindings;
};
