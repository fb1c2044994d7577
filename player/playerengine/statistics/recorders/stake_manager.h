#pragma once

#include <QDateTime>
#include <QObject>
#include <QVariant>

#include <memory>

#include "sdk/kit/serial_queue.h"

class MXEnginePlayerItem;

// Records the timeline of a play's start, for developers. Times are seconds. Main thread only.
class MXEStakeManager : public QObject {
 public:
  MXEStakeManager();

  // Null: the recorder is switched off, and so the other static operations do nothing.
  static MXEStakeManager* sharedInstance() { return nullptr; }

  static void saveClickTime() { setToNow(&MXEStakeManager::clickTime); }
  static void saveRouterTime() { setToNow(&MXEStakeManager::routerTime); }
  static void savePlayItemTime() { setToNow(&MXEStakeManager::playItemBeginTime); }
  static void clickToRouter() { note("**clickToRouter**", &MXEStakeManager::clickTime); }
  static void routerToPage() { note("**RouterToPage**", &MXEStakeManager::routerTime); }
  static void clickToOPWillPlayItem() {
    note("**clickToOPWillPlayItem**", &MXEStakeManager::clickTime);
  }
  static void clickToMXWillPlayItem() {
    note("**clickToMXWillPlayItem**", &MXEStakeManager::clickTime);
  }
  static void clickToFirstFrame() { note("**clickToFirstFrame**", &MXEStakeManager::clickTime); }
  static void playItemToFirstFrame() {
    note("**PlayItemToFirstFrame**", &MXEStakeManager::playItemBeginTime);
  }
  static void firstFrameToStartVideo() {
    note("**firstFrameToStartVideo**", &MXEStakeManager::startVideoTime);
  }
  static void clickToRealUE();

  // A numbered milestone is reached.
  void stake(int number);
  void stake(const QString& name, double seconds);
  void corvaplayerStakeInfo(QVariantMap figures);
  void updateExtraInfo(const QVariantMap& facts) { extraInfo = facts; }
  void updateVideoItem(std::shared_ptr<const MXEnginePlayerItem> item) {
    videoItem = std::move(item);
  }

  // One block of the file. The collected lines are given only once.
  QString makeStakeInfo();
  // Appends a block, later.
  void save();
  void removeStakeFile();
  static QString logPath();

  // Since 1970.
  double clickTime = 0;
  double routerTime = 0;
  double playItemBeginTime = 0;
  double startVideoTime = 0;

 private:
  static void setToNow(double MXEStakeManager::*time);
  static void note(const char* name, double MXEStakeManager::*since);
  QVariantMap facts() const;

  QMap<int, QDateTime> stakeDateInfo;
  QStringList opInfoArray;
  QVariantMap mCoreFigures;
  QVariantMap extraInfo;
  std::shared_ptr<const MXEnginePlayerItem> videoItem;
  kit::SerialQueue workQueue;
};
