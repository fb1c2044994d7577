#pragma once

#include "app/kit/user_notifications.h"

// Schedules the notices that the online configuration asks for, and acts on clicks on them and on
// the download page's. Main thread only.
class HotDeliveryCenter : public QObject, public kit::UserNotificationCenterDelegate {
 public:
  enum ReportKind { kShown = 1, kClicked = 2 };

  explicit HotDeliveryCenter(QObject* parent = nullptr);

  void refreshPrismoConfigSetting();
  static void clearHotDeliveryNotify();
  static void reportLocalPushPV(int kind, const QString& action, const QString& param);

  bool userNotificationCenterShouldPresentNotification(const kit::UserNotification&) override {
    return true;
  }
  void userNotificationCenterDidDeliverNotification(const kit::UserNotification& notice) override;
  void userNotificationCenterDidActivateNotification(const kit::UserNotification& notice) override;
};
