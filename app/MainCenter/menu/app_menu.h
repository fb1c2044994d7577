#pragma once

#include <QAction>
#include <QMenu>
#include <QUrl>

#include <memory>

#include "app/kit/event_monitor.h"

class AboutWindowController;
class ContactUsWindowController;
class OpenURLWindowController;

class MenuItemWithFilePath : public QAction {
 public:
  using QAction::QAction;

  QString filePath;  // a file URL
};

// The application's one menu, with the local files played last. Its shortcuts work in every window.
// It plays nothing itself: it posts commands.
class AppMenuDelegate : public QObject {
 public:
  static AppMenuDelegate* sharedInstance();
  // The application uses the shared one.
  AppMenuDelegate();
  ~AppMenuDelegate() override;

  QMenu* mainMenu() { return &mMainMenu; }
  QMenu* localMenu() const { return mLocalMenu; }

  void openNetFile();
  void openFile();
  // Forgets a file that has gone.
  void openRecord(const MenuItemWithFilePath* item);
  void clearRecentRecord();
  void feedback();
  void connectUs();
  void aboutPopWnd();

  void loadRecentMenu();
  void updateLocalPlayRecord(const QVariant& param);
  // Puts the file at the top of the list.
  void updateRecentMenu(const QUrl& file);
  static QString updataRecentMenuTitle(const QString& fileName);

 private:
  void buildMenu();
  bool handleShortcut(const QWindow& window, const QKeyEvent& key);
  void updateMenu();
  void saveRecords() const;

  QMenu mMainMenu;
  QMenu* mLocalMenu = nullptr;
  QAction* mNoRecord = nullptr;  // follows the recent items
  QAction* mClearRecent = nullptr;
  QList<MenuItemWithFilePath*> mRecentItems;
  QStringList mPlayRecordArray;  // file URLs, the last played first
  kit::EventMonitor mShortcuts;

  std::unique_ptr<OpenURLWindowController> mOpenUrlControl;
  std::unique_ptr<AboutWindowController> mAboutUsWnd;
  std::unique_ptr<ContactUsWindowController> mContactUsWindow;
};
