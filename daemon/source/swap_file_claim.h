#pragma once

#include <memory>
#include <set>
#include <string>
#include <vector>

namespace mxget {

/// While it lives, no other segment of any task gets this file. Two tasks for one video would write
/// into each other's files, and the first to finish would delete them.
class swap_file_claim {
 public:
  /// Null when the file is taken. Any thread may call.
  static std::unique_ptr<swap_file_claim> take(const std::string& path);
  ~swap_file_claim();
  swap_file_claim(const swap_file_claim&) = delete;
  swap_file_claim& operator=(const swap_file_claim&) = delete;

 private:
  explicit swap_file_claim(std::string path) : mPath(std::move(path)) {}

  const std::string mPath;
};

/// The files that a task had before the daemon was started, and may not have opened again yet. No
/// other task takes or removes them meanwhile. Any thread may call.
class kept_files {
 public:
  kept_files() = default;
  ~kept_files() { drop(); }
  kept_files(const kept_files&) = delete;
  kept_files& operator=(const kept_files&) = delete;

  void add(const std::vector<std::string>& paths);
  void drop();
  /// Whether another task keeps this file, perhaps beside this one.
  bool is_of_another(const std::string& path) const;
  /// Whether the task that has these may use this file.
  bool allow(const std::string& path) const;

 private:
  std::set<std::string> mPaths;
};

}  // namespace mxget
