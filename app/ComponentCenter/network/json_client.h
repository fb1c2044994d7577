#pragma once

#include <cstdint>

#include "app/ComponentCenter/network/service_call.h"

// The endpoints beside the gateway and the open API, and the server's clock. Each call sends one
// request. Time-outs are in seconds. Any thread may call, except reportWebApiErrorLog, which asks
// the online configuration on the main thread.
class MVJsonClient {
 public:
  using Success = std::function<void(const QVariant& answer)>;

  static MVJsonClient* sharedInstance();

  void requestAboutShows(const QVariantMap& params, double timeout, Success success,
                         ServiceFailure failure);
  void requestAboutVideos(const QVariantMap& params, double timeout, Success success,
                          ServiceFailure failure);

  void userOnlinePulse(const QVariantMap& params, double timeout, Success success,
                       ServiceFailure failure);
  void uploadDAU(const QVariantMap& params, double timeout, Success success,
                 ServiceFailure failure);
  void uploadDAU(const QString& url, const QVariantMap& params, double timeout, Success success,
                 ServiceFailure failure);
  // Without a content URL nothing is sent and nobody is called.
  void reportPV(const QString& contentUrl);
  void reportPV(const QString& contentUrl, const QVariantMap& params, double timeout,
                Success success, ServiceFailure failure);
  void reportPV(const QString& logUrl, const QString& contentUrl, QVariantMap params,
                double timeout, Success success, ServiceFailure failure);

  // Reports that the client key's library crashed, whatever the reason says.
  void reportPlaylog(const QString& reason, double timeout, Success success,
                     ServiceFailure failure);
  // The values must be percent-encoded already.
  void reportPlayInfo(const QVariantMap& info, double timeout, Success success,
                      ServiceFailure failure);
  // Without "apitype" it fails at once.
  void reportWebApiErrorLog(const QVariantMap& error, Success success, ServiceFailure failure);

  // These two keep the HTTP client's own time-out.
  void useTicketByLink(const QString& link, double timeout, Success success,
                       ServiceFailure failure);
  void getChannelPayInfo(const QVariantMap& params, double timeout, Success success,
                         ServiceFailure failure);

  // The file appears only when it is whole.
  void downloadFileWithOption(const QString& url, const QString& savedPath,
                              http::Success downloadSuccess, ServiceFailure downloadFailure);

  // Takes the server's time from the answer's "Date", if that can be read.
  static void serviceTimeStamp(const http::Response& answer);
  // Seconds that the server's clock is ahead of ours.
  static int64_t serviceTimeStampOffset();
  static bool isNetworkReachable();
};
