/*
 * Hands log lines to the one callback of the process. A single lock covers the callback, its
 * context and the muting, and stays held during the call, so changing the callback waits for a
 * line being written.
 */
#include "media/libnetcache/tools/mvplog.h"

#include <cstdio>
#include <mutex>
#include <string_view>

namespace {
constexpr size_t kMaxLine = 1023;

struct Sink {
  bool listens() const { return write && muted == 0; }

  std::mutex lock;  // guards the others
  void* context = nullptr;
  mvplog_write_fn write = nullptr;
  int32_t muted = 0;
};
// Constant initialization makes the sink usable by constructors of other global objects.
constinit Sink gSink;
}  // namespace

void mvplog_set_callback(void* context, mvplog_write_fn write) {
  const std::scoped_lock lock(gSink.lock);
  gSink.context = context;
  gSink.write = write;
}

void mvplog_clear_callback() { mvplog_set_callback(nullptr, nullptr); }

void mvplog_set_muted(int32_t muted) {
  const std::scoped_lock lock(gSink.lock);
  // Any value but 0 mutes, and `mvplog_is_muted` returns it unchanged.
  gSink.muted = muted;
}

int32_t mvplog_is_muted() {
  const std::scoped_lock lock(gSink.lock);
  return gSink.muted;
}

bool mvplog_is_heard() {
  const std::scoped_lock lock(gSink.lock);
  return gSink.listens();
}

void mvplog_write(const char* text) {
  const std::scoped_lock lock(gSink.lock);
  if (text && gSink.listens()) gSink.write(gSink.context, text);
}

void mvplog_printf(const char* prefix, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  mvplog_vprintf(prefix, format, arguments);
  va_end(arguments);
}

void mvplog_vprintf(const char* prefix, const char* format, va_list arguments) {
  const std::scoped_lock lock(gSink.lock);
  if (!format || !gSink.listens()) return;
  char line[kMaxLine + 1] = {};
  const size_t used = std::string_view(prefix ? prefix : "").copy(line, kMaxLine);
  // The prefix leaves at least one byte, so `vsnprintf` has room for the terminator and cuts what
  // doesn't fit.
  vsnprintf(line + used, sizeof(line) - used, format, arguments);
  gSink.write(gSink.context, line);
}
