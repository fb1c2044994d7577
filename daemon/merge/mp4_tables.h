#pragma once

#include <cstdint>
#include <vector>

#include "daemon/merge/mp4_boxes.h"
#include "daemon/merge/mp4_tracks.h"

// Computes the tables and box sizes of a merged MP4 file, so that the whole header is known before
// its first byte is written. `chunk` is the number of samples in a chunk, at least 1; `wide` asks
// for 64-bit chunk offsets.
namespace mxget {

namespace box_size {
inline constexpr int64_t kHeader = 8;
inline constexpr int64_t kWideHeader = 16;
inline constexpr int64_t kFtyp = 24;
inline constexpr int64_t kZqvo = 8;
inline constexpr int64_t kMvhd = 108;
inline constexpr int64_t kIods = 21;
inline constexpr int64_t kTkhd = 92;
inline constexpr int64_t kMdhd = 32;
inline constexpr int64_t kHdlr = 55;
inline constexpr int64_t kVmhd = 20;
inline constexpr int64_t kSmhd = 16;
inline constexpr int64_t kDinf = 36;
}  // namespace box_size

inline constexpr uint32_t kMovieTimescale = 600;

CStsd get_stsd(const media_track& track);
CStts get_stts(const media_track& track);
CStss get_stss(const std::vector<CSample>& samples);
CStsc get_stsc(int32_t sample_count, int32_t chunk);
CStsz get_stsz(const std::vector<CSample>& samples);
CStco get_stco(const std::vector<CSample>& samples, int32_t chunk, bool wide);
CCtts get_ctts(const std::vector<CSample>& samples);
CStbl get_video_stbl(const CVideo& video, int32_t chunk, bool wide);
CStbl get_audio_stbl(const CAudio& audio, int32_t chunk, bool wide);
CTrak get_video_trak(const CVideo& video, int32_t chunk, bool wide);
CTrak get_audio_trak(const CAudio& audio, int32_t chunk, bool wide);
// Sound without samples gets no track.
CMoov get_moov(const CVideo& video, const CAudio& audio, const chunk_order& order, bool wide);

// Turns the chunks' sizes into their places in an "mdat" box at `start`; returns that box's size.
uint64_t modify_stco(CMoov& moov, chunk_order order, uint64_t start);

}  // namespace mxget
