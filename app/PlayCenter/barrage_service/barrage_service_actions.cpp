#include <QPointer>

#include "app/PlayCenter/barrage_models/barrage_clock.h"
#include "app/PlayCenter/barrage_service/barrage_service.h"
#include "sdk/kit/serial_queue.h"

namespace {

template <class Response, class Request>
Response responseTo(const Request& request, const QVariant& answer, const BarrageError& error) {
  auto response = MVBarrageBaseResponse::buildFromJsonDict<Response>(answer, error);
  if constexpr (requires { response.mergeFromJSON(answer, request); })
    response.mergeFromJSON(answer, request);
  return response;
}

// Builds the response where the answer arrives, and delivers it on the main thread.
template <class Response, class Request, class Deliver>
void ask(MVBarrageService& service, const Request& request, Deliver deliver,
         bool finishedRequestFirstly = false) {
  const auto kept = std::make_shared<const Request>(request);
  const QPointer<QObject> client = &service;
  service.sendRequest(kept, finishedRequestFirstly,
                      [=](const QVariant& answer, const BarrageError& error) {
                        kit::postToMain([=, response = responseTo<Response>(*kept, answer, error)] {
                          if (client) deliver(response);
                        });
                      });
}

}  // namespace

void MVBarrageService::requestDMProfileInfo(
    const MVBarrageProfileRequest& request,
    Completion<std::optional<MVVideoBarrageProfile>, QVariantMap> completion) {
  ask<MVBarrageProfileResponse>(*this, request, [completion](const auto& response) {
    completion(response.profile, response.defaultWatchingSettings, response.error);
  });
}

void MVBarrageService::requestDMListInfo(const MVUserBarrageListRequest& request,
                                         Completion<QList<MVUserBarrageGroupData>> completion) {
  ask<MVUserBarrageListResponse>(*this, request, [completion](const auto& response) {
    completion(response.barrages, response.error);
  });
}

void MVBarrageService::sendDMInfo(const MVUserBarrageSendRequest& request,
                                  Completion<> completion) {
  ask<MVUserBarrageSendResponse>(
      *this, request, [completion](const auto& response) { completion(response.error); });
}

void MVBarrageService::sendLiveDMInfo(const MVLiveBarrageSendRequest& request,
                                      Completion<> completion) {
  ask<MVLiveBarrageSendResponse>(
      *this, request, [completion](const auto& response) { completion(response.error); });
}

void MVBarrageService::requestSystemBarrages(const MVSystemBarrageListRequest& request,
                                             Completion<QList<MVSystemBarrageInfo>> completion) {
  ask<MVSystemBarrageListResponse>(*this, request, [completion](const auto& response) {
    completion(response.barrages, response.error);
  });
}

void MVBarrageService::recordSystemBarrageAction(const MVSystemBarrageRecordRequest& request,
                                                 Completion<> completion) {
  ask<MVSystemBarrageRecordResponse>(
      *this, request, [completion](const auto& response) { completion(response.error); });
}

void MVBarrageService::requestStarEventsInfo(
    const MVBarrageStarEventsRequest& request,
    Completion<std::optional<MVBarrageStarEventsInfo>> completion) {
  ask<MVBarrageStarEventsResponse>(*this, request, [completion](const auto& response) {
    MVBarrageClock::adjustClockWithServerTime(response.serverTime);
    completion(response.info, response.error);
  });
}

void MVBarrageService::requestStarBarrages(const MVStarBarrageListRequest& request,
                                           Completion<QList<MVUserBarrageInfo>> completion) {
  sendRequest(std::make_shared<MVStarBarrageListRequest>(request),
              [=](const QVariant& answer, const BarrageError& error) {
                const auto response = responseTo<MVStarBarrageListResponse>(request, answer, error);
                completion(response.barrages, response.error);
              });
}

void MVBarrageService::sendStarLike(const MVBarrageStarLikeRequest& request,
                                    Completion<> completion) {
  ask<MVBarrageStarLikeResponse>(
      *this, request, [completion](const auto& response) { completion(response.error); });
}

void MVBarrageService::requestCosplayInfo(
    const MVBarrageCosplayRequest& request,
    Completion<std::optional<MVBarrageCosplayInfo>> completion) {
  ask<MVBarrageCosplayResponse>(*this, request, [completion](const auto& response) {
    completion(response.cosplayInfo, response.error);
  });
}

void MVBarrageService::requestUserRoles(const MVBarrageFetchUserRolesRequest& request,
                                        Completion<MVBarrageFetchUserRolesResponse> completion) {
  ask<MVBarrageFetchUserRolesResponse>(
      *this, request, [completion](const auto& response) { completion(response, response.error); });
}

void MVBarrageService::requestOfflineDMFileConfigs(
    const MVBarrageGetDanmuFileRequest& request,
    Completion<std::optional<MVBarrageOfflineFileConfigs>> completion) {
  ask<MVBarrageGetDanmuFileResponse>(
      *this, request,
      [completion](const auto& response) { completion(response.fileConfigs, response.error); },
      true);
}
