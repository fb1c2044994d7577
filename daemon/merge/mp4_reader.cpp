/*
 * Parses one slice: finds its "moov" box, gathers the tables of each track in a CTrak and turns
 * them into a list of samples with place, size, length and composition offset. read_mp4() walks
 * the top-level boxes and analysis_container() descends into the nested ones. Only when the whole
 * "moov" is read do get_video() and get_audio() combine the tables, since the boxes may come in
 * any order. Box sizes are checked against the room around them before a payload is taken.
 * mSampleCount and mCreationTime carry over from slice to slice.
 */
#include <algorithm>
#include <array>
#include <boost/thread/thread_only.hpp>
#include <utility>

#include "daemon/merge/big_endian.h"
#include "daemon/merge/mp4_merge_basic.h"

namespace mxget {
namespace {

// The sample tables lie at depth 4 (trak, mdia, minf, stbl); the limit bounds the recursion of
// analysis_container().
constexpr int kMaxNesting = 8;
// Far beyond a segment of many hours, and a film of a whole day. They bound the memory that a
// hostile one can ask for.
constexpr int64_t kMaxMoovSize = 256 << 20;
// About 8.4 million, held against one size table in analysis_stsz() and against the sum over all
// slices in get_samples().
constexpr int64_t kMaxSamples = 1 << 23;

// Where a field stands in version 0 and in version 1 of a box; null when it lies outside.
const uint8_t* field(const CBuf& buf, int64_t version0, int64_t version1, int64_t width) {
  if (buf.available() < 1) return nullptr;
  const int64_t offset = buf.cur[0] == 1 ? version1 : version0;
  return offset + width <= buf.available() ? buf.cur + offset : nullptr;
}

// Reads the entries that follow the 32-bit count at `offset`.
template <class Entry, class Read>
int read_table(const CBuf& buf, int64_t offset, int64_t width, std::vector<Entry>& table,
               Read read) {
  if (buf.available() < offset + 4) return -1;
  const int64_t count = GetBE32(buf.cur + offset);
  // Checked before the table grows, so the count cannot ask for more than the box holds: with 24
  // bytes, an offset of 4 and entries of 8 bytes, 16 bytes remain and a count of 3 is refused.
  if (count * width > buf.available() - offset - 4) return -1;
  table.resize(count);
  for (int64_t i = 0; i < count; ++i) table[i] = read(buf.cur + offset + 4 + i * width);
  return 0;
}

tPair get_pair(const uint8_t* bytes) {
  // Values from 2^31 up turn negative. This gives signed composition offsets, and a negative count
  // makes spread() and get_samples() pass over the run.
  return {static_cast<int32_t>(GetBE32(bytes)), static_cast<int32_t>(GetBE32(bytes + 4))};
}

std::string get_type(const uint8_t* bytes) { return {bytes, bytes + 4}; }

// Moves the window behind the payload.
CBuf take_payload(CBuf& buf, const CHeader& header) {
  // The caller must have checked fits(), or the window could end beyond the bytes.
  const CBuf payload(buf.cur, header.payload_size());
  buf.cur += payload.size;
  return payload;
}

// Gives each sample the value of its run.
void spread(const std::vector<tPair>& runs, std::vector<CSample>& samples,
            int32_t CSample::*field) {
  // Runs {2, 1000} and {1, 500} over four samples give 1000, 1000 and 500 and leave the fourth as
  // it was. Surplus counts stop at the last sample.
  auto sample = samples.begin();
  for (const auto& [count, value] : runs) {
    for (int32_t i = 0; i < count && sample != samples.end(); ++i) (*sample++).*field = value;
  }
}

// How far the edit list moves the track, in seconds.
double shift_of(const CTrak& trak, uint32_t movie_timescale) {
  double nothing = 0;
  // Empty edits add up until the first one that shows media; later edits are not looked at. With
  // 1000 ticks a second in the movie and 30000 in the track, an empty edit of 500 and then a media
  // time of 3000 give 0.5 - 0.1 = 0.4 s.
  for (const auto& [duration, media_time] : trak.edits) {
    if (media_time >= 0) {
      return (movie_timescale > 0 ? nothing / movie_timescale : 0) -
             static_cast<double>(media_time) / trak.timescale;
    }
    nothing += static_cast<double>(duration);
  }
  return 0;
}

float per_second(float units, const CTrak& trak) {
  // With one unit, 30000 ticks a second and 1001 a sample give about 29.97. A result of 0 makes
  // is_usable() refuse the track.
  return trak.sample_delta > 0
             ? static_cast<float>(trak.timescale) * units / static_cast<float>(trak.sample_delta)
             : 0;
}

}  // namespace

int Mp4_Merge_Basic::fail(const char* text) {
  report_failure(text);
  return -1;
}

int Mp4_Merge_Basic::get_header_from_fp(CBuf& buf, CHeader& header) {
  header = {};
  if (buf.available() < 8) return fail("mp4:get_header_from_fp:available_range(4)");
  const uint32_t size = GetBE32(buf.cur);
  const std::string type = get_type(buf.cur + 4);
  buf.cur += 8;
  // A size of 1 announces a 64-bit size behind the type, which makes the header 16 bytes long.
  // Sizes 0 and 2 to 7 are refused; whether a 64-bit size covers its own header is left to fits().
  if (size >= 8) {
    header = {size, 8, type};
    return 0;
  }
  if (size != 1) return fail("mp4:get_header_from_fp:1 != size");
  if (buf.available() < 8) return -1;
  header = {GetBE64(buf.cur), 16, type};
  buf.cur += 8;
  return 0;
}

int Mp4_Merge_Basic::read_mp4(const CSlice& slice, CVideo& video, CAudio& audio,
                              bool structure_only) {
  mSlice = slice;
  for (int64_t position = 0;; boost::this_thread::interruption_point()) {
    // Sixteen bytes hold the longest header. Other payloads are skipped unread, and a slice
    // without "moov" ends in a read beyond its end, which gives -1.
    std::array<uint8_t, 16> bytes;
    if (seek_slice_data(slice.index, position) != 0 ||
        read_slice_data(slice.index, bytes.data(), bytes.size()) != std::ssize(bytes)) {
      return -1;
    }
    CBuf buf(bytes.data(), bytes.size());
    CHeader header;
    if (get_header_from_fp(buf, header) != 0) return -1;

    position += static_cast<int64_t>(header.header_size);
    if (!header.fits(slice.size - position)) {
      return fail("mp4:init_merge:read_mp4:header_size exceed slice size");
    }
    if (header.type == "moov") {
      return read_moov(slice.index, position, header.payload_size(), video, audio, structure_only);
    }
    position += header.payload_size();
  }
}

int Mp4_Merge_Basic::read_moov(int slice, int64_t position, int64_t size, CVideo& video,
                               CAudio& audio, bool structure_only) {
  // Tested before the memory is taken; it also keeps the size within the int that the read takes.
  if (size > kMaxMoovSize) return -1;
  std::vector<uint8_t> bytes(size);
  if (seek_slice_data(slice, position) != 0 ||
      read_slice_data(slice, bytes.data(), static_cast<int>(size)) != size) {
    return -1;
  }
  CMoov moov(bytes.data(), size);
  if (analysis_moov(moov, structure_only) != 0) return -1;
  if (moov.video && get_video(video, *moov.video, slice) != 0) return -1;
  if (moov.audio && get_audio(audio, *moov.audio, slice) != 0) return -1;
  // Samples that share bytes would make a film of any size.
  return video.bytes() + audio.bytes() <= mSlice.size ? 0 : -1;
}

int Mp4_Merge_Basic::analysis_moov(CMoov& moov, bool structure_only) {
  for (CHeader header; moov.available() > 0 && get_header_from_fp(moov, header) == 0;
       boost::this_thread::interruption_point()) {
    if (!header.fits(moov.available())) {
      return fail("mp4:analysis_moov:header_size exceed moov size");
    }
    CBuf payload = take_payload(moov, header);
    if (structure_only) continue;
    if (header.type == "mvhd") analysis_mvhd(payload);
    if (header.type == "trak" && analysis_trak(payload, moov) != 0) return -1;
  }
  return 0;
}

void Mp4_Merge_Basic::analysis_mvhd(const CBuf& buf) {
  if (const uint8_t* timescale = field(buf, 12, 20, 4)) mSliceTimescale = GetBE32(timescale);
  // The first slice with a time other than 0 sets it. Twelve bytes cover the field at 4 in both
  // its widths.
  if (mCreationTime != 0 || buf.available() < 12) return;
  if (buf.cur[0] == 0) mCreationTime = GetBE32(buf.cur + 4);
  if (buf.cur[0] == 1) mCreationTime = GetBE64(buf.cur + 4);
}

int Mp4_Merge_Basic::analysis_trak(CBuf& buf, CMoov& moov) {
  CTrak trak;
  if (analysis_container(buf, trak) != 0) return -1;
  if (trak.kind.empty()) return fail("mp4:analysis_moov:trak type is incorrect");
  // A later track of the same kind replaces the earlier one.
  std::optional<CTrak>& place = trak.kind == "video" ? moov.video : moov.audio;
  place = std::move(trak);
  return 0;
}

int Mp4_Merge_Basic::analysis_container(CBuf& buf, CTrak& trak, int depth) {
  if (depth > kMaxNesting) return -1;
  for (CHeader header; buf.available() > 0 && get_header_from_fp(buf, header) == 0;
       boost::this_thread::interruption_point()) {
    if (!header.fits(buf.available())) {
      return fail("mp4:analysis_container:header_size exceed bufinfo size");
    }
    CBuf payload = take_payload(buf, header);
    if (analysis_child(header.type, payload, trak, depth) != 0) return -1;
  }
  return 0;
}

int Mp4_Merge_Basic::analysis_child(std::string_view type, CBuf& payload, CTrak& trak, int depth) {
  using Self = Mp4_Merge_Basic;
  static constexpr struct {
    std::string_view type;
    int (Self::*read)(const CBuf&, CTrak&) const;
  } kLeaves[] = {
      {"mdhd", &Self::analysis_mdhd}, {"tkhd", &Self::analysis_tkhd},
      {"hdlr", &Self::analysis_hdlr}, {"stsd", &Self::analysis_stsd},
      {"stts", &Self::analysis_stts}, {"stss", &Self::analysis_stss},
      {"stsc", &Self::analysis_stsc}, {"stsz", &Self::analysis_stsz},
      {"stco", &Self::analysis_stco}, {"co64", &Self::analysis_co64},
      {"ctts", &Self::analysis_ctts}, {"elst", &Self::analysis_elst},
  };
  for (const std::string_view container : {"trak", "edts", "mdia", "minf", "stbl"}) {
    if (type == container) return analysis_container(payload, trak, depth + 1);
  }
  for (const auto& leaf : kLeaves) {
    if (type == leaf.type) return (this->*leaf.read)(payload, trak);
  }
  return 0;
}

int Mp4_Merge_Basic::analysis_mdhd(const CBuf& buf, CTrak& trak) const {
  // Version 1 widens the two times before this field from 4 to 8 bytes each, which moves it from
  // 12 to 20.
  const uint8_t* timescale = field(buf, 12, 20, 4);
  if (!timescale) return -1;
  trak.timescale = static_cast<int32_t>(GetBE32(timescale));
  return 0;
}

int Mp4_Merge_Basic::analysis_tkhd(const CBuf& buf, CTrak& trak) const {
  const uint8_t* matrix = field(buf, 40, 52, 36);
  // Width and height are 16.16 fixed-point numbers of which only the whole part is read, so six
  // bytes are enough: four of the width and two of the height.
  const uint8_t* size = field(buf, 76, 88, 6);
  if (!matrix || !size) return -1;
  for (uint32_t& value : trak.matrix) value = GetBE32(std::exchange(matrix, matrix + 4));
  trak.width = GetBE16(size);
  trak.height = GetBE16(size + 4);
  return 0;
}

int Mp4_Merge_Basic::analysis_hdlr(const CBuf& buf, CTrak& trak) const {
  if (buf.available() < 12) return -1;
  const std::string handler = get_type(buf.cur + 8);
  if (handler == "vide") trak.kind = "video";
  if (handler == "soun") trak.kind = "audio";
  return 0;
}

int Mp4_Merge_Basic::analysis_stsd(const CBuf& buf, CTrak& trak) const {
  // Just one description is accepted, so analysis_stsc() can leave out the description index that
  // ends each of its entries.
  if (buf.available() < 16 || GetBE32(buf.cur + 4) != 1) return -1;
  const int64_t entry_size = GetBE32(buf.cur + 8);
  if (entry_size < 8 || entry_size > buf.available() - 8) return -1;
  trak.codec = get_type(buf.cur + 12);
  // The entry's own size and type are left out: an entry of 100 bytes leaves 92 here, from 16 up
  // to 108.
  trak.entry.assign(buf.cur + 16, buf.cur + 8 + entry_size);
  return 0;
}

// The run with the most samples sets the usual length: {1, 3000} and {299, 1001} give 1001.
int Mp4_Merge_Basic::analysis_stts(const CBuf& buf, CTrak& trak) const {
  if (read_table(buf, 4, 8, trak.sample_lengths, get_pair) != 0) return -1;
  // The sound track of a last segment may have no samples at all.
  if (trak.sample_lengths.empty()) return 0;
  // The first sample is often stretched to fill a gap.
  trak.sample_delta = std::ranges::max(trak.sample_lengths, {}, &tPair::first).second;
  return 0;
}

int Mp4_Merge_Basic::analysis_stss(const CBuf& buf, CTrak& trak) const {
  // The optional is filled even by an empty table, and then get_video() marks no sample; without
  // the box it marks all of them.
  return read_table(buf, 4, 4, trak.sync_samples.emplace(), GetBE32);
}

int Mp4_Merge_Basic::analysis_stsc(const CBuf& buf, CTrak& trak) const {
  return read_table(buf, 4, 12, trak.chunk_runs, get_pair);
}

int Mp4_Merge_Basic::analysis_stsz(const CBuf& buf, CTrak& trak) const {
  if (buf.available() < 12) return -1;
  const uint32_t common_size = GetBE32(buf.cur + 4);
  const int64_t count = GetBE32(buf.cur + 8);
  if (count > kMaxSamples) return -1;
  if (common_size == 0) return read_table(buf, 8, 4, trak.sample_sizes, GetBE32);
  // With a common size no table limits the count, so the samples must fit the slice: 1000 of 400
  // bytes need 400000.
  if (count * common_size > mSlice.size) return -1;
  trak.sample_sizes.assign(count, common_size);
  return 0;
}

int Mp4_Merge_Basic::analysis_stco(const CBuf& buf, CTrak& trak) const {
  return read_table(buf, 4, 4, trak.chunk_offsets, GetBE32);
}

int Mp4_Merge_Basic::analysis_co64(const CBuf& buf, CTrak& trak) const {
  return read_table(buf, 4, 8, trak.chunk_offsets, GetBE64);
}

int Mp4_Merge_Basic::analysis_ctts(const CBuf& buf, CTrak& trak) const {
  return read_table(buf, 4, 8, trak.composition_offsets, get_pair);
}

int Mp4_Merge_Basic::analysis_elst(const CBuf& buf, CTrak& trak) const {
  if (buf.available() < 1) return -1;
  if (buf.cur[0] == 1) {
    return read_table(buf, 4, 20, trak.edits, [](const uint8_t* entry) {
      return CEdit{static_cast<int64_t>(GetBE64(entry)), static_cast<int64_t>(GetBE64(entry + 8))};
    });
  }
  return read_table(buf, 4, 12, trak.edits, [](const uint8_t* entry) {
    // The cast to a signed type comes first, so 0xFFFFFFFF becomes -1, an empty edit, and not
    // 4294967295.
    return CEdit{GetBE32(entry), static_cast<int32_t>(GetBE32(entry + 4))};
  });
}

int Mp4_Merge_Basic::get_samples(std::vector<CSample>& samples, const CTrak& trak, int slice) {
  samples.clear();
  const std::vector<tPair>& runs = trak.chunk_runs;
  if (runs.empty()) return 0;
  mSampleCount += std::ssize(trak.sample_sizes);
  if (mSampleCount > kMaxSamples) return -1;

  size_t run = 0;
  int64_t chunk = 1;
  // The offset is a copy that moves on by each sample's size, as the samples of a chunk lie end to
  // end.
  for (uint64_t offset : trak.chunk_offsets) {
    for (int32_t i = 0; i < runs[run].second; ++i) {
      if (samples.size() >= trak.sample_sizes.size()) {
        return fail("mp4:get_samples:stsz_used >= stsz_size");
      }
      const uint32_t size = trak.sample_sizes[samples.size()];
      samples.push_back({.slice = static_cast<uint16_t>(slice), .size = size, .offset = offset});
      offset += size;
    }
    ++chunk;
    // Here `chunk` is already the number of the next chunk. Runs {1, 3} and {5, 2} give chunks 1
    // to 4 three samples each, and chunk 5 and later ones two.
    if (run + 1 < runs.size() && chunk >= runs[run + 1].first) ++run;
  }
  return 0;
}

int Mp4_Merge_Basic::get_track(media_track& track, const CTrak& trak, int slice) {
  track.codec = trak.codec;
  track.entry = trak.entry;
  track.timescale = trak.timescale;
  track.sample_delta = trak.sample_delta;
  if (get_samples(track.samples, trak, slice) != 0) return -1;
  spread(trak.sample_lengths, track.samples, &CSample::delta);
  spread(trak.composition_offsets, track.samples, &CSample::composition_offset);
  // Guards the divisions here and in shift_of().
  if (trak.timescale > 0) {
    track.start =
        static_cast<double>(track.first_time()) / trak.timescale + shift_of(trak, mSliceTimescale);
  }
  return 0;
}

int Mp4_Merge_Basic::get_video(CVideo& video, const CTrak& trak, int slice) {
  if (get_track(video, trak, slice) != 0) return -1;
  video.fps = per_second(1, trak);
  video.width = trak.width;
  video.height = trak.height;
  video.matrix = trak.matrix;

  if (!trak.sync_samples) {
    for (CSample& each : video.samples) each.sync = 1;
    return 0;
  }
  for (const uint32_t number : *trak.sync_samples) {
    // Numbers count from 1; those out of range are ignored.
    if (number >= 1 && number <= video.samples.size()) video.samples[number - 1].sync = 1;
  }
  return 0;
}

int Mp4_Merge_Basic::get_audio(CAudio& audio, const CTrak& trak, int slice) {
  audio.rate = per_second(CAudio::kFrameLength, trak);
  if (get_track(audio, trak, slice) != 0) return -1;
  // Some files stretch it over the pause that follows, which may reach beyond the slice.
  if (!audio.samples.empty()) {
    // With a usual length of 1024, a last one of 50000 becomes 1024; if the next slice starts
    // later, growing_track stretches it again.
    audio.samples.back().delta = std::min(audio.samples.back().delta, audio.sample_delta);
  }
  return 0;
}

}  // namespace mxget
