#include "daemon/merge/mp4_merger.h"

#include <algorithm>
#include <boost/thread/thread_only.hpp>
#include <cmath>
#include <limits>
#include <span>
#include <utility>

namespace mxget {
namespace {

constexpr size_t kMaxSlices = std::numeric_limits<decltype(CSample::slice)>::max();

bool is_usable(const CVideo& video) {
  return video.fps > 0 && video.width != 0 && video.height != 0 && !video.codec.empty();
}

bool is_usable(const CAudio& audio) {
  return audio.samples.empty() || (audio.rate > 0 && !audio.codec.empty());
}

// A slice may count in another time scale. Its ends are rounded, not its lengths, so nothing adds
// up.
void append(media_track& film, const media_track& slice) {
  const double scale =
      slice.timescale > 0 ? static_cast<double>(film.timescale) / slice.timescale : 1;
  const auto fitted = [](double time) {
    return static_cast<int32_t>(std::clamp<double>(time, INT32_MIN, INT32_MAX));
  };
  double end = 0;
  for (CSample sample : slice.samples) {
    const double start = std::exchange(end, end + slice.length_of(sample) * scale);
    sample.delta = fitted(std::round(end) - std::round(start));
    sample.composition_offset = fitted(std::round(sample.composition_offset * scale));
    film.samples.push_back(sample);
  }
}

}  // namespace

int CMp4_Merger::merge_mp4_file(const std::vector<std::string>& paths, const std::string& output) {
  const int result = mOutput.emplace(output).good() ? write_film(paths) : -1;
  const bool closed = mOutput->close();
  mOutput.reset();
  return closed ? result : -1;
}

int CMp4_Merger::write_film(const std::vector<std::string>& paths) {
  if (init_merge(paths) != 0) return -1;
  if (mStop.requested()) return 0;
  if (gen_new_mp4_header() != 0) return -1;
  if (mStop.requested()) return 0;
  return write_samples();
}

int CMp4_Merger::examine_mp4(const std::string& path) {
  mSlices = slice_files({path});
  CVideo video;
  CAudio audio;
  return read_slice(0, video, audio, true);
}

int CMp4_Merger::read_slice(int index, CVideo& video, CAudio& audio, bool structure_only) {
  CSlice slice;
  if (reload_slice(slice, index) <= 0) return -1;
  return read_mp4(slice, video, audio, structure_only);
}

int CMp4_Merger::init_merge(const std::vector<std::string>& paths) {
  if (paths.size() < 2 || paths.size() > kMaxSlices) return -1;
  mSlices = slice_files(paths);

  // The sound may end before the last segment; a gap earlier would shift all that follows.
  bool sound_has_gap = false;
  for (int i = 0; i < mSlices.count(); ++i) {
    CVideo video;
    CAudio audio;
    if (read_slice(i, video, audio, false) != 0 || video.samples.empty()) return -1;
    if (audio.samples.empty() && i + 1 < mSlices.count()) sound_has_gap = true;
    if (i == 0) {
      mVideo = std::move(video);
      mAudio = std::move(audio);
      continue;
    }
    append(mVideo, video);
    append(mAudio, audio);
  }
  if (!is_usable(mVideo) || !is_usable(mAudio) || (sound_has_gap && !mAudio.samples.empty())) {
    return fail("mp4:init_merge:media info is incorrect");
  }
  return 0;
}

int CMp4_Merger::write_samples() {
  // A short rest now and then leaves the disk to the downloads and the player.
  const int32_t throttle = std::max(1000, mOrder.video_count / 100);
  int32_t since_rest = 0;
  while (const auto chunk = mOrder.next()) {
    const std::span samples(chunk->video ? mVideo.samples : mAudio.samples);
    for (const CSample& sample : samples.subspan(chunk->first, chunk->count)) {
      if (write_sample(sample, false) != 0) return -1;
    }
    if (mOrder.interleaving()) since_rest += chunk->count;
    if (since_rest > throttle) {
      boost::this_thread::sleep_for(boost::chrono::milliseconds(1));
      since_rest = 0;
    }
    boost::this_thread::interruption_point();
    if (mStop.requested()) break;
  }
  return 0;
}

int CMp4_Merger::write_data(const void* data, int length) {
  return mOutput ? static_cast<int>(mOutput->write(data, length)) : 0;
}

int64_t CMp4_Merger::reload_slice(CSlice& slice, int index) {
  if (index != -1) slice.index = index;
  if (!mSlices.has(slice.index)) return fail("mp4:reload_slice");
  read_slice_filesize(slice.index, slice.size);
  return slice.size;
}

int CMp4_Merger::seek_slice_data(int index, int64_t position) {
  return mSlices.seek(index, position);
}

int CMp4_Merger::read_slice_data(int index, void* buffer, int length) {
  return mSlices.read(index, buffer, length);
}

int CMp4_Merger::read_slice_filesize(int index, int64_t& size) {
  size = mSlices.size(index);
  return size < 0 ? -1 : 0;
}

}  // namespace mxget
