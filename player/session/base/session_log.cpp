/*
 * Formats log lines and sends them to standard output, to a session's ZlogBase or to the
 * application's callback. Every path builds its text in message(), with a length limit of its own.
 * The variadic functions open their argument list, hand it on as a va_list and close it, because
 * "..." itself cannot be passed along.
 */
#include "player/session/base/session_log.h"

#include <cstdio>
#include <ctime>
#include <string>

#include "common/osal/clock_time.h"
#include "common/osal/log_text.h"
#include "common/osal/printf_text.h"
#include "player/session/base/log_forward.h"

namespace MirvoPlayerNS {
namespace {

// At 0 none of the named levels, 1 to 4, reaches the console, and tagged lines go to their
// ZlogBase. A higher value sends tagged lines to the console instead.
constexpr unsigned kConsoleLevel = 0;
constexpr size_t kMaxPlainLength = 2047;
constexpr size_t kMaxTaggedLength = 1535;
constexpr size_t kMaxBridgeLength = 1023;

std::string message(const char* format, va_list arguments, size_t maxLength) {
  // The cut comes last, so LogText sees the whole text and not an address that breaks off.
  return LogText(PrintfText(format, arguments)).substr(0, maxLength);
}

void writePlain(unsigned level, const char* tag, const char* format, va_list arguments) {
  if (level > kConsoleLevel) return;
  const std::string text = message(format, arguments, kMaxPlainLength);
  // Other levels get the bare text. This also keeps the index into kMarks within its four entries.
  if (level < kLogError || level > kLogVerbose) {
    std::puts(text.c_str());
    return;
  }
  constexpr const char* kMarks[] = {"[E]", "[I]", "[D]", "[D]"};
  const int64_t now = WallMs();
  const time_t seconds = now / 1000;
  tm local{};
  // Fills a buffer of this call; localtime would share one between threads.
  localtime_r(&seconds, &local);
  std::printf("[%04d-%02d-%02d%02d:%02d:%02d%03d][MirvoPlayerLOG][%s]%s%s\n", local.tm_year + 1900,
              local.tm_mon + 1, local.tm_mday, local.tm_hour, local.tm_min, local.tm_sec,
              static_cast<int>(now % 1000), tag, kMarks[level - kLogError], text.c_str());
}

}  // namespace

void playerLog(unsigned level, const char* tag, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  writePlain(level, tag, format, arguments);
  va_end(arguments);
}

// Either path consumes the arguments, so afterwards the caller can only end its list.
void playerLogTaggedV(ZlogBase* base, int id, unsigned level, const char* tag, const char* format,
                      va_list arguments) {
  if (!base || kConsoleLevel != 0) return writePlain(level, tag, format, arguments);
  // The limit applies to the message alone and the prefix comes on top. Level and tag are not part
  // of this line.
  const std::string line = "[-1][MVPLOG][ZPLAYER][" + std::to_string(id) +
                           "]:" + message(format, arguments, kMaxTaggedLength);
  base->log(line.c_str());
}

void playerLogTagged(ZlogBase* base, int id, unsigned level, const char* tag, const char* format,
                     ...) {
  va_list arguments;
  va_start(arguments, format);
  playerLogTaggedV(base, id, level, tag, format, arguments);
  va_end(arguments);
}

void playerLogToBridge(unsigned level, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const std::string text = message(format, arguments, kMaxBridgeLength);
  va_end(arguments);
  // Forwards every level, whatever kConsoleLevel is. The text lives until the callback has
  // returned.
  MXCoreSoftwarePlayerLogForward(static_cast<int>(level), text.c_str());
}

void logInfo(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  writePlain(kLogInfo, kSessionTag, format, arguments);
  va_end(arguments);
}

void logDebug(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  writePlain(kLogDebug, kSessionTag, format, arguments);
  va_end(arguments);
}

void logVerbose(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  writePlain(kLogVerbose, kSessionTag, format, arguments);
  va_end(arguments);
}

}  // namespace MirvoPlayerNS
