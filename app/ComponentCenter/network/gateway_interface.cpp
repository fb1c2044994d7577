#include "app/ComponentCenter/network/gateway_interface.h"

#include "app/NUVNotification/commands.h"
#include "common/osal/log_text.h"
#include "sdk/kit/notifications.h"
#include "sdk/support/device.h"
#include "sdk/values/safe_value.h"
#include "sdk/values/text_additions.h"

namespace {

constexpr char kStartedText[] = "start kgate request..";
constexpr char kSuccessNotification[] = "success";
constexpr char kFailedNotification[] = "failed";
constexpr char kResponseKey[] = "response";
constexpr char kDefaultVersion[] = "1.0";

void useEnvironment(bool preRelease) {
  QBSDKConfiguration::shareInstance()->setEnvironment(preRelease ? QBSDKConfiguration::kPreRelease
                                                                 : QBSDKConfiguration::kProduction);
  QBSDKKGATEEnvConfig::shareInstance()->customKgateRequestURL =
      serviceUrl(preRelease ? services::kGatewayPreRelease : services::kGateway);
}

// A text does not count.
bool isSwitchedOn(const QVariantMap& switches, const char* key) {
  return isNumber(switches.value(key)) && booleanOf(switches.value(key));
}

http::Error errorOf(const KgateError& error) {
  const QString message = presentText(error.msg);
  return {
      0,
      message,
      presentText(error.originalMsg),
      {{"NSLocalizedDescription", message}, {"msg", message}, {"code", presentText(error.code)}}};
}

}  // namespace

KgateSDKInterface* KgateSDKInterface::sharedClient() {
  static auto* client = new KgateSDKInterface;
  return client;
}

void KgateSDKInterface::initConfig() {
  initKgate();
  initPrismo();
}

void KgateSDKInterface::initKgate() {
  useEnvironment(/*preRelease=*/false);
  QBSDKKGATEEnvConfig::shareInstance()->appkey = serviceKey(service_keys::kApplicationKey);
  KgateService::getInstance()->installCustomLoginModule(loginModule);
}

void KgateSDKInterface::initPrismo() {
  initKgateDebugInfo();
  kit::Notifications::observe(commands::kPrismoRefresh, this,
                              [this](const QVariant&) { refreshPrismoConfigSetting(); });
}

void KgateSDKInterface::initKgateDebugInfo() {
  const QVariantMap switches =
      OnlineConfigSource::sharedInstance()->configWithKey("mvmac_interface").toMap();
  if (switches.isEmpty()) return;
  QBSDKSetLogEnable(isSwitchedOn(switches, "KgateDebugLog"));
  useEnvironment(isSwitchedOn(switches, "KGateDebugHost"));
}

KgateExtRequestPtr KgateSDKInterface::requestWithApiName(
    const QString& apiName, const QString& version, const QString& method,
    const QVariantMap& parameters, int cachePolicy, Success success, ServiceFailure failure) {
  const auto request =
      std::make_shared<KgateExtRequest>(apiName, version.isNull() ? kDefaultVersion : version);
  request->addBizParameters(parameters);
  request->cachePolicy = cachePolicy;
  if (method.toLower() != "get") request->useHttpPost();

  const auto fail = [failure](const KgateExtResponse& response) {
    if (failure) failure(errorOf(response.error));
  };
  request->failedBlock = fail;
  request->succeedBlock = [success, fail](const KgateExtResponse& response) {
    if (!response.hasSuccessCode() || !success) return fail(response);
    success(response.body, response.error);
  };
  KgateService::getInstance()->async_call(request, nullptr);
  return request;
}

void KgateSDKInterface::KgateSecurySet(const QString& activityCode, const QString& actname,
                                       const QString& ename, const QString& source,
                                       KgateExtRequestDelegate* delegate) {
  const QVariantMap award{
      {"userbu", "mirvo"},
      {"version", "v2"},
      {"setmyprize", 1},
      {"appkey", QBSDKKGATEEnvConfig::shareInstance()->appkey},
      {"client", "mvmac"},
      {"subactivity", "nuv_bplb"},
      {"deviceId", QString::fromStdString(SystemInfor::address())},
      {"actename", activityCode},
      {"actname", actname},
      {"ename", ename},
      {"source", source},
  };
  const auto request =
      std::make_shared<KgateExtRequest>("kgate.com.mirvo.aplatform.securySet", kDefaultVersion);
  request->addBizParameter("activityAward.winAward", "bizType");
  request->addBizParameter(toString(award), "bizParam");
  KgateService::getInstance()->async_call(request, delegate);
}

void KgateSDKInterface::started(const KgateExtResponse&) { qInfo("%s", kStartedText); }

void KgateSDKInterface::succeed(const KgateExtResponse& response) {
  qInfo("%s", LogText(response.body.toStdString()).c_str());
}

void KgateSDKInterface::failed(const KgateExtResponse&) { qInfo("%s", kStartedText); }

KgateExtRequestCallback::KgateExtRequestCallback(QObject* parent)
    : KgateExtRequestDelegate(parent) {
  kit::Notifications::observe(kSuccessNotification, this,
                              [this](const QVariant& object) { SuccessAction(object); });
  kit::Notifications::observe(kFailedNotification, this,
                              [this](const QVariant& object) { FailedAction(object); });
}

void KgateExtRequestCallback::installCallbackAction(Callback onSuccess, Callback onFailure) {
  success = std::move(onSuccess);
  failure = std::move(onFailure);
}

void KgateExtRequestCallback::started(const KgateExtResponse&) { qInfo("%s", kStartedText); }

void KgateExtRequestCallback::succeed(const KgateExtResponse& response) {
  post(kSuccessNotification, response);
}

void KgateExtRequestCallback::failed(const KgateExtResponse& response) {
  post(kFailedNotification, response);
}

void KgateExtRequestCallback::post(const char* name, const KgateExtResponse& response) {
  mPosted.append(QVariantMap{{kResponseKey, response.json}});
  kit::Notifications::postQueued(name, mPosted.last());
}

void KgateExtRequestCallback::deliver(const QVariant& object, Callback callback) {
  const QVariantMap posted = object.toMap();
  const bool isOwn = mPosted.removeIf([&](const auto& own) { return own.isSharedWith(posted); });
  if (isOwn && callback) callback(posted.value(kResponseKey));
}
