#include "app/MainCenter/menu/app_menu.h"

#include <QApplication>
#include <QDialog>
#include <QLineEdit>
#include <QTimer>

#include <gmock/gmock.h>

#include "app/ComponentCenter/settings/file_helper.h"
#include "app/MainCenter/menu/open_url_window.h"
#include "common/osal/product_folders.h"
#include "common/osal/whole_file.h"
#include "sdk/kit/plist.h"
#include "tests/qt_main/test_window.h"
#include "tests/support/temp_folder.h"

namespace {

QStringList recentTitles(const AppMenuDelegate& menu) {
  QStringList titles;
  for (QAction* action : menu.localMenu()->actions()) {
    if (dynamic_cast<MenuItemWithFilePath*>(action)) titles.append(action->text());
  }
  return titles;
}

TEST(AppMenu, KeepsTheLastTenFilesOverARestart) {
  const support::TempHome home;
  AppMenuDelegate menu;
  for (const char* name : {"0", "1", "2", "3", "4", "5", "6", "7", "8", "50% a#b", "c_id9", "2"})
    menu.updateRecentMenu(QUrl::fromLocalFile(QString("/films/") + name + ".mp4"));

  AppMenuDelegate restarted;
  restarted.loadRecentMenu();
  EXPECT_EQ(recentTitles(restarted).join(',').toStdString(), "2,c,50% a#b,8,7,6,5,4,3,1");
  const auto file = FolderPath(ProductFolder::kWorking) / "recordDataFile.plist";
  EXPECT_EQ(status(file).permissions(), std::filesystem::perms(0600))
      << "it tells what the viewer watches";
}

TEST(AppMenu, ForgetsThePasswordsThatOlderVersionsNoted) {
  const support::TempHome home;
  const std::string file = FolderPath(ProductFolder::kWorking) / "recordDataFile.plist";
  ASSERT_TRUE(
      kit::writePlist(QString::fromStdString(file),
                      QVariantList{"file:http://viewer:secret@nas/a.mp4", "file:///b.mp4"}));
  AppMenuDelegate menu;
  menu.loadRecentMenu();
  EXPECT_EQ(recentTitles(menu), QStringList{"b"});
  NUVFileHelper::finishReplacing(QString::fromStdString(file));
  EXPECT_THAT(ReadWholeFile(file).value_or(""), AllOf(testing::HasSubstr("file:///b.mp4"),
                                                      testing::Not(testing::HasSubstr("secret"))));
}

TEST(AppMenu, ItsKeysWorkInEachWindowThatNoDialogBlocks) {
  AppMenuDelegate menu;
  int count = 0;
  menu.mainMenu()->addAction("", Qt::CTRL | Qt::Key_T, &menu, [&count] { ++count; });
  QWidget blocked;
  blocked.show();
  QDialog hint(&blocked);
  hint.open();
  support::TestWindow other;
  QTest::keyClick(other.windowHandle(), Qt::Key_T, Qt::ControlModifier);
  EXPECT_TRUE(support::runUntil([&] { return count == 1; }));
  for (const QWidget* window : {&blocked, static_cast<QWidget*>(&hint)})
    QTest::keyClick(window->windowHandle(), Qt::Key_T, Qt::ControlModifier);
  QCoreApplication::processEvents();
  EXPECT_EQ(count, 1);
}

TEST(OpenUrlWindow, FindsTheIdsOfAnAddress) {
  const std::pair<const char*, QVariantMap> cases[] = {
      {"http://a/id_XM zQ1.html?f=9&x=1", {{"vid", "XMzQ1"}, {"fid", "9"}}},
      {"http://a/show_abc.html", {{"showid", "abc"}}},
      {"http://a/show_abc/id_d", {{"vid", "d"}}},
      {"http://a/id_", {}}};
  OpenURLWindowController prompt;
  for (const auto& row : cases) {
    QTimer::singleShot(0, [&] {
      prompt.urlField->setText(row.first);
      QTest::keyClick(prompt.urlField, Qt::Key_Return);
    });
    EXPECT_EQ(prompt.openURL(), row.second) << row.first;
    EXPECT_TRUE(prompt.retValue) << row.first;
  }
}

TEST(OpenUrlWindow, TheReturnThatSendsNonsenseDoesNotDismissTheAlertToo) {
  OpenURLWindowController prompt;
  prompt.window()->show();
  prompt.urlField->setText("nonsense");
  QTest::keyClick(prompt.urlField, Qt::Key_Return);
  EXPECT_TRUE(support::runUntil([] { return QApplication::activeModalWidget() != nullptr; }));
  EXPECT_TRUE(prompt.window()->isVisible());
}

}  // namespace
