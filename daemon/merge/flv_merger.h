#pragma once

#include <string>
#include <vector>

#include "daemon/merge/flv_merge_basic.h"
#include "daemon/merge/media_files.h"
#include "daemon/merge/merge_stop.h"

namespace mxget {

// Joins segment files of FLV into one film. An interruption of the boost::thread passes through.
class CFlvMerger : public Flv_Merge_Basic {
 public:
  // The flag is looked at between two segments.
  void set_context(cancel_flag cancelled) { mStop = merge_stop(std::move(cancelled)); }

  // 0, also for a merge that was stopped, or a positive flv_merge_result. A partial output is the
  // caller's to remove.
  int merge_flv_file(const std::vector<std::string>& paths, const std::string& output);
  bool stopped() const { return mStop.happened(); }

  int read_slice_data(int index, void* buffer, int length) override;
  int seek_slice_data(int index, int64_t position) override;
  int read_slice_filesize(int index, int64_t& size) override;

 private:
  int _merge_flv_file(const std::string& output);
  int copy_slice(output_file& file, int index, flv_clocks& clocks);

  slice_files mSlices;
  merge_stop mStop;
};

}  // namespace mxget
