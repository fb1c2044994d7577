/*
 * Turns the reachability monitor's reports into the application's own notifications along two
 * independent paths: one follows the monitor's signal and posts the old and new status, the other
 * follows its notification and posts only that something changed, so that readers ask
 * currentNetState for the number.
 */
#include "app/ConfigCenter/prismo/network_state.h"

#include "sdk/kit/notifications.h"
#include "sdk/support/reachability.h"

NUVNetworkStatusService* NUVNetworkStatusService::sharedInstance() {
  static auto* service = new NUVNetworkStatusService;
  return service;
}

void NUVNetworkStatusService::startMonitor() {
  previousNetworkStatus = ReachabilityMonitor::kUnknown;
  ReachabilityMonitor* monitor = ReachabilityMonitor::sharedManager();
  // Without this a second start would leave two connections and post each change twice.
  QObject::disconnect(mReports);
  mReports = QObject::connect(monitor, &ReachabilityMonitor::statusChanged, [this](int status) {
    // Posted before the field is overwritten, as the list needs the old status.
    kit::Notifications::post(networkChangeNotification,
                             QVariantList{previousNetworkStatus, status});
    previousNetworkStatus = status;
  });
  monitor->startMonitoring();
}

CorvaNetStateImp* CorvaNetStateImp::sharedInstance() {
  static auto* provider = new CorvaNetStateImp;
  return provider;
}

int CorvaNetStateImp::converter(int reachabilityStatus) {
  // Whatever is neither cellular nor Wi-Fi, the unknown status included, counts as 0.
  if (reachabilityStatus == ReachabilityMonitor::kCellular) return 4;
  return reachabilityStatus == ReachabilityMonitor::kWiFi ? 1 : 0;
}

CorvaNetStateImp::CorvaNetStateImp() {
  kit::Notifications::observe(ReachabilityMonitor::kDidChangeNotification, this,
                              [this](const QVariant&) { netWorkStatusChanged(); });
}

int CorvaNetStateImp::currentNetState() const {
  return converter(ReachabilityMonitor::sharedManager()->status());
}

void CorvaNetStateImp::netWorkStatusChanged() {
  kit::Notifications::post(CorvaNotificationNetStateChange);
}
