#pragma once

#include <curl/curl.h>

#include <array>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "media/libnetcache/download/dl_task.h"
#include "media/libnetcache/download/host_addresses.h"
#include "media/libnetcache/download/response_headers.h"
#include "media/libnetcache/download/transfer_report.h"

// `status` is the HTTP status, or 0. A write error is no failure when the receiver `hasEnough`.
int32_t dl_map_result(CURLcode code, int32_t status, bool hasEnough);

// Whether another address may do better.
constexpr bool dl_is_address_failure(int32_t result) {
  return result == DL_ERR_TIMEOUT || result == DL_ERR_CONNECT;
}

// One libcurl easy handle through the attempts of a transfer: its options, its addresses, its
// phases, and the check that the body begins where it should. Somebody else's CurlMulti drives it.
// One thread at a time; only report() may be read meanwhile.
class CurlConnection {
 public:
  struct Options {
    long connectTimeoutSeconds = 0;
    long maxRedirects = 0;
    bool verbose = false;
    bool ipv4Only = true;
    bool sharesMulti = false;  // with connections to other addresses of the same host
    bool connectOnly = false;  // opens a TCP connection to the URL's server and sends nothing
    HostAddresses addresses = {};
    std::stop_token stop = {};
  };

  struct Receiver {
    std::function<void(std::string_view line, const HeaderLine& meaning)> onHeader;
    // False ends the attempt with a write error.
    std::function<bool(std::string_view bytes)> onBody;
    // False aborts it. With `sharesMulti` it is called only while the speed limit holds data back.
    std::function<bool()> onProgress;
    // Bytes of the body that lie before the range.
    std::function<void(int64_t count)> onSkipped = {};
  };

  // `handle` is for the log.
  explicit CurlConnection(const void* handle) : mHandle(handle), mReport(handle) {}

  // Makes a new easy handle. On failure the old one stays.
  bool renew();
  CURL* easy() const { return mEasy.get(); }
  const TransferReport& report() const { return mReport; }
  const Options& options() const { return mOptions; }

  void configure(const DLRequest& request, Options options, const DLEvents& events,
                 Receiver receiver);
  // Returns it as it is sent.
  std::string setRange(int64_t start, int64_t length);
  // Until the transfer ends; 0 is none.
  void setSpeedLimit(int64_t bytesPerSecond);

  // Makes the next attempt go to the host's next address; false when there is none.
  bool setNextHostIp();
  // True when the local DNS is still to be tried for a host whose addresses are used up.
  bool fallBackToLocalDns();
  // Empty while the local DNS is in use.
  const std::string& currentAddress() const { return mCurrentAddress; }
  // Any thread. "host:port:address".
  std::string resolveEntry() const;
  void setResolveEntry(std::string entry);

  void beginAttempt();
  void reportPhase(TransferReport::Kind kind);
  // Gives the attempt's engine code: `code`, unless the answer was not the range asked for.
  CURLcode endAttempt(CURLcode code);

  const ResponseHeaders& answer() const { return mAttempt.answer; }
  std::string localAddress() const;

 private:
  using StringList = std::unique_ptr<curl_slist, decltype(&curl_slist_free_all)>;

  struct Attempt {
    ResponseHeaders answer;
    TransferReport::Kind reached = TransferReport::kStart;
    std::string peer = {};
    int64_t skip = 0;  // what the body has before the range; below 0 it begins too late
    bool aborted = false;
    bool awaitsVerdict = false;  // the receiver has not got the empty line yet
    CURLcode refusal = CURLE_OK;
  };

  template <typename Value>
  void set(CURLoption option, Value value) {
    curl_easy_setopt(easy(), option, value);
  }
  void setList(CURLoption option, StringList& list, const DL_Strings& texts);
  void setTarget();
  void setTrust();
  void setRequestHeaders(const DL_Strings& headers);
  void setCallbacks();

  void onSocket(const curl_sockaddr& address);
  void onConnected(const char* address);
  void onHeader(std::string_view line);
  void judgeAnswer(std::string_view firstBytes);
  bool onBody(std::string_view bytes);
  bool pace(int64_t bytes);
  void onVerboseText(std::string_view text) const;
  TransferReport::Kind outcome(CURLcode code) const;

  const void* const mHandle;
  TransferReport mReport;
  std::array<char, CURL_ERROR_SIZE> mReason{};  // libcurl's words for the last failure

  std::string mUrl;
  std::string last_url;  // where the redirects of the last attempt led
  int64_t mRangeStart = 0;
  bool mDecodes = false;  // a compressed body
  Options mOptions;
  DLEvents mEvents;
  Receiver mReceiver;
  std::string mCurrentAddress;
  Attempt mAttempt;
  int64_t mSpeedLimit = 0;
  int64_t mNextPieceUs = 0;

  mutable std::mutex mResolveEntryLock;
  std::string mResolveEntry;

  // libcurl keeps pointers to the lists.
  StringList mHeaderList{nullptr, curl_slist_free_all};
  StringList mStatusList{nullptr, curl_slist_free_all};
  StringList mResolveList{nullptr, curl_slist_free_all};
  std::unique_ptr<CURL, decltype(&curl_easy_cleanup)> mEasy{nullptr, curl_easy_cleanup};
};
