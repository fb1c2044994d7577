#pragma once

#include <QHash>
#include <QObject>
#include <QVariant>

#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "sdk/http/http_client.h"

// Queues requests, and leaves sending and parsing them to a plug-in for each type of request.
// Main thread only.

inline constexpr char VN_ERROR_NO_NETWORK[] = "VN_ERROR_NO_NETWORK";
inline constexpr char VN_ERROR_UNKNOWN_RESPONSE[] = "VN_ERROR_UNKNOWN_RESPONSE";
inline constexpr char VN_ERROR_UNKNOWN_REQUEST[] = "VN_ERROR_UNKNOWN_REQUEST";

struct VNError {
  QString code;
  QString message = {};
  QVariantMap info = {};
};

class VNResponse {
  Q_GADGET

 public:
  explicit VNResponse(QVariant info) : responseInfo(std::move(info)) {}

  QVariant responseInfo;
};

class VNRequest {
 public:
  static constexpr int kDefaultPriority = 3;
  using CompletedBlock = std::function<void(VNRequest&, const std::optional<VNResponse>&,
                                            const std::optional<VNError>&)>;

  // An invalid value or a null key is ignored.
  void setParameter(const QVariant& value, const QString& key);
  QVariant parameterForKey(const QString& key) const { return mParameters.value(key); }
  // Equal for requests that ask the same. Objects among the parameters count by identity.
  QByteArray identifier() const;

  void start();
  void cancel();
  bool isCancelled() const { return mCancelled; }

  QString requestType;
  const QMetaObject* responseClass = &VNResponse::staticMetaObject;
  // Higher ones start first. Those below the default are cancelled when the network goes.
  int priority = kDefaultPriority;
  int retryCount = 0;
  int maxRetryCount = 1;
  QStringList retryErrorCodes;
  // Cleared by an owner that no longer wants the answer.
  bool isValid = true;

  std::function<void()> willEnqueueBlock;
  CompletedBlock completedBlock;
  std::function<void()> startBlock;
  std::function<void()> cancelBlock;

 private:
  friend class VNManager;

  QVariantMap mParameters;
  bool mCancelled = false;
  std::function<void()> mLeaveQueue;
};

using VNRequestPtr = std::shared_ptr<VNRequest>;

class VNPluginProtocol {
 public:
  virtual ~VNPluginProtocol() = default;

  // Gives the request its start and cancel blocks, which must not own it. Called again for a retry.
  virtual void parseRequest(const VNRequestPtr& request) = 0;
  virtual VNResponse parseResponse(const http::Response& transfer, VNRequest& request) = 0;
  virtual std::optional<VNError> parseError(const std::optional<http::Error>& error) = 0;
  virtual void parseConfig(const QVariantMap& /*configuration*/) {}
};

// Outlives the requests given to it.
class VNManager : public QObject {
 public:
  static VNManager* sharedInstance();

  void registerPlugin(std::shared_ptr<VNPluginProtocol> plugin, const QString& type);
  // Keeps the request until it ends. One that cannot be sent is completed at once; one that equals
  // an unfinished one is dropped without a word.
  void enqueueWithRequest(const VNRequestPtr& request);
  // 0: no connection; 2 to 4: cellular; any other: Wi-Fi or cable.
  void reachabilityDidChanged(int currentNetState);

 private:
  struct Entry {
    VNRequestPtr request;
    QByteArray identifier;
    VNRequest::CompletedBlock ownersBlock;
    bool started = false;
  };

  const char* refusalOf(const VNRequest& request) const;
  void add(const VNRequestPtr& request);
  void startWaiting();
  void complete(VNRequest& request, const std::optional<VNResponse>& response,
                const std::optional<VNError>& error);
  // Gives the request its owner's block back. Null when it was not queued.
  VNRequestPtr take(const VNRequest& request);

  QHash<QString, std::shared_ptr<VNPluginProtocol>> mPlugins;
  std::vector<Entry> mQueue;  // by falling priority, then by age
  int mNetState = 1;
};
