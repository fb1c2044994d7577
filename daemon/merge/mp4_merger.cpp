/*
 * Joins several segment files into one film: it reads the sample tables of each slice in turn,
 * lays them end to end on the film's two tracks, has the base class write the header and then
 * copies the samples in chunk order. The base class parses and writes the boxes and reaches the
 * files through the overrides at the end. The order is fixed: mVideo and mAudio must be complete
 * before the header is written, and that step sets the mOrder which the copying follows. A stop
 * request ends the work early with result 0.
 */
#include "daemon/merge/mp4_merger.h"

#include <algorithm>
#include <boost/thread/thread_only.hpp>
#include <cmath>
#include <limits>
#include <span>
#include <utility>

#include "daemon/merge/segment_joint.h"

namespace mxget {
namespace {

// Each sample keeps the index of its slice in this field, so the field's width limits the number
// of slices.
constexpr size_t kMaxSlices = std::numeric_limits<decltype(CSample::slice)>::max();

bool is_usable(const CVideo& video) {
  return video.fps > 0 && video.width != 0 && video.height != 0 && !video.codec.empty();
}

bool is_usable(const CAudio& audio) {
  return audio.samples.empty() || (audio.rate > 0 && !audio.codec.empty());
}

constexpr double kLongestTime = 1e15;  // that 64 bits hold in any time scale

// A track of the film, which grows by one slice after another.
template <class Track>
class growing_track {
 public:
  explicit growing_track(Track& film) : mFilm(film) {}

  // In seconds of the film.
  double end() const {
    // mEnd counts from the film's first sample, so a start of 0.5 s and 90000 ticks at 30000 a
    // second give 3.5 s.
    return mFilm.timescale > 0 ? mFilm.start + static_cast<double>(mEnd) / mFilm.timescale : 0;
  }

  // `zero` is where the slice's time 0 lies in the film.
  void add(Track slice, double zero) {
    // A slice without this track leaves the end as it is; the next one that has samples stretches
    // the film's last sample over the gap.
    if (slice.samples.empty()) return;
    if (!mFilm.samples.empty()) return append(slice, zero);
    mFilm = std::move(slice);
    mFilm.start += zero;
    mEnd = static_cast<int64_t>(mFilm.duration());
  }

 private:
  // The slice may count in another time scale: its times are rounded, not its lengths, so nothing
  // adds up.
  void append(const Track& slice, double zero) {
    const double scale =
        slice.timescale > 0 ? static_cast<double>(mFilm.timescale) / slice.timescale : 1;
    const double shift = (zero + slice.shift() - mFilm.shift()) * mFilm.timescale;
    const int64_t begin = std::llround(std::clamp(shift, -kLongestTime, kLongestTime));
    const auto in_film = [&](int64_t time) {
      return begin + std::llround(static_cast<double>(time) * scale);
    };

    // Start of the last sample placed so far. If it is 2000 and the next sample falls at 3500, the
    // delta becomes 1500; if that one falls at 1900, the delta is held to 1 and the next sample
    // starts at 2001.
    int64_t last = mEnd - mFilm.length_of(mFilm.samples.back());
    int64_t time = 0;
    for (CSample sample : slice.samples) {
      // The sample before lasts until this one, and no time comes twice.
      mFilm.samples.back().delta = length(in_film(time) - last);
      last += mFilm.samples.back().delta;
      // Measured from the place the sample really got, so its display time holds even where its
      // start was pushed later.
      sample.composition_offset = static_cast<int32_t>(std::clamp<int64_t>(
          in_film(time + sample.composition_offset) - last, INT32_MIN, INT32_MAX));
      time += slice.length_of(sample);
      sample.delta = length(in_film(time) - last);
      mFilm.samples.push_back(sample);
    }
    mEnd = last + mFilm.samples.back().delta;
  }

  static int32_t length(int64_t time) {
    return static_cast<int32_t>(std::clamp<int64_t>(time, 1, INT32_MAX));
  }

  Track& mFilm;
  int64_t mEnd = 0;  // in the film's time scale
};

}  // namespace

int CMp4_Merger::merge_mp4_file(const std::vector<std::string>& paths, const std::string& output) {
  const int result = mOutput.emplace(output).good() ? write_film(paths) : -1;
  // Closed before the result is given, since a failed close means a failed merge whatever
  // write_film() returned.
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

  growing_track video(mVideo);
  growing_track audio(mAudio);
  for (int i = 0; i < mSlices.count(); ++i) {
    CVideo pictures;
    CAudio sound;
    if (read_slice(i, pictures, sound, false) != 0 || pictures.samples.empty()) return -1;
    if (sound.samples.empty()) sound.start = pictures.start;  // it pauses for this segment
    // Both tracks move by the same amount, which keeps sound and picture together.
    const double zero =
        i == 0 ? 0 : join_segment({video.end(), audio.end()}, {pictures.start, sound.start});
    video.add(std::move(pictures), zero);
    audio.add(std::move(sound), zero);
  }
  if (!is_usable(mVideo) || !is_usable(mAudio)) {
    return fail("mp4:init_merge:media info is incorrect");
  }
  return 0;
}

int CMp4_Merger::write_samples() {
  // A short rest now and then leaves the disk to the downloads and the player.
  const int32_t throttle = std::max(1000, mOrder.video_count / 100);
  // Counts samples of interleaved chunks only. The limit it must pass is 2500 for 250000 pictures,
  // and 1000 for 100000 or fewer.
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
  // After a failed query the size is -1, which read_slice() refuses as it does an empty file.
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
