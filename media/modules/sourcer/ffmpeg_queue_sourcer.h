#pragma once

#include "media/modules/sourcer/live_sei.h"
#include "media/modules/sourcer/queue_sourcer.h"
#include "media/modules/sourcer/route_trace.h"
#include "media/player_types/film_tracks.h"
#include "media/streams/catalog/stream_catalog.h"
#include "media/streams/input/media_input.h"

class CHalSourcerFFMpegQueue;

// The sourcer for all that FFmpeg opens. Construct opens the source and blocks until it is probed.
class CModuleFFMpegQueueSourcer : public CQueueSourcer {
 public:
  // For QueryInterface: the AVFormatContext, which the reading thread uses all the time. Null after
  // a forced stop.
  static constexpr InterfaceId kFormatContextId{{0x5a0c77e1, 0x49d3b826, 0x9f14c0da, 0x3be6a905}};

  static int32_t ParseFile(const ModuleRequest& request);

  explicit CModuleFFMpegQueueSourcer(const ModuleRequest& request);
  ~CModuleFFMpegQueueSourcer() override;
  int32_t Construct();
  void Delete() override;

  void* QueryInterface(const InterfaceId& id) override;
  int32_t QueryModuleInfo(AMessage* query) override;
  int32_t CheckSelectTrack(MediaType type, int32_t track) override;
  int32_t MsgProc(SMsg& msg) override;
  void OnRun() override;

 private:
  // Records each playable stream of this type as a track. Returns the index of the first, or -1.
  int32_t FindMediaStream(MediaType type);
  // The first that the film marks as its default, or else the first.
  int32_t DefaultSound() const;
  // What is known once the source is open, so that nobody has to look at its context again.
  struct Facts {
    int64_t startTime = 0;  // ticks
    int64_t bitrate = 0;    // bits per second
    bool seekable = false;
    std::optional<ZudRational> pictureSize{};
    std::vector<FilmTrack> tracks{};
    StartPlayTimes times{};
  };

  static const Names kNames;

  void CoverToCGBuffer(const CMediaSample& sample) override;
  std::optional<int32_t> RunCommand(const SCmd& cmd) override;
  void ChangeTrack(int32_t command, int32_t track, MediaType type) override;
  int32_t ForceStop() override;

  void ParserHeaders() const;
  int32_t LoadSource(CHalSourcerFFMpegQueue& queue);
  int32_t OpenInput();
  int TryOpen(int32_t* phaseError);
  void FillSideBlock(HlxFFmpegData& block) const;
  int32_t Fail(const char* statistic, int32_t infoCode, int32_t extendCode = 0);
  void HandleHeaders(int32_t video);
  void NoteFacts(int32_t video);
  void UpdateAVPtsUnit();
  void NoteTracks(FilmTrack::Kind kind);
  std::string DescribeTracks() const;
  std::optional<int32_t> AnswerFromFacts(AMessage* query);
  void ReportLiveSei(const AVPacket& packet, int64_t ticks);

  const int32_t mLiveType;
  const bool mbLiveSei;
  FormatContextPtr mpAVFormat;
  StreamCatalog mCatalog;
  Facts mFacts;

  // The module's thread's.
  LiveSeiReader mSeiReader;
  int64_t mLastPts = 0;

  CMutex mRouteLock;
  RouteReport mRoute;  // as of the last underflow
};
