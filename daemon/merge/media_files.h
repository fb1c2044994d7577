#pragma once

#include <cstdint>
#include <cstdio>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "daemon/net/cache_owner.h"

namespace mxget {

struct file_closer {
  void operator()(std::FILE* file) const { std::fclose(file); }
};
using file_handle = std::unique_ptr<std::FILE, file_closer>;

// A new file, written from front to back. A failure sticks: it is enough to look at close().
class output_file {
 public:
  // Empties a file that is there.
  explicit output_file(const std::string& path);

  bool good() const { return mFile && !mFailed; }
  // Returns the number of bytes taken.
  size_t write(const void* bytes, size_t length);
  // Whether everything written so far has reached the file.
  [[nodiscard]] bool flush();
  [[nodiscard]] bool close();

 private:
  std::vector<char> mBuffer;  // outlives the file, which writes through it
  file_handle mFile;
  bool mFailed = false;
};

// Reads the media of a film's segment files; positions and sizes leave out the heads. Files are
// opened on first use. An index outside the list fails like a missing file.
class slice_files {
 public:
  slice_files() = default;
  explicit slice_files(std::vector<std::string> paths) : mPaths(std::move(paths)) {}

  int count() const { return static_cast<int>(mPaths.size()); }
  bool has(int index) const { return index >= 0 && index < count(); }
  // Negative for a file that is missing or shorter than its head.
  int64_t size(int index) const;
  // 0 or -1.
  int seek(int index, int64_t position);
  // Fewer bytes only at the file's end or on an error; -1 when the file can't be opened.
  int read(int index, void* buffer, int length);
  void close() { mOpenFiles.clear(); }

 private:
  struct open_file {
    file_handle handle;
    int64_t position = 0;
  };

  open_file* open(int index);

  std::vector<std::string> mPaths;
  std::map<int, open_file> mOpenFiles;
};

}  // namespace mxget
