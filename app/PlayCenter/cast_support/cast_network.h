#pragma once

#include <QString>

// The local network that casting uses: that of the UPnP stack's interface.
namespace cast_network {

// Hands the settings' interface and SSDP port to the stack, if there are any. True when an
// interface is named, which then counts as reachable.
bool applySettings();
// The null text when there is no usable interface.
QString address();
// The null text unless the interface has joined a wireless network.
QString wifiName();

}  // namespace cast_network

// The empty text when there is no usable interface, or only the loopback.
QString localWifiAddress();
