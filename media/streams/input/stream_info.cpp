// Learning an input's streams. FFmpeg makes one pass only and ends it once all streams are
// described, so limits that may have to grow are large from the start.

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
}

#include <algorithm>
#include <string_view>

#include "media/rezav/base/codec_context.h"
#include "media/streams/input/extend_utils.h"
#include "media/streams/input/film_length.h"
#include "media/streams/input/input_driver.h"

namespace streams {
namespace {

struct ProbeLimits {
  int64_t bytes;
  int64_t micros;
};
constexpr ProbeLimits kUntouched{5'000'000, 0};
constexpr ProbeLimits kRaised{5'000'000, 5'000'000};
constexpr ProbeLimits kNoLimit{int64_t{1} << 40, int64_t{1} << 40};
// A transport stream describes its tracks only in passing: the picture at a key frame, which may be
// ten seconds away, and the sound behind many megabytes of a picture of high quality.
constexpr ProbeLimits kTransportStream{64'000'000, 12'000'000};

void RaiseTo(AVFormatContext& context, ProbeLimits limits) {
  context.probesize = std::max(context.probesize, limits.bytes);
  context.max_analyze_duration = std::max(context.max_analyze_duration, limits.micros);
}

// True when the limits are higher than the opener's now.
bool extend_probe_raise_limits(AVFormatContext& context) {
  if (!(context.flags & AVFMT_FLAG_PROBE_RAISE_LIMITS)) return false;
  context.fps_probe_size = 0;
  if (context.flags & AVFMT_FLAG_PROBE_NO_LIMIT) {
    RaiseTo(context, kNoLimit);
    return false;
  }
  if (context.probesize >= kRaised.bytes || context.max_analyze_duration >= kRaised.micros)
    return false;
  RaiseTo(context, kRaised);
  return true;
}

bool IsDescribed(AVFormatContext& context) {
  if (context.flags & AVFMT_FLAG_STREAM_INFO_COPIED)
    av_log(&context, AV_LOG_DEBUG, "Params has copyed before !");
  const HlxFFmpegData* const extra = ZudFormatContextGetExtra(&context);
  return extra && extra->driver;
}

int64_t BytesRead(const AVFormatContext& context) {
  return context.pb ? context.pb->bytes_read : 0;
}

// Reads on to the stream's next packet; null when none comes soon.
sp<AVPacket> NextPacketOf(AVFormatContext& context, const AVStream& stream) {
  constexpr int kMostPackets = 2000;
  const sp<AVPacket> packet = NewPacket();
  for (int read = 0; packet && read < kMostPackets; ++read) {
    av_packet_unref(packet.get());
    if (av_read_frame(&context, packet.get()) < 0) return nullptr;
    if (packet->stream_index == stream.index) return packet;
  }
  return nullptr;
}

void DescribeByNextPicture(AVFormatContext& context, AVStream& stream) {
  constexpr int kMostPictures = 600;  // a key frame may be ten seconds away
  const sp<AVCodecContext> codec = NewCodecContext();
  if (!codec || avcodec_parameters_to_context(codec.get(), stream.codecpar) < 0 ||
      avcodec_open2(codec.get(), avcodec_find_decoder(codec->codec_id), nullptr) < 0)
    return;
  std::vector<sp<AVFrame>> pictures;
  for (int packets = 0; pictures.empty() && packets < kMostPictures; ++packets) {
    const sp<AVPacket> packet = NextPacketOf(context, stream);
    if (!packet) return;
    DecodePacket(*codec, *packet, pictures);
  }
  if (pictures.empty()) return;
  avcodec_parameters_from_context(stream.codecpar, codec.get());
  stream.avg_frame_rate = codec->framerate;
}

// A transport stream may announce pictures that begin long after its sound. Then its middle tells
// of them.
void DescribeLatePictures(AVFormatContext& context) {
  AVStream* late = nullptr;
  for (AVStream* const stream : StreamsOf(context)) {
    if (stream->codecpar->codec_type != AVMEDIA_TYPE_VIDEO) continue;
    if (stream->codecpar->width > 0) return;
    if (!late) late = stream;
  }
  if (!late || !context.pb || (context.pb->seekable & AVIO_SEEKABLE_NORMAL) == 0) return;
  const int64_t size = avio_size(context.pb);
  if (size <= 0 || av_seek_frame(&context, -1, size / 2, AVSEEK_FLAG_BYTE) < 0) return;
  DescribeByNextPicture(context, *late);
  if (late->codecpar->width > 0 && av_seek_frame(&context, late->index, 0, 0) >= 0) {
    if (const sp<AVPacket> first = NextPacketOf(context, *late)) late->start_time = first->pts;
  }
  av_seek_frame(&context, -1, 0, AVSEEK_FLAG_BYTE);
}

// A recording tells it once it has come to its end.
void LearnUntoldLength(AVFormatContext& context) {
  if (context.duration > 0 || !FileOnDisk(context)) return;
  if (const int64_t length = MeasureLength(context); length > 0) context.duration = length;
}
}  // namespace

int avformat_find_stream_info(AVFormatContext* context, AVDictionary** options) {
  if (IsDescribed(*context)) return 0;
  const ProbeLimits given{context->probesize, context->max_analyze_duration};
  const bool isTransportStream = context->iformat->name == std::string_view("mpegts");
  if (given.bytes == kUntouched.bytes && given.micros == kUntouched.micros && isTransportStream)
    RaiseTo(*context, kTransportStream);
  const bool raised = extend_probe_raise_limits(*context);

  const int64_t before = BytesRead(*context);
  const int result = ::avformat_find_stream_info(context, options);
  if (raised && BytesRead(*context) - before > given.bytes)
    av_log(context, AV_LOG_INFO, "increase probesize and max_analyze_duration to default.");
  if (result >= 0 && isTransportStream) DescribeLatePictures(*context);
  if (result >= 0) LearnUntoldLength(*context);
  return result;
}

int avformat_quick_find_stream_info(AVFormatContext* context, AVDictionary** options) {
  if (IsDescribed(*context)) return 0;
  const ProbeLimits given{context->probesize, context->max_analyze_duration};
  RaiseTo(*context, kRaised);
  context->fps_probe_size = 0;
  const int result = ::avformat_find_stream_info(context, options);
  av_log(context, AV_LOG_TRACE, "quick_find_stream_info probesize = %ld, read_size = %ld",
         given.bytes, BytesRead(*context));
  if (result >= 0) LearnUntoldLength(*context);
  return result;
}

}  // namespace streams
