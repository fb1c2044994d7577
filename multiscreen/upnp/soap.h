#pragma once

#include <optional>
#include <stop_token>
#include <string>

#include "multiscreen/upnp/events.h"
#include "multiscreen/upnp/xml.h"

namespace upnp {

// The element of an action without arguments. None when the names make no XML.
std::optional<XmlNode> UpnpMakeAction(const std::string& name, const std::string& serviceType);

// Appends an argument, making the action first when there is none yet.
int UpnpAddToAction(std::optional<XmlNode>& action, const std::string& name,
                    const std::string& serviceType, const std::string& argument,
                    const std::string& value);

// Posts the action and waits for the answer. Failures are reported through the error callback too.
ActionEvent SoapSendAction(const std::string& controlUrl, const std::string& serviceType,
                           const XmlNode& action, const std::stop_token& stop);

}  // namespace upnp
