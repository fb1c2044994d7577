/*
 * Subscribes to a renderer's AVTransport events and cancels this again. A request finds the event
 * address, wraps the renderer in a record and hands both to the stack. When a subscription
 * completes, its id is kept under the publisher's address and the result goes through the event
 * callback to the delegate. Cancelling takes the id from there, so it depends on an earlier
 * completion for the same address.
 */
#include "multiscreen/dlna/subscription.h"

#include <map>
#include <mutex>

#include "multiscreen/dlna/client_callback.h"
#include "multiscreen/dlna/control_point_state.h"
#include "multiscreen/dlna/device_manager.h"

namespace dlna {
namespace {

constexpr char kSubscribe[] = "SubscribeEvent";
constexpr int kRequestedSeconds = 1810;

std::mutex gLock;
// The latest subscription of each event address. Never destroyed: the stack's threads may outlive
// main.
auto& gSubscriptionIds = *new std::map<std::string, std::string>;

std::string takeSubscriptionId(const std::string& eventUrl) {
  // Finding and removing happen under one lock, so of two cancellations at once only one gets the
  // id; the other gets the empty text.
  const std::lock_guard lock(gLock);
  const auto entry = gSubscriptionIds.extract(eventUrl);
  return entry ? entry.mapped() : "";
}

// None when no request can be made.
std::optional<std::string> eventUrlFor(const char* text, const DmrDevice& renderer) {
  const DeviceService* transport = FindService(renderer.serviceList, kAvTransport);
  if (State().client == upnp::kNoClient || !text || !transport) return std::nullopt;
  return transport->eventSubURL;
}

}  // namespace

int32_t SendSubscribe(const char* text, Cookie&& cookie, DmrDevice renderer) {
  // The address is copied out before the renderer is moved into the record below.
  const auto url = eventUrlFor(text, renderer);
  if (!url) return kNothingSent;
  DmrActionContext record{.actionName = kSubscribe, .renderer = std::move(renderer)};
  // The lambda refers to locals, so it has to run before HandToStack returns.
  return HandToStack(std::move(record), cookie, [&](upnp::Cookie context) {
    return upnp::UpnpSubscribeAsync(State().client, *url, kRequestedSeconds, ControlPointCallback,
                                    std::move(context));
  });
}

int32_t SendUnSubscribe(const char* text, Cookie&& cookie, DmrDevice renderer) {
  const auto url = eventUrlFor(text, renderer);
  if (!url) return kNothingSent;
  DmrActionContext record{.actionName = "UnSubscribeEvent", .renderer = std::move(renderer)};
  return HandToStack(std::move(record), cookie, [&](upnp::Cookie context) {
    return upnp::UpnpUnSubscribeAsync(State().client, takeSubscriptionId(*url),
                                      ControlPointCallback, std::move(context));
  });
}

void HandleSubscribeComplete(const upnp::SubscriptionEvent& event, DmrActionContext* record) {
  if (event.error == 0) {
    // The lock ends with this block, before the callback runs, so a client that cancels from
    // within the callback finds the id stored and the lock free.
    const std::lock_guard lock(gLock);
    gSubscriptionIds[event.publisherUrl] = event.subscriptionId;
  }
  if (const auto callback = State().eventCallback.load()) {
    callback(nullptr, {.error = event.error, .timeout = event.timeout}, record);
  }
}

void EventCallback(void* /*context*/, const upnp::SubscriptionEvent& event,
                   DmrActionContext* record) {
  const DmrDeviceManager& manager = *DmrDeviceManager::GetInstance();
  DlnaDeviceDelegeate* delegate = manager.GetDelegate();
  if (!delegate || !record || record->actionName != kSubscribe) return;
  const auto current = manager.CopyCurrentDevice();
  // Without a current device the delegate gets an empty description, not the renderer of the
  // request.
  delegate->OnSubscribeEvent(event.error, current ? BriefInfo(*current) : DmrDeviceInfo(), record);
}

}  // namespace dlna
