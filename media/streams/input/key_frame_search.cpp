#include "media/streams/input/key_frame_search.h"

extern "C" {
#include <libavformat/avformat.h>
}

#include <optional>
#include <string_view>

#include "media/rezav/base/records.h"
#include "media/streams/input/media_input.h"

namespace {
constexpr AVRational kMicroseconds{1, AV_TIME_BASE};
constexpr int kMostProbedPackets = 10000;
// The first picture is decoded some time before the start, at which it is shown.
constexpr int64_t kLongestLeadUs = 5 * AV_TIME_BASE;

// These demuxers seek to any packet, and no picture can be decoded until the next key frame.
bool SeeksBlindly(const AVFormatContext* source) {
  const std::string_view name = source->iformat->name;
  return name == "mpegts" || name == "mpeg";
}

// Where to seek to for the last key frame that is shown before the target, or else for the file's
// first; the target itself when neither is found. Microseconds.
int64_t FindKeyFrameBefore(AVFormatContext* source, int32_t stream, int64_t target) {
  const AVRational timeBase = source->streams[stream]->time_base;
  const auto micros = [=](int64_t stamp) { return av_rescale_q(stamp, timeBase, kMicroseconds); };
  const sp<AVPacket> packet = NewPacket();
  for (const int64_t seconds : {1, 4, 16, 64}) {
    const int64_t reach = av_sat_sub64(target, seconds * AV_TIME_BASE);
    const bool fromStart = reach <= source->start_time;
    const int64_t from = fromStart ? av_sat_sub64(source->start_time, kLongestLeadUs) : reach;
    if (ZudSeekFrame(source, -1, from, AVSEEK_FLAG_BACKWARD) < 0) break;
    std::optional<int64_t> found;
    for (int read = 0; read < kMostProbedPackets; ++read) {
      av_packet_unref(packet.get());
      if (ZudReadFrame(source, packet.get()) < 0) break;
      if (packet->stream_index != stream || packet->dts == AV_NOPTS_VALUE) continue;
      const bool takesAny = fromStart && !found;
      if (micros(packet->dts) > target && !takesAny) break;
      if ((packet->flags & AV_PKT_FLAG_KEY) && (takesAny || micros(packet->pts) <= target))
        found = micros(packet->dts);
    }
    if (found || fromStart) return found.value_or(target);
  }
  return target;
}

}  // namespace

int64_t DecodableSeekTime(AVFormatContext* source, int32_t stream, int64_t target) {
  return SeeksBlindly(source) ? FindKeyFrameBefore(source, stream, target) : target;
}
