#pragma once

#include "sdk/launcher/app_launcher.h"

// The steps that bring the application's services up; LaunchConfig.plist gives their order.

// All of them by their names, for the launcher. Each logs its name when it has run.
QHash<QString, DQZAppLauncher::Launch> launchItemClasses();

class DQZAppConfiguration : public DQZAppConfigurationProtocol {
 public:
  QVariantMap launchOptions() const override { return mLaunchOptions; }
  void setLaunchOptions(const QVariantMap& options) override { mLaunchOptions = options; }

 private:
  QVariantMap mLaunchOptions;
};

struct NUVInitCrashLaunchItem {
  static void launcherItem() { initCrashReporter(initLoggers()); }
  // Gives the path of the newest log file; empty when there is none.
  static QString initLoggers();
  static void initCrashReporter(const QString& logPath);
};

// Qt has nothing to turn off here.
struct NUVInitDebugLaunchItem {
  static void launcherItem() {}
};

struct NUVInitNotificationLaunchItem {
  static void launcherItem();
};

// Also tells the layers below where the online configuration is.
struct NUVInitMVConfigLaunchItem {
  static void launcherItem();
};

struct NUVInitNetworkLaunchItem {
  static void launcherItem();
};

struct NUVInitNetworkStatusLaunchItem {
  static void launcherItem();
};

struct NUVInitKGateLaunchItem {
  static void launcherItem();
};

struct NUVInitZTLaunchItem {
  static void launcherItem() { initUsertrack(); }
  static void initUsertrack();
};

struct NUVInitOnlineConfigLaunchItem {
  static void launcherItem();
  static void launchAgainSoon();
  static void startUpgrade();
  // Runs the prompt, modally, if the service offers a version.
  static void upgradeAPP();
};

struct NUVInitLocalPlayRecordLaunchItem {
  static void launcherItem();
};

struct NUVInitDownloadLaunchItem {
  static void launcherItem();
  // The download daemon ends when the process of this file is gone.
  static void writePid();
};
