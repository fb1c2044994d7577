#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <variant>

#include "multiscreen/upnp/xml.h"

// What the stack tells its client.
namespace upnp {

enum class EventType {
  kActionComplete,       // with an ActionEvent
  kAdvertisementAlive,   // with a DiscoveryEvent
  kAdvertisementByebye,  // the same
  kSearchResult,         // the same
  kEventReceived,        // with a StateEvent
  kSubscribeComplete,    // with a SubscriptionEvent
  kUnsubscribeComplete,  // the same
  kAutoRenewalFailed,    // the same
};

struct ActionEvent {
  int error = 0;
  std::string controlUrl = {};
  std::optional<XmlNode> answer = {};  // the response element, or a fault's "UPnPError"
};

struct DiscoveryEvent {
  int error = 0;
  std::string deviceId = {};    // with its "uuid:"
  std::string deviceType = {};  // empty when the message is about a root device or a service
  std::string location = {};
  int expires = 0;  // seconds
};

struct StateEvent {
  std::string subscriptionId;
  int sequence = 0;
  XmlNode changedVariables;
};

struct SubscriptionEvent {
  int error = 0;
  std::string subscriptionId = {};
  std::string publisherUrl = {};
  int timeout = 0;  // the seconds granted; -1 for ever
};

using Event = std::variant<ActionEvent, DiscoveryEvent, StateEvent, SubscriptionEvent>;

// Runs on a worker of the stack, several at a time, with no lock held. It must not finish the
// stack.
using Callback = std::function<int(EventType, const Event&, void* cookie)>;

}  // namespace upnp
