/*
 * Wraps a pthread mutex and builds a counting semaphore from it and a condition variable. wait and
 * tryWait take one from the count, posts adds one and wakes a waiter, and all three hold the
 * semaphore's own lock meanwhile. Results of the pthread calls go through a check that logs
 * failures; the caller learns of an outcome just from TryLock and tryWait.
 */
#include "media/rezav/utils/u_lock.h"

#include <mutex>

#include "media/rezav/utils/u_log.h"

namespace {
void LogFailure(int result, const char* call) {
  if (result != 0) ULogPrintForward(ULOG_ERROR, kDefaultModule, "%s failed", call);
}
}  // namespace

ULock::ULock(int32_t type) : mType(type) {
  pthread_mutexattr_t attributes;
  LogFailure(pthread_mutexattr_init(&attributes), "ULock::ULock pthread_mutexattr_init");
  // The type decides what a second lock by the same thread does: PTHREAD_MUTEX_NORMAL blocks it
  // for good, PTHREAD_MUTEX_RECURSIVE lets it in.
  LogFailure(pthread_mutexattr_settype(&attributes, type),
             "ULock::ULock pthread_mutexattr_settype");
  LogFailure(pthread_mutex_init(&mMutex, &attributes), "ULock::ULock pthread_mutex_init");
  // The mutex does not need the attributes once it is initialized.
  LogFailure(pthread_mutexattr_destroy(&attributes), "ULock::ULock pthread_mutexattr_destroy");
}

ULock::~ULock() {
  if (const int result = pthread_mutex_destroy(&mMutex))
    ULogPrintForward(ULOG_ERROR, kDefaultModule,
                     "ULock::ULock pthread_mutex_destroy failed,ret=%d \n", result);
}

void ULock::Lock() { Check(pthread_mutex_lock(&mMutex), "pthread_mutex_lock"); }
// A mutex that is held elsewhere gives EBUSY, which counts as a failed call: it is logged and
// comes back as false.
bool ULock::TryLock() { return Check(pthread_mutex_trylock(&mMutex), "pthread_mutex_trylock"); }
void ULock::Unlock() { Check(pthread_mutex_unlock(&mMutex), "pthread_mutex_unlock"); }

bool ULock::Check(int result, const char* call) const {
  if (result != 0)
    ULogPrintForward(ULOG_ERROR, kDefaultModule, "ULock::ULock %s failed,mType=%d", call, mType);
  return result == 0;
}

USemaphore::USemaphore(int32_t count) : mCount(count) {
  LogFailure(pthread_cond_init(&mCondition, nullptr), "USemaphore::USemaphore:pthread_cond_init");
}

USemaphore::~USemaphore() {
  LogFailure(pthread_cond_destroy(&mCondition), "USemaphore::~USemaphore:pthread_cond_destroy");
}

void USemaphore::wait() {
  const std::scoped_lock lock(mLock);
  // The count is tested again after each wake-up, because a wait can end without a signal and
  // another thread may have taken the count first. The wait releases the mutex while it sleeps,
  // which lets posts in.
  while (mCount <= 0)
    LogFailure(pthread_cond_wait(&mCondition, &mLock.mMutex), "USemaphore::wait:pthread_cond_wait");
  --mCount;
}

void USemaphore::posts() {
  const std::scoped_lock lock(mLock);
  ++mCount;
  // Waking one waiter is enough, as one more count lets just one through.
  LogFailure(pthread_cond_signal(&mCondition), "USemaphore::posts:pthread_cond_signal");
}

int32_t USemaphore::tryWait() {
  const std::scoped_lock lock(mLock);
  if (mCount <= 0) return -1;
  --mCount;
  return 0;
}
