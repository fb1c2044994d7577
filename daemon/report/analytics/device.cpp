#include "daemon/report/analytics/device.h"

#include <cryptopp/sha.h>
#include <sys/utsname.h>

#include <array>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <random>

#include "common/osal/ascii_text.h"
#include "common/osal/product_version.h"
#include "common/xo/util/encodings.h"
#include "common/xo/util/host_identity.h"
#include "common/xo/util/support_helpers.h"

namespace mxget {
namespace {

// "de_DE" of "de_DE.UTF-8", or of the list "de_DE:en".
std::string Language() {
  for (const char* variable : {"LANGUAGE", "LC_ALL", "LC_MESSAGES", "LANG"}) {
    const char* const value = std::getenv(variable);
    const std::string_view text = value ? value : "";
    if (!text.empty()) return std::string(text.substr(0, text.find_first_of(".:@")));
  }
  return {};
}

}  // namespace

QBRestDeviceInfo QBRestDevice::getDevice() {
  utsname system{};
  uname(&system);

  QBRestDeviceInfo device;
  device.mOsName = "iPhone OS";
  device.mBrand = SystemInfor::osType();
  device.mOsVersion = SystemInfor::osVersion();
  device.mImei = device.mDeviceId = uniqueGlobalDeviceIdentifier();
  device.mImsi = "-";
  device.mZtdid = SystemInfor::UUID();
  device.mResolution = "0*0";
  device.mAppVersion = kProductVersion;
  device.mCpu = system.machine;
  device.mDeviceModel = QBRestStringUtils::orDash(system.machine);
  device.mAccess = "WiFi";
  device.mAccessSubType = "Unknown";
  device.mLanguage = Language();
  return device;
}

std::optional<std::string> QBRestDevice::macAddress() {
  using namespace xo::utils;
  unsigned char mac[6];
  if (!get_local_mac_address(mac, 0, MAC_ACTIVE | MAC_PHYSICAL)) return std::nullopt;
  char text[18];
  std::snprintf(text, sizeof(text), "%02X:%02X:%02X:%02X:%02X:%02X", mac[0], mac[1], mac[2], mac[3],
                mac[4], mac[5]);
  return text;
}

std::string QBRestDevice::uniqueGlobalDeviceIdentifier() {
  const auto address = macAddress();
  return address ? QBRestStringUtils::sha1(*address) : getUniqueID();
}

std::string QBRestDevice::getUniqueID() {
  std::random_device random;
  std::array<uint32_t, 4> words;
  for (uint32_t& word : words) word = random() % UINT32_MAX;
  return QBRestTypeConvert::base64({reinterpret_cast<const char*>(words.data()), sizeof(words)});
}

std::string QBRestStringUtils::sha1(std::string_view text) {
  CryptoPP::byte digest[CryptoPP::SHA1::DIGESTSIZE];
  CryptoPP::SHA1().CalculateDigest(digest, reinterpret_cast<const CryptoPP::byte*>(text.data()),
                                   text.size());
  return LowerCase(xo::utils::to_hex_string(reinterpret_cast<const char*>(digest), sizeof(digest)));
}

std::string QBRestTypeConvert::base64(std::string_view bytes) { return Base64::encode(bytes); }

}  // namespace mxget
