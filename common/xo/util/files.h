#pragma once

#include <cstdint>
#include <cstdio>
#include <filesystem>
#include <memory>
#include <string>

#include "common/xo/util/message_block.h"

namespace xo::common {
struct Version;
}

// Files and folders. Nothing here throws; results of type int are 0 or -1 unless told otherwise.
namespace xo::utils {

/// Creates the folder and those above it.
int ensure_directory_path(const std::string& path);
/// Changes the working folder of the whole process.
int enter_directory_path(const std::string& path, bool create);
/// With all that is below it.
bool delete_path(const std::string& path);
/// Replaces `to`.
int copy_file(const std::string& from, const std::string& to);

bool filesystem_exists(const std::string& path);
bool filesystem_exists(const std::wstring& path);
bool filesystem_is_directory(const std::string& path);
/// A file or an empty folder. False when there was nothing to remove.
bool filesystem_remove(const std::string& path);
bool filesystem_rename(const std::string& from, const std::string& to);
/// Within one volume only.
bool filesystem_move(const std::string& from, const std::string& to);
bool filesystem_equivalent(const std::string& a, const std::string& b);
/// 0 after an error.
uint64_t filesystem_filesize(const std::string& path);
std::string filesystem_change_extension(const std::string& path, const std::string& ext);
bool filesystem_space(const std::string& path, std::filesystem::space_info& info);
bool filesystem_resize_file(const std::string& path, uint64_t size);

/// `len`, or -1 unless all was written.
int buffer_to_file(const char* data, int len, const std::string& path, bool append);
/// The file's size, or -1, also for more than 10 MiB; the block is then unchanged.
int file_to_buffer(const std::string& path, common::Message_Block& block, bool append);
/// 32 capital digits; empty when the file cannot be read.
std::string file_md5(const std::string& path);

// What only other platforms offer or need.
inline bool can_write_directory(const std::string& /*path*/) { return true; }
inline int copy_path(const std::string& /*from*/, const std::string& /*to*/) { return -1; }
inline int force_copy_name(const std::string& /*from*/, const std::string& /*to*/) { return -1; }
inline int force_copy_path(const std::string& /*from*/, const std::string& /*to*/) { return -1; }
inline bool file_version_info(const std::string& /*path*/, common::Version&) { return true; }
inline bool in_system_driver(const std::string& /*path*/) { return false; }
inline int load_resource(const std::string& /*name*/, common::Message_Block&) { return -1; }

/// Owns an open file. A file for writing is emptied.
class FileHelper {
 public:
  FileHelper(const std::string& path, bool for_reading, bool at_end);

  /// Null when the file could not be opened.
  FILE* handle() const { return mFile.get(); }

 private:
  std::unique_ptr<FILE, int (*)(FILE*)> mFile;
};

}  // namespace xo::utils
