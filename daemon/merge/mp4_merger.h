#pragma once

#include <optional>
#include <string>
#include <vector>

#include "daemon/merge/media_files.h"
#include "daemon/merge/merge_stop.h"
#include "daemon/merge/mp4_merge_basic.h"

namespace mxget {

// Joins segment files of MP4 into one film, under the first one's codecs and frame lengths, without
// decoding. Results are 0 or -1. An interruption of the boost::thread passes through.
class CMp4_Merger : public Mp4_Merge_Basic {
 public:
  void set_context(cancel_flag cancelled) { mStop = merge_stop(std::move(cancelled)); }

  // Takes two segments or more. A merge that was stopped answers 0 as well. A partial output is the
  // caller's to remove.
  int merge_mp4_file(const std::vector<std::string>& paths, const std::string& output);
  bool stopped() const { return mStop.happened(); }
  // Whether a segment file has a well-formed "moov".
  int examine_mp4(const std::string& path);
  // Closes the segment files.
  void close() { mSlices.close(); }

  int write_data(const void* data, int length) override;
  int64_t reload_slice(CSlice& slice, int index) override;
  void report_failure(const char* /*text*/) override {}
  int seek_slice_data(int index, int64_t position) override;
  int read_slice_data(int index, void* buffer, int length) override;
  int read_slice_filesize(int index, int64_t& size) override;

 private:
  int write_film(const std::vector<std::string>& paths);
  int init_merge(const std::vector<std::string>& paths);
  int read_slice(int index, CVideo& video, CAudio& audio, bool structure_only);
  int write_samples();

  slice_files mSlices;
  std::optional<output_file> mOutput;  // while a merge runs
  merge_stop mStop;
};

}  // namespace mxget
