/*
 * Holds the process's one manager in an atomic pointer. Both static functions use the same lookup,
 * which creates the manager under a lock if there is none, so threads that race for the first use
 * get the same object. Deleting the manager clears the pointer, and the next call creates a new
 * one.
 */
#include "media/configcenter/manager/config_manager_center_interface.h"

#include <atomic>
#include <mutex>

#include "common/osal/zud_log.h"
#include "media/configcenter/manager/config_manager_center.h"

namespace {
std::mutex gInstanceLock;
// Atomic so that the destructor needs no lock: it also runs when a creation fails under the lock.
std::atomic<IConfigManagerCenter*> gInstance{nullptr};

IConfigManagerCenter* findOrCreate(const char* readWritePath, const char* readOnlyPath) {
  const std::scoped_lock lock(gInstanceLock);
  if (!gInstance) gInstance = new ConfigManagerCenter(readWritePath, readOnlyPath);
  return gInstance;
}
}  // namespace

IConfigManagerCenter* IConfigManagerCenter::GetConfigManager() {
  ZudLogPrint(LOG_VERBOSE, kConfigManagerTag, "IConfigManagerCenter::GetConfigManager");
  return findOrCreate(nullptr, nullptr);
}

IConfigManagerCenter* IConfigManagerCenter::Instance(const char* readWritePath,
                                                     const char* readOnlyPath) {
  ZudLogPrint(LOG_VERBOSE, kConfigManagerTag, "IConfigManagerCenter::Instance");
  return findOrCreate(readWritePath, readOnlyPath);
}

IConfigManagerCenter::~IConfigManagerCenter() {
  ZudLogPrint(LOG_VERBOSE, kConfigManagerTag, "IConfigManagerCenter::~IConfigManagerCenter");
  IConfigManagerCenter* self = this;
  // Clears the pointer only if it names this object. While a creation fails it is still null, the
  // comparison doesn't match and nothing changes.
  gInstance.compare_exchange_strong(self, nullptr);
}
