#include "daemon/xo/util/curl_handle.h"

namespace xo::utils {

CurlHandle make_curl_handle() {
  constexpr long kMaxRedirections = 30;
  static const bool ready = curl_global_init(CURL_GLOBAL_ALL) == CURLE_OK;
  CurlHandle curl(ready ? curl_easy_init() : nullptr, curl_easy_cleanup);
  if (!curl) return curl;
  curl_easy_setopt(curl.get(), CURLOPT_NOSIGNAL, 1L);
  curl_easy_setopt(curl.get(), CURLOPT_PROTOCOLS_STR, "http,https");
  curl_easy_setopt(curl.get(), CURLOPT_MAXREDIRS, kMaxRedirections);
  return curl;
}

}  // namespace xo::utils
