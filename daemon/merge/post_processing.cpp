#include "daemon/merge/post_processing.h"

#include <sys/stat.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <optional>
#include <tuple>

#include "common/xo/runtime/log_manager.h"
#include "common/xo/util/files.h"
#include "daemon/merge/encrypt_header.h"
#include "daemon/merge/flv_merger.h"
#include "daemon/merge/mp4_merger.h"

namespace mxget {
namespace {

using xo::common::LM_INFO;
using xo::common::logger;
using xo::utils::filesystem_exists;
using xo::utils::filesystem_remove;

constexpr size_t kCopyChunk = 262144;

// A file in the making: it goes on every way out, an interruption too, unless it is kept.
class partial_file {
 public:
  explicit partial_file(std::string path) : mPath(std::move(path)) { filesystem_remove(mPath); }
  ~partial_file() {
    if (!mKept) filesystem_remove(mPath);
  }
  partial_file(const partial_file&) = delete;
  partial_file& operator=(const partial_file&) = delete;

  void keep() { mKept = true; }

 private:
  const std::string mPath;
  bool mKept = false;
};

bool begins_with(const std::string& path, int64_t offset, std::string_view signature) {
  std::ifstream file(path, std::ios::binary);
  std::string found(signature.size(), '\0');
  file.seekg(offset).read(found.data(), std::ssize(found));
  return found == signature;
}

// A file that can't be opened counts as FLV, whose merger then reports it.
bool holds_flv(const std::string& path, int64_t offset) {
  return !std::ifstream(path) || begins_with(path, offset, "FLV");
}

// A DVD's film is one stream, cut into files anywhere.
bool holds_program_stream(const std::string& path) {
  return begins_with(path, kSwapHeadSize, std::string_view("\0\0\1\xba", 4));
}

file_handle open_input(const std::string& path) {
  return file_handle(std::fopen(path.c_str(), "rbe"));
}

// A segment as it was when the merge began. Its video may be deleted and added again meanwhile:
// then the file of that name is the new task's, and stays.
class merged_segment {
 public:
  explicit merged_segment(const std::string& path) : mPath(path), mFound(find()) {}

  const std::string& path() const { return mPath; }
  bool remove() const { return mFound && find() == mFound && filesystem_remove(mPath); }

 private:
  // A new file may get the number of the old one, but not its time.
  using identity = std::tuple<dev_t, ino_t, time_t, long>;

  std::optional<identity> find() const {
    struct stat found = {};
    if (stat(mPath.c_str(), &found) != 0) return std::nullopt;
    return identity(found.st_dev, found.st_ino, found.st_mtim.tv_sec, found.st_mtim.tv_nsec);
  }

  std::string mPath;
  std::optional<identity> mFound;
};
using merged_segments = std::vector<merged_segment>;

void remove_all(const merged_segments& segments) {
  for (const merged_segment& segment : segments) segment.remove();
}

// Appends what stands behind `offset` in a file, which must be something.
bool append(const file_handle& input, int64_t offset, output_file& output) {
  if (!input || fseeko(input.get(), offset, SEEK_SET) != 0) return false;
  std::vector<char> buffer(kCopyChunk);
  bool copied = false;
  while (const size_t count = std::fread(buffer.data(), 1, buffer.size(), input.get())) {
    if (output.write(buffer.data(), count) != count) return false;
    copied = true;
  }
  return copied && !std::ferror(input.get());
}

int move_file(const std::string& from, const std::string& to) {
  return xo::utils::filesystem_rename(from, to) ? kMergeDone : kMergeNotStored;
}

// With as much again to spare, for downloads that go on meanwhile.
bool has_room_for_copy(const std::string& film) {
  std::filesystem::space_info space;
  return xo::utils::filesystem_space(film, space) &&
         space.available / 2 > xo::utils::filesystem_filesize(film);
}

int wrap_film(const std::string& source, const std::string& dest, uint32_t type) {
  const std::string wrapped = source + ".enc";
  const partial_file unless_moved(wrapped);
  output_file output(wrapped);
  const bool stored = write_encrypt_file_header(output, type) &&
                      append(open_input(source), 0, output) && output.close() &&
                      move_file(wrapped, dest) == kMergeDone;
  return stored ? kMergeDone : kMergeNotStored;
}

// The segments go after the copy: a kill would else cost the whole download. They go first where
// the disk needs their room. The media goes last, and by that a film is known to be whole.
template <class Remove>
int store(const std::string& tmp, const std::string& dest, bool wrap, uint32_t type,
          Remove remove_segments) {
  const bool keeps_segments = !wrap || has_room_for_copy(tmp);
  if (!keeps_segments) remove_segments();
  const int result = wrap ? wrap_film(tmp, dest, type) : move_file(tmp, dest);
  if (keeps_segments) remove_segments();
  if (result == kMergeDone) filesystem_remove(tmp);
  return result;
}

}  // namespace

int merge_segments(const std::vector<std::string>& files, const std::string& dest,
                   const cancel_flag& cancelled) {
  if (files.empty()) return kMergeFailed;
  if (cancelled && cancelled()) return kMergeStopped;

  std::error_code error;  // shows when the output can't be created
  std::filesystem::create_directory(std::filesystem::path(dest).parent_path(), error);
  const std::string tmp = dest + ".tmp";
  const auto exists = [](const std::string& file) { return filesystem_exists(file); };
  if (exists(tmp) && std::ranges::none_of(files, exists)) {
    return encryptFile(tmp, dest, holds_flv(tmp, 0) ? kFlvMediaKind : kMp4MediaKind);
  }
  if (holds_program_stream(files.front())) {
    return fake_merge(files, tmp, dest, true, kMp4MediaKind);
  }
  return holds_flv(files.front(), kSwapHeadSize)
             ? merge_flv_slice(files, tmp, dest, true, cancelled)
             : merge_mp4_slice(files, tmp, dest, true, cancelled);
}

int merge_mp4_slice(const std::vector<std::string>& files, const std::string& tmp,
                    const std::string& dest, bool wrap, const cancel_flag& cancelled) {
  if (files.size() <= 1) return fake_merge(files, tmp, dest, wrap, kMp4MediaKind);

  const merged_segments segments(files.begin(), files.end());
  partial_file merged(tmp);
  CMp4_Merger merger;
  merger.set_context(cancelled);
  const int result = merger.merge_mp4_file(files, tmp);
  merger.close();
  if (merger.stopped()) return kMergeStopped;
  if (result < 0) return kMergeFailed;

  merged.keep();
  logger().log(LM_INFO,
               wrap ? "source_mx_resource_base::merge_mp4_slice encrypt succeeded %s\n"
                    : "source_mx_resource_base::merge_mp4_slice succeeded %s\n",
               dest.c_str());
  return store(tmp, dest, wrap, kMp4MediaKind, [&] { remove_all(segments); });
}

int merge_flv_slice(const std::vector<std::string>& files, const std::string& tmp,
                    const std::string& dest, bool wrap, const cancel_flag& cancelled) {
  if (files.size() <= 1) return fake_merge(files, tmp, dest, wrap, kFlvMediaKind);

  const merged_segments segments(files.begin(), files.end());
  partial_file merged(tmp);
  CFlvMerger merger;
  merger.set_context(cancelled);
  const int result = merger.merge_flv_file(files, tmp);
  if (merger.stopped()) return kMergeStopped;
  if (result > 0) {
    logger().log(LM_INFO, "source_mx_resource_base::merge_flv_slice merge flv failed.\n");
    return kMergeFailed;
  }

  merged.keep();
  if (!wrap) {
    logger().log(LM_INFO, "source_mx_resource_base::merge_flv_slice succeeded %s\n", dest.c_str());
  }
  return store(tmp, dest, wrap, kFlvMediaKind, [&] {
    for (const merged_segment& segment : segments) {
      logger().log(LM_INFO, "[source_mx_resource_base::merge_flv_slice] %s %d\n",
                   segment.path().c_str(), segment.remove());
    }
  });
}

int fake_merge(const std::vector<std::string>& files, const std::string& tmp,
               const std::string& dest, bool wrap, uint32_t type) {
  if (files.empty()) return kMergeFailed;
  const merged_segments segments(files.begin(), files.end());
  partial_file merged(tmp);
  output_file output(tmp);
  for (const std::string& file : files) {
    if (!append(open_input(file), kSwapHeadSize, output)) return kMergeCopyFailed;
  }
  if (!output.close()) return kMergeCopyFailed;

  merged.keep();
  return store(tmp, dest, wrap, type, [&] { remove_all(segments); });
}

int encryptFile(const std::string& source, const std::string& dest, uint32_t type) {
  const int result = wrap_film(source, dest, type);
  if (result == kMergeDone) filesystem_remove(source);
  return result;
}

}  // namespace mxget
