#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "media/libnetcache/manager/mv_cache_manager_interface.h"

// What a source is made from; each kind takes what it needs. The rest comes through its `config`.
struct MVSourceRequest {
  MVCacheContextRef context{};
  int32_t sourceId = -1;
  int32_t playerId = MV_PLAYER_NONE;
  std::string url{};  // the real one
  std::string fileId{};
  // For a source that fills the preload storage.
  MVPreloadCallback callback = nullptr;
  void* callbackContext = nullptr;
};

// Runs the preloads of feed videos through sources of the cache manager. Any thread. The manager
// holds no lock of its own when it calls, other than the one that keeps start and finish apart.
class IMVPreloadManager {
 public:
  virtual ~IMVPreloadManager() = default;

  // 0, or -1 when its thread can't be started.
  virtual int32_t start() = 0;
  // Joins the thread. Sources may still report until it is destroyed.
  virtual void stop() = 0;

  // The id of the task's source, or -1. `header` may be null.
  virtual int32_t addPreloadTask(const std::string& url, int64_t size) = 0;
  virtual int32_t addPreloadTaskWithHeader(const std::string& url, const char* header) = 0;
  // A player has got the source with this id, which may never have been a task's.
  virtual int32_t delPreloadTask(int32_t sourceId, bool async) = 0;
  virtual void setMaxRunning(int32_t count) = 0;
};

// How the manager gets the parts that build on it. Without a maker, or with a null result, there is
// no such part. Sources are made with the source lock held.
struct MVMakers {
  using SourceMaker = std::function<MVRefPtr<MVSource>(const MVSourceRequest&)>;

  SourceMaker cacheSource{};    // a whole file, by bytes
  SourceMaker generalSource{};  // slices, one after another
  SourceMaker timedSource{};    // RTMP and playlists
  SourceMaker preloadSource{};
  std::function<std::unique_ptr<IMVPreloadManager>(IMVCacheManager&)> preloadManager{};
};
