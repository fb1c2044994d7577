#include <algorithm>
#include <cmath>
#include <ctime>
#include <limits>

#include "daemon/merge/big_endian.h"
#include "daemon/merge/mp4_merge_basic.h"
#include "daemon/merge/mp4_tables.h"

namespace mxget {
namespace {

using namespace box_size;

constexpr uint64_t kMax32 = std::numeric_limits<uint32_t>::max();
constexpr uint64_t kSecondsFrom1904To1970 = 2082844800;
constexpr uint32_t kMovieRate = 0x000103E8;  // not quite 1.0, as in all our files
constexpr uint16_t kFullVolume = 0x0100;
constexpr uint16_t kUndeterminedLanguage = 0x55C4;
constexpr uint32_t kVideoTrackId = 1;
constexpr uint32_t kAudioTrackId = 2;

// For a track of which only the rate is known.
void default_timing(media_track& track, float timescale, int32_t sample_delta) {
  if (track.timescale != 0) return;
  track.timescale = static_cast<int32_t>(timescale);
  track.sample_delta = sample_delta;
}

}  // namespace

int Mp4_Merge_Basic::gen_new_mp4_header() {
  default_timing(mVideo, std::round(mVideo.fps * 1000), 1000);
  default_timing(mAudio, mAudio.rate, 1024);
  if (mCreationTime == 0) mCreationTime = std::time(nullptr) + kSecondsFrom1904To1970;
  mOrder = chunk_order(mVideo, mAudio);
  mSlice = {};

  // Wide offsets make the header longer, and with it move every chunk.
  for (const bool wide : {false, true}) {
    CMoov moov = get_moov(mVideo, mAudio, mOrder, wide);
    const uint64_t start = kFtyp + kZqvo + moov.box_size;
    const uint64_t mdat_size = modify_stco(moov, mOrder, start);
    if (!wide && start + mdat_size > kMax32) continue;
    write_ftyp();
    write_zqvo();
    write_moov(moov);
    write_mdat_header(mdat_size, wide);
    break;
  }
  return mWriteFailed ? -1 : 0;
}

int Mp4_Merge_Basic::write_sample(const CSample& sample, bool counting) {
  if (sample.slice != mSlice.index) {
    mSlice.index = sample.slice;
    if (!counting) reload_slice(mSlice, -1);
  }
  if (counting) {
    mCountedBytes += sample.size;
    return 0;
  }

  const int64_t last_start = mSlice.size - sample.size;
  if (last_start < 0 || sample.offset > static_cast<uint64_t>(last_start)) {
    return fail("mp4:write_sample:out_info_.slice.size < sample.fileoffset+sample.size");
  }
  if (seek_slice_data(sample.slice, static_cast<int64_t>(sample.offset)) != 0) return -1;
  for (size_t left = sample.size; left > 0;) {
    const int piece = static_cast<int>(std::min(left, mCopyBuffer.size()));
    if (read_slice_data(sample.slice, mCopyBuffer.data(), piece) != piece) return -1;
    if (write_data(mCopyBuffer.data(), piece) != piece) return -1;
    left -= piece;
  }
  return 0;
}

void Mp4_Merge_Basic::write_ftyp() {
  const char* brand = mVideo.codec == "hvc1" ? "isom" : "iso4";
  write_box(kFtyp, "ftyp");
  write_str(brand);
  write_int4(1);
  write_str(brand);
  write_str(mVideo.codec);
}

void Mp4_Merge_Basic::write_zqvo() { write_box(kZqvo, "zqvo"); }

void Mp4_Merge_Basic::write_moov(const CMoov& moov) {
  write_box(moov.box_size, "moov");
  write_mvhd(moov);
  write_iods();
  write_video_trak(*moov.video);
  if (moov.audio) write_audio_trak(*moov.audio);
}

void Mp4_Merge_Basic::write_mvhd(const CMoov& moov) {
  write_full_box(kMvhd, "mvhd");
  write_times();
  write_int4(kMovieTimescale);
  write_int4(std::max(moov.video->duration, moov.audio ? moov.audio->duration : 0));
  write_int4(kMovieRate);
  write_int2(kFullVolume);
  write_zero(10);
  write_matrix(kUpright);
  write_zero(24);
  write_int4(kAudioTrackId + 1);  // the next free one
}

void Mp4_Merge_Basic::write_iods() {
  // Tag, length, id and flags; then the profiles of descriptor, scene, sound, video and graphics.
  constexpr uint8_t kDescriptor[] = {0x10, 0x07, 0x00, 0x4F, 0xFF, 0xFF, 0x29, 0x15, 0xFF};
  write_full_box(kIods, "iods");
  write_bytes(kDescriptor, sizeof kDescriptor);
}

void Mp4_Merge_Basic::write_video_trak(const CTrak& trak) {
  write_box(trak.size, "trak");
  write_tkhd(trak, kVideoTrackId, 0);
  write_edts(trak.elst);
  write_video_mdia(trak.mdia);
}

void Mp4_Merge_Basic::write_audio_trak(const CTrak& trak) {
  write_box(trak.size, "trak");
  write_tkhd(trak, kAudioTrackId, kFullVolume);
  write_edts(trak.elst);
  write_audio_mdia(trak.mdia);
}

void Mp4_Merge_Basic::write_tkhd(const CTrak& trak, uint32_t id, uint16_t volume) {
  constexpr uint32_t kEnabled = 1;
  write_full_box(kTkhd, "tkhd", kEnabled);
  write_times();
  write_int4(id);
  write_zero(4);
  write_int4(trak.duration);
  write_zero(12);  // reserved, layer, alternate group
  write_int2(volume);
  write_zero(2);
  write_matrix(trak.matrix);
  write_int4(trak.width << 16);
  write_int4(trak.height << 16);
}

void Mp4_Merge_Basic::write_edts(const CElst& elst) {
  constexpr uint32_t kNormalRate = 0x10000;
  if (elst.edits.empty()) return;
  write_box(elst.size, "edts");
  write_full_box(elst.size - kHeader, "elst");
  write_int4(elst.edits.size());
  for (const auto& [duration, media_time] : elst.edits) {
    write_int4(static_cast<uint32_t>(duration));
    write_int4(static_cast<uint32_t>(media_time));
    write_int4(kNormalRate);
  }
}

void Mp4_Merge_Basic::write_video_mdia(const CMdia& mdia) {
  write_box(mdia.size, "mdia");
  write_mdhd(mVideo);
  write_hdlr("vide", "MPEG ISO Video Handler");
  write_video_minf(mdia.minf);
}

void Mp4_Merge_Basic::write_audio_mdia(const CMdia& mdia) {
  write_box(mdia.size, "mdia");
  write_mdhd(mAudio);
  write_hdlr("soun", "MPEG ISO Audio Handler");
  write_audio_minf(mdia.minf);
}

void Mp4_Merge_Basic::write_mdhd(const media_track& track) {
  write_full_box(kMdhd, "mdhd");
  write_times();
  write_int4(track.timescale);
  write_int4(static_cast<uint32_t>(std::min(track.duration(), kMax32)));  // all ones: unknown
  write_int2(kUndeterminedLanguage);
  write_zero(2);
}

void Mp4_Merge_Basic::write_hdlr(std::string_view type, std::string_view name) {
  write_full_box(kHdlr, "hdlr");
  write_zero(4);
  write_str(type);
  write_zero(12);
  write_str(name);
  write_char(0);
}

void Mp4_Merge_Basic::write_video_minf(const CMinf& minf) {
  write_box(minf.size, "minf");
  write_vmhd();
  write_dinf();
  write_video_stbl(minf.stbl);
}

void Mp4_Merge_Basic::write_audio_minf(const CMinf& minf) {
  write_box(minf.size, "minf");
  write_smhd();
  write_dinf();
  write_audio_stbl(minf.stbl);
}

void Mp4_Merge_Basic::write_vmhd() {
  write_full_box(kVmhd, "vmhd", 1);
  write_zero(8);
}

void Mp4_Merge_Basic::write_smhd() {
  write_full_box(kSmhd, "smhd");
  write_zero(4);
}

void Mp4_Merge_Basic::write_dinf() {
  constexpr uint32_t kInThisFile = 1;
  write_box(kDinf, "dinf");
  write_full_box(kDinf - kHeader, "dref");
  write_int4(1);
  write_full_box(kHeader + 4, "url ", kInThisFile);
}

void Mp4_Merge_Basic::write_video_stbl(const CStbl& stbl) {
  write_box(stbl.size, "stbl");
  write_stsd(stbl.stsd);
  write_stts(stbl.stts);
  write_stss(stbl.stss);
  write_stsc(stbl.stsc);
  write_stsz(stbl.stsz);
  write_stco(stbl.stco);
  write_ctts(stbl.ctts);
}

void Mp4_Merge_Basic::write_audio_stbl(const CStbl& stbl) {
  write_box(stbl.size, "stbl");
  write_stsd(stbl.stsd);
  write_stts(stbl.stts);
  write_stsc(stbl.stsc);
  write_stsz(stbl.stsz);
  write_stco(stbl.stco);
}

void Mp4_Merge_Basic::write_stsd(const CStsd& stsd) {
  write_full_box(stsd.size, "stsd");
  write_int4(1);
  write_box(kHeader + std::ssize(stsd.entry), stsd.codec);
  write_bytes(stsd.entry.data(), stsd.entry.size());
}

void Mp4_Merge_Basic::write_stts(const CStts& stts) {
  write_full_box(stts.size, "stts");
  write_int4(static_cast<uint32_t>(stts.runs.size()));
  for (const auto& [count, length] : stts.runs) {
    write_int4(count);
    write_int4(length);
  }
}

void Mp4_Merge_Basic::write_stss(const CStss& stss) {
  write_full_box(stss.size, "stss");
  write_int4(stss.samples.size());
  for (const uint32_t number : stss.samples) write_int4(number);
}

void Mp4_Merge_Basic::write_stsc(const CStsc& stsc) {
  write_full_box(stsc.size, "stsc");
  write_int4(stsc.runs.size());
  for (const tPair& run : stsc.runs) {
    write_int4(run.first);
    write_int4(run.second);
    write_int4(1);  // the one sample entry
  }
}

void Mp4_Merge_Basic::write_stsz(const CStsz& stsz) {
  write_full_box(stsz.size, "stsz");
  write_int4(0);  // no common size
  write_int4(stsz.sizes.size());
  for (const uint32_t size : stsz.sizes) write_int4(size);
}

void Mp4_Merge_Basic::write_stco(const CStco& stco) {
  write_full_box(stco.size, stco.wide ? "co64" : "stco");
  write_int4(stco.chunks.size());
  for (const uint64_t offset : stco.chunks) {
    stco.wide ? write_int8(offset) : write_int4(static_cast<uint32_t>(offset));
  }
}

void Mp4_Merge_Basic::write_ctts(const CCtts& ctts) {
  write_full_box(ctts.size, "ctts");
  write_int4(ctts.runs.size());
  for (const tPair& run : ctts.runs) {
    write_int4(run.first);
    write_int4(run.second);
  }
}

void Mp4_Merge_Basic::write_mdat_header(uint64_t size, bool wide) {
  constexpr int64_t kSizeFollows = 1;
  write_box(wide ? kSizeFollows : static_cast<int64_t>(size), "mdat");
  if (wide) write_int8(size);
}

void Mp4_Merge_Basic::write_box(int64_t size, std::string_view type) {
  write_int4(static_cast<uint32_t>(size));
  write_str(type);
}

void Mp4_Merge_Basic::write_full_box(int64_t size, std::string_view type, uint32_t flags) {
  write_box(size, type);
  write_int4(flags);
}

void Mp4_Merge_Basic::write_times() {
  write_int4(static_cast<uint32_t>(mCreationTime));
  write_int4(static_cast<uint32_t>(mCreationTime));  // last changed
}

void Mp4_Merge_Basic::write_matrix(const display_matrix& matrix) {
  for (const uint32_t value : matrix) write_int4(value);
}

void Mp4_Merge_Basic::write_int8(uint64_t value) { write_bytes(ToBE<8>(value).data(), 8); }
void Mp4_Merge_Basic::write_int4(uint32_t value) { write_bytes(ToBE<4>(value).data(), 4); }
void Mp4_Merge_Basic::write_int2(uint16_t value) { write_bytes(ToBE<2>(value).data(), 2); }
void Mp4_Merge_Basic::write_char(uint8_t value) { write_bytes(&value, 1); }
void Mp4_Merge_Basic::write_zero(int count) { write_str(std::string(count, '\0')); }
void Mp4_Merge_Basic::write_str(std::string_view text) { write_bytes(text.data(), text.size()); }

void Mp4_Merge_Basic::write_bytes(const void* bytes, size_t length) {
  const int count = static_cast<int>(length);
  if (write_data(bytes, count) != count) mWriteFailed = true;
}

}  // namespace mxget
