/*
 * Tests the support layer through a host filled with the test's own functions, and the font
 * downloads against a local HTTP server. The host is shared by the whole process, so the fixture
 * empties it after each test.
 */
#include <gmock/gmock.h>

#include <QTest>

#include "common/osal/subtitle_fonts.h"
#include "common/osal/whole_file.h"
#include "player/playercore/support/core_utility.h"
#include "player/playercore/support/font_downloader.h"
#include "player/playercore/support/host.h"
#include "player/playercore/support/log_manager.h"
#include "player/playercore/support/tool_files.h"
#include "player/playercore/support/vantor_helper.h"
#include "tests/support/http_server.h"

namespace {

class Support : public testing::Test {
  void TearDown() override {
    // The entries refer to locals of the test that has just ended; left in place, a later call
    // would reach them.
    PlayerHost::change([](PlayerHost& host) { host = {}; });
  }
};

TEST_F(Support, ThePlayLogGetsNoSecrets) {
  QString written;
  PlayerHost::change([&](PlayerHost& host) {
    host.log = [&](const QString& tag, int, const QString&, const QString& line) {
      written = tag + ':' + line;
    };
  });
  // Level 12 carries both the warning and the error bit, and the line must show "Error".
  MXLogManager::sharedInstance()->logWithBundle("B", "T", 12, "http://h/a?token=s3cret", true);
  EXPECT_EQ(written, "B:MXPlayerT-|-Error-| http://h/a?token=*** ");
}

TEST_F(Support, ASnapshotKeepsItsSwitchesUnlessPlanBIsOn) {
  for (const bool planB : {false, true}) {
    QVariantMap group{{"mx_support_corvacore_config_planb", planB}, {"key", "old"}};
    PlayerHost::change([&](PlayerHost& host) {
      host.getGroupConfigByGroupName = [&](const QString&) { return group; };
    });
    const MXVantorHelper helper;
    // The host's function refers to this map and answers "new" from now on, while the helper took
    // its copy before. Only plan B asks the host again.
    group["key"] = "new";
    EXPECT_EQ(helper.corvaCoreConfigsForGroup("player_new_core").toMap()["key"],
              planB ? "new" : "old");
  }
}

TEST_F(Support, OnlyAFontThatArrivedIsStored) {
  support::HttpServer server;
  server.serve("/good.ttf",
               support::HttpReply{.body = "glyphs", .delay = std::chrono::milliseconds(300)});
  // One font the server does not have, one it has, an entry that is no object, and a URL whose
  // last part is no file name.
  const auto list = QString(R"({"a": {"url": "%1/gone.ttf"}, "b": {"url": "%1/good.ttf"}, "c": 1,
                                "d": {"url": "%1/.."}})")
                        .arg(server.url("").c_str());
  PlayerHost::change([&](PlayerHost& host) {
    host.getConfigByGroupName = [&](const QString&, const QString&, const QString&) {
      return list;
    };
  });
  MXDynamicFW::loadPlayerCoreBundle();
  const auto folder = SubtitleFontFolder();
  // The downloads end later, so the test must wait. A count of 1 also shows that gone.ttf left
  // nothing behind.
  ASSERT_TRUE(QTest::qWaitFor(
      [&] { return exists(folder / "good.ttf") && ToolFiles::getFileNum(folder.c_str()) == 1; },
      30'000));
  EXPECT_EQ(ReadWholeFile(folder / "good.ttf"), "glyphs");
  // Only gone.ttf and good.ttf are asked for; the other two entries drop out before a request.
  EXPECT_EQ(server.requests().size(), 2);
}

TEST_F(Support, AMissingResourceLeavesNoFile) {
  EXPECT_FALSE(ToolFiles::copyFiles("absent.txt"));
  // Asked twice because copyFiles is true for a file that exists: a file left by the first call
  // would make this one succeed.
  EXPECT_FALSE(ToolFiles::copyFiles("absent.txt"));
}

TEST_F(Support, PairsNeedAKeyAndAValue) {
  // "b=" lacks a value, "=2" a key and "d" the sign. The later "a=5" replaces "a=1".
  EXPECT_EQ(parsePairs("a=1;b=;=2;c=3=4;d;a=5"), QVariantMap({{"a", "5"}, {"c", "3=4"}}));
}

}  // namespace
