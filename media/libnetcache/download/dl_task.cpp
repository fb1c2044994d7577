/*
 * Tracks whether a handle's transfer runs. begin() claims the handle, run() starts the body, and
 * finish() reports the result before it makes the handle idle, which is what stop() waits for.
 */
#include "media/libnetcache/download/dl_task.h"

#include <chrono>

#include "media/libnetcache/download/dl_log.h"

bool DLTask::busy() const {
  std::scoped_lock lock(taskMutex);
  return mState == STATE_BUSY;
}

bool DLTask::begin() {
  std::scoped_lock lock(taskMutex);
  if (mState == STATE_BUSY) {
    DL_LOG_AT(LOG_ERROR, mHandle, "- %s:%p handle busy: a download is doing now", mKind, mHandle);
    return false;
  }
  mState = STATE_BUSY;
  // A stop request cannot be withdrawn, so a used source would stop the new transfer at once.
  mStop = {};
  return true;
}

int32_t DLTask::run(bool async, downloader_task body) {
  if (!async) return body(mHandle);
  if (downloader_threadpool::instance()->run(body, mHandle) == 0) return DL_OK;
  DLLog(LOG_ERROR, mHandle, "Cannot create download thread");
  // The body never ran and will not call finish(); left busy, the handle would block stop(0) for
  // ever.
  becomeIdle();
  return DL_ERR_THREAD;
}

void DLTask::finish(const DLEvents& events, int32_t result) {
  events.sendCode(DL_ET_FINISH, result);
  DL_LOG_AT(LOG_VERBOSE, mHandle, "%s:%p after userWriteCB()", mKind, mHandle);
  becomeIdle();
}

void DLTask::becomeIdle() {
  std::scoped_lock lock(taskMutex);
  mState = STATE_IDLE;
  // Notified under the lock, since a waiting destructor may free this object as soon as the lock
  // is released.
  taskCond.notify_all();
  DL_LOG_AT(LOG_VERBOSE, mHandle, "- %s:%p dlcurl->taskCond.broadcast() sended", mKind, mHandle);
}

int32_t DLTask::stop(int64_t limitNs) {
  // Runs the registered stop callbacks on this thread, so taskMutex is not yet held.
  mStop.request_stop();
  std::unique_lock lock(taskMutex);
  const auto idle = [&] { return mState == STATE_IDLE; };
  if (limitNs <= 0) {
    taskCond.wait(lock, idle);
    return DL_OK;
  }
  if (taskCond.wait_for(lock, std::chrono::nanoseconds(limitNs), idle)) return DL_OK;
  DL_LOG_AT(LOG_ERROR, mHandle, "- %s:%p waitRelative() %" PRId64 " seconds timeout", mKind,
            mHandle, limitNs / std::nano::den);
  return DL_ERR_TIMEOUT;
}
