#pragma once

#include <memory>
#include <string>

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

}  // namespace mxget
