#pragma once

#include <QDateTime>
#include <QTimer>
#include <QVariantMap>

#include <functional>

#include "sdk/kit/weak.h"

namespace kit {

struct UserNotification {
  QString title = {};
  QString subtitle = {};
  QString informativeText = {};
  QString actionButtonTitle = {};  // acts as a click on the notice does
  QString otherButtonTitle = {};   // only closes it
  QDateTime deliveryDate = {};     // of a scheduled one
  QVariantMap userInfo = {};
  uint id = 0;  // the desktop's, once it is delivered
};

class UserNotificationCenterDelegate {
 public:
  virtual bool userNotificationCenterShouldPresentNotification(const UserNotification&) = 0;
  virtual void userNotificationCenterDidDeliverNotification(const UserNotification&) = 0;
  virtual void userNotificationCenterDidActivateNotification(const UserNotification&) = 0;

 protected:
  ~UserNotificationCenterDelegate() = default;
};

// Notices on the desktop. Where that has no service for them nothing is shown, and nobody is told.
// Main thread only.
class UserNotificationCenter : public QObject {
  Q_OBJECT

 public:
  static UserNotificationCenter* defaultUserNotificationCenter();

  void deliverNotification(const UserNotification& notice);
  // It is delivered only if the application still runs at its time.
  void scheduleNotification(const UserNotification& notice);
  QList<UserNotification> scheduledNotifications() const { return mScheduled; }
  void removeScheduledNotifications(const std::function<bool(const UserNotification&)>& matches);
  void removeDeliveredNotification(const UserNotification& notice);

  Weak<UserNotificationCenterDelegate> delegate;

 private slots:
  void actionInvoked(uint id, const QString& action);
  void notificationClosed(uint id) { mDelivered.remove(id); }

 private:
  UserNotificationCenter();
  void listenToDesktop();
  void deliverDue();

  QList<UserNotification> mScheduled;
  QHash<uint, UserNotification> mDelivered;
  QTimer mTimer;
  bool mListening = false;
};

}  // namespace kit
