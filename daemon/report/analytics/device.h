#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace mxget {

/// This machine, as the analytics collector hears of it. What isn't known is empty.
struct QBRestDeviceInfo {
  std::string mOsName;
  std::string mZtdid;
  std::string mAppVersion;
  std::string mImei;
  std::string mImsi;
  std::string mBrand;
  std::string mCpu;
  std::string mDeviceId;
  std::string mDeviceModel;
  std::string mResolution;
  std::string mCarrier;
  std::string mAccess;
  std::string mAccessSubType;
  std::string mCountry;
  std::string mLanguage;
  std::string mOsVersion;
};

struct QBRestDevice {
  static QBRestDeviceInfo getDevice();
  /// As "00:1A:2B:3C:4D:5E".
  static std::optional<std::string> macAddress();
  /// The digest of the hardware address; without one, another getUniqueID each time.
  static std::string uniqueGlobalDeviceIdentifier();
  /// 16 random bytes in Base64.
  static std::string getUniqueID();
};

struct QBRestStringUtils {
  /// 40 small hexadecimal digits.
  static std::string sha1(std::string_view text);
  /// "-" for the empty text.
  static std::string orDash(const std::string& text) { return text.empty() ? "-" : text; }
};

struct QBRestTypeConvert {
  static std::string base64(std::string_view bytes);
};

}  // namespace mxget
