#include "daemon/report/analytics/send_service.h"

#include <syslog.h>

#include <thread>

#include "common/osal/service_settings.h"
#include "common/xo/util/curl_handle.h"
#include "common/xo/util/json.h"
#include "daemon/net/libcurl_get.h"
#include "daemon/report/analytics/record_format.h"

namespace mxget {
namespace {

constexpr char kBoundary[] = "--iphone_BOUNDARY--";
constexpr long kTimeoutSeconds = 10;

std::string UploadTarget() {
  return "/rest/ur?ak=" + ValueOf(service_keys::kRestAppKey) +
         "&av=1.0&c=Bcuvwjfpz%55xnopty.7.6.4&v=1.0&s=" + ValueOf(service_keys::kRestSignature) +
         "&d=" + ValueOf(service_keys::kRestDeviceToken) +
         "&sv=2.0.5_m3&p=iPhone%20OS&t=1408074775&u=&type=rest";
}

bool IsAcceptance(const std::string& answer) {
  return answer.find(R"(success":"success)") != answer.npos ||
         npcommon::get_cjson_item_string(npcommon::parseJson(answer).get(), "success", "") ==
             "success";
}

// Not libcurl's form: the collector knows this boundary, and a closing line behind every part.
std::string MultipartBody(const std::map<std::string, std::string>& files) {
  const std::string delimiter = std::string("\r\n--") + kBoundary;
  std::string body;
  for (const auto& [name, data] : files) {
    body += delimiter + "\r\n";
    body += "Content-Disposition: form-data; name=\"" + name + "\"; filename=\"" + name + "\"\r\n";
    body += "Content-Type: application/octet-stream\r\n\r\n" + data;
    body += delimiter + "--\r\n";
  }
  return body;
}

}  // namespace

QBRestSendService& QBRestSendService::shareInstance() {
  static QBRestSendService instance;
  return instance;
}

bool QBRestSendService::configBasicParamWithQBConfiguration(
    const QBRestConfiguration& configuration) {
  if (configuration.appkey.empty()) return false;
  QBRestConfigData::defaultInstance().values(configuration);
  return true;
}

void QBRestSendService::sendLogAsync(analytics_event event) {
  if (QBRestConfigData::defaultInstance().values().appkey.empty()) {
    syslog(LOG_WARNING, ">>>>>>> please init >>>>>>>>> ");
    return;
  }
  std::thread([event = std::move(event)] {
    if (!QBRestSendReq::sendLog(event)) {
      syslog(LOG_WARNING, ">>>>>>> send log async failure! >>>>>>> ");
    }
  }).detach();
}

bool QBRestSendReq::sendLog(const analytics_event& event) {
  static std::mutex turn;
  const std::scoped_lock lock(turn);
  return QBRestSendReq().sendLog(QBRestTraceFZ::produceTraceLog(event));
}

bool QBRestSendReq::sendLog(const std::string& traceLog) const {
  const ServiceAddress collector = AddressOf(services::kAnalytics);
  if (!collector) return false;
  const auto record =
      QBRestFormatFZ::convertTraceLogToReqData(QBRestTraceFZ::produceSessionString(), traceLog);
  if (!record) return false;
  const auto answer = QBRestHttpHelper::post(
      QBRestHttpHelper::kMultipart, collector.base + UploadTarget(), {{"resources", *record}});
  return answer && IsAcceptance(*answer);
}

std::optional<std::string> QBRestHttpHelper::post(FormKind, const std::string& url,
                                                  const std::map<std::string, std::string>& files) {
  const std::string type = std::string("Content-Type: multipart/form-data; boundary=") + kBoundary;
  const std::unique_ptr<curl_slist, void (*)(curl_slist*)> headers(
      curl_slist_append(nullptr, type.c_str()), curl_slist_free_all);
  const std::string body = MultipartBody(files);
  std::string answer;
  const xo::utils::CurlHandle curl = xo::utils::make_curl_handle();
  if (!curl || !headers) return std::nullopt;
  curl_easy_setopt(curl.get(), CURLOPT_URL, url.c_str());
  curl_easy_setopt(curl.get(), CURLOPT_TIMEOUT, kTimeoutSeconds);
  curl_easy_setopt(curl.get(), CURLOPT_HTTPHEADER, headers.get());
  curl_easy_setopt(curl.get(), CURLOPT_POSTFIELDSIZE, static_cast<long>(body.size()));
  curl_easy_setopt(curl.get(), CURLOPT_POSTFIELDS, body.data());
  curl_easy_setopt(curl.get(), CURLOPT_WRITEFUNCTION, writer);
  curl_easy_setopt(curl.get(), CURLOPT_WRITEDATA, &answer);
  if (curl_easy_perform(curl.get()) != CURLE_OK) return std::nullopt;
  return answer;
}

}  // namespace mxget
