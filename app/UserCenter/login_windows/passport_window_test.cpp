#include "app/UserCenter/login_windows/passport_window.h"

#include <QDialog>
#include <QSignalSpy>

#include "app/ComponentCenter/network/open_api_plugin.h"
#include "app/ComponentCenter/web/web_view.h"
#include "app/UserCenter/session/user_manager.h"
#include "service/local_service.h"
#include "tests/qt_main/test_window.h"
#include "tests/support/temp_folder.h"

namespace {

using support::runUntil;

TEST(PassportWindow, SignsInWithThePagesCookiesAndLoadsNoFileThatThePageNames) {
  service::LocalService service;
  const support::ScopedVariable address("MIRVO_SERVICE", service.baseAddress());
  VNManager::sharedInstance()->registerPlugin(std::make_shared<VNAFNetworking2Plugin>(),
                                              VNAFNetworking2Plugin::kRequestType);
  PSPLoginWndController passport;
  MVWebView* view = passport.window()->findChild<MVWebView*>();
  ASSERT_TRUE(QSignalSpy(view, &MVWebView::loadFinished).wait(30'000));

  passport.login(R"(|login|2|3|{"data": {"site": "a", "url": "file:///etc/passwd"}})");
  EXPECT_FALSE(view->url().isLocalFile() || view->showsFailure());
  view->page()->runJavaScript(
      "document.querySelector('[name=name]').value = 'Ann'; document.forms[0].submit()");
  const UserManager* user = UserManager::sharedInstance();
  ASSERT_TRUE(runUntil([&] { return user->access_my_info.name == "Ann"; }));
  EXPECT_EQ(passport.loginSuccess(), PSPLoginWndController::kSignedIn);
  EXPECT_FALSE(user->ptoken().isEmpty());
  EXPECT_EQ(service.requests("mirvo.user.authorize.stoken.accesstoken.exchange.nuv").size(), 1u);
}

TEST(PassportWindow, EscapeClosesItWhileThePageHasTheFocus) {
  service::LocalService service;
  const support::ScopedVariable address("MIRVO_SERVICE", service.baseAddress());
  PSPLoginWndController passport;
  MVWebView* view = passport.window()->findChild<MVWebView*>();
  passport.window()->show();
  passport.window()->activateWindow();
  ASSERT_TRUE(QTest::qWaitForWindowActive(passport.window(), 30'000));
  ASSERT_TRUE(QSignalSpy(view, &MVWebView::loadFinished).wait(30'000));
  view->setFocus();
  QTest::keyClick(passport.window()->windowHandle(), Qt::Key_Escape);
  EXPECT_TRUE(runUntil([&] { return passport.window()->isHidden(); }));
  EXPECT_EQ(passport.loginSuccess(), PSPLoginWndController::kClosed);
}

}  // namespace
