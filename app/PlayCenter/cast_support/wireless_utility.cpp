/*
 * Turns values into the texts that casting needs: quality numbers into names and stream types, an
 * address into its network prefix, and other text into hashes, percent-encoded text or JSON.
 * Nothing is kept between calls. A quality outside the table and an empty version get a default,
 * and a short address gives the null text. Only notifyCustomEvent sends something, wrapping its
 * parameters with toJSONString.
 */
#include "app/PlayCenter/cast_support/wireless_utility.h"

#include <QJsonDocument>

#include "app/ComponentCenter/network/json_client.h"
#include "app/PlayCenter/cast_support/cast_network.h"
#include "sdk/support/device.h"
#include "sdk/values/md5_util.h"

namespace {

constexpr double kEventTimeout = 30;

// The quality number is the index, so the order of the rows matters: 2 gives 超清 and mp4hd2.
constexpr struct {
  const char* name;
  const char* type;
} kQualities[] = {{"标清", "flvhd"},
                  {"高清", "mp4hd"},
                  {"超清", "mp4hd2"},
                  {"省流", "3gphd"},
                  {"超高清", "mp4hd3"}};

bool isKnown(int64_t quality) { return quality >= 0 && quality < std::ssize(kQualities); }

}  // namespace

QString MXCoreWirelessUtility::convertVideoQualityName(int64_t quality) {
  return isKnown(quality) ? kQualities[quality].name : "超清";
}

QString MXCoreWirelessUtility::convertVideoQualityType(int64_t quality) {
  return isKnown(quality) ? kQualities[quality].type : "mp4hd";
}

QString MXCoreWirelessUtility::getIPAddress() { return cast_network::address(); }

QString MXCoreWirelessUtility::localWifiAddressPrefix() {
  const QStringList parts = localWifiAddress().split('.');
  return parts.size() < 4 ? QString() : parts.first(3).join('.');
}

QString MXCoreWirelessUtility::getAppVersion() {
  const std::string version = SystemInfor::appVersion();
  return version.empty() ? "1.0.0" : QString::fromStdString(version);
}

QString MXCoreWirelessUtility::md5(const QString& text) {
  // Only what stands before the first null character is hashed.
  return MD5Util::md5(text.section(QChar::Null, 0, 0));
}

QString MXCoreWirelessUtility::URLEncodedString(const QString& text) {
  // Of the printable characters that is the usual set; the control characters stay too.
  QByteArray kept(1, '\x7f');
  // toPercentEncoding leaves the listed bytes as they are. It works on the UTF-8 bytes, so 中
  // becomes %E4%B8%AD.
  for (char control = 0; control < ' '; ++control) kept += control;
  return QString::fromLatin1(text.toUtf8().toPercentEncoding(kept));
}

QString MXCoreWirelessUtility::toJSONString(const QVariantMap& dictionary) {
  if (dictionary.isEmpty()) return "";
  return QString::fromUtf8(QJsonDocument::fromVariant(dictionary).toJson(QJsonDocument::Compact));
}

void MXCoreWirelessUtility::notifyCustomEvent(const QString& name, const QVariantMap& params) {
  QVariantMap query;
  // Without parameters the event has no ext1 at all.
  if (!params.isEmpty()) query["ext1"] = toJSONString(params);
  MVJsonClient::sharedInstance()->reportPV(name, query, kEventTimeout, nullptr, nullptr);
}
