#include "common/xo/util/files.h"

#include <sys/stat.h>
#include <unistd.h>

#include <vector>

#include "common/osal/whole_file.h"
#include "common/xo/runtime/log_manager.h"
#include "common/xo/util/encodings.h"
#include "common/xo/util/md5.h"
#include "common/xo/util/unicode.h"

namespace fs = std::filesystem;

namespace xo::utils {
namespace {

// Logs a system call on a folder and tells whether it succeeded.
bool Logged(const char* step, const std::string& path, int result) {
  common::logger().log(common::LM_DEBUG, "%s path[%s]; result[%d] error[%d]\n", step, path.c_str(),
                       result, result);
  return result == 0;
}

}  // namespace

int ensure_directory_path(const std::string& path) {
  if (path.empty()) return -1;
  if (access(path.c_str(), F_OK) == 0) {
    Logged("access", path, 0);
    return filesystem_is_directory(path) ? 0 : -1;
  }
  const size_t slash = path.rfind('/');
  const bool hasParent = slash != path.npos && slash > 0;
  if (hasParent && ensure_directory_path(path.substr(0, slash)) != 0) return -1;
  Logged("mkdir", path, mkdir(path.c_str(), ACCESSPERMS));  // another thread may have been faster
  return Logged("mkdir _access", path, access(path.c_str(), F_OK)) ? 0 : -1;
}

int enter_directory_path(const std::string& path, bool create) {
  if (path.empty() || (create && ensure_directory_path(path) != 0)) return -1;
  return chdir(path.c_str());
}

bool delete_path(const std::string& path) {
  std::error_code error;
  fs::remove_all(path, error);
  return !error;
}

int copy_file(const std::string& from, const std::string& to) {
  std::error_code error;
  return fs::copy_file(from, to, fs::copy_options::overwrite_existing, error) ? 0 : -1;
}

bool filesystem_exists(const std::string& path) {
  std::error_code error;
  return fs::exists(path, error);
}

bool filesystem_exists(const std::wstring& path) {
  return filesystem_exists(unicode_to_utf8(path));
}

bool filesystem_is_directory(const std::string& path) {
  std::error_code error;
  return fs::is_directory(path, error);
}

bool filesystem_remove(const std::string& path) { return std::remove(path.c_str()) == 0; }

bool filesystem_rename(const std::string& from, const std::string& to) {
  return std::rename(from.c_str(), to.c_str()) == 0;
}

bool filesystem_move(const std::string& from, const std::string& to) {
  return filesystem_rename(from, to);
}

bool filesystem_equivalent(const std::string& a, const std::string& b) {
  std::error_code error;
  return fs::equivalent(a, b, error);
}

uint64_t filesystem_filesize(const std::string& path) {
  std::error_code error;
  const uint64_t size = fs::file_size(path, error);
  return error ? 0 : size;
}

std::string filesystem_change_extension(const std::string& path, const std::string& ext) {
  return fs::path(path).replace_extension(ext);
}

bool filesystem_space(const std::string& path, fs::space_info& info) {
  std::error_code error;
  info = fs::space(path, error);
  return !error;
}

bool filesystem_resize_file(const std::string& path, uint64_t size) {
  return truncate(path.c_str(), static_cast<off_t>(size)) == 0;
}

int buffer_to_file(const char* data, int len, const std::string& path, bool append) {
  FILE* const file = len < 0 ? nullptr : std::fopen(path.c_str(), append ? "ae" : "we");
  if (!file) return -1;
  const bool written = len == 0 || std::fwrite(data, len, 1, file) == 1;
  return std::fclose(file) == 0 && written ? len : -1;
}

int file_to_buffer(const std::string& path, common::Message_Block& block, bool append) {
  constexpr uint64_t kLargestFile = 10 << 20;
  if (filesystem_filesize(path) > kLargestFile) return -1;
  const std::optional<std::string> content = ReadWholeFile(path);
  if (!content) return -1;
  if (!append) block.clear();
  return block.write(content->data(), content->size()) ? static_cast<int>(content->size()) : -1;
}

std::string file_md5(const std::string& path) {
  using crypt::MD5;
  const FileHelper file(path, /*for_reading=*/true, /*at_end=*/false);
  if (!file.handle()) return {};
  MD5::MD5_CTX context;
  std::vector<unsigned char> piece(64 << 10);
  while (const size_t size = std::fread(piece.data(), 1, piece.size(), file.handle())) {
    MD5::update(&context, piece.data(), static_cast<unsigned>(size));
  }
  if (std::ferror(file.handle())) return {};
  unsigned char digest[MD5::kDigestSize];
  MD5::final(digest, &context);
  return to_hex_string(reinterpret_cast<const char*>(digest), sizeof(digest));
}

FileHelper::FileHelper(const std::string& path, bool for_reading, bool at_end)
    : mFile(std::fopen(path.c_str(), for_reading ? "re" : "we"), std::fclose) {
  if (mFile && at_end) std::fseek(mFile.get(), 0, SEEK_END);
}

}  // namespace xo::utils
