#include "media/libnetcache/extcache/file_system.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <filesystem>
#include <random>
#include <system_error>

#include "common/osal/clock_time.h"
#include "common/osal/file_name.h"
#include "media/libnetcache/tools/cache_log.h"
#include "media/libnetcache/tools/mv_string.h"

namespace fs = std::filesystem;

bool is_cache_name(std::string_view name) { return IsFileName(name) && !is_description(name); }

bool is_description(std::string_view path) {
  const std::string_view name = path.substr(path.rfind('/') + 1);
  return name == kSizeFile || name == kVersionsFile;
}

bool file_exists(const std::string& path) { return access(path.c_str(), F_OK) == 0; }

bool is_readable(const std::string& path) { return access(path.c_str(), R_OK) == 0; }

std::optional<int64_t> file_size(const std::string& path) {
  std::error_code error;
  const uintmax_t size = fs::file_size(path, error);
  return error ? std::nullopt : std::optional<int64_t>(size);
}

bool is_directory(const std::string& path) {
  std::error_code error;
  return fs::symlink_status(path, error).type() == fs::file_type::directory;
}

bool is_regular_file(const std::string& path) {
  std::error_code error;
  return fs::symlink_status(path, error).type() == fs::file_type::regular;
}

bool create_directory(const std::string& path) {
  return mkdir(path.c_str(), 0777) == 0 || errno == EEXIST ||
         CacheFailed("Error: failed to create directory %s, desc: %s", path.c_str(),
                     strerror(errno));
}

bool remove_file(const std::string& path) {
  return unlink(path.c_str()) == 0 ||
         CacheFailed("failed to remove %s, error description: %s", path.c_str(), strerror(errno));
}

bool rename_file(const std::string& from, const std::string& to) {
  return rename(from.c_str(), to.c_str()) == 0 ||
         CacheFailed("failed to rename %s to %s, error description: %s", from.c_str(), to.c_str(),
                     strerror(errno));
}

bool create_sized_file(const std::string& path, int64_t size) {
  const int file = open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
  if (file >= 0) {
    const bool sized = size == 0 || posix_fallocate(file, 0, size) == 0;
    if (close(file) == 0 && sized) return true;
    unlink(path.c_str());
  }
  return CacheFailed("failed to create file %s", path.c_str());
}

std::string make_temp_path(const std::string& directory) {
  if (!is_directory(directory)) {
    CacheLog(LOG_INFO, "Error: dir is empty");
    return {};
  }
  std::random_device random;
  for (int attempt = 0; attempt < 30; ++attempt) {
    const uint64_t number = uint64_t{random()} << 32 | random();
    const std::string path = directory + "/" + std::to_string(WallUs()) + std::to_string(number);
    if (!file_exists(path)) return path;
  }
  return {};
}

std::string mv_list_dir_files(const std::string& directory) {
  std::error_code error;
  fs::directory_iterator entry(directory, error);
  if (error) {
    CacheLog(LOG_ERROR, "opendir failed:%s, path:%s", error.message().c_str(), directory.c_str());
  }
  std::string numbers;
  for (; entry != fs::directory_iterator(); entry.increment(error)) {
    const std::string name = entry->path().filename();
    const std::string_view number = mv_name_after_last_dash(name);
    if (number.empty() || !is_regular_file(entry->path())) continue;
    if (!numbers.empty()) numbers += ',';
    numbers += number;
  }
  return numbers;
}
