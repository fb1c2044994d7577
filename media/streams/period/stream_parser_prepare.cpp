extern "C" {
#include <libavformat/avformat.h>
}

#include "common/osal/clock_time.h"
#include "media/rezav/config/config.h"
#include "media/rezav/utils/component_utils.h"
#include "media/streams/period/stream_parser.h"

namespace {
constexpr int64_t kProbeBytes = 393216;
constexpr int64_t kProbeUs = 1000000;
constexpr int32_t kUsualOpenAttempts = 3;
constexpr const char* kMalformed = "statis error prepared malformed";

enum InfoCode : int32_t {
  INFO_NONE = 0,
  INFO_PROBE_FAILED = 11030,
  INFO_NO_STREAM = 11031,
  INFO_NOTHING_PLAYABLE = 11060,
};

const char* MimeType(AVCodecID codec) {
  static constexpr std::pair<AVCodecID, const char*> kTypes[] = {
      {AV_CODEC_ID_MPEG1VIDEO, "video/mpeg2"},  {AV_CODEC_ID_MPEG2VIDEO, "video/mpeg2"},
      {AV_CODEC_ID_H263, "video/3gpp"},         {AV_CODEC_ID_MJPEG, "video/x-motion-jpeg"},
      {AV_CODEC_ID_MPEG4, "video/mp4v-es"},     {AV_CODEC_ID_H264, "video/avc"},
      {AV_CODEC_ID_VP8, "video/x-vnd.on2.vp8"}, {AV_CODEC_ID_VP9, "video/x-vnd.on2.vp9"},
      {AV_CODEC_ID_HEVC, "video/hevc"},         {AV_CODEC_ID_AMR_NB, "audio/3gpp"},
      {AV_CODEC_ID_AMR_WB, "audio/amr-wb"},     {AV_CODEC_ID_MP1, "audio/mpeg"},
      {AV_CODEC_ID_MP2, "audio/mpeg"},          {AV_CODEC_ID_MP3, "audio/mpeg"},
      {AV_CODEC_ID_AAC, "audio/mp4a-latm"},     {AV_CODEC_ID_AC3, "audio/ac3"},
      {AV_CODEC_ID_VORBIS, "audio/vorbis"},     {AV_CODEC_ID_FLAC, "audio/flac"},
      {AV_CODEC_ID_OPUS, "audio/opus"},
  };
  for (const auto& [id, type] : kTypes) {
    if (id == codec) return type;
  }
  return "notsupport";
}

// A live stream's segment may not be there yet.
int32_t OpenAttempts(IConfigEnvContext& env) {
  int32_t liveType = 0;
  env.GetSourceContext()->options.findInt32("datasource_live_type", &liveType);
  if (liveType <= 0) return 1;
  const int32_t given = env.GetSourceOpenRetryCount();
  return given == -1 ? kUsualOpenAttempts : given;
}
}  // namespace

int32_t CFFmpegStreamParser::HandlePrepare() {
  std::unique_lock lock(mListLock);
  const Surroundings around = mSurroundings;
  lock.unlock();
  if (mMode == PARSER_PRELOAD) {
    ZudLogPrint(LOG_INFO, kTag, "HandlePrepare need preInit");
    const int32_t result = PreInitFFMpegContext();
    ZudLogPrint(LOG_INFO, kTag, "HandlePrepare need preInit done. err:%d", result);
    mMode = PARSER_FIRST;
    if (around.callback) around.callback->OnParserReady(this, result);
    return result;
  }

  Findings found;
  const int32_t result = InitFFMpegContext(around, &found);
  lock.lock();
  mLastError = result;
  mFindings = std::move(found);
  mbPrepared = result == ME_OK;
  lock.unlock();
  if (around.callback) around.callback->OnParserReady(this, result);
  if (result != ME_OK) return ME_FAILED;
  ClearPending(ETYPE_PENDING_START);
  return ME_OK;
}

int32_t CFFmpegStreamParser::OpenInput(int32_t* phaseCode) {
  AVFormatContext* context = ZudFormatContextAlloc();
  if (!context) {
    ZudLogReport(LOG_ERROR, kTag, "AllocAVFormatContext failed!");
    return AVERROR(ENOMEM);
  }
  context->interrupt_callback = {ZudFormatInterruptCallback, static_cast<IInterruptQuery*>(this)};
  context->probesize = kProbeBytes;
  context->max_analyze_duration = kProbeUs;
  context->flags |= AVFMT_FLAG_PROBE_RAISE_LIMITS;
  if (mpPeriod->GetTag() == 1) context->flags |= AVFMT_FLAG_PROBE_NO_LIMIT;
  context->correct_ts_overflow = 0;  // or a seek back is taken for a wrap
  ZudLogPrint(LOG_INFO, kTag, "avformat_open_input begin");
  const int32_t result =
      ZudFormatOpenInput(&context, mpPeriod->GetUrl().c_str(), nullptr, nullptr, phaseCode);
  mpFormat.reset(context);
  if (result < 0) ZudLogReport(LOG_ERROR, kTag, "avformat_open_input fail, ret:%d", result);
  return result;
}

int32_t CFFmpegStreamParser::PreInitFFMpegContext() {
  ZudLogPrint(LOG_INFO, kTag, "PreInitFFMpegContext begin.");
  int32_t phaseCode = 0;
  if (OpenInput(&phaseCode) < 0) return ME_FAILED;
  if (const int32_t result = ZudFormatFindStreamInfo(mpFormat.get()); result < 0) {
    ZudLogReport(LOG_ERROR, kTag, "avformat_find_stream_info fail, ret:%d", result);
    return ME_FAILED;
  }
  if (mpFormat->nb_streams == 0) return ME_FAILED;
  mbPreInitialized = true;
  ZudLogPrint(LOG_INFO, kTag, "PreInitFFMpegContext done.");
  return ME_OK;
}

int32_t CFFmpegStreamParser::OpenAndProbe(const Surroundings& around, StartPlayTimes* times) {
  const int64_t began = SteadyMs();
  int32_t attempts = OpenAttempts(*Query<IConfigEnvContext>(around.config));
  int32_t phaseCode = 0;
  int32_t result = OpenInput(&phaseCode);
  while (result < 0 && --attempts > 0 && !IsInterrupted()) result = OpenInput(&phaseCode);
  if (result < 0) {
    if (result == AVERROR(ENOENT)) ZudLogReport(LOG_ERROR, kTag, "file is not exist!");
    ZudLogReport(LOG_ERROR, kTag, "avformat_open_input failed, ret(%d), phase_error_code(%d)",
                 result, phaseCode);
    ReportSourceError(around, kMalformed, INFO_NONE);
    return ME_FAILED;
  }
  const int64_t opened = SteadyMs();
  result = ZudFormatFindStreamInfo(mpFormat.get());
  if (result < 0) {
    ZudLogReport(LOG_ERROR, kTag, "avformat_find_stream_info fail, ret:%d", result);
    ReportSourceError(around, kMalformed, INFO_PROBE_FAILED);
    return result;
  }
  const HlxFFmpegData& extra = *ZudFormatContextGetExtra(mpFormat.get());
  *times = {opened - began, extra.avioOpenTime, extra.probeTime, extra.readHeaderTime,
            SteadyMs() - opened};
  if (mpFormat->nb_streams > 0) return ME_OK;
  ZudLogReport(LOG_ERROR, kTag, "avformat_find_stream_info streams are invalid");
  ReportSourceError(around, kMalformed, INFO_NO_STREAM);
  return ME_FAILED;
}

int32_t CFFmpegStreamParser::InitFFMpegContext(const Surroundings& around, Findings* found) {
  if (!ZudCheck(Query<IConfigEnvContext>(around.config) && around.tracks,
                "CHECK (pEnv != NULL) failed!"))
    return ME_FAILED;
  if (const int32_t error = mbPreInitialized ? ME_OK : OpenAndProbe(around, &found->times))
    return error;
  if (IsInterrupted()) return AVERROR_EXIT;  // a probe that was cut short may lack a stream
  DumpFFMpegFileInfo(mpFormat.get());

  found->catalog = std::make_shared<StreamCatalog>(around.config, kTag);
  const int32_t video = SelectStreamOfMedia(MEDIA_VIDEO, *found->catalog, *around.tracks);
  const int32_t audio = SelectStreamOfMedia(MEDIA_AUDIO, *found->catalog, *around.tracks);
  if (video < 0 && audio < 0) {
    ZudLogReport(LOG_ERROR, kTag, "No video, no audio, Check me!\n");
    ReportSourceError(around, "statis error prepared unsupported", INFO_NOTHING_PLAYABLE);
    return ME_FAILED;
  }
  for (const AVStream* stream : std::span(mpFormat->streams, mpFormat->nb_streams)) {
    found->tracks.push_back({TypeOf(*stream), FilmTime(stream->start_time, *stream),
                             MimeType(stream->codecpar->codec_id)});
    found->bitrate += std::max<int64_t>(stream->codecpar->bit_rate, 0);
  }
  return ME_OK;
}

int32_t CFFmpegStreamParser::SelectStreamOfMedia(MediaType type, StreamCatalog& catalog,
                                                 SMediaInfo& tracks) {
  const std::vector<int32_t> playable = catalog.FindMediaStreams(mpFormat.get(), type, tracks);
  if (playable.empty()) return -1;
  // Samples are told apart by their type alone: a second stream would be mixed into the first.
  if (type == MEDIA_VIDEO) tracks.video.resize(1);
  if (type == MEDIA_AUDIO) tracks.audio.resize(1);
  for (const AVStream* stream : std::span(mpFormat->streams, mpFormat->nb_streams)) {
    if (TypeOf(*stream) == type && stream->index != playable[0] &&
        stream->index < kSelectableTracks)
      mSelected &= ~(1u << stream->index);
  }
  return playable[0];
}

void CFFmpegStreamParser::ReportSourceError(const Surroundings& around, const char* statistic,
                                            int32_t infoCode) {
  if (IsInterrupted()) return ZudLogPrint(LOG_INFO, kTag, "Source Error when Interrupt");
  around.config->GetStatisticsMessages()->GetErrorReport()->param.setInt32(statistic, 1);
  if (infoCode == INFO_NONE || !around.owner) return;
  SMsg report(MSG_DATASOURCE_INFO);
  report.param.setInt32("info_code", infoCode);
  around.owner->NotifyListener(report);
}
