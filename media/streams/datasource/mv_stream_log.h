/*
 * Gives the stream data source's code one shared compile-time logger.
 */
#pragma once

#include "media/libnetcache/tools/cache_log.h"

inline constexpr CacheLogger kStreamLog("MVStreamDataSource");
