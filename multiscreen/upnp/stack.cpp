#include "multiscreen/upnp/stack.h"

#include <algorithm>

#include "multiscreen/upnp/event_server.h"
#include "multiscreen/upnp/soap.h"
#include "multiscreen/upnp/ssdp.h"

namespace upnp {
namespace {

constexpr ClientHandle kTheClient = 1;
constexpr int kSearchCopies = 2;  // wireless networks lose multicast
constexpr std::chrono::seconds kLateAnswerGrace(5);

}  // namespace

Stack::Stack(Network network, std::string localAddress, MiniServer::Sockets sockets)
    : mNetwork(std::move(network)),
      mEventPort(sockets.http.port()),
      mLocalAddress(std::move(localAddress)),
      mSubscriptions(
          finishing(),
          [this](const SubscriptionEvent& event) {
            mReceivePool.add([this, event] { tellClient(EventType::kAutoRenewalFailed, event); });
          }),
      mMiniServer(std::move(sockets), {std::bind_front(&Stack::takeDatagram, this),
                                       std::bind_front(&Stack::takeConnection, this)}) {}

void Stack::finish() {
  unregisterClient();
  mFinishing.request_stop();
  mMiniServer.StopMiniServer();
  mSubscriptions.waitForRenewer();
  for (ThreadPool* pool : {&mConnectionPool, &mReceivePool, &mSendPool}) pool->shutDown();
}

int Stack::redetectAddress() {
  const auto address = DetectLocalAddress(mNetwork.interfaceName);
  const auto sockets = mMiniServer.sockets();
  if (!address || !sockets || !sockets->announcements.joinSsdpGroup(*address)) {
    return kInvalidInterface;
  }
  const std::lock_guard lock(mLock);
  mLocalAddress = *address;
  return kSuccess;
}

int Stack::registerClient(Callback callback, ClientHandle& handle) {
  if (!callback) return kInvalidParameter;
  const std::lock_guard lock(mLock);
  if (mClient) return kAlreadyRegistered;
  mClient = std::move(callback);
  handle = kTheClient;
  return kSuccess;
}

int Stack::unregisterClient() {
  {
    const std::lock_guard lock(mLock);
    mClient = nullptr;
    mSearches.clear();
  }
  mSubscriptions.unsubscribeAll();
  return kSuccess;
}

bool Stack::isClient(ClientHandle handle) const {
  const std::lock_guard lock(mLock);
  return mClient && handle == kTheClient;
}

int Stack::search(int maxWaitSeconds, const std::string& target) {
  redetectAddress();  // a machine that changes networks quickly, or while it sleeps, tells nobody
  {
    const std::lock_guard lock(mLock);
    mSearches[target] = Clock::now() + std::chrono::seconds(maxWaitSeconds) + kLateAnswerGrace;
  }
  const auto sockets = mMiniServer.sockets();
  if (!sockets || !sockets->searches.multicastFrom(localAddress())) return kSocketWrite;
  const std::string message = SearchMessage(target, maxWaitSeconds);
  for (int copy = 0; copy < kSearchCopies; ++copy) {
    if (!sockets->searches.sendTo(message, Endpoint(kSsdpGroup, mNetwork.ssdpPort))) {
      return kSocketWrite;
    }
  }
  return kSuccess;
}

int Stack::sendAction(const std::string& controlUrl, const std::string& serviceType,
                      const XmlNode& action, Callback callback, Cookie cookie) {
  return mSendPool.add([=, this] {
    const ActionEvent outcome = SoapSendAction(controlUrl, serviceType, action, finishing());
    callback(EventType::kActionComplete, outcome, cookie.get());
  });
}

int Stack::subscribe(const std::string& publisherUrl, int seconds, Callback callback,
                     Cookie cookie) {
  const std::string delivery = "http://" + localAddress() + ":" + std::to_string(mEventPort) + "/";
  return mSendPool.add([=, this] {
    const SubscriptionEvent outcome = mSubscriptions.subscribe(publisherUrl, delivery, seconds);
    callback(EventType::kSubscribeComplete, outcome, cookie.get());
  });
}

int Stack::unsubscribe(const std::string& id, Callback callback, Cookie cookie) {
  if (id.empty()) return kInvalidSubscription;
  return mSendPool.add([=, this] {
    callback(EventType::kUnsubscribeComplete, mSubscriptions.unsubscribe(id), cookie.get());
  });
}

// Read here and not in the job: an answer that came in time counts however long it is queued, and
// the chatter of other control points takes no place in the queue.
void Stack::takeDatagram(const std::string& datagram) {
  const auto message = ParseSsdpMessage(datagram);
  if (!message) return;
  if (message->type == EventType::kSearchResult && !isSearchedFor(message->target)) return;
  mReceivePool.add([this, message] { tellClient(message->type, message->event); });
}

void Stack::takeConnection(Socket connection) {
  mConnectionPool.add([this, socket = std::make_shared<Socket>(std::move(connection))] {
    const auto isSubscribed = std::bind_front(&Subscriptions::contains, &mSubscriptions);
    const auto event = ReceiveEvent(*socket, isSubscribed, finishing());
    *socket = Socket();
    if (event) tellClient(EventType::kEventReceived, *event);
  });
}

bool Stack::isSearchedFor(const std::string& target) const {
  const std::lock_guard lock(mLock);
  return std::ranges::any_of(mSearches, [&](const auto& search) {
    return Clock::now() < search.second && AnswersSearch(target, search.first);
  });
}

std::string Stack::localAddress() const {
  const std::lock_guard lock(mLock);
  return mLocalAddress;
}

void Stack::tellClient(EventType type, const Event& event) const {
  std::unique_lock lock(mLock);
  const Callback client = mClient;
  lock.unlock();
  if (client) client(type, event, nullptr);
}

}  // namespace upnp
