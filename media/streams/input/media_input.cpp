#include "media/streams/input/media_input.h"

#include "common/osal/clock_time.h"
#include "common/osal/zud_log.h"
#include "media/streams/input/byte_stream.h"
#include "media/streams/input/extend_utils.h"
#include "media/streams/input/input_driver.h"

namespace {
streams::InputDriver* DriverOf(const AVFormatContext* context) {
  const HlxFFmpegData* const extra = ZudFormatContextGetExtra(context);
  return extra ? extra->driver.get() : nullptr;
}
}  // namespace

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
  const std::unique_ptr<HlxFFmpegData> extra(ZudFormatContextGetExtra(context));
  if (extra) extra->driver.reset();
  avformat_close_input(&context);
}

int ZudFormatOpenInput(AVFormatContext** context, const char* url, const AVInputFormat* format,
                       AVDictionary** options, int32_t* phaseErrorCode) {
  if (!*context) *context = ZudFormatContextAlloc();
  if (!*context) return AVERROR(ENOMEM);
  if (!(*context)->opaque) (*context)->opaque = new HlxFFmpegData;

  const int64_t start = SteadyMs();
  const int result =
      streams::avformat_open_input_ext(context, url, format, options, phaseErrorCode);
  if (result >= 0) ZudFormatContextGetExtra(*context)->ffmpegOpenTime = SteadyMs() - start;
  return result;
}

int ZudFormatFindStreamInfo(AVFormatContext* context, AVDictionary** options) {
  const int64_t start = SteadyMs();
  const int result = streams::avformat_find_stream_info(context, options);
  if (HlxFFmpegData* extra = ZudFormatContextGetExtra(context))
    extra->findStreamInfoTime = SteadyMs() - start;
  return result;
}

int ZudReadFrame(AVFormatContext* context, AVPacket* packet) {
  streams::InputDriver* const driver = DriverOf(context);
  return driver ? driver->Read(packet) : av_read_frame(context, packet);
}

int ZudSeekFrame(AVFormatContext* context, int stream, int64_t timestamp, int flags) {
  streams::InputDriver* const driver = DriverOf(context);
  if (!driver) return av_seek_frame(context, stream, timestamp, flags);
  const int chosen = stream < 0 ? av_find_default_stream_index(context) : stream;
  if (chosen < 0 || chosen >= static_cast<int>(context->nb_streams)) return AVERROR(EINVAL);
  if (stream < 0 && !(flags & AVSEEK_FLAG_BYTE))
    timestamp = av_rescale_q(timestamp, {1, AV_TIME_BASE}, context->streams[chosen]->time_base);
  return driver->Seek(chosen, timestamp, flags);
}
