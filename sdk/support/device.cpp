/*
 * Derives the device's name from a hash of its identifier, and looks through the network
 * interfaces for a usable one.
 */
#include "sdk/support/device.h"

#include <ifaddrs.h>
#include <net/if.h>

#include <QCryptographicHash>

#include <memory>

QString ZTDevice::ztdid() {
  // 18 bytes are 144 bits, which make 24 Base64 characters of 6 bits and need no padding.
  constexpr qsizetype kBytes = 18;
  static const QString id = [] {
    // The address changes with the interface in use, so it only stands in for a missing UUID.
    std::string source = SystemInfor::UUID();
    if (source == "Unknown-UUID") source = SystemInfor::peerid();
    const QByteArray digest = QCryptographicHash::hash(source, QCryptographicHash::Sha256);
    return QString(digest.first(kBytes).toBase64());
  }();
  return id;
}

bool hasNetworkConnection() {
  ifaddrs* first = nullptr;
  if (getifaddrs(&first) != 0) return false;
  const std::unique_ptr<ifaddrs, void (*)(ifaddrs*)> list(first, freeifaddrs);
  for (const ifaddrs* entry = first; entry; entry = entry->ifa_next) {
    // The loopback is running too, so its flag must be clear as well.
    const bool connected = (entry->ifa_flags & (IFF_RUNNING | IFF_LOOPBACK)) == IFF_RUNNING;
    // An interface without an address has a null pointer here.
    if (connected && entry->ifa_addr && entry->ifa_addr->sa_family == AF_INET) return true;
  }
  return false;
}
