#pragma once

#include <QRectF>
#include <QString>

// What the comment service has issued to this application.
struct MVBarrageAppConfigs {
  static constexpr unsigned kDebugBuild = 1;

  QString appId;
  QString appSecret;  // only signs; never logged or sent
  QString httpUserAgent;
  unsigned buildType = 0;
};

// Filled on the main thread, before the first request is made.
struct MVBarrageSDKConfigs {
  static MVBarrageSDKConfigs* sharedInstance();

  const QString sdkVersion = "1.7.6";
  bool allowsCellularAccess = true;
  MVBarrageAppConfigs appConfigs;
};

struct MVBarrageSDK {
  static void setAppConfigs(const MVBarrageAppConfigs& configs);
};

// Main thread only.
struct MVBarrageLogger {
  static bool debugLogEnabled();
  static void log(const QString& text);
};

struct MVBarrageDeviceModel {
  enum Type { kPhone = 4, kTablet = 6, kDesktop = 100 };

  static Type deviceType() { return kDesktop; }
  static QString UDID();
  static QString systemVersion();
  static bool isIPad() { return deviceType() == kTablet; }
  static bool isIPhone() { return deviceType() == kPhone; }
  static bool isInIphoneX();
  static bool isInFullScreenForBounds(const QRectF&) { return false; }
};
