#include "daemon/merge/flv_merger.h"

#include "common/xo/runtime/log_manager.h"

namespace mxget {

using xo::common::LM_INFO;
using xo::common::logger;

int CFlvMerger::merge_flv_file(const std::vector<std::string>& paths, const std::string& output) {
  _reset_params();
  mSlices = slice_files(paths);
  mSliceCount = mSlices.count();

  int result = mStop.requested() ? 0 : _merge_flv_file(output);
  if (mStop.requested()) result = 0;
  if (result > 0) {
    logger().log(LM_INFO, "CFlvMerger::_merge_flv_file failed. errorcode %d\n", result);
  }
  _reset_params();
  mSlices = {};
  return result;
}

int CFlvMerger::_merge_flv_file(const std::string& output) {
  if (mSliceCount == 0) return 0;
  int64_t header_size = 0;
  const int built = _build_merged_metadata(header_size);
  if (built == kFlvSliceMissing) return kFlvBadSlice;
  if (built != 0) {
    logger().log(LM_INFO, "CFlvMerger::_build_merged_metadata failed. errorcode : %d\n", built);
    return built;
  }

  output_file file(output);
  if (!file.good()) return kFlvCannotCreate;
  write_flv_header(&file);
  if (mStop.requested()) return 0;
  write_flv_metadata(&file);

  flv_clocks clocks;
  for (int index = 0; index < mSliceCount && !mStop.requested(); ++index) {
    if (const int result = copy_slice(file, index, clocks); result != 0) return result;
  }
  return file.close() ? 0 : kFlvWriteFailed;
}

int CFlvMerger::copy_slice(output_file& file, int index, flv_clocks& clocks) {
  int64_t size = 0;
  const auto start = first_tag_position(index);
  if (read_slice_filesize(index, size) < 0 || !start) return kFlvBadSlice;
  // The slice's own metadata is left out like every tag that is neither sound nor video.
  return _build_one_slice2(&file, index, *start, size, clocks);
}

int CFlvMerger::read_slice_data(int index, void* buffer, int length) {
  return mSlices.read(index, buffer, length);
}

int CFlvMerger::seek_slice_data(int index, int64_t position) {
  return mSlices.seek(index, position);
}

int CFlvMerger::read_slice_filesize(int index, int64_t& size) {
  size = mSlices.size(index);
  return size < kFlvHeaderSize ? -1 : 0;
}

}  // namespace mxget
