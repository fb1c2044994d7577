#pragma once

#include <QTimer>
#include <QVariantMap>

#include <mutex>
#include <optional>

#include "app/ComponentCenter/network/service_call.h"

// The parameters of one request to the check endpoint.
struct PrismoConfiguration {
  PrismoConfiguration();

  QString action = "init";
  QString reqtype = "1";
  QString cid = "mvmac";
  QString ver;
  QString pid;
  QString rid;
  QString os;
  QString mac;
  QString peerid;
  // These two end the query as they are; `ext` only when it begins with "&".
  QString asn_loc;
  QString ext;
};

using PrismoSuccess = std::function<void(const QVariant& reply)>;

// What the service wants this client to do: fetched at the start and renewed by heart-beat. Readers
// read again on commands::kPrismoRefresh. A failed request empties it and ends the heart-beats.
// Any thread may call configWithKey; all else is for the main thread. Callbacks may be empty.
class PrismoOnlineConfig {
 public:
  static PrismoOnlineConfig* shareInstance();

  // Invalid when there is no such entry.
  QVariant configWithKey(const QString& key) const;
  void setPrismoMethodMap(QVariantMap map);

  void configWithPrismoConfigurationParam(const PrismoConfiguration& configuration,
                                          PrismoSuccess onSuccess, ServiceFailure onFailure);
  // The check request, whose reply is stored before the caller is told.
  void requestUrl(const PrismoConfiguration& configuration, PrismoSuccess onSuccess,
                  ServiceFailure onFailure);
  // The same query to `url`, or else to the check endpoint. Only the caller gets the reply.
  void configWithAction(PrismoConfiguration configuration, const QString& url,
                        PrismoSuccess onSuccess, ServiceFailure onFailure);
  void heartbit();
  void success(const QVariant& reply);
  void failure(const ServiceError& error);

  // The client's public address; the hardware address until the service has told it.
  QString priIp();
  // Nothing when no heart-beat is to come.
  std::optional<std::chrono::milliseconds> heartbeatDelay() const;

  std::optional<PrismoConfiguration> config;
  int64_t lastts = 0;  // the version of the map
  QString priLoc;
  QString priAsn;  // the network operator

 private:
  PrismoOnlineConfig();
  http::Request requestOf(const PrismoConfiguration& configuration, const QString& url) const;
  void takeEnvelope(const QVariant& envelope);

  mutable std::mutex mLock;  // guards the map
  QVariantMap mPrismoMethodMap;
  QString mPriIp;
  QTimer* mHeartbeat =
      nullptr;  // made on the main thread, which may not be the first to ask for us
};

struct PrismoInterface {
  static void initializePrismo(int flag, PrismoSuccess success, ServiceFailure failure);
  static void configWithAction(const QString& action, const QString& serviceUrl,
                               PrismoSuccess success, ServiceFailure failure);
};

// The remote switches, which are groups in the entry "mvmac_play". For any thread.
struct Vantor {
  // A number is answered as its text. `isDefault` is never written.
  static QString getConfigByGroupName(const QString& group, const QString& key,
                                      const QString& defaultConfig, bool* isDefault = nullptr);
  static std::optional<QVariantMap> getGroupConfigByGroupName(const QString& group);
};
