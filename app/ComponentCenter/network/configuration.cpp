/*
 * Puts together the user agent for the application's requests when the shared instance is first
 * asked for. The native string has to be ready before the custom one, which joins it with the
 * WebKit version cut out of it.
 */
#include "app/ComponentCenter/network/configuration.h"

#include <QRegularExpression>

#include "sdk/support/device.h"

namespace {

constexpr char kFallbackUserAgent[] =
    "Mozilla/5.0 (Macintosh; Intel Mac OS X UNKNOW) AppleWebKit/603.2.4 (KHTML, like Gecko)";
constexpr char kFallbackWebKitVersion[] = "603.2.4";

}  // namespace

MVConfiguration* MVConfiguration::sharedInstance() {
  static auto* const shared = [] {
    auto* configuration = new MVConfiguration;
    configuration->config();
    return configuration;
  }();
  return shared;
}

void MVConfiguration::config() {
  bulidNativeUserAgent();
  creatCustomUserAgent();
}

void MVConfiguration::bulidNativeUserAgent() {
  nativeUserAgent = webViewUserAgent ? webViewUserAgent() : QString();
  if (nativeUserAgent.isEmpty()) nativeUserAgent = kFallbackUserAgent;
  // The version ends at the first space before a bracket: "AppleWebKit/605.1 (KHTML" gives 605.1.
  webKitVer = QRegularExpression(R"(AppleWebKit/(.*?) \()").match(nativeUserAgent).captured(1);
  if (webKitVer.isEmpty()) webKitVer = kFallbackWebKitVersion;
}

void MVConfiguration::creatCustomUserAgent() {
  httpRequestUserAgent =
      QString("%1 webview Safari/%2 mirvo/%3;NUVCID/NUV")
          .arg(nativeUserAgent, webKitVer, QString::fromStdString(SystemInfor::appVersion()));
}
