#pragma once

#include "app/ComponentCenter/network/service_call.h"
#include "sdk/support/gateway.h"

// Sets the gateway up for the application and sends its general calls. Main thread only.
class KgateSDKInterface : public KgateExtRequestDelegate {
 public:
  using Success = std::function<void(const QString& body, const KgateError& error)>;

  static KgateSDKInterface* sharedClient();

  void initConfig();
  void initKgate();
  void initPrismo();
  void refreshPrismoConfigSetting() { initKgateDebugInfo(); }
  void initKgateDebugInfo();

  // A null version is "1.0"; any method but "get" is a POST. The failure's error has the service's
  // own text as its domain, and "msg" and "code" in its user information.
  KgateExtRequestPtr requestWithApiName(const QString& apiName, const QString& version,
                                        const QString& method, const QVariantMap& parameters,
                                        int cachePolicy, Success success, ServiceFailure failure);
  // Claims a campaign's award.
  void KgateSecurySet(const QString& activityCode, const QString& actname, const QString& ename,
                      const QString& source, KgateExtRequestDelegate* delegate);

  void started(const KgateExtResponse& response) override;
  void succeed(const KgateExtResponse& response) override;
  void failed(const KgateExtResponse& response) override;

  // The shell sets its login module here before initConfig.
  LoginProtocol* loginModule = nullptr;
};

// Turns the gateway's calls into the notifications "success" and "failed", and those that it posted
// itself into callbacks. Its owner keeps it until the request ends. Main thread only.
class KgateExtRequestCallback : public KgateExtRequestDelegate {
 public:
  using Callback = std::function<void(const QVariant& json)>;

  explicit KgateExtRequestCallback(QObject* parent = nullptr);

  void installCallbackAction(Callback onSuccess, Callback onFailure);

  void started(const KgateExtResponse& response) override;
  void succeed(const KgateExtResponse& response) override;
  void failed(const KgateExtResponse& response) override;

  void SuccessAction(const QVariant& object) { deliver(object, success); }
  void FailedAction(const QVariant& object) { deliver(object, failure); }

  Callback success;
  Callback failure;

 private:
  void post(const char* name, const KgateExtResponse& response);
  void deliver(const QVariant& object, Callback callback);

  QList<QVariantMap> mPosted;  // on their way; known again by the data that they share
};
