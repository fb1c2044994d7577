/*
 * Offers the single CMVCacheManager as plain functions that name sources and players by integers.
 * mvcache_init() has to come first: until the manager is initialized, the functions that need it
 * stop at Ready() and give -1, null or no effect, with mvcache_check_active_player() as the
 * exception. Settings are turned into an MVMessage, which goes to the manager's configuration
 * through Store() or, for one player, to the manager itself.
 */
#include "media/libnetcache/api/mvcache.h"

#include <future>
#include <utility>

#include "media/libnetcache/api/properties.h"
#include "media/libnetcache/api/source_makers.h"
#include "media/libnetcache/download/dl_global.h"
#include "media/libnetcache/manager/mv_cache_manager.h"
#include "media/libnetcache/tools/cache_log.h"
#include "media/libnetcache/tools/mv_speed_sampler.h"

namespace {
constexpr CacheLogger kLog("MVCache");

CMVCacheManager& Manager() { return CMVCacheManager::getInstance(); }

// Not a silent test: each call made too early also writes a report.
bool Ready() {
  if (Manager().isInitialized()) return true;
  kLog.report(LOG_ALWAYS, REPORT_NO_PLAYER, "please initialize cache manage first");
  return false;
}

// Can fail after Ready() has passed, as the manager may have no configuration to give.
int32_t Store(const MVMessage& changes) {
  const auto config = Manager().getConfig();
  return config ? config->setConfig(changes) : -1;
}

// The first film should not have to wait until libcurl is ready.
const std::future<bool>& PrepareTransfers() {
  // The first caller starts the work on its own thread, and later callers get the same future,
  // since a static local is initialized once even if threads race for it. The bool result is not
  // looked at here; callers only start the work or wait for its end.
  static const std::future<bool> done = std::async(std::launch::async, dl_is_initialised);
  return done;
}

int32_t StoreText(const char* key, const std::string& text) {
  if (!Ready()) return -1;
  MVMessage changes;
  changes.setString(key, text);
  return Store(changes);
}
}  // namespace

int32_t mvcache_init(const std::string& externalHome, int64_t externalMb, int64_t memoryMb,
                     const char* preloadHome, int64_t preloadMb) {
  // Starts libcurl's setup and goes on without waiting, so both run side by side.
  PrepareTransfers();
  // Has to precede initManager(): once the manager is initialized, Ready() lets other threads ask
  // for sources.
  Manager().setMakers(mv_source_makers());
  return Manager().initManager(externalHome, externalMb, memoryMb, preloadHome, preloadMb);
}

void mvcache_finish() {
  // If mvcache_init() was never called, this starts the setup itself and then waits for it.
  PrepareTransfers().wait();  // A program may exit now, but not in the midst of libcurl's start.
  Manager().finishManager();
}

int32_t mvcache_create_from_uri(const std::string& uri, MVMessage* options) {
  return Ready() ? Manager().createFromUri(uri, options) : -1;
}

int32_t mvcache_create_from_uri_with_listener(const std::string& uri, MVMessage* options,
                                              MVRefPtr<IMVCacheListener> listener) {
  return Ready() ? Manager().createSource(uri, options, std::move(listener)) : -1;
}

void mvcache_set_listener(int32_t id, MVRefPtr<IMVCacheListener> listener) {
  if (Ready()) Manager().setListener(id, std::move(listener));
}

int32_t mvcache_open(int32_t id, bool preload) {
  if (!Ready()) return -1;
  kLog.log(LOG_INFO, "open netcache source: %d, preload: %d", id, preload);
  return Manager().open(id, preload);
}

int32_t mvcache_read(int32_t id, void* buffer, int32_t size) {
  if (!Ready()) return -1;
  // A negative size would become a huge one in the cast to size_t: -1 would claim a buffer of
  // SIZE_MAX bytes. Zero is passed on.
  if (size < 0) return MVERR_IO;
  return Manager().read(id, {static_cast<uint8_t*>(buffer), static_cast<size_t>(size)});
}

int64_t mvcache_seek(int32_t id, int64_t offset, int32_t whence) {
  return Ready() ? Manager().seek(id, offset, whence) : -1;
}

int64_t mvcache_read_seek(int32_t id, int64_t timeMs, int32_t /*stream*/, int32_t flags) {
  return Ready() ? Manager().read_seek(id, timeMs, flags) : -1;
}

void mvcache_close(int32_t id) {
  if (Ready()) Manager().close(id);
}

void mvcache_release(int32_t id, int32_t onlyIfPreloading) {
  if (Ready()) Manager().releaseSource(id, onlyIfPreloading);
}

void mvcache_interrupt(int32_t id) {
  if (Ready()) Manager().interruptSource(id);
}

MVRefPtr<MVSource> mvcache_get_source(int32_t id) {
  return Ready() ? Manager().getSource(id) : nullptr;
}

int32_t mvcache_preload_source(const std::string& url, MVPreloadCallback callback, void* context) {
  return Ready() ? Manager().preloadSource(url, callback, context) : -1;
}

int32_t mvcache_add_preload_task(const std::string& url, int64_t size) {
  return Ready() ? Manager().addPreloadTask(url, size) : -1;
}

int32_t mvcache_add_preload_task_with_header(const std::string& url, const char* header) {
  return Ready() ? Manager().addPreloadTaskWithHeader(url, header) : -1;
}

int32_t mvcache_register_url_parser(MVRefPtr<IMVUrlParser> parser) {
  return Ready() ? Manager().registerUrlParser(std::move(parser)) : -1;
}

void mvcache_unregister_url_parser(int32_t parserId) {
  if (Ready()) Manager().unregisterUrlParser(parserId);
}

int32_t mvcache_clean_file(const std::string& url, int32_t parserId) {
  return Ready() ? Manager().cleanFile(url, parserId) : -1;
}

int32_t mvcache_generate_cache_file(const std::string& url, const std::string& destination,
                                    int32_t parserId) {
  return Ready() ? Manager().generateCacheFile(url, destination, parserId) : -1;
}

int32_t mvcache_get_cache_path(const std::string& url, char* path, int32_t size) {
  // Refuses zero as well as negative sizes, unlike mvcache_read(), and answers -1 for them as it
  // does before initialization.
  if (!Ready() || !path || size <= 0) return -1;
  return Manager().getCachePath(url, {path, static_cast<size_t>(size)});
}

int32_t mvcache_query(int32_t playerId, MVMessage& request) {
  return Ready() ? Manager().query(playerId, request) : -1;
}

int32_t mvcache_get_download_stat_info(int32_t playerId, MVDownloadStatInfo& info) {
  return Ready() ? Manager().getDownloadStatInfo(playerId, info) : -1;
}

double mvcache_get_download_speed(int32_t playerId) {
  MVMessage request(MV_QUERY_DOWNLOAD_SPEED);
  // The result can be ignored: if the query fails before it reaches the manager, the request has
  // no speed in it and the fallback of -1 is returned.
  mvcache_query(playerId, request);
  return request.doubleOr("download_speed", -1);
}

int32_t mvcache_get_info_by_player_id(int32_t playerId, int32_t code, void* out) {
  return Ready() ? Manager().getInfoByPlayerId(playerId, code, out) : -1;
}

int32_t mvcache_config_by_player_id(int32_t playerId, int32_t key, const void* value) {
  return Ready() ? Manager().configByPlayerId(playerId, key, value) : -1;
}

void mvcache_set_max_task_num(int32_t playerId, int32_t number) {
  // Passes the address of a parameter, which is valid only until this call returns.
  mvcache_config_by_player_id(playerId, MV_SET_MAX_TASK_NUM, &number);
}

void mvcache_set_active_player(int32_t playerId, int32_t flag) {
  if (Ready()) Manager().setActivePlayer(playerId, flag);
}

int32_t mvcache_check_active_player(int32_t playerId) {
  // Gives 1 and not -1 before initialization, so a caller that comes too early sees its player as
  // active.
  return !Ready() || Manager().checkActivePlayer(playerId);
}

void mvcache_ip_list_update(const MVIpRecord& record) {
  IMVIpAdaptive().updateIpListContext(record);
}

IMVIpAdaptive::Choice mvcache_ip_list_get(std::vector<std::string>* ips, const std::string& host,
                                          bool* hasUnused) {
  return IMVIpAdaptive().getIpListContext(ips, host, hasUnused);
}

void mvcache_ip_list_clear() { IMVIpAdaptive().clearIpListContext(); }

void mvcache_reset_statistics() {
  // Before initialization the sampler is not reset either, although it does not belong to the
  // manager.
  if (!Ready()) return;
  MVDownloadSpeedSampler::getInstance().reset();
  Manager().resetStatistics(MV_PLAYER_NONE);
}

int32_t mvcache_get_sampler_stats(int64_t* average, int64_t* highest, int64_t* lowest) {
  // Works without the manager, so there is no Ready() here and the result is 0 in every case.
  MVDownloadSpeedSampler::getInstance().getStats(average, highest, lowest);
  return 0;
}

int32_t mvcache_set_config(int32_t playerId, const MVMessage& settings) {
  return Ready() ? Manager().setConfig(playerId, settings) : -1;
}

int32_t mvcache_set_user_agent(const std::string& text) { return StoreText("User-Agent", text); }

int32_t mvcache_set_domain_after_net_changed(const std::string& domain) {
  return StoreText("Domain-After-Net-Changed", domain);
}

int32_t set_property(int32_t key, const std::string& value) {
  if (!Ready()) return -1;
  kLog.log(LOG_INFO, "set_property: key: %d, value: %s", key, value.c_str());
  // This property goes straight to the manager and never reaches Store(), so it succeeds even when
  // there is no configuration.
  if (key == kPreloadTaskNumProperty) {
    Manager().setPreloadTaskNum(PreloadTaskNumOf(value));
    return 0;
  }
  // Only adds a report; the value is then stored like that of other properties.
  if (key == kSwitchToCdnProperty) {
    kLog.report(LOG_ALWAYS, REPORT_NO_PLAYER,
                "setProperty get vantor config enable switch to cdn: %s", value.c_str());
  }
  // A key or value that yields no setting gives -1, which the caller cannot tell from a missing
  // configuration.
  const std::optional<MVMessage> changes = SettingOfProperty(key, value);
  return changes ? Store(*changes) : -1;
}
