/*
 * Formats log lines and writes them to standard output when their level passes a process-wide
 * threshold. ULogPrint tests the threshold before it formats, so a silent line costs little.
 * ULogPrintForward has to format first, because the report sink gets the line whatever the
 * threshold is.
 */
#include "media/rezav/utils/u_log.h"

#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <ctime>

#include "common/osal/zud_log.h"
#include "media/rezav/utils/component_utils.h"

namespace {

// Includes the terminator: vsnprintf cuts a longer message to 1023 characters.
constexpr size_t kMaxLine = 1024;
constexpr int kConsoleOff = 0;

std::atomic<int> gConsoleThreshold{kConsoleOff};

bool ReachesConsole(int level) {
  // A lower level is more severe: with the threshold at ULOG_ERROR (1), level 1 passes and
  // ULOG_INFO (2) does not. Without the first test a level of 0 would pass while the console is
  // off.
  return gConsoleThreshold != kConsoleOff && level <= gConsoleThreshold;
}

void PrintPrefixed(int level, const char* tag, const char* message) {
  // Indexed by level less ULOG_ERROR, so 1 gives "[E]" and 4 the last entry. The caller must have
  // checked the range.
  static constexpr const char* kMarks[] = {"[E]", "[I]", "[D]", "[D]"};
  const int64_t now = GetTimeMs();
  const time_t seconds = now / 1000;
  tm local{};
  localtime_r(&seconds, &local);
  char date[32];
  strftime(date, sizeof(date), "%Y-%m-%d%H:%M:%S", &local);
  printf("[%s%03d][[REZURE]][%s]%s%s\n", date, static_cast<int>(now % 1000), tag,
         kMarks[level - ULOG_ERROR], message);
}

void PrintToConsole(int level, const char* tag, const char* message) {
  // A level outside the four has no mark in the table, so its message is printed bare.
  if (level >= ULOG_ERROR && level <= ULOG_VERBOSE) return PrintPrefixed(level, tag, message);
  printf("%s\n", message);
}

}  // namespace

void ULogPrint(int level, const char* tag, const char* format, ...) {
  if (!ReachesConsole(level)) return;
  char message[kMaxLine];
  va_list arguments;
  va_start(arguments, format);
  vsnprintf(message, sizeof(message), format, arguments);
  va_end(arguments);
  PrintToConsole(level, tag, message);
}

void ULogPrintForward(int level, const char* tag, const char* format, ...) {
  char message[kMaxLine];
  va_list arguments;
  va_start(arguments, format);
  vsnprintf(message, sizeof(message), format, arguments);
  va_end(arguments);
  // Passed through "%s" because the message is already formatted and a percent sign in it must not
  // be read as a directive.
  if (const ZudReportSink* sink = ZudLogReportSink()) sink->print(tag, "%s", message);
  if (ReachesConsole(level)) PrintToConsole(level, tag, message);
}

void ULogEnableConsole() { gConsoleThreshold = ULOG_ERROR; }
