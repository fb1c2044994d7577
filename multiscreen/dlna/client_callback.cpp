/*
 * Routes the stack's events to their handlers, and device and error reports to DmrDeviceManager
 * and its delegate. HandToStack is the way down: it wraps a request's record in a shared context,
 * which comes back as the cookie of the completion event.
 */
#include "multiscreen/dlna/client_callback.h"

#include "multiscreen/dlna/action_results.h"
#include "multiscreen/dlna/control_point_state.h"
#include "multiscreen/dlna/device_manager.h"
#include "multiscreen/dlna/discovery.h"
#include "multiscreen/dlna/subscription.h"

namespace dlna {

int ControlPointCallback(upnp::EventType type, const upnp::Event& event, void* cookie) {
  using enum upnp::EventType;
  auto* record = static_cast<DmrActionContext*>(cookie);
  // The type must match what the event holds, since std::get throws on a mismatch.
  switch (type) {
    case kActionComplete:
      HandleActionComplete(std::get<upnp::ActionEvent>(event), record);
      break;
    case kAdvertisementAlive:
    case kSearchResult:
      // Here the handler's own result goes back to the stack; the other kinds of event return 0.
      return HandleDiscovery(std::get<upnp::DiscoveryEvent>(event));
    case kAdvertisementByebye:
      DeviceEventCallback(kDeviceLeft, std::get<upnp::DiscoveryEvent>(event).deviceId, nullptr);
      break;
    case kEventReceived:
      HandleEventReceived(std::get<upnp::StateEvent>(event));
      break;
    case kSubscribeComplete:
      HandleSubscribeComplete(std::get<upnp::SubscriptionEvent>(event), record);
      break;
    case kUnsubscribeComplete:
    case kAutoRenewalFailed:
      break;
  }
  return 0;
}

int HandToStack(DmrActionContext record, Cookie& cookie,
                const std::function<int(upnp::Cookie)>& send) {
  const auto context = std::make_shared<DmrActionContext>(std::move(record));
  context->cookie = std::move(cookie);
  const int code = send(context);
  // The cookie moved into the context before the send, so a refused send has to move it back.
  // After a success it belongs to the record, and the caller's is spent.
  if (code != 0) cookie = std::move(context->cookie);
  return code;
}

void DeviceEventCallback(int32_t event, const std::string& text, const int32_t* origin) {
  DmrDeviceManager& manager = *DmrDeviceManager::GetInstance();
  // A description without an origin counts as discovered.
  if (event == kDeviceDescribed) manager.AddDeviceFromText(text, origin ? *origin : kDiscovered);
  if (event == kDeviceLeft) manager.RemoveDeviceByUdn(text);
}

void ErrorReportCallback(const char* tag, const char* detail) {
  DlnaDeviceDelegeate* delegate = DmrDeviceManager::GetInstance()->GetDelegate();
  // Without a tag nothing is reported; a null detail becomes an empty text.
  if (tag && delegate) delegate->OnErrorReport(tag, detail ? detail : "");
}

}  // namespace dlna
