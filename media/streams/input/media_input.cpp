#include "media/streams/input/media_input.h"

extern "C" {
#include <libavformat/avformat.h>
}

#include <chrono>

#include "common/osal/zud_log.h"

namespace {

using Clock = std::chrono::steady_clock;

constexpr int32_t kPhaseNoProtocol = 11011;

int64_t MillisecondsSince(Clock::time_point start) {
  return (Clock::now() - start) / std::chrono::milliseconds(1);
}

}  // namespace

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

void ZudFormatContextFree(AVFormatContext* context) {
  const std::unique_ptr<HlxFFmpegData> extra(ZudFormatContextGetExtra(context));
  avformat_close_input(&context);
}

int ZudFormatOpenInput(AVFormatContext** context, const char* url, const AVInputFormat* format,
                       AVDictionary** options, int32_t* phaseErrorCode) {
  if (!*context) *context = ZudFormatContextAlloc();
  if (!*context) return AVERROR(ENOMEM);
  HlxFFmpegData* const extra = ZudFormatContextGetExtra(*context);

  const Clock::time_point start = Clock::now();
  const int result = avformat_open_input(context, url, format, options);
  if (extra) extra->ffmpegOpenTime = MillisecondsSince(start);
  if (result >= 0) return result;

  delete extra;  // FFmpeg has freed the rest
  if (result == AVERROR_PROTOCOL_NOT_FOUND && phaseErrorCode) *phaseErrorCode = kPhaseNoProtocol;
  return result;
}

int ZudFormatFindStreamInfo(AVFormatContext* context, AVDictionary** options) {
  const Clock::time_point start = Clock::now();
  const int result = avformat_find_stream_info(context, options);
  if (HlxFFmpegData* extra = ZudFormatContextGetExtra(context))
    extra->findStreamInfoTime = MillisecondsSince(start);
  return result;
}

int ZudReadFrame(AVFormatContext* context, AVPacket* packet) {
  return av_read_frame(context, packet);
}

int ZudSeekFrame(AVFormatContext* context, int stream, int64_t timestamp, int flags) {
  return av_seek_frame(context, stream, timestamp, flags);
}
