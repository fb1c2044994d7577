/*
 * Runs the pop-up against a local service, from the strategy request to the claimed prize. The
 * fixture points the program at that service, and showToViewer() signs in a viewer and waits until
 * the pop-up is visible. The tests then click or wait, and judge by the controller's state and by
 * how many requests reached each address.
 */
#include <QSignalSpy>

#include "app/ComponentCenter/network/open_api_plugin.h"
#include "app/ComponentCenter/web/web_view.h"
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
    // Both are set before the request: with a userid, offer() runs at once instead of waiting for
    // a refresh.
    UserManager::sharedInstance()->is_login = true;
    UserManager::sharedInstance()->access_my_info.userid = "7";
    manager.RequestService(&window);
    return support::runUntil([&] { return manager.isTopCoverShow(); });
  }

  // The order matters: the address needs the running service, and on the way out the manager and
  // window go before it.
  service::LocalService service{{.offersCampaign = true}};
  support::ScopedVariable address{"MIRVO_SERVICE", service.baseAddress()};
  support::TestWindow window;
  TopCoverManage manager;
};

TEST_F(Campaign, AGuestSeesNone) {
  UserManager::sharedInstance()->access_my_info.userid = "";
  manager.RequestService(&window);
  ASSERT_TRUE(support::runUntil([&] { return !service.requests(kCampaign).empty(); }));
  // The strategy has been requested by now; the pause gives a wrong exposure request time to show
  // up as a second one.
  QTest::qWait(300);
  EXPECT_EQ(service.requests(kCampaign).size(), 1u);
  EXPECT_FALSE(manager.isTopCoverShow());
}

TEST_F(Campaign, TheCountdownClosesIt) {
  // A timeout of one second lets the countdown, not a click, end the pop-up.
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
  // No event loop runs between the clicks, so the second comes while the first claim is still
  // open. A repeated claim would make four requests below.
  manager.tcWC()->imageClick();
  ASSERT_TRUE(
      support::runUntil([&] { return manager.tcWC()->type() == TopCoverWindowController::kWon; }));
  EXPECT_EQ(service.requests(kCampaign).size(), 3u);  // strategy, exposure, claim
  EXPECT_EQ(service.requests(kAward).size(), 1u);
}

TEST_F(Campaign, SigningInClaimsThoughTheAccountIsSlowToCome) {
  ASSERT_TRUE(showToViewer());
  // The viewer signs out only after the pop-up is up, since offer() shows none to a guest.
  UserManager::reSet();
  VNManager::sharedInstance()->registerPlugin(std::make_shared<VNAFNetworking2Plugin>(),
                                              VNAFNetworking2Plugin::kRequestType);
  // For these two seconds the viewer is signed in but the account is not yet known; the claim has
  // to last through that.
  service.script("mirvo.user.myinfo.nuv", {.delay = std::chrono::seconds(2)});
  // The click runs the sign-in window to its end.
  QTimer::singleShot(0, [] {
    const MVWebView* page = nullptr;
    for (const QWidget* open : QApplication::topLevelWidgets())
      if (!page) page = open->findChild<MVWebView*>();
    // A failed assertion leaves just this lambda, not the test.
    ASSERT_TRUE(page && QSignalSpy(page, &MVWebView::loadFinished).wait(30'000));
    page->page()->runJavaScript(
        "document.querySelector('[name=name]').value = 'Ann'; document.forms[0].submit()");
  });
  manager.tcWC()->imageClick();
  EXPECT_TRUE(
      support::runUntil([&] { return manager.tcWC()->type() == TopCoverWindowController::kWon; }));
  EXPECT_EQ(service.requests(kAward).size(), 1u);
}

TEST_F(Campaign, AFailedClaimIsNotWon) {
  ASSERT_TRUE(showToViewer());
  // Set after the pop-up is shown, so that the strategy and the exposure still succeed and the
  // claim alone meets the error.
  service.script(kCampaign, {.status = 500});
  manager.tcWC()->imageClick();
  ASSERT_TRUE(support::runUntil(
      [&] { return manager.tcWC()->type() == TopCoverWindowController::kNotWon; }));
  // The prize is not asked for once the claim has been refused.
  EXPECT_TRUE(service.requests(kAward).empty());
}

}  // namespace
