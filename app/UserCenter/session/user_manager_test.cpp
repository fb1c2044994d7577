#include "app/UserCenter/session/user_manager.h"

#include <QApplication>
#include <QLabel>

#include "app/ComponentCenter/network/open_api_plugin.h"
#include "app/ComponentCenter/settings/data_manager.h"
#include "app/NUVNotification/commands.h"
#include "common/osal/whole_file.h"
#include "sdk/kit/notifications.h"
#include "service/local_service.h"
#include "tests/qt_main/test_window.h"
#include "tests/support/temp_folder.h"

namespace {

// Of a viewer and the local service.
class Session : public testing::Test {
 protected:
  Session() {
    VNManager::sharedInstance()->registerPlugin(std::make_shared<VNAFNetworking2Plugin>(),
                                                VNAFNetworking2Plugin::kRequestType);
  }

  service::LocalService service;
  const support::ScopedVariable address{"MIRVO_SERVICE", service.baseAddress()};
};

TEST_F(Session, AnswersThatArriveAfterTheLogoutBringNothingBack) {
  const auto ann = service.viewers().signIn("Ann", true);
  UserManager* user = UserManager::sharedInstance();
  UserManager::requestLoginToken({{"stoken", ann.stoken().c_str()},
                                  {"ptoken", ann.ptoken().c_str()},
                                  {"mvtk", ann.mvtk().c_str()}},
                                 nullptr, nullptr);
  ASSERT_TRUE(support::runUntil([&] { return user->isPowerVip(); }));
  EXPECT_EQ(user->access_my_info.name, "Ann");

  // The link's answer is held back, so that the verification's has come before it.
  service.script("mirvo.user.authorize.genauth.code", {.delay = std::chrono::milliseconds(500)});
  const QString page = QString::fromStdString(service.baseAddress()) + "/i/1";
  QString opened;
  user->refreshToken();
  UserManager::mirvoUrl(page, true, [&](const QString& url) { opened = url; });
  UserManager::reSet();
  ASSERT_TRUE(support::runUntil([&] { return !opened.isNull(); }));
  EXPECT_EQ(opened, page);
  EXPECT_EQ(user->user_info.stoken + user->user_info.mvtk, "");
  EXPECT_EQ(THDataManager::sharedManager()->exportWithObjectForKey("user_mvtk").toString(), "");
  for (const http::Cookie& cookie : http::allCookies()) EXPECT_FALSE(cookie.name.startsWith("P_"));
}

TEST_F(Session, TellsWhoHasSignedInThoughTheMembershipIsUnknown) {
  UserManager::reSet();
  service.script("mirvo.premiums.show.valid.member.nuv", {.status = 500});
  QObject listener;
  QStringList names;
  kit::Notifications::observe(commands::kUserStatusRefresh, &listener, [&](const QVariant& user) {
    names << user.toMap()[command_keys::kNick].toString();
  });
  const auto ann = service.viewers().signIn("Ann", true);
  UserManager::requestLoginToken({{"stoken", ann.stoken().c_str()},
                                  {"ptoken", ann.ptoken().c_str()},
                                  {"mvtk", ann.mvtk().c_str()}},
                                 nullptr, nullptr);
  ASSERT_TRUE(support::runUntil([&] { return !names.isEmpty(); }));

  // Later failures are no news.
  bool failed = false;
  UserManager::userInfoDetailWithCompletion([&](bool succeeded) { failed = !succeeded; });
  ASSERT_TRUE(support::runUntil([&] { return failed; }));
  EXPECT_EQ(names, QStringList{"Ann"});
  UserManager::reSet();
}

TEST_F(Session, AKeyringThatGivesNothingDoesNotEndTheAutomaticLogin) {
  THDataManager& settings = *THDataManager::sharedManager();
  UserManager::reSet();
  settings.importWithObject(1, "user_autoLogin");
  UserManager::autoLogin();

  // A slow exchange of our own gives the automatic one time to reach the service.
  constexpr const char* kExchange = "mirvo.user.authorize.stoken.accesstoken.exchange.nuv";
  service.script(kExchange, {.delay = std::chrono::milliseconds(300), .status = 500});
  bool failed = false;
  UserManager::requestLoginToken({{"stoken", "x"}, {"ptoken", "x"}, {"mvtk", "x"}}, nullptr,
                                 [&](const QVariant&) { failed = true; });
  ASSERT_TRUE(support::runUntil([&] { return failed; }));
  EXPECT_EQ(service.requests(kExchange).size(), 1u);
}

TEST_F(Session, ALateAutomaticLoginLeavesWhoHasSignedInByHand) {
  THDataManager& settings = *THDataManager::sharedManager();
  UserManager::reSet();
  settings.importWithObject("refused", "user_ptoken");
  settings.importWithObject(1, "user_autoLogin");
  UserManager::sharedInstance()->is_login = true;
  UserManager::autoLogin();
  EXPECT_FALSE(QTest::qWaitFor(
      [&] { return !settings.exportWithObjectForKey("user_ptoken").isValid(); }, 1000));
  UserManager::reSet();
}

TEST_F(Session, ASlowAnswerToTheAutomaticLoginUndoesNoLaterSignIn) {
  constexpr const char* kExchange = "mirvo.user.authorize.stoken.accesstoken.exchange.nuv";
  THDataManager& settings = *THDataManager::sharedManager();
  UserManager* user = UserManager::sharedInstance();
  const auto ann = service.viewers().signIn("Ann", true);
  const auto bob = service.viewers().signIn("Bob", true);
  for (const std::string& old : {std::string("refused"), bob.ptoken()}) {
    UserManager::reSet();
    settings.importWithObject(old.c_str(), "user_ptoken");
    settings.importWithObject(1, "user_autoLogin");
    const size_t before = service.requests(kExchange).size();
    service.script(kExchange, {.delay = std::chrono::milliseconds(1000), .times = 1});
    UserManager::autoLogin();
    ASSERT_TRUE(support::runUntil([&] { return service.requests(kExchange).size() > before; }));

    UserManager::requestLoginToken(
        {{"stoken", ann.stoken().c_str()},
         {"ptoken", ann.ptoken().c_str()},
         {"mvtk", ann.mvtk().c_str()}},
        [&](const UserAccessInfoModel&) {
          user->keepLogin(ann.ptoken().c_str(), ann.mvtk().c_str());
        },
        nullptr);
    ASSERT_TRUE(support::runUntil([&] { return user->is_login; }));
    const auto isAnns = [&] {
      return settings.exportWithObjectForKey("user_ptoken").toString() == ann.ptoken().c_str() &&
             user->user_info.ptoken == ann.ptoken().c_str();
    };
    ASSERT_TRUE(isAnns()) << old;
    EXPECT_FALSE(QTest::qWaitFor([&] { return !isAnns(); }, 2000)) << old;
  }
  UserManager::reSet();
}

TEST_F(Session, ARefusalWhileSomebodyIsSignedInEndsNoSession) {
  THDataManager& settings = *THDataManager::sharedManager();
  UserManager::reSet();
  UserManager::sharedInstance()->is_login = true;
  settings.importWithObject("kept", "user_ptoken");
  bool refused = false;
  UserManager::requestLoginToken({{"stoken", "x"}, {"ptoken", "x"}, {"mvtk", "x"}}, nullptr,
                                 [&](const QVariant& answer) { refused = answer.isValid(); });
  ASSERT_TRUE(support::runUntil([&] { return refused; }));
  EXPECT_EQ(settings.exportWithObjectForKey("user_ptoken").toString(), "kept");
  UserManager::reSet();
}

TEST(UserManager, ASignOutLeavesNothingToSignInWith) {
  THDataManager& settings = *THDataManager::sharedManager();
  settings.importWithObject("token", "user_ptoken");
  settings.importWithObject(1, "user_autoLogin");
  UserManager::reSet();
  EXPECT_EQ(settings.exportWithObjectForKey("user_ptoken").toString(), "");
  EXPECT_EQ(settings.exportWithObjectForKey("user_autoLogin").toInt(), 0);
}

TEST_F(Session, ARefusedAutomaticLoginLeavesAGuestsHistory) {
  THDataManager& settings = *THDataManager::sharedManager();
  UserManager::reSet();
  settings.importWithObject("of an account that is gone", "user_ptoken");
  settings.importWithObject(1, "user_autoLogin");
  QObject listener;
  bool isAGuests = false;
  kit::Notifications::observe(commands::kHistoryChanged, &listener, [&](const QVariant&) {
    isAGuests = !settings.exportWithObjectForKey("user_ptoken").isValid();
  });
  UserManager::autoLogin();
  EXPECT_TRUE(support::runUntil([&] { return isAGuests; }));
}

TEST(UserManager, ALoginThatTheKeyringDoesNotKeepEndsTheAutomaticOne) {
  const THDataManager& settings = *THDataManager::sharedManager();
  THDataManager::sharedManager()->importWithObject(1, "user_autoLogin");
  UserManager::sharedInstance()->keepLogin("p", "m");
  EXPECT_TRUE(support::runUntil(
      [&] { return settings.exportWithObjectForKey("user_autoLogin").toInt() == 0; }));
  UserManager::reSet();
}

TEST_F(Session, WithoutABrowserTellsThePagesAddressAndNotTheLinkThatSignsIn) {
  const support::TempFolder folder;
  const std::string opener = folder / "xdg-open";
  ASSERT_TRUE(WriteWholeFile(opener, "#!/bin/sh\necho \"$1\" >\"$0.link\"\nexit 3\n"));
  std::filesystem::permissions(opener, std::filesystem::perms::owner_all);
  const support::ScopedVariable path("PATH", folder.path().string() + ":" + getenv("PATH"));
  service.script(
      "mirvo.user.authorize.genauth.code",
      {.body = R"({"resultCode":0,"content":{"authCode":"SECRET","authCodeExpTime":1}})"});

  const QString page = QString::fromStdString(service.baseAddress()) + "/i/1?a=b";
  UserManager::sharedInstance()->is_login = true;
  UserManager::goMirvoUrl(page, true);
  const QWidget* notice = nullptr;
  ASSERT_TRUE(support::runUntil([&] { return notice = QApplication::activeModalWidget(); }));
  QString told;
  for (const QLabel* text : notice->findChildren<QLabel*>()) told += text->text().remove(u'\u200b');
  EXPECT_TRUE(told.contains(page)) << told.toStdString();
  EXPECT_FALSE(told.contains("SECRET"));
  EXPECT_NE(ReadWholeFile(opener + ".link").value_or("").find("SECRET"), std::string::npos);
  UserManager::reSet();
}

TEST(UserManager, OnlyTheServicesOwnHostsGetASignedInLink) {
  const support::ScopedVariable address("MIRVO_SERVICE", "https://mirvo.test");
  const std::pair<const char*, bool> cases[] = {{"https://mirvo.test/a", true},
                                                {"http://V.Mirvo.TEST/", true},
                                                {"https://notmirvo.test/", false},
                                                {"https://mirvo.test.evil.test/", false},
                                                {"https://evil.test/mirvo.test", false},
                                                {"https://evil.test\\@mirvo.test/", false},
                                                {"mirvo.test", false}};
  for (const auto& [url, own] : cases) EXPECT_EQ(UserManager::isMirvoUrl(url), own) << url;
}

}  // namespace
