/*
 * Reads subtitle packets out of a file or address through FFmpeg and posts them to the output pipe
 * of their track. ParseFile opens the input and parks it for Construct, which takes it over, lists
 * the playable subtitle tracks and enables one. After that OnRun's loop does the work: a turn
 * serves a command, rests, or moves at most one packet from ReadSubtitlePacket through mCurBuffer
 * to a pipe. A full pipe, the end of the input or a pause makes the module pending, and a later
 * command sets it going again.
 */
#include "media/modules/subtitle/subtitle_sourcer.h"

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
}

#include <algorithm>
#include <span>

#include "common/osal/log_text.h"
#include "common/osal/zud_log.h"
#include "media/rezav/config/config.h"
#include "media/rezav/utils/codec_tables.h"
#include "media/streams/catalog/stream_catalog.h"

using namespace std::chrono_literals;

namespace {
constexpr const char* kTag = kSubtitleSourcerTag;
constexpr int32_t kPipeDepth = 10;
constexpr size_t kExtraPadding = 128;
constexpr auto kLiveRetry = 100ms;

// Filled by ParseFile and emptied by Construct or ClearParser. It is per thread, so inputs opened
// on different threads don't replace each other, and ParseFile and Construct have to run on the
// same one.
thread_local FormatContextPtr tPendingInput;

// How far a film is read ahead of what plays, and how often that is looked at. The film itself is
// read further, so that a slow drive is asked for nothing twice.
constexpr int64_t kReadAhead = 5 * kTicksPerSecond;
constexpr auto kReadAheadCheck = 1s;

bool IsDrawn(const AVStream& stream) {
  const AVCodecDescriptor* codec = avcodec_descriptor_get(stream.codecpar->codec_id);
  return codec && (codec->props & AV_CODEC_PROP_BITMAP_SUB);
}

// Some programs attach them as files of an unknown kind.
bool IsFont(const AVStream& stream) {
  const AVCodecParameters& codec = *stream.codecpar;
  if (codec.codec_type != AVMEDIA_TYPE_ATTACHMENT || codec.extradata_size < 1) return false;
  if (codec.codec_id == AV_CODEC_ID_TTF || codec.codec_id == AV_CODEC_ID_OTF) return true;
  // The codec id tells nothing here, so the attached file's name decides; av_match_ext ignores
  // case, and "Title.TTF" is a font too.
  const AVDictionaryEntry* const name = av_dict_get(stream.metadata, "filename", nullptr, 0);
  return name && av_match_ext(name->value, "ttf,otf,ttc");
}
}  // namespace

const SModuleRegEntry CModuleFFMpegSubtitleSourcer::kEntry{
    "Module FFMpeg Subtitle Sourcer", CreateModule<CModuleFFMpegSubtitleSourcer>, ParseFile,
    ClearParser};

int32_t CModuleFFMpegSubtitleSourcer::ParseFile(const ModuleRequest& request) {
  const std::string& url = request.source->url;
  ZudLogPrint(LOG_VERBOSE, kTag, "CModuleFFMpegSubtitleSourcer::ParseFile(%s)\n",
              LogText(url).c_str());
  const int result = OpenSubtitleInputWithRetries(url, request.config, &tPendingInput);
  ZudLogPrint(LOG_VERBOSE, kTag, "CModuleFFMpegSubtitleSourcer ParseFile, Score:%d\n", 0);
  return result;
}

int32_t CModuleFFMpegSubtitleSourcer::ClearParser() {
  ZudLogPrint(LOG_VERBOSE, kTag, "CModuleFFMpegSource ClearParser %p",
              static_cast<void*>(tPendingInput.get()));
  tPendingInput.reset();
  return ME_OK;
}

CModuleFFMpegSubtitleSourcer::CModuleFFMpegSubtitleSourcer(const ModuleRequest& request)
    : CActiveSourcer("ModFFmpSrcSubt", request) {}

CModuleFFMpegSubtitleSourcer::~CModuleFFMpegSubtitleSourcer() {
  ZudLogPrint(LOG_VERBOSE, kTag, "~CModuleFFMpegSubtitleSourcer done.\n");
}

void CModuleFFMpegSubtitleSourcer::Delete() {
  ZudLogPrint(LOG_VERBOSE, kTag, "CModuleFFMpegSubtitleSourcer::Delete().\n");
  ZudAssert(GetOutputPipes(MEDIA_ANY).empty(), "mOutputPipe.isEmpty()");
  ZudAssert(GetInputPipes().empty(), "mInputPipe.isEmpty()");
  CActiveSourcer::Delete();
}

int32_t CModuleFFMpegSubtitleSourcer::Construct() {
  ZudLogPrint(LOG_VERBOSE, kTag, "CModuleFFMpegSubtitleSourcer Construct!\n");
  mpAVFormat = std::move(tPendingInput);
  if (!ZudCheck(mpAVFormat != nullptr, "CHECK (mpAVFormat != NULL) failed!")) return ME_FAILED;
  if (const int32_t error = CActiveObject::Construct()) {
    ZudLogPrint(LOG_ERROR, kTag, "CModuleFFMpegSubtitleSourcer inherited Construct failed!");
    return error;
  }
  mbLive = ParserHeaders(mpConfig, kTag);
  DescribeModule("FFMpeg Sourcer Subtitle Module", KIND_SOURCER, {{MEDIA_SUBTITLE, 1}},
                 {{MEDIA_SUBTITLE, kPipeDepth}});
  const int32_t result = LoadSource();
  if (result != ME_OK)
    ZudLogPrint(LOG_ERROR, kTag, "CModuleFFMpegSubtitleSourcer LoadSource failed!");
  return result;
}

// The order matters. Stream info must be known before tracks can be chosen, and FindMediaStream
// must have made the track records before UpdateStreamPtsUnit walks them and SkipOtherStreams asks
// which streams are subtitles.
int32_t CModuleFFMpegSubtitleSourcer::LoadSource() {
  if (!FindStreamInfo(mpAVFormat.get())) return ME_FAILED;
  av_dump_format(mpAVFormat.get(), 0, LogText(mpAVFormat->url).c_str(), 0);
  const int32_t stream = FindMediaStream();
  if (stream == kNoTrack) {
    ZudLogPrint(LOG_ERROR, kTag, "No subtitle in CModuleFFMpegSubtitleSourcer!\n");
    return ME_FAILED;
  }
  ZudLogPrint(LOG_INFO, kTag, "CModuleFFMpegSubtitleSourcer: FindMediaStream subtitle[%d].\n",
              stream);
  const int32_t track = FindTrack(stream, MEDIA_SUBTITLE);
  EnableTrack(track, MEDIA_SUBTITLE);
  SetSpecifiedIdentity(track, MEDIA_SUBTITLE);
  RecordSubtitleTrackStatistics(mpConfig->GetStatisticsMessages(), *GetMediaInfo());
  NotifyEngine(SMsg(MSG_EXTRA_SUBTITLE_STAT));
  TakeFonts();
  UpdateStreamPtsUnit();
  SkipOtherStreams();
  return ME_OK;
}

void CModuleFFMpegSubtitleSourcer::TakeFonts() {
  for (const AVStream* stream : std::span(mpAVFormat->streams, mpAVFormat->nb_streams)) {
    if (!IsFont(*stream)) continue;
    AVCodecParameters& file = *stream->codecpar;
    // Copied out before the free below. With its size set to zero the attachment no longer passes
    // IsFont, so a second call would not add it again.
    const auto* const bytes = reinterpret_cast<const char*>(file.extradata);
    GetMediaInfo()->subtitleFonts.emplace_back(bytes, file.extradata_size);
    av_freep(&file.extradata);  // some have a hundred megabytes of them
    file.extradata_size = 0;
  }
}

// Of a film's other streams one is read on, for it tells how far the film has been read: a track
// with few subtitles would else be sought through the whole of it at once.
void CModuleFFMpegSubtitleSourcer::SkipOtherStreams() {
  // Audio is preferred, then video. With video 0, audio 1 and subtitles 2 and 3, stream 1 sets the
  // pace, 2 and 3 are delivered if they have a track record, and 0 is discarded by the demuxer. In
  // a file of subtitles alone the result is negative and matches no stream.
  mPaceStream = av_find_best_stream(mpAVFormat.get(), AVMEDIA_TYPE_AUDIO, -1, -1, nullptr, 0);
  if (mPaceStream < 0)
    mPaceStream = av_find_best_stream(mpAVFormat.get(), AVMEDIA_TYPE_VIDEO, -1, -1, nullptr, 0);
  for (AVStream* stream : std::span(mpAVFormat->streams, mpAVFormat->nb_streams)) {
    const bool wanted =
        stream->index == mPaceStream || GetIdentityMediaKind(stream->index) == MEDIA_SUBTITLE;
    stream->discard = wanted ? AVDISCARD_DEFAULT : AVDISCARD_ALL;
  }
}

int32_t CModuleFFMpegSubtitleSourcer::FindMediaStream() {
  // The configured number counts playable subtitles, not streams. If streams 2 and 4 have a
  // decoder and 3 has none, they become tracks 0 and 1, and a wanted 1 gives stream 4.
  const int32_t wanted = mpConfig->GetInt32("source subtitle track");
  int32_t count = 0;
  for (const AVStream* stream : std::span(mpAVFormat->streams, mpAVFormat->nb_streams)) {
    if (stream->codecpar->codec_type != AVMEDIA_TYPE_SUBTITLE || !HasSubtitleDecoder(*stream, kTag))
      continue;
    if (PushSubtitleInfo(*stream) != ME_OK) break;
    AddTrackRecord(stream->index, count++, MEDIA_SUBTITLE);
  }
  return FindIdentity(wanted, MEDIA_SUBTITLE);
}

int32_t CModuleFFMpegSubtitleSourcer::PushSubtitleInfo(const AVStream& stream) {
  ZudLogPrint(LOG_VERBOSE, kTag, "push subtitle info here !");
  const AVCodecParameters& codec = *stream.codecpar;
  SubtitleCodecInfo info{.stream = stream.index,
                         .codecType = ConvertFFMpegSubtitleCodec(codec.codec_id),
                         .codecId = codec.codec_id,
                         .codecTag = kFFmpegCodecTag};

  // mStreamContexts keeps the context alive, for the description pushed below holds only a bare
  // pointer to it.
  info.streamContext = mStreamContexts.emplace_back(avcodec_alloc_context3(nullptr)).get();
  if (!info.streamContext || avcodec_parameters_to_context(info.streamContext, &codec) < 0)
    return ME_NO_MEMORY;
  info.streamContext->pkt_timebase = stream.time_base;

  const sp<SMediaInfo> tracks = GetMediaInfo();
  // The padding is allocated but not counted: 400 bytes of extradata take a block of 528, and
  // extraSize stays 400.
  if (codec.extradata_size > 0)
    info.extradata = tracks->AllocExtra(codec.extradata_size + kExtraPadding);
  if (info.extradata) {
    info.extraSize = codec.extradata_size;
    std::copy_n(codec.extradata, info.extraSize, info.extradata);
  }
  tracks->subtitle.push_back(info);
  return ME_OK;
}

void CModuleFFMpegSubtitleSourcer::UpdateStreamPtsUnit() {
  for (const TrackRecord& track : mTracks.All()) {
    const AVRational base = mpAVFormat->streams[track.identity]->time_base;
    ZudAssert(base.num == 1, "mpAVFormat->streams[identity]->time_base.num ==1");
    SetTrackTimeBase(base.num, base.den, MEDIA_SUBTITLE, track.identity);
  }
}

void CModuleFFMpegSubtitleSourcer::OnRun() {
  mState = STATE_RUNNING;
  Reply(ME_OK);
  for (SCmd cmd; mbRun;) {
    // The command that broke off a read goes first, as it came before those still in the queue. It
    // is taken out of mWaitingCmd before it is served, or ServeWhileWaiting would go on reporting
    // it.
    if (mWaitingCmd) {
      cmd = *std::exchange(mWaitingCmd, std::nullopt);
      ProcessCmd(cmd);
    } else if (const int32_t state = mState; state != STATE_RUNNING) {
      if (!ZudCheck(state == STATE_PENDING || state == STATE_ERROR, "Should not be here."))
        ZudLogPrint(LOG_ERROR, kTag, "mState %d.\n", state);
      GetCmd(cmd);
      ProcessCmd(cmd);
    } else if (PeekCmd(cmd)) {
      ProcessCmd(cmd);
    } else if (IsFarAhead()) {
      // Waiting on the queue instead of sleeping lets a command through at once; without one, the
      // limit is looked at again after a second.
      if (GetCmdQueue()->WaitMsgRelative(cmd, kReadAheadCheck) == ME_OK) ProcessCmd(cmd);
    } else if (DeliverPacket() == ME_FAILED) {
      EnterErrorState(ME_FAILED);
    }
  }
  ZudLogPrint(LOG_VERBOSE, kTag, "CModuleFFMpegSubtitleSourcer OnRun Exit.\n");
}

bool CModuleFFMpegSubtitleSourcer::IsFarAhead() {
  if (mReadUntil <= mReadLimit) return false;
  const auto query = std::make_shared<AMessage>();
  int64_t position = 0;
  query->setInt64("current position", position);
  Query<IParamGetHandler>(mpConfig)->GetParam(query);
  query->findInt64("current position", &position);
  SetReadLimit(position);
  return mReadUntil > mReadLimit;
}

void CModuleFFMpegSubtitleSourcer::SetReadLimit(int64_t position) {
  // The offset is taken off to get from playing time to the file's own time: at 60 s with an
  // offset of 2 s, reading may go to 63 s. The saturating sums keep extreme values from wrapping
  // round.
  mReadLimit = av_sat_add64(av_sat_sub64(position, mOffset), kReadAhead);
}

int32_t CModuleFFMpegSubtitleSourcer::DeliverPacket() {
  CThread::SafePoint();
  // A buffer still held from an earlier turn found its pipe full and goes first; only when there
  // is none is the input read.
  if (mCurBuffer.GetBufferType() == ETYPE_BUFFER_NONE) {
    const int32_t read = ReadSubtitlePacket();
    if (read == ME_NOT_NOW) FillEos();
    if (read != ME_OK) return read;
  }
  if (!ZudCheck(mCurOutPipe != nullptr, "CHECK (mCurOutPipe no NULL) failed!")) return ME_FAILED;

  const char* const type = MediaTypeName(MEDIA_SUBTITLE);
  const int32_t room = mCurOutPipe->GetPipeFreeCount();
  if (room <= 0) {
    ZudLogPrint(LOG_VERBOSE, kTag, "Wait for output pipe, type:%s", type);
    // The packet stays in mCurBuffer. OnReleaseFromPipe posts CMD_PIPE_SPACE when a buffer leaves
    // a pipe, and serving that can end this wait.
    mPending.SetWaitTarget(mCurOutPipe.get());
    SetPending(ETYPE_PENDING_WAITOUT);
    return ME_PENDING;
  }
  ZudLogPrint(LOG_VERBOSE, kTag, "(%s)Post to pipe(%p), pipe free count:%d", type,
              static_cast<void*>(mCurOutPipe.get()), room);
  return mCurOutPipe->PostToPipe(std::exchange(mCurBuffer, {}));
}

// Nobody waits for a server that is away. True when a command needs the input, and ends the wait.
bool CModuleFFMpegSubtitleSourcer::ServeWhileWaiting() {
  static constexpr int32_t kLeaveInputAlone[] = {CMD_MODULE_PAUSE, CMD_MODULE_RESUME,
                                                 CMD_PIPE_SPACE, CMD_SUBTITLE_OFFSET,
                                                 CMD_PENDING_CHANGED};
  // Commands that don't touch the input are served on the spot. The first other one is kept and
  // stops the loop, so those behind it stay queued in their order.
  for (SCmd cmd; !mWaitingCmd && PeekCmd(cmd);) {
    if (std::ranges::count(kLeaveInputAlone, cmd.code) > 0)
      ProcessCmd(cmd);
    else
      mWaitingCmd = std::move(cmd);
  }
  return mWaitingCmd.has_value();
}

// ME_NOT_NOW at the end; ME_MORE for a turn without a packet, after which commands are served.
int32_t CModuleFFMpegSubtitleSourcer::ReadSubtitlePacket() {
  const WaitWatch watch([this] { return ServeWhileWaiting(); });
  if (mbMustSeek) SeekInput();
  // A seek that a command has broken off is still owed, so it is tried again after the command has
  // been served.
  mbMustSeek = mWaitingCmd.has_value();
  if (mbMustSeek) return ME_MORE;
  sp<AVPacket> packet = NewPacket();
  const int result = ZudReadFrame(mpAVFormat.get(), packet.get());
  mbMustSeek = mWaitingCmd.has_value();  // broken off, a demuxer may lose its place
  if (result < 0) {
    if (mbMustSeek) return ME_MORE;
    // A live input may grow again, so its end is no end of stream: it is tried again after 100 ms.
    if (mbLive && (result == AVERROR_EOF || result == AVERROR_EXIT)) {
      CThread::Sleep(kLiveRetry);
      return ME_MORE;
    }
    ZudLogPrint(LOG_INFO, kTag, "Stream av_read_frame()<0(ret=%d).\n", result);
    return ME_NOT_NOW;
  }
  const AVStream& stream = *mpAVFormat->streams[packet->stream_index];
  if (stream.index == mPaceStream) {
    // A packet without a time leaves the last known place standing. The packet itself is dropped,
    // and ME_MORE gives OnRun the chance to see whether reading is far enough ahead.
    if (packet->pts != AV_NOPTS_VALUE)
      mReadUntil = av_rescale_q(packet->pts, stream.time_base, {1, kTicksPerSecond});
    return ME_MORE;
  }
  // A drawn subtitle may last until the next.
  if (packet->duration < 1 && !IsDrawn(stream)) {
    ZudLogPrint(LOG_VERBOSE, kTag, "skip invalid packet\n");
    return ME_MORE;
  }
  const MediaType type = GetIdentityMediaKind(packet->stream_index);
  if (type != MEDIA_SUBTITLE) {
    if (type != MEDIA_NONE) ZudLogPrint(LOG_WARNING, kTag, "Check me! read a no subtitle packet");
    return ME_MORE;
  }
  TakePacket(std::move(packet));
  return ME_OK;
}

void CModuleFFMpegSubtitleSourcer::TakePacket(sp<AVPacket> packet) {
  const int32_t stream = packet->stream_index;
  mSubtitleStat.IncreaseOutCount();
  mCurBuffer.SetSource(this);
  mCurBuffer.SetBufferType(ETYPE_BUFFER_DATA);
  mCurBuffer.SetMediaType(MEDIA_SUBTITLE);
  // A missing pts is AV_NOPTS_VALUE, which is negative, so this one test covers both it and real
  // negative times.
  mCurBuffer.pts = ConvertTimestamp(packet->pts < 0 ? packet->dts : packet->pts, stream);
  mCurBuffer.count = mSubtitleStat.GetOutCount();
  mCurBuffer.flags = packet->flags & AV_PKT_FLAG_KEY ? EFLAG_KEY_FRAME : 0;
  mCurBuffer.SetContent(std::move(packet));
  mCurOutPipe = GetIdentityOutputPipe(MEDIA_SUBTITLE, stream);
  ZudLogPrint(LOG_VERBOSE, kTag, "FFmpeg Subtitle Source Set pts: %ld", mCurBuffer.pts);
}

void CModuleFFMpegSubtitleSourcer::FillEos() {
  ZudLogPrint(LOG_INFO, kTag, "Source fill eos to pipe!!");
  CGBuffer end;
  end.SetBufferType(ETYPE_BUFFER_EOS);
  end.SetSource(this);
  // Each pipe gets an end mark of its own media type, and the free count is not asked for as in
  // DeliverPacket. DoFlush lifts the pending state when reading has to go on.
  for (const sp<IPipe>& pipe : GetOutputPipes(MEDIA_ANY)) {
    end.SetMediaType(pipe->GetPipeSpec()->media_type);
    pipe->PostToPipe(end, true);
  }
  SetPending(ETYPE_PENDING_EOS);
}

int32_t CModuleFFMpegSubtitleSourcer::OnReleaseFromPipe(PipeRecord& record) {
  const int32_t result = FinalDataProcess(std::get<CGBuffer>(record));
  // The loop may be waiting for room; it ends the wait itself when it serves this command.
  PostCmd(SCmd(CMD_PIPE_SPACE));
  return result;
}

int32_t CModuleFFMpegSubtitleSourcer::FinalDataProcess(CGBuffer& buffer) {
  if (buffer.GetBufferType() != ETYPE_BUFFER_DATA) {
    ZudLogPrint(LOG_VERBOSE, kTag, "Sourcer release get no data buffer, Buffertype=%d.\n",
                buffer.GetBufferType());
    return ME_NOT_EXIST;
  }
  buffer.Reset();
  return ME_OK;
}
