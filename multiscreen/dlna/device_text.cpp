#include "multiscreen/dlna/device_text.h"

#include <span>

#include "common/osal/ascii_text.h"
#include "multiscreen/dlna/control_point_state.h"
#include "multiscreen/upnp/http_client.h"

namespace dlna {
namespace {

using upnp::XmlNode;

constexpr char kDefaultRcsPort[] = "13510";
constexpr char kUnknown[] = "unknown";

template <typename Record>
struct Member {
  const char* name;
  std::string Record::*field;
};

// Each table is in the order in which its members are written.
constexpr Member<DmrDevice> kDeviceTextMembers[] = {
    {"UDN", &DmrDevice::UDN},
    {"deviceType", &DmrDevice::deviceType},
    {"friendlyName", &DmrDevice::friendlyName},
    {"manufacturer", &DmrDevice::manufacturer},
    {"location", &DmrDevice::location},
    {"rcsPort", &DmrDevice::rcsPort},
    {"ip", &DmrDevice::ip},
    {"dlnaPort", &DmrDevice::dlnaPort},
    {"modelName", &DmrDevice::modelName},
    {"modelVersion", &DmrDevice::modelVersion},
};
constexpr Member<DmrDevice> kHistoryMembers[] = {
    {"deviceType", &DmrDevice::deviceType},     {"UDN", &DmrDevice::UDN},
    {"friendlyName", &DmrDevice::friendlyName}, {"manufacturer", &DmrDevice::manufacturer},
    {"rcsPort", &DmrDevice::rcsPort},           {"modelName", &DmrDevice::modelName},
    {"modelVersion", &DmrDevice::modelVersion},
};
constexpr Member<DeviceService> kServiceMembers[] = {
    {"serviceType", &DeviceService::serviceType}, {"serviceId", &DeviceService::serviceId},
    {"eventSubURL", &DeviceService::eventSubURL}, {"controlURL", &DeviceService::controlURL},
    {"SCPDURL", &DeviceService::SCPDURL},
};
constexpr Member<DeviceService> kHistoryServiceMembers[] = {
    {"serviceType", &DeviceService::serviceType}, {"serviceId", &DeviceService::serviceId},
    {"controlURL", &DeviceService::controlURL},   {"eventSubURL", &DeviceService::eventSubURL},
    {"SCPDURL", &DeviceService::SCPDURL},
};

Json written(const auto& record, const auto& members, Json object = Json::object()) {
  for (const auto& [name, field] : members) object.add(name, record.*field);
  return object;
}

void readInto(auto& record, const auto& members, const Json& object) {
  for (const auto& [name, field] : members) record.*field = object[name].text().value_or("");
}

std::optional<DmrDevice> parseDevice(const std::string& text,
                                     std::span<const Member<DmrDevice>> members) {
  const Json object = Json::parse(text);
  if (!object) return std::nullopt;
  DmrDevice renderer;
  readInto(renderer, members, object);
  renderer.port = renderer.dlnaPort = object["dlnaPort"].text().value_or("");
  for (const Json& service : object["serviceList"].elements()) {
    readInto(renderer.serviceList.emplace_back(), kServiceMembers, service);
  }
  return renderer;
}

// An address without a port counts as none at all.
void takeAddress(DmrDevice& renderer, const std::string& url) {
  constexpr std::string_view kScheme = "http://";
  renderer.location = url;
  renderer.ip = renderer.dlnaPort = "0";
  if (url.find(kScheme) == url.npos) return;
  const std::string rest = url.substr(kScheme.size());
  const size_t colon = rest.find(':');
  const size_t slash = rest.find('/');
  if (colon == rest.npos) return;
  if (colon > 0) renderer.ip = rest.substr(0, colon);
  if (slash != rest.npos && slash > colon) {
    renderer.dlnaPort = rest.substr(colon + 1, slash - colon - 1);
  }
}

}  // namespace

std::optional<std::string> DescriptionText(const XmlNode& description, const char* tag) {
  const auto element = description.findFirst(tag);
  if (!element) return std::nullopt;
  return element->text().value_or("");
}

std::optional<std::string> ServiceText(const XmlNode& service, const char* tag) {
  return DescriptionText(service, tag);
}

std::optional<std::vector<XmlNode>> DescriptionServices(const XmlNode& description) {
  const auto list = description.findFirst("serviceList");
  if (!list) return std::nullopt;
  return list->findAll("service");
}

std::optional<DeviceService> FindDescriptionService(const XmlNode& description,
                                                    const std::string& url,
                                                    const std::string& type) {
  for (const XmlNode& service : DescriptionServices(description).value_or(std::vector<XmlNode>())) {
    if (ServiceText(service, "serviceType") != type) continue;
    const auto address = [&](const char* tag) {
      const std::string relative(Trimmed(ServiceText(service, tag).value_or("")));
      return upnp::UpnpResolveURL(url, relative).value_or("");
    };
    return DeviceService{type, ServiceText(service, "serviceId").value_or(""),
                         address("eventSubURL"), address("controlURL"), address("SCPDURL")};
  }
  return std::nullopt;
}

void MakeDeviceText(const XmlNode& description, const std::string& url, int32_t /*expires*/,
                    int32_t origin) {
  const auto udn = DescriptionText(description, "UDN");
  const auto type = DescriptionText(description, "deviceType");
  const auto name = DescriptionText(description, "friendlyName");
  if (!udn || !type || !name || !type->starts_with(kMediaRenderer)) return;

  DmrDevice renderer{
      .UDN = *udn,
      .deviceType = *type,
      .friendlyName = *name + " ",
      .manufacturer = DescriptionText(description, "manufacturer").value_or(""),
      .modelName = DescriptionText(description, "modelName").value_or(kUnknown),
      .modelVersion = DescriptionText(description, "modelNumber").value_or(kUnknown),
      .rcsPort = DescriptionText(description, "rcsPort").value_or(kDefaultRcsPort),
  };
  takeAddress(renderer, url);
  std::vector<Json> services;
  for (const char* serviceType : {kAvTransport, kConnectionManager, kRenderingControl}) {
    const auto service = FindDescriptionService(description, url, serviceType);
    if (service) services.push_back(written(*service, kServiceMembers));
  }
  Json text = written(renderer, kDeviceTextMembers);
  text.add("serviceList", services);
  NotifyDeviceEvent(kDeviceDescribed, text.printOnOneLine(),
                    origin == 1 || origin == 2 ? &origin : nullptr);
}

std::optional<DmrDevice> ParseDeviceText(const std::string& text) {
  return parseDevice(text, kDeviceTextMembers);
}

std::optional<DmrDevice> ParseHistoryDevice(const std::string& text) {
  return parseDevice(text, kHistoryMembers);
}

Json BuildHistoryDevice(const DmrDevice& renderer) {
  std::vector<Json> services;
  if (const DeviceService* transport = FindService(renderer.serviceList, kAvTransport)) {
    services.push_back(written(*transport, kHistoryServiceMembers));
  }
  Json entry = Json::object();
  entry.add("serviceList", services);
  return written(renderer, kHistoryMembers, entry);
}

}  // namespace dlna
