#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "media/libnetcache/manager/mv_cache_manager_interface.h"
#include "media/libnetcache/manager/mv_makers.h"
#include "media/libnetcache/manager/slice_url.h"
#include "media/libnetcache/manager/source_table.h"

// The cache's one manager. A call to a source holds a reference to it and, where the source may
// wait, no lock: one player's slow seek or close doesn't hold up the calls of another.
class CMVCacheManager : public IMVCacheManager {
 public:
  // The one for the process, which is never destroyed.
  static CMVCacheManager& getInstance();
  ~CMVCacheManager() override { CMVCacheManager::finishManager(); }

  // Before `initManager`; ignored while it is initialised.
  void setMakers(MVMakers makers);

  int32_t initManager(const std::string& externalHome, int64_t externalMb, int64_t memoryMb,
                      const char* preloadHome, int64_t preloadMb) override;
  void finishManager() override;
  bool isInitialized() const override { return context() != nullptr; }

  int32_t createFromUri(const std::string& uri, MVMessage* options) override;
  int32_t createSource(const std::string& uri, MVMessage* options,
                       MVRefPtr<IMVCacheListener> listener) override;
  void setListener(int32_t id, MVRefPtr<IMVCacheListener> listener) override;
  int32_t open(int32_t id, bool preload) override;
  int32_t read(int32_t id, std::span<uint8_t> buffer) override;
  int64_t seek(int32_t id, int64_t offset, int32_t whence) override;
  int64_t read_seek(int32_t id, int64_t timeMs, int32_t flags) override;
  void close(int32_t id) override;
  void releaseSource(int32_t id, int32_t onlyIfPreloading) override;
  void interruptSource(int32_t id) override;
  MVRefPtr<MVSource> getSource(int32_t id) override;

  int32_t preloadSource(const std::string& url, MVPreloadCallback callback, void* context) override;
  int32_t addPreloadTask(const std::string& url, int64_t size) override;
  int32_t addPreloadTaskWithHeader(const std::string& url, const char* header) override;
  void setPreloadTaskNum(int32_t count) override;

  int32_t setConfig(int32_t playerId, const MVMessage& settings) override;
  int32_t registerUrlParser(MVRefPtr<IMVUrlParser> parser) override;
  void unregisterUrlParser(int32_t parserId) override { mParsers->removeParser(parserId); }

  int32_t cleanFile(const std::string& url, int32_t parserId) override;
  int32_t generateCacheFile(const std::string& url, const std::string& destination,
                            int32_t parserId) override;
  int32_t getCachePath(const std::string& url, std::span<char> path) override;

  int32_t query(int32_t playerId, MVMessage& request) override;
  int32_t getDownloadStatInfo(int32_t playerId, MVDownloadStatInfo& info) override;
  int32_t getInfoByPlayerId(int32_t playerId, int32_t code, void* out) override;
  int32_t setInfoByPlayerId(int32_t playerId, int32_t code, const void* value) override;
  int32_t configByPlayerId(int32_t playerId, int32_t key, const void* value) override;
  void resetStatistics(int32_t playerId) override { mPlayers->reset(playerId); }
  void setActivePlayer(int32_t playerId, int32_t flag) override;
  bool checkActivePlayer(int32_t playerId) override;

  std::shared_ptr<MVMemoryPool> getMemoryPool() const override;
  std::shared_ptr<MVCacheConfig> getConfig() const override;
  std::shared_ptr<external_storage_t> getStorage() const override;
  std::shared_ptr<external_storage_t> getPreloadStorage() const override;
  UrlParserManager& getUrlParserManager() override { return *mParsers; }

 private:
  // Null while it isn't initialised.
  MVCacheContextRef context() const;
  std::shared_ptr<IMVPreloadManager> preloadManager() const;
  std::shared_ptr<IMVPreloadManager> startPreloadManager();

  // Logs a bad id under the operation's name.
  MVRefPtr<MVSource> sourceFor(const char* operation, int32_t id) const;
  // Empty when no parser gives one that may name a folder.
  std::string fileIdOf(const std::string& url) const;
  std::string fileIdOfSlice(const std::string& url) const;
  int32_t placeSource(const SliceUrl& slice, const std::string& fileId, MVMessage& options,
                      MVRefPtr<IMVCacheListener> listener);
  void dropPreloadTask(int32_t id);
  // MVERR_IO, with the source closed, when it was released meanwhile.
  int32_t openSource(int32_t id, const MVRefPtr<MVSource>& source, bool preload);
  // These need mSourceLock; the last lets go of it.
  int32_t findSource(int32_t playerId, const std::string& fileId) const;
  int32_t makeSource(MVMakers::SourceMaker MVMakers::*kind, MVSourceRequest request, bool freshId);
  void deleteSource(int32_t id, std::unique_lock<std::mutex> lock);

  std::string cacheIdOf(const std::string& url, int32_t parserId, bool raw) const;

  int32_t queryDownloadSpeed(int32_t playerId, MVMessage& request);
  int32_t getHostName(int32_t playerId, char** name) const;
  int32_t initialSpeedOr(int32_t fallback) const;
  int32_t applySpeedSetting(int32_t playerId, int32_t speed);
  std::optional<MVMessage> commandFor(int32_t playerId, int32_t key, const void* value);

  const std::shared_ptr<UrlParserManager> mParsers = std::make_shared<UrlParserManager>();
  const std::shared_ptr<MVPlayerStatistics> mPlayers = std::make_shared<MVPlayerStatistics>();

  // The locks, in the order in which they are taken.
  std::mutex mLifeLock;  // keeps setMakers, initManager and finishManager apart
  MVMakers mMakers;      // changes only while it isn't initialised
  // Makes finding or making a source and configuring it one step, and so deciding on its release.
  std::mutex mSourceLock;
  SourceTable mSources;
  mutable std::mutex mPartsLock;  // guards the next two
  MVCacheContextRef mContext;
  std::shared_ptr<IMVPreloadManager> mPreloadManager;
};
