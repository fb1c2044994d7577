/*
 * Turns printf-style calls into one text line and sends it to the framework's log, the
 * application's sink, or both. The public functions differ only in class tag, level and id, and
 * each hands its variable arguments to one shared writer. That writer decides who listens before
 * it formats anything.
 */
#include "media/libnetcache/tools/cache_log.h"

#include <pthread.h>

#include <cstdarg>
#include <cstdio>
#include <optional>
#include <string>
#include <string_view>

#include "common/osal/log_text.h"
#include "media/libnetcache/tools/mvplog.h"

namespace {
constexpr int kMaxFrameworkText = 511;

// Cuts the text at 1023 bytes and drops line ends at its tail: "ab\r\n" becomes "ab". A text of
// nothing but line ends becomes empty, since npos + 1 wraps to 0.
std::string Format(const char* format, va_list arguments) {
  char text[1024];
  vsnprintf(text, sizeof(text), format, arguments);
  const std::string_view line(text);
  return LogText(line.substr(0, line.find_last_not_of("\r\n") + 1));
}

// The application's sink gets the line too when there is an id.
void Write(const char* classTag, uint32_t level, std::optional<int32_t> id, const char* format,
           va_list arguments) {
  const bool toFramework = ZudLogNetCacheEnabled() && level <= ZudLogLevel();
  const bool toSink = id && mvplog_is_heard();
  // A line that nobody wants costs no formatting. The text is formatted once for both receivers,
  // because a va_list can't be walked a second time.
  if (!toFramework && !toSink) return;

  const std::string text = Format(format, arguments);
  if (toFramework)
    ZudLogPrint(level, "corva-netcache", "[%s]%.*s", classTag, kMaxFrameworkText, text.c_str());
  if (!toSink) return;
  // The longest prefix takes 54 characters, with 20 digits of thread id and 11 characters of
  // player id, so 64 are enough.
  char prefix[64];
  snprintf(prefix, sizeof(prefix), "[%lu][MVPLOG][NetCache][%d][", pthread_self(), *id);
  // The text goes in as an argument, so that a percent sign in a URL isn't taken for a format.
  mvplog_printf(prefix, "%s", text.c_str());
}
}  // namespace

void CacheLogger::log(uint32_t level, const char* format, ...) const {
  va_list arguments;
  va_start(arguments, format);
  Write(mClassTag, level, std::nullopt, format, arguments);
  va_end(arguments);
}

void CacheLogger::report(uint32_t level, int32_t id, const char* format, ...) const {
  va_list arguments;
  va_start(arguments, format);
  Write(mClassTag, level, id, format, arguments);
  va_end(arguments);
}

void CacheLogger::trace(const char* format, ...) const {
  // This comes on top of the level check in Write: a trace needs the option and a level that lets
  // LOG_INFO through.
  if (!ZudLogPtsOptionEnabled()) return;
  va_list arguments;
  va_start(arguments, format);
  Write(mClassTag, LOG_INFO, std::nullopt, format, arguments);
  va_end(arguments);
}

void CacheLog(uint32_t level, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  Write(kNoTag, level, std::nullopt, format, arguments);
  va_end(arguments);
}

void CacheReport(uint32_t level, int32_t id, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  Write(kNoTag, level, id, format, arguments);
  va_end(arguments);
}

bool CacheFailed(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  Write(kNoTag, LOG_INFO, std::nullopt, format, arguments);
  va_end(arguments);
  return false;
}

bool CacheAssert(bool ok, const char* operation, std::source_location at) {
  if (!ok) CacheLog(LOG_ALWAYS, "Assert failed: %s:%s:%u", at.file_name(), operation, at.line());
  return ok;
}
