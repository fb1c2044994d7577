#pragma once

// The console log of the utility queue and the action controllers.

enum ULogLevel : int { ULOG_ERROR = 1, ULOG_INFO = 2, ULOG_DEBUG = 3, ULOG_VERBOSE = 4 };

constexpr const char* kDefaultModule = "default_module";

// Silent until ULogEnableConsole; from then on errors go to standard output.
[[gnu::format(printf, 3, 4)]] void ULogPrint(int level, const char* tag, const char* format, ...);
// Hands the line to the report sink first.
[[gnu::format(printf, 3, 4)]] void ULogPrintForward(int level, const char* tag, const char* format,
                                                    ...);
void ULogEnableConsole();
