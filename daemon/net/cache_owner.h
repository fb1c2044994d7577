#pragma once

#include <cstdint>
#include <iosfwd>
#include <string>

namespace mxget {

/// A swap file begins with this much room for its head; the segment's bytes follow.
inline constexpr int64_t kSwapHeadSize = 1024;

/// The head of a swap file, in the order in which it is written.
struct source_tmp_file_meta_info {
  int64_t reserved = 0;
  int64_t segment_size = 0;
  int64_t segment_size_again = 0;
  int64_t written_count = 0;    // bytes in the file without a gap, from the segment's first on
  int64_t committed_count = 0;  // what a resume takes for present
  std::string suffix;
};

/// What a segment's cache needs of its source.
///
/// The cache calls with its own lock held, so these two must not take a lock that anybody holds
/// while calling a cache.
class cache_owner {
 public:
  /// The record lives as long as the owner.
  virtual source_tmp_file_meta_info& tmp_file_meta_at(int segment) = 0;
  /// Writes the record at the start of the file. Negative after a failure.
  virtual int save_meta_in_tmp_file(int segment, std::fstream& file) = 0;

 protected:
  virtual ~cache_owner() = default;
};

}  // namespace mxget
