/*
 * Performs a single HTTP exchange through libcurl and resolves addresses with its URL parser.
 * HttpExchange checks the address, then runs one Transfer per attempt and repeats only when no
 * connection came about. A Transfer sets up its handles, drives them in short steps so that a stop
 * request or its deadline can end it, and gathers the last head and the body through callbacks.
 * Library codes are translated to the stack's own, which the repeat loop relies on.
 */
#include "multiscreen/upnp/http_client.h"

#include <curl/curl.h>

#include <algorithm>
#include <cerrno>
#include <memory>

#include "common/osal/ascii_text.h"
#include "multiscreen/upnp/errors.h"
#include "multiscreen/upnp/settings.h"
#include "multiscreen/upnp/sleep.h"
#include "multiscreen/upnp/xml.h"

namespace upnp {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr size_t kLargestHeads = 32 * 1024;  // of all answers of an exchange together
constexpr long kMostRedirects = 3;
constexpr auto kRetryStep = 100ms;
constexpr int kPollMilliseconds = 100;

template <auto release>
struct Releaser {
  // The release function is part of the type, so the owning pointer stores nothing besides the
  // handle.
  void operator()(auto* handle) const { release(handle); }
};
template <typename Handle, auto release>
using Owned = std::unique_ptr<Handle, Releaser<release>>;

// One attempt at an exchange.
class Transfer {
 public:
  Transfer(const HttpRequest& request, const ConnectMode& mode) : mRequest(request), mMode(mode) {}
  // The easy handle has to leave the multi handle before either is cleaned up.
  ~Transfer() { curl_multi_remove_handle(mMulti.get(), mEasy.get()); }

  HttpAnswer run(const std::stop_token& stop) {
    if (!prepare()) return {kOutOfMemory};
    if (const int error = transfer(stop)) return {error};
    // The head is parsed only after a complete transfer, so a partial answer is never returned.
    const auto head = MessageHead::parse(mLastHead);
    if (!head) return {kBadHttpMessage};
    return {kSuccess, info(CURLINFO_RESPONSE_CODE), *head, std::move(mBody)};
  }

  // Why no connection came about.
  int connectErrno() const {
    const int code = info(CURLINFO_OS_ERRNO);
    // A connection given up at the time limit may leave no system error, so 0 is told as a
    // timeout.
    return code != 0 ? code : ETIMEDOUT;
  }

 private:
  bool prepare() {
    // An "Expect:" without a value removes the header the library would add for larger bodies, so
    // no exchange waits for an interim answer.
    if (!mEasy || !mMulti || !addHeader("Expect:") || !addHeader("Connection: close")) return false;
    for (const std::string& header : mRequest.headers) {
      if (!addHeader(header)) return false;
    }
    set(CURLOPT_URL, mRequest.url.c_str());
    set(CURLOPT_CUSTOMREQUEST, mRequest.method.c_str());
    set(CURLOPT_HTTPHEADER, mHeaders.get());
    // The library keeps the pointer without copying, so the request must outlive the transfer.
    if (!mRequest.body.empty()) set(CURLOPT_POSTFIELDS, mRequest.body.c_str());
    set(CURLOPT_USERAGENT, "Linux UPnP/1.0 Mirvo/1.0");
    set(CURLOPT_PROXY, "");
    set(CURLOPT_PROTOCOLS_STR, "http");
    set(CURLOPT_FOLLOWLOCATION, long{mRequest.method == "GET"});
    set(CURLOPT_MAXREDIRS, kMostRedirects);
    set(CURLOPT_NOSIGNAL, 1L);
    // Only this mode limits the connecting here; otherwise the library's own limit stands.
    if (mMode.nonBlocking) {
      // To the library 0 would mean minutes.
      set(CURLOPT_CONNECTTIMEOUT_MS, std::max<long>(mMode.timeout / 1ms, 1));
    }
    set(CURLOPT_PREREQFUNCTION, onConnected);
    set(CURLOPT_PREREQDATA, this);
    set(CURLOPT_HEADERFUNCTION, onHeadLine);
    set(CURLOPT_HEADERDATA, this);
    set(CURLOPT_WRITEFUNCTION, onBody);
    set(CURLOPT_WRITEDATA, this);
    return curl_multi_add_handle(mMulti.get(), mEasy.get()) == CURLM_OK;
  }

  bool addHeader(const std::string& line) {
    // A line break would split one header into two, so such a line fails the preparation.
    if (line.find_first_of("\r\n") != line.npos) return false;
    curl_slist* list = curl_slist_append(mHeaders.get(), line.c_str());
    // Appending returns the same first node once a list exists, so ownership is taken only once.
    // On failure the result is null and the old list stays owned.
    if (!mHeaders) mHeaders.reset(list);
    return list != nullptr;
  }

  int transfer(const std::stop_token& stop) {
    while (!stop.stop_requested()) {
      int count = 0;
      if (curl_multi_perform(mMulti.get(), &count) != CURLM_OK) return kSocketRead;
      // The multi handle carries a single transfer, so the first message is its result.
      if (const CURLMsg* done = curl_multi_info_read(mMulti.get(), &count)) {
        return errorFor(done->data.result);
      }
      // Before a connection there is no deadline, and only the connecting limit applies.
      if (mDeadline && Clock::now() > *mDeadline) return kTimedOut;
      curl_multi_poll(mMulti.get(), nullptr, 0, kPollMilliseconds, nullptr);
    }
    return kCanceled;
  }

  int errorFor(CURLcode code) const {
    switch (code) {
      case CURLE_OK:
        return kSuccess;
      case CURLE_COULDNT_CONNECT:
      case CURLE_OPERATION_TIMEDOUT:  // the library is given no limit but that for connecting
        return kSocketConnect;
      case CURLE_URL_MALFORMAT:
      case CURLE_COULDNT_RESOLVE_HOST:
      case CURLE_TOO_MANY_REDIRECTS:
        return kInvalidUrl;
      case CURLE_SEND_ERROR:
        return kSocketWrite;
      case CURLE_RECV_ERROR:
        return kSocketRead;
      // The head and body callbacks cause this themselves by taking 0 bytes once their limit is
      // passed.
      case CURLE_WRITE_ERROR:
        return kTooLarge;
      default:
        return kBadHttpMessage;
    }
  }

  static int onConnected(void* user, char*, char*, int, int) {
    auto& self = *static_cast<Transfer*>(user);
    // Runs for each request of the exchange, redirects included. Setting the deadline once makes
    // them share a single answer limit.
    if (!self.mDeadline) self.mDeadline = Clock::now() + self.mRequest.answerLimit;
    return CURL_PREREQFUNC_OK;
  }

  static size_t onHeadLine(char* bytes, size_t, size_t size, void* user) {
    auto& self = *static_cast<Transfer*>(user);
    const std::string_view line(bytes, size);
    if ((self.mHeadBytes += size) > kLargestHeads) return 0;
    // A status line starts a new answer, so after a redirect only the final head remains. The byte
    // count above isn't reset.
    if (line.starts_with("HTTP/")) self.mLastHead.clear();
    self.mLastHead += line;
    return size;
  }

  static size_t onBody(char* bytes, size_t, size_t size, void* user) {
    std::string& body = static_cast<Transfer*>(user)->mBody;
    if (body.size() + size > kLargestDocument) return 0;
    body.append(bytes, size);
    return size;
  }

  void set(CURLoption option, auto value) { curl_easy_setopt(mEasy.get(), option, value); }

  int info(CURLINFO which) const {
    long value = 0;
    curl_easy_getinfo(mEasy.get(), which, &value);
    return static_cast<int>(value);
  }

  const HttpRequest& mRequest;
  const ConnectMode mMode;
  // Members go in reverse order, so the list outlives the easy handle that refers to it.
  Owned<curl_slist, curl_slist_free_all> mHeaders;
  const Owned<CURLM, curl_multi_cleanup> mMulti{curl_multi_init()};
  const Owned<CURL, curl_easy_cleanup> mEasy{curl_easy_init()};
  std::optional<Clock::time_point> mDeadline;  // set once connected
  size_t mHeadBytes = 0;
  std::string mLastHead;
  std::string mBody;
};

}  // namespace

std::optional<std::string> UpnpResolveURL(const std::string& base, const std::string& relative) {
  const Owned<CURLU, curl_url_cleanup> url(curl_url());
  // A base that is no address leaves the handle empty; an absolute `relative` needs none.
  curl_url_set(url.get(), CURLUPART_URL, base.c_str(), 0);
  char* text = nullptr;
  if (relative.empty() || curl_url_set(url.get(), CURLUPART_URL, relative.c_str(), 0) ||
      curl_url_get(url.get(), CURLUPART_URL, &text, 0)) {
    return std::nullopt;
  }
  // The text is copied into the result before the temporary owner frees it at the end of the
  // statement.
  return Owned<char, curl_free>(text).get();
}

bool IsHttpUrl(const std::string& url) {
  // With an empty base, only a complete address can be resolved.
  return StartsWithIgnoringCase(url, "http://") && UpnpResolveURL("", url);
}

HttpAnswer HttpExchange(const HttpRequest& request, const std::stop_token& stop) {
  // A static local is initialised once even when several threads make their first exchange
  // together.
  static const bool libraryReady = curl_global_init(CURL_GLOBAL_DEFAULT) == CURLE_OK;
  if (!libraryReady) return {kOutOfMemory};
  if (!IsHttpUrl(request.url)) return {kInvalidUrl};

  // Read once, so a change of settings doesn't alter the mode between attempts.
  const ConnectMode mode = ConnectModeInForce();
  const int mostRepeats = mode.nonBlocking ? 0 : SettingsInForce().connect_retry_count;
  for (int repeats = 0;; ++repeats) {
    Transfer transfer(request, mode);
    HttpAnswer answer = transfer.run(stop);
    // Any other failure may come after the device received the request, and repeating it could
    // carry out an action twice.
    if (answer.error != kSocketConnect) return answer;
    if (repeats >= mostRepeats) {
      ReportError("connect error", std::to_string(transfer.connectErrno()));
      return answer;
    }
    // The first repeat follows at once, the next after 100 ms, then 200 ms. A count of 2 thus
    // means up to three attempts, and only the last failure is reported.
    if (!SleepUnlessStopped(repeats * kRetryStep, stop)) return {kCanceled};
  }
}

}  // namespace upnp
