#include "multiscreen/dlna/discovery.h"

#include <algorithm>
#include <mutex>

#include "multiscreen/dlna/control_point_state.h"
#include "multiscreen/dlna/device_manager.h"
#include "multiscreen/dlna/device_text.h"
#include "multiscreen/upnp/settings.h"

namespace dlna {
namespace {

constexpr char kRootDevices[] = "upnp:rootdevice";
constexpr int kMaxWaitSeconds = 5;
constexpr std::string_view kRouterMarks[] = {"/igd.xml",
                                             "http://192.168.1.1:", "http://192.168.0.1:"};

// Taken before the locks of the list and the history, never after them.
std::mutex gDiscoveryLock;

std::vector<const char*> searchTargets() {
  switch (upnp::SettingsInForce().discover_type) {
    case 1:
      return {kRootDevices};
    case 2:
      return {kMediaRenderer, kRootDevices};
    default:
      return {kMediaRenderer};
  }
}

bool isWorthFetching(const upnp::DiscoveryEvent& event) {
  const auto isInLocation = [&](std::string_view mark) {
    return event.location.find(mark) != std::string::npos;
  };
  if (std::ranges::any_of(kRouterMarks, isInLocation)) return false;
  const upnp::DlnaSettings settings = upnp::SettingsInForce();
  if (settings.discover_only_mediarender && !event.deviceType.starts_with(kMediaRenderer)) {
    return false;
  }
  return !settings.is_check_des ||
         !DmrDeviceManager::GetInstance()->IsLocationKnown(event.location);
}

}  // namespace

int32_t SendSearch() {
  const upnp::ClientHandle client = State().client;
  if (client == upnp::kNoClient) return 0;
  int32_t result = 0;
  for (const char* target : searchTargets()) {
    result = upnp::UpnpSearchAsync(client, kMaxWaitSeconds, target);
  }
  return result;
}

int32_t HandleDiscovery(const upnp::DiscoveryEvent& event) {
  const std::lock_guard lock(gDiscoveryLock);
  if (State().stack != kRunning) return 0;
  if (event.error != 0) return event.error;
  if (!isWorthFetching(event) || State().stack != kRunning) return 0;

  std::optional<upnp::XmlNode> description;
  if (upnp::UpnpDownloadXmlDoc(event.location, description) == 0) {
    MakeDeviceText(*description, event.location, event.expires, kDiscovered);
  }
  return 0;
}

}  // namespace dlna
