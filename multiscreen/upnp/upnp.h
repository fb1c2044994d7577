#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>

#include "multiscreen/upnp/errors.h"
#include "multiscreen/upnp/events.h"
#include "multiscreen/upnp/socket.h"

// The process's one UPnP stack: the control-point half of the protocol, over IPv4. Any thread may
// call; the results are the codes of errors.h.
namespace upnp {

using ClientHandle = int32_t;
constexpr ClientHandle kNoClient = -1;

// Travels with a request and reaches its callback. The stack lets go of it afterwards, or when it
// drops the request from a full queue or at its finish.
using Cookie = std::shared_ptr<void>;

struct Network {
  std::string interfaceName = {};  // empty: the first that leads to a local network
  uint16_t ssdpPort = kSsdpPort;   // another one makes a network apart, as tests need it
};

// Counts from the next UpnpInit on.
void UpnpSetNetwork(const Network& network);
// The interface that the stack would start on now, whether it runs or not.
std::optional<LocalInterface> UpnpLocalInterface();

int UpnpInit();
// Breaks off what is under way and waits for the workers. Not to be called from a callback.
int UpnpFinish();
// Follows the machine to its new address, after a change of network.
int UpnpRedetectAddress();
// Requested when the stack finishes, and at once when it does not run.
std::stop_token UpnpFinishing();

// One client at a time. Its callback gets the discovery events and those of its subscriptions.
int UpnpRegisterClient(Callback callback, ClientHandle& handle);
int UpnpUnRegisterClient(ClientHandle handle);

int UpnpSearchAsync(ClientHandle handle, int maxWaitSeconds, const std::string& target);

// These return at once. After 0 the callback gets the outcome, unless the request is dropped.
int UpnpSendActionAsync(ClientHandle handle, const std::string& controlUrl,
                        const std::string& serviceType, const XmlNode& action, Callback callback,
                        Cookie cookie);
int UpnpSubscribeAsync(ClientHandle handle, const std::string& publisherUrl, int seconds,
                       Callback callback, Cookie cookie);
int UpnpUnSubscribeAsync(ClientHandle handle, const std::string& subscriptionId, Callback callback,
                         Cookie cookie);

// Waits for the device. Works without a running stack too.
int UpnpDownloadXmlDoc(const std::string& url, std::optional<XmlNode>& document);

}  // namespace upnp
