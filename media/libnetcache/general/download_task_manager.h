#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>

#include "media/libnetcache/general/download_handle.h"
#include "media/libnetcache/general/mv_download_session.h"
#include "media/libnetcache/general/mv_slice_unit.h"
#include "media/libnetcache/tools/mv_cache_config.h"

// A controller's download handles: it limits how many transfers run at once, keeps idle handles
// with their connections, and knows the slice and the session of each. For the controller's worker,
// but any thread may call `getTaskNumber` and `reportSessionUrls`. Never from a transfer's
// callback.
class DownloadTaskManager {
 public:
  // `config` outlives it.
  explicit DownloadTaskManager(const MVCacheConfig& config);
  ~DownloadTaskManager();

  // Valid until it is recycled. Null when the limit is reached, or none can be made.
  DownloadHandle* allocDownloadHandle(MVSliceRef owner, DownloadHandle::Type type);
  // These stop the transfer and wait for it.
  void recycleDownloadHandle(DownloadHandle* handle);
  void recycleDownloadHandleBySessionId(int64_t sessionId);
  // Closes all handles, and hands out none from then on.
  void release();

  void addDownloadSession(DownloadHandle* handle, MVSessionRef session);
  // Null for a handle that isn't handed out, or is gone.
  MVSliceRef getOwnerTask(const void* handle) const;
  MVSessionRef getDownloadSession(const void* handle) const;

  // A lower limit stops nothing that runs.
  void configTaskNumber(int32_t number);
  int32_t getTaskNumber() const { return mTaskNumber; }

  void resetHandle(int64_t sessionId);
  // -1 without such a session.
  int32_t setParameter(int64_t sessionId, DL_Parameter key, int32_t value);
  // `taskId` is a slice id.
  void configDownloadSpeed(int32_t taskId, const MVSpeedLimit& limit);
  void reportSessionUrls() const;

 private:
  struct Task {
    MVSliceRef owner;  // null while the handle waits in the pool
    MVSessionRef session;
    std::unique_ptr<DownloadHandle> handle;  // goes first: its callbacks use the session
  };

  DownloadHandle* idleHandle() const;
  DownloadHandle* addHandle(DownloadHandle::Type type);
  // Logs when there is none.
  DownloadHandle* handleOf(int64_t sessionId) const;
  void recycle(DownloadHandle& handle);

  const MVCacheConfig& mConfig;
  int32_t mMaxTaskNumber = 1;
  std::atomic<int32_t> mTaskNumber{0};  // handles that are handed out
  mutable std::mutex mLock;             // guards the table; the worker reads without it
  std::map<const void*, Task> mTasks;   // by handle
};
