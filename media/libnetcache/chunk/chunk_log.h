/*
 * Loggers that tag the chunk code's lines with their source.
 */
#pragma once

#include "media/libnetcache/tools/cache_log.h"

inline constexpr CacheLogger kChunkLog("CMVSimpleChunkController");
inline constexpr CacheLogger kTimedLog("CMVTimedSource");
