/*
 * Tests the download window through a DownloadManager that talks to a local service, and the page
 * bar on its own. The fixture observes the download command and keeps the last request in
 * mRequest, so a test can act on the window and then read what was posted. Two tests build their
 * cards by hand with open(); the paging test lets the manager fetch them.
 */
#include "app/DownloadCenter/download_manager/download_window.h"

#include <gmock/gmock.h>

#include <QCheckBox>
#include <QDialog>
#include <QTest>

#include "app/ComponentCenter/controls/image_button.h"
#include "app/DownloadCenter/download_manager/download_manager.h"
#include "app/NUVNotification/commands.h"
#include "app/PlayCenter/views/episode_button.h"
#include "service/local_service.h"
#include "tests/support/temp_folder.h"

namespace {

class AddWindow : public testing::Test {
 protected:
  AddWindow() {
    kit::Notifications::observe(commands::kDownloadVideosArray, &mManager,
                                [this](const QVariant& request) { mRequest = request.toMap(); });
  }

  // Each limit stands for one episode, numbered from 1 in the order given; the total is the length
  // of the list.
  DownloadWnd& open(const QStringList& limits, const QStringList& qualities) {
    VideoPlayInfo info;
    info.category = "电视剧";
    QVariantList items;
    for (const QString& limit : limits) {
      items << QVariantMap{{"videoid", "v"}, {"download_status", QVariantList{limit}}};
    }
    info.cardList.emplace().parseShowsVideos(
        {{"total", QString::number(limits.size())}, {"results", items}}, 1, 40);
    mManager.showDownloadWnd(info, qualities, "showid");
    return *mManager.downloadWnd;
  }
  QList<int> requestedEpisodes() const {
    QList<int> episodes;
    for (const QVariant& video : mRequest["vidArray"].toList())
      episodes << video.toMap()["episode"].toInt();
    return episodes;
  }

  // The order matters: the address is read from the running service and has to be set before the
  // manager exists. Destruction runs the other way, so the manager goes first.
  service::LocalService mService;
  const support::ScopedVariable mAddress{"MIRVO_SERVICE", mService.baseAddress()};
  DownloadManager mManager;
  QVariantMap mRequest;
};

TEST_F(AddWindow, LetsAGuestTakeOnlyWhatIsOpenToAll) {
  DownloadWnd& wnd = open({"ALLOW", "VIP_ALLOW", "DISABLED", "ALLOW"}, {"1080P", "标清", "高清"});
  wnd.selectedPageCheckBoxBtn->click();
  // Episodes 1 and 4. Number 2 is passed over and 3 is disabled, but 2 still counts as available,
  // so the box can't stay checked.
  EXPECT_EQ(wnd.selectedPageCheckBoxBtn->text(), "全选当前页(2)");
  EXPECT_FALSE(wnd.selectedPageCheckBoxBtn->isChecked());
  wnd.startDownload();  // in the highest, as the stored quality is not offered
  EXPECT_TRUE(mRequest.isEmpty());
  // One alert for the episode passed over, one for the refused 1080P.
  EXPECT_EQ(wnd.window()->findChildren<QDialog*>().size(), 2);

  // The indexes count in the order given to open(), not in rows from the top.
  wnd.SelectRow(1);
  wnd.SelectRow(2);
  wnd.startDownload();
  EXPECT_EQ(mRequest["quality"], "mp4");
  EXPECT_EQ(requestedEpisodes(), (QList{1, 4}));
  EXPECT_FALSE(mRequest.contains("fid"));
}

TEST_F(AddWindow, EscapeClosesItsListOfQualitiesFirst) {
  DownloadWnd& wnd = open({"ALLOW"}, {"标清", "高清"});
  ASSERT_TRUE(QTest::qWaitForWindowActive(wnd.window()));
  wnd.clickQualityBtn();
  for (const bool isOpen : {true, false}) {
    // Sent to the native window, so focus decides who gets the key; that is why the test first
    // waits for the window to be active.
    QTest::keyClick(wnd.window()->windowHandle(), Qt::Key_Escape);
    EXPECT_FALSE(wnd.resolutionListView->isVisible());
    EXPECT_EQ(wnd.window()->isVisible(), isOpen);
  }
}

TEST_F(AddWindow, FetchesPagesAndTakesNothingFromOneThatFailed) {
  mManager.downloadVideo({{"fid", ""}, {"showid", service::samples::kLongShow}, {"vid", "x"}});
  ASSERT_TRUE(QTest::qWaitFor([&] { return mManager.downloadWnd != nullptr; }, 30000));
  DownloadWnd& wnd = *mManager.downloadWnd;
  // 130 episodes at 40 a page make four tabs, the last one with ten episodes.
  EXPECT_EQ(wnd.navView->tabs.last()->text(), "121-130");
  wnd.navView->tabs[2]->click();
  // Episodes 81 to 120 at ten a row.
  ASSERT_TRUE(QTest::qWaitFor([&] { return wnd.downloadCellViewDic.size() == 4; }, 30000));

  mService.script("mirvo.content.video.byprogram.get.nuv", {.status = 500});
  wnd.navView->leftButton->click();
  ASSERT_EQ(wnd.downloadCellViewDic.size(), 1);
  // Page 2 starts at 41, so the button at index 3 is 44.
  EpisodeBtn* const button = wnd.downloadCellViewDic[0]->downloadShowBtn()[3];
  EXPECT_EQ(button->text(), "44");
  QTest::mouseClick(button, Qt::LeftButton);
  wnd.startDownload();
  // Shows that a request was posted at all, which an empty list of episodes alone would not.
  EXPECT_EQ(mRequest["type"], "showid");
  EXPECT_THAT(requestedEpisodes(), testing::IsEmpty());
}

// 490 episodes fill 13 pages. Page 12 ends the group 7 to 12; one step right opens a group that
// holds just page 13, and one step left brings back the full group with page 12 on its last tab.
TEST(PageBar, ShowsTheGroupOfSixThatHoldsThePage) {
  DownloadNavView bar;
  bar.totalEpisode = 490;
  bar.countTabs = 13;
  bar.selectedTabNumber = 12;
  bar.initBar();
  bar.rightClick();
  EXPECT_EQ(bar.tabs[0]->text(), "481-490");
  EXPECT_TRUE(bar.tabs[1]->isHidden());
  EXPECT_FALSE(bar.rightButton->isEnabled());
  bar.leftClick();
  EXPECT_EQ(bar.tabs[5]->text(), "441-480");
}

}  // namespace
