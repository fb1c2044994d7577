#pragma once

#include <cinttypes>
#include <cstdarg>

// The session's log. Any thread. Secrets in addresses are blanked in every line.
namespace MirvoPlayerNS {

enum PlayerLogLevel : unsigned { kLogError = 1, kLogInfo, kLogDebug, kLogVerbose };

// Where the lines of one session go.
class ZlogBase {
 public:
  virtual void log(const char* line) = 0;
  // The core player that the session shows.
  virtual int sessionLogId() = 0;
  virtual ~ZlogBase() = default;
};

// To standard output, for a developer who has raised the console level.
[[gnu::format(printf, 3, 4)]] void playerLog(unsigned level, const char* tag, const char* format,
                                             ...);
// To `base`; without one, or with a raised console level, like playerLog.
[[gnu::format(printf, 5, 6)]] void playerLogTagged(ZlogBase* base, int id, unsigned level,
                                                   const char* tag, const char* format, ...);
void playerLogTaggedV(ZlogBase* base, int id, unsigned level, const char* tag, const char* format,
                      va_list arguments);
// To the application's log callback.
[[gnu::format(printf, 2, 3)]] void playerLogToBridge(unsigned level, const char* format, ...);

// playerLog with the session's own tag.
constexpr const char* kSessionTag = "MirvoPlayer";
[[gnu::format(printf, 1, 2)]] void logInfo(const char* format, ...);
[[gnu::format(printf, 1, 2)]] void logDebug(const char* format, ...);
[[gnu::format(printf, 1, 2)]] void logVerbose(const char* format, ...);

inline const char* boolText(bool value) { return value ? "true" : "false"; }
inline const char* orEmpty(const char* text) { return text ? text : ""; }

}  // namespace MirvoPlayerNS
