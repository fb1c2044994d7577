#pragma once

#include <QObject>
#include <QStringList>

#include <functional>
#include <memory>
#include <optional>

#include "player/playerengine/statistics/playlink/ping_utility.h"

// Pings hosts one after the other, and makes a line of each event. Main thread only.
class PNNetworkPing : public QObject, private MXPingDelegate {
 public:
  using Completion = std::function<void(const QStringList& lines)>;

  static inline std::chrono::milliseconds timeForEachHost = std::chrono::seconds(3);

  // A host that cannot be set up ends the sequence.
  void doPingWithComplete(Completion completion);

  // Without it, the scheduling host. Empty names are left out.
  std::optional<QStringList> serverArray;

 private:
  void startPingAction();
  void onPingFinished();
  void addLine(const char* event, const QString& text);

  void pingDidReceiveReply(const MXPingSummary& summary) override;
  void pingDidReceiveUnexpectedReply(const MXPingSummary& summary) override;
  void pingDidTimeout(const MXPingSummary& summary) override;
  void pingDidFail(const QString& error) override;
  void pingDidFailToSendPing(const MXPingSummary& summary, const QString& error) override;

  qsizetype runningInex = 0;
  QStringList resultArray;
  Completion finishblock;
  std::unique_ptr<MXPing> ping;  // of the present host
};

// Evidence about the network, as text. Tests are started and completed on the main thread.
struct PNNetworkDoctor {
  static void getNetworkTestResult(PNNetworkPing::Completion completion);
  // More hosts, and last the line of a name look-up.
  static void getNetworkFullTestResult(PNNetworkPing::Completion completion);
  static QString getHttpDNSResultLog();
  // The address, or what went wrong. It may take many seconds: never call it on the main thread.
  static QString getIPWithHostName(const QString& name);
};
