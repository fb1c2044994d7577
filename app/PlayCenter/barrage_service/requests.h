#pragma once

#include "app/PlayCenter/barrage_models/small_records.h"
#include "app/PlayCenter/barrage_models/video_profile.h"

// The questions to the comment service. Make them on the main thread, after the application's
// configuration is set. A null text is not sent.
class MVBarrageBaseRequest {
 public:
  virtual ~MVBarrageBaseRequest() = default;

  virtual QVariantMap toJsonDict() const;
  // While a request is under way, others with its id are dropped.
  virtual QString requestId() const;

  QString videoId;
  MVVideoSnippet snippet;
  QString apiVersion = "1.0";
  QString apiPath;
  bool needToHandleLimitRequestError = false;  // once rate-limited, it is not sent again
  double timeoutInterval = 30;
  QString serviceVersion = "3.1.0";
  QString sdkVersion;
  QString appId;
  QString deviceId;

 protected:
  MVBarrageBaseRequest(const char* className, const QString& apiName);

  QString idWith(const QString& subject) const { return mClassName + '-' + subject; }
  // For requests that are never dropped.
  QString uniqueId() const { return QString::number(mSerial); }

 private:
  QString mClassName;
  uint64_t mSerial;
};

struct MVBarrageProfileRequest : MVBarrageBaseRequest {
  MVBarrageProfileRequest();
};

struct MVUserBarrageListRequest : MVBarrageBaseRequest {
  MVUserBarrageListRequest();
  QVariantMap toJsonDict() const override;
  QString requestId() const override;

  int64_t minuteAt = 0;
  int64_t minuteCount = 0;
  // These two only decorate the answer.
  std::optional<MVVideoBarrageProfile> profile;
  QString currentUid;
  QString adsId;  // when an advertisement's comments are meant
};

struct MVUserBarrageSendRequest : MVBarrageBaseRequest {
  MVUserBarrageSendRequest();
  QVariantMap toJsonDict() const override;
  QString requestId() const override { return uniqueId(); }

  int64_t playAt = 0;  // seconds
  QString contents;
  QString properties;  // JSON
  QString adsId;
  QString dmfid;
};

struct MVLiveBarrageSendRequest : MVUserBarrageSendRequest {
  MVLiveBarrageSendRequest();
  QVariantMap toJsonDict() const override;

  QString activityId;
  int64_t liveChannelId = 0;
};

struct MVSystemBarrageListRequest : MVBarrageBaseRequest {
  MVSystemBarrageListRequest();
};

struct MVSystemBarrageRecordRequest : MVBarrageBaseRequest {
  enum RecordType { kShown = 100, kClicked = 200 };

  explicit MVSystemBarrageRecordRequest(RecordType type);
  QVariantMap toJsonDict() const override;
  QString requestId() const override { return uniqueId(); }

  QString systemBarrageId;
  RecordType recordType;
};

struct MVStarBarrageListRequest : MVBarrageBaseRequest {
  MVStarBarrageListRequest();
  QVariantMap toJsonDict() const override;
  QString requestId() const override;

  MVBarrageStarEventsInfo eventsInfo;
};

struct MVBarrageStarEventsRequest : MVBarrageBaseRequest {
  MVBarrageStarEventsRequest();
  QVariantMap toJsonDict() const override;
  QString requestId() const override { return idWith(activityId); }

  QString activityId;
};

struct MVBarrageStarLikeRequest : MVBarrageBaseRequest {
  MVBarrageStarLikeRequest();
  QVariantMap toJsonDict() const override;
  QString requestId() const override { return uniqueId(); }

  QString dmID;
  bool isLiveBarrage = false;
};

struct MVBarrageCosplayRequest : MVBarrageBaseRequest {
  MVBarrageCosplayRequest();
  QVariantMap toJsonDict() const override;
};

struct MVBarrageFetchUserRolesRequest : MVBarrageBaseRequest {
  MVBarrageFetchUserRolesRequest();
  QVariantMap toJsonDict() const override;

  QString taskId;
};

struct MVBarrageGetDanmuFileRequest : MVBarrageBaseRequest {
  MVBarrageGetDanmuFileRequest();
};

// The payload for the task page's API, which its caller sends itself.
struct MVBarrageReportActionRequest {
  MVBarrageReportActionRequest();

  QString genSign() const;
  QVariantMap toJsonDict() const;
  QString toJsonString() const;
  QVariantMap generatePayload() const { return {{"requestStr", toJsonString()}}; }

  QString actionTag;
  QString apiPath = "kgate.mirvo.taskpage.taskpageservice.reportaction";
  QString apiVersion = "1.0";
  qint64 appId = 1002;
  qint64 actionId = 11;
  qint64 userId = 0;
  qint64 actionTime;  // milliseconds since 1970
};

struct MVBarrageRequestRetryTimesData {
  void reset() { *this = {}; }

  unsigned profileRetryTimes = 0;
  unsigned systemDMRetryTimes = 0;
  unsigned starEventsRetryTimes = 0;
  unsigned interactiveInfoRetryTimes = 0;
};
