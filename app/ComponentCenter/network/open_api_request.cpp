#include "app/ComponentCenter/network/open_api_request.h"

#include "app/ComponentCenter/network/configuration.h"
#include "app/ComponentCenter/network/service_call.h"
#include "sdk/values/safe_value.h"

http::Request openApiRequest(const V3_Param_Helper& list, const QString& query, double timeout) {
  return {.url = list.url + '?' + query,
          .method = list.type == V3_Param_Helper::kGet ? http::Method::kGet : http::Method::kPost,
          .headers = {{"User-Agent", MVConfiguration::sharedInstance()->httpRequestUserAgent}},
          .timeout = timeoutOf(timeout),
          .acceptedContentTypes = {"text/html", "text/plain", "application/json"},
          .decodesJson = true,
          .isChange = list.isChange};
}

bool isUsableAnswer(const QVariant& answer) {
  return isDictionary(answer) && !answer.toMap().isEmpty();
}
