#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <utility>

#include "common/osal/osal.h"

// The named thread of a loader or manager. It runs once. Any thread but itself may call.
class MVThread {
 public:
  // The system shows the first 15 characters of the name.
  explicit MVThread(std::string name) : mName(std::move(name)) {}
  ~MVThread() { join(); }

  // -1 when it was started or joined before, or when the system refuses; then one may try again.
  int32_t start(std::function<void()> routine);
  // Waits for the routine to return: tell it to first.
  void join();

 private:
  enum class State { kCreated, kRunning, kFinished };

  const std::string mName;
  std::mutex mLock;  // guards the next two; held while joining
  State mState = State::kCreated;
  std::unique_ptr<CThread> mThread;
};
