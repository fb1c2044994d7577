#pragma once

#include <unistd.h>

#include <cstdint>
#include <source_location>

#include "common/osal/zud_log.h"

// The network cache's log. Any thread. Secret values in URLs are blanked here, so URLs may be
// passed as they are.

// Who speaks where no player is concerned.
enum : int32_t { REPORT_NO_PLAYER = -1, REPORT_MEMORY = -1, REPORT_START = -2 };

// The lines of one class:
//   constexpr CacheLogger kLog("CMVCacheManager");
class CacheLogger {
 public:
  explicit constexpr CacheLogger(const char* classTag) : mClassTag(classTag) {}

  // To the framework's log.
  [[gnu::format(printf, 3, 4)]] void log(uint32_t level, const char* format, ...) const;
  // To the application's sink as well. `id` is a player's, a source's or one of the above.
  [[gnu::format(printf, 4, 5)]] void report(uint32_t level, int32_t id, const char* format,
                                            ...) const;
  // To the framework's log, only with its option "pts".
  [[gnu::format(printf, 2, 3)]] void trace(const char* format, ...) const;

 private:
  const char* mClassTag;
};

// Notes the calling operation, with the log level "verbose" and the option "pts".
#define CACHE_TRACE_CALL(logger, format, ...)                                                  \
  do {                                                                                         \
    if (ZudLogLevel() >= LOG_VERBOSE)                                                          \
      (logger).trace("[%ld][%s:%d]:" format, long{gettid()}, __func__, __LINE__, __VA_ARGS__); \
  } while (false)

// The same for lines without a class tag.
[[gnu::format(printf, 2, 3)]] void CacheLog(uint32_t level, const char* format, ...);
[[gnu::format(printf, 3, 4)]] void CacheReport(uint32_t level, int32_t id, const char* format, ...);

// Tells why something fails. Always false, for the caller to return.
[[gnu::format(printf, 1, 2)]] bool CacheFailed(const char* format, ...);

// Returns `ok`. A failure is logged with its place, and the caller decides how to go on:
//   if (!CacheAssert(page >= 0, __func__)) return 0;
bool CacheAssert(bool ok, const char* operation,
                 std::source_location at = std::source_location::current());
