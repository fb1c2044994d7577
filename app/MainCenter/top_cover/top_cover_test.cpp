#include "app/MainCenter/top_cover/cover_controller.h"
#include "app/MainCenter/top_cover/top_cover_manage.h"
#include "app/UserCenter/session/user_manager.h"
#include "service/local_service.h"
#include "tests/qt_main/test_window.h"
#include "tests/support/temp_folder.h"

namespace {

constexpr char kCampaign[] = "/forcibly_screen";
constexpr char kAward[] = "kgate.com.mirvo.aplatform.securyset";

class Campaign : public testing::Test {
 protected:
  [[nodiscard]] bool showToViewer() {
    UserManager::sharedInstance()->access_my_info.userid = "7";
    manager.RequestService(&window);
    return support::runUntil([&] { return manager.isTopCoverShow(); });
  }

  service::LocalService service{{.offersCampaign = true}};
  support::ScopedVariable address{"MIRVO_SERVICE", service.baseAddress()};
  support::TestWindow window;
  TopCoverManage manager;
};

TEST_F(Campaign, AGuestSeesNone) {
  UserManager::sharedInstance()->access_my_info.userid = "";
  manager.RequestService(&window);
  ASSERT_TRUE(support::runUntil([&] { return !service.requests(kCampaign).empty(); }));
  QTest::qWait(300);
  EXPECT_EQ(service.requests(kCampaign).size(), 1u);
  EXPECT_FALSE(manager.isTopCoverShow());
}

TEST_F(Campaign, TheCountdownClosesIt) {
  service.script(
      kCampaign,
      {.body =
           R"({"e":{"code":0},"method":{"forcibly_screen":[{"open_way":"","pic_url":"","auto_close_time_s":1,"activity_id":4}]}})",
       .contentType = "text/plain"});
  ASSERT_TRUE(showToViewer());
  EXPECT_TRUE(support::runUntil([&] { return !manager.isTopCoverShow(); }));
}

TEST_F(Campaign, ADoubleClickClaimsOnce) {
  ASSERT_TRUE(showToViewer());
  manager.tcWC()->imageClick();
  manager.tcWC()->imageClick();
  ASSERT_TRUE(
      support::runUntil([&] { return manager.tcWC()->type() == TopCoverWindowController::kWon; }));
  EXPECT_EQ(service.requests(kCampaign).size(), 3u);  // strategy, exposure, claim
  EXPECT_EQ(service.requests(kAward).size(), 1u);
}

TEST_F(Campaign, AFailedClaimIsNotWon) {
  ASSERT_TRUE(showToViewer());
  service.script(kCampaign, {.status = 500});
  manager.tcWC()->imageClick();
  ASSERT_TRUE(support::runUntil(
      [&] { return manager.tcWC()->type() == TopCoverWindowController::kNotWon; }));
  EXPECT_TRUE(service.requests(kAward).empty());
}

}  // namespace
