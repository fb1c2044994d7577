#include "common/xo/util/curl_handle.h"

#include <cstdlib>
#include <string>

namespace xo::utils {
namespace {

// This machine is sent the user's tokens in the clear, and no proxy could reach it anyway.
std::string hosts_without_proxy() {
  const std::string loopback = "localhost,127.0.0.0/8,::1";
  for (const char* name : {"no_proxy", "NO_PROXY"}) {
    const char* const value = std::getenv(name);
    const std::string hosts = value ? value : "";
    if (!hosts.empty()) return hosts == "*" ? hosts : loopback + "," + hosts;
  }
  return loopback;
}

}  // namespace

CurlHandle make_curl_handle() {
  constexpr long kMaxRedirections = 30;
  static const bool ready = curl_global_init(CURL_GLOBAL_ALL) == CURLE_OK;
  CurlHandle curl(ready ? curl_easy_init() : nullptr, curl_easy_cleanup);
  if (!curl) return curl;
  curl_easy_setopt(curl.get(), CURLOPT_NOSIGNAL, 1L);
  curl_easy_setopt(curl.get(), CURLOPT_PROTOCOLS_STR, "http,https");
  curl_easy_setopt(curl.get(), CURLOPT_MAXREDIRS, kMaxRedirections);
  curl_easy_setopt(curl.get(), CURLOPT_NOPROXY, hosts_without_proxy().c_str());
  // OpenSSL's own users read this variable; libcurl by itself does not.
  if (const char* authorities = std::getenv("SSL_CERT_FILE"); authorities && *authorities) {
    curl_easy_setopt(curl.get(), CURLOPT_CAINFO, authorities);
  }
  return curl;
}

}  // namespace xo::utils
