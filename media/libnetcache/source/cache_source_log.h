/*
 * Provides the logger that the source files of CMVCacheSource share.
 */
#pragma once

#include "media/libnetcache/tools/cache_log.h"

constexpr CacheLogger kCacheSourceLog("CMVCacheSource");
