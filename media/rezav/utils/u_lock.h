#pragma once

#include <pthread.h>

#include <cstdint>

// Lock and semaphore for threads that are not the framework's: no forced stop ends their waits.
// A call that the system refuses is logged and passed over.
class ULock {
 public:
  explicit ULock(int32_t type = PTHREAD_MUTEX_NORMAL);
  ~ULock();
  ULock(const ULock&) = delete;
  ULock& operator=(const ULock&) = delete;

  void Lock();
  bool TryLock();
  void Unlock();

  // For std::scoped_lock.
  void lock() { Lock(); }
  void unlock() { Unlock(); }

 private:
  friend class USemaphore;

  bool Check(int result, const char* call) const;

  const int32_t mType;
  pthread_mutex_t mMutex;
};

class USemaphore {
 public:
  explicit USemaphore(int32_t count);
  ~USemaphore();

  void wait();
  void posts();
  // 0, or -1 at once when the count is 0.
  int32_t tryWait();

 private:
  pthread_cond_t mCondition;
  ULock mLock;  // guards the count
  int32_t mCount;
};
