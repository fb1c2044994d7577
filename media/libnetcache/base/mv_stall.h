#pragma once

#include <cstdint>

#include "media/libnetcache/tools/mv_cache_config.h"

// What all sources agree on when a reader gets no data.

// After so long without data the download is reset.
int32_t mv_stall_limit_ms(const MVCacheConfig& config, bool ads);
// The player itself holds the download back, so a stall is no reason to reset it.
constexpr bool mv_is_throttled(int32_t limitSpeed) { return limitSpeed >= 0 && limitSpeed <= 1024; }
