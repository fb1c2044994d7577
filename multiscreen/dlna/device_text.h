#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "multiscreen/dlna/dmr_device.h"
#include "multiscreen/dlna/json.h"
#include "multiscreen/upnp/xml.h"

// A renderer as JSON: the device text that is made of its description, and its history entry.
namespace dlna {

// Of the first element of that name: empty when it has no text, none when there is no such element.
std::optional<std::string> DescriptionText(const upnp::XmlNode& description, const char* tag);
std::optional<std::string> ServiceText(const upnp::XmlNode& service, const char* tag);
// Those of the first service list.
std::optional<std::vector<upnp::XmlNode>> DescriptionServices(const upnp::XmlNode& description);
// What the service lacks, or can't be resolved against `url`, is empty.
std::optional<DeviceService> FindDescriptionService(const upnp::XmlNode& description,
                                                    const std::string& url,
                                                    const std::string& type);

// Hands the device text, one line, to the device event callback. Does nothing for a description
// that is not a media renderer's.
void MakeDeviceText(const upnp::XmlNode& description, const std::string& url, int32_t expires,
                    int32_t origin);

// Both give none for a text that is not JSON.
std::optional<DmrDevice> ParseDeviceText(const std::string& text);
std::optional<DmrDevice> ParseHistoryDevice(const std::string& text);

// Holds no address, and of the services only AVTransport.
Json BuildHistoryDevice(const DmrDevice& renderer);

}  // namespace dlna
