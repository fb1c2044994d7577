#include "media/libnetcache/general/download_task_manager.h"

#include <cinttypes>
#include <vector>

#include "media/libnetcache/tools/cache_log.h"
#include "media/libnetcache/url/mv_url.h"

namespace {
constexpr CacheLogger kLog("DownloadTaskManager");

void Configure(DownloadHandle& handle, const MVCacheConfig& config) {
  const int32_t connectSeconds = config.getInt32("TCP-Connection-Timeout", 3000) / 1000;
  if (handle.setParameter(DL_CONN_TIMEOUT_INT, connectSeconds) != DL_OK) return;
  handle.setParameter(DL_DIRECT_MODE_INT, 1);
  if (const int32_t ipv6 = config.getInt32("enable_ipv6", 0))
    handle.setParameter(DL_ENABLE_IPV6_INT, ipv6);
  handle.setParameter(DL_RESET_ENABLE_INT, config.getInt32("enable_reset_handle", 1));
  handle.setParameter(DL_MAX_REDIRECTS_INT, config.getInt32("max_redirect_times", 20));
}
}  // namespace

DownloadTaskManager::DownloadTaskManager(const MVCacheConfig& config) : mConfig(config) {
  kLog.log(LOG_INFO, "create download task manager");
}

DownloadTaskManager::~DownloadTaskManager() {
  release();
  kLog.log(LOG_INFO, "release download task manager");
}

DownloadHandle* DownloadTaskManager::allocDownloadHandle(MVSliceRef owner,
                                                         DownloadHandle::Type type) {
  kLog.log(LOG_INFO, "enter allocDownloadHanlde, type(%d), current task(%d), max task(%d)", type,
           getTaskNumber(), mMaxTaskNumber);
  if (mTaskNumber >= mMaxTaskNumber) {
    kLog.report(LOG_INFO, REPORT_NO_PLAYER, "current task(%d) has exceed max task number(%d).",
                getTaskNumber(), mMaxTaskNumber);
    return nullptr;
  }
  DownloadHandle* handle = type == DownloadHandle::kSingle ? idleHandle() : nullptr;
  if (!handle) handle = addHandle(type);
  if (!handle) return nullptr;

  ++mTaskNumber;
  kLog.log(LOG_INFO, "exit allocDownloadHandle, handle(%p)", static_cast<void*>(handle));
  const std::scoped_lock lock(mLock);
  mTasks.at(handle).owner = std::move(owner);
  return handle;
}

DownloadHandle* DownloadTaskManager::idleHandle() const {
  for (const auto& [key, task] : mTasks) {
    if (task.owner) continue;
    CacheAssert(!task.session, "allocDownloadHandle");
    return task.handle.get();
  }
  return nullptr;
}

DownloadHandle* DownloadTaskManager::addHandle(DownloadHandle::Type type) {
  std::unique_ptr<DownloadHandle> made = DownloadHandle::create(type);
  if (!made) return nullptr;
  Configure(*made, mConfig);
  DownloadHandle* handle = made.get();
  const std::scoped_lock lock(mLock);
  mTasks[handle].handle = std::move(made);
  return handle;
}

void DownloadTaskManager::recycleDownloadHandle(DownloadHandle* handle) {
  kLog.log(LOG_INFO, "enter recycle download handle, current task(%d), max task(%d), handle(%p)",
           getTaskNumber(), mMaxTaskNumber, static_cast<void*>(handle));
  if (!getOwnerTask(handle))
    return kLog.log(LOG_ERROR, "cannot find handle, %p", static_cast<void*>(handle));
  recycle(*handle);
}

void DownloadTaskManager::recycleDownloadHandleBySessionId(int64_t sessionId) {
  kLog.log(LOG_INFO,
           "enter recycle download handle, current task(%d), max task(%d), session_id(%" PRId64 ")",
           getTaskNumber(), mMaxTaskNumber, sessionId);
  if (DownloadHandle* handle = handleOf(sessionId)) recycle(*handle);
}

void DownloadTaskManager::recycle(DownloadHandle& handle) {
  const bool pooled = --mTaskNumber < mMaxTaskNumber && handle.type() == DownloadHandle::kSingle;
  handle.stop();

  Task ended;  // destroyed without the lock
  const std::scoped_lock lock(mLock);
  Task& task = mTasks.at(&handle);
  std::swap(ended, task);
  if (pooled) {
    task.handle = std::move(ended.handle);
  } else {
    mTasks.erase(&handle);
  }
}

void DownloadTaskManager::release() {
  kLog.log(LOG_INFO, "enter release. 0");
  std::unique_lock lock(mLock);
  auto tasks = std::exchange(mTasks, {});
  lock.unlock();
  kLog.log(LOG_INFO, "enter release. 1");
  tasks.clear();
  kLog.log(LOG_INFO, "enter release. 2");
  mMaxTaskNumber = 0;
}

void DownloadTaskManager::addDownloadSession(DownloadHandle* handle, MVSessionRef session) {
  if (!session) return;
  kLog.log(LOG_INFO, "enter add download session, handle(%p), session_id(%" PRId64 ")",
           static_cast<void*>(handle), session->id());
  const auto task = mTasks.find(handle);
  if (task == mTasks.end())
    return kLog.log(LOG_ERROR, "cannot find handle, %p", static_cast<void*>(handle));
  const std::scoped_lock lock(mLock);
  task->second.session.swap(session);
}

MVSliceRef DownloadTaskManager::getOwnerTask(const void* handle) const {
  const auto task = mTasks.find(handle);
  return task == mTasks.end() ? nullptr : task->second.owner;
}

MVSessionRef DownloadTaskManager::getDownloadSession(const void* handle) const {
  const auto task = mTasks.find(handle);
  return task == mTasks.end() ? nullptr : task->second.session;
}

DownloadHandle* DownloadTaskManager::handleOf(int64_t sessionId) const {
  for (const auto& [key, task] : mTasks) {
    if (task.session && task.session->id() == sessionId) return task.handle.get();
  }
  kLog.log(LOG_ERROR, "cannot find handle by session id(%" PRId64 ")", sessionId);
  return nullptr;
}

void DownloadTaskManager::configTaskNumber(int32_t number) {
  kLog.report(LOG_INFO, REPORT_NO_PLAYER, "enter config task number, %d -> %d", mMaxTaskNumber,
              number);
  if (number > 0) mMaxTaskNumber = number;
}

void DownloadTaskManager::resetHandle(int64_t sessionId) {
  kLog.log(LOG_INFO, "enter resetHandle, seesion_id(%" PRId64 ")", sessionId);
  if (DownloadHandle* handle = handleOf(sessionId)) handle->reset();
}

int32_t DownloadTaskManager::setParameter(int64_t sessionId, DL_Parameter key, int32_t value) {
  kLog.log(LOG_INFO, "enter setParameter, seesion_id(%" PRId64 "), key(%d)", sessionId, key);
  DownloadHandle* handle = handleOf(sessionId);
  return handle ? handle->setParameter(key, value) : -1;
}

void DownloadTaskManager::configDownloadSpeed(int32_t taskId, const MVSpeedLimit& limit) {
  const bool sparesProxy = mConfig.getInt32("disable_limit_p2p", 0) != 0;
  for (const auto& [key, task] : mTasks) {
    if (!task.owner || task.owner->sliceId != taskId) continue;
    if (sparesProxy && mv_get_url_type(task.owner->url.get()) == MV_URL_P2P) return;
    kLog.log(LOG_INFO, "config download speed, enable(%d), speedMin(%d), speedMax(%d)",
             limit.enable, limit.min, limit.max);
    task.handle->setSpeed(limit);
    return;
  }
}

void DownloadTaskManager::reportSessionUrls() const {
  std::vector<MVSessionRef> sessions;
  {
    const std::scoped_lock lock(mLock);
    for (const auto& [key, task] : mTasks) {
      if (task.session) sessions.push_back(task.session);
    }
  }
  for (const MVSessionRef& session : sessions) session->reportUrls();
}
