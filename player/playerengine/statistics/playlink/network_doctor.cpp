/*
 * Gathers evidence about the network as lines of text. pingHosts chooses the hosts and makes a
 * PNNetworkPing, which takes them in turn by timer, with one MXPing for each, and turns the
 * delegate's calls into lines. The lines then go to the completion; in the full test they first
 * pass through addLookUp, which adds the result of a name look-up made on another thread.
 */
#include "player/playerengine/statistics/playlink/network_doctor.h"

#include <QCoreApplication>
#include <QRandomGenerator>
#include <QTimer>
#include <QUrl>

#include <thread>

#include "common/osal/service_settings.h"
#include "media/rezav/utils/probe_network.h"
#include "player/playerengine/base/vantor.h"
#include "player/playerengine/statistics/monitor/internet_status.h"
#include "sdk/kit/serial_queue.h"

namespace {

using namespace std::chrono_literals;

constexpr char kNoAddress[] = "error with no phot. gethostbyname give nothing.";

QString setting(const ServiceKey& key) { return QString::fromStdString(ValueOf(key)); }

QString hostOf(const Service& service) {
  return QUrl(QString::fromStdString(AddressOf(service).base)).host();
}

// A configured list replaces the defaults even if it is empty, and then no host is pinged; only a
// null one leaves the defaults. The parts of "a, b,,c" are cleaned later, in doPingWithComplete,
// to a, b and c.
void pingHosts(const char* switchGroup, const QStringList& defaultHosts,
               PNNetworkPing::Completion completion) {
  const QString list = MXEVantor::getConfigByGroupName(switchGroup, "ping_host", {});
  auto* sequence = new PNNetworkPing;
  sequence->setParent(QCoreApplication::instance());  // the program's end stops it
  sequence->serverArray = list.isNull() ? defaultHosts : list.split(',');
  sequence->doPingWithComplete([sequence, completion](const QStringList& lines) {
    // This runs inside a method of the sequence and inside its stored completion, so the deletion
    // has to wait for the event loop.
    sequence->deleteLater();
    completion(lines);
  });
}

// No resolver has this name in its cache.
void addLookUp(const QStringList& lines, const PNNetworkPing::Completion& completion) {
  const QString domain = setting(service_keys::kCdnDiagnosisDomain);
  // The number is from 0 to 999. The domains "d.test" and ".d.test" both give a name like
  // "rand42.d.test", with one dot between.
  const QString name = QString("rand%1").arg(QRandomGenerator::global()->bounded(1000)) +
                       (domain.isEmpty() || domain.startsWith('.') ? "" : ".") + domain;
  const auto complete = [lines, completion, name](const QString& answer) {
    completion(lines + QStringList{QString("\n hostStr is %1 and ip is %2\n").arg(name, answer)});
  };
  if (domain.isEmpty()) return complete(kNoAddress);
  // The look-up blocks, so it gets a thread of its own, and the answer is posted back because
  // completions belong to the main thread. The captures are copies, since this function has
  // returned by then.
  std::thread([name, complete] {
    kit::postToMain(
        [complete, answer = PNNetworkDoctor::getIPWithHostName(name)] { complete(answer); });
  }).detach();
}

}  // namespace

void PNNetworkPing::doPingWithComplete(Completion completion) {
  // Only a missing list gets the default. An empty one stays empty, and the completion then runs
  // before this call returns.
  if (!serverArray) serverArray = QStringList{setting(service_keys::kCdnSchedulingHost)};
  // Trimming comes first, so that names of blanks alone become empty and are removed with the
  // rest.
  for (QString& host : *serverArray) host = host.trimmed();
  serverArray->removeAll(QString());
  finishblock = std::move(completion);
  resultArray.clear();
  startPingAction();
}

void PNNetworkPing::startPingAction() {
  if (runningInex >= serverArray->size()) return onPingFinished();
  // The delegate base is private, so the conversion must happen here; std::make_unique has no
  // access to it.
  MXPingDelegate& self = *this;
  ping = std::make_unique<MXPing>(MXPing::Options{serverArray->at(runningInex), 1s, 900ms}, self);
  ping->setup([this](const QString& error) {
    // The lines of earlier hosts are still delivered, but later hosts are not tried and the error
    // text is not among the lines.
    if (!error.isNull()) return onPingFinished();
    ping->startPinging();
    // The object is the timer's context, so the step is not run once the object is gone.
    QTimer::singleShot(timeForEachHost, this, [this] {
      ++runningInex;
      ping.reset();
      startPingAction();
    });
  });
}

void PNNetworkPing::onPingFinished() {
  // For an empty list there is no ping to release, and the completion gets no lines.
  ping.reset();
  finishblock(resultArray);
}

void PNNetworkPing::addLine(const char* event, const QString& text) {
  // The host's name is read from the present ping, so one must exist whenever a line is added.
  resultArray << QString("[host %1][%2] %3").arg(ping->host(), event, text);
}

void PNNetworkPing::pingDidReceiveReply(const MXPingSummary& summary) {
  addLine("ReceiveReply", "summary " + summary.description());
}

void PNNetworkPing::pingDidReceiveUnexpectedReply(const MXPingSummary& summary) {
  addLine("ReceiveUnexpectedReply", "summary " + summary.description());
}

void PNNetworkPing::pingDidTimeout(const MXPingSummary& summary) {
  addLine("Timeout", "summary " + summary.description());
}

void PNNetworkPing::pingDidFail(const QString& error) {
  addLine("FailWithError", "error " + error);
}

void PNNetworkPing::pingDidFailToSendPing(const MXPingSummary& summary, const QString& error) {
  addLine("FailToSendPing", "summary " + summary.description() + " error " + error);
}

void PNNetworkDoctor::getNetworkTestResult(PNNetworkPing::Completion completion) {
  pingHosts("play_link_ping_host", {setting(service_keys::kCdnSchedulingHost)},
            std::move(completion));
}

// The pings run first and the look-up starts only after the last host, which keeps its line at the
// end.
void PNNetworkDoctor::getNetworkFullTestResult(PNNetworkPing::Completion completion) {
  const QStringList hosts = {setting(service_keys::kCdnSchedulingHost), hostOf(services::kPlayInfo),
                             hostOf(services::kStatisticsCollector),
                             setting(service_keys::kCdnEdgeHost)};
  pingHosts("play_link_ping_full_host", hosts,
            [completion](const QStringList& lines) { addLookUp(lines, completion); });
}

// The player has no client for names over HTTP.
QString PNNetworkDoctor::getHttpDNSResultLog() { return "lastDnsValue is nil, no http dns log.\n"; }

QString PNNetworkDoctor::getIPWithHostName(const QString& name) {
  // An offline machine gets its answer here, without waiting for a look-up that would fail.
  if (internetStatus() == ReachabilityMonitor::kNotReachable) {
    return "error with MX_NETWORK_STATUS NotReachable.";
  }
  const std::optional<in_addr> address = lookUpHost(name);
  return address ? QString::fromStdString(DottedAddress(*address)) : kNoAddress;
}
