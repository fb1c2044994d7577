#include "multiscreen/dlna/discovery.h"

#include <algorithm>
#include <chrono>
#include <map>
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

using Clock = std::chrono::steady_clock;

// A device that keeps its description back answers every search all the same, and meanwhile nothing
// else is found. So what it has sent by then is passed over: it costs the others one wait, not ten.
constexpr std::chrono::seconds kLongFetch(3);
constexpr std::chrono::seconds kRestAfterLongFetch(10);

// Taken before the locks of the list and the history, never after them.
std::mutex gDiscoveryLock;
// Until when each is passed over. Needs the lock. Never destroyed, like the stack's threads.
auto& gSlowLocations = *new std::map<std::string, Clock::time_point>;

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

std::optional<upnp::XmlNode> fetchDescription(const std::string& location) {
  const Clock::time_point start = Clock::now();
  std::optional<upnp::XmlNode> description;
  const int error = upnp::UpnpDownloadXmlDoc(location, description);
  const Clock::time_point end = Clock::now();
  std::erase_if(gSlowLocations, [end](const auto& slow) { return slow.second <= end; });
  if (end - start > kLongFetch && error != upnp::kCanceled) {
    gSlowLocations[location] = end + kRestAfterLongFetch;
  }
  return description;
}

bool isPassedOver(const std::string& location) {
  const auto slow = gSlowLocations.find(location);
  return slow != gSlowLocations.end() && Clock::now() < slow->second;
}

bool isWorthFetching(const upnp::DiscoveryEvent& event) {
  const auto isInLocation = [&](std::string_view mark) {
    return event.location.find(mark) != std::string::npos;
  };
  if (std::ranges::any_of(kRouterMarks, isInLocation) || isPassedOver(event.location)) return false;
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

  if (const auto description = fetchDescription(event.location)) {
    MakeDeviceText(*description, event.location, event.expires, kDiscovered);
  }
  return 0;
}

}  // namespace dlna
