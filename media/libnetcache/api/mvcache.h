#pragma once

#include <cstdint>
#include <string>

#include "media/libnetcache/base/mv_source.h"
#include "media/libnetcache/tools/mv_callbacks.h"
#include "media/libnetcache/tools/mv_codes.h"
#include "media/libnetcache/url/mv_ip_adaptive.h"
#include "media/libnetcache/url/mv_scheme_parser.h"
#include "media/libnetcache/url/url_parser.h"

// The network cache for its clients. Any thread. IMVCacheManager tells more of each call. Between
// mvcache_init and mvcache_finish only: at other times the answer is -1, null or nothing.
//
//   const int32_t id = mvcache_create_from_uri(url, nullptr);
//   if (mvcache_open(id, false) >= 0) count = mvcache_read(id, buffer, size);
//   mvcache_close(id);
//   mvcache_release(id, 0);

// Sizes are in MB; `preloadHome` may be null. Returns 0.
int32_t mvcache_init(const std::string& externalHome, int64_t externalMb, int64_t memoryMb,
                     const char* preloadHome, int64_t preloadMb);
void mvcache_finish();

// Sources

// A source id, or negative. `options` may be null.
int32_t mvcache_create_from_uri(const std::string& uri, MVMessage* options);
int32_t mvcache_create_from_uri_with_listener(const std::string& uri, MVMessage* options,
                                              MVRefPtr<IMVCacheListener> listener);
void mvcache_set_listener(int32_t id, MVRefPtr<IMVCacheListener> listener);
int32_t mvcache_open(int32_t id, bool preload);
// The bytes read, or an error tag. After MVERR_STALL and MVERR_AGAIN more may come.
int32_t mvcache_read(int32_t id, void* buffer, int32_t size);
// `whence` as for lseek, or MV_SEEK_SIZE.
int64_t mvcache_seek(int32_t id, int64_t offset, int32_t whence);
// Sources have one stream only, so `stream` is not looked at.
int64_t mvcache_read_seek(int32_t id, int64_t timeMs, int32_t stream, int32_t flags);
void mvcache_close(int32_t id);
void mvcache_release(int32_t id, int32_t onlyIfPreloading);
void mvcache_interrupt(int32_t id);
// The reference stays valid after the release, which closes the source.
MVRefPtr<MVSource> mvcache_get_source(int32_t id);

// Preloading

int32_t mvcache_preload_source(const std::string& url, MVPreloadCallback callback, void* context);
int32_t mvcache_add_preload_task(const std::string& url, int64_t size);
// `header` may hold "preload_size=" and "start_time=", or be null.
int32_t mvcache_add_preload_task_with_header(const std::string& url, const char* header);

// Files on disk

int32_t mvcache_register_url_parser(MVRefPtr<IMVUrlParser> parser);
void mvcache_unregister_url_parser(int32_t parserId);
int32_t mvcache_clean_file(const std::string& url, int32_t parserId);
int32_t mvcache_generate_cache_file(const std::string& url, const std::string& destination,
                                    int32_t parserId);
int32_t mvcache_get_cache_path(const std::string& url, char* path, int32_t size);

// Players

int32_t mvcache_query(int32_t playerId, MVMessage& request);
int32_t mvcache_get_download_stat_info(int32_t playerId, MVDownloadStatInfo& info);
// Bytes per second; -1 when it isn't known.
double mvcache_get_download_speed(int32_t playerId);
// `code` is an MVPlayerInfo, `key` an MVPlayerSetting.
int32_t mvcache_get_info_by_player_id(int32_t playerId, int32_t code, void* out);
int32_t mvcache_config_by_player_id(int32_t playerId, int32_t key, const void* value);
void mvcache_set_max_task_num(int32_t playerId, int32_t number);
void mvcache_set_active_player(int32_t playerId, int32_t flag);
// 1 or 0; 1 while the cache isn't initialised.
int32_t mvcache_check_active_player(int32_t playerId);

// Lists of a host's addresses. Nothing is kept from one call to the next: loaders have lists of
// their own. At any time.

void mvcache_ip_list_update(const MVIpRecord& record);
IMVIpAdaptive::Choice mvcache_ip_list_get(std::vector<std::string>* ips, const std::string& host,
                                          bool* hasUnused);
void mvcache_ip_list_clear();

// Statistics of all players

void mvcache_reset_statistics();
// In kbit/s; any output may be null. At any time. Returns 0.
int32_t mvcache_get_sampler_stats(int64_t* average, int64_t* highest, int64_t* lowest);

// Settings, for the loads that start afterwards

// For player -1 the settings are stored. The answer is always -1.
int32_t mvcache_set_config(int32_t playerId, const MVMessage& settings);
int32_t mvcache_set_user_agent(const std::string& text);
int32_t mvcache_set_domain_after_net_changed(const std::string& domain);
// By the number of a player property. -1 for one that isn't the cache's, or a value it refuses.
int32_t set_property(int32_t key, const std::string& value);
