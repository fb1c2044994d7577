#include "media/streams/hls/playlist_input.h"

#include "common/osal/log_text.h"
#include "media/m3u/playlist_url.h"
#include "media/rezav/utils/bitstream.h"
#include "media/streams/input/extend_utils.h"
#include "media/streams/input/format_probe.h"

namespace streams::hls {
namespace {
constexpr AVRational kMpegTime{1, 90000};
constexpr size_t kScriptHeadSize = 16;
constexpr size_t kWideScriptHeadSize = 32;
constexpr size_t kBordersKept = 64;
constexpr int64_t kShortAnalysis = 1000000;  // microseconds
constexpr int64_t kLargestDrift = 200000;    // microseconds
// A transport stream's demuxer keeps a buffer of this size while it looks for the programme.
constexpr int64_t kHeaderProbeSize = 512 << 10;

int nested_io_open(AVFormatContext* context, AVIOContext**, const char* url, int, AVDictionary**) {
  av_log(context, AV_LOG_ERROR,
         "A HLS playlist item '%s' referred to an external file '%s'. Opening this file was "
         "forbidden for security reasons\n",
         LogText(context->url ? context->url : "").c_str(), LogText(url).c_str());
  return AVERROR(EPERM);
}

bool IsUtf16(std::span<const uint8_t> head) {
  return head.size() > 1 && std::min(head[0], head[1]) == 0xfe &&
         std::max(head[0], head[1]) == 0xff;
}

ByteSpan ExtradataOf(const AVStream& stream) {
  return SpanOf(stream.codecpar->extradata, stream.codecpar->extradata_size);
}

void Move(int64_t& time, int64_t micros, AVRational base) {
  if (time != AV_NOPTS_VALUE && micros != 0)
    time = av_sat_add64(time, av_rescale_q(micros, kMicros, base));
}
}  // namespace

int PlaylistInput::Open() {
  const int64_t first = playlist.curSeqNo;
  const int result = OpenDemuxer();
  if (result >= 0) return AddStreams(StreamsOf(*mDemuxer));
  mDemuxer.reset();
  if (!mContext.IsInterrupted()) return result;
  playlist.curSeqNo = first;  // what probing has read is lost
  return AVERROR_EXIT;
}

int PlaylistInput::OpenDemuxer() {
  mBorders.clear();
  mShifts.clear();
  mLastDiscontinuity = mLastPeriod = -1;
  playlist.needsNewDemuxer = false;
  mDemuxer.reset(ZudFormatContextAlloc());
  if (!mDemuxer || !mPacket) return AVERROR(ENOMEM);
  HlxFFmpegData& extra = *ZudFormatContextGetExtra(mDemuxer.get());
  extra.bytes = ByteStream::Create(std::make_unique<SegmentReader>(mContext, playlist, mBorders));
  if (!extra.bytes) return AVERROR(ENOMEM);
  extra.refusesFurtherFiles = true;
  mDemuxer->io_open = nested_io_open;
  mDemuxer->interrupt_callback = mContext.outer.interrupt_callback;

  const std::string name(playlist.segments.empty() ? "" : withoutQuery(playlist.segments[0].url));
  // Behind a discontinuity the container may be another. Only a script's first segment tells its.
  const bool mayDiffer =
      std::ranges::any_of(playlist.segments, &Segment::discontinuity) && !FindInputDriver(mFormat);
  if (const int error = mFormat && !mayDiffer ? 0 : ChooseFormat(*extra.bytes, name)) return error;
  const int64_t probeSize = std::exchange(mDemuxer->probesize, kHeaderProbeSize);
  AVFormatContext* slot = mDemuxer.release();
  const int result = avformat_open_input_ext(&slot, name.c_str(), mFormat, nullptr, nullptr);
  mDemuxer.reset(slot);
  if (result < 0) return result;

  mDemuxer->probesize = probeSize;
  mDemuxer->fps_probe_size = 0;
  // The streams are known, and playback must not wait for long.
  if (!mStreams.empty()) mDemuxer->max_analyze_duration = kShortAnalysis;
  const int learned = ZudFormatFindStreamInfo(mDemuxer.get());
  return mContext.IsInterrupted() ? AVERROR_EXIT : learned;
}

int PlaylistInput::ChooseFormat(ByteStream& bytes, const std::string& name) {
  // A script's first segments may be too short for a whole probe, and the next far away.
  int result = bytes.Peek(kScriptHeadSize);
  if (result == 0 && IsUtf16(bytes.head())) result = bytes.Peek(kWideScriptHeadSize);
  int score = 0;
  if (result == 0 && ProbeHead(bytes, "", &score) == av_find_input_format("ass")) {
    av_log(&mContext.outer, AV_LOG_ERROR, "probe ass format in hls, change to corva_live_ass");
    mFormat = FindInputFormat("corva_live_ass");
    return 0;
  }
  if (result == 0) {
    result = av_probe_input_buffer_ext(bytes, name.c_str(), 0, Candidates::kStockOnly, &mFormat,
                                       nullptr);
  }
  if (result == 0) return 0;
  av_log(&mContext.outer, AV_LOG_ERROR, "Error when loading first segment '%s'\n",
         LogText(name).c_str());
  if (result != AVERROR_EOF) return result;
  return mContext.extra.lastOpenResult < 0 ? mContext.extra.lastOpenResult : AVERROR_INVALIDDATA;
}

void PlaylistInput::AddLateStreams() {
  const std::span ahead =
      std::span(playlist.segments).subspan(playlist.curSeqNo - playlist.startSeqNo);
  // A live one has little ahead, and reading that would only delay the start.
  if (!playlist.finished || mStreams.empty() ||
      std::ranges::none_of(ahead, &Segment::discontinuity))
    return;
  PlaylistInput later(mContext);
  later.playlist = playlist;
  later.playlist.curSeqNo = playlist.endSeqNo() - std::ssize(ahead) / 2 - 1;
  if (later.OpenDemuxer() < 0) return;
  const AVStream& first = *mStreams.front();
  for (AVStream* const stream : StreamsOf(*later.mDemuxer)) {
    // The places of all periods are counted from the first.
    stream->start_time = av_rescale_q_rnd(first.start_time, first.time_base, stream->time_base,
                                          AVRounding(AV_ROUND_NEAR_INF | AV_ROUND_PASS_MINMAX));
  }
  AddStreams(StreamsOf(*later.mDemuxer));
}

int PlaylistInput::AddStreams(Streams inner) {
  for (const AVStream* model : inner) {
    if (FindCounterpart(*model, inner, mStreams)) continue;
    AVStream* const stream = AddStreamLike(mContext.outer, *model);
    if (!stream) return AVERROR(ENOMEM);
    stream->id = playlist.index;
    if (!mBorders.empty() && mBorders.front().id3Timestamp) {
      stream->time_base = kMpegTime;
      stream->start_time = *mBorders.front().id3Timestamp;
    }
    mStreams.push_back(stream);
  }
  return 0;
}

// A demuxer that begins anew keeps nothing of the old place, whatever its format.
void PlaylistInput::MoveTo(int64_t seqNo, SeekGoal goal) {
  mDemuxer.reset();
  av_packet_unref(mPacket.get());
  mHasPacket = false;
  last_pts = AV_NOPTS_VALUE;
  mPeriodShift = 0;
  if (playlist.passedOver) base_pts_offset = 0;
  playlist.curSeqNo = seqNo;
  mGoal = goal;
}

int PlaylistInput::Peek() {
  while (!mHasPacket) {
    if (!mDemuxer && playlist.finished && playlist.curSeqNo >= playlist.endSeqNo())
      return AVERROR_EOF;
    if (const int error = mDemuxer ? 0 : Open()) return error;
    av_packet_unref(mPacket.get());
    if (const int error = ReadPacket()) return error;
  }
  return 0;
}

int PlaylistInput::ReadPacket() {
  const int result = ZudReadFrame(mDemuxer.get(), mPacket.get());
  if (result == AVERROR_EOF && playlist.needsNewDemuxer) {
    mDemuxer.reset();
    return 0;
  }
  if (result < 0) {
    const int ioError = mDemuxer->pb->error;
    if (ioError == 0) return result;
    ZudFormatContextGetExtra(mDemuxer.get())->bytes->ClearError();
    return ioError;
  }
  if (mDemuxer->nb_streams > mShifts.size()) {
    if (const int error = AddStreams(StreamsOf(*mDemuxer))) return error;
    mShifts.resize(mDemuxer->nb_streams,
                   {.period = mPeriodShift, .base_pts_offset = base_pts_offset});
  }
  const AVStream& inner = *mDemuxer->streams[mPacket->stream_index];
  const AVStream* const outer = FindCounterpart(inner, StreamsOf(*mDemuxer), mStreams);
  if (!outer) return 0;
  ShiftTimes(inner, *outer);
  av_packet_rescale_ts(mPacket.get(), inner.time_base, outer->time_base);
  mPacket->stream_index = outer->index;
  mHasPacket = ReachesGoal();
  return mHasPacket ? TellCodec(inner, *outer) : 0;
}

// Behind another init section the same decoder goes on with other settings. Each key frame brings
// them, as after a seek readers drop packets and begin anew with the first settings.
int PlaylistInput::TellCodec(const AVStream& inner, const AVStream& outer) {
  if (inner.codecpar->codec_id != outer.codecpar->codec_id) {
    // Readers look there for the codec of the packet that they get.
    if (const int error = avcodec_parameters_copy(outer.codecpar, inner.codecpar); error < 0)
      return error;
    mChanging.insert(&outer);
  }
  const ByteSpan extradata = ExtradataOf(inner);
  if (!std::ranges::equal(extradata, ExtradataOf(outer))) mChanging.insert(&outer);
  const bool isInStream = extradata.empty() || IsAnnexBStart(extradata);
  if (isInStream || !(mPacket->flags & AV_PKT_FLAG_KEY) || !mChanging.contains(&outer)) return 0;
  uint8_t* const data =
      av_packet_new_side_data(mPacket.get(), AV_PKT_DATA_NEW_EXTRADATA, extradata.size());
  if (!data) return AVERROR(ENOMEM);
  std::ranges::copy(extradata, data);
  return 0;
}

// The demuxer lags behind the reader, and each stream by a different amount. So a border counts
// for a stream only from its first packet that lies behind it.
void PlaylistInput::PassBorders(Shift& shift, const AVStream& stream, const AVStream& outer) {
  if (mPacket->pts == AV_NOPTS_VALUE) return;
  const int64_t pts = av_rescale_q(mPacket->pts, stream.time_base, kMicros);
  for (const Border& border : mBorders) {
    if (border.position <= shift.passed || border.position > mPacket->pos) continue;
    shift.passed = border.position;
    if (border.id3Timestamp)
      shift.id3 = av_rescale_q(*border.id3Timestamp, kMpegTime, kMicros) - pts;
    const int64_t firstPts = av_sat_add64(pts, shift.id3);
    if (border.start) {
      if (border.position > mLastPeriod) PlacePeriod(border, firstPts, outer);
      shift.period = mPeriodShift;
      shift.base_pts_offset = 0;
    }
    if (!border.discontinuity) continue;
    // The new time stamps begin anywhere, and are to go on where the old ones have ended.
    if (border.position > mLastDiscontinuity && last_pts != AV_NOPTS_VALUE)
      base_pts_offset = av_sat_sub64(last_pts, av_sat_add64(firstPts, shift.period));
    mLastDiscontinuity = std::max(mLastDiscontinuity, border.position);
    shift.base_pts_offset = base_pts_offset;
  }
  if (mBorders.size() > kBordersKept && mBorders.front().position <= shift.passed)
    mBorders.pop_front();
}

// All streams move alike, so that sound and picture stay together.
void PlaylistInput::PlacePeriod(const Border& border, int64_t firstPts, const AVStream& outer) {
  mLastPeriod = border.position;
  base_pts_offset = 0;
  if (outer.start_time == AV_NOPTS_VALUE) return;
  const int64_t origin = av_rescale_q(outer.start_time, outer.time_base, kMicros);
  const int64_t shift = av_sat_sub64(av_sat_add64(origin, *border.start), firstPts);
  // Time stamps that go on across the border are more exact than the playlist's durations.
  const int64_t step = av_sat_sub64(shift, mPeriodShift);
  if (step < -kLargestDrift || step > kLargestDrift) mPeriodShift = shift;
}

void PlaylistInput::ShiftTimes(const AVStream& stream, const AVStream& outer) {
  Shift& shift = mShifts[stream.index];
  PassBorders(shift, stream, outer);
  const int64_t both = av_sat_add64(shift.id3, shift.period);
  Move(mPacket->dts, both, stream.time_base);
  Move(mPacket->pts, av_sat_add64(both, shift.base_pts_offset), stream.time_base);
  if (mPacket->pts != AV_NOPTS_VALUE) {
    const int64_t end = av_sat_add64(mPacket->pts, mPacket->duration);
    last_pts = std::max(last_pts, av_rescale_q(end, stream.time_base, kMicros));
  }
}

bool PlaylistInput::ReachesGoal() {
  const int64_t dts = NextDts();
  if (mGoal.time != AV_NOPTS_VALUE && dts != AV_NOPTS_VALUE && dts < mGoal.time) return false;
  if (mGoal.keyStream < 0) mGoal = {};
  if (mPacket->stream_index != mGoal.keyStream) return true;
  if (!(mPacket->flags & AV_PKT_FLAG_KEY)) return false;
  mGoal = {};
  return true;
}

int64_t PlaylistInput::NextDts() const {
  if (mPacket->dts == AV_NOPTS_VALUE) return AV_NOPTS_VALUE;
  return av_rescale_q(mPacket->dts, mContext.outer.streams[mPacket->stream_index]->time_base,
                      kMicros);
}

void PlaylistInput::Take(AVPacket* packet) {
  av_packet_move_ref(packet, mPacket.get());
  mHasPacket = false;
}

bool PlaylistInput::IsWanted() const {
  return mStreams.empty() || std::ranges::any_of(mStreams, [](const AVStream* stream) {
           return stream->discard < AVDISCARD_ALL;
         });
}

}  // namespace streams::hls
