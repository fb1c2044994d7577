#pragma once

#include <unistd.h>

#include "libnetcache/tools/cache_log.h"

inline constexpr CacheLogger kManagerLog("CMVCacheManager");

// Notes the calling operation, with the log level "verbose" and the option "pts".
#define TRACE_CALL(format, ...)                                                                   \
  do {                                                                                            \
    if (ZudLogLevel() >= LOG_VERBOSE)                                                             \
      kManagerLog.trace("[%ld][%s:%d]:" format, long{gettid()}, __func__, __LINE__, __VA_ARGS__); \
  } while (false)
