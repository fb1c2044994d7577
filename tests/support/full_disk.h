#pragma once

#include <sys/resource.h>

#include <csignal>

namespace support {

// While one lives, no file of this process grows beyond the size: writing fails as on a full disk.
class FullDisk {
 public:
  explicit FullDisk(rlim_t bytes) {
    getrlimit(RLIMIT_FSIZE, &mBefore);
    const rlimit limit{bytes, mBefore.rlim_max};
    setrlimit(RLIMIT_FSIZE, &limit);
  }
  ~FullDisk() {
    setrlimit(RLIMIT_FSIZE, &mBefore);
    std::signal(SIGXFSZ, mHandler);
  }
  FullDisk(const FullDisk&) = delete;
  FullDisk& operator=(const FullDisk&) = delete;

 private:
  const sighandler_t mHandler = std::signal(SIGXFSZ, SIG_IGN);
  rlimit mBefore{};
};

// Calls `action` on such a disk and returns its result, to be checked once there is room again.
template <class Action>
auto onFullDisk(rlim_t bytes, Action action) {
  const FullDisk disk(bytes);
  return action();
}

}  // namespace support
