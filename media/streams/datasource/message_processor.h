#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>

#include "common/osal/osal.h"
#include "media/rezav/base/records.h"

// Hands messages to a function on the thread "MVStreamMsg", in their order. None is dropped while
// it runs: each may be the one that makes the owner ask for the next slice.
class MessageProcessor {
 public:
  explicit MessageProcessor(std::function<void(SMsg&)> handle);
  ~MessageProcessor() { Stop(); }

  void Post(SMsg message);
  // Waits for the message that is being handled, and drops the rest. Not for the handler.
  void Stop();

 private:
  void Run();

  const std::function<void(SMsg&)> mHandle;
  std::mutex mLock;
  std::condition_variable mChanged;
  std::deque<SMsg> mWaiting;
  bool mRunning = true;
  std::unique_ptr<CThread> mThread;
};
