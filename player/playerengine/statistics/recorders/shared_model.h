#pragma once

#include <QVariant>

#include <cstdint>

#include "sdk/kit/weak.h"

class MXEngineStatisticsSharedModelDataSource {
 public:
  virtual ~MXEngineStatisticsSharedModelDataSource() = default;

  virtual QVariantMap videoParams() const { return {}; }
  virtual QString userAgent() const { return {}; }
  virtual QString adUserAgent() const { return {}; }
  virtual int64_t timestamp() const { return 0; }
};

// What all engines and their statistics share. Main thread only.
class MXEngineStatisticsSharedModel {
 public:
  static MXEngineStatisticsSharedModel* sharedInstance();

  // "WIFI" or "WWAN"; empty without a network.
  QString networkStatus() const;
  QString carrierInfo() const { return ""; }

  // The data source's answers. The first user agent is kept.
  QString userAgent();
  QString adUserAgent() const;
  QVariantMap videoParams() const;
  int64_t timestamp() const;

  bool p2pServiceStarted = false;
  QString video_ctype;  // the content type of the present video
  kit::Weak<MXEngineStatisticsSharedModelDataSource> sharedModelDataSource;

 private:
  QString mUserAgent;
};
