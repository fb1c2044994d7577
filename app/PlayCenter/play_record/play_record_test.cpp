/*
 * Drives the play history through its shared manager and checks which entries remain after plays,
 * deletions, reloads and changes of the viewer. The fixture starts a local service and sets up the
 * database. Its watch() turns a small JSON answer into a player model and stores a play, and
 * listed() reads the order back. Other tests click the popover's rows, count the seconds that make
 * an open film another viewer's, and let the service answer late or badly.
 */
#include <QTest>

#include <gtest/gtest.h>

#include "app/ComponentCenter/controls/image_button.h"
#include "app/DB/realm_fetcher.h"
#include "app/NUVNotification/commands.h"
#include "app/PlayCenter/models/player_model.h"
#include "app/PlayCenter/play_record/play_log_items.h"
#include "app/PlayCenter/play_record/play_record_manage.h"
#include "app/PlayCenter/play_record/record_view_controller.h"
#include "app/PlayCenter/play_record/watched_film.h"
#include "app/UserCenter/session/user_manager.h"
#include "sdk/kit/notifications.h"
#include "service/local_service.h"
#include "tests/support/temp_folder.h"

namespace {

class History : public testing::Test {
 protected:
  History() { NUVRealmFetcher::sharedInstance()->setup(); }

  // A null show leaves the show node out, so the video stands for itself. With type 1 the episodes
  // of a show share one entry; with type 2 each clip keeps its own.
  void watch(const QString& vid, int seconds, const QString& show = {}, int type = 1) {
    PlayerModel model;
    const QString showNode =
        show.isNull() ? ""
                      : QString(R"("show":{"encodeid":"%1","video_type":%2},)").arg(show).arg(type);
    model.parseOnlineVideo(
        QString(R"({%1"video":{"encodeid":"%2","title":"T","seconds":600.4}})").arg(showNode, vid));
    history->addPlayRecordWithPlayerModel(initWithPlayModel(model, seconds));
  }

  std::string listed() const {
    QStringList ids;
    for (const auto& item : history->playRecordItems()) ids << item.videoid;
    return ids.join(' ').toStdString();
  }

  service::LocalService service;
  support::ScopedVariable address{"MIRVO_SERVICE", service.baseAddress()};
  PlayRecordManage* const history = PlayRecordManage::sharedInstance();
};

TEST_F(History, HasOneEntryForEachVideoOrShow) {
  // The newest play comes first and replaces the older entry of its video or show: a, then e1 a,
  // then b e1 a, then e2 b a, then a e2 b.
  watch("a", 5);
  watch("e1", 5, "show");
  watch("b", 5);
  watch("e2", 5, "show");
  watch("a", 9);
  EXPECT_EQ(listed(), "a e2 b");
}

TEST_F(History, AShowHasOneEntryThoughItWasRenamedBetweenTwoEpisodes) {
  const auto watchEpisode = [&](const char* vid, const char* show) {
    PlayerModel model;
    model.parseOnlineVideo(QString(R"({"show":{"encodeid":"%1","video_type":1},
        "video":{"encodeid":"%2","title":"T","seconds":600},
        "videos":{"list":[{"encodevid":"e1"},{"encodevid":"e2"}]}})")
                               .arg(show, vid));
    history->addPlayRecordWithPlayerModel(initWithPlayModel(model, 5));
  };
  watchEpisode("e1", "Journey");
  watch("film", 5);
  // The show's id differs now, so only the list of videos, which names e1 too, links this episode
  // to the older entry.
  watchEpisode("e2", "Voyage");
  EXPECT_EQ(listed(), "e2 film");
  history->loadRecordHistoryFromLocal();
  EXPECT_EQ(listed(), "e2 film");
}

TEST_F(History, ADeletedClipLeavesTheOthersOfItsShowAfterARestartToo) {
  for (const char* clip : {"clip1", "clip2"}) watch(clip, 5, "show", 2);
  // clip2 was watched last, so it is the one at index 0.
  history->delPlayRecord(0);
  history->loadRecordHistoryFromLocal();
  EXPECT_TRUE(history->playlogItemWithVid("clip1"));
  EXPECT_FALSE(history->playlogItemWithVid("clip2"));
}

TEST_F(History, ARowKeepsItsEntryWhileTheListMovesOn) {
  watch("finished", 600);
  watch("unwanted", 5);
  watch("begun", 95);
  history->loadRecordHistoryFromLocal();
  RecordViewController view;
  QVariantMap points;
  kit::Notifications::observe(commands::kPlayVideo, &view, [&](const QVariant& request) {
    points[request.toMap()["vid"].toString()] = request.toMap()["point"];
  });
  const auto rowOf = [&](const char* vid) {
    return int(history->indexOf(*history->playlogItemWithVid(vid)));
  };

  auto* unwanted = static_cast<PlayRecordCellView*>(view.tableView->rowView(rowOf("unwanted")));
  // The history is now newer, begun, unwanted, finished, while the rows still show begun,
  // unwanted, finished. Deleting by the row's number 1 would remove begun.
  watch("newer", 5);
  unwanted->delButton->click();
  EXPECT_FALSE(history->playlogItemWithVid("unwanted"));

  // The deletion has reloaded the rows, so a place in the history is a row number again.
  for (const char* vid : {"begun", "finished"}) view.tableView->selectRow(rowOf(vid));
  ASSERT_TRUE(QTest::qWaitFor([&] { return points.size() == 2; }, 30'000));
  // The request holds milliseconds: 95 seconds become 95'000, and a film watched to its end starts
  // from 0.
  EXPECT_EQ(points, QVariantMap({{"begun", 95'000}, {"finished", 0}}));
}

TEST_F(History, OfAViewerWhoWasSignedInNothingStaysForGuests) {
  watch("guest", 5);
  UserManager::sharedInstance()->is_login = true;
  watch("user", 5);
  UserManager::sharedInstance()->is_login = false;
  history->loadRecordHistoryFromLocal();
  EXPECT_EQ(listed(), "guest");
}

TEST_F(History, AFilmBelongsToTheNextViewerAfterAMinute) {
  UserManager* user = UserManager::sharedInstance();
  WatchedFilm film;
  film.open({});
  user->is_login = true;
  for (const char* next : {"Ann", "Bob"}) {
    user->access_my_info.userid = next;
    // The count starts again when Bob follows Ann, so 59 seconds of each leave the film with the
    // guest. Bob's 60th second, after the loop, makes it his.
    for (int second = 0; second < 59; ++second) film.runOn();
    EXPECT_FALSE(film.isViewersOwn());
  }
  film.runOn();
  EXPECT_TRUE(film.isViewersOwn());
  UserManager::reSet();
}

TEST_F(History, AListThatComesAfterSigningOutIsDropped) {
  constexpr char kList[] = "/playlog/open/get.json";
  watch("guest", 5);
  service.script(kList, {.body = R"({"error":1,"results":[{"videoid":"user"}]})"});
  UserManager* user = UserManager::sharedInstance();
  user->is_login = true;
  user->user_info.stoken = "token";
  history->loadRecordHistory();
  ASSERT_TRUE(QTest::qWaitFor([&] { return listed() == "user"; }, 30'000));

  for (const char* bad : {R"({"error":-1,"results":[]})", R"({"results":"none"})"}) {
    service.script(kList, {.body = bad});
    // Counted before the call, so that the wait below ends only with a new request. The request is
    // seen before its answer is handled, hence the pause after it.
    const size_t asked = service.requests(kList).size();
    history->loadRecordHistory();
    ASSERT_TRUE(QTest::qWaitFor([&] { return service.requests(kList).size() > asked; }, 30'000));
    QTest::qWait(300);
    EXPECT_EQ(listed(), "user") << "a refusal is no empty history";
  }

  service.script(kList, {.body = R"({"results":[{"videoid":"late"}]})"});
  const size_t asked = service.requests(kList).size();
  history->loadRecordHistory();
  // The viewer changes before the event loop runs again, so the answer finds a guest's list and
  // must not replace it.
  user->is_login = false;
  history->loadRecordHistoryFromLocal();
  ASSERT_TRUE(QTest::qWaitFor([&] { return service.requests(kList).size() > asked; }, 30'000));
  QTest::qWait(500);
  EXPECT_EQ(listed(), "guest");
}

}  // namespace
