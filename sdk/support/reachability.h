#pragma once

#include <QObject>

#include <atomic>
#include <functional>

// Whether the name or address means this machine.
bool isThisMachine(const QString& host);
// Whether there is a network, or none is needed because the service runs on this machine.
bool isServiceReachable();

// Watches the network. Any thread may read the two statuses; all else is for the main thread.
class ReachabilityMonitor : public QObject {
  Q_OBJECT

 public:
  // A cable counts as Wi-Fi, and so does a cellular modem, which can't be told apart.
  enum Status { kUnknown = -1, kNotReachable = 0, kCellular = 1, kWiFi = 2 };
  // Posted, without an object, after `statusChanged`.
  static constexpr char kDidChangeNotification[] = "ReachabilityDidChange";

  static ReachabilityMonitor* sharedManager();

  // Reports both statuses before it returns, and from then on each change.
  void startMonitoring();
  // Looks now, as the monitor does every few seconds.
  void check();

  // Of the way to the service. Both are unknown until the monitor is started.
  int status() const { return mStatus; }
  // Of the network itself, wherever the service runs: what casting needs.
  int interfaceStatus() const { return mInterfaceStatus; }

  // Tests put their own network here.
  std::function<bool()> isConnected;

 signals:
  void statusChanged(int status);
  void interfaceStatusChanged(int status);

 private:
  ReachabilityMonitor();
  void timerEvent(QTimerEvent*) override { check(); }

  std::atomic<int> mStatus = kUnknown;
  std::atomic<int> mInterfaceStatus = kUnknown;
  int mTimer = 0;
};
