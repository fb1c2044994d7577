#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <vector>

#include "daemon/merge/flv_metadata.h"
#include "daemon/merge/media_files.h"
#include "daemon/merge/segment_joint.h"

namespace mxget {

enum flv_merge_result : int {
  kFlvSliceMissing = -1,
  kFlvIndexTooLarge = 1030,
  kFlvBadSlice = 1032,
  kFlvCannotCreate = 1033,
  kFlvScanFailed = 1035,
  kFlvNoData = 1036,  // no slices, or a tag's data can't be read
  kFlvWriteFailed = 1037,
};

// A tag of a slice.
struct flv_tag {
  int64_t position = 0;
  std::array<uint8_t, kFlvTagHeaderSize> header{};
  std::array<uint8_t, 2> first_bytes{};  // of its data; zero where it has none
  int64_t time = 0;                      // milliseconds; of sound and video in the merged film

  uint8_t type() const { return header[0]; }
  bool is_media() const { return type() == kFlvAudioTag || type() == kFlvVideoTag; }
  bool is_keyframe() const { return type() == kFlvVideoTag && (first_bytes[0] & 0x10); }
  bool is_sequence_header() const;
  int64_t data_size() const;
  int64_t total_size() const { return kFlvTagHeaderSize + data_size() + kFlvPreviousTagSize; }
  double seconds() const { return static_cast<double>(time) / 1000; }
};

// Lets each slice go on where the one before it has ended. Times are milliseconds.
class flv_clocks {
 public:
  void begin_slice(const track_times& starts);
  int64_t shift(bool video, int64_t time);

 private:
  struct track {
    std::array<int64_t, 3> history{};  // the latest first

    double end() const;
  };

  int64_t mOffset = 0;
  track mAudio;
  track mVideo;
};

// Joins FLV slices: scans them for the metadata of the whole, then copies their sound and video
// tags. It has no files: the derived class brings the bytes. An object serves one thread.
//
// Results are 0 or a flv_merge_result. Each tag is an interruption point of boost::thread.
class Flv_Merge_Basic {
 public:
  virtual ~Flv_Merge_Basic() = default;

  // Takes the output where no file is given; returns the number of bytes taken.
  virtual int write_to_mem(const void* /*bytes*/, int /*length*/) { return 0; }
  // Ends the walk over a slice.
  virtual bool need_stop() { return false; }
  // Returns the number of bytes read.
  virtual int read_slice_data(int index, void* buffer, int length) = 0;
  // Both are negative on failure.
  virtual int seek_slice_data(int index, int64_t position) = 0;
  virtual int read_slice_filesize(int index, int64_t& size) = 0;

 protected:
  void _reset_params();
  // `header_size` becomes the place of the first copied tag.
  int _build_merged_metadata(int64_t& header_size);
  // Both return the number of bytes written.
  size_t write_flv_header(output_file* file);
  size_t write_flv_metadata(output_file* file);
  // Copies the tags between two positions.
  int _build_one_slice2(output_file* file, int index, int64_t start, int64_t end,
                        flv_clocks& clocks);

  // Where the first tag stands, by the slice's header.
  std::optional<int64_t> first_tag_position(int index);
  std::optional<flv_tag> read_tag(int index, int64_t position);

  int mSliceCount = 0;

 private:
  using tag_visitor = std::function<int(int index, const flv_tag& tag)>;

  int _read_flv_first_pass();
  int _read_flv_second_pass(int64_t header_size);
  int describe_video(int index, const flv_tag& tag);
  void adopt_picture_size();
  int copy_tag(output_file* file, int index, const flv_tag& tag);

  // Scans and copy all go through walk(), so that the index and the output agree.
  int scan(const tag_visitor& visit);
  int walk(int index, int64_t start, int64_t end, flv_clocks& clocks, int read_error,
           const tag_visitor& visit);
  // Of the slice's tracks, by its own time.
  track_times first_times(int index, int64_t position, int64_t end);
  int read_at(int index, int64_t position, std::span<uint8_t> bytes);
  size_t write(output_file* file, std::span<const uint8_t> bytes);

  flv_metadata mMetadata;
  size_t mKeyframeCount = 0;
  std::vector<uint8_t> mBuffer = std::vector<uint8_t>(64 * 1024);
};

}  // namespace mxget
