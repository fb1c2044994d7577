#pragma once

#include <netinet/in.h>

#include <QString>

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>

class IProbeNetwork;

// One echo request, and its reply.
struct MXPingSummary {
  using Time = std::chrono::microseconds;  // of the network's clock

  // In seconds; 0 until there is a reply.
  double rtt() const;
  QString description() const;

  uint64_t sequenceNumber = 0;
  uint64_t payloadSize = 0;
  uint64_t ttl = 0;
  QString host = {};
  std::optional<Time> sendDate = {};
  std::optional<Time> receiveDate = {};
  int32_t status = 0;  // 0 while it is pending
};

// The events of a ping, on the main thread.
class MXPingDelegate {
 public:
  virtual ~MXPingDelegate() = default;

  virtual void pingDidSendPing(const MXPingSummary&) {}
  virtual void pingDidReceiveReply(const MXPingSummary&) {}
  // Late, twice, or from a router.
  virtual void pingDidReceiveUnexpectedReply(const MXPingSummary&) {}
  virtual void pingDidTimeout(const MXPingSummary&) {}
  virtual void pingDidFail(const QString& /*error*/) {}
  virtual void pingDidFailToSendPing(const MXPingSummary&, const QString& /*error*/) {}
};

// Pings one host. It is used on the main thread, and works on threads that nobody waits for, so
// that neither its own end nor the program's is held up.
class MXPing {
 public:
  struct Options {
    QString host;
    std::chrono::milliseconds timeout;
    std::chrono::milliseconds period;
  };

  // The delegate outlives it.
  MXPing(Options options, MXPingDelegate& delegate);
  ~MXPing() { stop(); }
  MXPing(const MXPing&) = delete;
  MXPing& operator=(const MXPing&) = delete;

  // When set, it makes the network in place of the system's.
  static inline std::function<std::unique_ptr<IProbeNetwork>()> makeNetwork;

  QString host() const;
  // Looks the host up and opens the socket. `done` gets a null text, or what went wrong.
  void setup(std::function<void(const QString& error)> done);
  void startPinging();
  // Nothing is told afterwards.
  void stop();

 private:
  struct Run;
  const std::shared_ptr<Run> mRun;
};

// The first IPv4 address. It may take many seconds: never call it on the main thread.
std::optional<in_addr> lookUpHost(const QString& name);
