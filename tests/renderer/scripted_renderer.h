#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "multiscreen/upnp/socket.h"
#include "tests/support/http_server.h"

namespace support {

// While it lives, the UPnP stack starts on the loopback interface with an SSDP port of its own, so
// that a test meets no other test's renderers. It begins and ends with the default settings.
class PrivateNetwork {
 public:
  PrivateNetwork();
  ~PrivateNetwork();

  uint16_t ssdpPort() const { return mReservation.port(); }

 private:
  const upnp::Socket mReservation = upnp::Socket::udp("127.0.0.1");
};

// A loopback address that no other process or call uses: a port that closes on it stays closed.
std::string unusedLoopbackAddress();

HttpReply soapAnswer(const std::string& action, const std::string& elements);
HttpReply soapFault(int code);

// A media renderer inside the test program. It answers searches and actions, keeps a transport
// state, a volume and a mute switch, and sends events. Destroying it makes it fall silent.
class ScriptedRenderer {
 public:
  explicit ScriptedRenderer(uint16_t ssdpPort, const std::string& name = "Television",
                            const std::string& manufacturer = "Acme");

  const std::string& address() const { return mAddress; }
  const std::string& udn() const { return mUdn; }
  std::string location() const { return mServer.url("/description.xml"); }
  std::string controlUrl() const { return mServer.url("/AVTransport/control"); }
  std::string eventUrl() const { return mServer.url("/AVTransport/event"); }
  // To replace the description, or to see the requests.
  HttpServer& server() { return mServer; }

  void announce() const;
  void sayByebye() const;

  // From now on the action gets this reply and has no effect.
  void script(const std::string& action, HttpReply reply);
  void restore(const std::string& action);
  // Such as "TransportState", "RelTime", "TrackDuration" or "Volume". A new transport state is sent
  // to the subscriber.
  void set(const std::string& variable, const std::string& value);

  // Oldest first, each like "Seek InstanceID=0 Unit=REL_TIME Target=00:00:10".
  std::vector<std::string> actions() const;
  // The targets that were searched for.
  std::vector<std::string> searches() const;

 private:
  using Variables = std::map<std::string, std::string>;

  HttpReply perform(const HttpRequest& request);
  HttpReply subscribe(const HttpRequest& request);
  void notify(const std::string& kind) const;
  void answerSearch();
  void sendEvent();
  std::string identity(const std::string& target) const;

  const std::string mAddress = unusedLoopbackAddress();
  const std::string mUdn = "uuid:scripted-" + mAddress;
  const uint16_t mSsdpPort;
  const upnp::Socket mGroup;
  const upnp::Socket mSender = upnp::Socket::udp("127.0.0.1");

  mutable std::mutex mLock;
  Variables mVariables;
  std::map<std::string, HttpReply> mScript;
  std::vector<std::string> mActions;
  std::vector<std::string> mSearches;
  std::string mSubscriber;
  std::string mStateLastSent;
  int mEventCount = 0;

  HttpServer mServer{mAddress};
  std::jthread mThread;
};

}  // namespace support
