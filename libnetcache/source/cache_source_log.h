#pragma once

#include "libnetcache/tools/cache_log.h"

constexpr CacheLogger kCacheSourceLog("CMVCacheSource");
