/*
 * Gives the manager's sources one common logger and a tracing macro bound to it.
 */
#pragma once

#include "media/libnetcache/tools/cache_log.h"

inline constexpr CacheLogger kManagerLog("CMVCacheManager");

#define TRACE_CALL(...) CACHE_TRACE_CALL(kManagerLog, __VA_ARGS__)
