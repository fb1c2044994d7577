/*
 * Builds the queries for content pages and recommendations, sends them and hands the outcome to a
 * callback. Both requests start from commonParamsWithParam and end in send; deliver then parses
 * the body on completionQueue, not in the network callback. The client holds no state per request,
 * so one call does not disturb another.
 */
#include "app/MainCenter/cms_data/request.h"

#include <QJsonDocument>

#include "app/ComponentCenter/network/content_service.h"
#include "sdk/values/safe_value.h"
#include "sdk/values/text_additions.h"

namespace {

void deliver(const QByteArray& body, const DictionarySuccess& success,
             const ServiceFailure& failure) {
  // Inside a list, a plain value and an empty body are JSON too.
  QJsonParseError error;
  // The brackets tell three cases apart: an empty body becomes [] with no value, {"a":1} gives one
  // value, and 1,2 gives two, which is refused as not JSON. An empty body thus counts as JSON and
  // fails without an error.
  const QVariantList values =
      QJsonDocument::fromJson('[' + body + ']', &error).toVariant().toList();
  const bool isJson = error.error == QJsonParseError::NoError && values.size() <= 1;
  const QVariantMap answer = isJson ? values.value(0).toMap() : QVariantMap();
  if (!answer.isEmpty() && success) return success(answer);
  if (failure)
    failure(isJson ? ServiceError() : http::Error{http::kNotJson, "the answer is not JSON"});
}

}  // namespace

CMSRequest* CMSRequest::sharedInstance() {
  static auto* client = new CMSRequest;
  return client;
}

bool CMSRequest::isPreEnv() { return usesPreReleaseContent(); }

QString CMSRequest::requestURL() { return contentServiceUrl(); }

QString CMSRequest::systemInfo() { return contentServiceClient(); }

QVariantMap CMSRequest::commonParamsWithParam(const QVariantMap& param) {
  QVariantMap query{{"bizCode", "home"},
                    {"pageNo", "1"},
                    {"systemInfo", systemInfo()},
                    {"gray", isPreEnv() ? "true" : "false"}};
  // The defaults are in the query already, so a value from param replaces them. Members of param
  // outside this list are dropped.
  for (const char* key : {"channel", "sence", "userId", "bizCode", "pageNo"}) {
    MVHD_setObject(query, param.value(key), key);
  }
  return query;
}

void CMSRequest::requestCMSData(const QVariantMap& param, DictionarySuccess success,
                                ServiceFailure failure) {
  QVariantMap query = commonParamsWithParam(param);
  if (!query.contains("channel")) {
    if (failure)
      failure(http::Error{1, "missing parameter", requestURL(), {{"reason", "channel"}}});
    return;
  }
  if (!query.contains("sence")) query.insert("sence", "nuv_channel");
  send(query, std::move(success), std::move(failure));
}

void CMSRequest::requestRecommendDataWithShowId(const QString& showId, const QString& moduleId,
                                                const QString& componentId,
                                                const QString& showIndex, DictionarySuccess success,
                                                ServiceFailure failure) {
  QVariantMap query = commonParamsWithParam({{"channel", "电视剧"}, {"sence", "nuv_watch_record"}});
  // These are set afterwards because commonParamsWithParam would drop them.
  MVHD_setObject(query, moduleId, "moduleId");
  MVHD_setObject(query, componentId, "componentId");
  MVHD_setObject(query, showIndex, "showIndex");
  MVHD_setObject(query, showId, "showId");
  send(query, std::move(success), std::move(failure));
}

void CMSRequest::send(const QVariantMap& query, DictionarySuccess success,
                      ServiceFailure failure) const {
  http::send(
      contentRequest(query),
      [=, queue = completionQueue](const http::Response& response) {
        // The body is copied because response is a reference that the queued work may outlive. The
        // queue is copied too, so a request keeps the one it was sent with even if completionQueue
        // is replaced meanwhile.
        queue->async([=, body = response.body] { deliver(body, success, failure); });
      },
      [=, queue = completionQueue](const http::Error& error, const http::Response&) {
        if (failure) queue->async([=] { failure(error); });
      });
}
