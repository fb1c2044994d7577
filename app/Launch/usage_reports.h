#pragma once

#include <QDateTime>
#include <QTimer>
#include <QVariantMap>

#include <functional>

// Tells the service that the client is in use: a record at the start and on each new day, and a
// pulse every ten minutes. Main thread only.
class NUVInitLogLaunchItem : public QObject {
 public:
  enum class Occasion { kStart, kCheck };

  static void launcherItem();
  static NUVInitLogLaunchItem* sharedInstance();

  void startUploadDAU();
  void uploadDAU(Occasion occasion);
  void userOnlinePulse();
  // Reports that the client key's library has crashed, if it left its mark.
  static void upsCrashReoprt();

  std::function<QDateTime()> now = [] { return QDateTime::currentDateTime(); };
  std::chrono::milliseconds retryDelay = std::chrono::minutes(1);

 private:
  // Again and again, until it arrives.
  void sendRecord(const QVariantMap& record);

  QTimer mUploadDAUTimer;
  QDateTime mUploadDate;  // of the last record
  QDateTime mFirstPulse;
  QDateTime mPreviousPulse;
};
