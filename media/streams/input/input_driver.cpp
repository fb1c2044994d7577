/*
 * Keeps the process's table of demuxer drivers and searches it by format, first bytes or name, in
 * order of registration. The table only grows, holds bare pointers and is guarded by one mutex.
 * The other functions help a driver describe its context after an inner input: they clone streams,
 * match them between inputs and derive the start time.
 */
#include "media/streams/input/input_driver.h"

extern "C" {
#include <libavutil/avstring.h>
}

#include <algorithm>
#include <mutex>
#include <span>
#include <vector>

namespace streams {
namespace {

struct Rows {
  std::mutex lock;
  std::vector<const InputDriverRow*> all;
};

Rows& TheRows() {
  // Never destroyed, so the table can still be used while static objects are torn down.
  static Rows& rows = *new Rows;
  return rows;
}

template <class Fits>
const InputDriverRow* FindRow(Fits fits) {
  Rows& rows = TheRows();
  const std::scoped_lock lock(rows.lock);
  // `fits` runs with the lock held, and that includes a driver's probe. It must not register or
  // look up drivers itself, as std::mutex can't be locked twice by one thread.
  const auto found = std::ranges::find_if(rows.all, fits);
  return found != rows.all.end() ? *found : nullptr;
}

bool CopySideData(AVStream& stream, const AVStream& model) {
  for (const AVPacketSideData& item : std::span(model.side_data, model.nb_side_data)) {
    uint8_t* const copy = av_stream_new_side_data(&stream, item.type, item.size);
    if (!copy) return false;
    std::copy_n(item.data, item.size, copy);
  }
  return true;
}
}  // namespace

void RegisterInputDriver(const InputDriverRow* row) {
  const std::scoped_lock lock(TheRows().lock);
  TheRows().all.push_back(row);
}

const InputDriverRow* FindInputDriver(const AVInputFormat* format) {
  return FindRow([=](const InputDriverRow* row) { return row->format == format; });
}

const AVInputFormat* ProbeInputDrivers(std::string_view head) {
  const InputDriverRow* const found = FindRow([=](const InputDriverRow* row) {
    // Only the full score of 100 counts; a driver that answers 99 is passed over.
    return row->probe && row->probe(head) == AVPROBE_SCORE_MAX;
  });
  return found ? found->format : nullptr;
}

const AVInputFormat* FindInputFormat(const char* name) {
  const InputDriverRow* const found =
      FindRow([=](const InputDriverRow* row) { return av_match_name(name, row->format->name); });
  return found ? found->format : av_find_input_format(name);
}

AVInputFormat NamedFormat(const char* name, const char* longName) {
  AVInputFormat format{};
  format.name = name;
  format.long_name = longName;
  return format;
}

AVStream* AddStreamLike(AVFormatContext& context, const AVStream& model) {
  AVStream* const stream = avformat_new_stream(&context, nullptr);
  // After a failure the half-described stream stays in the context, which owns it and frees it.
  if (!stream || avcodec_parameters_copy(stream->codecpar, model.codecpar) < 0 ||
      av_dict_copy(&stream->metadata, model.metadata, 0) < 0 || !CopySideData(*stream, model))
    return nullptr;
  // The model's id is not taken over; the index is unique within this context.
  stream->id = stream->index;
  stream->time_base = model.time_base;
  stream->pts_wrap_bits = model.pts_wrap_bits;
  stream->start_time = model.start_time;
  stream->avg_frame_rate = model.avg_frame_rate;
  stream->r_frame_rate = model.r_frame_rate;
  stream->sample_aspect_ratio = model.sample_aspect_ratio;
  stream->disposition = model.disposition;
  return stream;
}

AVStream* FindCounterpart(const AVStream& stream, Streams own, Streams others) {
  const auto isOfItsKind = [&](const AVStream* other) {
    return other->codecpar->codec_type == stream.codecpar->codec_type;
  };
  // Counts the streams of the same kind before this one, which is found in `own` by its address.
  // For the second sound that is 1: among sound, picture, sound the first sound lowers it to 0,
  // the picture is skipped, and the last is returned.
  auto rank = std::count_if(own.begin(), std::ranges::find(own, &stream), isOfItsKind);
  for (AVStream* const other : others) {
    if (isOfItsKind(other) && rank-- == 0) return other;
  }
  return nullptr;
}

void TakeStartTimeFromStreams(AVFormatContext& context) {
  for (const AVStream* stream : StreamsOf(context)) {
    const AVMediaType type = stream->codecpar->codec_type;
    // Subtitles and data don't count, nor do streams whose start is unknown.
    if (stream->start_time == AV_NOPTS_VALUE ||
        (type != AVMEDIA_TYPE_VIDEO && type != AVMEDIA_TYPE_AUDIO))
      continue;
    const int64_t start = av_rescale_q(stream->start_time, stream->time_base, {1, AV_TIME_BASE});
    // A start that the context already has stays when it is earlier. From none, streams at 1.5 s
    // and 1.2 s give 1,200,000.
    if (context.start_time == AV_NOPTS_VALUE || start < context.start_time)
      context.start_time = start;
  }
}

}  // namespace streams
