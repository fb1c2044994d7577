#include "app/Launch/launch_items.h"

#include "app/ConfigCenter/prismo/online_config.h"
#include "app/DB/realm_fetcher.h"
#include "app/NUVNotification/commands.h"
#include "app/PlayCenter/play_record/play_record_manage.h"
#include "tests/qt_main/test_window.h"
#include "tests/support/http_server.h"
#include "tests/support/temp_folder.h"

namespace {

TEST(LaunchItems, AServiceThatWasAwayAtTheStartIsAskedAtARefreshAndByItself) {
  support::HttpServer server;
  const support::ScopedVariable address("MIRVO_SERVICE", server.url(""));
  const auto asked = [&](size_t times) {
    return [&server, times] { return server.requests().size() >= times; };
  };
  server.serve("/check", support::HttpReply{.status = 503});
  NUVInitOnlineConfigLaunchItem::launcherItem();
  ASSERT_TRUE(support::runUntil(asked(1)));
  QTest::qWait(500);  // the failure has come back
  NUVNotification::syncPostNotify(commands::kRefreshCurrentPage);
  EXPECT_TRUE(QTest::qWaitFor(asked(2), 3000));

  server.serve("/check", {.body = R"({"e":{"code":0},"method":{"mvmac_channel":{"data":[]}}})",
                          .headers = {"Content-Type: text/plain"}});
  EXPECT_TRUE(support::runUntil([] {
    return PrismoOnlineConfig::shareInstance()->configWithKey("mvmac_channel").isValid();
  }));
}

TEST(LaunchItems, AGuestGoesOnWhereTheLastRunEnded) {
  const support::TempHome home;
  NUVRealmFetcher* const stored = NUVRealmFetcher::sharedInstance();
  stored->setup();
  NUVPlayLogItemModel film;
  film.videoid = film.videoTitle = "a";
  stored->addOrUpdateLocalPlayerRecordWithPlayLogModel(film);
  NUVInitDownloadLaunchItem::launcherItem();
  EXPECT_TRUE(support::runUntil(
      [] { return PlayRecordManage::sharedInstance()->playlogItemWithVid("a").has_value(); }));
}

}  // namespace
