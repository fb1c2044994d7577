#pragma once

#include <algorithm>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "tests/support/wait_until.h"

namespace support {

// Lines that any thread writes and the test waits for.
class Journal {
 public:
  void write(std::string line) {
    const std::lock_guard lock(mLock);
    mLines.push_back(std::move(line));
  }

  // All lines that were not taken yet, oldest first.
  std::vector<std::string> take() {
    const std::lock_guard lock(mLock);
    return std::exchange(mLines, {});
  }

  // Waits for the first line that starts so, and takes it. Empty when none comes.
  std::string await(const std::string& start) {
    std::string result;
    std::ignore = waitUntil([&] {
      const std::lock_guard lock(mLock);
      const auto found =
          std::ranges::find_if(mLines, [&](const auto& line) { return line.starts_with(start); });
      if (found == mLines.end()) return false;
      result = *found;
      mLines.erase(found);
      return true;
    });
    return result;
  }

 private:
  std::mutex mLock;
  std::vector<std::string> mLines;
};

}  // namespace support
