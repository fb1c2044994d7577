/*
 * Sends requests through the gateway and turns its answers into a value or an error for the
 * caller. sendRequest wraps the caller's completion with the clean-up, and sendKgateRequest
 * records the call under its request id and starts it. finishedRequest removes the id on the main
 * thread, after which the same request can go out again. The ids in mRequestIdsDict are thus both
 * the guard against duplicates and the handle for cancelling.
 */
#include "app/PlayCenter/barrage_service/barrage_service.h"

#include <QPointer>
#include <QThreadPool>

#include "app/PlayCenter/barrage_models/sdk_configs.h"
#include "sdk/kit/serial_queue.h"

using namespace barrage_codes;

namespace {

constexpr int kHttpOk = 200;
constexpr char kFloodAnswer[] = "FAIL_LOCAL_ERROR_ZORA_ZIZ_RERI::系统繁忙，请稍后重试";

bool isRateLimit(int code) { return code == kRateLimited || code == kFlooded; }

// The service's own answer is a JSON text inside the gateway's.
void unwrap(const KgateExtResponse& response,
            const MVBarrageService::Completion<QVariant>& completion) {
  if (response.error.rawError) return completion({}, response.error.rawError);
  const QString text =
      mvbarrage_stringForKey(mvbarrage_dictionaryForKey(response.json, "data"), "result");
  BarrageError error;
  const QVariant answer = MVBarrageUtil::parseJSONObjectFromString(text, &error);
  completion(answer, error);
}

}  // namespace

void MVBarrageService::sendRequest(const RequestPtr& request, Completion<QVariant> completion) {
  sendRequest(request, false, std::move(completion));
}

void MVBarrageService::sendRequest(const RequestPtr& request, bool finishedRequestFirstly,
                                   Completion<QVariant> completion) {
  if (!enableKgate || !request) return;
  // The service may be gone before the posted step runs; the QPointer is null then and the step
  // does nothing.
  const auto finish = [client = QPointer(this), request](const BarrageError& error) {
    kit::postToMain([=] {
      if (client) client->finishedRequest(*request, error);
    });
  };
  sendKgateRequest(*request, "POST", [=](const QVariant& answer, const BarrageError& error) {
    // finish only posts to the main thread, so the flag decides whether the removal is queued
    // before or after the completion runs.
    if (finishedRequestFirstly) finish(error);
    completion(answer, error);
    if (!finishedRequestFirstly) finish(error);
  });
}

void MVBarrageService::sendKgateRequest(const MVBarrageBaseRequest& request, const QString& method,
                                        Completion<QVariant> completion) {
  const QString id = request.requestId();
  // A duplicate is dropped silently: its completion is not called.
  if (method.isNull() || mRequestIdsDict.contains(id)) return;

  const auto call = std::make_shared<KgateExtRequest>(request.apiPath, request.apiVersion);
  call->addBizParameters(MVBarrageUtil::buildParametersForPayload(request.toJsonDict()))
      .setNetworkTimeout(static_cast<int>(request.timeoutInterval))
      .addHttpHeader(MVBarrageSDKConfigs::sharedInstance()->appConfigs.httpUserAgent,
                     "Kgate-User-Agent");
  if (method == "POST") call->useHttpPost();
  call->cachePolicy = 1;
  call->succeedBlock = [completion](const KgateExtResponse& response) {
    if (response.error.rawError) MVBarrageLogger::log(response.error.rawError->description());
    // The answer is parsed on a pool thread, and the completion runs there too; a failed call
    // completes on the thread that reports it.
    QThreadPool::globalInstance()->start([=] { unwrap(response, completion); });
  };
  call->failedBlock = [completion](const KgateExtResponse& response) {
    const http::Error error = MVBarrageBaseResponse::errorWithCode(
        kgateErrorCodeForResponse(response), "请检查网络后重试。");
    MVBarrageLogger::log(error.description());
    completion({}, error);
  };
  // Recorded before the call starts, so that even a very quick answer finds an id to remove.
  mRequestIdsDict[id] = call;
  KgateService::getInstance()->async_call(call, nullptr);
}

void MVBarrageService::finishedRequest(const MVBarrageBaseRequest& request,
                                       const BarrageError& error) {
  // For requests that ask for it, a rate limit leaves the id in place, which holds back repeats
  // until the call is cancelled.
  if (enableKgate && request.needToHandleLimitRequestError && error && isRateLimit(error->code))
    return;
  mRequestIdsDict.remove(request.requestId());
}

int MVBarrageService::kgateErrorCodeForResponse(const KgateExtResponse& response) {
  if (isRateLimit(response.httpResponseCode)) return response.httpResponseCode;
  const QVariant outcome = mvbarrage_arrayForKey(response.json, "ret").toList().value(0);
  // A flood can come with HTTP status 200, and then shows only in the first entry of ret.
  if (response.httpResponseCode == kHttpOk && MVHD_asString(outcome) == kFloodAnswer)
    return kFlooded;
  return response.error.rawError ? response.error.rawError->code : 0;
}

void MVBarrageService::cancelRequestById(const QString& id) {
  // take() gives null for an unknown id, so cancelling one does nothing.
  if (const KgateExtRequestPtr call = mRequestIdsDict.take(id)) call->cancel();
}

void MVBarrageService::cancelAllRequests() {
  // keys() returns a copy, so removing entries does not disturb the loop.
  for (const QString& id : mRequestIdsDict.keys()) cancelRequestById(id);
}
