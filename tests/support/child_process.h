#pragma once

#include <sys/types.h>

#include <filesystem>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <vector>

namespace support {

// A program with its standard input on one pipe and both its outputs on another. It is killed when
// this goes.
class ChildProcess {
 public:
  ChildProcess(const std::vector<std::string>& command, const std::filesystem::path& folder);
  ~ChildProcess();
  ChildProcess(const ChildProcess&) = delete;
  ChildProcess& operator=(const ChildProcess&) = delete;

  pid_t pid() const { return mPid; }
  void write(const std::string& bytes) const;
  void closeInput();
  // The lines that it has written so far, without their ends.
  std::vector<std::string> lines() const;

  // Its exit status, or 128 and the signal that ended it; nothing when it is still there after
  // waitUntil's time. `lines` is then complete.
  std::optional<int> wait();
  void kill();

 private:
  void collect(int output);

  pid_t mPid = 0;
  int mInput = -1;
  std::optional<int> mStatus;
  mutable std::mutex mLock;  // guards the lines
  std::vector<std::string> mLines;
  std::thread mCollector;
};

}  // namespace support
