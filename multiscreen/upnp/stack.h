#pragma once

#include <chrono>
#include <map>
#include <mutex>
#include <stop_token>
#include <string>

#include "multiscreen/upnp/mini_server.h"
#include "multiscreen/upnp/subscriptions.h"
#include "multiscreen/upnp/thread_pool.h"
#include "multiscreen/upnp/upnp.h"

namespace upnp {

// One run of the stack, from UpnpInit to UpnpFinish. Any thread may call, also after finish(),
// which must come before the destructor.
class Stack {
 public:
  Stack(Network network, std::string localAddress, MiniServer::Sockets sockets);
  ~Stack() { mFinishing.request_stop(); }

  void finish();
  std::stop_token finishing() const { return mFinishing.get_token(); }
  int redetectAddress();

  int registerClient(Callback callback, ClientHandle& handle);
  int unregisterClient();
  bool isClient(ClientHandle handle) const;

  int search(int maxWaitSeconds, const std::string& target);
  int sendAction(const std::string& controlUrl, const std::string& serviceType,
                 const XmlNode& action, Callback callback, Cookie cookie);
  int subscribe(const std::string& publisherUrl, int seconds, Callback callback, Cookie cookie);
  int unsubscribe(const std::string& id, Callback callback, Cookie cookie);

 private:
  using Clock = std::chrono::steady_clock;

  void takeDatagram(const std::string& datagram);
  void takeConnection(Socket connection);
  bool isSearchedFor(const std::string& target) const;
  std::string localAddress() const;
  void tellClient(EventType type, const Event& event) const;

  const Network mNetwork;
  const uint16_t mEventPort;
  std::stop_source mFinishing;

  mutable std::mutex mLock;
  std::string mLocalAddress;
  Callback mClient;
  std::map<std::string, Clock::time_point> mSearches;  // until when each target may be answered

  // Apart, so that slow descriptions and idle connections never hold up a request.
  ThreadPool mSendPool;
  ThreadPool mReceivePool;
  ThreadPool mConnectionPool;
  Subscriptions mSubscriptions;
  MiniServer mMiniServer;  // last: its thread uses the others
};

}  // namespace upnp
