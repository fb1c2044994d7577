/*
 * Derives the time a reader may go without data from the read timeout setting.
 */
#include "media/libnetcache/base/mv_stall.h"

#include <algorithm>

int32_t mv_stall_limit_ms(const MVCacheConfig& config, bool ads) {
  constexpr int32_t kShortestMs = 10000;
  const char* key = ads ? "CDN-Read_Timeout_AD" : "CDN-Read_Timeout";
  // Half the timeout, but at least 10 s: 30000 gives 15000, the default 20000 gives 10000.
  return std::max(config.getInt32(key, 2 * kShortestMs) / 2, kShortestMs);
}
