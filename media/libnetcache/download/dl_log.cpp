/*
 * Formats a message once and passes it to the framework's log, the application's sink or both. The
 * two public functions only gather the arguments and the place; Write() does the rest.
 */
#include "media/libnetcache/download/dl_log.h"

#include <unistd.h>

#include <cstdarg>
#include <cstdio>
#include <string>

#include "common/osal/ascii_text.h"
#include "common/osal/log_text.h"
#include "media/libnetcache/tools/mvplog.h"

namespace {
constexpr int kMaxFrameworkText = 511;

void Write(uint32_t level, const void* handle, const std::string& place, const char* format,
           va_list arguments) {
  // The level filters only the framework's log; the sink gets every level unless it is muted.
  const bool toFramework = ZudLogNetCacheEnabled() && level <= ZudLogLevel();
  const bool toSink = !mvplog_is_muted();
  if (!toFramework && !toSink) return;

  char message[1024];
  // Cuts the message at 1023 characters; the place is added afterwards and does not count.
  vsnprintf(message, sizeof(message), format, arguments);
  const std::string text = place + LogText(Trimmed(message));
  if (toFramework) ZudLogPrint(level, "DOWNLOAD", "[DLCurl]%.*s", kMaxFrameworkText, text.c_str());
  if (!toSink) return;
  char prefix[64];
  snprintf(prefix, sizeof(prefix), "[%u][MVPLOG][ DOWNLOAD ][%p][", static_cast<unsigned>(gettid()),
           handle);
  mvplog_printf(prefix, "%s", text.c_str());
}
}  // namespace

void DLLog(uint32_t level, const void* handle, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  Write(level, handle, {}, format, arguments);
  va_end(arguments);
}

void DLLogAt(uint32_t level, const void* handle, const char* function, int line, const char* format,
             ...) {
  va_list arguments;
  va_start(arguments, format);
  // Gives a prefix such as "reset:12 ".
  Write(level, handle, function + (':' + std::to_string(line)) + ' ', format, arguments);
  va_end(arguments);
}
