#pragma once

#include <QString>

#include "common/xo/util/support_helpers.h"  // IWYU pragma: export (SystemInfor)

struct ZTDevice {
  // Names this device to the services: 24 characters of Base64 that stay the same.
  static QString ztdid();
};

// Whether an interface other than the loopback is connected and has an IPv4 address.
bool hasNetworkConnection();
