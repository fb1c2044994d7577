// The network cache's services, as the facade's owner sees them.

#include <future>

#include "media/configcenter/manager/config_manager_center_interface.h"
#include "media/libnetcache/api/mvcache.h"
#include "media/modules/decoder/decoders.h"
#include "player/corvaplayer/facade/corva_player.h"

namespace {
// Remembers the resolver last set, so that cdnIpCallback() can answer without asking the cache.
// Null until one is set. Atomic, so a read on one thread may meet a set on another.
std::atomic<mvcache_httpdns_resolver> cdnIpResolver{nullptr};
}  // namespace

void CorvaPlayer::setCdnIpCallback(mvcache_httpdns_resolver resolver) {
  // Recorded before it is handed on, so for a moment cdnIpCallback() can answer a resolver that
  // the cache has not been given yet.
  cdnIpResolver = resolver;
  mvcache_set_httpdns_resolver(resolver);
}

mvcache_httpdns_resolver CorvaPlayer::cdnIpCallback() { return cdnIpResolver; }

// The static initializer runs once in a process, so a later call only reaches mvcache_init. The
// future has to be kept: one from std::async that is dropped waits in its destructor for the task,
// and the call would then last as long as the warm-up.
int32_t CorvaPlayer::initNetCache(const std::string& externalHome, int64_t externalMb,
                                  int64_t memoryMb, const char* preloadHome, int64_t preloadMb) {
  // The first film should not have to wait for what only the first one needs.
  static const std::future<void> readiness = std::async(std::launch::async, [] {
    IConfigManagerCenter::GetConfigManager();
    setUpProcess();
    WarmUpDecoders();
  });
  // Does not wait for the warm-up, and the result says nothing about it.
  return mvcache_init(externalHome, externalMb, memoryMb, preloadHome, preloadMb);
}

int32_t CorvaPlayer::setNetCacheProperty(int32_t key, const std::string& value) {
  return set_property(key, value);
}

void CorvaPlayer::resetNetCacheStatistics() { mvcache_reset_statistics(); }

int32_t CorvaPlayer::getNetCacheSpeed(int64_t* average, int64_t* highest, int64_t* lowest) {
  return mvcache_get_sampler_stats(average, highest, lowest);
}

// This is not the limit given to initNetCache: the preload test passes 16 there and expects 262144
// here.
int64_t CorvaPlayer::getAvailableMemory() { return mvcache_get_free_memory_kb(); }

int32_t CorvaPlayer::getDownloadStatInfo(int32_t playerId, MVDownloadStatInfo& info) {
  return mvcache_get_download_stat_info(playerId, info);
}

int32_t CorvaPlayer::setUserAgent(const std::string& text) { return mvcache_set_user_agent(text); }

int32_t CorvaPlayer::setDomainAfterNetChanged(const std::string& domain) {
  return mvcache_set_domain_after_net_changed(domain);
}

int32_t CorvaPlayer::cleanCacheFile(const std::string& url) { return mvcache_clean_file(url, 0); }

// `context` comes back as the callback's first argument, so what it points to must outlive the
// load. An id that is not negative is given back through releaseNetCacheSource.
int32_t CorvaPlayer::preloadSource(const std::string& url, PreloadCallback callback,
                                   void* context) {
  return mvcache_preload_source(url, callback, context);
}

int32_t CorvaPlayer::addPreloadTask(const std::string& url, int64_t size) {
  return mvcache_add_preload_task(url, size);
}

int32_t CorvaPlayer::addPreloadTaskWithHeader(const std::string& url, const char* header) {
  return mvcache_add_preload_task_with_header(url, header);
}

void CorvaPlayer::releaseNetCacheSource(int32_t sourceId) { mvcache_release(sourceId, 0); }

int32_t CorvaPlayer::generateCacheFile(const std::string& url, const std::string& destination) {
  return mvcache_generate_cache_file(url, destination, 0);
}

void CorvaPlayer::setAvailableMemoryCallback(mvcache_free_memory_callback callback) {
  mvcache_set_free_memory_callback(callback);
}

void CorvaPlayer::setNetworkStatusCallback(mvcache_network_type_callback callback) {
  mvcache_set_network_type_callback(callback);
}

// What `out` has to point to depends on `key`. The void pointer carries neither type nor size, so
// the compiler can't catch a mismatch. Before initNetCache the test expects -1.
int32_t CorvaPlayer::getNetCacheInfo(int32_t playerId, int32_t key, void* out) {
  return mvcache_get_info_by_player_id(playerId, key, out);
}

int32_t CorvaPlayer::configByPlayerId(int32_t playerId, int32_t key, const void* value) {
  return mvcache_config_by_player_id(playerId, key, value);
}

std::string CorvaPlayer::encodeMvsScheme(const std::string& url, const std::string& pairs) {
  return EncodeMvsScheme(url, pairs);
}

void CorvaPlayer::setPcdnCallbacks(mvcache_pcdn_command_callback command,
                                   mvcache_pcdn_query_callback query) {
  mvcache_set_pcdn_callbacks(command, query);
}
