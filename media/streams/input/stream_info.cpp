// Learning an input's streams. FFmpeg makes one pass only and ends it once all streams are
// described, so limits that may have to grow are large from the start.

extern "C" {
#include <libavformat/avformat.h>
}

#include <algorithm>
#include <string_view>

#include "media/streams/input/extend_utils.h"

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
}  // namespace

int avformat_find_stream_info(AVFormatContext* context, AVDictionary** options) {
  if (IsDescribed(*context)) return 0;
  const ProbeLimits given{context->probesize, context->max_analyze_duration};
  if (given.bytes == kUntouched.bytes && given.micros == kUntouched.micros &&
      context->iformat->name == std::string_view("mpegts"))
    RaiseTo(*context, kTransportStream);
  const bool raised = extend_probe_raise_limits(*context);

  const int64_t before = BytesRead(*context);
  const int result = ::avformat_find_stream_info(context, options);
  if (raised && BytesRead(*context) - before > given.bytes)
    av_log(context, AV_LOG_INFO, "increase probesize and max_analyze_duration to default.");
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
  return result;
}

}  // namespace streams
