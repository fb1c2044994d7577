/*
 * Gives the code of CMVGeneralLoadController one name to log under.
 */
#pragma once

#include <cinttypes>

#include "media/libnetcache/tools/cache_log.h"

constexpr CacheLogger kSliceLog("CMVGeneralLoadController");
