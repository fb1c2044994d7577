// The console's "dump source".

#include "common/osal/log_text.h"
#include "common/osal/number_text.h"
#include "daemon/net/cache_aggregation.h"
#include "daemon/source/source_mx_resource_base.h"
#include "daemon/task/task_codes.h"

namespace mxget {

// Words after "dump source" pick the branch. An empty list, an unknown subject and "ca" without a
// number all end in default_dump, which prints the help and the state.
int source_mx_resource_base::dump(std::vector<std::string>& words, std::ostream& out) {
  const std::string subject = words.empty() ? "" : words[0];
  const bool numbered = words.size() > 1;
  // Without a second word every segment is meant. Only "cache" accepts that, as "ca" insists on a
  // number.
  const int segment = numbered ? LeadingInt32(words[1]) : kAllSegments;

  if (subject == "metainfo") return dump_meta_vinfo(out);
  if (subject == "cache") {
    out << "\tdump_cache returns " << dump_cache_to_file(segment) << '\n';
    return 0;
  }
  if (subject != "ca" || !numbered) return default_dump(words, out);
  // Checked before the cache is looked up, so that a number typed at the console can't reach
  // cache_aggregation_at unless the segment exists.
  if (!has_segment(segment)) {
    out << "\tOut of range\n";
    return kOutOfRange;
  }
  const std::scoped_lock lock(mLock);
  cache_aggregation_at(segment)->dump(out);
  return 0;
}

// A number that matches no entry saves nothing and still gives 0, so the console's "returns 0"
// doesn't prove that a file was written.
int source_mx_resource_base::dump_cache_to_file(int segment) {
  const std::scoped_lock lock(mLock);
  for (const auto& [index, file] : mSegments) {
    if (segment == kAllSegments || segment == index) file.cache->save_to_file();
  }
  return 0;
}

int source_mx_resource_base::default_dump(std::vector<std::string>& /*words*/, std::ostream& out) {
  const std::scoped_lock lock(mLock);
  out << "Available commands:\n"
      << "\tdump source metainfo\n"
      << "\tdump source ca [seg_nth]\n"
      << "\tdump source cache [seg_nth]\n"
      << "-------------------------------------------------\n"
      << "\tres " << BlankSecrets(resource_name()) << " \tevid " << mEvid << " \n"
      << "\tpst " << mStreamType << " \tpsc " << mStreamCoding << '\n'
      << "\tpwd " << (mPassword.empty() ? "" : "***") << '\n'
      << "\trd #" << mCurrentSegment << ' ' << mReaderPosition << '\n'
      << "\twr #" << mWriterSegment << ' ' << mWriterPosition << '\n'
      << "\tsegs " << mSegmentCount << " \tdura " << mVideo.duration << "\tsize "
      << mVideo.totalSize << '\n';
  for (const segment_record& file : mVideo.files) {
    // The end is the last whole second, inclusive: a start of 60 with 10 seconds prints as 60-69.
    out << "\t\tno " << file.no << " t " << file.start << '-'
        << static_cast<double>(file.seconds) + file.start - 1 << " fs " << file.size << '\n';
  }
  out << "\ttitle " << mVideo.title << "\n\tpreload";
  for (const bool mark : mPreloadMarks) out << (mark ? " 1" : " 0");
  out << std::endl;
  return 0;
}

// A null buffer is refused before the lock is taken, and target then keeps what it had.
int source_mx_resource_base::retain_buffer(buffer_ptr& target, const buffer_ptr& kept) {
  if (!kept) return kInvalidArgument;
  const std::scoped_lock lock(mLock);
  target = kept;
  return 0;
}

// Null is printed as a word and reported as kNotNow, so the caller can tell it from an empty
// buffer, which gives 0.
int source_mx_resource_base::output_buffer(std::ostream& out, const buffer_ptr& bytes) {
  out << (bytes ? BlankSecrets(bytes->view()) : "null") << std::endl;
  return bytes ? 0 : kNotNow;
}

}  // namespace mxget
