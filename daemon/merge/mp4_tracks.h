#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace mxget {

// How the pictures are turned and moved when they are shown, as in a file's header.
using display_matrix = std::array<uint32_t, 9>;
inline constexpr display_matrix kUpright = {0x10000, 0, 0, 0, 0x10000, 0, 0, 0, 0x40000000};

// One sample of the merged film, and where its bytes lie.
struct CSample {
  uint16_t slice = 0;
  uint16_t sync = 0;  // 1 for a key frame
  uint32_t size = 0;
  int32_t composition_offset = 0;
  int32_t delta = 0;    // how long it lasts; 0: as long as is usual in its track
  uint64_t offset = 0;  // in the slice's media
};

// What video and sound have in common.
struct media_track {
  int32_t sample_delta = 0;    // the usual length of a sample
  std::string codec;           // four characters
  std::vector<uint8_t> entry;  // the sample entry behind its size and type
  int32_t timescale = 0;
  double start = 0;  // when its first sample is shown, in seconds of the first slice
  std::vector<CSample> samples;

  int32_t length_of(const CSample& sample) const {
    return sample.delta > 0 ? sample.delta : sample_delta;
  }
  uint64_t duration() const;
  int64_t bytes() const;
  // The time that the track itself gives to its first sample.
  int32_t first_time() const { return samples.empty() ? 0 : samples.front().composition_offset; }
  // How far the first slice's edit list moves the track, in seconds.
  double shift() const;
};

struct CVideo : media_track {
  float fps = 0;
  uint32_t width = 0;
  uint32_t height = 0;
  display_matrix matrix = kUpright;

  void reset() { *this = {}; }
};

struct CAudio : media_track {
  static constexpr float kFrameLength = 1024;

  float rate = 0;  // frames per second times kFrameLength: for AAC, the sampling rate

  void reset() { *this = {}; }
};

// Samples of one track that stand together in the file.
struct sample_chunk {
  bool video;
  int32_t first;
  int32_t count;
};

// The order of the chunks in the merged file. The header's offsets and the copying of the samples
// both follow it; the file is valid only because they agree.
struct chunk_order {
  int32_t video_chunk = 0;  // samples in a chunk: about half a second, and at least 1
  int32_t audio_chunk = 0;
  float video_fps = 0;
  float audio_fps = 0;
  int32_t video_count = 0;
  int32_t audio_count = 0;
  int32_t video_next = 0;
  int32_t audio_next = 0;

  chunk_order() = default;
  chunk_order(const CVideo& video, const CAudio& audio);

  bool interleaving() const { return video_next < video_count && audio_next < audio_count; }
  // The chunk that starts earliest; video first at equal times. Nothing behind the last.
  std::optional<sample_chunk> next();
};

}  // namespace mxget
