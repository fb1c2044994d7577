#pragma once

#include <QVariantMap>

#include <memory>

#include "app/ComponentCenter/network/service_call.h"
#include "sdk/kit/serial_queue.h"

// The client of the content-page service. It retries nothing and keeps nothing. Call it on the main
// thread; exactly one of the callbacks runs, on `completionQueue`. An answer that is no object with
// a member is a failure without an error.
class CMSRequest {
 public:
  static CMSRequest* sharedInstance();

  // Reads "channel", "sence", "userId", "bizCode" and "pageNo". Without a channel it fails at once,
  // on the calling thread.
  void requestCMSData(const QVariantMap& param, DictionarySuccess success, ServiceFailure failure);
  // A null text is left out.
  void requestRecommendDataWithShowId(const QString& showId, const QString& moduleId,
                                      const QString& componentId, const QString& showIndex,
                                      DictionarySuccess success, ServiceFailure failure);
  // Who asks, as JSON text.
  static QString systemInfo();

  std::shared_ptr<kit::SerialQueue> completionQueue = std::make_shared<kit::SerialQueue>();

 private:
  static QVariantMap commonParamsWithParam(const QVariantMap& param);
  static QString requestURL();
  static bool isPreEnv();
  void send(const QVariantMap& query, DictionarySuccess success, ServiceFailure failure) const;
};
