/*
 * Passes the controllers' commands on to the functions of the network cache, with the player id as
 * the key.
 */
#include "media/component/actions/net_cache_control.h"

#include "media/libnetcache/api/mvcache.h"

void NetCacheControl::ReportAddresses(int32_t playerId) {
  mvcache_config_by_player_id(playerId, MV_SET_REPORT_URLS, nullptr);
}

void NetCacheControl::SwitchIp(int32_t playerId, int32_t waterLevelMs) {
  const MVSwitchIpRequest request{waterLevelMs, {}};
  mvcache_config_by_player_id(playerId, MV_SET_SWITCH_IP, &request);
}

void NetCacheControl::SwitchCdnToP2p(int32_t playerId) {
  mvcache_config_by_player_id(playerId, MV_SET_SWITCH_TO_P2P, nullptr);
}

void NetCacheControl::SetMaxTaskNum(int32_t playerId, int32_t tasks) {
  mvcache_set_max_task_num(playerId, tasks);
}

bool NetCacheControl::IsDownloading(int32_t playerId) {
  MVDownloadStatInfo info;
  // The status is read only if the query returned 0, so a player whose query fails counts as not
  // downloading.
  return mvcache_get_download_stat_info(playerId, info) == 0 && info.download_status == 1;
}
