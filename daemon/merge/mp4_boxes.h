#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "daemon/merge/mp4_tracks.h"

namespace mxget {

// A window over bytes that somebody else owns.
struct CBuf {
  const uint8_t* start = nullptr;
  const uint8_t* cur = nullptr;
  int64_t size = 0;  // counted from `start`

  CBuf() = default;
  CBuf(const uint8_t* bytes, int64_t count) : start(bytes), cur(bytes), size(count) {}

  int64_t available() const { return size - (cur - start); }
};

struct CHeader {
  uint64_t size = 0;  // with the header
  uint64_t header_size = 0;
  std::string type;

  // Whether a box of this size can stand in `room` bytes behind its header.
  bool fits(int64_t room) const {
    return size >= header_size && room >= 0 && size - header_size <= static_cast<uint64_t>(room);
  }
  int64_t payload_size() const { return static_cast<int64_t>(size - header_size); }
};

// A segment of the film. Its bytes stay in its file: the window has only a size.
struct CSlice : CBuf {
  int32_t index = -1;
};

struct tPair {
  int32_t first = 0;
  int32_t second = 0;
};

// Shows a part of a track, or for a while nothing of it.
struct CEdit {
  int64_t duration = 0;    // in the movie's time scale
  int64_t media_time = 0;  // in the track's; negative: nothing
};

// The boxes of the merged file. Each `size` counts the box's header too.

struct CStsd {
  int64_t size = 0;
  std::string codec;
  std::vector<uint8_t> entry;
};

struct CStts {
  int64_t size = 0;
  std::vector<tPair> runs;  // a count of samples, and the length of each
};

struct CStss {
  int64_t size = 0;
  std::vector<uint32_t> samples;  // counted from 1
};

struct CStsc {
  int64_t size = 0;
  std::vector<tPair> runs;  // first chunk, samples in each chunk
};

struct CStsz {
  int64_t size = 0;
  std::vector<uint32_t> sizes;
};

struct CStco {
  int64_t size = 0;
  bool wide = false;             // written as "co64"
  std::vector<uint64_t> chunks;  // their sizes at first, their places after modify_stco()
};

struct CCtts {
  int64_t size = 0;
  std::vector<tPair> runs;  // sample count, composition offset
};

// With the "edts" around it. Empty where the times of the samples say enough.
struct CElst {
  int64_t size = 0;
  std::vector<CEdit> edits;
};

struct CStbl {
  int64_t size = 0;
  CStsd stsd;
  CStts stts;
  CStss stss;  // video only
  CStsc stsc;
  CStsz stsz;
  CStco stco;
  CCtts ctts;  // video only
};

struct CMinf {
  int64_t size = 0;
  CStbl stbl;
};

struct CMdia {
  int64_t size = 0;
  CMinf minf;
};

// A track as it is read from a slice, or, with `size`, `duration`, `elst` and `mdia`, as it is
// written.
struct CTrak {
  int64_t size = 0;
  uint32_t height = 0;
  uint32_t width = 0;
  display_matrix matrix = kUpright;
  int32_t timescale = 0;
  int32_t sample_delta = 0;
  std::string kind;  // "video", "audio" or empty
  std::string codec;
  std::vector<uint8_t> entry;
  std::optional<std::vector<uint32_t>> sync_samples;  // without the table, all samples are
  std::vector<tPair> sample_lengths;
  std::vector<tPair> chunk_runs;
  std::vector<uint32_t> sample_sizes;
  std::vector<uint64_t> chunk_offsets;
  std::vector<tPair> composition_offsets;
  std::vector<CEdit> edits;
  uint32_t duration = 0;  // in the movie's time scale
  CElst elst;
  CMdia mdia;

  void reset() { *this = {}; }
};

struct CMoov : CBuf {
  using CBuf::CBuf;

  std::optional<CTrak> video;
  std::optional<CTrak> audio;
  int64_t box_size = 0;  // as written

  void reset() { *this = {}; }
};

}  // namespace mxget
