/*
 * Opens a file or address with FFmpeg, registers its tracks and passes the opened format context
 * to a queue that reads it. Construct makes the queue first, LoadSource then opens and examines
 * the input, and only at its end is the queue given the context and started. Samples come back
 * through CoverToCGBuffer, which gives them their time and output pipe. What LoadSource learns is
 * copied into mFacts, from which later questions are answered. The queue has the context only as a
 * plain pointer, so it has to be stopped before the context is freed.
 */
#include "media/modules/sourcer/ffmpeg_queue_sourcer.h"

extern "C" {
#include <libavformat/avformat.h>
}

#include "common/osal/number_text.h"
#include "common/osal/zud_log.h"
#include "media/libnetcache/tools/mv_error.h"
#include "media/modules/sourcer/hal_sourcer_ffmpeg_queue.h"
#include "media/rezav/config/config.h"
#include "media/rezav/utils/component_utils.h"
#include "media/streams/input/extend_values.h"
#include "media/streams/input/key_frame_search.h"
#include "media/streams/input/protocols.h"

namespace {
constexpr const char* kTag = "module_ffmpeg_queue_sourcer";
constexpr int32_t kScore = 90;
constexpr int32_t kDefaultOpenAttempts = 3;

constexpr const char* kMalformed = "statis error prepared malformed";
enum InfoCode : int32_t {
  INFO_OPEN_FAILED = 11010,
  INFO_PROBE_FAILED = 11030,
  INFO_NO_STREAMS = 11031,
  INFO_NOTHING_PLAYABLE = 11060,
  INFO_NETWORK_FAILED = 18000,
};

// The network range is tested first, so a phase error is dropped for such a result. The lower
// bound belongs to the range and the upper does not: -0x18000001 gives 18000, while -0x18000000
// gives the phase error or, if that is 0, 11010.
int32_t OpenInfoCode(int result, int32_t phaseError) {
  if (result >= -0x19000000 && result < -0x18000000) return INFO_NETWORK_FAILED;
  return phaseError != 0 ? phaseError : INFO_OPEN_FAILED;
}

// What the network cache would say, by which the viewer is told.
int CacheErrorOf(int result) {
  static constexpr int kServerIsAway[] = {AVERROR(EIO),          AVERROR(ECONNREFUSED),
                                          AVERROR(ECONNRESET),   AVERROR(ETIMEDOUT),
                                          AVERROR(EHOSTUNREACH), AVERROR(ENETUNREACH)};
  // A refused login keeps a code of its own, and the six connection errors become one timeout. Any
  // other result passes unchanged, so OpenInput can still recognise AVERROR(ENOENT).
  if (result == AVERROR_HTTP_UNAUTHORIZED) return mv_error_tag("H401");
  return std::ranges::count(kServerIsAway, result) > 0 ? MVERR_HTTP_TIMEOUT : result;
}

// AV_NOPTS_VALUE is the smallest 64-bit number. Converted like a time it would give a meaningless
// start far below zero, so an unknown time counts as 0.
int64_t TicksOf(int64_t micros) { return micros == AV_NOPTS_VALUE ? 0 : MicrosToTicks(micros); }
}  // namespace

// Does not look into the source: a request that has one gets the same score, whatever its format.
// Whether FFmpeg can read it shows only in LoadSource.
int32_t CModuleFFMpegQueueSourcer::ParseFile(const ModuleRequest& request) {
  return ZudCheck(request.source != nullptr, "CHECK (source != NULL) failed!") ? kScore : ME_FAILED;
}

const CQueueSourcer::Names CModuleFFMpegQueueSourcer::kNames{
    .thread = "ModFFMpQueSour",
    .className = "CModuleFFMpegQueueSourcer",
    .tag = kTag,
    .description = "FFMpeg Queue Sourcer Module",
    .noSubtitleText = "Donot find subtitle or disabled"};

CModuleFFMpegQueueSourcer::CModuleFFMpegQueueSourcer(const ModuleRequest& request)
    : CQueueSourcer(kNames, request),
      mLiveType(Int32Or(mOptions, "datasource_live_type")),
      mbLiveSei(Int32Or(mOptions, "enable get brakka live sei info") != 0),
      mCatalog(request.config, kTag),
      mSeiReader(Int32Or(mOptions, "get_sei_interval_ms") * kTicksPerMs) {}

CModuleFFMpegQueueSourcer::~CModuleFFMpegQueueSourcer() {
  ZudLogPrint(LOG_INFO, kTag, "~CModuleFFMpegQueueSourcer done.\n");
}

// A failure leaves the members made so far in place. Delete copes with that, as it checks whether
// there is a queue.
int32_t CModuleFFMpegQueueSourcer::Construct() {
  ZudLogReport(LOG_INFO, kTag, "Begin Construct");
  if (const int32_t error = CActiveObject::Construct()) {
    ZudLogReport(LOG_ERROR, kTag, "inherited Construct failed!");
    return error;
  }
  Owned<CHalSourcerFFMpegQueue> made = CHalSourcerFFMpegQueue::Create(this, mpConfig, mOptions);
  if (!ZudCheck(made != nullptr, "CHECK (mpSourcerHal != NULL) failed!")) return ME_FAILED;
  // The object stays where it is when its ownership moves to mpSourcerHal, so this reference
  // remains good for LoadSource, which needs the queue's own type.
  CHalSourcerFFMpegQueue& queue = *made;
  mpSourcerHal = std::move(made);

  ParserHeaders();
  FillModuleSpec(mLiveType);
  if (const int32_t error = LoadSource(queue)) {
    ZudLogReport(LOG_ERROR, kTag, "LoadSource failed!");
    return error;
  }
  ZudLogReport(LOG_INFO, kTag, "Construct done.");
  return ME_OK;
}

void CModuleFFMpegQueueSourcer::ParserHeaders() const {
  ZudLogPrint(LOG_INFO, kTag,
              "ParserHeaders:: netcache hls %d, live type %d, sei %d, stream type %d",
              Int32Or(mOptions, "source enable netcache hls", 1), mLiveType, mbLiveSei,
              Int32Or(mOptions, "source stream type"));
  ZudLogPrint(LOG_INFO, kTag, "ParserHeaders:: mGetSeiInterval is %ld",
              Int32Or(mOptions, "get_sei_interval_ms") * kTicksPerMs);
}

// The order matters: tracks are registered before the default sound is looked for, the start
// position is sought before the queue reads, and the facts are noted before UpdateAVPtsUnit passes
// on the start time.
int32_t CModuleFFMpegQueueSourcer::LoadSource(CHalSourcerFFMpegQueue& queue) {
  ZudLogPrint(LOG_INFO, kTag, "LoadSource");
  if (!ZudCheck(!mUrl.empty(), "CHECK (source != NULL) failed!")) return ME_FAILED;
  if (const int32_t error = OpenInput()) return error;
  ZudLogReport(LOG_INFO, kTag, "avformat_find_stream_info begin.");
  if (ZudFormatFindStreamInfo(mpAVFormat.get()) < 0) {
    ZudLogReport(LOG_ERROR, kTag, "av_find_stream_info failed");
    return Fail(kMalformed, INFO_PROBE_FAILED);
  }
  if (mpAVFormat->nb_streams == 0) {
    ZudLogReport(LOG_ERROR, kTag, "avformat_find_stream_info streams are invalid");
    return Fail(kMalformed, INFO_NO_STREAMS);
  }

  DumpFFMpegFileInfo(mpAVFormat.get());
  const int32_t video = FindMediaStream(MEDIA_VIDEO);
  FindMediaStream(MEDIA_AUDIO);
  // FindMediaStream returns the first sound track, but the file may mark another as its default.
  // Its result is dropped above; only the records it adds are needed here.
  const int32_t audio = DefaultSound();
  if (video == kNoTrack && audio == kNoTrack) {
    ZudLogReport(LOG_ERROR, kTag, "No video, no audio, Check me!\n");
    return Fail("statis error prepared unsupported", INFO_NOTHING_PLAYABLE);
  }
  HandleHeaders(video);
  ChooseTracks(video, audio);
  NoteFacts(video);
  UpdateAVPtsUnit();
  RecordSourceStatistics();
  // An input without an address counts here like one of another scheme.
  if (!mpAVFormat->url || !std::string_view(mpAVFormat->url).starts_with("datasrc://"))
    mpConfig->GetStatisticsMessages()->GetPreparedReport()->param.setInt32("statis no bufferring",
                                                                           1);

  // From Start on the queue works on the context, so everything that probes or seeks in it has to
  // be done by now.
  queue.UpdateSourceParam(mOptions);
  queue.SetSource(mpAVFormat.get());
  return queue.Start() == ME_OK ? ME_OK : ME_FAILED;
}

// Numbers the tracks of one type from 0 and records the FFmpeg stream index of each as its
// identity. With sound in streams 1 and 2, track 0 is stream 1 and track 1 is stream 2. Returns
// the identity of track 0, or kNoTrack if there is none.
int32_t CModuleFFMpegQueueSourcer::FindMediaStream(MediaType type) {
  int32_t track = 0;
  for (const int32_t stream : mCatalog.FindMediaStreams(mpAVFormat.get(), type, *GetMediaInfo()))
    AddTrackRecord(stream, track++, type);
  return FindIdentity(0, type);
}

// Goes through the sound tracks in order until one is marked as default. When the numbers run out,
// the first track is taken, and without any sound that lookup gives kNoTrack as well.
int32_t CModuleFFMpegQueueSourcer::DefaultSound() const {
  for (int32_t track = 0;; ++track) {
    const int32_t stream = FindIdentity(track, MEDIA_AUDIO);
    if (stream == kNoTrack) return FindIdentity(0, MEDIA_AUDIO);
    if (mpAVFormat->streams[stream]->disposition & AV_DISPOSITION_DEFAULT) return stream;
  }
}

// Only live streams are tried again; for others the first failure is final. A configured count of
// -1 means three attempts, and a count of 0 still gives one, as the loop tests at its end.
int32_t CModuleFFMpegQueueSourcer::OpenInput() {
  const int32_t configured = mpEnv->GetSourceOpenRetryCount();
  const int32_t attempts = configured == -1 ? kDefaultOpenAttempts : configured;
  int result = 0;
  int32_t phaseError = 0;
  int32_t attempt = 0;
  do {
    // Each attempt needs a new context, since the one before was given up to the open call in
    // TryOpen.
    mpAVFormat.reset(ZudFormatContextAlloc());
    if (!mpAVFormat) {
      ZudLogReport(LOG_ERROR, kTag, "AllocAVFormatContext failed");
      return ME_FAILED;
    }
    // The attempt is counted here, among the arguments of the log call, and the end of the loop
    // depends on it.
    ZudLogReport(LOG_INFO, kTag, "avformat_open_input begin. [%d,%d]", ++attempt, attempts);
    result = TryOpen(&phaseError);
    if (result >= 0) return ME_OK;
  } while (mLiveType > 0 && attempt < attempts);

  // Only network results are translated; for a local file the FFmpeg error is reported as it is.
  if (IsNetworkUrl(mUrl)) result = CacheErrorOf(result);
  if (result == AVERROR(ENOENT)) ZudLogReport(LOG_ERROR, kTag, "file is not exist!");
  ZudLogReport(LOG_ERROR, kTag, "avformat_open_input failed, rval(%d), phase_error_code(%d)",
               result, phaseError);
  return Fail(kMalformed, OpenInfoCode(result, phaseError), result);
}

int CModuleFFMpegQueueSourcer::TryOpen(int32_t* phaseError) {
  // The callback gets its argument as void*, so the cast has to name the very type it is turned
  // back into. With several base classes, the address of this object can differ from that of its
  // IInterruptQuery part.
  mpAVFormat->interrupt_callback = {ZudFormatInterruptCallback,
                                    static_cast<IInterruptQuery*>(this)};
  mpAVFormat->flags |= AVFMT_FLAG_INSERT_EXTRADATA;
  FillSideBlock(*ZudFormatContextGetExtra(mpAVFormat.get()));

  AVDictionary* options = nullptr;
  streams::LetOutlastOutages(&options);
  // Of RTSP. The packets of a camera behind a router don't arrive otherwise.
  av_dict_set(&options, "rtsp_flags", "prefer_tcp", 0);
  if (AString bytes; mOptions.findString("cache data bytes", &bytes))
    av_dict_set_int(&options, "databytes", LeadingInteger(bytes), 0);
  // Set only if the option is there; otherwise FFmpeg's own default for the first live segment
  // holds.
  if (int32_t index = 0; mOptions.findInt32("hls_live_start_index", &index)) {
    ZudLogPrint(LOG_INFO, kTag, "sourcer get hls live start index:%d", index);
    av_dict_set_int(&options, "live_start_index", index, 0);
  }
  // With 0, FFmpeg's reader of playlists would give up before its first segment.
  if (const int32_t reloads = mpConfig->GetInt32("hls_max_reload_times"); reloads > 0)
    av_dict_set_int(&options, "max_reload", reloads, 0);

  // FFmpeg's open call frees a context it was given when it fails, and clears the pointer.
  // Ownership is therefore let go for the call, and reset takes up whatever is left; keeping it
  // would free the context twice.
  AVFormatContext* context = mpAVFormat.release();
  const int result = ZudFormatOpenInput(&context, mUrl.c_str(), nullptr, &options, phaseError);
  mpAVFormat.reset(context);
  // The open call leaves the entries it did not use in the dictionary, and these belong to the
  // caller.
  av_dict_free(&options);
  return result;
}

void CModuleFFMpegQueueSourcer::FillSideBlock(HlxFFmpegData& block) const {
  block.enableNetCache = Int32Or(mOptions, "source enable netcache hls", 1);
  block.containerHint = Int32Or(mOptions, "source stream type");
  // Only the bit of value 2 counts: modes 2 and 3 switch this on, 0 and 1 do not.
  block.seekMode = (Int32Or(mOptions, "source seek mode") & 2) != 0;
  block.currentSliceIndex = -1;
  block.playerId = block.dataSourceId = mpConfig->GetInt32("data source id");
  block.hlsBufferTime = mpConfig->GetInt32("hls_buffer_time");
  block.hlsForceUpdateTime = mpConfig->GetInt32("hls_force_update_time");
  block.hlsStartIndexControl = mpConfig->GetInt32("hls_enable_start_index_control");
}

// Reports a failed load to the statistics and to the engine. It returns ME_FAILED whatever the
// codes, so a caller can return its result directly. Without a context NotifyInfoCode is left out,
// but the message to the engine still goes out.
int32_t CModuleFFMpegQueueSourcer::Fail(const char* statistic, int32_t infoCode,
                                        int32_t extendCode) {
  SetErrorStatistic(statistic);
  if (mpAVFormat) NotifyInfoCode(infoCode);
  SMsg report(MSG_DATASOURCE_INFO);
  report.param.setInt32("info_code", infoCode);
  report.param.setInt32("info_extend_code", extendCode);
  report.param.setInt32("http error code", extend_get_http_error_code());
  report.param.setInt32("upload cdn ip", extend_get_upload_cdn_ip());
  NotifyEngine(std::move(report));
  return ME_FAILED;
}

void CModuleFFMpegQueueSourcer::HandleHeaders(int32_t video) {
  HandleCommonHeaders();
  AString text;
  // The common headers are handled in either case; without a start time there is nothing to seek.
  if (!mOptions.findString("datasource_start_time_ms", &text)) return;
  const int64_t start = LeadingInteger(text);
  ZudLogPrint(LOG_INFO, kTag, "ParserStartTime:%s, value64:%ld, feedmode:%d", text.c_str(), start,
              Int32Or(mOptions, "feed source mode"));
  if (const int32_t accurate = mpConfig->GetInt32("source enable accurate seek")) {
    ZudLogPrint(LOG_INFO, kTag,
                "[accurate]: DataSource hava start_time(%s), we use accurate seek(%d)",
                text.c_str(), accurate);
  }
  // The start is in milliseconds and the target in microseconds. A start of 90000 in a stream that
  // begins at 1400000 gives 90000000 + 1400000 = 91400000. An unknown start_time is negative and
  // counts as 0, and the sum is held at the limit instead of overflowing.
  if (start <= 0) return;
  // The time stamps of a transport stream begin anywhere.
  int64_t target =
      av_sat_add64(av_rescale(start, 1000, 1), std::max<int64_t>(mpAVFormat->start_time, 0));
  if (video != kNoTrack) target = DecodableSeekTime(mpAVFormat.get(), video, target);
  // Stream -1 means that the target is in FFmpeg's common unit and not in the time base of a
  // stream. The result is not looked at, so a failed seek does not make the load fail.
  ZudSeekFrame(mpAVFormat.get(), -1, target, AVSEEK_FLAG_BACKWARD);
}

// Runs once, before the queue starts, so that questions can later be answered without touching the
// context the queue is reading. The bit rates are added up, so a second run would count them
// twice.
void CModuleFFMpegQueueSourcer::NoteFacts(int32_t video) {
  const AVFormatContext& input = *mpAVFormat;
  mFacts.startTime = TicksOf(input.start_time);
  // Some inputs have no I/O context, and these count as not seekable.
  mFacts.seekable = input.pb && (input.pb->seekable & AVIO_SEEKABLE_NORMAL);
  for (const AVStream* const stream : std::span(input.streams, input.nb_streams)) {
    // An unknown or negative rate adds nothing, so the sum is that of the streams which state one.
    mFacts.bitrate += std::max(Saturated(stream->codecpar->bit_rate), 0);
    if (stream->index == video)
      mFacts.pictureSize = {stream->codecpar->width, stream->codecpar->height};
  }
  NoteTracks(FilmTrack::kSound);
  NoteTracks(FilmTrack::kSubtitles);
  const HlxFFmpegData& block = *ZudFormatContextGetExtra(&input);
  mFacts.times = {block.ffmpegOpenTime, block.avioOpenTime, block.probeTime, block.readHeaderTime,
                  block.findStreamInfoTime};
}

// Subtitles are numbered as the sourcer does that plays them.
void CModuleFFMpegQueueSourcer::NoteTracks(FilmTrack::Kind kind) {
  // Only playable streams get a number, counted separately for each kind. If subtitle stream 3 has
  // no decoder and stream 4 has one, stream 4 becomes number 0. For sound the numbers have to
  // agree with the track records, because DescribeTracks compares the two.
  int32_t number = 0;
  for (const AVStream* const stream : std::span(mpAVFormat->streams, mpAVFormat->nb_streams)) {
    const bool playable = kind == FilmTrack::kSound
                              ? FindTrack(stream->index, MEDIA_AUDIO) != kNoTrack
                              : stream->codecpar->codec_type == AVMEDIA_TYPE_SUBTITLE &&
                                    HasSubtitleDecoder(*stream, kTag);
    if (!playable) continue;
    const auto text = [&](const char* key) {
      // A missing entry gives an empty text, as constructing a string from a null pointer is not
      // allowed.
      const AVDictionaryEntry* const entry = av_dict_get(stream->metadata, key, nullptr, 0);
      return std::string(entry ? entry->value : "");
    };
    mFacts.tracks.push_back({.kind = kind,
                             .number = number++,
                             .language = text("language"),
                             .name = text("title"),
                             .isDefault = (stream->disposition & AV_DISPOSITION_DEFAULT) != 0,
                             .isForced = (stream->disposition & AV_DISPOSITION_FORCED) != 0});
  }
}

std::string CModuleFFMpegQueueSourcer::DescribeTracks() const {
  // Which sound plays can change after loading, so it is worked out for each question on a copy,
  // and mFacts stays as loaded. Subtitles are not marked as playing here.
  const std::vector<int32_t> playing = GetEnabledTracks(MEDIA_AUDIO);
  std::vector<FilmTrack> tracks = mFacts.tracks;
  for (FilmTrack& track : tracks)
    track.isPlaying = track.kind == FilmTrack::kSound && std::ranges::count(playing, track.number);
  return WriteFilmTracks(tracks);
}

// Gives each track the time base of its stream, which ConvertTimestamp needs before the first
// packet arrives. With a base of 1/90000, a stamp of 180000 stands for 2 seconds.
void CModuleFFMpegQueueSourcer::UpdateAVPtsUnit() {
  for (const TrackRecord& track : mTracks.All()) {
    const AVRational base = mpAVFormat->streams[track.identity]->time_base;
    if (base.num != 1)  // unusual, but converted as well
      ZudLogPrint(LOG_INFO, kTag,
                  "assertion failed: mpAVFormat->streams[identity]->time_base.num ==1");
    SetTrackTimeBase(base.num, base.den, track.mediaType, track.identity);
  }
  Query<IConfigHAL>(mpConfig)->SetStreamStartTime(mFacts.startTime);
  // Formats whose time stamps may jump, such as MPEG transport streams, carry the AVFMT_TS_DISCONT
  // flag and get 0 here; others get 1.
  mpConfig->SetInt32("source steady time stamps",
                     (mpAVFormat->iformat->flags & AVFMT_TS_DISCONT) == 0);
}

void CModuleFFMpegQueueSourcer::OnRun() {
  CQueueSourcer::OnRun();
  ZudLogPrint(LOG_INFO, kTag, "OnRun Exit.\n");
}

void CModuleFFMpegQueueSourcer::CoverToCGBuffer(const CMediaSample& sample) {
  const AVPacket& packet = *sample.packet;
  const int32_t identity = packet.stream_index;
  // A packet of a track that is not enabled leaves an empty buffer and touches neither the last
  // time nor the output pipe.
  if (CheckIdentityEnabled(identity) != ME_OK) return mCurBuffer.Reset();

  if (sample.type == MEDIA_VIDEO) {
    // AV_NOPTS_VALUE is negative, so a picture without a presentation time falls back on its
    // decoding time. If the converted time is still negative, the picture takes mLastPts, which
    // may come from a sound packet, as both types share it.
    const int64_t pts = ConvertTimestamp(packet.pts >= 0 ? packet.pts : packet.dts, identity);
    mCurBuffer.pts = pts >= 0 ? pts : mLastPts;
    ReportLiveSei(packet, mCurBuffer.pts);
  } else {
    mCurBuffer.pts = ConvertTimestamp(packet.pts, identity);
  }
  // An unknown time is not remembered, so the next picture without a time still gets the last
  // known one.
  if (mCurBuffer.pts != AV_NOPTS_VALUE) mLastPts = mCurBuffer.pts;
  mCurBuffer.SetExtra(sample.codecContext);
  mCurOutPipe = GetIdentityOutputPipe(sample.type, identity);
}

void CModuleFFMpegQueueSourcer::ReportLiveSei(const AVPacket& packet, int64_t ticks) {
  // Needs a live stream and at least one of the three switches; otherwise the packet is not
  // searched at all.
  if (mLiveType <= 0 || !(mbLiveSei || mpEnv->GetStartSeiCheck() || mpEnv->GetEnableSeiInfo()))
    return;
  const VideoTrackInfo* const video = GetCurVideoInfo();
  // The codec tells the reader how to search the packet, so without a current video track there is
  // no text to report.
  const auto text = video ? mSeiReader.NewText(packet, ticks, video->codec) : std::nullopt;
  if (!text) return;
  SMsg info(MSG_DATASOURCE_INFO);
  info.param.setString("statis sei info", AString(*text));
  NotifyEngineDirect(info);
}

// The base class carries out the command first; what follows only writes to the log, and the
// result is passed on unchanged.
std::optional<int32_t> CModuleFFMpegQueueSourcer::RunCommand(const SCmd& cmd) {
  ZudLogPrint(LOG_VERBOSE, kTag, "CModuleFFMpegQueueSourcer::ProcessCmd %d", cmd.code);
  const std::optional<int32_t> result = CQueueSourcer::RunCommand(cmd);
  if (cmd.code == CMD_BEGIN_PLAYBACK)
    ZudLogPrint(LOG_INFO, kTag, "CModuleFFMpegQueueSourcer::CMD_BEGIN_PLAYBACK");
  if (cmd.code == CMD_DOWNLOAD_END_POSITION) {
    ZudLogPrint(LOG_INFO, kTag,
                "CModuleFFMpegQueueSourcer::ProcessCmd get download data end position:%d",
                Int32Or(cmd.param, "download data end position"));
  }
  return result;
}

void CModuleFFMpegQueueSourcer::ChangeTrack(int32_t command, int32_t track, MediaType type) {
  const bool select = command == CMD_SELECT_MODULE_TRACK;
  // Enabling or disabling a picture track goes no further than the log line below. Selecting one
  // is passed on, as are all changes to other types.
  if (select || type != MEDIA_VIDEO) CQueueSourcer::ChangeTrack(command, track, type);
  const char* const change = select ? "Select" : command == CMD_ENABLE_TRACK ? "Enable" : "Disable";
  ZudLogPrint(LOG_INFO, kTag, "Do%sTrack, track:%d, type:%d", change, track, type);
}

int32_t CModuleFFMpegQueueSourcer::CheckSelectTrack(MediaType type, int32_t track) {
  const int32_t identity = FindIdentity(track, type);
  if (identity == kNoTrack) {
    ZudLogPrint(LOG_ERROR, kTag, "CheckSelectTrack meet wrong track:%d", track);
    return ME_NOT_EXIST;
  }
  // A picture track may be selected again while it is enabled. For another type that is answered
  // with ME_PENDING, which here means that the track is already on, while an unknown number gives
  // ME_NOT_EXIST.
  if (type == MEDIA_VIDEO || CheckIdentityEnabled(identity) != ME_OK) return ME_OK;
  ZudLogPrint(LOG_INFO, kTag, "Selected track is already enabled.");
  return ME_PENDING;
}

int32_t CModuleFFMpegQueueSourcer::MsgProc(SMsg& msg) {
  // The route is fetched at the moment of the underflow and kept, so a later question about the
  // impairment gets the state of that time.
  if (msg.code == MSG_DATASOURCE_UNDERFLOW && mpSourcerHal) {
    AMessage query;
    query.setInt32("trace route info", 0);
    // Asked before the lock is taken, so a slow answer does not hold up QueryModuleInfo, which
    // needs the same lock.
    mpSourcerHal->GetParameter(&query);
    const std::scoped_lock lock(mRouteLock);
    mRoute = RouteReport::Read(query);
  }
  return CQueueSourcer::MsgProc(msg);
}

void* CModuleFFMpegQueueSourcer::QueryInterface(const InterfaceId& id) {
  // Gives out the context itself and not a share in it. The pointer is null before the input is
  // opened and after ForceStop or Delete, and a caller must not use it beyond those.
  return id == kFormatContextId ? mpAVFormat.get() : CQueueSourcer::QueryInterface(id);
}

// The first source with an answer ends the search, so the order decides when several could reply.
// The listed names go to the queue, which has to exist by then. A question nobody knows returns
// ME_OK with the query unchanged.
int32_t CModuleFFMpegQueueSourcer::QueryModuleInfo(AMessage* query) {
  if (const auto result = AnswerFromFacts(query)) return *result;
  if (const auto result = AnswerFromCodec(query)) return *result;
  if (const auto result = AnswerFromDataSource(query)) return *result;
  if (const auto result = AnswerFromCounts(query)) return *result;
  for (const char* name :
       {"duration", "buffer duration", "buffer state set", "avg speed before buffering",
        "avg bitrate before buffering", "source seek info"}) {
    if (Asks(*query, name)) return mpSourcerHal->GetParameter(query);
  }
  if (Asks(*query, "abr impairment info")) {
    const std::scoped_lock lock(mRouteLock);
    mRoute.Write(query);
  }
  return ME_OK;
}

// An empty result means that the question is not answered here and the next source is to be tried.
// It is one chain, so a query with several names gets only the first match.
std::optional<int32_t> CModuleFFMpegQueueSourcer::AnswerFromFacts(AMessage* query) {
  // Stands in only while there is no current video track. The size is kept as a pair, with the
  // width in num and the height in den.
  if (Asks(*query, "resolution") && !GetCurVideoInfo() && mFacts.pictureSize) {
    query->setInt32("width", mFacts.pictureSize->num);
    query->setInt32("height", mFacts.pictureSize->den);
  } else if (Asks(*query, "start position")) {
    query->setInt64("start position", mFacts.startTime);
  } else if (Asks(*query, "current bit rate") && !Asks(*query, "variant bit rate")) {
    ZudLogPrint(LOG_DEBUG, kTag, "bitrate from ffmpeg %ld bps", mFacts.bitrate);
    query->setInt64("current bit rate", mFacts.bitrate);
  } else if (Asks(*query, "seekable")) {
    query->setInt32("seekable", mFacts.seekable);
  } else if (Asks(*query, "film tracks")) {
    query->setString("film tracks", DescribeTracks().c_str());
  } else if (Asks(*query, "prepare stage time")) {
    AnswerStageTimes(mFacts.times, query);
  } else {
    return std::nullopt;
  }
  return ME_OK;
}

int32_t CModuleFFMpegQueueSourcer::ForceStop() {
  ZudLogReport(LOG_INFO, kTag, "CModuleFFMpegQueueSourcer::ForceStop");
  // The base class stops first, because the queue was given the context as a plain pointer that
  // must not be in use when it is freed.
  CQueueSourcer::ForceStop();
  mpAVFormat.reset();
  ZudLogReport(LOG_INFO, kTag, "CModuleFFMpegQueueSourcer::ForceStop done.");
  return ME_OK;
}

void CModuleFFMpegQueueSourcer::Delete() {
  ZudLogReport(LOG_INFO, kTag, "Begin Delete");
  StopListening();
  // There is no queue if Construct failed before making one. Otherwise it is stopped and destroyed
  // before the context it reads from goes.
  if (mpSourcerHal) mpSourcerHal->Stop();
  mpSourcerHal.reset();
  mpAVFormat.reset();
  CheckNoPipes();
  CActiveObject::Delete();
  ZudLogReport(LOG_INFO, kTag, "Delete done.");
}
