/*
 * Runs one routine on a named thread; a join before the start is final too, so that start then
 * fails.
 */
#include "media/libnetcache/tools/mv_thread.h"

int32_t MVThread::start(std::function<void()> routine) {
  const std::scoped_lock lock(mLock);
  if (mState != State::kCreated) return -1;
  mThread = CThread::Create(mName, std::move(routine));
  if (!mThread) return -1;
  mState = State::kRunning;
  return 0;
}

void MVThread::join() {
  const std::scoped_lock lock(mLock);
  mThread.reset();
  mState = State::kFinished;
}
