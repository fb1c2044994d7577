#include "daemon/merge/post_processing.h"

#include <sys/stat.h>

#include <algorithm>
#include <filesystem>
#include <fstream>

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

// A file that can't be opened counts as FLV, whose merger then reports it.
bool holds_flv(const std::string& path, int64_t offset) {
  std::ifstream file(path, std::ios::binary);
  if (!file) return true;
  std::string signature(3, '\0');
  file.seekg(offset).read(signature.data(), std::ssize(signature));
  return signature == "FLV";
}

file_handle open_input(const std::string& path) {
  return file_handle(std::fopen(path.c_str(), "rbe"));
}

bool still_names(const std::string& path, const file_handle& file) {
  struct stat named = {}, opened = {};
  return stat(path.c_str(), &named) == 0 && fstat(fileno(file.get()), &opened) == 0 &&
         named.st_dev == opened.st_dev && named.st_ino == opened.st_ino;
}

// Appends what stands behind `offset` in a file, which must be something, and closes the output.
bool copy_and_close(const file_handle& input, int64_t offset, output_file& output) {
  if (!input || fseeko(input.get(), offset, SEEK_SET) != 0) return false;
  std::vector<char> buffer(kCopyChunk);
  bool copied = false;
  while (const size_t count = std::fread(buffer.data(), 1, buffer.size(), input.get())) {
    if (output.write(buffer.data(), count) != count) return false;
    copied = true;
  }
  return copied && !std::ferror(input.get()) && output.close();
}

int move_file(const std::string& from, const std::string& to) {
  return xo::utils::filesystem_rename(from, to) ? kMergeDone : kMergeNotStored;
}

int store(const std::string& tmp, const std::string& dest, bool wrap, uint32_t type) {
  return wrap ? encryptFile(tmp, dest, type) : move_file(tmp, dest);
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
  return holds_flv(files.front(), kSwapHeadSize)
             ? merge_flv_slice(files, tmp, dest, true, cancelled)
             : merge_mp4_slice(files, tmp, dest, true, cancelled);
}

int merge_mp4_slice(const std::vector<std::string>& files, const std::string& tmp,
                    const std::string& dest, bool wrap, const cancel_flag& cancelled) {
  if (files.size() <= 1) return fake_merge(files, tmp, dest, wrap, kMp4MediaKind);

  partial_file merged(tmp);
  CMp4_Merger merger;
  merger.set_context(cancelled);
  const int result = merger.merge_mp4_file(files, tmp);
  merger.close();
  if (merger.stopped()) return kMergeStopped;
  if (result < 0) return kMergeFailed;

  merged.keep();
  std::ranges::for_each(files, filesystem_remove);
  logger().log(LM_INFO,
               wrap ? "source_mx_resource_base::merge_mp4_slice encrypt succeeded %s\n"
                    : "source_mx_resource_base::merge_mp4_slice succeeded %s\n",
               dest.c_str());
  return store(tmp, dest, wrap, kMp4MediaKind);
}

int merge_flv_slice(const std::vector<std::string>& files, const std::string& tmp,
                    const std::string& dest, bool wrap, const cancel_flag& cancelled) {
  if (files.size() <= 1) return fake_merge(files, tmp, dest, wrap, kFlvMediaKind);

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
  for (const std::string& file : files) {
    const bool removed = filesystem_remove(file);
    logger().log(LM_INFO, "[source_mx_resource_base::merge_flv_slice] %s %d\n", file.c_str(),
                 removed);
  }
  if (!wrap) {
    logger().log(LM_INFO, "source_mx_resource_base::merge_flv_slice succeeded %s\n", dest.c_str());
  }
  return store(tmp, dest, wrap, kFlvMediaKind);
}

int fake_merge(const std::vector<std::string>& files, const std::string& tmp,
               const std::string& dest, bool wrap, uint32_t type) {
  if (files.empty()) return kMergeFailed;
  partial_file merged(tmp);
  output_file output(tmp);
  file_handle segment = open_input(files.front());
  if (!copy_and_close(segment, kSwapHeadSize, output)) return kMergeCopyFailed;

  merged.keep();
  // The video may have been deleted and added again meanwhile: then the file is the new task's.
  if (still_names(files.front(), segment)) std::ranges::for_each(files, filesystem_remove);
  segment.reset();  // frees its room on the disk for the wrapping
  return store(tmp, dest, wrap, type);
}

int encryptFile(const std::string& source, const std::string& dest, uint32_t type) {
  const std::string wrapped = source + ".enc";
  const partial_file unless_moved(wrapped);
  output_file output(wrapped);
  if (!write_encrypt_file_header(output, type) || !copy_and_close(open_input(source), 0, output) ||
      move_file(wrapped, dest) != kMergeDone) {
    return kMergeNotStored;
  }
  filesystem_remove(source);
  return kMergeDone;
}

}  // namespace mxget
