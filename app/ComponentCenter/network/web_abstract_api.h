#pragma once

#include "app/ComponentCenter/network/service_call.h"

// Fetches the episodes of a show or a playlist together with its detail. Main thread only.
class WebAbstractAPI {
 public:
  using Success = std::function<void(const QVariantMap& videos, const QVariantMap& detail)>;

  static WebAbstractAPI client() { return {}; }
  static WebAbstractAPI* sharedClient();

  // The first 40 episodes. Nobody is called for a show that the service does not know.
  void videosInfoByShowid(const QString& showId, Success success, ServiceFailure failure) const;
  void videosInfoByFid(const QString& playlistId, const QString& page, const QString& pageCount,
                       Success success, ServiceFailure failure) const;
};
