#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "daemon/merge/merge_stop.h"

// From a film's segment files to its one finished file. All of it blocks: it belongs on the merge
// pool. An interruption of that boost::thread passes through, and like a stop or a failed merge
// leaves the segments and no partial file.
namespace mxget {

enum merge_result : int {
  kMergeDone = 0,  // the final file is in place, even if the flag was raised meanwhile
  kMergeStopped = 1,
  kMergeFailed = -1,
  kMergeNotStored = -2,  // the segments are gone, but the merged media waits in its ".tmp" file
  kMergeCopyFailed = -9,
};

// Merges the segments as what their first bytes say they are, stores the film behind its header as
// `dest`, whose folder is created when missing, and deletes them. After kMergeNotStored the same
// call only stores what was merged.
int merge_segments(const std::vector<std::string>& files, const std::string& dest,
                   const cancel_flag& cancelled);

// The steps of it. `tmp` takes the merged media; without `wrap` it becomes `dest` as it is.
int merge_mp4_slice(const std::vector<std::string>& files, const std::string& tmp,
                    const std::string& dest, bool wrap, const cancel_flag& cancelled);
int merge_flv_slice(const std::vector<std::string>& files, const std::string& tmp,
                    const std::string& dest, bool wrap, const cancel_flag& cancelled);
// For a film of one segment, and for a DVD's: they are only copied, and can't be stopped.
int fake_merge(const std::vector<std::string>& files, const std::string& tmp,
               const std::string& dest, bool wrap, uint32_t type);
// Moves `source` behind a header to `dest`. On failure `source` and an older `dest` stay.
int encryptFile(const std::string& source, const std::string& dest, uint32_t type);

}  // namespace mxget
