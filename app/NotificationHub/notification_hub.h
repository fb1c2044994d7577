#pragma once

#include <QObject>
#include <QVariantMap>

#include <memory>

class DownloadManager;
class MainWindowManager;
class PlayerManager;

// Carries out the commands for the main window, playback, downloads, the browser and user tracking,
// and owns the managers that this takes. Main thread only.
class NUVNotificationCenter : public QObject {
 public:
  static NUVNotificationCenter* sharedInstance();

  // For an end without a quit: the film that plays is resumed where it is now.
  void recordPlace();
  // At the quit: ends the managers' work, and ignores all commands from then on.
  void destructor();
  // Once no event loop runs any more, as a modal window's may still have them on its stack.
  void releaseManagers();

  // The request with the page that it comes from, unless it names one.
  QVariantMap vvSource(QVariantMap request) const;
  // Whether it plays, casts or downloads, so that a quit would end something.
  bool isBusy() const;
  // Null until the main window is first asked for.
  MainWindowManager* mainwindowManager() const { return mMainwindowManager.get(); }

 private:
  NUVNotificationCenter();
  ~NUVNotificationCenter() override;

  void showMainWindowNotificationAction(const QVariant&);
  void showWindowNotificationAction(const QVariant&);
  void playVideoNotificationAction(const QVariant& param);
  void playLoaclVideoNotificationAction(const QVariant& param);
  void downloadVideoNotificationAction(const QVariant& param);
  void goWebBrowserNotificationAction(const QVariant& param);
  void loginNotificationAction(const QVariant&);
  void userStatusDidRefresh(const QVariant& param);
  void logoutNotificationAction(const QVariant&);

  // Made on first use.
  PlayerManager* playerManager();

  std::unique_ptr<MainWindowManager> mMainwindowManager;
  std::unique_ptr<PlayerManager> mPlayerManager;
  std::unique_ptr<DownloadManager> mDownloadManager;
  int mDownloads = 0;  // those that wait or run
  bool mQuitting = false;
};
