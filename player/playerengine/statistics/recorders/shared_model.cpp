/*
 * Maps the network status to a name and forwards the other questions to a weakly held data source,
 * which must be kept alive elsewhere. Without it the answers are empty or 0, except a user agent
 * already kept.
 */
#include "player/playerengine/statistics/recorders/shared_model.h"

#include "player/playerengine/statistics/monitor/internet_status.h"

MXEngineStatisticsSharedModel* MXEngineStatisticsSharedModel::sharedInstance() {
  static auto* model = new MXEngineStatisticsSharedModel;
  return model;
}

QString MXEngineStatisticsSharedModel::networkStatus() const {
  static const QStringList kByStatus = {"", "WWAN", "WIFI"};
  return kByStatus.value(internetStatus());
}

QString MXEngineStatisticsSharedModel::userAgent() {
  // Null, not empty, means not yet answered: an empty but non-null answer is kept for good, a null
  // one is asked for again.
  if (mUserAgent.isNull() && sharedModelDataSource) mUserAgent = sharedModelDataSource->userAgent();
  return mUserAgent;
}

QString MXEngineStatisticsSharedModel::adUserAgent() const {
  return sharedModelDataSource ? sharedModelDataSource->adUserAgent() : QString();
}

QVariantMap MXEngineStatisticsSharedModel::videoParams() const {
  return sharedModelDataSource ? sharedModelDataSource->videoParams() : QVariantMap();
}

int64_t MXEngineStatisticsSharedModel::timestamp() const {
  return sharedModelDataSource ? sharedModelDataSource->timestamp() : 0;
}
