#pragma once

#include <QVariantMap>

#include <cstdint>

struct MXCoreWirelessUtility {
  static QString convertVideoQualityName(int64_t quality);
  static QString convertVideoQualityType(int64_t quality);

  // At which renderers reach this machine; the null text when there is none.
  static QString getIPAddress();
  // Its first three numbers.
  static QString localWifiAddressPrefix();
  static QString getAppVersion();

  static QString md5(const QString& text);
  static QString URLEncodedString(const QString& text);
  // Compact; the empty text for an empty dictionary.
  static QString toJSONString(const QVariantMap& dictionary);

  // Sends one event of the casting statistics, and waits for nothing.
  static void notifyCustomEvent(const QString& name, const QVariantMap& params);
};
