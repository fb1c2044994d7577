/*
 * Fetches a URL with one blocking libcurl transfer. libcurl_get makes the handle, lets SetUp set
 * the options and runs the transfer, during which libcurl passes the data to writer. The facts are
 * then read from the same handle before it goes. Two further functions sort the resulting codes
 * for callers.
 */
#include "daemon/net/libcurl_get.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <iterator>
#include <utility>

#include "common/osal/log_text.h"
#include "common/xo/util/curl_handle.h"

namespace mxget {
namespace {

constexpr long kConnectSeconds = 10;

// In one write, as standard error shares its pipe with the replies.
void Complain(const std::string& line) { std::fputs((LogText(line) + "\n").c_str(), stderr); }

int SetUp(CURL* curl, const char* url, std::string& body, char* reason) {
  // The error buffer comes first, so that the complaints about later options can quote libcurl's
  // reason.
  if (const CURLcode code = curl_easy_setopt(curl, CURLOPT_ERRORBUFFER, reason)) {
    Complain(" Failed to set error buffer " + std::to_string(code));
    return code;
  }
  CURLcode code = CURLE_OK;
  // The first failure skips the options after it, and its code is returned. Values keep their
  // types through auto, as curl_easy_setopt is variadic and needs a real long or pointer.
  const auto set = [&](const std::string& what, CURLoption option, auto value) {
    if (code != CURLE_OK) return;
    code = curl_easy_setopt(curl, option, value);
    if (code != CURLE_OK) Complain(" Failed to set " + what + " " + reason);
  };
  set("URL", CURLOPT_URL, url);
  set("redirect option", CURLOPT_FOLLOWLOCATION, 1L);
  set("writer", CURLOPT_WRITEFUNCTION, writer);
  set("write data", CURLOPT_WRITEDATA, &body);
  return code;
}

get_facts FactsOf(CURL* curl, CURLcode code) {
  const char* address = nullptr;
  long status = 0;
  long systemError = 0;
  curl_easy_getinfo(curl, CURLINFO_PRIMARY_IP, &address);
  curl_easy_getinfo(curl, CURLINFO_RESPONSE_CODE, &status);
  curl_easy_getinfo(curl, CURLINFO_OS_ERRNO, &systemError);
  // The address belongs to the handle, so it is copied into the result. Other connection failures,
  // such as an unreachable network, don't count as refused.
  return {address ? address : "", static_cast<int>(status),
          code == CURLE_COULDNT_CONNECT && systemError == ECONNREFUSED};
}

}  // namespace

size_t writer(const char* data, size_t size, size_t count, std::string* body) {
  // Returning less than was offered makes libcurl stop the transfer with a write error. What the
  // body held before the request counts towards the limit too.
  if (!body || std::cmp_greater(body->size() + size * count, kMaxWholeAnswer)) return 0;
  body->append(data, size * count);
  return size * count;
}

// A transfer that broke off in the middle, CURLE_PARTIAL_FILE, isn't among these, as a server had
// begun to answer.
bool is_unanswered(int result) {
  constexpr CURLcode kNoAnswer[] = {CURLE_COULDNT_RESOLVE_PROXY,
                                    CURLE_COULDNT_RESOLVE_HOST,
                                    CURLE_COULDNT_CONNECT,
                                    CURLE_OPERATION_TIMEDOUT,
                                    CURLE_GOT_NOTHING,
                                    CURLE_SEND_ERROR,
                                    CURLE_RECV_ERROR};
  return std::ranges::find(kNoAnswer, static_cast<CURLcode>(result)) != std::end(kNoAnswer);
}

mxget_error mxget_error_of(int result) {
  switch (result) {
    case CURLE_OK:
      return ok;
    case CURLE_COULDNT_RESOLVE_PROXY:
    case CURLE_COULDNT_RESOLVE_HOST:
      return could_not_resolve;
    case CURLE_COULDNT_CONNECT:
      return could_not_connect;
    case CURLE_OPERATION_TIMEDOUT:
      return conn_timeout;
    default:
      return conn_broken;
  }
}

int libcurl_get(const char* url, std::string& body, std::string& error,
                std::chrono::seconds silence, get_facts* facts) {
  char reason[CURL_ERROR_SIZE] = "";  // outlives the handle
  const xo::utils::CurlHandle curl = xo::utils::make_curl_handle();
  if (!curl) Complain(" Failed to create CURL connection");
  // -1 stands for a missing handle, which SetUp must not get. On this path the error text is
  // replaced, while a failed transfer appends to it.
  if (const int code = curl ? SetUp(curl.get(), url, body, reason) : -1) {
    Complain(" Connection initializion failed");
    error = "Connection initializion failed\n";
    return code;
  }
  curl_easy_setopt(curl.get(), CURLOPT_CONNECTTIMEOUT, kConnectSeconds);
  // Less than one byte per second for the whole of `silence` ends the transfer; a slow one that
  // keeps moving goes on.
  curl_easy_setopt(curl.get(), CURLOPT_LOW_SPEED_LIMIT, 1L);
  curl_easy_setopt(curl.get(), CURLOPT_LOW_SPEED_TIME, static_cast<long>(silence.count()));

  const CURLcode code = curl_easy_perform(curl.get());
  // Filled in before the code is checked, as a refused connection is a failure too.
  if (facts) *facts = FactsOf(curl.get(), code);
  if (code == CURLE_OK) return 0;
  Complain(" Failed to get" + BlankSecrets(url ? url : "") + reason);
  error += "Failed to get ";
  return code;
}

}  // namespace mxget
