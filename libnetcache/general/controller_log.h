#pragma once

#include <cinttypes>

#include "libnetcache/tools/cache_log.h"

constexpr CacheLogger kSliceLog("CMVGeneralLoadController");
