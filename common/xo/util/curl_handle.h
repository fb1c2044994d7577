#pragma once

#include <curl/curl.h>

#include <memory>

namespace xo::utils {

using CurlHandle = std::unique_ptr<CURL, void (*)(CURL*)>;

/// A handle that is fit for any thread, speaks only http and https, ends a circle of
/// redirections and reaches this machine without a proxy. It also trusts the authorities in the
/// file that SSL_CERT_FILE names. Null when libcurl has none to give.
CurlHandle make_curl_handle();

}  // namespace xo::utils
