#include "multiscreen/upnp/upnp.h"

#include <mutex>
#include <utility>

#include "multiscreen/upnp/http_client.h"
#include "multiscreen/upnp/stack.h"

namespace upnp {
namespace {

struct Process {
  std::mutex lock;
  Network network;
  std::shared_ptr<Stack> stack;
};

// Never destroyed: a program may end while the stack runs.
Process& process() {
  static Process& instance = *new Process;
  return instance;
}

std::shared_ptr<Stack> runningStack() {
  const std::lock_guard lock(process().lock);
  return process().stack;
}

int asClient(ClientHandle handle, const std::function<int(Stack&)>& operation) {
  const auto stack = runningStack();
  if (!stack) return kNotStarted;
  return stack->isClient(handle) ? operation(*stack) : kInvalidHandle;
}

}  // namespace

void UpnpSetNetwork(const Network& network) {
  const std::lock_guard lock(process().lock);
  process().network = network;
}

std::optional<LocalInterface> UpnpLocalInterface() {
  const std::lock_guard lock(process().lock);
  return DetectLocalInterface(process().network.interfaceName);
}

int UpnpInit() {
  auto& [mutex, network, stack] = process();
  const std::lock_guard lock(mutex);
  if (stack) return kAlreadyStarted;
  const auto address = DetectLocalAddress(network.interfaceName);
  if (!address) return kInvalidInterface;

  MiniServer::Sockets sockets{Socket::listening(), Socket::ssdpListener(network.ssdpPort),
                              Socket::udp(), Socket::udp("127.0.0.1")};
  if (!sockets.http.valid() || !sockets.announcements.joinSsdpGroup(*address) ||
      !sockets.searches.valid() || !sockets.stop.valid()) {
    return kSocketBind;
  }
  stack = std::make_shared<Stack>(network, *address, std::move(sockets));
  return kSuccess;
}

int UpnpFinish() {
  std::unique_lock lock(process().lock);
  const auto stack = std::exchange(process().stack, nullptr);
  lock.unlock();
  if (!stack) return kNotStarted;
  stack->finish();
  return kSuccess;
}

int UpnpRedetectAddress() {
  const auto stack = runningStack();
  return stack ? stack->redetectAddress() : kNotStarted;
}

std::stop_token UpnpFinishing() {
  if (const auto stack = runningStack()) return stack->finishing();
  std::stop_source finished;
  finished.request_stop();
  return finished.get_token();
}

int UpnpRegisterClient(Callback callback, ClientHandle& handle) {
  const auto stack = runningStack();
  return stack ? stack->registerClient(std::move(callback), handle) : kNotStarted;
}

int UpnpUnRegisterClient(ClientHandle handle) { return asClient(handle, &Stack::unregisterClient); }

int UpnpSearchAsync(ClientHandle handle, int maxWaitSeconds, const std::string& target) {
  return asClient(handle, [&](Stack& stack) { return stack.search(maxWaitSeconds, target); });
}

int UpnpSendActionAsync(ClientHandle handle, const std::string& controlUrl,
                        const std::string& serviceType, const XmlNode& action, Callback callback,
                        Cookie cookie) {
  return asClient(handle, [&](Stack& stack) {
    return stack.sendAction(controlUrl, serviceType, action, callback, std::move(cookie));
  });
}

int UpnpSubscribeAsync(ClientHandle handle, const std::string& publisherUrl, int seconds,
                       Callback callback, Cookie cookie) {
  return asClient(handle, [&](Stack& stack) {
    return stack.subscribe(publisherUrl, seconds, callback, std::move(cookie));
  });
}

int UpnpUnSubscribeAsync(ClientHandle handle, const std::string& subscriptionId, Callback callback,
                         Cookie cookie) {
  return asClient(handle, [&](Stack& stack) {
    return stack.unsubscribe(subscriptionId, callback, std::move(cookie));
  });
}

int UpnpDownloadXmlDoc(const std::string& url, std::optional<XmlNode>& document) {
  const auto stack = runningStack();
  const HttpAnswer answer =
      HttpExchange({.url = url}, stack ? stack->finishing() : std::stop_token());
  if (answer.error != kSuccess) return answer.error;
  if (answer.status != 200) return kInvalidUrl;
  document = XmlNode::parse(answer.body);
  return document ? kSuccess : kInvalidDescription;
}

}  // namespace upnp
