// The page with the real daemon and the local service.

#include "app/DownloadCenter/download_page/download_page.h"

#include <gmock/gmock.h>

#include <QDialog>
#include <QDir>
#include <QJsonDocument>
#include <QPushButton>
#include <QTest>

#include <csignal>

#include "app/ComponentCenter/controls/custom_button.h"
#include "app/ComponentCenter/controls/text_views.h"
#include "app/ComponentCenter/network/open_api_plugin.h"
#include "app/DownloadCenter/download_manager/download_manager.h"
#include "app/DownloadCenter/download_manager/download_window.h"
#include "app/DownloadCenter/download_page/download_folders.h"
#include "app/DownloadCenter/facade/controller_wrap.h"
#include "app/DownloadCenter/task_cells/episode_window.h"
#include "app/DownloadCenter/task_cells/task_cell.h"
#include "app/DownloadCenter/task_cells/task_collection.h"
#include "app/NUVNotification/commands.h"
#include "app/PlayCenter/views/episode_button.h"
#include "app/UserCenter/session/user_manager.h"
#include "common/osal/product_folders.h"
#include "common/osal/whole_file.h"
#include "service/local_service.h"
#include "tests/support/full_disk.h"
#include "tests/support/http_server.h"
#include "tests/support/shell.h"
#include "tests/support/temp_folder.h"

namespace {

using namespace std::chrono_literals;
using namespace task_states;
namespace samples = service::samples;
using Page = MediaDownloadViewController;

// Runs the event loop while it polls, for up to 60 s, so timers and the daemon's events go on. On
// a timeout it returns from the enclosing function, which must therefore return void; called from
// a helper, it does not end the test itself.
#define AWAIT(condition) ASSERT_TRUE(QTest::qWaitFor([&] { return bool(condition); }, 60000))

QString episode(int number) { return samples::episodeId(samples::kShortShow, number).c_str(); }

std::filesystem::path working(const char* name) {
  return FolderPath(ProductFolder::kWorking) / name;
}

// The number changes with each new daemon, so a test that wants the old one must read it before
// the restart.
pid_t daemonId() { return std::stoi(ReadWholeFile(working("childPid")).value()); }

// The daemon's own list of tasks. A file that is absent or caught half-written gives an empty map,
// so the function can be polled in AWAIT.
QVariantMap store() {
  const std::string text = ReadWholeFile(working("dlc.json")).value_or("");
  return QJsonDocument::fromJson(text.c_str()).toVariant().toMap();
}

QStringList segmentFiles() { return QDir(download_folders::segments()).entryList(QDir::Files); }

void click(QWidget* button) { QTest::mouseClick(button, Qt::LeftButton); }

// Deleting takes the film from the disk, so the viewer is asked.
void clickAndConfirm(QWidget* button) {
  // The question must be open without a nested event loop by the time the click returns, or the
  // lines below would not be reached while it shows.
  click(button);
  QWidget* question = QApplication::activeModalWidget();
  // The button may sit in a window that is modal itself, such as the episode window, so that
  // window does not count as the question.
  ASSERT_TRUE(question && question != button->window());
  // The first button is taken for the one that agrees.
  click(question->findChildren<QPushButton*>().at(0));
}

class Downloads : public testing::Test {
 protected:
  Downloads() {
    // The counter is static and would carry over from the test before.
    DlControllerWrap::restart_count = 0;
    EXPECT_TRUE(WriteWholeFile(working("pid"), std::to_string(getpid())));
    mService.films().find(samples::kFilm);
    // Both observers are in place before the page is built, so nothing that its construction posts
    // is missed.
    kit::Notifications::observe(
        commands::kShowDownloadTaskNum, &mContext,
        [this](const QVariant& badge) { mBadges << badge.toMap()["num"].toInt(); });
    kit::Notifications::observe(commands::kPlayLocalVideo, &mContext,
                                [this](const QVariant& request) { mPlayed = request.toMap(); });
    mPage.emplace();
  }

  // Each as a task of its own.
  static void add(const QStringList& vids, QVariantMap request = {{"type", "videoid"}}) {
    // The request is taken by value and completed here. A caller that passes its own map replaces
    // the default type as well, as the test with the playlist ids does.
    QVariantList videos;
    for (const QString& vid : vids) videos << QVariantMap{{"vid", vid}, {"episode", 1}};
    request["vidArray"] = videos;
    NUVNotification::syncPostNotify(commands::kDownloadVideosArray, request);
  }
  // Returns when each has some of its segments, and the service holds back the rest.
  void addAndCatchRunning(const QStringList& vids) {
    // Two steps: 1.5 s an answer is slow enough to catch the videos halfway, and once each has
    // progress, 10 min outlasts any AWAIT, so nothing finishes until the test restores the path.
    mService.script("/media/", {.delay = 1500ms});
    add(vids);
    AWAIT(std::ranges::count_if(mPage->videoArray, [](const VideoPtr& video) {
            return video->state == kDownloading && video->oldprogress.toInt() > 0;
          }) == vids.size());
    mService.script("/media/", {.delay = 10min});
  }
  // Counts rows, not videos: a row with three finished episodes counts once.
  qsizetype count(const QString& state) const {
    return std::ranges::count(mPage->taskArray(), state, &DownloadTaskItem::taskState);
  }
  TaskCollectionViewItem* cell(int index) const {
    return mPage->downloadTaskCollection->cells().at(index);
  }

  // Members are destroyed in reverse order. The page stands last, so it ends its daemon while the
  // home folder, the service and its address are still there.
  const support::TempHome mHome;
  service::LocalService mService;
  const support::ScopedVariable mAddress{"MIRVO_SERVICE", mService.baseAddress()};
  QObject mContext;
  QList<int> mBadges;
  QVariantMap mPlayed;
  std::optional<Page> mPage;
};

TEST_F(Downloads, PickedEpisodesBecomeOneRowAndPlayWhenFinished) {
  DownloadManager manager;
  // Picked out of order on purpose: the row must list them as 1, 2, 3 all the same.
  for (const int number : {3, 1, 2}) {
    // Without the reset, the AWAIT below would be content with the window of the round before.
    manager.downloadWnd.reset();
    manager.downloadVideo({{"showid", samples::kShortShow}});
    AWAIT(manager.downloadWnd);
    click(manager.downloadWnd->downloadCellViewDic[0]->downloadShowBtn()[number - 1]);
    click(manager.downloadWnd->downloadBtn);
  }
  // Three videos but one finished row show that the episodes were joined. The last badge of 0
  // tells that the daemon has nothing left to do.
  AWAIT(mPage->videoArray.size() == 3 && count(kFinished) == 1 && mBadges.last() == 0);
  // More than one video was counted at some moment, so the badge did not just switch between 0 and
  // 1.
  EXPECT_GT(std::ranges::max(mBadges), 1);
  EXPECT_EQ(cell(0)->currentDownloadedEpisodeLabel->text(), "3/3");

  // A copy of the list, so that the path of the deleted episode can still be read below.
  const VideoList videos = mPage->taskArray().at(0)->videos;
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(videos[i]->seq, QString::number(i + 1));
    // tail starts at byte 35 and so leaves out the 34 bytes that stand before the film itself.
    // 1000 packets in 40 s are 25 a second; a segment lost in the merge would lower the number.
    const std::string packets =
        support::runShell("tail -c +35 '" + videos[i]->file_path.toStdString() +
                              "' >film && ffprobe -v error "
                              "-select_streams v -count_packets -show_entries "
                              "stream=width,nb_read_packets -of csv=p=0 film",
                          mHome.path());
    EXPECT_EQ(packets, "1024,1000\n");  // 40 s in "hd2"
  }
  click(cell(0)->shadowView);
  ASSERT_TRUE(mPage->showWndControl);
  clickAndConfirm(mPage->showTaskCollection->cells()[0]->delBtn);
  EXPECT_FALSE(QFile::exists(videos[0]->file_path));
  EXPECT_EQ(cell(0)->currentDownloadedEpisodeLabel->text(), "2/3");
  // The first cell now belongs to the second episode, since the row of the deleted one is gone.
  // Playing it also closes the episode window.
  click(mPage->showTaskCollection->cells()[0]->shadowView);
  EXPECT_EQ(mPlayed["filepath"], videos[1]->file_path);
  EXPECT_EQ(mPlayed["showid"], samples::kShortShow);
  EXPECT_FALSE(mPage->showWndControl);
}

// Without a turn of the event loop. After a kill, the film would have to be fetched again.
TEST_F(Downloads, AFilmIsStoredAsFinishedAtOnce) {
  add({samples::kFilm});
  AWAIT(count(kFinished) == 1);
  const QString path = NUVFileHelper::applicationSupportFileAppendingFilename("taskjson");
  NUVFileHelper::finishReplacing(path);
  // Optional fails on a file that is not there, so an absent history does not pass unnoticed.
  EXPECT_THAT(ReadWholeFile(path.toStdString()),
              testing::Optional(testing::HasSubstr(kFinished.toStdString())));
}

TEST_F(Downloads, AFilmDeletedByOtherMeansIsFetchedAnewWhenItIsAskedForAgain) {
  add({samples::kFilm});
  AWAIT(count(kFinished) == 1);
  const QString file = mPage->videoArray[0]->file_path;
  // The entry still says finished; just the file is gone.
  ASSERT_TRUE(QFile::remove(file));
  add({samples::kFilm});
  // The count alone would hold from the start, as the entry was finished before. The file's return
  // is what proves the new download, and the entry is reused instead of doubled.
  AWAIT(QFile::exists(file) && count(kFinished) == 1);
  EXPECT_EQ(mPage->videoArray.size(), 1);
}

TEST_F(Downloads, AFilmWhoseFolderWasAwayIsFinishedAgainByARetry) {
  add({samples::kFilm});
  AWAIT(count(kFinished) == 1);
  const size_t fetched = mService.requests("/media/").size();
  const QString folder = download_folders::videos();
  // The first round retries in the same run. The second does so after a restart, when the failed
  // state has to come from the saved history.
  for (const bool restarts : {false, true}) {
    ASSERT_TRUE(QDir().rename(folder, folder + " away"));
    // A click on a finished row whose film cannot be found opens a message and marks the row as
    // failed.
    click(cell(0)->shadowView);
    click(QApplication::activeModalWidget()->findChild<QPushButton*>());
    EXPECT_EQ(count(kFailed), 1);
    ASSERT_TRUE(QDir().rename(folder + " away", folder));
    if (restarts) {
      mPage.emplace();
      AWAIT(count(kFailed) == 1);
    }
    click(cell(0)->controlBtn);
    AWAIT(count(kFinished) == 1);
  }
  // No segment was requested after the first download: the retry found the film in its place
  // again.
  EXPECT_EQ(mService.requests("/media/").size(), fetched);
}

TEST_F(Downloads, GoOnAfterARestartWithWhatIsMissing) {
  addAndCatchRunning({samples::kPlainFilm});
  const pid_t daemon = daemonId();
  // emplace destroys the old page before it builds the new one, so the first daemon has been told
  // to end when the second page starts.
  mPage.emplace();
  // Signal 0 sends nothing and just checks for the process; -1 means that it is gone.
  EXPECT_EQ(kill(daemon, 0), -1);
  AWAIT(count(kPaused) == 1);

  mService.restore("/media/");
  const std::string firstSegment = mService.requests("/media/").front().target;
  click(cell(0)->controlBtn);
  AWAIT(count(kFinished) == 1);
  // The segment that was there before the restart must not be requested a second time.
  EXPECT_EQ(std::ranges::count(mService.requests("/media/"), firstSegment,
                               [](const auto& request) { return request.target; }),
            1);
  EXPECT_THAT(segmentFiles(), testing::IsEmpty());
}

// With true, the viewer clicks before the page can have noticed that the daemon is dead; with
// false, the page finds out by itself.
class DaemonKilled : public Downloads, public testing::WithParamInterface<bool> {};
INSTANTIATE_TEST_SUITE_P(ViewerClicksFirst, DaemonKilled, testing::Bool());

TEST_P(DaemonKilled, RunningVideosFailAndTheFinishedOneStays) {
  add({samples::kFilm});
  AWAIT(count(kFinished) == 1);
  const VideoPtr finished = mPage->videoArray[0];
  const QString file = finished->file_path;
  // The number of requests so far is also the index of the next one, so at(before) below is the
  // first segment of the two new videos.
  const size_t before = mService.requests("/media/").size();
  addAndCatchRunning({episode(1), samples::kPlainFilm});
  const std::string fetched = mService.requests("/media/").at(before).target;

  const pid_t daemon = daemonId();
  kill(daemon, SIGKILL);
  // This loop does not run the event loop, so the page's timers and queued events wait until the
  // click has been handled.
  if (GetParam()) {
    while (DlControllerWrap::isDaemonAlive()) std::this_thread::yield();
    click(cell(1)->controlBtn);
  }
  AWAIT(count(kFailed) == 2 && mPage->videoArray[0]->tid > 0);
  for (const int i : {1, 2}) EXPECT_EQ(cell(i)->errorCodeField->text(), "2905");
  // The finished film is not in the new daemon's list; just the two failed ones are.
  EXPECT_EQ(store()["tasks"].toList().size(), 2);

  mService.restore("/media/");
  // The second click comes while the first is being carried out and must not add or fetch anything
  // twice.
  click(mPage->startBtn);
  click(mPage->startBtn);
  AWAIT(count(kFinished) == 3);
  // What the killed daemon had already fetched is used again by its successor.
  EXPECT_EQ(
      std::ranges::count(mService.requests("/media/"), fetched, &service::HttpRequest::target), 1);
  EXPECT_EQ(DlControllerWrap::restart_count, 1);
  EXPECT_EQ(finished->file_path, file);
  EXPECT_EQ(QDir(download_folders::videos()).entryList({"*.qvx"}).size(), 3);
}

// The daemon's list is gone, ends in the middle, or names its first task twice.
class StoreDamaged : public Downloads, public testing::WithParamInterface<std::string> {};
INSTANTIATE_TEST_SUITE_P(How, StoreDamaged, testing::Values("missing", "cut", "twice"));

TEST_P(StoreDamaged, EveryRowCanStillBeDeletedOrFinished) {
  addAndCatchRunning({samples::kFilm, samples::kPlainFilm});
  // Ends the daemon as well, so that it does not write over the file that is changed below.
  mPage.reset();
  QVariantMap content = store();
  const QVariantList tasks = content["tasks"].toList();
  // The doubled list is the base of all three cases; "cut" then halves the text, which leaves no
  // valid JSON, and "missing" removes the file.
  content["tasks"] = QVariantList{tasks.at(0), tasks.at(0), tasks.at(1)};
  std::string text = QJsonDocument::fromVariant(content).toJson().toStdString();
  if (GetParam() == "cut") text.resize(text.size() / 2);
  ASSERT_TRUE(WriteWholeFile(working("dlc.json"), text));
  if (GetParam() == "missing") remove(working("dlc.json"));

  mPage.emplace();
  // If the list can be read, the tasks come back as paused. Otherwise the daemon does not know
  // them and the rows show as failed.
  AWAIT(count(GetParam() == "twice" ? kPaused : kFailed) == 2);
  const QStringList before = segmentFiles();
  // An unfinished task is deleted without a question, hence no clickAndConfirm.
  click(cell(1)->delBtn);
  // The second half of a double click, on the cell that would have moved up.
  QTest::mouseDClick(cell(0)->delBtn, Qt::LeftButton);
  // One video must be left here: the double click was not to hit the row that took the deleted
  // one's place.
  const QString kept = mPage->videoArray.at(0)->downurl;
  for (const QVariant& task : tasks) {
    if (task.toMap()["url"] != kept) continue;
    for (const QVariant& cache : task.toMap()["cache"].toList()) {
      const QFileInfo segment(cache.toMap()["cache"].toString());
      // Compares with the state before the deletion, since a segment that was named in the list
      // may not have been fetched yet.
      EXPECT_EQ(segmentFiles().contains(segment.fileName()), before.contains(segment.fileName()));
    }
  }
  mService.restore("/media/");
  click(cell(0)->controlBtn);
  AWAIT(count(kFinished) == 1);
  // With the list lost, the segments it named cannot be told from others, so the folder is checked
  // just for the case where it was readable.
  if (GetParam() == "twice") {
    EXPECT_THAT(segmentFiles(), testing::IsEmpty());
  }
}

TEST_F(Downloads, HostileTitlesAndIdsStayInTheWorkingFolder) {
  const support::TempFolder outside;
  const QString elsewhere = outside.path().c_str();
  const struct {
    QString vid, title, fid;
    // Most cases are to finish in spite of their names, so this is the default; the one with a
    // host in its id overrides it.
    QString state = kFinished;
  } cases[] = {
      {samples::kPlainFilm, "a/../../b", {}},          {samples::kFilm, "..", {}},
      {episode(1), QString(100, u'山'), {}},           {episode(2), "a\x01<b>&tf=" + elsewhere, {}},
      {"x?new_domain=127.0.0.2", "host", {}, kFailed}, {episode(3), "list", "1&tf=" + elsewhere},
  };
  for (const auto& c : cases) {
    const QVariantMap video{{"title", c.title}, {"thumburl", "http://127.0.0.1:1/.."}};
    const QVariantMap answer{{"results", QVariantList{video}}};
    // The same method answers for each video in turn, so the script is replaced before the
    // request, and the AWAIT below keeps the next round from replacing it too soon.
    mService.script("mirvo.video.info.nuv",
                    {.body = QJsonDocument::fromVariant(answer).toJson().toStdString()});
    const qsizetype before = mPage->videoArray.size();
    add({c.vid}, {{"fid", c.fid}});
    AWAIT(mPage->videoArray.size() > before);
  }
  AWAIT(count(kFinished) == 5 && count(kFailed) == 1);
  // At least one request for each video reached the local service, also for the id that names
  // another host.
  EXPECT_GE(mService.requests("/ups/get.json").size(), std::size(cases));
  // A title or playlist id whose "&tf=" were taken for a parameter would have sent files here.
  EXPECT_TRUE(QDir(elsewhere).isEmpty());

  mPage.emplace();
  AWAIT(mPage->videoArray.size() == std::ssize(cases));
  // After a restart, videoArray follows the order in which the videos were added, so one index
  // fits both lists.
  for (size_t i = 0; i < std::size(cases); ++i) {
    const VideoPtr video = mPage->videoArray[i];
    EXPECT_EQ(video->state, cases[i].state) << i;
    // One plain ampersand in the address: those within a title or an id must be there in escaped
    // form.
    EXPECT_EQ(video->downurl.count('&'), 1) << i;
    if (video->state != kFinished) continue;
    // canonicalPath resolves ".." and links and is empty for a file that does not exist, so this
    // checks the real folder and the film's presence at once.
    EXPECT_EQ(QFileInfo(video->file_path).canonicalPath(), download_folders::videos()) << i;
  }
}

TEST_F(Downloads, AFailedMergeShowsAndCanBeRetried) {
  // A plain file takes the folder's name, so the segments can be fetched but the film cannot be
  // written.
  ASSERT_TRUE(WriteWholeFile(working("VideoCache"), "in the way"));
  add({samples::kPlainFilm});
  AWAIT(count(kFailed) == 1);
  EXPECT_EQ(cell(0)->stateLabel->text(), kFailed);
  EXPECT_EQ(cell(0)->errorNoteField->text(), "缓存出现异常请重试");
  AWAIT(mBadges.last() == 0);
  const size_t fetched = mService.requests("/media/").size();
  for (int retry = 0; retry < 2; ++retry) {
    click(cell(0)->controlBtn);
    // The row was failed before the click too. That the video is no longer being added shows that
    // the retry has run its course.
    AWAIT(!mPage->videoArray[0]->isBeingAdded && count(kFailed) == 1);
  }
  remove(working("VideoCache"));
  click(cell(0)->controlBtn);
  AWAIT(count(kFinished) == 1);
  // Three retries, and still no segment was fetched again.
  EXPECT_EQ(mService.requests("/media/").size(), fetched);

  // The first of these is already there and finished, so two rows are expected, not three.
  add({samples::kPlainFilm, samples::kFilm});
  AWAIT(count(kFinished) == 2);
  EXPECT_EQ(mPage->taskArray().size(), 2);
  // Called directly, which skips the button and its question.
  mPage->cleanAllDownloads();
  EXPECT_THAT(QDir(download_folders::videos()).entryList({"*.qvx"}), testing::IsEmpty());
}

TEST_F(Downloads, AFilmTooLargeForTheDiskSaysSo) {
  addAndCatchRunning({samples::kPlainFilm});
  // 1e18 bytes are far more than the disk has free, so the failure is put down to space.
  mPage->videoArray[0]->filesize = 1e18;
  const QString event = R"({"tid": "%1", "state": "DL_DOWNLOAD_FAILED"})";
  // Calls the half of the handler that runs on the main thread, so the cell can be checked without
  // waiting.
  mPage->updateStateChanged(event.arg(mPage->videoArray[0]->tid));
  EXPECT_EQ(cell(0)->errorNoteField->text(), "磁盘空间不足请清理后重试");
}

TEST_F(Downloads, AMembersVideoStopsAtLogoutAndAGuestCannotRetryIt) {
  addAndCatchRunning({samples::kPlainFilm});
  // Set by hand, as the sample itself is free to all; this is what makes the logout concern it.
  mPage->videoArray[0]->download_status = kDownloadForMembers;
  NUVNotification::syncPostNotify(commands::kLogout);
  EXPECT_EQ(cell(0)->errorNoteField->text(), "请登录或开通黄金会员");
  // Neither the button for all tasks nor the row's own may hand the video to the daemon again.
  click(mPage->startBtn);
  click(cell(0)->controlBtn);
  EXPECT_FALSE(mPage->videoArray[0]->isBeingAdded);
  // The daemon has dropped the task, and the badge no longer counts it.
  AWAIT(store()["tasks"].toList().isEmpty() && mBadges.last() == 0);
}

TEST_F(Downloads, AMembersVideoOutlastsANewSignIn) {
  addAndCatchRunning({samples::kPlainFilm});
  mPage->videoArray[0]->download_status = kDownloadForMembers;
  QString& level = UserManager::sharedInstance()->mmid;
  // The user manager outlives the test. The guard copies the old value before the next line
  // changes it and puts it back at the end.
  const auto signOut = qScopeGuard([&, before = level] { level = before; });
  level = "100002";
  NUVNotification::syncPostNotify(commands::kUserStatusRefresh);
  EXPECT_EQ(count(kDownloading), 1);
  // The segments are still there too: the video was not dropped and started afresh.
  EXPECT_THAT(segmentFiles(), testing::Not(testing::IsEmpty()));
}

TEST_F(Downloads, AMembersVideoStopsOnlyOnceTheServiceToldThatTheViewerIsNone) {
  addAndCatchRunning({samples::kPlainFilm});
  mPage->videoArray[0]->download_status = kDownloadForMembers;
  constexpr const char* kMembership = "mirvo.premiums.show.valid.member.nuv";
  // A failed request says nothing about the membership, so the running video must go on.
  mService.script(kMembership, {.status = 500});
  int refreshes = 0;
  kit::Notifications::observe(commands::kUserStatusRefresh, &mContext,
                              [&](const QVariant&) { ++refreshes; });
  VNManager::sharedInstance()->registerPlugin(std::make_shared<VNAFNetworking2Plugin>(),
                                              VNAFNetworking2Plugin::kRequestType);
  const auto ann = mService.viewers().signIn("Ann", false);
  const auto signOut = qScopeGuard([] { UserManager::reSet(); });
  UserManager::requestLoginToken({{"stoken", ann.stoken().c_str()},
                                  {"ptoken", ann.ptoken().c_str()},
                                  {"mvtk", ann.mvtk().c_str()}},
                                 nullptr, nullptr);
  // The refresh is posted even though the membership request failed, so the page did have its
  // chance to stop the video.
  AWAIT(refreshes == 1);
  EXPECT_EQ(count(kDownloading), 1);

  // Now the request succeeds but confirms no membership, and the same refresh makes the video
  // fail.
  mService.script(kMembership, {});
  UserManager::userInfoDetailWithCompletion();
  AWAIT(refreshes == 2);
  EXPECT_EQ(count(kFailed), 1);
}

TEST_F(Downloads, AHistoryThatWasNeverReadIsNotOverwritten) {
  // This history uses the key "file_path", the next test "filepath"; both are read. 3e9 does not
  // fit into a signed 32-bit integer and must survive as it is.
  const QVariantMap video{{"state", kFinished}, {"file_path", "/old"}, {"filesize", 3e9}};
  NUVFileHelper::archiveObjectToApplicationSupport(
      QVariantList{QVariantMap{{"videos", QVariantList{video}}}}, "taskjson");
  // The event loop has not run since the fixture built its page, so that page never read the
  // history. Its end must leave the file alone.
  mPage.emplace();
  AWAIT(mPage->videoArray.size() == 1);
  EXPECT_EQ(mPage->videoArray[0]->file_path, "/old");
  EXPECT_EQ(mPage->videoArray[0]->filesize, 3e9);
}

TEST_F(Downloads, FilmsAndPicturesThatMovedWithTheirFoldersAreFound) {
  const QVariantMap video{{"state", kFinished},
                          {"filepath", "/old/home/VideoCache/a film.qvx"},
                          {"thumb_url", "/old/home/thumb/a.jpg"}};
  NUVFileHelper::archiveObjectToApplicationSupport(
      QVariantList{QVariantMap{{"videos", QVariantList{video}}}}, "taskjson");
  mPage.emplace();
  AWAIT(mPage->videoArray.size() == 1);
  // The folder's name and the file's are kept and the part before them is replaced:
  // /old/home/VideoCache/a film.qvx becomes the same film in today's VideoCache.
  EXPECT_EQ(mPage->videoArray[0]->file_path, download_folders::videos() + "/a film.qvx");
  EXPECT_EQ(mPage->videoArray[0]->thumb_url, download_folders::thumbnails() + "/a.jpg");
}

// Of both folders that it once lay in, or after the viewer had deleted the first by other means.
TEST_F(Downloads, AFilmThatTwoEntriesNameGoesWithTheLastOfThem) {
  const QString film = download_folders::videos() + "/a.qvx";
  QVariantList tasks;
  // Both old paths lead to the same film in today's folder, so the two tasks share one file.
  for (const char* folder : {"/old/home/", "/older/home/"}) {
    const QVariantMap video{{"state", kFinished},
                            {"filepath", QString(folder) + "VideoCache/a.qvx"}};
    tasks << QVariantMap{{"taskState", kFinished}, {"videos", QVariantList{video}}};
  }
  NUVFileHelper::archiveObjectToApplicationSupport(tasks, "taskjson");
  mPage.emplace();
  AWAIT(mPage->taskArray().size() == 2 && mPage->downloadWrapInterface);
  QDir().mkpath(download_folders::videos());
  for (const QString& file : {film, download_folders::videos() + "/a.0.zh.srt"}) {
    ASSERT_TRUE(WriteWholeFile(file.toStdString(), ""));
  }
  // With one entry left, film and subtitle stay, 2 * 1 files; with none left, both are gone.
  for (const qsizetype left : {1, 0}) {
    mPage->deleteTask(mPage->taskArray()[0], false);
    AWAIT(mPage->taskArray().size() == left);
    EXPECT_EQ(QDir(download_folders::videos()).entryList({"a.*"}).size(), 2 * left);
  }
}

TEST_F(Downloads, PartsThatNoListNamesGoWithTheLastUnfinishedFilm) {
  mService.script("/media/", {.delay = 10min});
  add({samples::kFilm, samples::kPlainFilm});
  AWAIT(mPage->taskArray().size() == 2);
  const QString part = download_folders::segments() + "/lost in a kill";
  QDir().mkpath(download_folders::segments());
  ASSERT_TRUE(WriteWholeFile(part.toStdString(), ""));
  // While one unfinished film remains, the stray part could be its own and stays. After the last
  // one, nothing can need it.
  for (const qsizetype left : {1, 0}) {
    mPage->deleteTask(mPage->taskArray()[0], false);
    AWAIT(mPage->taskArray().size() == left);
    EXPECT_EQ(QFile::exists(part), left == 1);
  }
}

TEST_F(Downloads, AChangeThatAFullDiskRefusedIsSavedOnceThereIsRoom) {
  add({samples::kFilm});
  AWAIT(count(kFinished) == 1);
  const QString path = NUVFileHelper::applicationSupportFileAppendingFilename("taskjson");
  mPage->videoArray[0]->seq = "7";
  {
    // The disk is full until the end of this block. Finishing the write inside it makes sure that
    // the attempt fails.
    const support::FullDisk disk(10);
    mPage->saveHistory();
    NUVFileHelper::finishReplacing(path);
  }
  // No further call to saveHistory: the page has to try again by itself. The value is looked up in
  // the form it has in the XML file.
  AWAIT(ReadWholeFile(path.toStdString())->find("<string>7</string>") != std::string::npos);
}

TEST_F(Downloads, AHistoryThatWasCutShortKeepsWhatCanBeRead) {
  QVariantList tasks;
  for (const char* name : {"/one", "/two", "/three"}) {
    const QVariantMap video{{"state", kFinished}, {"filepath", name}};
    tasks << QVariantMap{{"showid", name}, {"videos", QVariantList{video, video}}};
  }
  NUVFileHelper::archiveObjectToApplicationSupport(tasks, "taskjson");
  const QString path = NUVFileHelper::applicationSupportFileAppendingFilename("taskjson");
  NUVFileHelper::finishReplacing(path);
  const std::string whole = ReadWholeFile(path.toStdString()).value();
  // Cuts inside the last "/three", after "/th", so the text ends in the middle of a value.
  const std::string cut = whole.substr(0, whole.rfind("/three") + 3);
  ASSERT_TRUE(WriteWholeFile(path.toStdString(), cut));

  mPage.emplace();
  AWAIT(mPage->taskArray().size() == 3);
  // What stood before the cut is complete, down to the first video of the third task.
  EXPECT_EQ(mPage->taskArray()[1]->videos[1]->file_path, "/two");
  EXPECT_EQ(mPage->taskArray()[2]->videos[0]->file_path, "/three");
  const QDir folder = QFileInfo(path).dir();
  const QStringList aside = folder.entryList({"taskjson.*"});
  ASSERT_EQ(aside.size(), 1);
  // The damaged file is set aside byte for byte under a longer name, and the second start below
  // reads a whole history again.
  EXPECT_EQ(ReadWholeFile(folder.filePath(aside[0]).toStdString()), cut);
  mPage.emplace();
  AWAIT(mPage->taskArray().size() == 3);
}

TEST_F(Downloads, APictureThatComesAfterAPauseIsSaved) {
  // The picture takes 3 s, so that it arrives when the pause has already been saved.
  mService.script("/picture/", {.delay = 3s});
  mService.script("/media/", {.delay = 10min});
  add({samples::kPlainFilm});
  AWAIT(count(kDownloading) == 1);
  mPage->clickPauseButton();
  AWAIT(count(kPaused) == 1);
  // thumb_url holds the web address until the picture is on the disk, and its path from then on.
  AWAIT(QFile::exists(mPage->videoArray[0]->thumb_url));
  const std::string picture = mPage->videoArray[0]->thumb_url.toStdString();
  const QString path = NUVFileHelper::applicationSupportFileAppendingFilename("taskjson");
  // Nothing else changes after the pause, so the picture's arrival itself must cause the save.
  AWAIT(ReadWholeFile(path.toStdString()).value_or("").find(picture) != std::string::npos);
}

TEST_F(Downloads, APictureThatDidNotComeInOneRunIsFetchedInTheNext) {
  mService.script("/picture/", {.delay = 10min});
  add({samples::kPlainFilm});
  AWAIT(count(kFinished) == 1);
  const QString address = mPage->videoArray[0]->thumb_url;
  // The address that is still in thumb_url tells the next run what to fetch.
  EXPECT_TRUE(address.startsWith("http"));
  // The first restart meets a service that hangs up, the second a working one: a failed attempt
  // must not lose the address either.
  for (const bool refuses : {true, false}) {
    refuses ? mService.script("/picture/", {.hangsUp = true}) : mService.restore("/picture/");
    const size_t asked = mService.requests("/picture/").size();
    mPage.emplace();
    // More requests than before the restart prove that the new page asked by itself.
    AWAIT(!mPage->videoArray.isEmpty() && mService.requests("/picture/").size() > asked);
  }
  AWAIT(QFile::exists(mPage->videoArray[0]->thumb_url));
  EXPECT_EQ(mPage->taskArray()[0]->cardImage().size(),
            QPixmap(mPage->videoArray[0]->thumb_url).size());
}

TEST_F(Downloads, PicturesOfOneNameStayThoseOfTheirFilms) {
  support::HttpServer pictures;
  mService.script("/media/", {.delay = 10min});
  for (const QString& vid : {QString(samples::kFilm), QString(samples::kPlainFilm)}) {
    // Both addresses end in cover.jpg, and each picture's content is its own path, so a mix-up
    // would show in the file.
    const std::string path = "/" + vid.toStdString() + "/cover.jpg";
    pictures.serve(path, {.body = path});
    const QVariantMap video{{"title", vid}, {"thumburl", pictures.url(path).c_str()}};
    const QVariantMap answer{{"results", QVariantList{video}}};
    mService.script("mirvo.video.info.nuv",
                    {.body = QJsonDocument::fromVariant(answer).toJson().toStdString()});
    const qsizetype before = mPage->videoArray.size();
    add({vid});
    // A newly added video stands at the front of videoArray, so index 0 is the one of this round.
    AWAIT(mPage->videoArray.size() > before && QFile::exists(mPage->videoArray[0]->thumb_url));
    EXPECT_EQ(ReadWholeFile(mPage->videoArray[0]->thumb_url.toStdString()), path);
  }
}

TEST_F(Downloads, EpisodesChosenTogetherAreFetchedInTheirOrder) {
  mService.script("/media/", {.delay = 10min});
  // Just the first answer is late, so those for episodes 2 and 3 arrive before it and have to wait
  // their turn.
  mService.script("mirvo.video.info.nuv", {.delay = 1s, .times = 1});
  add({episode(1), episode(2), episode(3)});
  AWAIT(store()["tasks"].toList().size() == 3);
  QStringList titles;
  for (const QVariant& task : store()["tasks"].toList()) {
    titles << mPage->taskDownloadByURL(task.toMap()["url"].toString())->title;
  }
  // The titles sort like the episode numbers, so a sorted list means that the daemon got them in
  // order.
  EXPECT_TRUE(std::ranges::is_sorted(titles)) << titles.join(' ').toStdString();
}

TEST_F(Downloads, AFilmsSubtitleComesAndGoesWithIt) {
  add({samples::kFilm});
  const QDir folder(download_folders::videos());
  AWAIT(count(kFinished) == 1 && !folder.entryList({"*.srt"}).isEmpty());
  const QString film = QFileInfo(mPage->videoArray[0]->file_path).completeBaseName();
  EXPECT_EQ(folder.entryList({"*.srt"}), QStringList(film + ".0.字幕.srt"));
  // They begin with the film's name but lack the number and label of a fetched subtitle, so
  // deleting the film must spare them.
  const QStringList own = {film + ".2.srt", film + ".en.srt"};  // which the viewer has put there
  for (const QString& name : own)
    ASSERT_TRUE(WriteWholeFile(folder.filePath(name).toStdString(), ""));
  clickAndConfirm(cell(0)->delBtn);
  // entryList sorts by name, which puts ".2.srt" before ".en.srt", as in own. The film is gone as
  // well.
  EXPECT_EQ(folder.entryList({"*.srt", "*.qvx"}), own);
}

TEST_F(Downloads, ASubtitleThatDidNotComeInOneRunIsFetchedInTheNext) {
  mService.script("/subtitle/", {.hangsUp = true});
  add({samples::kFilm});
  // Waits for the request too, so that the subtitle was really tried and refused in the first run.
  AWAIT(count(kFinished) == 1 && !mService.requests("/subtitle/").empty());
  mService.restore("/subtitle/");
  mPage.emplace();
  AWAIT(!QDir(download_folders::videos()).entryList({"*.srt"}).isEmpty());
}

TEST_F(Downloads, SayWhatTheyWaitFor) {
  add({samples::kPlainFilm});
  AWAIT(count(kFinished) == 1);
  // A valid answer with a single segment at the given address, so the failure comes from the
  // segment's host and not from the listing.
  const auto listing = [](const std::string& address) {
    return service::Script{.body = R"({"data":{"stream":[{"stream_type":"mp4hd","size":9,"segs":[
        {"fileid":"x","size":9,"total_milliseconds_video":2499,"cdn_url":")" +
                                   address + "\"}]}]}}"};
  };
  // In turn: no answer, an error status, a segment on a port where nothing listens, and one at a
  // path that the service does not have.
  const std::pair<service::Script, QString> cases[] = {
      {{.hangsUp = true}, "等待网络"},
      {{.status = 503}, "服务器繁忙"},
      {listing("http://127.0.0.1:1"), "服务器拒绝"},
      {listing(mService.baseAddress() + "/none"), "服务器拒绝"},
  };
  mService.script("/ups/get.json", cases[0].first);
  add({samples::kFilm});
  AWAIT(mPage->taskArray().size() == 2);
  const TaskPtr task = mPage->videoArray[0]->task.lock();
  // Looks the cell up afresh on each poll, since rows may move and their cells may change.
  const auto text = [&] {
    const auto cells = mPage->downloadTaskCollection->cells();
    return cells.at(mPage->taskArray().indexOf(task))->stateLabel->text();
  };
  // There is no click between the cases: the daemon keeps trying, and the text follows the latest
  // reason.
  for (const auto& [script, shown] : cases) {
    mService.script("/ups/get.json", script);
    AWAIT(text().startsWith(shown));
  }
  mService.restore("/ups/get.json");
  // Once the service answers properly again, the film finishes without a retry by the viewer.
  AWAIT(count(kFinished) == 2);
}

}  // namespace
