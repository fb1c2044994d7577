#pragma once

#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <stop_token>

#include "media/libnetcache/download/dl_api.h"
#include "media/libnetcache/download/downloader_threadpool.h"

// The range that a caller asked for.
struct DLRequest {
  std::string url;
  int64_t start = 0;
  int64_t length = 0;  // 0: to the end
  DL_Strings headers = {};
};

// The way to a transfer's caller.
struct DLEvents {
  void* handle = nullptr;
  DL_Callback userWriteCB = nullptr;
  void* userData = nullptr;
  DL_InterruptFunc pInterruptFunc = nullptr;

  void send(DL_Event event, std::string_view bytes = {}) const {
    userWriteCB(handle, userData, event, bytes.data(), static_cast<int32_t>(bytes.size()));
  }
  void sendCode(DL_Event event, int32_t code) const {
    userWriteCB(handle, userData, event, &code, sizeof(code));
  }
  bool interrupted() const { return pInterruptFunc && pInterruptFunc(userData); }
};

// Whether a handle's transfer runs, and the way to stop it. begin(), run() and stop() are called
// with the handle's apiMutex held.
class DLTask {
 public:
  // `kind` names the handle in the log.
  DLTask(const char* kind, void* handle) : mKind(kind), mHandle(handle) {}

  bool busy() const;
  // False while a transfer runs.
  bool begin();
  // Gives `body` the handle, here or on the pool. It must call finish(), unless the answer is
  // DL_ERR_THREAD: then the task is idle again.
  int32_t run(bool async, downloader_task body);
  // Tells the caller the result. The handle may be gone when it returns.
  void finish(const DLEvents& events, int32_t result);
  int32_t stop(int64_t limitNs);

  bool stopped() const { return mStop.stop_requested(); }
  std::stop_token stopToken() const { return mStop.get_token(); }

 private:
  enum State { STATE_IDLE, STATE_BUSY };

  void becomeIdle();

  const char* const mKind;
  void* const mHandle;
  std::stop_source mStop;  // a new one for each transfer

  mutable std::mutex taskMutex;
  std::condition_variable taskCond;
  State mState = STATE_IDLE;
};
