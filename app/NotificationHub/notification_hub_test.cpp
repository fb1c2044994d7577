#include "app/NotificationHub/notification_hub.h"

#include <QTest>

#include <gtest/gtest.h>

#include "app/DB/realm_fetcher.h"
#include "app/NUVNotification/commands.h"
#include "app/PlayCenter/play_record/play_record_manage.h"
#include "app/UserCenter/session/user_manager.h"
#include "service/local_service.h"
#include "tests/support/temp_folder.h"

TEST(NotificationHub, LoadsTheHistoryAfterASignInWithoutAMainWindow) {
  constexpr char kList[] = "/playlog/open/get.json";
  service::LocalService service;
  const support::ScopedVariable address("MIRVO_SERVICE", service.baseAddress());
  NUVNotificationCenter::sharedInstance();
  UserManager* user = UserManager::sharedInstance();
  user->is_login = true;
  user->user_info.stoken = "token";
  for (const char* command : {commands::kLogin, commands::kUserStatusRefresh}) {
    const size_t before = service.requests(kList).size();
    NUVNotification::syncPostNotify(command);
    EXPECT_TRUE(QTest::qWaitFor([&] { return service.requests(kList).size() > before; }, 30'000))
        << command;
  }
}

TEST(NotificationHub, ASignOutTakesTheViewersHistoryAlong) {
  const service::LocalService service;
  const support::ScopedVariable address("MIRVO_SERVICE", service.baseAddress());
  NUVRealmFetcher::sharedInstance()->setup();
  NUVNotificationCenter::sharedInstance();
  UserManager* user = UserManager::sharedInstance();
  PlayRecordManage* history = PlayRecordManage::sharedInstance();
  user->is_login = true;
  NUVPlayLogItemModel film;
  film.videoid = film.videoTitle = "film";
  history->addPlayRecordWithPlayerModel(film);
  ASSERT_TRUE(history->playlogItemWithVid("film"));
  user->is_login = false;
  NUVNotification::syncPostNotify(commands::kLogout);
  EXPECT_FALSE(history->playlogItemWithVid("film"));
}

TEST(NotificationHub, TellsOfPlayedFilesButNotOfAddresses) {
  NUVNotificationCenter::sharedInstance();
  QObject observer;
  QList<QUrl> told;
  kit::Notifications::observe(
      commands::kUpdateLocalPlayRecord, &observer,
      [&](const QVariant& film) { told << film.toMap()[command_keys::kFilepathUrl].toUrl(); });
  for (const char* film : {"http://viewer:secret@127.0.0.1:1/a.mp4", "/films/a.mp4"})
    NUVNotification::syncPostNotify(commands::kPlayLocalVideo,
                                    QVariantMap{{command_keys::kFilepath, film}});
  EXPECT_TRUE(QTest::qWaitFor([&] { return !told.isEmpty(); }, 30'000));
  EXPECT_EQ(told, QList{QUrl("file:///films/a.mp4")});
}
