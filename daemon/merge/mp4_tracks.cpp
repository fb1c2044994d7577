#include "daemon/merge/mp4_tracks.h"

#include <algorithm>

namespace mxget {
namespace {

int32_t half_a_second(float frames_per_second) {
  return std::max(1, static_cast<int32_t>(frames_per_second * 0.5f));
}

sample_chunk take(bool video, int32_t& next, int32_t count, int32_t chunk) {
  const sample_chunk taken{video, next, std::min(chunk, count - next)};
  next += taken.count;
  return taken;
}

}  // namespace

uint64_t media_track::duration() const {
  uint64_t sum = 0;
  for (const CSample& sample : samples) sum += length_of(sample);
  return sum;
}

int64_t media_track::bytes() const {
  int64_t sum = 0;
  for (const CSample& sample : samples) sum += sample.size;
  return sum;
}

double media_track::shift() const {
  return timescale > 0 ? start - static_cast<double>(first_time()) / timescale : 0;
}

chunk_order::chunk_order(const CVideo& video, const CAudio& audio)
    : video_chunk(half_a_second(video.fps)),
      audio_chunk(half_a_second(audio.rate / CAudio::kFrameLength)),
      video_fps(video.fps),
      audio_fps(audio.rate / CAudio::kFrameLength),
      video_count(static_cast<int32_t>(video.samples.size())),
      audio_count(static_cast<int32_t>(audio.samples.size())) {}

std::optional<sample_chunk> chunk_order::next() {
  const bool video = interleaving() ? static_cast<float>(audio_next) / audio_fps >=
                                          static_cast<float>(video_next) / video_fps
                                    : video_next < video_count;
  if (video) return take(true, video_next, video_count, video_chunk);
  if (audio_next < audio_count) return take(false, audio_next, audio_count, audio_chunk);
  return std::nullopt;
}

}  // namespace mxget
