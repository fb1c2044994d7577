#pragma once

#include <cstdarg>
#include <cstdint>

#include "common/osal/zud_log.h"

// The player that the calling thread works for: the one that was bound last when the thread first
// asked. -1 before any.
int32_t ThreadLogPlayerId();
void SetLastBoundPlayerId(int32_t id);

// Writes the lines of the player's interface layer under one prefix. Made for each line.
class PlayerLog {
 public:
  // Lines that belong to no object carry the thread's player id.
  static PlayerLog OfThread(const char* tag);
  static PlayerLog OfFacade(const void* facade, int32_t activeId);
  static PlayerLog OfInstance(int32_t id);

  [[gnu::format(printf, 2, 3)]] void error(const char* format, ...) const;
  [[gnu::format(printf, 2, 3)]] void warning(const char* format, ...) const;
  [[gnu::format(printf, 2, 3)]] void info(const char* format, ...) const;
  [[gnu::format(printf, 2, 3)]] void debug(const char* format, ...) const;
  [[gnu::format(printf, 2, 3)]] void verbose(const char* format, ...) const;
  // Lines that the application sees too, through the report sink. A trace line is verbose.
  [[gnu::format(printf, 2, 3)]] void trace(const char* format, ...) const;
  [[gnu::format(printf, 2, 3)]] void traceError(const char* format, ...) const;
  [[gnu::format(printf, 3, 4)]] void report(LogLevel level, const char* format, ...) const;

 private:
  enum class Owner { kThread, kFacade, kInstance };

  PlayerLog(Owner owner, const char* tag, int32_t id, const void* facade)
      : mOwner(owner), mTag(tag), mId(id), mFacade(facade) {}
  [[gnu::format(printf, 3, 0)]] void write(LogLevel level, const char* format,
                                           va_list arguments) const;
  [[gnu::format(printf, 3, 0)]] void writeAndReport(LogLevel level, const char* format,
                                                    va_list arguments) const;

  Owner mOwner;
  const char* mTag;
  int32_t mId;
  const void* mFacade;
};

constexpr const char* kInterfaceTag = "interface";

// For "%s".
inline const char* TextOrNull(const char* text) { return text ? text : "(null)"; }
