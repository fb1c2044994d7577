#pragma once

#include <QDateTime>

#include <memory>
#include <optional>

#include "player/playerengine/statistics/monitor/quality_records.h"
#include "sdk/http/http_client.h"

// One request for play information, and its answer. It holds secrets.
struct MXPlaylinkErrorInfo {
  QString vid = {};
  QVariantMap dic = {};  // the answer's data object
  std::optional<http::Error> error = {};
  http::Response response = {};
  http::Request request = {};
  QString responseString = {};
};

// One entry of the error list: an exchange, and the error that followed it, of either kind.
struct MXPlaylinkErrorObject {
  // The request's, else the play's; null without one.
  const QBErrorBaseInfo* error() const {
    if (requestErrorInfo) return &*requestErrorInfo;
    return playErrorInfo ? &*playErrorInfo : nullptr;
  }

  std::shared_ptr<const MXPlaylinkErrorInfo> currentUPSInfo = {};
  std::optional<QBRequestErrInfo> requestErrorInfo = {};
  std::optional<QBVideoPlayErrInfo> playErrorInfo = {};
  std::optional<QBVideoPlayErrStatisticsInfo> statisticsInfo = {};
  QDateTime errorDate = {};  // invalid until there is an error
};
