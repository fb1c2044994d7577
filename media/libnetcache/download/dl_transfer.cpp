// The transfer of a DLCurl, from its configuration to DL_ET_FINISH.

#include <fcntl.h>

#include <algorithm>
#include <utility>

#include "media/libnetcache/download/dl_curl.h"
#include "media/libnetcache/download/dl_log.h"
#include "media/libnetcache/download/rtmp_transport.h"
#include "media/libnetcache/tools/mv_clock.h"

// Clamps the size, so 500 becomes 1024 and 100000 becomes 16384, and drops what a failed transfer
// left behind.
void BlockStager::restart(int64_t blockSize) {
  mBlockSize = std::clamp(blockSize, kMinBlockSize, kMaxBlockSize);
  mStaged.clear();
}

// With blocks of 1024 and 1000 bytes staged, a piece of 3000 gives 24 to the staged block, sends
// two blocks straight from the piece and stages the last 928. Between calls mStaged is always
// shorter than a block.
void BlockStager::write(std::string_view bytes, const DLEvents& events) {
  if (!mStaged.empty()) {
    const std::string_view missing = bytes.substr(0, mBlockSize - mStaged.size());
    mStaged += missing;
    bytes.remove_prefix(missing.size());
    if (mStaged.size() == mBlockSize) flush(events);
  }
  for (; bytes.size() >= mBlockSize; bytes.remove_prefix(mBlockSize)) {
    events.send(DL_ET_DATA, bytes.substr(0, mBlockSize));
  }
  mStaged += bytes;
}

void BlockStager::flush(const DLEvents& events) {
  if (!mStaged.empty()) events.send(DL_ET_DATA, mStaged);
  mStaged.clear();
}

void DLCurl::configure() {
  mIsRtmp = mRequest.url.starts_with("rtmp://") || mRequest.url.starts_with("rtmpe://");
  use_direct_mode = mIsRtmp || parameter(DL_DIRECT_MODE_INT);
  DLLog(LOG_INFO, this, "use_direct_mode: %d", use_direct_mode);
  mStager.restart(parameter(DL_WRITEBUFFER_SIZE_INT));
  mSpeed.restart();

  CurlConnection::Options options = connectionOptions();
  // A numeric host needs no name lookup, and an IPv6 one would be out of reach if only IPv4 were
  // allowed.
  if (IsNumericAddress(UrlServer(mRequest.url).host)) options.ipv4Only = false;
  // For RTMP libcurl only connects; PlayRtmp() then talks over the socket.
  options.connectOnly = mIsRtmp;
  options.addresses = mResolves;
  options.stop = mTask.stopToken();
  mConnection.configure(
      mRequest, std::move(options), mEvents,
      {.onHeader = [this](std::string_view line, const auto&) { mEvents.send(DL_ET_HEADER, line); },
       .onBody = [this](std::string_view bytes) { return write(bytes); },
       .onProgress = [this] { return dl_curl_progress_cb(); },
       .onSkipped = [this](int64_t count) { mSpeed.add(count); }});
  applyPendingLimit("DLCurl");

  if (std::exchange(mFreshConnect, false)) {
    // Beside a fresh connection libcurl would keep the old one, and go back to it next time.
    mMulti = {};
    DL_LOG_AT(LOG_INFO, this, "DLCurl:%p  set CURLOPT_FRESH_CONNECT", mHandle);
  }
}

// Tries one address after another while the failure is one of address, no stop is requested and
// there is something left to try. The caller gets the engine code and the finish event once, for
// the last attempt.
int32_t DLCurl::transfer() {
  CURLcode code;
  int32_t result;
  do {
    code = attempt();
    result = dl_map_result(code, mConnection.answer().status(), false);
  } while (dl_is_address_failure(result) && !mTask.stopped() && chooseNextAddress());

  mEvents.sendCode(DL_ET_ENGINE_CODE, code);
  // After a failure the short rest is not sent; the next restart() drops it.
  if (result == DL_OK) mStager.flush(mEvents);
  // Must precede finish(), after which the handle may be gone; only the local result is used from
  // there on.
  logResult(result);
  mTask.finish(mEvents, result);
  return result;
}

CURLcode DLCurl::attempt() {
  mConnection.beginAttempt();
  DL_LOG_AT(LOG_INFO, this, "- DLCurl:%p curl_easy_perform start", mHandle);
  const CURLcode code = mIsRtmp ? performRtmp() : perform(nullptr);
  DL_LOG_AT(LOG_INFO, this, "- DLCurl:%p, code = %d, curl_easy_perform end", mHandle, code);
  return mConnection.endAttempt(code);
}

// With `socket`, hands out a descriptor of the connection, which the caller closes.
CURLcode DLCurl::perform(int* socket) {
  CURL* const easy = mConnection.easy();
  // The multi handle is made on demand: it is empty at first, after reset() and when a fresh
  // connection is wanted.
  if ((!mMulti && !mMulti.renew()) || mMulti.attach(easy)) return CURLE_OUT_OF_MEMORY;
  const CURLcode code = drive();
  // Asked before detach(), while the connection can still be found through the easy handle. The
  // duplicate stays open when libcurl closes its own descriptor.
  if (curl_socket_t own; socket && !code && !curl_easy_getinfo(easy, CURLINFO_ACTIVESOCKET, &own))
    *socket = fcntl(own, F_DUPFD_CLOEXEC, 0);
  mMulti.detach(easy);
  return code;
}

CURLcode DLCurl::drive() {
  // If the stop came first, the callback runs right here and the wait below returns early. Its
  // destructor waits for a callback in progress, so none touches mMulti after this function.
  const std::stop_callback wake(mTask.stopToken(), [this] { mMulti.wakeUp(); });
  while (mMulti.perform() == CURLM_OK) {
    if (const auto ended = mMulti.nextEnded()) return ended->code;
    if (mMulti.wait() != CURLM_OK) break;
    // Once stopped, the progress callback returns false, so the caller gets a last progress event
    // and the transfer ends as if libcurl had aborted it.
    if (mTask.stopped() && !dl_curl_progress_cb()) return CURLE_ABORTED_BY_CALLBACK;
  }
  return CURLE_OUT_OF_MEMORY;
}

// libcurl opens the connection, so that addresses, time-out and phases are those of HTTP.
CURLcode DLCurl::performRtmp() {
  int socket = -1;
  if (const CURLcode code = perform(&socket)) return code;
  // The phases follow those of HTTP, with the start of play in place of complete headers. Packets
  // go to the caller as they come, since configure() forces direct mode for RTMP.
  const RtmpListener listener{
      .onRequestSent = [this] { mConnection.reportPhase(TransferReport::kRequestSent); },
      .onPlaying = [this] { mConnection.reportPhase(TransferReport::kHeadersComplete); },
      .onPacket = [this](std::string_view packet) { write(packet); },
      .onTick = [this] { return dl_curl_progress_cb(); }};
  return PlayRtmp(socket, mRequest, mConnection.options().connectTimeoutSeconds, mTask.stopToken(),
                  listener);
}

// Reports the failed address, if one is known, then moves to the next one and turns to local DNS
// only when there is none. False ends the loop in transfer().
bool DLCurl::chooseNextAddress() {
  if (const std::string& failed = mConnection.currentAddress(); !failed.empty()) {
    mEvents.send(DL_ET_INVALID_IP, failed);
    DL_LOG_AT(LOG_ERROR, this, "- DLCurl:%p invalid ip:%s ", mHandle, failed.c_str());
  }
  if (mConnection.setNextHostIp()) return true;
  if (!mConnection.fallBackToLocalDns()) return false;
  DL_LOG_AT(LOG_ERROR, this, "- DLCurl:%p use localDns ", mHandle);
  return true;
}

bool DLCurl::write(std::string_view bytes) {
  // Direct mode keeps the pieces as they arrive and does not count them in mSpeed.
  if (use_direct_mode) {
    mEvents.send(DL_ET_DATA, bytes);
  } else {
    mStager.write(bytes, mEvents);
    mSpeed.add(std::ssize(bytes));
  }
  return true;
}

// False aborts the transfer.
bool DLCurl::dl_curl_progress_cb() {
  applyPendingLimit("DLCurl");
  mEvents.send(DL_ET_PROGRESS);
  adaptLimit();
  mSpeed.sample(mv_steady_us() / kUsPerMs);
  // After a stop the caller's interrupt function is no longer asked.
  if (!mTask.stopped()) return !mEvents.interrupted();
  DL_LOG_AT(LOG_VERBOSE, this, "- DLCurl:%p download stop now", mHandle);
  return false;
}

// setSpeed() only leaves a limit in mSpeed. It reaches the connection here, before the start or
// from the progress callback, so no other thread touches the connection in use.
void DLCurl::applyPendingLimit(const char* kind) {
  const std::optional<int64_t> limit = mSpeed.takePendingLimit();
  if (!limit) return;
  DL_LOG_AT(LOG_INFO, this, "- %s:%p set speed: %" PRId64, kind, mHandle, *limit);
  mConnection.setSpeedLimit(*limit);
}

void DLCurl::adaptLimit() {
  const std::optional<int64_t> limit = mSpeed.adapt(mv_steady_us() / kUsPerMs, [this] {
    // Counts what the whole network interface received, not just this transfer; 0 if it cannot be
    // found.
    return dl_interface_rx_bytes(mConnection.localAddress()).value_or(0);
  });
  if (limit) mConnection.setSpeedLimit(*limit);
}

void DLCurl::logResult(int32_t result) {
  const DL_DebugData debug = mConnection.report().debugData();
  const DL_DownloadInfo info = mConnection.report().downloadInfo();
  DL_LOG_AT(LOG_INFO, this,
            "- DLCurl:%p, response:%d time_consumed:%" PRId64
            ", ip[%s], download_size:%f, download_speed:%f",
            mHandle, result, debug.elapsedUs, debug.addressText().c_str(), info.downloadSize,
            info.downloadSpeed);
}
