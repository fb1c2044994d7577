/*
 * Works out the speed range for a download. forQuality picks one quality's column from four
 * comma-separated settings, and choose then combines these with the player's own limit and the
 * kind of loading, and fills gaps with defaults.
 */
#include "media/libnetcache/base/mv_speed_limits.h"

#include <algorithm>
#include <array>
#include <cstdio>

namespace {
// The qualities, in the order in which a setting lists their speeds.
constexpr std::array kQualities = {5, 2, 1, 0, 4};

// Bytes per second for settings that aren't above 0: 128 KiB to 8 MiB for playing, 32 KiB to 1 MiB
// for preloading.
constexpr int32_t kMinPlay = 0x20000;
constexpr int32_t kMaxPlay = 0x800000;
constexpr int32_t kMinPreload = 0x8000;
constexpr int32_t kMaxPreload = 0x100000;

int32_t SpeedAt(const std::string& list, size_t position) {
  std::array<int32_t, kQualities.size()> row = {-1};
  // Stops at the first number it can't read. "300,200" gives 200 at position 1 and 0 at position
  // 3; an empty list leaves -1 and zeros, which all count as not set.
  sscanf(list.c_str(), "%d,%d,%d,%d,%d", &row[0], &row[1], &row[2], &row[3], &row[4]);
  return row[position];
}

int32_t PositiveOr(int32_t speed, int32_t fallback) { return speed > 0 ? speed : fallback; }
}  // namespace

MVSpeedLimits MVSpeedLimits::forQuality(const MVCacheConfig& config, int32_t hd,
                                        const CacheLogger& log) {
  const size_t position = std::ranges::find(kQualities, hd) - kQualities.begin();
  // Also keeps SpeedAt from reading past its row.
  if (position == kQualities.size()) {
    log.log(LOG_INFO, "res_hd is invalid(%d)", hd);
    return {};
  }
  const auto speed = [&](const char* key) { return SpeedAt(config.getString(key), position); };
  return {speed("speedMaxPlay"), speed("speedMinPlay"), speed("speedMaxPreload"),
          speed("speedMinPreload")};
}

MVSpeedLimit MVSpeedLimits::choose(int32_t limitSpeed, int32_t type, int32_t playerId,
                                   const CacheLogger& log) const {
  MVSpeedLimit limit;
  if (limitSpeed > 0) {
    // The minimum stays at -1.
    limit = {.enable = true, .max = limitSpeed};
  } else if (type == MV_LIMIT_PLAYING) {
    // Enabled only if both settings are above 0, although the defaults fill the range anyway. A
    // preload is limited in either case.
    limit = {minPlay > 0 && maxPlay > 0, PositiveOr(minPlay, kMinPlay),
             PositiveOr(maxPlay, kMaxPlay), false};
    log.log(LOG_INFO, " NETCACHE_PLAYING_LIMIT_SPEED[%d] (%d-%d)", playerId, limit.min, limit.max);
  } else if (type == MV_LIMIT_PRELOADING) {
    limit = {true, PositiveOr(minPreload, kMinPreload), PositiveOr(maxPreload, kMaxPreload), true};
    log.log(LOG_INFO, " NETCACHE_PRELOAD_LIMIT_SPEED [%d] (%d-%d)", playerId, limit.min, limit.max);
  } else {
    log.log(LOG_INFO, " NOT SHOULD BE HERE LIMIT SPEED [%d] (%d-%d)", playerId, limit.min,
            limit.max);
  }
  log.log(LOG_INFO, "config download speed, enable(%d), speedMin(%d), speedMax(%d)", limit.enable,
          limit.min, limit.max);
  return limit;
}
