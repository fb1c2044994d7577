#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>

#include "media/libnetcache/base/mv_cache_context.h"
#include "media/libnetcache/base/mv_source.h"

// The network cache as a whole. Any thread may make any call. A source is named by a small id,
// which names another one after its release; a bad id gives MVERR_IO, null or nothing.
class IMVCacheManager {
 public:
  virtual ~IMVCacheManager() = default;

  // Sizes are in MB: 64 to 256 count on disk, 0 to 16 in memory. `preloadHome` may be null. A home
  // that can't be used keeps nothing. Returns 0, also when it was initialised before.
  virtual int32_t initManager(const std::string& externalHome, int64_t externalMb, int64_t memoryMb,
                              const char* preloadHome, int64_t preloadMb) = 0;
  // Closes and releases all sources. It may be initialised again.
  virtual void finishManager() = 0;
  virtual bool isInitialized() const = 0;

  // The id of a source for a plain or a slice URL, or an error tag. When a preloading source of the
  // same content is taken over, `options` gets "reuse_source" = 1. It may be null.
  virtual int32_t createFromUri(const std::string& uri, MVMessage* options) = 0;
  // The same. The listener is attached unless the source is taken over.
  virtual int32_t createSource(const std::string& uri, MVMessage* options,
                               MVRefPtr<IMVCacheListener> listener) = 0;
  virtual void setListener(int32_t id, MVRefPtr<IMVCacheListener> listener) = 0;
  // Without `preload` it waits for the size.
  virtual int32_t open(int32_t id, bool preload) = 0;
  virtual int32_t read(int32_t id, std::span<uint8_t> buffer) = 0;
  virtual int64_t seek(int32_t id, int64_t offset, int32_t whence) = 0;
  virtual int64_t read_seek(int32_t id, int64_t timeMs, int32_t flags) = 0;
  virtual void close(int32_t id) = 0;
  // Closes the source and frees its id. With flag 1, only one that has a preload size.
  virtual void releaseSource(int32_t id, int32_t onlyIfPreloading) = 0;
  virtual void interruptSource(int32_t id) = 0;
  virtual MVRefPtr<MVSource> getSource(int32_t id) = 0;

  // Stores the file's first block in the preload storage. The id of a source to release, or
  // negative.
  virtual int32_t preloadSource(const std::string& url, MVPreloadCallback callback,
                                void* context) = 0;
  // As those of IMVPreloadManager; -1 without one.
  virtual int32_t addPreloadTask(const std::string& url, int64_t size) = 0;
  virtual int32_t addPreloadTaskWithHeader(const std::string& url, const char* header) = 0;
  virtual void setPreloadTaskNum(int32_t count) = 0;

  // For player -1 the settings are stored. The answer is always -1.
  virtual int32_t setConfig(int32_t playerId, const MVMessage& settings) = 0;
  virtual int32_t registerUrlParser(MVRefPtr<IMVUrlParser> parser) = 0;
  virtual void unregisterUrlParser(int32_t parserId) = 0;

  // What the disk holds of a URL: 0 or -1. Parser id 0 asks all parsers.
  virtual int32_t cleanFile(const std::string& url, int32_t parserId) = 0;
  virtual int32_t generateCacheFile(const std::string& url, const std::string& destination,
                                    int32_t parserId) = 0;
  // Where a segment is or would be, terminated and cut to fit.
  virtual int32_t getCachePath(const std::string& url, std::span<char> path) = 0;

  // The request's code is an MVQuery.
  virtual int32_t query(int32_t playerId, MVMessage& request) = 0;
  // 0, with the record untouched, when the player has no running source.
  virtual int32_t getDownloadStatInfo(int32_t playerId, MVDownloadStatInfo& info) = 0;
  // MVPlayerInfo and MVPlayerSetting tell what the pointers point to. 0, or -1 for a negative
  // player, a missing pointer, or when a source is needed and the player has none.
  virtual int32_t getInfoByPlayerId(int32_t playerId, int32_t code, void* out) = 0;
  virtual int32_t setInfoByPlayerId(int32_t playerId, int32_t code, const void* value) = 0;
  virtual int32_t configByPlayerId(int32_t playerId, int32_t key, const void* value) = 0;
  // As those of MVPlayerStatistics.
  virtual void resetStatistics(int32_t playerId) = 0;
  virtual void setActivePlayer(int32_t playerId, int32_t flag) = 0;
  virtual bool checkActivePlayer(int32_t playerId) = 0;

  // Null while it isn't initialised. What they give stays valid when it is finished meanwhile.
  virtual std::shared_ptr<MVMemoryPool> getMemoryPool() const = 0;
  virtual std::shared_ptr<MVCacheConfig> getConfig() const = 0;
  virtual std::shared_ptr<external_storage_t> getStorage() const = 0;
  virtual std::shared_ptr<external_storage_t> getPreloadStorage() const = 0;
  virtual UrlParserManager& getUrlParserManager() = 0;
};
