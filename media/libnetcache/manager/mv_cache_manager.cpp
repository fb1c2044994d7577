/*
 * Starts and stops the cache and gives access to the parts its sources share. initManager builds a
 * complete context and a running preload manager first and publishes both at the end; until then
 * the accessors return null and the preload calls fail or do nothing. Callers get shared
 * references, copied under mPartsLock, and use them without the lock. finishManager stops the
 * preload manager, withdraws both parts, deletes the sources and then releases the memory pool.
 * mLifeLock keeps starting and stopping from overlapping.
 */
#include "media/libnetcache/manager/mv_cache_manager.h"

#include <algorithm>
#include <utility>

#include "common/osal/service_settings.h"
#include "media/libnetcache/download/downloader_threadpool.h"
#include "media/libnetcache/manager/manager_log.h"
#include "media/libnetcache/tools/mv_speed_sampler.h"
#include "media/libnetcache/url/mv_url.h"

namespace {
constexpr int64_t kMb = 1024 * 1024;
constexpr int64_t kLeastExternalMb = 64;
constexpr int64_t kMostExternalMb = 256;
constexpr int64_t kMostMemoryMb = 16;
// Only so that the bytes fit their type.
constexpr int64_t kMostPreloadMb = INT64_MAX / kMb;

// A storage that fails to start stays the empty one.
void OpenExternalStorage(MVCacheContext& context, const std::string& home, int64_t wantedMb) {
  // Limits the size to 64 to 256 MB, which also makes the cast below lossless: 500 becomes 256, or
  // 268435456 bytes.
  const int64_t mb = std::clamp(wantedMb, kLeastExternalMb, kMostExternalMb);
  MVMessage settings;
  settings.setString("external_cache_path", home);
  settings.setInt32("external_cache_size_mb", static_cast<int32_t>(mb));
  // Stored before the pool is opened, so the path and the limited size are in the config even if
  // that fails.
  context.config.setConfig(settings);
  if (context.storage.initPool(home, mb * kMb)) return;
  kManagerLog.report(LOG_ALWAYS, REPORT_NO_PLAYER,
                     "initialize storage pool failed, use dummy storage");
}

void OpenPreloadStorage(MVCacheContext& context, const std::string& home, int64_t mb) {
  // A negative size becomes 0. The upper limit, 8796093022207 MB, is the largest whose product
  // with kMb still fits in int64_t.
  if (context.preloadStorage.initPool(home, std::clamp<int64_t>(mb, 0, kMostPreloadMb) * kMb))
    return;
  kManagerLog.report(LOG_ALWAYS, REPORT_NO_PLAYER, "initialize preload stroage pool failed");
}

template <class Part>
std::shared_ptr<Part> PartOf(const MVCacheContextRef& context, Part MVCacheContext::*part) {
  // The pointer leads to the part but shares ownership of the whole context, so whoever holds the
  // config or a storage keeps the entire context alive.
  return context ? std::shared_ptr<Part>(context, &(*context.*part)) : nullptr;
}
}  // namespace

CMVCacheManager& CMVCacheManager::getInstance() {
  static auto* const instance = new CMVCacheManager;
  return *instance;
}

void CMVCacheManager::setMakers(MVMakers makers) {
  const std::scoped_lock lock(mLifeLock);
  // makeSource reads the makers without mLifeLock, so they may only be replaced while there is no
  // context for it to work with.
  if (!isInitialized()) mMakers = std::move(makers);
}

int32_t CMVCacheManager::initManager(const std::string& externalHome, int64_t externalMb,
                                     int64_t memoryMb, const char* preloadHome, int64_t preloadMb) {
  // Held to the end, so a second caller waits for the start to finish and then finds it
  // initialised.
  const std::scoped_lock life(mLifeLock);
  if (isInitialized()) {
    kManagerLog.report(LOG_INFO, REPORT_NO_PLAYER, "reinit, discard this command");
    return 0;
  }
  TRACE_CALL("ext_home: %s, preload_home: %s, ext_size: %ld, mem_size: %ld, preload_size: %ld",
             externalHome.c_str(), preloadHome ? preloadHome : "", externalMb, memoryMb, preloadMb);
  mv_set_scheduling_host(ValueOf(service_keys::kCdnSchedulingHost));
  downloader_threadpool::instance();
  MVDownloadSpeedSampler::getInstance();
  mParsers->registerParser(std::make_shared<FileIdUrlParser>());
  mParsers->registerParser(std::make_shared<CdnUrlParser>());

  auto context = std::make_shared<MVCacheContext>();
  context->parsers = mParsers;
  context->players = mPlayers;
  // Limited to 0 to 16 MB: 40 gives 16777216 bytes, a negative size gives 0.
  context->pool->initPool(std::clamp<int64_t>(memoryMb, 0, kMostMemoryMb) * kMb);
  OpenExternalStorage(*context, externalHome, externalMb);
  if (preloadHome) OpenPreloadStorage(*context, preloadHome, preloadMb);
  // Started before it is published, so addPreloadTask can only reach one whose start succeeded.
  auto preloads = startPreloadManager();

  // isInitialized turns true here, when the storages have been set up already.
  const std::scoped_lock lock(mPartsLock);
  mContext = std::move(context);
  mPreloadManager = std::move(preloads);
  return 0;
}

// Without a maker, or when the start fails, there is no preload manager. initManager still
// succeeds, and adding preload tasks then gives -1.
std::shared_ptr<IMVPreloadManager> CMVCacheManager::startPreloadManager() {
  auto preloads = mMakers.preloadManager ? mMakers.preloadManager(*this) : nullptr;
  if (!preloads || preloads->start() != 0) return nullptr;
  return preloads;
}

// Does no harm when nothing was initialised or on a second call, as from the destructor: both
// parts are null then and are skipped.
void CMVCacheManager::finishManager() {
  const std::scoped_lock life(mLifeLock);
  kManagerLog.report(LOG_ALWAYS, REPORT_NO_PLAYER, "Enter finishManager");
  // Its thread makes sources, so it ends first; sources report to it, so it goes last.
  const std::shared_ptr<IMVPreloadManager> preloads = preloadManager();
  // Neither mSourceLock nor mPartsLock is held here, because its thread needs both to complete a
  // source it is making.
  if (preloads) preloads->stop();

  // Keeps the pool within reach after the member is cleared.
  const MVCacheContextRef parts = context();
  {
    // With mSourceLock held, no source is half made: it is either in the table already, where the
    // loop below finds it, or its makeSource will see no context and fail.
    const std::scoped_lock lock(mSourceLock, mPartsLock);
    mContext.reset();
    mPreloadManager.reset();
  }
  // Each round takes the lock anew, and deleteSource drops it before closing, so one slow close
  // doesn't block the others. Ids without a source are passed over.
  for (int32_t id = 0; id < mSources.size(); ++id) deleteSource(id, std::unique_lock(mSourceLock));
  if (parts) parts->pool->release();
  kManagerLog.report(LOG_ALWAYS, REPORT_NO_PLAYER, "eXit finishManager");
}

MVCacheContextRef CMVCacheManager::context() const {
  const std::scoped_lock lock(mPartsLock);
  return mContext;
}

std::shared_ptr<IMVPreloadManager> CMVCacheManager::preloadManager() const {
  const std::scoped_lock lock(mPartsLock);
  return mPreloadManager;
}

int32_t CMVCacheManager::addPreloadTask(const std::string& url, int64_t size) {
  const auto preloads = preloadManager();
  return preloads ? preloads->addPreloadTask(url, size) : -1;
}

int32_t CMVCacheManager::addPreloadTaskWithHeader(const std::string& url, const char* header) {
  const auto preloads = preloadManager();
  return preloads ? preloads->addPreloadTaskWithHeader(url, header) : -1;
}

void CMVCacheManager::setPreloadTaskNum(int32_t count) {
  kManagerLog.report(LOG_INFO, REPORT_NO_PLAYER, "Config Preload Task Num: %d", count);
  if (const auto preloads = preloadManager()) preloads->setMaxRunning(count);
}

int32_t CMVCacheManager::setConfig(int32_t playerId, const MVMessage& settings) {
  // Settings for any other player, or without a context, are dropped.
  if (const auto config = getConfig(); config && playerId == MV_PLAYER_NONE)
    config->setConfig(settings);
  return -1;
}

int32_t CMVCacheManager::registerUrlParser(MVRefPtr<IMVUrlParser> parser) {
  return mParsers->registerParser(std::move(parser));
}

std::shared_ptr<MVMemoryPool> CMVCacheManager::getMemoryPool() const {
  const MVCacheContextRef parts = context();
  // The pool has a reference count of its own, so holding it doesn't keep the rest of the context,
  // unlike the parts below.
  return parts ? parts->pool : nullptr;
}

std::shared_ptr<MVCacheConfig> CMVCacheManager::getConfig() const {
  return PartOf(context(), &MVCacheContext::config);
}

std::shared_ptr<external_storage_t> CMVCacheManager::getStorage() const {
  // Not null while initialised, even if the pool failed to open; callers then get the empty
  // storage.
  return PartOf(context(), &MVCacheContext::storage);
}

std::shared_ptr<external_storage_t> CMVCacheManager::getPreloadStorage() const {
  // Also there when no preload home was given, though its pool was then not opened.
  return PartOf(context(), &MVCacheContext::preloadStorage);
}
