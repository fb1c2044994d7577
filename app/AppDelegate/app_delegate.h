#pragma once

#include <QObject>

#include "app/AppDelegate/local_service.h"
#include "app/AppDelegate/single_instance.h"

// Starts and ends the application. QCoreApplication::quit, SIGTERM, SIGINT and SIGHUP all quit in
// order.
class AppDelegate : public QObject {
 public:
  // Runs the application, or hands the files to the one that runs. Returns the exit status.
  int run(const QStringList& files);

  void applicationWillFinishLaunching() {}
  void applicationDidFinishLaunching();
  // A path, or a "file://" URL.
  void applicationOpenFile(const QString& file);
  void applicationShouldHandleReopen();
  void applicationWillBecomeActive();
  // Ends the work, and tells how long the process is to stay for what is still on its way.
  std::chrono::milliseconds applicationShouldTerminate();
  void applicationWillTerminate();

  QString appEntrance;  // "openFile" once a file was asked for

 private:
  void listenToDesktop();
  bool eventFilter(QObject* object, QEvent* event) override;
  void terminate();
  void makeRoom(const std::function<void(SingleInstance::Reply)>& reply);
  static void safe_applicationForLauncher();
  static void dbSetup();
  // The first channel's stored page, so that it can be drawn at once.
  static void prebuildUI();
  // After a row of crashes: what the database holds of the pages.
  static void removeDBFile();

  SingleInstance mInstance;
  LocalService mService;
  bool mTerminating = false;
};
