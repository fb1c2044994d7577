#pragma once

#include <QObject>

// Its object is a list of two statuses of the ReachabilityMonitor: the one before and the new one.
inline constexpr char networkChangeNotification[] = "networkChangeNotification";
inline constexpr char CorvaNotificationNetStateChange[] = "CorvaNotificationNetStateChange";

// Tells the pages when the network comes and goes. Main thread only.
class NUVNetworkStatusService {
 public:
  static NUVNetworkStatusService* sharedInstance();

  // The first change, from -1, is posted before it returns.
  void startMonitor();

  int previousNetworkStatus = -1;

 private:
  QMetaObject::Connection mReports;
};

// The network's state as the request layer counts it: 0 none, 1 Wi-Fi or cable, 4 cellular.
class CorvaNetStateImp : public QObject {
 public:
  static CorvaNetStateImp* sharedInstance();
  static int converter(int reachabilityStatus);

  CorvaNetStateImp();

  int currentNetState() const;
  void netWorkStatusChanged();
};
