/*
 * Holds the result types for the requests about comments. buildFromJsonDict makes the wanted type
 * and runs the base's read() on it, which sets the error or lets the type fill its own fields
 * through a virtual hook. A caller therefore looks at the error first, and then at the fields,
 * which keep their defaults after a failure.
 */
#pragma once

#include "app/PlayCenter/barrage_models/barrage_group.h"
#include "app/PlayCenter/barrage_models/barrage_util.h"

struct MVStarBarrageListRequest;
struct MVUserBarrageListRequest;

// Goes into the errors that errorWithCode makes. An error that came in from outside keeps its own
// domain.
inline constexpr char kMVBarrageErrorDomain[] = "MVBarrageSDK";

namespace barrage_codes {
// The one code that leads to mergeFromJSON; any other becomes an error.
inline constexpr int kSuccess = 1;
inline constexpr int kNotRecorded = -1;
inline constexpr int kNotSignedIn = -102;
inline constexpr int kNeedsRealName = -104;
// Not read from the answer: it stands in when "code" is missing or no number.
inline constexpr int kNoCode = -300;
// For an answer that is no dictionary, when no other error came with it.
inline constexpr int kBadData = -400;
inline constexpr int kRateLimited = 419;
inline constexpr int kFlooded = 420;
}  // namespace barrage_codes

// The answers of the comment service: {"code": 1, "message": ..., "data": {...}}. They are built in
// the background, and touch nothing that is shared.
class MVBarrageBaseResponse {
 public:
  virtual ~MVBarrageBaseResponse() = default;

  template <class Response>
  static Response buildFromJsonDict(const QVariant& answer, const BarrageError& error) {
    Response response;
    // The cast picks the base's read() even if the type has a member of that name. The virtual
    // calls inside it still reach the type's own overrides.
    static_cast<MVBarrageBaseResponse&>(response).read(answer, error);
    return response;
  }
  static http::Error errorWithCode(int code, const QString& message);

  BarrageError error;

 protected:
  // Does nothing by default, which suits responses that tell no more than success or failure, and
  // the lists whose merge needs the request.
  virtual void mergeFromJSON(const QVariant& /*data*/) {}
  // For the service's own codes only.
  virtual void setErrorWithCode(int code, const QString& message);

 private:
  void read(const QVariant& answer, const BarrageError& incoming);
};

struct MVBarrageProfileResponse : MVBarrageBaseResponse {
  void mergeFromJSON(const QVariant& data) override;

  // Can be empty without an error, when the data could not be turned into a profile.
  std::optional<MVVideoBarrageProfile> profile;
  QVariantMap defaultWatchingSettings;
};

struct MVUserBarrageListResponse : MVBarrageBaseResponse {
  using MVBarrageBaseResponse::mergeFromJSON;
  // An overload, not an override, so read() doesn't call it; it has to be called with the request
  // once the response is built. The using line keeps the base's version from being hidden by it.
  void mergeFromJSON(const QVariant& answer, const MVUserBarrageListRequest& request);

  QList<MVUserBarrageGroupData> barrages;  // one for each minute that was asked for
};

struct MVUserBarrageSendResponse : MVBarrageBaseResponse {
  void setErrorWithCode(int code, const QString& message) override;
};

// Inherits the wording of send errors, so a live comment fails with the same texts.
struct MVLiveBarrageSendResponse : MVUserBarrageSendResponse {};

struct MVSystemBarrageListResponse : MVBarrageBaseResponse {
  void mergeFromJSON(const QVariant& data) override;

  QList<MVSystemBarrageInfo> barrages;
};

struct MVSystemBarrageRecordResponse : MVBarrageBaseResponse {
  void setErrorWithCode(int code, const QString& message) override;
};

struct MVStarBarrageListResponse : MVBarrageBaseResponse {
  using MVBarrageBaseResponse::mergeFromJSON;
  void mergeFromJSON(const QVariant& answer, const MVStarBarrageListRequest& request);

  QList<MVUserBarrageInfo> barrages;
};

struct MVBarrageStarEventsResponse : MVBarrageBaseResponse {
  void mergeFromJSON(const QVariant& data) override;

  std::optional<MVBarrageStarEventsInfo> info;
  double serverTime = 0;  // seconds
};

struct MVBarrageStarLikeResponse : MVBarrageBaseResponse {};

struct MVBarrageCosplayResponse : MVBarrageBaseResponse {
  void mergeFromJSON(const QVariant& data) override;

  std::optional<MVBarrageCosplayInfo> cosplayInfo;
};

struct MVBarrageFetchUserRolesResponse : MVBarrageBaseResponse {
  void mergeFromJSON(const QVariant& data) override;

  double fetchInterval = 0;  // seconds
  BarrageRolesByTask taskRolesDict;
};

// A video's comments as one file, for watching offline.
struct MVBarrageOfflineFileConfigs {
  static std::optional<MVBarrageOfflineFileConfigs> buildFromJsonDict(const QVariant& json);

  QString videoId;
  QString fileUrl;
  int64_t originalFileSize = 0;
  int64_t fileSize = 0;
  QString tag;
};

struct MVBarrageGetDanmuFileResponse : MVBarrageBaseResponse {
  void mergeFromJSON(const QVariant& data) override;

  // Stays empty when a successful answer has no dictionary as its data, so test it as well as the
  // error.
  std::optional<MVBarrageOfflineFileConfigs> fileConfigs;
};

// The task page's answer, which has no "code".
struct MVBarrageReportActionResponse : MVBarrageBaseResponse {
  // Hides the base's template of the same name, so read() is not run and no code is looked for.
  static MVBarrageReportActionResponse buildFromJsonDict(const QVariant& answer,
                                                         const BarrageError& error);

  QString result;
};
