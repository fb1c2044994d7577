#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "daemon/merge/mp4_boxes.h"
#include "daemon/merge/mp4_tracks.h"

namespace mxget {

// Reads the sample tables of MP4 slices and writes one file's header and samples from them. It has
// no files: the derived class brings the bytes. An object serves one merge on one thread.
//
// Results are 0 or -1. Reading passes an interruption point of boost::thread at each box.
class Mp4_Merge_Basic {
 public:
  virtual ~Mp4_Merge_Basic() = default;

  // Writes all that stands before the first sample, from mVideo and mAudio, and sets mOrder.
  virtual int gen_new_mp4_header();
  // Appends to the merged file and returns the number of bytes written.
  virtual int write_data(const void* data, int length) = 0;
  // Selects a slice (-1: the one it has) and returns its media size, which it also stores.
  virtual int64_t reload_slice(CSlice& slice, int index) = 0;
  virtual void report_failure(const char* text) = 0;
  virtual int seek_slice_data(int index, int64_t position) = 0;
  // Returns the number of bytes read.
  virtual int read_slice_data(int index, void* buffer, int length) = 0;
  virtual int read_slice_filesize(int index, int64_t& size) = 0;

 protected:
  // Reading, in mp4_reader.cpp. With `structure_only` the tracks stay empty.
  int read_mp4(const CSlice& slice, CVideo& video, CAudio& audio, bool structure_only);
  // Moves the window behind the header.
  int get_header_from_fp(CBuf& buf, CHeader& header);
  int analysis_moov(CMoov& moov, bool structure_only);
  int analysis_container(CBuf& buf, CTrak& trak, int depth = 1);
  int analysis_mdhd(const CBuf& buf, CTrak& trak) const;
  int analysis_tkhd(const CBuf& buf, CTrak& trak) const;
  int analysis_hdlr(const CBuf& buf, CTrak& trak) const;
  int analysis_stsd(const CBuf& buf, CTrak& trak) const;
  int analysis_stts(const CBuf& buf, CTrak& trak) const;
  int analysis_stss(const CBuf& buf, CTrak& trak) const;
  int analysis_stsc(const CBuf& buf, CTrak& trak) const;
  int analysis_stsz(const CBuf& buf, CTrak& trak) const;
  int analysis_stco(const CBuf& buf, CTrak& trak) const;
  int analysis_co64(const CBuf& buf, CTrak& trak) const;
  int analysis_ctts(const CBuf& buf, CTrak& trak) const;
  int analysis_elst(const CBuf& buf, CTrak& trak) const;
  int get_samples(std::vector<CSample>& samples, const CTrak& trak, int slice);
  int get_video(CVideo& video, const CTrak& trak, int slice);
  int get_audio(CAudio& audio, const CTrak& trak, int slice);

  // Copies a sample from its slice to the merged file; with `counting` only adds up its size.
  int write_sample(const CSample& sample, bool counting);
  int64_t counted_bytes() const { return mCountedBytes; }

  // Reports the text and returns -1.
  int fail(const char* text);

  CVideo mVideo;
  CAudio mAudio;  // without samples for a film without sound
  chunk_order mOrder;

 private:
  int read_moov(int slice, int64_t position, int64_t size, CVideo& video, CAudio& audio,
                bool structure_only);
  int analysis_trak(CBuf& buf, CMoov& moov);
  void analysis_mvhd(const CBuf& buf);
  int analysis_child(std::string_view type, CBuf& payload, CTrak& trak, int depth);
  int get_track(media_track& track, const CTrak& trak, int slice);

  // The boxes that hold others, in mp4_writer.cpp; their tables are in mp4_tables.h.
  void write_ftyp();
  void write_zqvo();
  void write_moov(const CMoov& moov);
  void write_mvhd(const CMoov& moov);
  void write_iods();
  void write_video_trak(const CTrak& trak);
  void write_audio_trak(const CTrak& trak);
  void write_tkhd(const CTrak& trak, uint32_t id, uint16_t volume);
  void write_edts(const CElst& elst);
  void write_video_mdia(const CMdia& mdia);
  void write_audio_mdia(const CMdia& mdia);
  void write_mdhd(const media_track& track);
  void write_hdlr(std::string_view type, std::string_view name);
  void write_video_minf(const CMinf& minf);
  void write_audio_minf(const CMinf& minf);
  void write_vmhd();
  void write_smhd();
  void write_dinf();
  void write_video_stbl(const CStbl& stbl);
  void write_audio_stbl(const CStbl& stbl);
  void write_stsd(const CStsd& stsd);
  void write_stts(const CStts& stts);
  void write_stss(const CStss& stss);
  void write_stsc(const CStsc& stsc);
  void write_stsz(const CStsz& stsz);
  void write_stco(const CStco& stco);
  void write_ctts(const CCtts& ctts);
  void write_mdat_header(uint64_t size, bool wide);

  void write_box(int64_t size, std::string_view type);
  // A box that starts with version 0 and flags.
  void write_full_box(int64_t size, std::string_view type, uint32_t flags = 0);
  void write_times();
  void write_matrix(const display_matrix& matrix);
  void write_int8(uint64_t value);
  void write_int4(uint32_t value);
  void write_int2(uint16_t value);
  void write_char(uint8_t value);
  void write_zero(int count);
  void write_str(std::string_view text);
  void write_bytes(const void* bytes, size_t length);

  CSlice mSlice;  // the one being read or copied from
  int64_t mCountedBytes = 0;
  int64_t mSampleCount = 0;      // in all slices read so far
  uint32_t mSliceTimescale = 0;  // of the edit lists in the slice being read
  uint64_t mCreationTime = 0;    // seconds since 1904, from the first slice that tells; 0: unknown
  bool mWriteFailed = false;
  std::vector<uint8_t> mCopyBuffer = std::vector<uint8_t>(64 * 1024);
};

}  // namespace mxget
