#pragma once

#include <QVariant>

#include <cstdint>

#include "sdk/http/http_client.h"

// How one play went, well or badly.
class NPNStatisticsPlayError {
 public:
  QString errorCode() const { return mErrorCode; }
  // A new code brings its message.
  void setErrorCode(const QString& code);

  bool videoStartPlay = false;
  bool isSuccess = false;
  QVariantMap extInfoData;
  QVariantMap extStatisticsData;
  QString cdnIP;
  QString errorMsg;
  double CDNTime = 0;
  double KTime = 0;
  double cacheSize = 0;
  double totalSize = 0;

 private:
  QString mErrorCode;
};

// How one request for play information went.
class NPNStatisticsPlayRequestError {
 public:
  // The statistics' number of a failure; 400 for null.
  static int parserError(const http::Error* error);
  // Whether a refusal is the service's fault or ours, and not the viewer's.
  static bool isNeedReportBusinessErrorCode(int64_t code);

  QString errorCode() const { return mErrorCode; }
  // A new code brings its message.
  void setErrorCode(const QString& code);

  bool isSuccess = false;
  QVariantMap extInfoData;
  QVariantMap extStatisticsData;
  QString errorMsg;

 private:
  QString mErrorCode;
};

// One stall, in milliseconds.
struct NPNStatisticsImpairment {
  double startTime = 0;  // since 1970
  double endTime = 0;
  double duration = 0;
  double recordedPendingVideoTime = 0;  // the position
};

struct NPNStatisticsVideoClipInfo {
  bool isFluent = true;
  QString cdnIndex = {};
  QString cdnIP = {};
};

// Of a playback error's code; there is one for any code.
QString videoErrorMessage(const QString& code);
// Playback errors with these sub-codes leave no record.
constexpr bool isUnreportedSubCode(int64_t code) { return code == 29999 || code == 90001; }
