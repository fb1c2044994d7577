/*
 * Tests the log from outside: environment variables are set, loaded and applied, and the results
 * are caught by a callback that keeps the last line and a fake sink that keeps the last report.
 * The log's state is global to the process, so the fixture clears its properties and hooks after
 * each test.
 */
#include "common/osal/zud_log.h"

#include <gtest/gtest.h>

#include <cstdarg>
#include <cstdlib>
#include <string>

namespace {
std::string gLine;
void KeepLine(int, const char* line) { gLine = line; }

std::string gReport;
int gMuted = 0;
int IsMuted() { return gMuted; }
int32_t PlayerId() { return 42; }
void Print(const char* prefix, const char* format, ...) {
  char text[1024];
  va_list arguments;
  va_start(arguments, format);
  vsnprintf(text, sizeof(text), format, arguments);
  va_end(arguments);
  gReport = std::string(prefix) + text;
}
// Has static storage because the log keeps a pointer to it.
const ZudReportSink kSink = {IsMuted, Print, PlayerId};

class Log : public testing::Test {
 protected:
  void SetUp() override { ZudLogSetCallback(KeepLine); }
  void TearDown() override {
    ZudLogSetCallback(nullptr);
    ZudLogSetReportSink(nullptr);
    // Empty counts as unset, so the defaults return. The callback is already gone, so lines logged
    // on the way don't reach gLine.
    for (const char* name : {"level", "component", "output", "option"}) Set(name, "");
  }
  // Needs both calls: loading fills the config, applying passes level and output on to the
  // filters.
  static void Set(const std::string& name, const char* value) {
    setenv(("debug.didozeviz.log." + name).c_str(), value, 1);
    ZudLogLoadProperties();
    ZudLogApplyConfig();
  }
  static bool Writes(uint32_t level) {
    // Cleared first, so that a line from an earlier call can't pass for this one.
    gLine.clear();
    ZudLogPrint(level, "tag", "text");
    return !gLine.empty();
  }
};
}  // namespace

TEST_F(Log, LevelFollowsItsProperty) {
  const struct {
    const char* text;
    uint32_t last;  // the least severe level that is written
  } cases[] = {
      {"", LOG_ERROR}, {"warning", LOG_WARNING}, {"debug", LOG_INFO}, {"info", LOG_VERBOSE}};
  for (const auto& [text, last] : cases) {
    Set("level", text);
    EXPECT_TRUE(Writes(last)) << text;
    EXPECT_FALSE(Writes(last + 1)) << text;
  }
}

TEST_F(Log, OutputIsSwitchedByMaskAndProperty) {
  // An output property of 0 changes nothing, so errors are still written. Only the direct call
  // with mask 0 silences the log, even for LOG_ALWAYS.
  Set("output", "0");
  EXPECT_TRUE(Writes(LOG_ERROR));
  ZudLogSetOutput(0);
  EXPECT_FALSE(Writes(LOG_ALWAYS));
  Set("output", "2");
  EXPECT_TRUE(Writes(LOG_ERROR));
}

TEST_F(Log, LineHasPrefixAndCutMessage) {
  ZudLogPrint(LOG_ERROR, "tag", "%s", std::string(2000, 'x').c_str());
  // 25 characters are the 23 of date and time plus " [". Digits become 0 to make the result
  // independent of the clock.
  std::string shape = gLine.substr(0, 25);
  for (char& c : shape) c = isdigit(c) ? '0' : c;
  EXPECT_EQ(shape, "0000-00-00 00:00:00.000 [");
  // Of 2000 characters 1022 remain, and the line break still follows because it is added after the
  // cut.
  EXPECT_TRUE(gLine.ends_with("][E][tag]:" + std::string(1022, 'x') + "\n")) << gLine;
}

TEST_F(Log, ReportsReachTheSinkWhateverTheLevel) {
  ZudLogSetReportSink(&kSink);
  // The default level is error, so the log itself drops this line while the sink still receives
  // it.
  ZudLogReport(LOG_VERBOSE, "engine", "state %d", 3);
  EXPECT_TRUE(gReport.ends_with("]MVPLOG[engine][42]:state 3")) << gReport;
  gMuted = 1;
  ZudLogReport(LOG_ERROR, "engine", "not this one");
  // The report kept is still the earlier one, as a muted sink isn't called.
  EXPECT_TRUE(gReport.ends_with("state 3"));
}

TEST_F(Log, ComponentsDecideOnTags) {
  // Empty components mean the default 247, where sourcer, decoder and consumer are all on. 5 lacks
  // the decoder's 2. "fw_base" names no known kind and stays off.
  const struct {
    const char *components, *option, *tag;
    bool enabled;
  } cases[] = {
      {"", "", "module_ffmpeg_video_decoder", true},
      {"", "disablevideo", "module_ffmpeg_video_decoder", false},
      {"", "disablevideo", "module_ffmpeg_audio_decoder", true},
      {"", "disableaudio", "module_HAL_Audio_Consumer", false},
      {"5", "", "module_ffmpeg_video_decoder", false},
      {"5", "", "module_corvix_sourcer", true},
      {"", "", "fw_base", false},
      {"", "", nullptr, false},
  };
  for (const auto& [components, option, tag, enabled] : cases) {
    Set("component", components);
    Set("option", option);
    EXPECT_EQ(ZudLogTagEnabled(tag), enabled) << components << option << (tag ? tag : "");
  }
  ZudLogChangeConfig([](ZudLogConfig& config) { config.moduleTags = {{"fw", "Clock"}}; });
  EXPECT_TRUE(ZudLogTagEnabled("fw_clock"));
  EXPECT_FALSE(ZudLogTagEnabled("fw_base"));

  // With a file loaded, the module groups alone decide: a decoder tag outside them is refused
  // without a look at the components.
  ZudLogChangeConfig(
      [](ZudLogConfig& config) { config = {.moduleTags = {{"clock"}}, .fileLoaded = true}; });
  EXPECT_TRUE(ZudLogTagEnabled("fw_clock"));
  EXPECT_FALSE(ZudLogTagEnabled("video_decoder"));
  // Needed because loading properties carries fileLoaded over, so TearDown alone would leave it
  // set for later tests.
  ZudLogChangeConfig([](ZudLogConfig& config) { config = {}; });
}

TEST_F(Log, ComponentsAndOptionSwitchTraces) {
  EXPECT_TRUE(ZudLogNetCacheEnabled());
  EXPECT_FALSE(ZudLogFFmpegEnabled());
  EXPECT_FALSE(ZudLogPtsOptionEnabled());
  // 8 is the FFmpeg bit alone, the reverse of the default, which has net cache but not FFmpeg.
  Set("component", "8");
  Set("option", "pts");
  EXPECT_FALSE(ZudLogNetCacheEnabled());
  EXPECT_TRUE(ZudLogFFmpegEnabled());
  EXPECT_TRUE(ZudLogPtsOptionEnabled());
}
