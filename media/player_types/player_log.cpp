/*
 * Formats a line, puts a prefix with the player's id before it and hands it to the log, and for
 * some methods also to the report sink. The id comes from the object the line was made for or, for
 * lines of a thread, from a table shared by all threads under one lock.
 */
#include "media/player_types/player_log.h"

#include <pthread.h>
#include <unistd.h>

#include <cstdio>
#include <map>
#include <mutex>

namespace {

constexpr size_t kMaxBoundThreads = 100;
constexpr size_t kMaxLine = 1024;
// Indexed by LogLevel, so the order must follow that enum.
constexpr const char* kLevelTags[] = {"[N]", "[F]", "[E]", "[W]", "[I]", "[D]", "[V]"};

struct ThreadTable {
  std::mutex lock;
  int32_t lastBoundId = -1;
  std::map<pthread_t, int32_t> ids;
};

// Never destroyed: threads may log while the process ends.
ThreadTable& Threads() {
  static auto* table = new ThreadTable;
  return *table;
}

}  // namespace

int32_t ThreadLogPlayerId() {
  ThreadTable& table = Threads();
  const std::lock_guard guard(table.lock);
  // A full table is emptied whole. Each thread then gets a new entry when it next asks, with the
  // id bound last at that time.
  if (table.ids.size() >= kMaxBoundThreads) table.ids.clear();
  // An existing entry stays as it is, also a -1 that was stored before any player was bound.
  return table.ids.try_emplace(pthread_self(), table.lastBoundId).first->second;
}

void SetLastBoundPlayerId(int32_t id) {
  const std::lock_guard guard(Threads().lock);
  Threads().lastBoundId = id;
}

// The -1 is not printed: write looks the id up when the line is written.
PlayerLog PlayerLog::OfThread(const char* tag) { return {Owner::kThread, tag, -1, nullptr}; }

PlayerLog PlayerLog::OfFacade(const void* facade, int32_t activeId) {
  return {Owner::kFacade, kInterfaceTag, activeId, facade};
}

PlayerLog PlayerLog::OfInstance(int32_t id) {
  return {Owner::kInstance, "interface_instance", id, nullptr};
}

void PlayerLog::write(LogLevel level, const char* format, va_list arguments) const {
  // Tested before any formatting, so a suppressed line costs little and does not enter its thread
  // in the table.
  if (ZudLogLevel() < level) return;
  char prefix[128];
  if (mOwner == Owner::kFacade) {
    snprintf(prefix, sizeof prefix, "ZudLog[%s][%p,active:%d]", mTag, mFacade, mId);
  } else {
    snprintf(prefix, sizeof prefix, "ZudLog[%s][%d]", mTag,
             mOwner == Owner::kThread ? ThreadLogPlayerId() : mId);
  }
  char line[kMaxLine];
  vsnprintf(line, sizeof line, format, arguments);
  // The finished text goes through "%s", as a percent sign in it would otherwise be read as a
  // format. What exceeds 1023 characters has been cut.
  ZudLogWrite(kLevelTags[level], prefix, "%s", line);
}

void PlayerLog::writeAndReport(LogLevel level, const char* format, va_list arguments) const {
  va_list again;
  // A va_list can be walked only once, and the text is formatted a second time for the sink.
  va_copy(again, arguments);
  write(level, format, again);
  va_end(again);

  const ZudReportSink* sink = ZudLogReportSink();
  // The log level plays no part here: a line too detailed for the log still reaches the sink.
  if (!sink || sink->isMuted()) return;
  char line[kMaxLine];
  vsnprintf(line, sizeof line, format, arguments);
  char prefix[256];
  if (mOwner == Owner::kInstance) {
    snprintf(prefix, sizeof prefix, "[%d][%lu][MVPLOG][%s][%d]", getpid(), pthread_self(), mTag,
             mId);
  } else {
    // A facade's line carries the thread's player id here, not the active id that the log shows.
    snprintf(prefix, sizeof prefix, "[%lu][MVPLOG][%s][%d]", pthread_self(), mTag,
             ThreadLogPlayerId());
  }
  sink->print(prefix, "%s", line);
}

void PlayerLog::report(LogLevel level, const char* format, ...) const {
  va_list arguments;
  va_start(arguments, format);
  writeAndReport(level, format, arguments);
  va_end(arguments);
}

// A variadic method cannot pass its "..." on, so each one has to open its own va_list for the
// shared writer.
#define DEFINE_LINE(name, writer, level)                \
  void PlayerLog::name(const char* format, ...) const { \
    va_list arguments;                                  \
    va_start(arguments, format);                        \
    writer(level, format, arguments);                   \
    va_end(arguments);                                  \
  }
DEFINE_LINE(error, write, LOG_ERROR)
DEFINE_LINE(warning, write, LOG_WARNING)
DEFINE_LINE(info, write, LOG_INFO)
DEFINE_LINE(debug, write, LOG_DEBUG)
DEFINE_LINE(verbose, write, LOG_VERBOSE)
DEFINE_LINE(trace, writeAndReport, LOG_VERBOSE)
DEFINE_LINE(traceError, writeAndReport, LOG_ERROR)
#undef DEFINE_LINE
