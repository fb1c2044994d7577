#include "media/libnetcache/download/transfer_report.h"

#include <arpa/inet.h>

#include <algorithm>

#include "media/libnetcache/download/dl_log.h"
#include "media/libnetcache/tools/mv_clock.h"

namespace {
constexpr size_t kMaxStatusText = 1023;

struct Stage {
  TransferReport::Kind kind;
  int32_t phase;
  int32_t failurePhase;
  bool hasAddress;
};

constexpr Stage kStages[] = {
    {TransferReport::kStart, 0, 0, false},
    {TransferReport::kNewConnection, DL_PHASE_NEW_CONNECTION, 0, false},
    {TransferReport::kResolved, DL_PHASE_RESOLVED, 0, true},
    {TransferReport::kConnected, DL_PHASE_CONNECTED, 0, true},
    {TransferReport::kRequestSent, DL_PHASE_REQUEST_SENT, 0, false},
    {TransferReport::kHeadersComplete, DL_PHASE_HEADERS, 0, false},
    {TransferReport::kDone, DL_PHASE_DONE, 0, false},
    {TransferReport::kResolveFailed, 0, DL_FAIL_RESOLVE, false},
    {TransferReport::kConnectFailed, 0, DL_FAIL_CONNECT, true},
    {TransferReport::kReceiveFailed, 0, DL_FAIL_RECEIVE, false},
    {TransferReport::kRequestFailed, 0, DL_FAIL_REQUEST, false},
    {TransferReport::kOtherFailure, 0, DL_FAIL_OTHER, false},
};

const Stage& StageOf(TransferReport::Kind kind) {
  return *std::ranges::find(kStages, kind, &Stage::kind);
}

bool IsIpv6(const std::string& address) { return address.find(':') != address.npos; }

// 0 or null, with a line in the log, when libcurl refuses.
template <typename Value>
Value Query(const void* handle, CURL* easy, CURLINFO item, const char* name) {
  Value value{};
  if (const CURLcode code = curl_easy_getinfo(easy, item, &value))
    DL_LOG_AT(LOG_ERROR, handle, "- DLCurl:%p curl_easy_getinfo %s error code=%d", handle, name,
              code);
  return value;
}
}  // namespace

std::string DL_DebugData::addressText() const {
  char text[INET6_ADDRSTRLEN];
  return inet_ntop(addressFamily ? AF_INET6 : AF_INET, address.data(), text, sizeof(text));
}

void TransferReport::restart() {
  std::scoped_lock lock(mInfoMutex);
  mStartUs = mv_steady_us();
  mDebugData = {};
}

void TransferReport::dl_curl_zlog_debug_cb(Kind kind, const std::string& url,
                                           const std::string& address, const DLEvents& events) {
  const Stage& stage = StageOf(kind);
  {
    std::scoped_lock lock(mInfoMutex);
    mDebugData.statusText = url.substr(0, kMaxStatusText);
    if (stage.phase) mDebugData.phase = stage.phase;
    if (stage.failurePhase) mDebugData.failurePhase = stage.failurePhase;
    if (stage.hasAddress) {
      mDebugData.addressFamily = IsIpv6(address);
      mDebugData.address = {};
      inet_pton(IsIpv6(address) ? AF_INET6 : AF_INET, address.c_str(), mDebugData.address.data());
    }
  }
  log(kind, url, address);
  if (!stage.phase) return;

  events.sendCode(DL_ET_PHASE, stage.phase);
  if (!stage.hasAddress) return;
  std::string text = address;
  text.resize(DL_ADDRESS_TEXT_SIZE);
  events.send(DL_ET_CONNECT_IP, text);
}

void TransferReport::log(Kind kind, const std::string& url, const std::string& address) const {
  if (StageOf(kind).hasAddress) {
    DL_LOG_AT(LOG_INFO, mHandle, "- DLCurl:%p status=%d, url=%s, ip_type=%d, ip=%s\n", mHandle,
              kind, url.c_str(), IsIpv6(address), address.c_str());
  } else if (kind != kNewConnection) {
    DL_LOG_AT(LOG_INFO, mHandle, "- DLCurl:%p status=%d, url=%s\n", mHandle, kind, url.c_str());
  }
}

void TransferReport::setEngineCode(int32_t code) {
  std::scoped_lock lock(mInfoMutex);
  mDebugData.engineCode = code;
}

void TransferReport::copyStatistics(CURL* easy) {
  const auto seconds = [&](CURLINFO item, const char* name) {
    return Query<double>(mHandle, easy, item, name);
  };
  const auto amount = [&](CURLINFO item, const char* name) {
    return static_cast<double>(Query<curl_off_t>(mHandle, easy, item, name));
  };
  const auto text = [&](CURLINFO item, const char* name) -> std::string {
    const char* value = Query<char*>(mHandle, easy, item, name);
    return value ? value : "";
  };
  DL_DownloadInfo info{
      .httpCode = Query<long>(mHandle, easy, CURLINFO_RESPONSE_CODE, "http_code"),
      .nameLookupTime = seconds(CURLINFO_NAMELOOKUP_TIME, "name_lookup time"),
      .redirectTime = seconds(CURLINFO_REDIRECT_TIME, "redirect time"),
      .connectTime = seconds(CURLINFO_CONNECT_TIME, "connect"),
      .tlsConnectTime = seconds(CURLINFO_APPCONNECT_TIME, "appconnect"),
      .preTransferTime = seconds(CURLINFO_PRETRANSFER_TIME, "pretransfer"),
      .startTransferTime = seconds(CURLINFO_STARTTRANSFER_TIME, "starttransfer"),
      .downloadSize = amount(CURLINFO_SIZE_DOWNLOAD_T, "download size"),
      .downloadSpeed = amount(CURLINFO_SPEED_DOWNLOAD_T, "download speed"),
      .effectiveUrl = text(CURLINFO_EFFECTIVE_URL, "redirect url"),
      .primaryIp = text(CURLINFO_PRIMARY_IP, "redirect ip"),
      .contentLength = amount(CURLINFO_CONTENT_LENGTH_DOWNLOAD_T, "content length"),
      .contentType = text(CURLINFO_CONTENT_TYPE, "content type"),
  };
  std::scoped_lock lock(mInfoMutex);
  mInfo = std::move(info);
}

DL_DebugData TransferReport::debugData() const {
  std::scoped_lock lock(mInfoMutex);
  DL_DebugData data = mDebugData;
  if (mStartUs) data.elapsedUs = mv_steady_us() - mStartUs;
  return data;
}

DL_DownloadInfo TransferReport::downloadInfo() const {
  std::scoped_lock lock(mInfoMutex);
  return mInfo;
}
