/*
 * Formats a message, cut at 1023 characters, and passes it through LogText() before it is printed.
 */
#include "media/m3u/m3u_log.h"

#include <cstdarg>
#include <cstdio>

#include "common/osal/log_text.h"

void M3ULog(uint32_t level, const char* format, ...) {
  if (level > ZudLogLevel()) return;
  char text[1024];
  va_list arguments;
  va_start(arguments, format);
  vsnprintf(text, sizeof(text), format, arguments);
  va_end(arguments);
  // The "%s" keeps percent signs in the text from being read as a format.
  ZudLogPrint(level, "hlx_hls_m3uplaylistparser", "%s", LogText(text).c_str());
}
