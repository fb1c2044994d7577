#include "app/PlayCenter/cast_support/cast_network.h"

#include <linux/wireless.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include "app/ComponentCenter/network/service_call.h"
#include "multiscreen/upnp/upnp.h"

namespace cast_network {

bool applySettings() {
  const std::string name = ValueOf(service_keys::kUpnpInterface);
  const uint16_t port = serviceKey(service_keys::kUpnpSsdpPort).toUShort();
  if (name.empty() && port == 0) return false;
  upnp::UpnpSetNetwork({name, port == 0 ? upnp::kSsdpPort : port});
  return !name.empty();
}

QString address() {
  const auto used = upnp::UpnpLocalInterface();
  return used ? QString::fromStdString(used->address) : QString();
}

QString wifiName() {
  const auto used = upnp::UpnpLocalInterface();
  if (!used) return {};
  const int descriptor = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
  if (descriptor < 0) return {};
  char name[IW_ESSID_MAX_SIZE + 1] = {};
  iwreq request{};
  used->name.copy(request.ifr_ifrn.ifrn_name, IFNAMSIZ - 1);
  request.u.essid = {.pointer = name, .length = IW_ESSID_MAX_SIZE, .flags = 0};
  const bool isWireless = ioctl(descriptor, SIOCGIWESSID, &request) == 0;
  close(descriptor);
  return isWireless && name[0] ? QString::fromUtf8(name) : QString();
}

}  // namespace cast_network

QString localWifiAddress() {
  const QString address = cast_network::address();
  return address.isNull() || address.startsWith("127.") ? "" : address;
}
