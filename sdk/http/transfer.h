#pragma once

#include <optional>

#include "common/xo/util/curl_handle.h"
#include "sdk/http/http_client.h"

class QSaveFile;

namespace http {

// One request on its way. The network thread has it from open() to close(), then the main thread.
class Transfer {
 public:
  Transfer(Request request, Success success, Failure failure, Operation operation);
  ~Transfer();

  // False when it has failed already.
  bool open(CURLSH* cookieJar);
  CURL* handle() const { return mCurl.get(); }
  bool isChange() const { return mRequest.isChange; }
  // Why it must not go on, or CURLE_OK.
  CURLcode reasonToStop() const;
  // Judges the answer. The handle must have left the multi handle.
  void close(CURLcode result);

  void report() const;

 private:
  using Clock = std::chrono::steady_clock;

  bool setHeaders();
  void takeHeader(const QByteArray& line);
  bool takeBody(const char* data, qsizetype size);
  void tellProgress(qsizetype step);
  std::optional<Error> judge(CURLcode result);
  std::optional<Error> decodeJson();

  const Request mRequest;
  const Success mSuccess;
  const Failure mFailure;
  const Operation mOperation;

  std::unique_ptr<curl_slist, void (*)(curl_slist*)> mHeaders{nullptr, curl_slist_free_all};
  xo::utils::CurlHandle mCurl{nullptr, curl_easy_cleanup};
  std::unique_ptr<QSaveFile> mFile;
  Clock::time_point mLastHeard;
  int64_t mReceived = 0;
  Response mResponse;
  std::optional<Error> mError;
};

}  // namespace http
