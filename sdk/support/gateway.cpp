/*
 * Builds gateway calls, sends them and reduces each outcome to one response. A request collects
 * its path, parameters and headers; the service adds the address, session and device headers when
 * the call is made, so a changed setting affects later calls only. An answer and a failed exchange
 * both pass through responseOf, whose code decides between success and failure. The request's
 * block hears of it first, then the delegate, unless that is gone or the request was cancelled.
 */
#include "sdk/support/gateway.h"

#include <QDateTime>
#include <QJsonDocument>
#include <QUrl>

#include "common/osal/log_text.h"
#include "common/osal/service_settings.h"
#include "sdk/support/device.h"

namespace {

constexpr std::chrono::seconds kNetworkTimeout{30};
constexpr int kStatusOk = 200;
constexpr char kNetworkErrorCode[] = "NETWORK_ERROR";
constexpr char kBadAnswerCode[] = "BAD_RESPONSE";
constexpr char kTryLaterMessage[] = "网络异常，请稍后重试";

bool gLogEnabled = false;

void echo(const QString& line) {
  if (gLogEnabled) qInfo("kgate %s", LogText(line.toStdString()).c_str());
}

// Splits the first "ret" text at its first "::": "FAIL::a::b" gives the code "FAIL" and the
// message "a::b". A body that is not JSON, or has no such list, gives an empty verdict rather than
// an error here.
KgateExtResponse responseOf(const http::Response& answer, const std::optional<http::Error>& error) {
  KgateExtResponse response{answer.status,
                            {},
                            QString::fromUtf8(answer.body),
                            QJsonDocument::fromJson(answer.body).toVariant()};
  const QString verdict = response.json.toMap().value("ret").toList().value(0).toString();
  const QString message = verdict.section("::", 1);
  response.error = {verdict.section("::", 0, 0), message, message};
  // A refusal in the body says more than the status that comes with it.
  if ((error || answer.status != kStatusOk) && (verdict.isEmpty() || response.hasSuccessCode())) {
    response.error = {kNetworkErrorCode, kTryLaterMessage,
                      error ? error->text : "The answer has an unexpected status"};
  } else if (verdict.isEmpty()) {
    response.error = {kBadAnswerCode, kTryLaterMessage, "The answer has no verdict"};
  }
  // Set last, because the assignments above replace the whole error and would clear it.
  response.error.rawError = error;
  return response;
}

}  // namespace

// The name "User.Get" and version "1.0" give "/gw/user.get/1.0/". Encoding turns a slash in a name
// into %2F, so it can't add a path segment. Redirects are not followed.
KgateExtRequest::KgateExtRequest(const QString& apiName, const QString& apiVersion)
    : mPath("/gw/" + QUrl::toPercentEncoding(apiName.toLower()) + '/' +
            QUrl::toPercentEncoding(apiVersion.toLower()) + '/'),
      mHttp{.timeout = kNetworkTimeout, .followsRedirects = false} {}

KgateExtRequest& KgateExtRequest::addBizParameter(const QVariant& value, const QString& key) {
  // A QVariant that holds the null text is not null itself.
  const bool absent =
      value.typeId() == QMetaType::QString ? value.toString().isNull() : value.isNull();
  // An empty text that is not null is kept, and a key given twice keeps the later value.
  if (!absent && !key.isEmpty()) mBizParameters.insert(key, value);
  return *this;
}

KgateExtRequest& KgateExtRequest::addBizParameters(const QVariantMap& parameters) {
  for (auto it = parameters.begin(); it != parameters.end(); ++it) addBizParameter(*it, it.key());
  return *this;
}

// Stricter than the business parameters: an empty value is ignored here too.
KgateExtRequest& KgateExtRequest::addHttpHeader(const QString& value, const QString& key) {
  if (!value.isEmpty() && !key.isEmpty()) mHttp.headers.insert(key, value);
  return *this;
}

KgateExtRequest& KgateExtRequest::setNetworkTimeout(int seconds) {
  mHttp.timeout = std::chrono::seconds(seconds);
  return *this;
}

KgateExtRequest& KgateExtRequest::useHttpPost() {
  mHttp.method = http::Method::kPost;
  return *this;
}

// Dropping the blocks also releases what they captured. The delegate is not known here; the
// cancelled operation is what keeps async_call from telling it.
void KgateExtRequest::cancel() {
  mOperation.cancel();
  succeedBlock = failedBlock = nullptr;
}

KgateService* KgateService::getInstance() {
  static auto* service = new KgateService;
  return service;
}

http::Request KgateService::httpRequestOf(const KgateExtRequest& request) const {
  const QBSDKKGATEEnvConfig& config = *QBSDKKGATEEnvConfig::shareInstance();
  // The parameters travel as one form field holding JSON text, "{}" when there are none.
  const QVariantMap form{
      {"data", QJsonDocument::fromVariant(request.mBizParameters).toJson(QJsonDocument::Compact)}};

  // Works on a copy, so the request itself stays unchanged by the call.
  http::Request result = request.mHttp;
  result.url = config.baseUrl() + request.mPath;
  if (result.method == http::Method::kPost) {
    result.body = http::formEncoded(form).toUtf8();
  } else {
    result.url = http::withQuery(result.url, form);
  }
  // Added after the caller's headers, so these values win where the keys are the same.
  result.headers.insert({{"x-appkey", config.appkey},
                         {"x-t", QString::number(QDateTime::currentSecsSinceEpoch())},
                         {"x-ztdid", ZTDevice::ztdid()}});
  // The service judges the session: the application's module never calls a login valid.
  const QString sid = mLoginModule ? mLoginModule->currentSession().value("sid").toString() : "";
  // An address that IsSafeForTokens rejects, such as a custom one, still gets the call, but
  // without the session.
  if (!sid.isEmpty() && IsSafeForTokens(result.url.toStdString()))
    result.headers.insert("x-sid", sid);
  return result;
}

void KgateService::async_call(const KgateExtRequestPtr& request,
                              KgateExtRequestDelegate* delegate) {
  // Holding the request here keeps it alive until the call ends. The delegate is only watched, so
  // its owner may destroy it meanwhile.
  const auto finish = [request, listener = QPointer(delegate)](const KgateExtResponse& response) {
    echo(request->mPath + ' ' + response.error.code);
    const bool succeeded = response.hasSuccessCode();
    // A copy, as the block may cancel its request.
    if (const auto block = succeeded ? request->succeedBlock : request->failedBlock)
      block(response);
    // Checked after the block has run, since the block may have cancelled the request or destroyed
    // the delegate.
    if (!listener || request->mOperation.isCancelled()) return;
    succeeded ? listener->succeed(response) : listener->failed(response);
  };
  echo(request->mPath);
  // Called before the HTTP request is built, so parameters the delegate adds to the request now
  // are still sent.
  if (delegate) delegate->started({});
  http::send(
      httpRequestOf(*request),
      [finish](const http::Response& answer) { finish(responseOf(answer, std::nullopt)); },
      [finish](const http::Error& error, const http::Response& answer) {
        // The answer goes along with the error, as its body may hold a refusal that takes
        // precedence.
        finish(responseOf(answer, error));
      },
      request->mOperation);
}

QBSDKConfiguration* QBSDKConfiguration::shareInstance() {
  static auto* configuration = new QBSDKConfiguration;
  return configuration;
}

void QBSDKConfiguration::setEnvironment(int environment) {
  QBSDKKGATEEnvConfig::shareInstance()->environment = environment;
}

QBSDKKGATEEnvConfig* QBSDKKGATEEnvConfig::shareInstance() {
  static auto* config = new QBSDKKGATEEnvConfig;
  return config;
}

QString QBSDKKGATEEnvConfig::baseUrl() const {
  if (customKgateRequestURL.contains("://")) return customKgateRequestURL;
  if (!customKgateRequestURL.isEmpty()) return "https://" + customKgateRequestURL;
  // Every value other than kPreRelease selects the production address.
  const bool preRelease = environment == QBSDKConfiguration::kPreRelease;
  return QString::fromStdString(
      AddressOf(preRelease ? services::kGatewayPreRelease : services::kGateway).base);
}

void QBSDKSetLogEnable(bool enable) { gLogEnabled = enable; }
