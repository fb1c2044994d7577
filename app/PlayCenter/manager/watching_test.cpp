// The manager with its window, the real engine and the local service.

#include <QDialog>
#include <QDropEvent>
#include <QLineEdit>
#include <QMimeData>
#include <QTest>

#include <gmock/gmock.h>

#include <fstream>

#include "app/ComponentCenter/controls/image_button.h"
#include "app/ComponentCenter/controls/text_views.h"
#include "app/ComponentCenter/network/open_api_plugin.h"
#include "app/ComponentCenter/settings/file_helper.h"
#include "app/DB/realm_fetcher.h"
#include "app/NUVNotification/commands.h"
#include "app/PlayCenter/cast_player/wireless_player.h"
#include "app/PlayCenter/control_bar/control_bar.h"
#include "app/PlayCenter/manager/local_file_helper.h"
#include "app/PlayCenter/manager/player_manager.h"
#include "app/PlayCenter/play_record/play_record_manage.h"
#include "app/PlayCenter/views/small_views.h"
#include "app/UserCenter/session/user_manager.h"
#include "app/ZlogExt/app_log/app_log.h"
#include "common/osal/product_folders.h"
#include "common/osal/whole_file.h"
#include "media/platform/audio_queue.h"
#include "player/playerengine/engine/engine_player.h"
#include "sdk/kit/notifications.h"
#include "sdk/tracking/tracking.h"
#include "sdk/values/text_additions.h"
#include "service/local_service.h"
#include "tests/renderer/scripted_renderer.h"
#include "tests/support/http_server.h"
#include "tests/support/media_file.h"
#include "tests/support/shell.h"
#include "tests/support/temp_folder.h"

namespace {

using namespace service::samples;

constexpr int kPatienceMs = 60'000;

QString episode(const char* show, int number) {
  return QString::fromStdString(episodeId(show, number));
}

class Watching : public testing::Test {
 protected:
  Watching() {
    service.films().find(kFilm);
    NUVRealmFetcher::sharedInstance()->setup();
    PlayRecordManage::sharedInstance()->loadRecordHistoryFromLocal();
  }

  template <class Condition>
  static bool eventually(Condition holds) {
    return QTest::qWaitFor(holds, kPatienceMs);
  }

  bool plays(const QString& vid = {}) {
    return eventually([&] {
      const MXEnginePlayer* engine = manager.player();
      return engine && engine->state() == kStateVideoPlaying &&
             (vid.isNull() || engine->vid() == vid) && bar->currentTime() >= 1;
    });
  }

  bool open(const QString& vid) {
    manager.openNetFile({{"vid", vid}});
    return plays(vid);
  }

  // For an episode of the short show.
  int64_t requestsFor(int number) const {
    const std::string vid = "vid=" + episode(kShortShow, number).toStdString();
    return std::ranges::count_if(service.requests("/ups/get.json"), [&](const auto& request) {
      return request.target.ends_with(vid) || request.target.find(vid + '&') != std::string::npos;
    });
  }

  // The bar's first time after the start.
  double startOf(const QString& vid) { return open(vid) ? bar->currentTime() : -1; }

  void seekTo(int seconds) {
    manager.seekPlayer(seconds);
    ASSERT_TRUE(eventually([&] { return bar->currentTime() >= seconds; }));
  }

  void drop(const std::filesystem::path& file) {
    QMimeData data;
    data.setUrls({QUrl::fromLocalFile(file.c_str())});
    QDragEnterEvent enter({}, Qt::CopyAction, &data, {}, {});
    QDropEvent release({}, Qt::CopyAction, &data, {}, {});
    QCoreApplication::sendEvent(manager.playerWC()->window(), &enter);
    QCoreApplication::sendEvent(manager.playerWC()->window(), &release);
  }

  // Of the only one, as soon as the service has seen it.
  QString idOfOwnFilm() {
    QString id;
    eventually([&] {
      const auto catalogue = service.films().catalogue();
      for (const service::Hit& hit : catalogue->search("film")) id = hit.title.videos[0].id.c_str();
      return !id.isEmpty();
    });
    return id;
  }

  // As soon as the service has seen that many episodes.
  service::Title ownShow(const std::string& name, size_t episodes) {
    std::optional<service::Title> show;
    eventually([&] {
      const auto catalogue = service.films().catalogue();
      for (const service::Hit& hit : catalogue->search(name)) show = hit.title;
      return show && show->videos.size() == episodes;
    });
    return show.value();
  }

  bool showsText() const {
    if (!manager.player()) return false;
    const QImage picture = manager.player()->view()->grab().toImage();
    int white = 0;
    for (int y = 0; y < picture.height(); ++y) {
      for (int x = 0; x < picture.width(); ++x) white += qRed(picture.pixel(x, y)) > 200;
    }
    return white > 100;
  }

  // The service knows that place of hers or his in the film.
  service::Account account(const char* name, const char* film, int seconds) {
    const service::Account account = service.viewers().signIn(name, true);
    service.viewers().addPlay(account.id, {film, "", "", seconds * 1000, 0, 1, ""});
    return account;
  }

  int placeOf(const service::Account& viewer) {
    return int(service.viewers().plays(viewer.id).at(0).milliseconds / 1000);
  }

  // The history does not come by itself.
  static bool signInWithoutHistory(const service::Account& viewer) {
    VNManager::sharedInstance()->registerPlugin(std::make_shared<VNAFNetworking2Plugin>(),
                                                VNAFNetworking2Plugin::kRequestType);
    UserManager::requestLoginToken({{"stoken", viewer.stoken().c_str()},
                                    {"ptoken", viewer.ptoken().c_str()},
                                    {"mvtk", viewer.mvtk().c_str()}},
                                   nullptr, nullptr);
    return eventually([] { return UserManager::sharedInstance()->isPowerVip(); });
  }

  static bool loadHistory() {
    PlayRecordManage::sharedInstance()->loadRecordHistory();
    return eventually([] { return !PlayRecordManage::sharedInstance()->isLocalRecord(); });
  }

  static bool signIn(const service::Account& viewer) {
    return signInWithoutHistory(viewer) && loadHistory();
  }

  static void signOut() {
    UserManager::reSet();
    PlayRecordManage::sharedInstance()->loadRecordHistoryFromLocal();
    NUVNotification::syncPostNotify(commands::kLogout);
  }

  void breakDown() {
    for (const char* interface : {"/segment/", "/ups/get.json"})
      service.script(interface, {.status = 403});
  }

  const support::TempFolder ownFilms;
  // What happens when the second part of a film is asked for. Expired addresses hold again when the
  // client has asked for new ones.
  std::atomic<bool> breaksDownAmidFilm = false;
  std::atomic<bool> addressesExpire = false;
  service::LocalService service{
      {.films = ownFilms / "", .onRequest = [this](const service::HttpRequest& request) {
         const bool isSecondPart = request.path().starts_with("/segment/") &&
                                   request.path().find("/1.") != std::string::npos;
         if (breaksDownAmidFilm && isSecondPart) breakDown();
         if (!addressesExpire) return;
         if (isSecondPart) service.script("/segment/", {.status = 403});
         if (request.path() == "/ups/get.json") service.restore("/segment/");
       }}};
  support::ScopedVariable address{"MIRVO_SERVICE", service.baseAddress()};
  const support::PrivateNetwork network;
  PlayerManager manager;
  ControllerBarViewController* const bar = manager.playerWC()->playerControllerBarController();
  MediaErrorViewController* const page = manager.playerWC()->playerErrorViewController();
  PlayerMediaListViewController* const list = manager.playerWC()->playerMediaListController();
};

// With a television in the network.
class WatchingOnTv : public Watching {
 protected:
  void SetUp() override {
    ASSERT_TRUE(eventually([&] { return tv.announce(), !cast->deviceInfoList().isEmpty(); }));
  }

  void castFilm() { manager.projCurrentVideo(cast->deviceInfoList().first().toMap()); }

  auto casts() const {
    return std::ranges::count_if(tv.actions(),
                                 [](auto& a) { return a.starts_with("SetAVTransportURI"); });
  }

  // What it tells first counts only once it moves: it may be the place in the film before.
  bool playsOnTo(int second) {
    const auto asked = [&] {
      return std::ranges::count(tv.actions(), "GetPositionInfo InstanceID=0");
    };
    for (const int each : {second - 1, second}) {
      tv.set("RelTime", "0:00:" + std::to_string(each));
      const auto before = asked();
      if (!eventually([&] { return asked() > before + 1; })) return false;
    }
    return eventually([&] { return cast->currentTime() == second; });
  }

  support::ScriptedRenderer tv{network.ssdpPort()};
  const MXCoreWirelessPlayer* const cast = MXCoreWirelessPlayer::shardeInstance();
};

TEST_F(Watching, AShowPlaysOnToItsEndPage) {
  ASSERT_TRUE(open(episode(kShortShow, 2)));
  ASSERT_TRUE(eventually([&] { return list->nextVideoParam().has_value(); }));
  QWidget editor;
  editor.show();
  editor.activateWindow();
  ASSERT_TRUE(QTest::qWaitForWindowActive(&editor, kPatienceMs));
  manager.seekPlayer(37);
  ASSERT_TRUE(plays(episode(kShortShow, 3)));
  EXPECT_TRUE(editor.isActiveWindow()) << "the next episode took the keyboard";
  manager.seekPlayer(37);
  EXPECT_TRUE(eventually([&] { return page->endView->isVisible(); }));
  EXPECT_FALSE(manager.player());
  EXPECT_FALSE(bar->listButton->isHidden()) << "the other episodes cannot be chosen any more";
  bar->playBtnClick();
  ASSERT_TRUE(plays(episode(kShortShow, 3))) << "the play button does nothing";
  manager.seekPlayer(37);
  EXPECT_TRUE(eventually([&] { return page->endView->isVisible(); }));
  QTest::keyClick(manager.playerWC()->window()->windowHandle(), Qt::Key_Space);
  ASSERT_TRUE(plays(episode(kShortShow, 3))) << "the space bar does nothing";
  EXPECT_LT(startOf(episode(kShortShow, 3)), 15) << "a finished video starts anew";
}

TEST_F(WatchingOnTv, ACastGoesOnWhereTheWindowWasAndFollowsTheShow) {
  const auto sent = [&](const std::string& start) {
    return std::ranges::count_if(tv.actions(), [&](auto& a) { return a.starts_with(start); });
  };
  ASSERT_TRUE(open(episode(kShortShow, 1)));
  ASSERT_TRUE(eventually([&] { return list->nextVideoParam().has_value(); }));
  seekTo(20);
  castFilm();
  EXPECT_TRUE(cast->view()->isVisible());
  ASSERT_TRUE(eventually([&] { return sent("Seek InstanceID=0 Unit=REL_TIME Target=00:00:2"); }));
  EXPECT_TRUE(manager.player()->isPausing());

  tv.set("RelTime", "0:00:39");
  ASSERT_TRUE(eventually([&] { return sent("SetAVTransportURI") == 2; }));
  // Meanwhile it still tells the end of the first episode.
  const auto asked = sent("GetPositionInfo");
  ASSERT_TRUE(eventually([&] { return sent("GetPositionInfo") > asked + 1; }));
  tv.set("RelTime", "0:00:15");
  ASSERT_TRUE(eventually([&] { return bar->currentTime() == 15; }));
  EXPECT_EQ(manager.currentVid(), episode(kShortShow, 2));
  EXPECT_EQ(bar->playState(), PlayState::Playing);
  EXPECT_EQ(sent("SetAVTransportURI"), 2);

  cast->view()->stopButton->click();
  EXPECT_TRUE(eventually([&] { return sent("Stop") == 2 && bar->currentTime() > 15; }));
}

TEST_F(WatchingOnTv, AFileGoesOnInTheWindowWhereItsCastWas) {
  manager.openLocal({{"filepath", support::mediaFile({.seconds = 30}).c_str()}});
  ASSERT_TRUE(plays());
  castFilm();
  ASSERT_TRUE(eventually([&] { return cast->isPlaying(); }));
  tv.set("RelTime", "0:00:20");
  ASSERT_TRUE(eventually([&] { return bar->currentTime() == 20; }));
  cast->view()->stopButton->click();
  ASSERT_TRUE(eventually([&] { return bar->currentTime() != 20; }));
  EXPECT_GT(bar->currentTime(), 15);
}

TEST_F(WatchingOnTv, AFinishedVideoCanBeCastFromItsEndPage) {
  ASSERT_TRUE(open(episode(kShortShow, 3)));
  manager.seekPlayer(37);
  ASSERT_TRUE(eventually([&] { return page->endView->isVisible(); }));
  castFilm();
  EXPECT_FALSE(page->isVisible()) << "the cast could not be ended";
  ASSERT_TRUE(eventually([&] { return cast->isPlaying(); }));
  tv.set("RelTime", "0:00:20");
  ASSERT_TRUE(eventually([&] { return bar->currentTime() == 20; }));
  cast->view()->stopButton->click();
  EXPECT_TRUE(plays(episode(kShortShow, 3)));
  EXPECT_GT(bar->currentTime(), 15);
}

TEST_F(WatchingOnTv, AFinishedFileCastFromItsEndPageHasItsLengthAndGoesOnInTheWindow) {
  manager.openLocal({{"filepath", support::mediaFile({.seconds = 30}).c_str()}});
  ASSERT_TRUE(plays());
  manager.seekPlayer(29);
  ASSERT_TRUE(eventually([&] { return page->endView->isVisible(); }));
  castFilm();
  ASSERT_TRUE(eventually([&] { return cast->isPlaying(); }));
  bar->progressSeekToDouble(0.5);
  EXPECT_TRUE(eventually([&] {
    return testing::Value(tv.actions(), testing::Contains(testing::EndsWith("Target=00:00:15")));
  }));
  tv.set("RelTime", "0:00:20");
  ASSERT_TRUE(eventually([&] { return bar->currentTime() == 20; }));
  cast->view()->stopButton->click();
  ASSERT_TRUE(plays());
  EXPECT_GT(bar->currentTime(), 15);
}

TEST_F(WatchingOnTv, AStreamOfThisMachineIsHandedOnAndOneWithALoginPlaysInTheWindow) {
  const auto film = support::mediaFile({.seconds = 30});
  support::HttpServer server;
  server.serve("/film.mp4", support::HttpReply{.file = film});
  const std::string stream = server.url("/film.mp4?key=1");
  manager.openLocal({{"filepath", stream.c_str()}});
  ASSERT_TRUE(plays());
  castFilm();
  ASSERT_TRUE(eventually([&] { return cast->isPlaying(); }));
  const std::string told = tv.actions().at(0);
  const size_t url = told.find("http://");
  const std::string fetched = support::runShell(
      "curl -s --noproxy '*' '" + told.substr(url, told.find(' ', url) - url) + "' | wc -c");
  EXPECT_EQ(std::stoul(fetched), std::filesystem::file_size(film)) << told;

  manager.openLocal({{"filepath", ("http://viewer:secret@" + stream.substr(7)).c_str()}});
  EXPECT_TRUE(
      eventually([&] { return manager.playerWC()->window()->findChild<QDialog*>() != nullptr; }));
  EXPECT_FALSE(cast->view()->isVisible());
  EXPECT_TRUE(plays());
  EXPECT_EQ(casts(), 1);
}

class EndedThere : public WatchingOnTv, public testing::WithParamInterface<const char*> {};
INSTANTIATE_TEST_SUITE_P(, EndedThere, testing::Values("by the bar", "by the renderer", "unseen"));

TEST_P(EndedThere, AFilmBeginsAnew) {
  ASSERT_TRUE(open(kPlainFilm));
  castFilm();
  ASSERT_TRUE(eventually([&] { return cast->isPlaying(); }));
  const int length = int(manager.player()->duration());
  const bool isUnseen = GetParam() == std::string_view("unseen");
  if (isUnseen) manager.playerWC()->window()->close();
  ASSERT_TRUE(playsOnTo(length - 3));
  if (GetParam() == std::string_view("by the bar")) {
    tv.set("RelTime", "0:00:" + std::to_string(length - 1));
  } else {
    tv.set("TransportState", "STOPPED");
  }
  ASSERT_TRUE(
      eventually([&] { return isUnseen ? !cast->isPlaying() : page->endView->isVisible(); }));
  ASSERT_TRUE(open(kFilm));
  EXPECT_EQ(PlayRecordManage::sharedInstance()->playlogItemWithVid(kPlainFilm)->resumePoint(), 0);
}

TEST_F(WatchingOnTv, AFailedCastIsOverWhenItsWindowIsClosed) {
  tv.script("SetAVTransportURI", support::soapFault(716));
  ASSERT_TRUE(open(kPlainFilm));
  castFilm();
  ASSERT_TRUE(eventually([&] { return cast->view()->retryButton->isVisible(); }));
  manager.playerWC()->window()->close();
  EXPECT_TRUE(open(kFilm));
  EXPECT_FALSE(cast->view()->isVisible());
}

TEST_F(WatchingOnTv, ACastThatEndsAfterItsWindowWasClosedGetsNoFurtherFilm) {
  ASSERT_TRUE(open(kPlainFilm));
  castFilm();
  ASSERT_TRUE(eventually([&] {
    return testing::Value(tv.actions(), testing::Contains(testing::StartsWith("Play")));
  }));
  manager.playerWC()->window()->close();
  tv.set("TransportState", "STOPPED");
  ASSERT_TRUE(eventually([&] { return !cast->isPlaying(); }));
  EXPECT_TRUE(open(kFilm));
  EXPECT_FALSE(cast->view()->isVisible());
}

class ReopenedCast : public WatchingOnTv, public testing::WithParamInterface<const char*> {};
INSTANTIATE_TEST_SUITE_P(, ReopenedCast, testing::Values("of the service", "a file"));

TEST_P(ReopenedCast, GoesOnWhereTheRendererIs) {
  const bool isFile = GetParam() == std::string_view("a file");
  const auto openFilm = [&] {
    isFile ? manager.openLocal({{"filepath", support::mediaFile({.seconds = 40}).c_str()}})
           : manager.openNetFile({{"vid", kPlainFilm}});
  };
  openFilm();
  ASSERT_TRUE(plays());
  castFilm();
  ASSERT_TRUE(eventually([&] {
    return testing::Value(tv.actions(), testing::Contains(testing::StartsWith("Play")));
  }));
  manager.playerWC()->window()->close();
  tv.set("RelTime", "0:00:20");
  ASSERT_TRUE(eventually([&] { return cast->currentTime() == 20; }));

  // An address, or the volume, which the viewer may have changed there.
  const auto settings = [&] {
    return std::ranges::count_if(tv.actions(), [](auto& a) { return a.starts_with("Set"); });
  };
  const auto before = settings();
  openFilm();
  ASSERT_TRUE(eventually([&] { return bar->currentTime() == 20; }));
  tv.set("RelTime", "0:00:21");
  ASSERT_TRUE(eventually([&] { return bar->currentTime() == 21; }));
  EXPECT_EQ(settings(), before);
  EXPECT_TRUE(cast->view()->isVisible());
  tv.set("TransportState", "PAUSED_PLAYBACK");
  EXPECT_TRUE(eventually([&] { return bar->playState() == PlayState::Paused; }));

  manager.playerWC()->window()->close();
  if (!isFile) {
    EXPECT_EQ(PlayRecordManage::sharedInstance()->playlogItemWithVid(kPlainFilm)->point, 21);
  }
  manager.openNetFile({{"vid", kFilm}});
  EXPECT_TRUE(eventually([&] { return casts() == 2; })) << "another film follows the cast";
}

TEST_F(WatchingOnTv, EachFileOfACastIsSentOnceAlsoWhenTheRendererIsChosenEarly) {
  manager.openLocal({{"filepath", support::mediaFile({.seconds = 40}).c_str()}});
  castFilm();
  ASSERT_TRUE(playsOnTo(20));
  EXPECT_EQ(casts(), 1);
  manager.openLocal({{"filepath", support::mediaFile({.seconds = 30}).c_str()}});
  ASSERT_TRUE(eventually([&] { return casts() == 2; }));
  ASSERT_TRUE(playsOnTo(10));
  EXPECT_EQ(casts(), 2);
  cast->view()->stopButton->click();
}

TEST_F(WatchingOnTv, AFilmChosenForARendererWhileItStillLoadsIsCastAlsoAfterAFailedStart) {
  service.script("/ups/get.json", {.status = 503});
  manager.openNetFile({{"vid", kPlainFilm}});
  castFilm();
  ASSERT_TRUE(eventually([&] { return page->errorView->isVisible(); }));
  service.restore("/ups/get.json");
  page->retryPlayBtn->click();
  ASSERT_TRUE(eventually([&] { return cast->isPlaying(); }));
  cast->view()->stopButton->click();
}

TEST_F(WatchingOnTv, AFilmWhoseWindowWasClosedKeepsThePlaceThatTheRendererReached) {
  ASSERT_TRUE(open(kPlainFilm));
  castFilm();
  ASSERT_TRUE(eventually([&] { return cast->isPlaying(); }));
  manager.playerWC()->window()->close();
  ASSERT_TRUE(playsOnTo(20));
  manager.openNetFile({{"vid", kFilm}});
  EXPECT_EQ(PlayRecordManage::sharedInstance()->playlogItemWithVid(kPlainFilm)->point, 20);
  ASSERT_TRUE(eventually([&] { return casts() == 2; }));
  manager.playerWC()->window()->close();
  ASSERT_TRUE(playsOnTo(30));
  tv.set("TransportState", "STOPPED");
  ASSERT_TRUE(eventually([&] { return !cast->isPlaying(); }));
  EXPECT_GE(startOf(kFilm), 29);
}

TEST_F(WatchingOnTv, AFilmThatIsDeletedFromTheHistoryAfterItsCastStaysDeleted) {
  ASSERT_TRUE(open(kPlainFilm));
  castFilm();
  ASSERT_TRUE(eventually([&] { return cast->isPlaying(); }));
  ASSERT_TRUE(playsOnTo(20));
  manager.playerWC()->window()->close();
  tv.set("TransportState", "STOPPED");
  ASSERT_TRUE(eventually([&] { return !cast->isPlaying(); }));
  PlayRecordManage* history = PlayRecordManage::sharedInstance();
  history->delPlayRecord(history->indexOf(*history->playlogItemWithVid(kPlainFilm)));
  ASSERT_TRUE(open(kFilm));
  EXPECT_FALSE(history->playlogItemWithVid(kPlainFilm));
}

TEST_F(WatchingOnTv, AFailedSwitchDuringACastLeavesTheRendererAlone) {
  ASSERT_TRUE(open(kFilm));
  castFilm();
  ASSERT_TRUE(eventually([&] { return cast->isPlaying(); }));
  service.script("/ups/get.json", {.status = 503});
  bar->playerLangViewControllerDidSelected(1, "英语");
  ASSERT_TRUE(eventually(
      [&] { return bar->playMessageView->showtext() == "提醒您语种切换失败，请稍后重试"; }));
  ASSERT_TRUE(playsOnTo(20));
  EXPECT_EQ(casts(), 1);
  cast->view()->stopButton->click();
}

TEST_F(WatchingOnTv, ASwitchDuringACastSendsOnlyTheNewStream) {
  const auto addresses = [&] {
    std::vector<std::string> actions = tv.actions();
    std::erase_if(actions, [](auto& a) { return !a.starts_with("SetAVTransportURI"); });
    return actions;
  };
  ASSERT_TRUE(open(kFilm));
  bar->barrageButton->click();
  castFilm();
  ASSERT_TRUE(eventually([&] { return cast->isPlaying(); }));

  bar->playerLangViewControllerDidSelected(1, "英语");
  ASSERT_TRUE(eventually([&] { return addresses().size() > 1; }));
  EXPECT_THAT(addresses()[1], testing::HasSubstr(std::string(kFilm) + "en"));
  cast->view()->stopButton->click();
  EXPECT_EQ(manager.playerWC()->playerRootLayerController()->isDisplayDM(),
            bar->barrageButton->isChecked());
}

TEST_F(Watching, ThePostersTitleNamesTheWindowWhileTheFilmLoads) {
  manager.openNetFile({{"vid", kPlainFilm}, {"title", "Poster"}});
  EXPECT_EQ(manager.playerWC()->window()->windowTitle(), "Poster");
}

TEST_F(Watching, AFilmsAddressNamesTheWindowAsPeopleReadIt) {
  const std::pair<const char*, const char*> cases[] = {
      {"http://127.0.0.1:1/My%20Film.mp4", "My Film[本地]"},
      {"http://127.0.0.1:1/%E7%94%B5%E5%BD%B1%201%2F2.x.mp4?token=a/b.c", "电影 1/2.x[本地]"},
      {"http://127.0.0.1:1/2.mp4#t=1.5", "2[本地]"},
      {"http://ann:secret@127.0.0.1:1", "[本地]"},
      {"/films/My%20Film.mp4", "My%20Film[本地]"},
  };
  for (const auto& [path, title] : cases) {
    manager.openLocal({{"filepath", path}});
    EXPECT_EQ(manager.playerWC()->window()->windowTitle(), title);
  }
}

TEST_F(Watching, AFailedStartKeepsThePositionAndItsRetryPlays) {
  ASSERT_TRUE(open(kPlainFilm));
  seekTo(20);
  manager.playerWC()->window()->close();
  PlayRecordManage::sharedInstance()->loadRecordHistoryFromLocal();

  service.script("/ups/get.json", {.status = 503});
  manager.openNetFile({{"vid", kPlainFilm}});
  ASSERT_TRUE(eventually([&] { return page->errorView->isVisible(); }));
  EXPECT_EQ(page->errorViewTextField->text(), "网络连接超时，请检查网络后点击重新播放");
  EXPECT_TRUE(page->errorViewErrorCodeTextField->text().startsWith("编码：400-"));
  EXPECT_FALSE(manager.playerWC()->playerTitleViewController()->titleShow->text().isEmpty());

  service.restore("/ups/get.json");
  page->retryPlayBtn->click();
  ASSERT_TRUE(plays(kPlainFilm));
  EXPECT_GE(bar->currentTime(), 19);
  EXPECT_TRUE(page->isHidden());
}

TEST_F(Watching, AFilmThatIsLeftOpenKeepsThePlaceOfEachViewer) {
  const service::Account ann = account("Ann", kPlainFilm, 3);
  const service::Account bob = account("Bob", kPlainFilm, 12);
  ASSERT_TRUE(signIn(ann));
  ASSERT_TRUE(open(kPlainFilm));
  seekTo(25);
  manager.pausePlayer();
  signOut();
  ASSERT_TRUE(signIn(bob));
  manager.addPlayonlineRecord();  // as its timer does

  const double start = startOf(kPlainFilm);
  EXPECT_GE(start, 11);
  EXPECT_LT(start, 22);
  seekTo(16);
  manager.playerWC()->window()->close();
  signOut();
  EXPECT_TRUE(eventually([&] { return placeOf(bob) >= 16; }));
  EXPECT_LT(placeOf(bob), 25);
  EXPECT_GE(placeOf(ann), 25);
}

TEST_F(Watching, ASignInDuringATrialGoesOnWhereThePictureStood) {
  const service::Account ann = account("Ann", kPaidFilm, 30);
  ASSERT_TRUE(open(kPaidFilm));
  seekTo(6);
  const QPointer trial = manager.player();
  ASSERT_TRUE(signIn(ann));
  ASSERT_TRUE(eventually([&] { return !trial; }));
  ASSERT_TRUE(plays(kPaidFilm));
  EXPECT_GE(bar->currentTime(), 5);
  EXPECT_LT(bar->currentTime(), 25);
  manager.addPlayonlineRecord();
  EXPECT_EQ(placeOf(ann), 30);

  seekTo(15);
  signOut();
  EXPECT_TRUE(eventually([&] { return placeOf(ann) < 30; }));
  EXPECT_GE(placeOf(ann), 15);
}

TEST_F(Watching, AFilmOpenedBeforeTheViewersHistoryHasComeGoesOnAtTheViewersPlace) {
  const service::Account ann = account("Ann", kPlainFilm, 20);
  ASSERT_TRUE(open(kPlainFilm));
  seekTo(5);
  manager.playerWC()->window()->close();
  ASSERT_TRUE(signInWithoutHistory(ann));
  ASSERT_LT(startOf(kPlainFilm), 20);
  const QPointer early = manager.player();
  ASSERT_TRUE(loadHistory());
  ASSERT_TRUE(eventually([&] { return !early; }));
  ASSERT_TRUE(plays(kPlainFilm));
  EXPECT_GE(bar->currentTime(), 18);  // from the key frame before
  signOut();
  EXPECT_GE(placeOf(ann), 18);
}

TEST_F(Watching, TheNextViewersReplayBeginsAtNoPlaceOfTheOneBefore) {
  const service::Account ann = account("Ann", kPlainFilm, 12);
  ASSERT_TRUE(signIn(ann));
  ASSERT_TRUE(open(kPlainFilm));
  manager.stopPlayer();
  signOut();
  manager.evReplay({});
  ASSERT_TRUE(plays(kPlainFilm));
  EXPECT_LT(bar->currentTime(), 11);
}

TEST_F(Watching, WhatTheViewerWishesWhileTheFilmWaitsForDataShowsAtOnceAndHoldsAfterwards) {
  std::atomic<bool> mayGoOn = false;
  support::HttpServer server;
  server.serve("/film.mp4",
               {.file = support::mediaFile({.seconds = 60, .more = "-movflags faststart"}),
                .mayFinish = [&] { return mayGoOn.load(); }});
  const auto press = [&](Qt::Key key) {
    QTest::keyClick(manager.playerWC()->window()->windowHandle(), key);
  };
  manager.openLocal({{"filepath", server.url("/film.mp4").c_str()}});
  ASSERT_TRUE(plays());
  manager.seekPlayer(50);
  ASSERT_TRUE(
      eventually([&] { return manager.playbackStates() == kPlaybackStateLoadingNextPlay; }));
  press(Qt::Key_Space);
  EXPECT_EQ(bar->playState(), PlayState::Paused);
  press(Qt::Key_Space);
  EXPECT_EQ(bar->playState(), PlayState::Playing);
  mayGoOn = true;
  EXPECT_TRUE(eventually([&] { return page->endView->isVisible(); }));
}

TEST_F(Watching, AnArrowKeyJustBeforeAPauseDoesNotEndIt) {
  manager.openLocal({{"filepath", support::mediaFile({.seconds = 30}).c_str()}});
  ASSERT_TRUE(plays());
  for (const Qt::Key key : {Qt::Key_Right, Qt::Key_Space})
    QTest::keyClick(manager.playerWC()->window()->windowHandle(), key);
  EXPECT_EQ(bar->playState(), PlayState::Paused);
  EXPECT_GE(bar->currentTime(), 15);
  EXPECT_FALSE(QTest::qWaitFor([&] { return !manager.player()->isPausing(); }, 1000));
}

TEST_F(Watching, APlaceThatIsSoughtAsSoonAsTheFilmBeginsIsRemembered) {
  manager.openNetFile({{"vid", kPlainFilm}});
  ASSERT_TRUE(eventually([&] { return bar->playState() == PlayState::Playing; }));
  bar->progressSeekToDouble(0.5);
  manager.pausePlayer();
  const auto record = PlayRecordManage::sharedInstance()->playlogItemWithVid(kPlainFilm);
  ASSERT_TRUE(record);
  EXPECT_EQ(record->point, bar->currentTime());
}

TEST_F(Watching, AFileThatIsRetriedGoesOnWhereItStood) {
  manager.openLocal({{"filepath", support::mediaFile({.seconds = 30}).c_str()}, {"point", 15'000}});
  ASSERT_TRUE(plays());
  manager.stopPlayer();
  manager.evReplay({});
  ASSERT_TRUE(plays());
  EXPECT_GE(bar->currentTime(), 13);
}

TEST_F(Watching, ARecordingGrowsWhileItPlaysAndCanBeSoughtToItsPresentEnd) {
  const support::TempFolder folder;
  for (const std::string container : {"ts", "mkv"}) {
    const std::string film =
        ReadWholeFile(support::mediaFile({.seconds = 40, .container = container})).value();
    const std::string path = folder / ("film." + container);
    ASSERT_TRUE(WriteWholeFile(path, film.substr(0, film.size() / 4)));
    manager.openLocal({{"filepath", path.c_str()}});
    ASSERT_TRUE(plays());
    std::ofstream(path, std::ios::binary | std::ios::app) << film.substr(film.size() / 4);
    EXPECT_TRUE(eventually([&] { return manager.player()->duration() > 39; })) << container;
    seekTo(30);
  }
}

// What has been heard. A film may play on for a moment after its test, and still tells it.
struct Heard {
  std::atomic<int64_t> us = 0;  // without silence
  std::atomic<int> loudest = 0;
};

SoundListener noteIn(const std::shared_ptr<Heard>& heard) {
  return [heard](std::span<const int16_t> samples, int32_t rate) {
    if (!samples.empty()) heard->loudest = std::max<int>(heard->loudest, std::ranges::max(samples));
    heard->us += (std::ssize(samples) - std::ranges::count(samples, 0)) * 500'000 / rate;
  };
}

TEST_F(Watching, ASoundIsHeardFromItsFirstMomentOn) {
  const auto heard = std::make_shared<Heard>();
  const WithoutSoundCard ear(noteIn(heard));
  const support::TempFolder folder;
  for (const int milliseconds : {20, 2000}) {
    const std::string sound = folder / (std::to_string(milliseconds) + ".wav");
    support::runShell("ffmpeg -v error -nostdin -f lavfi -i sine=r=48000:d=" +
                      std::to_string(milliseconds) + "ms " + sound);
    heard->us = 0;
    manager.openLocal({{"filepath", sound.c_str()}});
    EXPECT_TRUE(eventually([&] { return heard->us > milliseconds * 900; })) << milliseconds;
  }
}

TEST_F(Watching, AQuietViewerIsNotStartledByTheFirstMoment) {
  const auto heard = std::make_shared<Heard>();
  const WithoutSoundCard ear(noteIn(heard));
  const support::TempFolder folder;
  const std::string sound = folder / "loud.wav";
  support::runShell("ffmpeg -v error -nostdin -f lavfi -i 'aevalsrc=sin(880*PI*t):s=48000:d=2' " +
                    sound);
  manager.volumeChange(10);
  manager.openLocal({{"filepath", sound.c_str()}});
  ASSERT_TRUE(eventually([&] { return heard->us > 500'000; }));
  EXPECT_LT(heard->loudest, INT16_MAX / 5);
}

TEST_F(Watching, MusicShowsItsCoverAndTheFilmAfterItDoesNot) {
  const support::TempFolder folder;
  for (const auto& [name, picture] :
       {std::pair<std::string, std::string>{"a.mp3", "bmp"}, {"b c%20.flac", "png"}}) {
    const std::string music = folder / name;
    support::runShell(
        "ffmpeg -v error -nostdin -f lavfi -i sine=d=9 -f lavfi -i color=red:s=90x90:d=0.04 "
        "-map 0 -map 1 -c:v " +
        picture + " -disposition:v attached_pic '" + music + '\'');
    QWidget* window = manager.playerWC()->window();
    const auto isRed = [&] {
      const QColor middle = window->grab().toImage().pixelColor(window->rect().center());
      return middle.red() > 200 && middle.blue() < 50;
    };
    manager.openLocal({{"filepath", music.c_str()}});
    EXPECT_TRUE(eventually(isRed)) << name;
    manager.openLocal({{"filepath", support::mediaFile({.seconds = 30}).c_str()}});
    ASSERT_TRUE(plays());
    EXPECT_FALSE(isRed());
  }
}

TEST_F(WatchingOnTv, ASignInDuringTheCastOfATrialCastsTheWholeFilm) {
  ASSERT_TRUE(open(kPaidFilm));
  castFilm();
  ASSERT_TRUE(eventually([&] { return cast->isPlaying(); }));
  ASSERT_TRUE(signIn(service.viewers().signIn("Ann", true)));
  EXPECT_TRUE(eventually([&] { return casts() == 2; }));
  cast->view()->stopButton->click();
  signOut();
}

TEST_F(Watching, ARetryGoesOnWhereTheServiceBrokeDown) {
  // No other test has left parts of it on disk, and its clip is the one that is made already.
  constexpr char kFreshFilm[] = "sampleFilm41";
  breaksDownAmidFilm = true;
  ASSERT_TRUE(open(kFreshFilm));
  ASSERT_TRUE(eventually([&] { return page->errorView->isVisible(); }));

  breaksDownAmidFilm = false;
  for (const char* interface : {"/segment/", "/ups/get.json"}) service.restore(interface);
  page->retryPlayBtn->click();
  ASSERT_TRUE(plays(kFreshFilm));
  EXPECT_GE(bar->currentTime(), 8);
}

TEST_F(Watching, AFilmThatBeginsAnewAfterItsAddressesExpiredKeepsTheChosenTracks) {
  create_directories(ownFilms / "film/VIDEO_TS");
  const std::string firstFile = ownFilms / "film/VIDEO_TS/VTS_01_1.VOB";
  const support::TempFolder folder;
  ASSERT_TRUE(WriteWholeFile(folder / "a.srt", "1\n00:00:00,000 --> 00:00:12,000\n██████\n"));
  support::runShell(
      "ffmpeg -v error -nostdin -f lavfi -i color=blue:s=320x180:r=5:d=12 -f lavfi -i sine=d=12 "
      "-i a.srt -i a.srt -map 0 -map 1 -map 1 -map 2 -map 3 -c:s srt -metadata:s:a:0 language=eng "
      "-metadata:s:a:1 language=jpn -metadata:s:s:0 language=fre "
      "-metadata:s:s:1 language=ger -f matroska " +
          firstFile,
      folder.path());
  copy(std::filesystem::path(firstFile), ownFilms / "film/VIDEO_TS/VTS_01_2.VOB");
  addressesExpire = true;
  ASSERT_TRUE(open(idOfOwnFilm()));
  manager.rlDidSelectedSubtitlePath(manager.cbPlayerModel()->subtitles().at(0).url);
  manager.cbSwitchLang("日语");
  ASSERT_TRUE(eventually([&] { return service.requests("/ups/get.json").size() == 2; }));
  addressesExpire = false;
  ASSERT_TRUE(plays());  // before that, a seek would be lost
  seekTo(14);
  EXPECT_EQ(manager.cbSubtitleName(), "法语");
  EXPECT_TRUE(eventually([&] { return showsText(); }));
  EXPECT_TRUE(manager.player()->filmTracks().at(1).isPlaying);
}

TEST_F(Watching, AReplayKeepsThePositionOfAFilmThatWasOpenedByItsName) {
  copy(support::mediaFile({.seconds = 40}), ownFilms / "named.mp4");
  ASSERT_TRUE(eventually([&] { return service.films().find("named") != nullptr; }));
  manager.openNetFile({{"vid", "named"}});
  ASSERT_TRUE(plays());
  seekTo(18);
  for (int times = 0; times < 2; ++times) manager.restartPlayer();
  ASSERT_TRUE(plays());
  EXPECT_GE(bar->currentTime(), 17);
}

TEST_F(Watching, TheNextEpisodeIsAskedForBeforeItIsWantedAndOnlyOnce) {
  const auto awaitRequestAndAnswer = [&](int number) {
    const bool isAsked = eventually([&] { return requestsFor(number) > 0; });
    const double then = bar->currentTime();
    return isAsked && eventually([&] { return bar->currentTime() >= then + 2; });
  };
  ASSERT_TRUE(open(episode(kShortShow, 1)));
  ASSERT_TRUE(eventually([&] { return list->nextVideoParam().has_value(); }));
  EXPECT_EQ(requestsFor(2), 0);
  manager.cbNextPlayParam();  // the pointer is on the button
  ASSERT_TRUE(awaitRequestAndAnswer(2));
  bar->nextBtnClick();
  ASSERT_TRUE(plays(episode(kShortShow, 2)));
  EXPECT_EQ(requestsFor(2), 1);

  seekTo(12);  // 28 s are left
  ASSERT_TRUE(awaitRequestAndAnswer(3));
  manager.seekPlayer(38);
  ASSERT_TRUE(plays(episode(kShortShow, 3)));
  EXPECT_EQ(requestsFor(3), 1);
}

TEST_F(Watching, AClosedWindowForgetsTheNextEpisode) {
  ASSERT_TRUE(open(episode(kShortShow, 1)));
  ASSERT_TRUE(eventually([&] { return list->nextVideoParam().has_value(); }));
  manager.cbNextPlayParam();
  ASSERT_TRUE(eventually([&] { return requestsFor(2) > 0; }));
  manager.playerWC()->window()->close();
  const int64_t before = requestsFor(2);
  ASSERT_TRUE(open(episode(kShortShow, 2)));
  EXPECT_GT(requestsFor(2), before);
}

TEST_F(Watching, EachClickOnNextLeadsOneEpisodeOn) {
  ASSERT_TRUE(open(episode(kLongShow, 1)));
  ASSERT_TRUE(eventually([&] { return list->nextVideoParam().has_value(); }));
  for (int click = 0; click < 3; ++click) bar->nextBtnClick();
  EXPECT_TRUE(plays(episode(kLongShow, 4)));
}

TEST_F(Watching, TheEpisodeThatIsClickedInTheListPlays) {
  ASSERT_TRUE(open(episode(kLongShow, 3)));
  ASSERT_TRUE(eventually([&] { return list->nextVideoParam().has_value(); }));
  bar->listBtnClick();
  const auto buttons = list->tableView->findChildren<QAbstractButton*>();
  const auto five = std::ranges::find(buttons, "5", &QAbstractButton::text);
  ASSERT_NE(five, buttons.end());
  (*five)->click();
  EXPECT_TRUE(plays(episode(kLongShow, 5)));
}

TEST_F(Watching, AShowOpenedAtTheEndOfATabLeadsIntoTheNext) {
  ASSERT_TRUE(open(episode(kLongShow, 60)));
  ASSERT_TRUE(eventually([&] { return list->nextVideoParam().has_value(); }));
  bar->nextBtnClick();
  EXPECT_TRUE(plays(episode(kLongShow, 61)));
}

TEST_F(Watching, TheHistoryFollowsAFilmThatRunsAndOneSeenToItsEndBeginsAnew) {
  const PlayRecordManage* history = PlayRecordManage::sharedInstance();
  ASSERT_TRUE(open(kPlainFilm));
  manager.enginePlayerCurrentTime(manager.player(), 120, 0);
  EXPECT_TRUE(eventually([&] { return history->playlogItemWithVid(kPlainFilm)->point == 120; }));

  manager.playerWC()->window()->close();
  NUVPlayLogItemModel finished = *history->playlogItemWithVid(kPlainFilm);
  finished.point = 20;
  finished.playpercent = 100;
  PlayRecordManage::sharedInstance()->addPlayRecordWithPlayerModel(finished);
  ASSERT_TRUE(open(kPlainFilm));
  EXPECT_LT(bar->currentTime(), 15);
}

TEST_F(Watching, ASeriesInItsSecondLanguageGoesOnWithTheNextEpisodeInThatLanguage) {
  const auto playsInEnglish = [&](int number) {
    return plays(inEnglish(episodeId(kDubbedShow, number)).c_str()) &&
           eventually([&] { return list->nextVideoParam().has_value(); });
  };
  ASSERT_TRUE(open(episode(kDubbedShow, 2)));
  bar->playerLangViewControllerDidSelected(1, "英语");
  ASSERT_TRUE(playsInEnglish(2));
  EXPECT_EQ(list->currentIndex(), 1);
  bar->nextBtnClick();
  ASSERT_TRUE(playsInEnglish(3));
  manager.seekPlayer(38);
  ASSERT_TRUE(playsInEnglish(4));
  EXPECT_EQ(list->currentIndex(), 3);
  EXPECT_EQ(PlayRecordManage::sharedInstance()->playRecordItems().at(0).showSeq, 4);
}

TEST_F(Watching, ALanguageThatOneEpisodeLacksIsPlayedAgainInTheNext) {
  const auto knowsNext = [&] { return list->nextVideoParam().has_value(); };
  ASSERT_TRUE(open(episode(kDubbedShow, 2)));
  QVariantMap answer = manager.player()->upsInfo();
  QVariantMap languages = answer["dvd"].toMap();
  languages["audiolang"] = languages["audiolang"].toList().first(1);
  answer["dvd"] = languages;
  ASSERT_TRUE(open(episode(kDubbedShow, 1)));
  bar->playerLangViewControllerDidSelected(1, "英语");
  ASSERT_TRUE(plays(inEnglish(episodeId(kDubbedShow, 1)).c_str()));
  ASSERT_TRUE(eventually(knowsNext));
  service.script("/ups/get.json",
                 {.body = toString(QVariantMap{{"data", answer}}).toStdString(), .times = 2});
  bar->nextBtnClick();
  ASSERT_TRUE(plays(episode(kDubbedShow, 2)));
  manager.restartPlayer();
  ASSERT_TRUE(plays(episode(kDubbedShow, 2)));
  ASSERT_TRUE(eventually(knowsNext));
  bar->nextBtnClick();
  EXPECT_TRUE(plays(inEnglish(episodeId(kDubbedShow, 3)).c_str()));
}

TEST_F(Watching, AnEpisodeThatIsAddedWhileTheLastOnePlaysFollowsIt) {
  create_directory(ownFilms / "Show");
  const auto add = [&](const char* name) {
    copy(support::mediaFile({.seconds = 40}), ownFilms / "Show" / name);
  };
  const auto knowsNext = [&] { return list->nextVideoParam().has_value(); };
  for (const char* name : {"1.mp4", "2.mp4"}) add(name);
  ASSERT_TRUE(open(ownShow("show", 2).videos[1].id.c_str()));
  add("3.mp4");
  const service::Title three = ownShow("show", 3);
  manager.cbNextPlayParam();  // the pointer comes to the button
  ASSERT_TRUE(eventually(knowsNext));
  bar->nextBtnClick();
  ASSERT_TRUE(plays(three.videos[2].id.c_str()));

  add("4.mp4");
  const service::Title four = ownShow("show", 4);
  seekTo(15);
  ASSERT_TRUE(eventually(knowsNext));
  manager.seekPlayer(38);
  EXPECT_TRUE(plays(four.videos[3].id.c_str()));
}

TEST_F(Watching, TheNextButtonLeadsPastAnEpisodeThatFailed) {
  ASSERT_TRUE(open(episode(kShortShow, 1)));
  ASSERT_TRUE(eventually([&] { return list->nextVideoParam().has_value(); }));
  service.script("/ups/get.json", {.status = 503});
  bar->nextBtnClick();
  ASSERT_TRUE(eventually([&] { return page->errorView->isVisible(); }));
  service.restore("/ups/get.json");
  bar->nextBtnClick();
  EXPECT_TRUE(plays(episode(kShortShow, 3)));
}

TEST_F(Watching, ALockedFilmPlaysAfterItsPasswordWhichNoLogHolds) {
  const auto log = std::make_shared<RollingFileLogger>(RollingFileLogger::Options{
      .folder = QString::fromStdString(FolderPath(ProductFolder::kLog))});
  AppLog::addLogger(log);
  manager.openNetFile({{"vid", kLockedFilm}});
  for (const char* password : {"open sesame", kPassword}) {
    ASSERT_TRUE(eventually([&] { return page->passwordView->isVisible(); }));
    EXPECT_TRUE(eventually([&] {
      return !manager.playerWC()->playerTitleViewController()->titleShow->text().isEmpty();
    })) << "the page names no film";
    page->passwordTextField->setText(password);
    page->enterPlay();
  }
  EXPECT_TRUE(plays(kLockedFilm));
  const QPointer engine = manager.player();
  QTest::keyClick(manager.playerWC()->window()->windowHandle(), Qt::Key_Return);
  EXPECT_EQ(manager.player(), engine) << "the hidden field still takes keys";
  const std::string text =
      ReadWholeFile(log->sortedLogFilePaths().value(0).toStdString()).value_or("");
  EXPECT_THAT(text, testing::HasSubstr("playvid"));
  EXPECT_THAT(text, testing::Not(testing::HasSubstr("sesame")));
}

TEST_F(Watching, ATrialEndsWithTheOffer) {
  ASSERT_TRUE(open(kPaidFilm));
  manager.seekPlayer(kTrialSeconds + 5);
  EXPECT_TRUE(eventually([&] { return page->openVipBtn->isVisible(); }));
}

TEST_F(Watching, ATrialWithoutTimeIsNoneAndTheNextEpisodeFollows) {
  ASSERT_TRUE(open(episode(kShortShow, 2)));
  QVariantMap answer = manager.player()->upsInfo();
  answer["trial"] = QVariantMap{{"time", 0}};
  service.script("/ups/get.json",
                 {.body = toString(QVariantMap{{"data", answer}}).toStdString(), .times = 1});
  manager.restartPlayer();
  ASSERT_TRUE(plays(episode(kShortShow, 2)));
  manager.seekPlayer(38);
  EXPECT_TRUE(plays(episode(kShortShow, 3)));
}

TEST_F(Watching, ASwitchKeepsThePositionAndOneThatFailsRestoresTheButton) {
  ASSERT_TRUE(open(kFilm));
  seekTo(12);
  const auto says = [&](const QString& text) {
    return eventually([&] { return bar->playMessageView->showtext() == text; });
  };
  bar->mediaResolutionDidSelected(0, "hd2");
  EXPECT_TRUE(says("正在切换到超清 720P，请稍后..."));
  EXPECT_FALSE(bar->mediaResolutionDidSelected(0, "flv"));
  ASSERT_TRUE(says("提醒您已经切换到超清 720P"));
  EXPECT_EQ(bar->resolutionButton->text(), "超清");
  EXPECT_GE(bar->currentTime(), 12);

  service.script("/ups/get.json", {.status = 503});
  bar->playerLangViewControllerDidSelected(1, "英语");
  ASSERT_TRUE(says("提醒您语种切换失败，请稍后重试"));
  EXPECT_EQ(bar->langButton->text(), "国语");
}

TEST_F(Watching, AQualityChosenJustBeforeTheNextEpisodeCountsThere) {
  ASSERT_TRUE(open(episode(kShortShow, 1)));
  ASSERT_TRUE(eventually([&] { return list->nextVideoParam().has_value(); }));
  bar->mediaResolutionDidSelected(0, "hd2");
  bar->nextBtnClick();
  ASSERT_TRUE(plays(episode(kShortShow, 2)));
  EXPECT_EQ(manager.player()->quality(), "hd2");
}

TEST_F(Watching, AReplayKeepsTheLanguageThatTheViewerHasChosen) {
  manager.openNetFile({{"vid", kFilm}, {"langcode", "guoyu"}});
  ASSERT_TRUE(plays());
  bar->playerLangViewControllerDidSelected(1, "英语");
  ASSERT_TRUE(eventually([&] {
    return manager.player()->state() == kStateVideoPlaying && manager.player()->langcode() == "en";
  }));
  EXPECT_EQ(manager.cbSubtitleName(), "字幕");
  manager.restartPlayer();
  ASSERT_TRUE(plays());
  EXPECT_EQ(manager.player()->langcode(), "en");
}

TEST_F(Watching, AShowGoesOnWithTheEpisodeThatWasWatchedLast) {
  const QVariantMap show{{"vid", kShortShow}, {"type", "showid"}};
  ASSERT_TRUE(open(episode(kShortShow, 2)));
  seekTo(18);
  manager.playerWC()->window()->close();
  manager.openNetFile(show);
  ASSERT_TRUE(plays(episode(kShortShow, 2)));
  EXPECT_GE(bar->currentTime(), 17);

  const QPointer engine = manager.player();
  manager.openNetFile(show);
  EXPECT_EQ(manager.player(), engine) << "it plays already";
}

TEST_F(Watching, TheNextEpisodeHasBegunWithItsFirstPicture) {
  const auto closeAtFirstPicture = [&] {
    ASSERT_TRUE(eventually([&] {
      return manager.player()->state() == kStateVideoPlaying &&
             manager.player()->vid() == episode(kShortShow, 3);
    }));
    manager.playerWC()->window()->close();
  };
  const QVariantMap show{{"vid", kShortShow}, {"type", "showid"}};
  ASSERT_TRUE(open(episode(kShortShow, 2)));
  ASSERT_TRUE(eventually([&] { return list->nextVideoParam().has_value(); }));
  manager.seekPlayer(37);
  closeAtFirstPicture();
  manager.openNetFile(show);
  ASSERT_EQ(manager.player()->vid(), episode(kShortShow, 3));
  ASSERT_TRUE(plays());

  seekTo(18);
  manager.playerWC()->window()->close();
  manager.openNetFile(show);
  closeAtFirstPicture();
  EXPECT_GE(PlayRecordManage::sharedInstance()->playlogItemWithShowid(kShortShow)->point, 18);
}

TEST_F(Watching, AShowWhoseFolderWasRenamedGoesOnWhereItStoppedAndStandsOnceInTheHistory) {
  create_directory(ownFilms / "old film");
  for (const char* name : {"old film/1.mp4", "old film/2.mp4", "old film/3.mp4"})
    copy(support::mediaFile({.seconds = 40}), ownFilms / name);
  const service::Title before = ownShow("old film", 3);
  ASSERT_TRUE(open(before.videos[1].id.c_str()));
  seekTo(18);
  manager.playerWC()->window()->close();

  rename(ownFilms / "old film", ownFilms / "new film");
  const service::Title after = ownShow("new film", 3);
  ASSERT_NE(after.id, before.id);
  manager.openNetFile({{"vid", after.id.c_str()}, {"type", "showid"}});
  ASSERT_TRUE(plays(after.videos[1].id.c_str()));
  EXPECT_GE(bar->currentTime(), 17);
  EXPECT_EQ(PlayRecordManage::sharedInstance()->playRecordItems().size(), 1);
}

TEST_F(Watching, AShowWhoseLastEpisodeHasBeenDeletedStartsAnew) {
  NUVPlayLogItemModel deleted;
  deleted.videoid = "deleted";
  deleted.showid = kShortShow;
  deleted.showName = "Show";
  deleted.tp = 1;
  PlayRecordManage::sharedInstance()->addPlayRecordWithPlayerModel(deleted);
  manager.openNetFile({{"vid", kShortShow}, {"type", "showid"}});
  EXPECT_TRUE(plays(episode(kShortShow, 1)));
}

TEST_F(Watching, AShowOffersAllItsEpisodesForDownloadWhileItStillLoads) {
  QVariant request;
  kit::Notifications::observe(commands::kDownloadVideo, &manager,
                              [&](const QVariant& video) { request = video; });
  manager.openNetFile({{"vid", kVarietyShow}, {"type", "showid"}});
  manager.tbDownload();
  ASSERT_TRUE(eventually([&] { return request.isValid(); }));
  EXPECT_EQ(request.toMap()["showid"].toString(), kVarietyShow);
}

TEST_F(Watching, AFilmGoesOnInTheLanguageThatWasWatchedLast) {
  ASSERT_TRUE(open(kFilm));
  bar->playerLangViewControllerDidSelected(1, "英语");
  const auto playsInEnglish = [&] {
    return eventually([&] {
      const MXEnginePlayer* engine = manager.player();
      return engine && engine->state() == kStateVideoPlaying && engine->langcode() == "en";
    });
  };
  ASSERT_TRUE(playsInEnglish());
  seekTo(18);
  manager.playerWC()->window()->close();
  PlayRecordManage::sharedInstance()->loadRecordHistoryFromLocal();
  manager.openNetFile({{"vid", kFilm}});
  ASSERT_TRUE(playsInEnglish());
  ASSERT_TRUE(eventually([&] { return bar->currentTime() >= 1; }));
  EXPECT_GE(bar->currentTime(), 17);
  EXPECT_EQ(std::ranges::count_if(PlayRecordManage::sharedInstance()->playRecordItems(),
                                  [](auto& item) { return item.videoid.startsWith(kFilm); }),
            1);
}

TEST_F(Watching, OfFiftyQuickRequestsTheLastPlaysAndLeadsOverTheTabsEnd) {
  for (int number = 11; number <= 60; ++number) {
    manager.openNetFile({{"vid", episode(kLongShow, number)}});
    QTest::qWait(number % 7 * 8);
    ASSERT_TRUE(page->isHidden());
  }
  ASSERT_TRUE(plays(episode(kLongShow, 60)));
  EXPECT_TRUE(manager.findChildren<QObject*>(Qt::FindDirectChildrenOnly).isEmpty())
      << "engines left";
  ASSERT_TRUE(eventually([&] { return list->nextVideoParam().has_value(); }));
  EXPECT_EQ(list->navVC->tabCountNumber(), 3);
  manager.playerWC()->workTypeChange(0);
  bar->listBtnClick();
  EXPECT_FALSE(list->tableView->rowView(9)->visibleRegion().isEmpty()) << "the playing episode";

  manager.playerWC()->playerRootLayerController()->showControlViews();
  QTest::mouseClick(bar->window()->windowHandle(), Qt::LeftButton, {},
                    bar->nextBtn->mapTo(bar->window(), bar->nextBtn->rect().center()));
  EXPECT_TRUE(plays(episode(kLongShow, 61)));
  EXPECT_EQ(list->navVC->selectedTabNumber(), 2);
}

TEST_F(Watching, APlaylistPlaysOnAndALateAnswerForAShowChangesNothing) {
  list->dataSourceType = data_sources::kShow;
  list->loadShowVideos(kLongShow, 0);
  manager.openNetFile({{"vid", "sampleFilm33"}, {"fid", kPlaylist}});
  list->reset();
  ASSERT_TRUE(eventually([&] { return list->numuerOfTotalPage() > 0; }));
  EXPECT_EQ(list->numuerOfTotalPage(), 6);
  EXPECT_EQ(list->nextVideoParam().value_or(QVariantMap()).value("vid"), "sampleFilm34");

  ASSERT_TRUE(plays("sampleFilm33"));
  manager.cbSubtitleSwitchDidChanged(false);
  service.films().find("sampleFilm35");  // making it could outlast the client's patience
  bar->listBtnClick();
  const QWidget* row = list->tableView->rowView(2);
  QTest::mouseClick(list->window()->windowHandle(), Qt::LeftButton, {},
                    row->mapTo(list->window(), row->rect().center()));
  EXPECT_TRUE(plays("sampleFilm35"));
  EXPECT_TRUE(list->isVisible());
  EXPECT_FALSE(manager.cbPlayerModel()->playParam.contains(kSubtitlesOff)) << "of another film";
}

TEST_F(Watching, EachPlayHasAStartAndAnEndRecordAndTheNextEpisodeTheChainsId) {
  const QObject listening;
  QStringList records;
  const auto note = [&](const QVariantMap& event) {
    const QVariantMap play = event["args"].toMap();
    if (!play.contains("play_codes")) return;
    records << QStringList{event["event_id"].toString(), event["arg1"].toString().right(2),
                           play.contains("LUCSessionID") ? "chained" : "chosen"}
                   .join(' ');
  };
  QObject::connect(ZTAnalytics::getInstance()->getDefaultTracker(), &ZTTracker::sent, &listening,
                   note);
  ASSERT_TRUE(open(episode(kShortShow, 1)));
  ASSERT_TRUE(eventually([&] { return list->nextVideoParam().has_value(); }));
  manager.seekPlayer(39);
  ASSERT_TRUE(plays(episode(kShortShow, 2)));
  manager.stopPlayer();
  EXPECT_EQ(records.join(", ").toStdString(),
            "12002 e1 chosen, 12003 e1 chosen, 12002 e2 chained, 12003 e2 chained");
}

TEST_F(Watching, APlayThatBeganWithAnAdvertisementHasAnEndRecordToo) {
  ASSERT_TRUE(open(kPlainFilm));
  const QObject listening;
  int ends = 0;
  QObject::connect(ZTAnalytics::getInstance()->getDefaultTracker(), &ZTTracker::sent, &listening,
                   [&](const QVariantMap& event) { ends += event["event_id"] == "12003"; });
  const auto tell = [&](const QString& from, const QString& to) {
    manager.enginePlayerPlayerStateSwitchTo(manager.player(), to, from, {});
  };
  tell(kStatePrepared, kStateAdvPlaying);
  tell(kStateAdvPlaying, kStateVideoPlaying);
  manager.stopPlayer();
  EXPECT_EQ(ends, 1);
}

TEST_F(Watching, TheServiceIsToldThePosition) {
  ASSERT_TRUE(open(kPlainFilm));
  bar->progressSeekToDouble(0.5);
  EXPECT_TRUE(eventually([&] {
    return std::ranges::any_of(service.requests("/playlog/open/push.json"), [](const auto& push) {
      return (push.target + push.body).find("po=20000") != std::string::npos;
    });
  }));
}

TEST_F(Watching, TheDownloadsOfAShowPlayOneAfterTheOther) {
  const support::TempFolder folder;
  QVariantList videos;
  for (const char* name : {"one.mp4", "unfinished.mp4", "three.mp4"}) {
    std::filesystem::copy(support::mediaFile({.seconds = 30}), folder / name);
    videos << QVariantMap{{"filepath", (folder / name).c_str()},
                          {"state", videos.size() == 1 ? "暂停" : "完成"}};
  }
  NUVFileHelper::archiveObjectToApplicationSupport(
      QVariantList{QVariantMap{{"showid", "show"}, {"videos", videos}}}, "taskjson");
  manager.openLocal({{data_sources::kKey, data_sources::kDownloads},
                     {"showid", "show"},
                     {"filepath", (folder / "one.mp4").c_str()}});
  ASSERT_TRUE(plays());
  EXPECT_FALSE(bar->listButton->isHidden());
  manager.seekPlayer(29);
  EXPECT_TRUE(eventually([&] { return list->window()->windowTitle() == "three[本地]"; }));
  EXPECT_TRUE(plays());
}

TEST_F(Watching, DeletedDownloadsLeaveTheListAndAreNotPlayedNext) {
  const support::TempFolder folder;
  const auto keep = [&](const std::vector<const char*>& names) {
    QVariantList videos;
    for (const char* name : names) {
      videos << QVariantMap{
          {"filepath", (folder / name).c_str()}, {"state", "完成"}, {"seq", QString(name).left(1)}};
    }
    NUVFileHelper::archiveObjectToApplicationSupport(
        QVariantList{QVariantMap{{"showid", "show"}, {"videos", videos}}}, "taskjson");
    NUVNotification::syncPostNotify(commands::kDownloadsChanged);
  };
  const auto next = [&] {
    return lastPathComponent(
        list->nextVideoParam().value_or(QVariantMap()).value("filepath").toString());
  };
  for (const char* name : {"1.mp4", "2.mp4", "3.mp4", "4.mp4", "5.mp4"})
    std::filesystem::copy(support::mediaFile({.seconds = 30}), folder / name);
  ASSERT_TRUE(
      WriteWholeFile(folder / "2.0.words.srt", "1\n00:00:00,000 --> 00:00:30,000\nwords\n"));
  keep({"1.mp4", "2.mp4", "3.mp4", "4.mp4"});
  manager.openLocal({{data_sources::kKey, data_sources::kDownloads},
                     {"showid", "show"},
                     {"filepath", (folder / "2.mp4").c_str()}});
  ASSERT_TRUE(plays());
  EXPECT_TRUE(manager.cbShowSubtitlesButton());
  EXPECT_TRUE(manager.cbSubtitleOn());
  EXPECT_EQ(manager.cbSubtitleName(), "words.srt");
  manager.rlDidSelectedSubtitlePath((folder / "2.0.words.srt").c_str());
  manager.restartPlayer();
  EXPECT_EQ(manager.cbSubtitleName(), "words.srt");
  ASSERT_TRUE(plays());

  std::filesystem::remove(folder / "3.mp4");  // by another program
  EXPECT_EQ(next(), "4.mp4");
  keep({"1.mp4", "2.mp4", "4.mp4", "5.mp4"});
  EXPECT_EQ(list->numuerOfTotalPage(), 4);
  keep({"1.mp4", "5.mp4"});  // without the one that plays
  EXPECT_EQ(next(), "5.mp4");
  manager.cbPlayNext(false);
  ASSERT_TRUE(plays());
  EXPECT_EQ(list->numuerOfTotalPage(), 2);
}

TEST_F(Watching, OnlyAnOnlineFilmThatBringsSubtitlesOffersTheirSwitch) {
  ASSERT_TRUE(open(kFilm));
  EXPECT_TRUE(manager.cbShowSubtitlesButton());
  EXPECT_TRUE(manager.cbSubtitleOn());
  EXPECT_EQ(manager.cbSubtitleName(), "字幕");
  ASSERT_TRUE(open(kPlainFilm));
  EXPECT_FALSE(manager.cbShowSubtitlesButton());
}

TEST_F(Watching, AFileShowsTheSubtitlesBesideItAndNotThoseOfAnotherFileOfItsName) {
  const support::TempFolder folders[2];
  for (const int i : {0, 1}) {
    std::filesystem::copy(support::mediaFile({.seconds = 30 - i}), folders[i] / "a [1].mp4");
  }
  for (const char* name : {"a [1].2.srt", "a [1].de.srt", "a [1].srt"})
    ASSERT_TRUE(WriteWholeFile(folders[0] / name, "1\n00:00:00,000 --> 00:00:09,000\nText\n"));
  for (const char* name : {"a [1].2.mp4", "a [1].nfo", "a [1].jpg"})
    ASSERT_TRUE(WriteWholeFile(folders[0] / name, ""));
  ASSERT_TRUE(WriteWholeFile(folders[0] / "chosen.ass", "[Script Info]\n"));
  const auto open = [&](int i) {
    manager.openLocal({{"filepath", (folders[i] / "a [1].mp4").c_str()}});
    return manager.cbSubtitleName();
  };
  EXPECT_EQ(open(0), "a [1].srt");
  manager.rlDidSelectedSubtitlePath((folders[0] / "chosen.ass").c_str());
  manager.cbSubtitleDelayTimeChanged(2);
  EXPECT_EQ(open(1), "");
  EXPECT_EQ(manager.cbSubtitleDelayTime(), 0);
  EXPECT_EQ(open(0), "chosen.ass");
  EXPECT_EQ(manager.cbSubtitleDelayTime(), 2);
}

class OwnFilm : public Watching, public testing::WithParamInterface<const char*> {};
INSTANTIATE_TEST_SUITE_P(, OwnFilm,
                         testing::Values("opened", "of the service", "in several files"));

TEST_P(OwnFilm, ShowsItsOwnSubtitlesAndRemembersWhichTracksWereChosen) {
  const bool isOpened = GetParam() == std::string_view("opened");
  const bool isDisc = GetParam() == std::string_view("in several files");
  create_directories(ownFilms / "film/VIDEO_TS");
  const std::string film = ownFilms / (isDisc ? "film/VIDEO_TS/VTS_01_1.VOB" : "film.mkv");
  const support::TempFolder folder;
  for (const char* name : {"a.srt", "b.srt"})
    ASSERT_TRUE(WriteWholeFile(folder / name, "1\n00:00:00,000 --> 00:00:29,000\n██████\n"));
  // With a title of its own, as the service knows a film again by its content.
  support::runShell(
      "ffmpeg -v error -nostdin -f lavfi -i color=blue:s=320x180:r=5:d=30 -f lavfi -i sine=d=30 "
      "-i a.srt -i b.srt -map 0 -map 1 -map 1 -map 2 -map 3 -c:s srt "
      "-metadata:s:a:0 language=eng -metadata:s:a:1 language=jpn -metadata:s:s:0 language=fre "
      "-metadata:s:s:1 language=ger -disposition:a:0 0 -disposition:a:1 default "
      "-disposition:s:0 0 -disposition:s:1 forced -f matroska -metadata title='" +
          std::string(GetParam()) + "' " + film,
      folder.path());
  if (isDisc) copy(std::filesystem::path(film), ownFilms / "film/VIDEO_TS/VTS_01_2.VOB");
  const QString id = idOfOwnFilm();
  const auto opens = [&] {
    manager.stopPlayer();
    isOpened ? manager.openLocal({{"filepath", film.c_str()}}) : manager.openNetFile({{"vid", id}});
    return plays();
  };
  const auto playsSound = [&](size_t number) {
    return eventually([&] { return manager.player()->filmTracks().at(number).isPlaying; });
  };

  ASSERT_TRUE(opens());
  EXPECT_EQ(manager.cbSubtitleName(), "德语");
  EXPECT_TRUE(eventually([&] { return showsText(); }));
  EXPECT_FALSE(bar->langButton->isHidden());
  EXPECT_EQ(bar->langButton->text(), "日语");
  EXPECT_TRUE(playsSound(1));

  manager.cbSwitchLang("英语");
  EXPECT_TRUE(playsSound(0));
  const QList<OfferedSubtitle> offered = manager.cbPlayerModel()->subtitles();
  ASSERT_EQ(offered.size(), 2);
  manager.rlDidSelectedSubtitlePath(offered[0].url);
  manager.cbSubtitleDelayTimeChanged(0.5);
  ASSERT_TRUE(opens());
  EXPECT_EQ(manager.cbSubtitleName(), "法语");
  EXPECT_EQ(manager.cbSubtitleDelayTime(), 0.5);
  EXPECT_EQ(bar->langButton->text(), "英语");
  EXPECT_TRUE(playsSound(0));
  EXPECT_TRUE(eventually([&] { return showsText(); }));

  if (isDisc) {
    seekTo(32);  // into its second file
    EXPECT_TRUE(playsSound(0));
    EXPECT_TRUE(eventually([&] { return showsText(); }));
  }

  manager.cbSubtitleSwitchDidChanged(false);
  ASSERT_TRUE(opens());
  EXPECT_FALSE(manager.cbSubtitleOn());
  EXPECT_FALSE(showsText());
  manager.cbSubtitleSwitchDidChanged(true);
  EXPECT_TRUE(eventually([&] { return showsText(); }));
}

TEST_F(Watching, TheNextOwnEpisodePlaysTheLanguageThatWasChosen) {
  const auto episodeIn = [](const std::string& first, const std::string& second) {
    return support::mediaFile({.seconds = 30,
                               .container = "mkv",
                               .more = "-map 0 -map 1 -map 1 -metadata:s:a:0 language=" + first +
                                       " -metadata:s:a:1 language=" + second});
  };
  create_directory(ownFilms / "Show");
  copy(episodeIn("eng", "jpn"), ownFilms / "Show/1.mkv");
  copy(episodeIn("fre", "eng"), ownFilms / "Show/2.mkv");
  copy(episodeIn("ger", "jpn -metadata:s:a:1 title=Stereo"), ownFilms / "Show/3.mkv");
  const auto catalogue = service.films().catalogue();
  const auto& episodes = catalogue->search("show").at(0).title.videos;
  ASSERT_TRUE(open(episodes.at(0).id.c_str()));
  manager.cbSwitchLang("日语");
  manager.playerWC()->window()->close();
  ASSERT_TRUE(open(episodes.at(0).id.c_str()));  // on another day
  for (const auto& [number, language, track] : {std::tuple(1, "法语", 0), {2, "日语", 1}}) {
    ASSERT_TRUE(eventually([&] { return list->nextVideoParam().has_value(); }));
    manager.cbPlayNext(false);
    ASSERT_TRUE(plays(episodes.at(number).id.c_str()));
    EXPECT_TRUE(bar->langButton->text().startsWith(language));
    EXPECT_TRUE(eventually([&] { return manager.player()->filmTracks().at(track).isPlaying; }));
  }
}

TEST_F(Watching, ChosenSubtitlesHoldForTheNextEpisodeAndTheNextTime) {
  create_directory(ownFilms / "Show");
  const std::string text = "1\n00:00:00,000 --> 00:00:30,000\nwords\n";
  const support::TempFolder folder;
  ASSERT_TRUE(WriteWholeFile(folder / "a.srt", text));
  for (const char* name : {"1.mkv", "3.mkv"}) {
    const std::string film = ownFilms / "Show" / name;
    support::runShell("ffmpeg -v error -nostdin -i " +
                          support::mediaFile({.seconds = 30}).string() +
                          " -i a.srt -i a.srt -map 0 -map 1 -map 2 -c copy "
                          "-metadata:s:s:0 language=eng -metadata:s:s:1 language=fre " +
                          film,
                      folder.path());
  }
  copy(support::mediaFile({.seconds = 30}), ownFilms / "Show/2.mp4");
  for (const char* name : {"2.en.srt", "2.fr.srt"})
    ASSERT_TRUE(WriteWholeFile(ownFilms / "Show" / name, text));
  const auto catalogue = service.films().catalogue();
  const auto& episodes = catalogue->search("show").at(0).title.videos;
  const auto playsNext = [&](size_t number) {
    if (!eventually([&] { return list->nextVideoParam().has_value(); })) return false;
    manager.cbPlayNext(false);
    return plays(episodes.at(number).id.c_str());
  };

  ASSERT_TRUE(open(episodes.at(0).id.c_str()));
  manager.rlDidSelectedSubtitlePath(manager.cbPlayerModel()->subtitles().at(1).url);
  EXPECT_EQ(manager.cbSubtitleName(), "法语");
  ASSERT_TRUE(playsNext(1));
  EXPECT_EQ(manager.cbSubtitleName(), "2.fr.srt");
  EXPECT_TRUE(manager.cbSubtitleOn());
  manager.cbSubtitleSwitchDidChanged(false);
  ASSERT_TRUE(playsNext(2));
  EXPECT_EQ(manager.cbSubtitleName(), "法语");
  EXPECT_FALSE(manager.cbSubtitleOn());

  ASSERT_TRUE(open(episodes.at(1).id.c_str()));
  EXPECT_EQ(manager.cbSubtitleName(), "2.fr.srt");
  EXPECT_FALSE(manager.cbSubtitleOn());
}

TEST_F(Watching, DroppedFilmsKeepTheirOwnSubtitlesAndDelay) {
  kit::Notifications::observe(commands::kPlayLocalVideo, &manager,
                              [&](const QVariant& request) { manager.openLocal(request.toMap()); });
  const support::TempFolder folders[2];
  const char* const names[] = {"100% a%41.mp4", "OTHER.MP4"};
  for (const int i : {0, 1}) {
    std::filesystem::copy(support::mediaFile({.seconds = 30}), folders[i] / names[i]);
    ASSERT_TRUE(WriteWholeFile(folders[i] / "b 100%.ASS",
                               std::string("[Script Info]\nTitle: ") + names[i]));
    drop(folders[i] / names[i]);
    QCoreApplication::processEvents();
    ASSERT_TRUE(plays());
    drop(folders[i] / "b 100%.ASS");
    manager.cbSubtitleDelayTimeChanged(1.5f + float(i));
  }
  manager.openLocal({{"filepath", (folders[0] / names[0]).c_str()}});
  EXPECT_EQ(manager.playerWC()->window()->windowTitle(), "100% a%41[本地]");
  EXPECT_EQ(manager.cbSubtitleName(), "b 100%.ASS");
  EXPECT_EQ(manager.cbSubtitleDelayTime(), 1.5f);
  const QString copy =
      NUVLocalFilePlayHelper::subtitlesPathForFilePath((folders[0] / names[0]).c_str());
  EXPECT_THAT(ReadWholeFile(copy.toStdString()).value_or(""), testing::EndsWith(names[0]));
}

}  // namespace
