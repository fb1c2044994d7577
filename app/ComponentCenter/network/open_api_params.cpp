#include "app/ComponentCenter/network/open_api_params.h"

#include <QDateTime>

#include <algorithm>

#include "app/ComponentCenter/network/json_client.h"
#include "sdk/values/md5_util.h"
#include "sdk/values/url_encode.h"

namespace {

constexpr char kRouterPath[] = "/router/rest.json";

// What stays as it is in the system block. "&" would cut the block, and "+" be read as a space.
constexpr char kSystemBlockCharacters[] = "!$'()*,/:;=?@";

QString decodedKey(const ServiceKey& key) {
  return QString::fromUtf8(QByteArray::fromBase64(serviceKey(key).toLatin1()));
}

QString serverTime() {
  return QString::number(QDateTime::currentSecsSinceEpoch() +
                         MVJsonClient::serviceTimeStampOffset());
}

}  // namespace

QString OpenapiSecret::clientId() { return decodedKey(service_keys::kOpenApiClientId); }

QString OpenapiSecret::clientSecret() { return decodedKey(service_keys::kOpenApiClientSecret); }

V3_Param_Helper::V3_Param_Helper()
    : url(serviceUrl(services::kOpenApi, kRouterPath)),
      params{{"client_id", OpenapiSecret::clientId(), true},
             {"sign_method", "md5", true},
             {"version", "3.0", true},
             {"timestamp", serverTime(), true}} {}

// Its users replace the URL, so a missing address is not worth a warning.
V3_Param_Helper::V3_Param_Helper(int)
    : url(QString::fromStdString(AddressOf(services::kOpenApi).base + kRouterPath)),
      params{{"time", serverTime()}} {}

void V3_Param_Helper::insertParams(const QString& key, const QString& value, bool isPublic) {
  if (!value.isNull()) params.push_back({key, value, isPublic});
}

void V3_Param_Helper::sortByKey(bool systemFirst) {
  std::ranges::stable_sort(params, [systemFirst](const V3_Param& a, const V3_Param& b) {
    if (a.key != b.key) return a.key < b.key;
    return a.isPublish == systemFirst && b.isPublish != systemFirst;
  });
}

void V3_Param_Helper::signV3Param(const QString& secret, bool isSignPublic) {
  sortByKey(/*systemFirst=*/true);
  insertParams("sign", MD5Util::md5(openApiEscaped(paramStr()) + secret), isSignPublic);
}

QString V3_Param_Helper::paramStr() const {
  QString text;
  for (const V3_Param& param : params) text += param.key + param.value;
  return text;
}

QString V3_Param_Helper::requestStr(bool businessOnly, bool auto_urlencode) const {
  QStringList members;
  QStringList pairs;
  for (const auto& [key, value, isPublish] : params) {
    if (isPublish) {
      members.append('"' + key + "\":\"" + value + '"');
    } else {
      pairs.append(key + '=' + (auto_urlencode ? openApiEscaped(value) : value));
    }
  }
  if (!businessOnly) {
    const QString block = "opensysparams={" + members.join(',') + '}';
    pairs.prepend(block.toUtf8().toPercentEncoding(kSystemBlockCharacters));
  }
  return pairs.join('&');
}

QString V3_Param_Helper::requestStr_unEncode(bool businessOnly) {
  sortByKey(/*systemFirst=*/false);
  return requestStr(businessOnly, /*auto_urlencode=*/false);
}

QString openApiEscaped(const QString& text) {
  return UrlEncode::encodeString(text, /*period=*/false, /*space_to_plus=*/true);
}
