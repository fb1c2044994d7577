#include "common/xo/util/paths.h"

#include <algorithm>
#include <filesystem>

#include "common/osal/product_folders.h"

namespace xo::utils {

std::string get_user_meta_path(int, bool) { return FolderPath(ProductFolder::kData); }
std::string get_user_data_path(bool) { return FolderPath(ProductFolder::kWorking); }
std::string get_temp_path() { return FolderPath(ProductFolder::kCache); }
std::string get_system_path() { return "/usr"; }

std::string get_executable_image_full_name() {
  std::error_code ignored;
  return std::filesystem::read_symlink("/proc/self/exe", ignored);
}

std::string get_executable_image_path() {
  return parse_file_path(get_executable_image_full_name());
}

std::string get_executable_image_name() {
  return parse_file_name(get_executable_image_full_name());
}

std::string combine_path_name(const std::string& folder, const std::string& name) {
  return folder + (folder.ends_with('/') ? "" : "/") + name;
}

bool parse_file_name(const std::string& path, std::string& dir, std::string& name) {
  const size_t slash = path.rfind('/');
  if (slash == path.npos) return false;
  std::string last = path.substr(slash + 1);  // `dir` may be `path` itself
  dir = path.substr(0, slash + 1);
  name = std::move(last);
  return true;
}

std::string parse_file_path(const std::string& path) { return parse_object(path, "/", false); }

std::string parse_file_name(const std::string& path) {
  const std::string name = parse_object(path, "/", true);
  return name.empty() ? path : name;
}

std::string get_file_ext(const std::string& path) { return parse_object(path, ".", true); }

std::string parse_object(const std::string& text, const std::string& set, bool after) {
  const size_t at = text.find_last_of(set);
  if (at == text.npos) return {};
  return after ? text.substr(at + 1) : text.substr(0, at + 1);
}

}  // namespace xo::utils

void xo::FixFileName(std::string& name) {
  constexpr std::string_view kRefused = "\\/:*?\"<>|";
  std::erase_if(name, [](unsigned char c) { return c < ' '; });
  std::ranges::replace_if(
      name, [&](char c) { return kRefused.find(c) != kRefused.npos; }, '-');
}
