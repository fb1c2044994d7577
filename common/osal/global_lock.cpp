#include "common/osal/global_lock.h"

#include <pthread.h>

namespace {
pthread_rwlock_t gLock = PTHREAD_RWLOCK_INITIALIZER;
}  // namespace

void ZudGlobalReadLock() { pthread_rwlock_rdlock(&gLock); }
void ZudGlobalWriteLock() { pthread_rwlock_wrlock(&gLock); }
void ZudGlobalUnlock() { pthread_rwlock_unlock(&gLock); }
