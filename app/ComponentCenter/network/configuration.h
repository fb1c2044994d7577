#pragma once

#include <QString>

#include <functional>

// The user agents, built once. Create the shared one on the main thread; then any thread may read.
class MVConfiguration {
 public:
  // Asks a web view for its "navigator.userAgent". Set it before the first use; the shell does, so
  // that the clients need no web engine.
  static inline std::function<QString()> webViewUserAgent;

  static MVConfiguration* sharedInstance();

  void config();
  void bulidNativeUserAgent();
  void creatCustomUserAgent();

  QString nativeUserAgent;
  QString webKitVer;
  QString httpRequestUserAgent;
};
