#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace dlna {

constexpr char kMediaRenderer[] = "urn:schemas-upnp-org:device:MediaRenderer:1";
constexpr char kAvTransport[] = "urn:schemas-upnp-org:service:AVTransport:1";
constexpr char kConnectionManager[] = "urn:schemas-upnp-org:service:ConnectionManager:1";
constexpr char kRenderingControl[] = "urn:schemas-upnp-org:service:RenderingControl:1";

// The origin of a renderer that discovery found. Those from a list of description addresses have
// 1 or 2, as the list's provider chose.
constexpr int32_t kDiscovered = 0;

// Whole seconds since the epoch.
int64_t WallClockSeconds();

// The addresses are absolute.
struct DeviceService {
  std::string serviceType = {};
  std::string serviceId = {};
  std::string eventSubURL = {};
  std::string controlURL = {};
  std::string SCPDURL = {};
};

// One media renderer.
struct DmrDevice {
  std::string UDN = {};
  std::string deviceType = {};
  std::string friendlyName = {};  // ends with a space when it came from a description
  std::string manufacturer = {};
  std::string modelName = {};
  std::string modelVersion = {};
  std::vector<DeviceService> serviceList = {};
  std::string ip = {};        // of the description's address, or "0"; empty when from the history
  std::string rcsPort = {};   // of the renderer's own casting service
  std::string port = {};      // the same as dlnaPort
  std::string dlnaPort = {};  // of the description's address, or "0"
  std::string location = {};  // the description's address
  std::string mediaUri = {};  // only in a request's copy: the cast that the request is about
  int64_t lastSeen = WallClockSeconds();
  int32_t origin = kDiscovered;
};

// The first of that type, in the list itself; null when there is none.
const DeviceService* FindService(const std::vector<DeviceService>& services, std::string_view type);

}  // namespace dlna
