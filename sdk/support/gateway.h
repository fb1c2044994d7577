#pragma once

#include <QObject>
#include <QPointer>
#include <QVariant>

#include <functional>
#include <memory>
#include <optional>

#include "sdk/http/http_client.h"

// The client of the API gateway. Main thread only, and all callbacks arrive there.
//
// A call goes to HOST/gw/API/VERSION/ with its business parameters as the JSON text "data". The
// answer is {"ret": ["CODE::message"], "data": ...}. Calls carry no signature.

inline constexpr char kKgateSuccess[] = "SUCCESS";

struct KgateError {
  QString code;                              // kKgateSuccess, in any case, when the call succeeded
  QString msg;                               // for the user
  QString originalMsg;                       // the service's own text
  std::optional<http::Error> rawError = {};  // when the HTTP exchange failed
};

struct KgateExtResponse {
  int httpResponseCode = 0;
  KgateError error;
  QString body;
  QVariant json;  // the body decoded; invalid when it is not JSON

  bool hasSuccessCode() const { return error.code.toUpper() == kKgateSuccess; }
};

class KgateExtRequestDelegate : public QObject {
 public:
  using QObject::QObject;

  virtual void started(const KgateExtResponse&) {}
  virtual void succeed(const KgateExtResponse&) {}
  virtual void failed(const KgateExtResponse&) {}
};

class LoginProtocol {
 public:
  virtual ~LoginProtocol() = default;

  virtual bool isValidLogin() const = 0;
  // Its "sid" goes out with each call, unless it is empty.
  virtual QVariantMap currentSession() const = 0;

  using CompletionHandler = std::function<void(bool succeeded, const QVariantMap& session)>;
  using CancelationHandler = std::function<void()>;
  virtual void loginWithLoginOption(int option, CompletionHandler completion,
                                    CancelationHandler cancelation) = 0;
  virtual void loginWithLoginOption(int option, const QVariantMap& extraInfo,
                                    CompletionHandler completion,
                                    CancelationHandler cancelation) = 0;
  virtual bool isProcessingLogin() const { return false; }
  virtual void markInvalidLogin() {}
  virtual void logout() {}
};

class KgateExtRequest {
 public:
  using Block = std::function<void(const KgateExtResponse&)>;

  KgateExtRequest(const QString& apiName, const QString& apiVersion);

  // These ignore an entry without a key or a value.
  KgateExtRequest& addBizParameter(const QVariant& value, const QString& key);
  KgateExtRequest& addBizParameters(const QVariantMap& parameters);
  KgateExtRequest& addHttpHeader(const QString& value, const QString& key);
  KgateExtRequest& setNetworkTimeout(int seconds);
  KgateExtRequest& useHttpPost();
  // No block and no delegate is called afterwards.
  void cancel();

  int cachePolicy = 0;  // the caller's note: the gateway caches nothing
  Block succeedBlock;
  Block failedBlock;

 private:
  friend class KgateService;

  const QString mPath;
  QVariantMap mBizParameters;
  http::Request mHttp;
  http::Operation mOperation;
};

using KgateExtRequestPtr = std::shared_ptr<KgateExtRequest>;

class KgateService {
 public:
  static KgateService* getInstance();

  // The module stays alive while it is installed.
  void installCustomLoginModule(LoginProtocol* module) { mLoginModule = module; }
  // Keeps the request, but not the delegate, until the call ends.
  void async_call(const KgateExtRequestPtr& request, KgateExtRequestDelegate* delegate);

 private:
  http::Request httpRequestOf(const KgateExtRequest& request) const;

  LoginProtocol* mLoginModule = nullptr;
};

struct QBSDKConfiguration {
  enum Environment { kPreRelease = 1, kProduction = 4 };

  static QBSDKConfiguration* shareInstance();
  void setEnvironment(int environment);
};

struct QBSDKKGATEEnvConfig {
  static QBSDKKGATEEnvConfig* shareInstance();
  // The custom one, or else the environment's. Empty when none is set.
  QString baseUrl() const;

  int environment = QBSDKConfiguration::kProduction;
  QString customKgateRequestURL;  // a host, reached over https, or a scheme and a host
  QString appkey;
};

// Whether each call and its outcome are echoed to the console.
void QBSDKSetLogEnable(bool enable);
