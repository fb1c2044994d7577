/*
 * Filters log messages by level and output mask, formats them and writes whole lines to standard
 * output and an optional callback. Settings are read from environment variables into gConfig by
 * ZudLogLoadProperties; ZudLogApplyConfig then copies level, output mask and pts switch into the
 * atomics that the print functions test without taking gConfigLock. So a load without an apply
 * leaves those three as they were. Reports also go to a registered sink, which has its own muting.
 */
#include "common/osal/zud_log.h"

#include <pthread.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <mutex>

#ifndef ZUD_BUILD_TYPE
#define ZUD_BUILD_TYPE "Release"
#endif

namespace {
constexpr int32_t kOutputOn = 2;
constexpr int32_t kComponentSourcer = 1 << 0;
constexpr int32_t kComponentDecoder = 1 << 1;
constexpr int32_t kComponentConsumer = 1 << 2;
constexpr int32_t kComponentFFmpeg = 1 << 3;
constexpr int32_t kComponentNetCache = 1 << 7;
// Size of the buffer with its ending NUL, so a message keeps at most 1022 characters.
constexpr size_t kMaxMessage = 1023;
constexpr size_t kMaxProperty = 90;

std::atomic<uint32_t> gLevel{LOG_DEBUG};
std::atomic<int32_t> gOutput{kOutputOn};
std::atomic<bool> gPts{false};
std::atomic<ZudLogCallback> gCallback{nullptr};
std::atomic<const ZudReportSink*> gReportSink{nullptr};

std::mutex gLogLock;  // one line at a time

std::mutex gConfigLock;
// Guarded by gConfigLock. It has to stay above gComponents, which is initialised from it: globals
// in one file are set up in order of definition.
ZudLogConfig gConfig;
// Copies for those who ask for every packet.
std::atomic<int32_t> gComponents{gConfig.components};
std::atomic<bool> gPtsOption{false};

bool Contains(const std::string& text, const std::string& part) {
  // Ignores case. An empty part is found in every text.
  return strcasestr(text.c_str(), part.c_str()) != nullptr;
}

bool IsDebugBuild() {
  static const bool debug = Contains(ZUD_BUILD_TYPE, "debug");
  return debug;
}

bool IsOutputOn() { return (gOutput & kOutputOn) != 0; }

// Builds, for example, "2030-01-02 03:04:05.678 [12][3456][E][tag]:". Levels index the table
// directly, so its order must follow the level values; anything above LOG_VERBOSE is shown as [V].
std::string Prefix(uint32_t level, const std::string& tag) {
  static constexpr const char* kLevelTags[] = {"[N]", "[F]", "[E]", "[W]", "[I]", "[D]", "[V]"};
  // Read once, so that seconds and milliseconds belong to the same moment.
  const auto now = std::chrono::system_clock::now().time_since_epoch();
  const time_t seconds = std::chrono::duration_cast<std::chrono::seconds>(now).count();
  const int ms = std::chrono::duration_cast<std::chrono::milliseconds>(now).count() % 1000;
  tm local{};
  localtime_r(&seconds, &local);
  char text[128];
  const size_t date = strftime(text, sizeof(text), "%Y-%m-%d %H:%M:%S", &local);
  snprintf(text + date, sizeof(text) - date, ".%03d [%d][%lu]%s[", ms, getpid(), pthread_self(),
           kLevelTags[std::min<uint32_t>(level, LOG_VERBOSE)]);
  return text + tag + "]:";
}

// Prefix, callback and output share one hold of the lock, which keeps lines whole and in the order
// of their times. The lock isn't recursive: a callback, or a caller between ZudLogLock and
// ZudLogUnlock, must not log from the same thread.
void Write(uint32_t level, const std::string& tag, const char* message) {
  ZudLogLock();
  const std::string line = Prefix(level, tag) + message + "\n";
  // The pointer is loaded once, so clearing the callback meanwhile can't turn it null between test
  // and call.
  if (ZudLogCallback callback = gCallback) callback(1, line.c_str());
  fputs(line.c_str(), stdout);
  ZudLogUnlock();
}

struct Message {
  Message(const char* format, va_list arguments) {
    vsnprintf(text, sizeof(text), format, arguments);
  }
  char text[kMaxMessage];
};

// Reports what it finds through the log itself, so these lines obey the level in force before the
// new settings are applied.
std::optional<std::string> LogProperty(const char* name, bool tellUnset = true) {
  auto value = ZudGetProperty(name);
  if (value) {
    ZudLogPrint(LOG_INFO, kNoTag, "Get prop %s: %s.", name, value->c_str());
  } else if (tellUnset) {
    ZudLogPrint(LOG_INFO, kNoTag, "Prop %s not set.", name);
  }
  return value;
}

// Text that doesn't begin with a number gives 0, not the value for unset.
int32_t Number(const std::optional<std::string>& text, int32_t unset) {
  return text ? atoi(text->c_str()) : unset;
}
}  // namespace

void ZudLogPrint(uint32_t level, const char* tag, const char* format, ...) {
  // Higher levels are less severe. Testing first spares dropped messages the formatting.
  if (level > gLevel || !IsOutputOn()) return;
  va_list arguments;
  va_start(arguments, format);
  const Message message(format, arguments);
  va_end(arguments);
  Write(level, tag, message.text);
}

void ZudLogPrintId(uint32_t level, const char* tag, int id, const char* format, ...) {
  // The tag test comes last because it takes a lock and compares strings. It also turns away a
  // null tag before a std::string is made of it below.
  if (!IsDebugBuild() || level > gLevel || !IsOutputOn() || !ZudLogTagEnabled(tag)) return;
  va_list arguments;
  va_start(arguments, format);
  const Message message(format, arguments);
  va_end(arguments);
  // The brackets close and reopen inside the tag: "dec" with id 7 is printed as [dec][7].
  Write(level, std::string(tag) + "][" + std::to_string(id), message.text);
}

// The level only labels the line here; the pts switch decides whether it is written.
void ZudLogPrintPts(int level, const char* tag, const char* format, ...) {
  if (!IsDebugBuild() || !gPts || !IsOutputOn()) return;
  va_list arguments;
  va_start(arguments, format);
  const Message message(format, arguments);
  va_end(arguments);
  Write(level, tag, message.text);
}

int ZudLogWrite(const char*, const char*, const char*, ...) { return 0; }

void ZudLogReport(uint32_t level, const char* tag, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  // Formatted before any filter, because the sink gets reports of every level.
  const Message message(format, arguments);
  va_end(arguments);
  if (level <= gLevel && IsOutputOn()) Write(level, tag, message.text);

  const ZudReportSink* const sink = ZudLogReportSink();
  if (!sink) return;
  char prefix[256];
  snprintf(prefix, sizeof(prefix), "[%ld]MVPLOG[%s][%d]:", static_cast<long>(pthread_self()), tag,
           sink->threadPlayerId());
  // The finished message goes in as an argument, so percent signs in it aren't taken for formats
  // again.
  sink->print(prefix, "%s", message.text);
}

uint32_t ZudLogLevel() { return gLevel; }
uint32_t ZudLogMapLevel(uint32_t level) { return level; }

// The first rule that applies decides: module groups, then a loaded file, then the option, then
// the component bits. A group matches when all its parts occur in the tag, so {"fw", "Clock"}
// enables "fw_clock" but not "fw_base"; an empty group matches every tag.
bool ZudLogTagEnabled(const char* tag) {
  if (!tag) return false;
  const std::scoped_lock lock(gConfigLock);
  const auto tagHas = [tag](const std::string& part) { return Contains(tag, part); };
  const auto matches = [&](const auto& group) { return std::ranges::all_of(group, tagHas); };
  if (std::ranges::any_of(gConfig.moduleTags, matches)) return true;
  if (gConfig.fileLoaded) return false;  // it names all that are wanted

  if (gConfig.option == "disableaudio" && tagHas("audio")) return false;
  if (gConfig.option == "disablevideo" && tagHas("video")) return false;
  // Components 5 is 1 + 4: sourcer and consumer tags are on, decoder tags are off. A tag that
  // names several kinds is judged by the first one tested.
  if (tagHas("sourcer")) return (gConfig.components & kComponentSourcer) != 0;
  if (tagHas("decoder") || tagHas("processer"))
    return (gConfig.components & kComponentDecoder) != 0;
  return tagHas("consumer") && (gConfig.components & kComponentConsumer) != 0;
}

bool ZudLogFFmpegEnabled() { return (gComponents & kComponentFFmpeg) != 0; }
bool ZudLogNetCacheEnabled() { return (gComponents & kComponentNetCache) != 0; }
bool ZudLogPtsOptionEnabled() { return gPtsOption; }

void ZudLogSetCallback(ZudLogCallback callback) { gCallback = callback; }
void ZudLogSetOutput(int32_t mask) { gOutput = mask; }
void ZudLogLock() { gLogLock.lock(); }
void ZudLogUnlock() { gLogLock.unlock(); }

// Only the pointer is kept, so the sink must outlive its registration.
void ZudLogSetReportSink(const ZudReportSink* sink) { gReportSink = sink; }

const ZudReportSink* ZudLogReportSink() {
  const ZudReportSink* const sink = gReportSink;
  return sink && !sink->isMuted() ? sink : nullptr;
}

// Unlike ZudLogReportSink, this asks a muted sink too. Without a sink the id is -1.
int32_t ZudLogPlayerId() {
  const ZudReportSink* sink = gReportSink;
  return sink ? sink->threadPlayerId() : -1;
}

ZudLogConfig ZudLogGetConfig() {
  const std::scoped_lock lock(gConfigLock);
  return gConfig;
}

// The change runs with gConfigLock held, so it must not call ZudLogGetConfig, ZudLogTagEnabled or
// this function. The two copies are renewed under the same lock and can't fall behind a concurrent
// change.
void ZudLogChangeConfig(const std::function<void(ZudLogConfig&)>& change) {
  const std::scoped_lock lock(gConfigLock);
  change(gConfig);
  gComponents = gConfig.components;
  gPtsOption = gConfig.option == "pts";
}

// All properties are read and logged before the config is locked. Unset components become 247,
// which is 255 without 8: net cache traces are on and FFmpeg traces are off.
void ZudLogLoadProperties() {
  const auto level = LogProperty("debug.didozeviz.log.level");
  const auto components = LogProperty("debug.didozeviz.log.component");
  const auto output = LogProperty("debug.didozeviz.log.output", false);
  const auto option = LogProperty("debug.didozeviz.log.option");
  const auto dropComponent = LogProperty("debug.didozeviz.drop.component");
  const auto dumpOption = LogProperty("debug.didozeviz.dump.option");
  ZudLogChangeConfig([&](ZudLogConfig& config) {
    // The new value is complete before it is assigned, so fileLoaded can be carried over from the
    // old one. Fields not named here return to their defaults.
    config = {.level = level.value_or("error"),
              .components = Number(components, 247),
              .output = Number(output, 0),
              .option = option.value_or("xxx"),
              .dropComponent = Number(dropComponent, 4),
              .dumpOption = dumpOption.value_or("xxx"),
              .fileLoaded = config.fileLoaded};
  });
}

void ZudLogApplyConfig() {
  const ZudLogConfig config = ZudLogGetConfig();
  // "info" writes more than "debug": the names came before the levels and are kept.
  gLevel = config.level == "debug"     ? LOG_INFO
           : config.level == "info"    ? LOG_VERBOSE
           : config.level == "warning" ? LOG_WARNING
                                       : LOG_ERROR;
  // Zero, which is also what an unset property gives, leaves the current mask alone.
  if (config.output != 0) gOutput = config.output;
  gPts = config.option == "pts";
}

std::optional<std::string> ZudGetProperty(const char* name) {
  const char* value = getenv(name);
  // A variable set to the empty string counts as unset.
  if (!value || !*value) return std::nullopt;
  return std::string(value).substr(0, kMaxProperty);
}

// Hands the condition back, so a caller can log and branch in one expression.
bool ZudCheck(bool ok, const char* text, std::source_location at) {
  if (!ok) ZudLogPrint(LOG_ERROR, kNoTag, "%s:%u %s", at.file_name(), at.line(), text);
  return ok;
}

bool ZudAssert(bool ok, const char* expression, std::source_location at) {
  if (ok) return true;
  static constexpr char kFormat[] = "assertion failed: %s\n\tAt %s : %s: %d\n";
  const int line = static_cast<int>(at.line());
  // Printed directly as well, so that a failed assertion shows even when level or mask silence the
  // log. The program goes on; the caller acts on the result.
  printf(kFormat, expression, at.file_name(), at.function_name(), line);
  ZudLogPrint(LOG_ERROR, kNoTag, kFormat, expression, at.file_name(), at.function_name(), line);
  return false;
}
