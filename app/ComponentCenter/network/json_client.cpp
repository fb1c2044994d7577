#include "app/ComponentCenter/network/json_client.h"

#include <QDateTime>

#include <atomic>

#include "app/ComponentCenter/network/configuration.h"
#include "app/ComponentCenter/network/open_api_params.h"
#include "sdk/support/device.h"
#include "sdk/support/reachability.h"
#include "sdk/values/safe_value.h"
#include "sdk/values/url_encode.h"

namespace {

constexpr double kPageViewTimeout = 30;
constexpr char kPlayLogPath[] = "/pclog";

std::atomic<int64_t> gServerTimeOffset = 0;

QString text(const std::string& value) { return QString::fromStdString(value); }

// With the application's agent and without cookies.
http::Request ownRequest(const QString& url, double timeout, const QStringList& contentTypes) {
  return {.url = url,
          .headers = {{"User-Agent", MVConfiguration::sharedInstance()->httpRequestUserAgent}},
          .timeout = timeoutOf(timeout),
          .acceptedContentTypes = contentTypes};
}

http::Request relatedRequest(const char* path, const QVariantMap& params, double timeout) {
  return ownRequest(http::withQuery(serviceUrl(services::kRelatedContent, path), params), timeout,
                    {"text/plain"});
}

http::Request logRequest(const QString& url, const QVariantMap& params, double timeout) {
  return ownRequest(http::withQuery(url, params), timeout, {"text/html", "image/gif"});
}

http::Request playLogRequest(const QString& queryTail, double timeout) {
  const QString query = QString("?cid=mvmac&ver=%1&pid=%2&rid=0&mac=%3&peerid=%4&os=%5")
                            .arg(text(SystemInfor::appVersion()), OpenapiSecret::clientPid(),
                                 text(SystemInfor::address()), text(SystemInfor::peerid()),
                                 text(SystemInfor::sysVersion()));
  http::Request request = logRequest(
      serviceUrl(services::kPlayLogCollector, kPlayLogPath) + query + queryTail, {}, timeout);
  request.method = http::Method::kPost;
  return request;
}

http::Request defaultRequest(const QString& url, const QStringList& contentTypes) {
  return {.url = url, .usesCookies = true, .acceptedContentTypes = contentTypes};
}

// Without a name nothing is logged.
http::Failure loggedFailure(const char* name, ServiceFailure failure) {
  return [name, failure = std::move(failure)](const http::Error& error, const http::Response&) {
    if (name) logFailure(name, error);
    if (failure) failure(error);
  };
}

void sendForJson(const char* name, http::Request request, MVJsonClient::Success success,
                 ServiceFailure failure) {
  request.decodesJson = true;
  const auto answered = [success = std::move(success)](const http::Response& answer) {
    if (success) success(answer.json);
  };
  http::send(std::move(request), answered, loggedFailure(name, std::move(failure)));
}

QString webApiErrorQuery(const QVariantMap& error) {
  QString query;
  for (const char* key : {"apitype", "subtype", "api", "apikey", "errcode", "apiret"}) {
    query += key + ('=' + escape(MVHD_stringValueForKey(error, key))) + '&';
  }
  const OnlineConfigSource& online = *OnlineConfigSource::sharedInstance();
  const std::pair<const char*, QString> common[] = {
      {"pid", OpenapiSecret::clientPid()},
      {"rid", text(SystemInfor::randomID())},
      {"mac", text(SystemInfor::address())},
      {"peerid", ZTDevice::ztdid()},
      {"os", text(SystemInfor::osType())},
      {"asn", textOf(online.priAsn())},
      {"loc", textOf(online.priLoc())},
      {"logtype", "error"},
      {"cid", "mvmac"},
      {"ver", text(SystemInfor::appVersion())},
  };
  for (const auto& [key, value] : common) {
    if (!value.isNull()) query += key + ('=' + escape(value)) + '&';
  }
  return query;
}

}  // namespace

MVJsonClient* MVJsonClient::sharedInstance() {
  static auto* client = new MVJsonClient;
  return client;
}

void MVJsonClient::requestAboutShows(const QVariantMap& params, double timeout, Success success,
                                     ServiceFailure failure) {
  sendForJson("requestAboutShows", relatedRequest("/show/packed/list.json", params, timeout),
              success, failure);
}

void MVJsonClient::requestAboutVideos(const QVariantMap& params, double timeout, Success success,
                                      ServiceFailure failure) {
  sendForJson("requestAboutVideos", relatedRequest("/video/packed/list.json", params, timeout),
              success, failure);
}

void MVJsonClient::userOnlinePulse(const QVariantMap& params, double timeout, Success success,
                                   ServiceFailure failure) {
  const QString url =
      serviceUrl(services::kStatisticsCollector, "/mx/mx_pcclient.user-online.maclog");
  sendForJson("userOnlinePulse", logRequest(url, params, timeout), success, failure);
}

void MVJsonClient::uploadDAU(const QVariantMap& params, double timeout, Success success,
                             ServiceFailure failure) {
  uploadDAU(serviceUrl(services::kStatisticsCollector, "/mx/mx_pcclient.initial.log"), params,
            timeout, success, failure);
}

void MVJsonClient::uploadDAU(const QString& url, const QVariantMap& params, double timeout,
                             Success success, ServiceFailure failure) {
  sendForJson("uploadDAU", logRequest(url, params, timeout), success, failure);
}

void MVJsonClient::reportPV(const QString& contentUrl) {
  reportPV(contentUrl, {}, kPageViewTimeout, {}, {});
}

void MVJsonClient::reportPV(const QString& contentUrl, const QVariantMap& params, double timeout,
                            Success success, ServiceFailure failure) {
  reportPV(serviceUrl(services::kStatisticsCollector, "/mx/mx_pcclient.pv.log"), contentUrl, params,
           timeout, success, failure);
}

void MVJsonClient::reportPV(const QString& logUrl, const QString& contentUrl, QVariantMap params,
                            double timeout, Success success, ServiceFailure failure) {
  if (contentUrl.isNull()) return;
  params.insert({
      {"pid", text(SystemInfor::UUID())},
      {"ztdid", ZTDevice::ztdid()},
      {"os", text(SystemInfor::sysVersion())},
      {"obit", "64"},
      {"utype", "mac_mirvo"},
      {"cid", "mac_mirvo"},
      {"partnerid", OpenapiSecret::clientPid()},
      {"hw_mac", text(SystemInfor::address())},
      {"ver", text(SystemInfor::appVersion())},
      {"url", contentUrl},
  });
  sendForJson("reportPV", logRequest(logUrl, params, timeout), success, failure);
}

void MVJsonClient::reportPlaylog(const QString&, double timeout, Success success,
                                 ServiceFailure failure) {
  const QString query = "&logtype=error&maintype=play&subtype=get_ups_ckey&key=ckey_crash";
  sendForJson("reportPlaylog", playLogRequest(query, timeout), success, failure);
}

void MVJsonClient::reportPlayInfo(const QVariantMap& info, double timeout, Success success,
                                  ServiceFailure failure) {
  constexpr std::pair<const char*, const char*> kFieldsAndDefaults[] = {
      {"maintype", "play"}, {"subtype", "play"}, {"key", "playerror"},
      {"errcode", ""},      {"details", ""},     {"ext", ""}};
  QString query = "&logtype=playinfo&";
  for (const auto& [key, fallback] : kFieldsAndDefaults) {
    const QString value = MVHD_stringValueForKey(info, key);
    query += key + ('=' + (value.isEmpty() ? fallback : value)) + '&';
  }
  sendForJson("reportPlayInfo", playLogRequest(query, timeout), success, failure);
}

void MVJsonClient::reportWebApiErrorLog(const QVariantMap& error, Success success,
                                        ServiceFailure failure) {
  if (!isPresent(error.value("apitype"))) {
    if (failure) failure(std::nullopt);
    return;
  }
  http::Request request = defaultRequest(
      serviceUrl(services::kPlayLogCollector, kPlayLogPath) + '?' + webApiErrorQuery(error),
      {"text/plain", "text/html", "application/json"});
  QVariantMap form;
  MVHD_setObject(form, error.value("rbody"), "rbody");
  request.method = http::Method::kPost;
  request.body = http::formEncoded(form).toUtf8();
  sendForJson(nullptr, request, success, failure);
}

void MVJsonClient::useTicketByLink(const QString& link, double, Success success,
                                   ServiceFailure failure) {
  sendForJson(nullptr, defaultRequest(link, {"text/html", "application/json"}), success, failure);
}

void MVJsonClient::getChannelPayInfo(const QVariantMap& params, double, Success success,
                                     ServiceFailure failure) {
  const QString url = serviceUrl(services::kMembershipOrder, "/order/pay_info");
  sendForJson("getChannelPayInfo", defaultRequest(http::withQuery(url, params), {"text/html"}),
              success, failure);
}

void MVJsonClient::downloadFileWithOption(const QString& url, const QString& savedPath,
                                          http::Success downloadSuccess,
                                          ServiceFailure downloadFailure) {
  http::Request request = defaultRequest(url, {});
  request.savedPath = presentText(savedPath);
  http::send(request, downloadSuccess, loggedFailure("downloadFileWithOption", downloadFailure));
}

void MVJsonClient::serviceTimeStamp(const http::Response& answer) {
  const QString date = answer.headers.value("date").replace("GMT", "+0000");
  const QDateTime serverTime = QDateTime::fromString(date, Qt::RFC2822Date);
  if (!serverTime.isValid()) return;
  gServerTimeOffset = serverTime.toSecsSinceEpoch() - QDateTime::currentSecsSinceEpoch();
}

int64_t MVJsonClient::serviceTimeStampOffset() { return gServerTimeOffset; }

bool MVJsonClient::isNetworkReachable() { return isServiceReachable(); }
