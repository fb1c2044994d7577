/*
 * Lets a context be served either by one of FFmpeg's demuxers or by a driver that hangs in the
 * HlxFFmpegData behind `opaque`. Opening, reading, seeking and freeing look there first and take
 * the matching path. Once the stream information is found, a transport stream whose start is
 * negative is marked. From then on reading adds one wrap period to the stamps and seeking takes it
 * off again, so that callers see stamps that rise from a start above zero. Packets read before
 * that step aren't shifted.
 */
#include "media/streams/input/media_input.h"

#include <algorithm>
#include <span>
#include <utility>
#include <vector>

#include "common/osal/clock_time.h"
#include "common/osal/zud_log.h"
#include "media/rezav/module/media_packet.h"
#include "media/streams/input/byte_stream.h"
#include "media/streams/input/extend_utils.h"
#include "media/streams/input/input_driver.h"

namespace {
streams::InputDriver* DriverOf(const AVFormatContext* context) {
  const HlxFFmpegData* const extra = ZudFormatContextGetExtra(context);
  return extra ? extra->driver.get() : nullptr;
}

// The time stamps of a transport stream have 33 bits. When they begin shortly before they wrap,
// FFmpeg counts them back from there, below zero. To all others they count on from the first.
constexpr int kWrapBits = 33;
// 2^33 ticks of this clock last about 95443.7 seconds, or 26.5 hours.
constexpr AVRational kWrapClock{1, 90000};

// One wrap period in units of `timeBase`, or 0 for an unmarked context, so that callers can add it
// without asking. In microseconds it is 95443717689.
int64_t WrapOffset(const AVFormatContext* context, AVRational timeBase) {
  const HlxFFmpegData* const extra = ZudFormatContextGetExtra(context);
  return extra && extra->beginsBeforeWrap
             ? av_rescale_q(int64_t{1} << kWrapBits, kWrapClock, timeBase)
             : 0;
}

// AV_NOPTS_VALUE is the smallest int64_t. With an offset added it would pass for a real stamp.
void Shift(int64_t* stamp, int64_t offset) {
  if (*stamp != AV_NOPTS_VALUE) *stamp += offset;
}

// Marks the context and shifts the start times that FFmpeg has already stored. A start of -2000000
// microseconds becomes 95441717689. The mark also ends a second call early, so the period isn't
// added twice.
void CountOnFromFirstStamp(AVFormatContext* context) {
  HlxFFmpegData* const extra = ZudFormatContextGetExtra(context);
  const std::span streams(context->streams, context->nb_streams);
  if (!extra || extra->beginsBeforeWrap || context->start_time == AV_NOPTS_VALUE ||
      context->start_time >= 0 ||
      std::ranges::none_of(streams, [](auto* one) { return one->pts_wrap_bits == kWrapBits; }))
    return;
  // Comes before the shifts, as WrapOffset gives 0 until it is set.
  extra->beginsBeforeWrap = true;
  Shift(&context->start_time, WrapOffset(context, {1, AV_TIME_BASE}));
  for (AVStream* const stream : streams)
    Shift(&stream->start_time, WrapOffset(context, stream->time_base));
}

// The streams that the latest table of this stream's programme names; none when it names it no
// more.
std::vector<AVStream*> ProgramOf(const AVFormatContext& context, int stream) {
  std::vector<AVStream*> members;
  for (const AVProgram* const program : std::span(context.programs, context.nb_programs)) {
    const std::span indexes(program->stream_index, program->nb_stream_indexes);
    // The first programme that has the stream is taken, even if others share it.
    if (std::ranges::count(indexes, static_cast<unsigned>(stream)) == 0) continue;
    for (const unsigned index : indexes) members.push_back(context.streams[index]);
    break;
  }
  return members;
}

void TellCodecStream(AVPacket& packet, int32_t stream) {
  PacketOrigin origin = GetPacketOrigin(packet);
  if (std::exchange(origin.codecStream, stream) != stream) SetPacketOrigin(packet, origin);
}

// Gives a packet the index of an earlier track that has left the programme tables, while its own
// track is still in one. If stream 2 has taken over from stream 0, its packets leave as 0 and keep
// 2 as `codecStream`. As long as a programme still names stream 0, both are in use and nothing
// changes.
void ReplaceFirstTrack(AVFormatContext* context, AVPacket* packet) {
  if (context->iformat->name != std::string_view("mpegts")) return;
  const AVStream& stream = *context->streams[packet->stream_index];
  const std::vector<AVStream*> program = ProgramOf(*context, stream.index);
  if (program.empty()) return;
  const AVStream* const first =
      streams::FindCounterpart(stream, program, streams::StreamsOf(*context));
  if (!first || !ProgramOf(*context, first->index).empty()) return;
  // ZudReadFrame takes the time base from the new index, so the stamps must be in that unit.
  av_packet_rescale_ts(packet, stream.time_base, first->time_base);
  TellCodecStream(*packet, stream.index);
  packet->stream_index = first->index;
}
}  // namespace

// Defined here because the header only declares ByteStream and InputDriver, and the unique_ptr
// members need the whole types to destroy them.
HlxFFmpegData::HlxFFmpegData() = default;
HlxFFmpegData::~HlxFFmpegData() = default;

AVFormatContext* ZudFormatContextAlloc() {
  AVFormatContext* context = avformat_alloc_context();
  if (!context) {
    ZudLogReport(LOG_ALWAYS, kNoTag, "avformat_alloc_context failed");
    return nullptr;
  }
  context->opaque = new HlxFFmpegData;
  return context;
}

HlxFFmpegData* ZudFormatContextGetExtra(const AVFormatContext* context) {
  return context ? static_cast<HlxFFmpegData*>(context->opaque) : nullptr;
}

// The driver still uses the context, and the context the bytes.
void ZudFormatContextFree(AVFormatContext* context) {
  // Holds the bytes until the function returns, which is after avformat_close_input.
  const std::unique_ptr<HlxFFmpegData> extra(ZudFormatContextGetExtra(context));
  if (extra) extra->driver.reset();
  avformat_close_input(&context);
}

int ZudFormatOpenInput(AVFormatContext** context, const char* url, const AVInputFormat* format,
                       AVDictionary** options, int32_t* phaseErrorCode) {
  if (!*context) *context = ZudFormatContextAlloc();
  if (!*context) return AVERROR(ENOMEM);
  // A context that the caller made with FFmpeg's own function gets its data here, as the opener
  // uses it unchecked.
  if (!(*context)->opaque) (*context)->opaque = new HlxFFmpegData;

  const int64_t start = SteadyMs();
  const int result =
      streams::avformat_open_input_ext(context, url, format, options, phaseErrorCode);
  // After a failure the context is gone, so the time is stored on success alone.
  if (result >= 0) ZudFormatContextGetExtra(*context)->ffmpegOpenTime = SteadyMs() - start;
  return result;
}

int ZudFormatFindStreamInfo(AVFormatContext* context, AVDictionary** options) {
  const int64_t start = SteadyMs();
  const int result = streams::avformat_find_stream_info(context, options);
  if (HlxFFmpegData* extra = ZudFormatContextGetExtra(context))
    extra->findStreamInfoTime = SteadyMs() - start;
  if (result >= 0) CountOnFromFirstStamp(context);
  return result;
}

int ZudReadFrame(AVFormatContext* context, AVPacket* packet) {
  streams::InputDriver* const driver = DriverOf(context);
  const int result = driver ? driver->Read(packet) : av_read_frame(context, packet);
  if (result < 0) return result;
  // What a driver reads from an input of its own names a track of that one.
  driver ? TellCodecStream(*packet, -1) : ReplaceFirstTrack(context, packet);
  // Looked up after the track may have been replaced, since the stamps are then in the other one's
  // time base.
  const int64_t offset = WrapOffset(context, context->streams[packet->stream_index]->time_base);
  Shift(&packet->pts, offset);
  Shift(&packet->dts, offset);
  return result;
}

int ZudSeekFrame(AVFormatContext* context, int stream, int64_t timestamp, int flags) {
  // Byte positions have no wrap, and an index beyond the streams has no time base to look up.
  if (!(flags & AVSEEK_FLAG_BYTE) && stream < static_cast<int>(context->nb_streams)) {
    const AVRational base =
        stream < 0 ? AVRational{1, AV_TIME_BASE} : context->streams[stream]->time_base;
    // Saturates, so that a target of INT64_MIN, meaning as early as possible, doesn't overflow
    // into a late one.
    timestamp = av_sat_sub64(timestamp, WrapOffset(context, base));
  }
  streams::InputDriver* const driver = DriverOf(context);
  if (!driver) return av_seek_frame(context, stream, timestamp, flags);
  // av_seek_frame resolves a negative stream itself. A driver gets a real index and a stamp in
  // that stream's units: 2000000 microseconds become 180000 at 1/90000.
  const int chosen = stream < 0 ? av_find_default_stream_index(context) : stream;
  if (chosen < 0 || chosen >= static_cast<int>(context->nb_streams)) return AVERROR(EINVAL);
  if (stream < 0 && !(flags & AVSEEK_FLAG_BYTE))
    timestamp = av_rescale_q(timestamp, {1, AV_TIME_BASE}, context->streams[chosen]->time_base);
  return driver->Seek(chosen, timestamp, flags);
}
