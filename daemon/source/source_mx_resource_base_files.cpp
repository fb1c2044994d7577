// The segments' files. Each begins with a head of five bencoded integers and a text, from which a
// later run learns how much of the segment is there.

#include <array>
#include <filesystem>
#include <fstream>

#include "common/osal/file_name.h"
#include "common/xo/util/bencode.h"
#include "common/xo/util/files.h"
#include "common/xo/util/paths.h"
#include "daemon/config/config.h"
#include "daemon/net/cache_aggregation.h"
#include "daemon/source/source_log.h"
#include "daemon/source/source_mx_resource_base.h"
#include "daemon/task/task_codes.h"

namespace mxget {
namespace {

using npcommon::bencode_entry;
using head_record = source_tmp_file_meta_info;

constexpr int kMalformed = -94;
constexpr size_t kMaxSuffixSize = 255;  // so that the head stays clear of the segment's bytes

// Both load_meta_in_tmp_file and save_meta_in_tmp_file walk this list, so its order is the file
// format. Reordering it would misread the heads of files that are already on disk.
constexpr std::array kHeadNumbers = {&head_record::reserved, &head_record::segment_size,
                                     &head_record::segment_size_again, &head_record::written_count,
                                     &head_record::committed_count};

}  // namespace

std::string source_mx_resource_base::suffix() const {
  const std::scoped_lock lock(mHeadLock);
  return mSuffix;
}

// Cut by bytes, so 300 bytes become 255 and a multibyte character at the border may be split.
void source_mx_resource_base::suffix(const std::string& text) {
  const std::scoped_lock lock(mHeadLock);
  mSuffix = text.substr(0, kMaxSuffixSize);
}

source_tmp_file_meta_info& source_mx_resource_base::tmp_file_meta_at(int segment) {
  const std::scoped_lock lock(mHeadLock);
  return mHeads[segment];
}

// The name must be a bare file name, as it is joined to the folder. Without a configured folder
// the file goes to "download" under the user's data path.
int source_mx_resource_base::attach_segment_file(int segment, const std::string& name) {
  if (segment < 0 || !IsFileName(name)) return kInvalidArgument;
  std::string folder = temp_folder();
  if (folder.empty()) {
    folder = xo::utils::combine_path_name(xo::utils::get_user_data_path(true), "download");
  }
  xo::utils::ensure_directory_path(folder);
  return set_swap_fname(segment, xo::utils::combine_path_name(folder, name));
}

// Gives 0 both when the file's bytes are taken over and when the segment starts from nothing. A
// negative result means that the segment didn't get the file.
int source_mx_resource_base::set_swap_fname(int segment, const std::string& path) {
  if (segment < 0 || path.empty()) return -1;
  logger().log(LM_INFO, "set_swap_fname: %s\n", path.c_str());

  const std::scoped_lock lock(mLock);
  const auto cache = cache_aggregation_at(segment);
  if (path != cache->swap_fname()) {
    // The claim is taken before anything is changed, so a refusal leaves the segment with its
    // former file and claim.
    auto claim = mKept.allow(path) ? swap_file_claim::take(path) : nullptr;
    if (!claim) {
      logger().log(LM_INFO, "set_swap_fname: another segment or task uses that file\n");
      return -1;
    }
    mSegments[segment].claim = std::move(claim);
    cache->swap_fname(path);
  }

  head_record& head = tmp_file_meta_at(segment);
  if (!can_resume(segment, path)) {
    // A load that failed halfway, or a head that didn't fit, has already left numbers here. They
    // must not reach the next save.
    head = {};
    return 0;
  }
  // Opening would otherwise wipe the bytes that are about to be announced as present.
  cache->truncate_on_open = false;
  suffix(head.suffix);
  // Tells the cache which bytes are on disk already: with 400 committed, the range is 0-399.
  // can_resume has made sure that the count is positive, so the range is never empty.
  cache->put_cache_block(task().get(),
                         {std::make_shared<buffer>(0, head.committed_count - 1, buffer::STORED)});
  return 0;
}

bool source_mx_resource_base::can_resume(int segment, const std::string& path) {
  if (!xo::common::Singleton<config>::instance()->continueDownloads) return false;
  if (load_meta_in_tmp_file(segment, path) < 0) return false;
  const head_record& head = tmp_file_meta_at(segment);
  const int64_t count = head.committed_count;
  // Negative when the file is shorter than its head, and then no positive count can pass the
  // comparison below.
  const auto held = static_cast<int64_t>(xo::utils::filesystem_filesize(path)) - kSwapHeadSize;
  // The doubled numbers must agree, and the file must hold at least the committed bytes but no
  // more than the segment. For a size of 1000 with 400 committed, it must hold 400 to 1000 bytes
  // after the head, and the cache's max_offset must be 999.
  return head.segment_size == head.segment_size_again && count == head.written_count && count > 0 &&
         count <= held && held <= head.segment_size &&
         head.segment_size - 1 == cache_aggregation_at(segment)->max_offset();
}

// Fills the segment's head as it parses, so after kMalformed the head may be partly overwritten,
// and the caller has to reset it.
int source_mx_resource_base::load_meta_in_tmp_file(int segment, const std::string& path) {
  if (segment < 0 || !xo::utils::filesystem_exists(path)) return kInvalidArgument;
  std::array<char, kSwapHeadSize> bytes;
  // Opened for writing too, though only read here: a file that can't be written is no use for
  // going on, and fails at the read below.
  std::fstream file(path, std::ios::in | std::ios::out | std::ios::binary);
  if (!file.read(bytes.data(), bytes.size())) return kNotNow;

  const char* cursor = bytes.data();
  bencode_entry entry;
  const auto next_is = [&](bencode_entry::Type type) {
    entry.reset();
    return npcommon::bdecode_i(cursor, bytes.data() + bytes.size(), entry) && entry.type == type;
  };
  head_record& head = tmp_file_meta_at(segment);
  for (const auto number : kHeadNumbers) {
    if (!next_is(bencode_entry::INTEGER)) return kMalformed;
    head.*number = entry.integer;
  }
  // The text is optional. Without it the head keeps its former suffix and the load still succeeds.
  if (next_is(bencode_entry::STRING)) head.suffix = entry.string;
  return 0;
}

// Writes the source's current suffix, not the one in the head record. The write position is left
// just behind the head's text, so a caller that goes on to write media must seek first.
int source_mx_resource_base::save_meta_in_tmp_file(int segment, std::fstream& file) {
  if (segment < 0 || !file.good()) return kInvalidArgument;
  const head_record& head = tmp_file_meta_at(segment);
  std::string bytes;
  for (const auto number : kHeadNumbers) npcommon::bencode_i(bytes, bencode_entry(head.*number));
  npcommon::bencode_i(bytes, bencode_entry(suffix()));
  return file.seekp(0).write(bytes.data(), std::ssize(bytes)) ? 0 : kNotNow;
}

// Appends to names without clearing them, and leaves out segments that have no claimed file yet.
bool source_mx_resource_base::segment_swap_filenames(std::vector<std::string>& names) const {
  const std::scoped_lock lock(mLock);
  for (const auto& [segment, file] : mSegments) {
    if (file.claim) names.push_back(file.cache->swap_fname());
  }
  return true;
}

void source_mx_resource_base::get_cache_name(std::vector<std::string>& names) const {
  // segment_swap_filenames locks mLock again on this thread, so the mutex has to stay recursive.
  const std::scoped_lock lock(mLock);
  segment_swap_filenames(names);
  if (mMergeDest.empty()) return;
  for (const std::string& file : {mMergeDest + ".tmp", mMergeDest + ".tmp.enc"}) {
    std::error_code ignored;
    names.push_back(std::filesystem::absolute(file, ignored));
  }
}

void source_mx_resource_base::keep_files(const std::vector<std::string>& names) {
  const std::scoped_lock lock(mLock);
  mKept.add(names);
}

void source_mx_resource_base::remove_earlier_files() {
  // The list is emptied at once, so each earlier file gets a single chance to be removed. The
  // caller must hold mLock, as clear does.
  const std::vector<std::string> earlier = std::exchange(mEarlierFiles, {});
  // A segment may get its file only with its first byte, and then goes on from what is there.
  const auto has_file = [](const auto& segment) { return segment.second.claim != nullptr; };
  if (!std::ranges::all_of(mSegments, has_file)) return;
  for (const std::string& file : earlier) {
    if (mKept.is_of_another(file)) continue;
    // A file that someone else has claimed gives null and is left alone. The claim lasts until the
    // removal is done.
    if (const auto unused = swap_file_claim::take(file)) xo::utils::filesystem_remove(file);
  }
}

int source_mx_resource_base::clear() {
  const std::scoped_lock lock(mLock);
  std::vector<std::string> files;
  const auto unstored = std::exchange(mUnstored, {});
  if (unstored) files.push_back(unstored->dest + ".tmp");
  // The film is found through the segments' file names and the note, so this must come before the
  // note is dropped and the caches are cleared.
  if (const std::string film = film_made_before(); !film.empty()) files.push_back(film);
  note().drop();
  for (const std::string& file : files) xo::utils::filesystem_remove(file);
  // A task that is added again needs the segments' files, while a merge may still hold this source.
  clear_cache(kAllSegments);
  remove_earlier_files();
  mKept.drop();
  return 0;
}

}  // namespace mxget
