#include "daemon/merge/flv_merge_basic.h"

#include <algorithm>
#include <boost/thread/thread_only.hpp>
#include <cmath>
#include <utility>

#include "daemon/merge/big_endian.h"

namespace mxget {
namespace {

constexpr int kAvcCodec = 7;
constexpr int kAacFormat = 10;
constexpr int64_t kFirstTagPosition = kFlvHeaderSize + kFlvPreviousTagSize;
constexpr int64_t kPictureHeaderSize = 1 + 256;
constexpr double kNoSize = 1e-7;

struct track_totals {
  double tags = 0;
  double bytes = 0;

  void add(const flv_tag& tag) {
    ++tags;
    bytes += static_cast<double>(tag.data_size());
  }
  double size() const { return bytes + tags * kFlvTagHeaderSize; }
  double size_in_file() const { return size() + tags * kFlvPreviousTagSize; }
  double kilobits() const { return bytes * 8 / 1024; }
};

double per_second(double amount, double seconds) { return seconds > 0 ? amount / seconds : 0; }

}  // namespace

bool flv_tag::is_sequence_header() const {
  if (data_size() < 2 || first_bytes[1] != 0) return false;
  return type() == kFlvVideoTag ? (first_bytes[0] & 0x0F) == kAvcCodec
                                : first_bytes[0] >> 4 == kAacFormat;
}

int64_t flv_tag::data_size() const { return static_cast<int64_t>(GetBE(&header[1], 3)); }

// The interval before the last tag counts: that tag may only mark the end, at the same time.
double flv_clocks::track::end() const {
  return static_cast<double>(history[0] + history[1] - history[2]) / 1000;
}

void flv_clocks::begin_slice(const track_times& starts) {
  mOffset = std::llround(join_segment({mVideo.end(), mAudio.end()}, starts) * 1000);
}

int64_t flv_clocks::shift(bool video, int64_t time) {
  auto& history = (video ? mVideo : mAudio).history;
  // No track steps back.
  history = {std::max(time + mOffset, history[0]), history[0], history[1]};
  return history[0];
}

void Flv_Merge_Basic::_reset_params() {
  mMetadata = {};
  mKeyframeCount = 0;
  mSliceCount = 0;
}

int Flv_Merge_Basic::_build_merged_metadata(int64_t& header_size) {
  if (mSliceCount == 0) return kFlvNoData;
  mMetadata = {};
  mKeyframeCount = 0;
  mMetadata.hasMetadata = true;
  mMetadata.metadatacreator = "nuv";
  if (const int result = _read_flv_first_pass(); result != 0) return result;
  if (mMetadata.hasVideo && (mMetadata.width < kNoSize || mMetadata.height < kNoSize)) {
    adopt_picture_size();
  }

  const auto tag = mMetadata.tag();
  if (!tag) return kFlvIndexTooLarge;
  header_size = kFirstTagPosition + std::ssize(*tag);
  mMetadata.filesize = static_cast<double>(header_size) + mMetadata.datasize;
  return mMetadata.hasKeyframes ? _read_flv_second_pass(header_size) : 0;
}

int Flv_Merge_Basic::_read_flv_first_pass() {
  flv_metadata& m = mMetadata;
  track_totals video;
  track_totals audio;
  const int result = scan([&](int index, const flv_tag& tag) {
    m.lasttimestamp = tag.seconds();
    if (tag.type() == kFlvAudioTag) {
      audio.add(tag);
      if (!m.hasAudio) m.describe_audio(tag.first_bytes[0]);
    }
    if (tag.type() != kFlvVideoTag) return 0;
    video.add(tag);
    m.canSeekToEnd = tag.is_keyframe();
    if (tag.is_keyframe()) {
      ++mKeyframeCount;
      m.lastkeyframetimestamp = tag.seconds();
    }
    return m.hasVideo ? 0 : describe_video(index, tag);
  });
  if (result != 0) return result;

  m.duration = m.lasttimestamp;
  m.datasize = video.size_in_file() + audio.size_in_file();
  m.videosize = video.size();
  m.audiosize = audio.size();
  m.framerate = per_second(video.tags, m.duration);
  m.videodatarate = per_second(video.kilobits(), m.duration);
  m.audiodatarate = per_second(audio.kilobits(), m.duration);
  m.hasKeyframes = mKeyframeCount != 0;
  try {
    m.filepositions.resize(mKeyframeCount);
    m.times.resize(mKeyframeCount);
  } catch (const std::bad_alloc&) {
    std::fputs("Not enough memory for the key frame index.\n", stderr);
    _reset_params();
    return kFlvIndexTooLarge;
  }
  return 0;
}

int Flv_Merge_Basic::_read_flv_second_pass(int64_t header_size) {
  int64_t position = header_size;
  size_t keyframe = 0;
  const int result = scan([&](int /*index*/, const flv_tag& tag) {
    if (tag.is_keyframe() && keyframe < mKeyframeCount) {
      mMetadata.filepositions[keyframe] = static_cast<double>(position);
      mMetadata.times[keyframe++] = tag.seconds();
    }
    if (tag.is_media()) position += tag.total_size();
    return 0;
  });
  mMetadata.lastkeyframelocation = mMetadata.filepositions.back();
  return result;
}

int Flv_Merge_Basic::describe_video(int index, const flv_tag& tag) {
  const auto data = std::span(mBuffer).first(std::min(tag.data_size(), kPictureHeaderSize));
  if (read_at(index, tag.position + kFlvTagHeaderSize, data) != std::ssize(data)) {
    return kFlvScanFailed;
  }
  mMetadata.describe_video(data);
  return 0;
}

// The frames of AVC don't tell their size, but the first slice's own metadata does.
void Flv_Merge_Basic::adopt_picture_size() {
  const auto position = first_tag_position(0);
  const auto tag = position ? read_tag(0, *position) : std::nullopt;
  if (!tag || tag->type() != kFlvScriptTag) return;
  const auto bytes = std::span(mBuffer).first(
      std::min<size_t>(kFlvTagHeaderSize + tag->data_size(), mBuffer.size()));
  mMetadata.adopt_picture_size(bytes.first(read_at(0, *position, bytes)));
}

size_t Flv_Merge_Basic::write_flv_header(output_file* file) {
  const uint8_t flags = (mMetadata.hasAudio ? 4 : 0) | (mMetadata.hasVideo ? 1 : 0);
  const uint8_t header[kFirstTagPosition] = {'F', 'L', 'V', 1, flags, 0, 0, 0, kFlvHeaderSize};
  return write(file, header);
}

size_t Flv_Merge_Basic::write_flv_metadata(output_file* file) {
  const auto tag = mMetadata.tag();
  return tag ? write(file, *tag) : 0;
}

int Flv_Merge_Basic::_build_one_slice2(output_file* file, int index, int64_t start, int64_t end,
                                       flv_clocks& clocks) {
  bool has_media = false;
  const int result = walk(index, start, end, clocks, kFlvBadSlice, [&](int, const flv_tag& tag) {
    if (!tag.is_media()) return 0;
    has_media = true;
    return copy_tag(file, index, tag);
  });
  // The film would lack this slice, and nobody would be told.
  return result == 0 && !has_media ? kFlvBadSlice : result;
}

int Flv_Merge_Basic::copy_tag(output_file* file, int index, const flv_tag& tag) {
  auto header = tag.header;
  PutBE(&header[4], 3, tag.time);
  header[7] = static_cast<uint8_t>(tag.time >> 24);
  if (write(file, header) != header.size()) return kFlvWriteFailed;

  for (int64_t done = kFlvTagHeaderSize; done < tag.total_size();) {
    const auto piece =
        std::span(mBuffer).first(std::min<size_t>(tag.total_size() - done, mBuffer.size()));
    if (read_at(index, tag.position + done, piece) != std::ssize(piece)) return kFlvNoData;
    if (write(file, piece) != piece.size()) return kFlvWriteFailed;
    done += std::ssize(piece);
  }
  return 0;
}

int Flv_Merge_Basic::scan(const tag_visitor& visit) {
  flv_clocks clocks;
  for (int index = 0; index < mSliceCount; ++index) {
    int64_t size = 0;
    if (read_slice_filesize(index, size) < 0) return kFlvSliceMissing;
    const auto start = first_tag_position(index);
    if (!start) return kFlvScanFailed;
    const int result = walk(index, *start, size, clocks, kFlvScanFailed, visit);
    if (result != 0) return result;
  }
  return 0;
}

int Flv_Merge_Basic::walk(int index, int64_t start, int64_t end, flv_clocks& clocks, int read_error,
                          const tag_visitor& visit) {
  // Each later slice repeats the set-up of the decoders, once for each track.
  bool drop_video_header = index > 0;
  bool drop_audio_header = index > 0;
  if (index > 0) clocks.begin_slice(first_times(index, start, end));
  for (int64_t position = start; position + kFlvTagHeaderSize < end && !need_stop();) {
    boost::this_thread::interruption_point();
    auto tag = read_tag(index, position);
    if (!tag) return read_error;
    position += tag->total_size();
    if (position > end) break;

    if (tag->is_media()) {
      const bool video = tag->type() == kFlvVideoTag;
      bool& drop_header = video ? drop_video_header : drop_audio_header;
      if (tag->is_sequence_header() && std::exchange(drop_header, false)) continue;
      tag->time = clocks.shift(video, tag->time);
    }
    if (const int result = visit(index, *tag); result != 0) return result;
  }
  return 0;
}

track_times Flv_Merge_Basic::first_times(int index, int64_t position, int64_t end) {
  constexpr int kTagsLookedAt = 100;  // both tracks mostly begin at once
  std::optional<double> pictures;
  std::optional<double> sound;
  for (int i = 0; i < kTagsLookedAt && position < end && !(pictures && sound); ++i) {
    const auto tag = read_tag(index, position);
    if (!tag) break;
    position += tag->total_size();
    if (!tag->is_media() || tag->is_sequence_header()) continue;
    auto& first = tag->type() == kFlvVideoTag ? pictures : sound;
    if (!first) first = tag->seconds();
  }
  return {pictures.value_or(sound.value_or(0)), sound.value_or(pictures.value_or(0))};
}

std::optional<int64_t> Flv_Merge_Basic::first_tag_position(int index) {
  std::array<uint8_t, kFlvHeaderSize> header;
  if (read_at(index, 0, header) != kFlvHeaderSize) return std::nullopt;
  return GetBE32(&header[5]) + kFlvPreviousTagSize;
}

std::optional<flv_tag> Flv_Merge_Basic::read_tag(int index, int64_t position) {
  std::array<uint8_t, kFlvTagHeaderSize + 2> bytes{};
  if (read_at(index, position, bytes) < kFlvTagHeaderSize) return std::nullopt;
  flv_tag tag;
  tag.position = position;
  std::copy_n(bytes.begin(), tag.header.size(), tag.header.begin());
  std::copy_n(&bytes[kFlvTagHeaderSize], std::min<int64_t>(tag.data_size(), 2),
              tag.first_bytes.begin());
  tag.time = static_cast<int64_t>(GetBE(&bytes[4], 3)) | int64_t{bytes[7]} << 24;
  return tag;
}

int Flv_Merge_Basic::read_at(int index, int64_t position, std::span<uint8_t> bytes) {
  if (seek_slice_data(index, position) < 0) return 0;
  return std::max(0, read_slice_data(index, bytes.data(), static_cast<int>(bytes.size())));
}

size_t Flv_Merge_Basic::write(output_file* file, std::span<const uint8_t> bytes) {
  return file ? file->write(bytes.data(), bytes.size())
              : write_to_mem(bytes.data(), static_cast<int>(bytes.size()));
}

}  // namespace mxget
