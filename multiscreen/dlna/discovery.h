#pragma once

#include <cstdint>

#include "multiscreen/upnp/events.h"

// Finding renderers by SSDP. Any thread may call.
namespace dlna {

// The result of the last search sent; 0 without a client.
int32_t SendSearch();

// Fetches the description of an announced device, unless it is plainly no new renderer. Holds the
// discovery lock throughout, the delegate's OnDeviceAdded included.
int32_t HandleDiscovery(const upnp::DiscoveryEvent& event);

}  // namespace dlna
