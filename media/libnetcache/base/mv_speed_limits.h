#pragma once

#include <cstdint>

#include "media/libnetcache/tools/cache_log.h"
#include "media/libnetcache/tools/mv_cache_config.h"

// Values of "limit_speed_type".
enum MVLimitSpeedType : int32_t { MV_LIMIT_PLAYING, MV_LIMIT_PRELOADING };

// The arguments of DL_SetDownloadSpeed.
struct MVSpeedLimit {
  bool enable = false;
  int32_t min = -1;
  int32_t max = -1;
  bool adaptive = false;
};

// How fast one quality may be loaded, in bytes per second; not above 0 where nothing is set.
struct MVSpeedLimits {
  // From the settings "speedMaxPlay" and its like. All 0 for a quality that has no row.
  static MVSpeedLimits forQuality(const MVCacheConfig& config, int32_t hd, const CacheLogger& log);

  // A positive `limitSpeed`, the player's own, comes before all others.
  MVSpeedLimit choose(int32_t limitSpeed, int32_t type, int32_t playerId,
                      const CacheLogger& log) const;

  int32_t maxPlay = 0;
  int32_t minPlay = 0;
  int32_t maxPreload = 0;
  int32_t minPreload = 0;
};
