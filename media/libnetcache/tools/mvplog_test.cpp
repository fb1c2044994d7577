/*
 * Checks which lines reach the log callback, and in what form. The fixture registers itself as the
 * context and collects the lines, which each test compares as a whole list, so an unwanted line
 * fails it too.
 */
#include "media/libnetcache/tools/mvplog.h"

#include <gmock/gmock.h>

#include <string>
#include <vector>

#include "media/libnetcache/tools/cache_log.h"

namespace {
using testing::ElementsAre;
using testing::EndsWith;

class LogSink : public testing::Test {
 protected:
  LogSink() {
    mvplog_set_callback(this, [](void* self, const char* text) {
      static_cast<LogSink*>(self)->mLines.emplace_back(text);
    });
  }
  ~LogSink() override {
    // The sink outlives the fixture: a callback left behind would write into a destroyed object,
    // and a muting left behind would silence later tests.
    mvplog_clear_callback();
    mvplog_set_muted(0);
  }

  std::vector<std::string> mLines;
};

TEST_F(LogSink, CutsLongLines) {
  const std::string text(2000, 'x');
  mvplog_printf("pre", "%s", text.c_str());
  // The prefix alone fills the 1023 characters, so nothing of the message remains.
  mvplog_printf(text.c_str(), "lost");
  mvplog_printf(nullptr, "%d", 5);
  EXPECT_THAT(mLines, ElementsAre("pre" + text.substr(0, 1020), text.substr(0, 1023), "5"));
}

TEST_F(LogSink, GetsNothingWhileMutedOrCleared) {
  mvplog_set_muted(3);
  EXPECT_EQ(mvplog_is_muted(), 3);
  mvplog_write("a");
  mvplog_printf("", "b");
  mvplog_set_muted(0);
  mvplog_write("c");
  mvplog_clear_callback();
  mvplog_write("d");
  EXPECT_THAT(mLines, ElementsAre("c"));
}

TEST_F(LogSink, GetsTheCachesReportsOnly) {
  constexpr CacheLogger kLog("Test");
  kLog.log(LOG_ALWAYS, "for the framework");
  kLog.report(LOG_INFO, 7, "size %d", 3);
  EXPECT_THAT(mLines, ElementsAre(EndsWith("][MVPLOG][NetCache][7][size 3")));
}
}  // namespace
