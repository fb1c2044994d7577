/*
 * Pings one host from worker threads and brings the news to a delegate on the main thread. MXPing
 * is a thin handle; its Run holds the state and is shared with the workers and the posted tasks,
 * so it lasts as long as one of them needs it. Call startPinging only after setup has reported
 * success, because both workers use the same state without a lock. stop sets a flag that ends the
 * loop and silences tasks not yet run.
 */
#include "player/playerengine/statistics/playlink/ping_utility.h"

#include <netdb.h>
#include <netinet/ip_icmp.h>

#include <atomic>
#include <map>
#include <thread>

#include "media/rezav/utils/probe_network.h"
#include "player/playerengine/statistics/monitor/record_values.h"
#include "sdk/kit/serial_queue.h"

namespace {

using namespace std::chrono_literals;

constexpr int32_t kSocket = 0;
constexpr int32_t kTimeToLive = 64;
constexpr uint64_t kPayloadSize = 56;
constexpr auto kLongestPoll = 50ms;

}  // namespace

double MXPingSummary::rtt() const {
  // A reply that was not awaited has no send date, so its time is shown as 0.
  if (!sendDate || !receiveDate) return 0;
  return std::chrono::duration<double>(*receiveDate - *sendDate).count();
}

QString MXPingSummary::description() const {
  // The time turns from seconds to milliseconds: 0.025 becomes 25. A ping that timed out still has
  // status 0 and reads "Pending".
  return QString("[%1] %2 from %3: bytes=%4 time=%5ms TTL=%6\n")
      .arg(QString::number(sequenceNumber), status != 0 ? "Reply" : "Pending", host,
           QString::number(payloadSize), decimalText(rtt() * 1000), QString::number(ttl));
}

std::optional<in_addr> lookUpHost(const QString& name) {
  addrinfo wanted{};
  // Asking for IPv4 alone is what makes the cast to sockaddr_in below valid. Of several addresses
  // the first is taken.
  wanted.ai_family = AF_INET;
  addrinfo* found = nullptr;
  if (getaddrinfo(name.toUtf8().constData(), nullptr, &wanted, &found) != 0) return {};
  const in_addr address = reinterpret_cast<const sockaddr_in*>(found->ai_addr)->sin_addr;
  freeaddrinfo(found);
  return address;
}

// What the workers share with the main thread. One worker runs at a time.
struct MXPing::Run : std::enable_shared_from_this<Run> {
  Run(Options chosen, MXPingDelegate& receiver) : options(std::move(chosen)), delegate(receiver) {}

  QString open();
  void pingUntilStopped();
  void send(uint16_t sequence);
  void receive(const ProbeReply& reply);
  void dropOverdue();

  // The flag is read when the task runs, not when it is posted, so a stop on the main thread also
  // silences news already in the queue. The delegate must therefore live until the stop.
  void onMain(std::function<void()> task) {
    kit::postToMain([self = shared_from_this(), task = std::move(task)] {
      if (!self->isStopped) task();
    });
  }
  // The arguments are copied, as the worker's own values may be gone when the delegate is called.
  // The plain this is kept valid by the pointer that onMain holds.
  template <class News, class... Arguments>
  void tell(News news, Arguments... arguments) {
    onMain([this, news, arguments...] { (delegate.*news)(arguments...); });
  }

  const Options options;
  MXPingDelegate& delegate;
  std::atomic<bool> isStopped = false;
  std::unique_ptr<IProbeNetwork> network;
  std::optional<in_addr> address;  // once it is set up
  // Pings sent and not yet answered, by sequence number. Only the pinging worker touches them.
  std::map<uint16_t, MXPingSummary> pending;
};

QString MXPing::Run::open() {
  // The socket comes before the look-up, so a refusal by the system is told without waiting for
  // the name. A null text means success.
  if (!network->OpenSocket(kSocket)) return "The system allows no ping";
  address = lookUpHost(options.host);
  return address ? QString() : "The host is not known";
}

void MXPing::Run::pingUntilStopped() {
  if (!address) return tell(&MXPingDelegate::pingDidFail, QString("The ping is not set up"));
  uint16_t sequence = 0;
  // The first ping is due at once.
  for (auto due = network->Now(); !isStopped;) {
    if (network->Now() >= due) {
      send(sequence++);
      // Counted from after the send, so a slow round delays later pings and does not cause a burst
      // of them.
      due = network->Now() + options.period;
    }
    // The poll is kept short so that a stop and the next due time are noticed soon. Replies are
    // taken before overdue pings are dropped, so a reply found in this round wins over the
    // timeout.
    for (const ProbeReply& reply : network->Poll(kLongestPoll)) receive(reply);
    dropOverdue();
  }
}

void MXPing::Run::send(uint16_t sequence) {
  const MXPingSummary summary{.sequenceNumber = sequence,
                              .payloadSize = kPayloadSize,
                              .host = options.host,
                              .sendDate = network->Now()};
  if (!network->Send(kSocket, *address, kTimeToLive, sequence)) {
    // A ping that was not sent never becomes pending, so no timeout is told for it later.
    return tell(&MXPingDelegate::pingDidFailToSendPing, summary, QString("It could not be sent"));
  }
  pending[sequence] = summary;
  tell(&MXPingDelegate::pingDidSendPing, summary);
}

void MXPing::Run::receive(const ProbeReply& reply) {
  const auto sent = pending.find(reply.sequence);
  // A second reply to number 7 is unexpected, because the first one removed the entry. A message
  // of another type is unexpected too, and leaves the ping pending until its own reply or timeout.
  const bool isAwaited = sent != pending.end() && reply.type == ICMP_ECHOREPLY;
  MXPingSummary summary{.sequenceNumber = reply.sequence,
                        .payloadSize = reply.data.size(),
                        .host = QString::fromStdString(reply.address)};
  // The stored summary brings back the send date, without which there is no round-trip time, and
  // the host's name in place of the reply's address.
  if (isAwaited) summary = pending.extract(sent).mapped();
  summary.ttl = reply.ttl;
  summary.receiveDate = reply.time;
  summary.status = 1;
  tell(isAwaited ? &MXPingDelegate::pingDidReceiveReply
                 : &MXPingDelegate::pingDidReceiveUnexpectedReply,
       summary);
}

void MXPing::Run::dropOverdue() {
  std::erase_if(pending, [this](const auto& entry) {
    // With a timeout of 900 ms a ping aged exactly 900 ms stays. The check runs once a round, so
    // the news can come somewhat later than the limit.
    const bool isOverdue = network->Now() - *entry.second.sendDate > options.timeout;
    if (isOverdue) tell(&MXPingDelegate::pingDidTimeout, entry.second);
    return isOverdue;
  });
}

MXPing::MXPing(Options options, MXPingDelegate& delegate)
    : mRun(std::make_shared<Run>(std::move(options), delegate)) {
  // A set makeNetwork takes the place of the ICMP network.
  mRun->network = makeNetwork ? makeNetwork() : CreateIcmpNetwork();
}

QString MXPing::host() const { return mRun->options.host; }

void MXPing::setup(std::function<void(const QString&)> done) {
  // The thread holds the Run and not this object, so the handle may go away during the look-up.
  // After a stop, done is not called.
  std::thread([run = mRun, done = std::move(done)] {
    run->onMain([done, error = run->open()] { done(error); });
  }).detach();
}

void MXPing::startPinging() {
  std::thread([run = mRun] { run->pingUntilStopped(); }).detach();
}

// This does not wait for the worker, which may still finish its present round.
void MXPing::stop() { mRun->isStopped = true; }
