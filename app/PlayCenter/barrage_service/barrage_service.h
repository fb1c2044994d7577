#pragma once

#include <QHash>
#include <QObject>

#include "app/PlayCenter/barrage_service/requests.h"
#include "app/PlayCenter/barrage_service/responses.h"
#include "sdk/support/gateway.h"

// The client of the comment service, over the API gateway. For the main thread, where completions
// come, too. A request that is dropped as a duplicate, is cancelled or outlives the client never
// calls its completion: nobody may wait for one.
class MVBarrageService : public QObject {
 public:
  template <class... Values>
  using Completion = std::function<void(const Values&..., const BarrageError& error)>;
  using RequestPtr = std::shared_ptr<const MVBarrageBaseRequest>;

  ~MVBarrageService() override { cancelAllRequests(); }

  void requestDMProfileInfo(
      const MVBarrageProfileRequest& request,
      Completion<std::optional<MVVideoBarrageProfile>, QVariantMap> completion);
  void requestDMListInfo(const MVUserBarrageListRequest& request,
                         Completion<QList<MVUserBarrageGroupData>> completion);
  void sendDMInfo(const MVUserBarrageSendRequest& request, Completion<> completion);
  void sendLiveDMInfo(const MVLiveBarrageSendRequest& request, Completion<> completion);
  void requestSystemBarrages(const MVSystemBarrageListRequest& request,
                             Completion<QList<MVSystemBarrageInfo>> completion);
  void recordSystemBarrageAction(const MVSystemBarrageRecordRequest& request,
                                 Completion<> completion);
  void requestStarEventsInfo(const MVBarrageStarEventsRequest& request,
                             Completion<std::optional<MVBarrageStarEventsInfo>> completion);
  // Its completion runs where the answer was read: in the background, unless the call failed.
  void requestStarBarrages(const MVStarBarrageListRequest& request,
                           Completion<QList<MVUserBarrageInfo>> completion);
  void sendStarLike(const MVBarrageStarLikeRequest& request, Completion<> completion);
  void requestCosplayInfo(const MVBarrageCosplayRequest& request,
                          Completion<std::optional<MVBarrageCosplayInfo>> completion);
  void requestUserRoles(const MVBarrageFetchUserRolesRequest& request,
                        Completion<MVBarrageFetchUserRolesResponse> completion);
  void requestOfflineDMFileConfigs(
      const MVBarrageGetDanmuFileRequest& request,
      Completion<std::optional<MVBarrageOfflineFileConfigs>> completion);

  // What the actions stand on. These completions get the decoded answer, in the background unless
  // the call failed, and possibly after the client is gone.
  void sendRequest(const RequestPtr& request, Completion<QVariant> completion);
  void sendRequest(const RequestPtr& request, bool finishedRequestFirstly,
                   Completion<QVariant> completion);
  void sendKgateRequest(const MVBarrageBaseRequest& request, const QString& method,
                        Completion<QVariant> completion);
  // Frees the request's id, unless a rate limit is to keep it from being sent again.
  void finishedRequest(const MVBarrageBaseRequest& request, const BarrageError& error);
  static int kgateErrorCodeForResponse(const KgateExtResponse& response);

  void cancelRequestById(const QString& id);
  void cancelRequest(const MVBarrageBaseRequest& request) {
    cancelRequestById(request.requestId());
  }
  void cancelAllRequests();

  bool enableKgate = true;

 private:
  QHash<QString, KgateExtRequestPtr> mRequestIdsDict;
};
