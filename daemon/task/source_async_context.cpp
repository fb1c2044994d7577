#include "daemon/task/source_async_context.h"

#include <chrono>

namespace mxget {

void source_async_context::pending(bool pending) {
  std::lock_guard lock(mLock);
  mPending = pending;
  mChanged.notify_all();
}

int source_async_context::wait(int milliseconds) {
  const std::chrono::milliseconds limit(milliseconds < 0 ? 10 : milliseconds);
  std::unique_lock lock(mLock);
  if (!mChanged.wait_for(lock, limit, [this] { return finished(); })) timedOut = true;
  mSignalled = false;
  return 0;
}

int source_async_context::wait() {
  std::unique_lock lock(mLock);
  mChanged.wait(lock, [this] { return finished(); });
  mSignalled = false;
  return 0;
}

int source_async_context::wakeup() {
  std::lock_guard lock(mLock);
  if (!mPending) return 0;
  mSignalled = true;
  mChanged.notify_all();
  return 0;
}

}  // namespace mxget
