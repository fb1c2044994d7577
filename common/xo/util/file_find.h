#pragma once

#include <deque>
#include <string>
#include <string_view>

namespace xo::utils {

/// Finds the regular files of one folder by a wildcard name. For one thread at a time.
class FileFind {
 public:
  struct FindData {
    std::string fileName;  // without the folder

    /// What follows the last backslash.
    const char* plainName() const { return fileName.c_str() + (fileName.rfind('\\') + 1); }
  };

  virtual ~FileFind() = default;

  /// `pattern` is a folder, "/" and the wildcard name. Gives the first match; `out` may be null.
  virtual bool findFile(const char* pattern, FindData* out);
  virtual bool findNextFile(FindData* out);
  virtual void findClose() { mMatches.clear(); }

  /// Whatever the case. "*" stands for any text, "?" for one character or none, but only before
  /// further letters.
  static bool checkWildCard(std::string_view name, std::string_view pattern);

 private:
  std::deque<FindData> mMatches;  // not yet handed out
};

}  // namespace xo::utils
