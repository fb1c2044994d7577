#pragma once

#include <cstdint>

// What the action controllers have the network cache do for a player. Called on the sourcers'
// threads. This base is a cache without sources: it does nothing.
class NetCacheControl {
 public:
  virtual ~NetCacheControl() = default;

  // These three are the keys 5012, 5008 and 5009 of mvcache_config_by_player_id.
  virtual void ReportAddresses(int32_t /*playerId*/) {}
  virtual void SwitchIp(int32_t /*playerId*/, int32_t /*waterLevelMs*/) {}
  virtual void SwitchCdnToP2p(int32_t /*playerId*/) {}
  // mvcache_set_max_task_num.
  virtual void SetMaxTaskNum(int32_t /*playerId*/, int32_t /*tasks*/) {}
  // The download status of mvcache_get_download_stat_info; false when that fails.
  virtual bool IsDownloading(int32_t /*playerId*/) { return false; }
};
