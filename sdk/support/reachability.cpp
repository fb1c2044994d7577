/*
 * Polls the network on a timer and reports changes only. Two statuses are kept, because a service
 * on this machine is reachable even without a network. Each check updates the interface status
 * first, then that of the service.
 */
#include "sdk/support/reachability.h"

#include <QCoreApplication>
#include <QUrl>

#include "common/osal/service_settings.h"
#include "sdk/kit/notifications.h"
#include "sdk/support/device.h"

namespace {

constexpr std::chrono::seconds kCheckInterval{3};

bool isServiceOnThisMachine() {
  return isThisMachine(QUrl(QString::fromStdString(AddressOf(services::kOpenApi).base)).host());
}

}  // namespace

bool isThisMachine(const QString& host) {
  // A bare "::1" would need brackets in a URL, so it is compared directly.
  return host == "::1" || IsSafeForTokens("http://" + host.toStdString());
}

bool isServiceReachable() { return hasNetworkConnection() || isServiceOnThisMachine(); }

ReachabilityMonitor* ReachabilityMonitor::sharedManager() {
  static auto* monitor = new ReachabilityMonitor;
  return monitor;
}

ReachabilityMonitor::ReachabilityMonitor() : isConnected(hasNetworkConnection) {
  moveToThread(qApp->thread());  // A reader on another thread may be the first to ask for it.
}

void ReachabilityMonitor::startMonitoring() {
  if (mTimer == 0) mTimer = startTimer(kCheckInterval, Qt::VeryCoarseTimer);
  // Forgetting the old values makes the check report both, even on a repeated start, which keeps
  // the running timer.
  mStatus = mInterfaceStatus = kUnknown;
  check();
}

void ReachabilityMonitor::check() {
  const int network = isConnected() ? kWiFi : kNotReachable;
  // Without a network but with a local service, the interface status is 0 and this one is 2.
  const int service = network == kWiFi || isServiceOnThisMachine() ? kWiFi : kNotReachable;
  // The new value is stored before the signal, so a slot reads it. At this point status() still
  // has its former value.
  if (mInterfaceStatus.exchange(network) != network) emit interfaceStatusChanged(network);
  if (mStatus.exchange(service) == service) return;
  emit statusChanged(service);
  kit::Notifications::post(kDidChangeNotification);
}
