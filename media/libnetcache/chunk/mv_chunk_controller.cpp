// CMVSimpleChunkController: what its source calls, and the worker's loop and states.

#include "media/libnetcache/chunk/mv_chunk_controller.h"

#include <utility>

#include "media/libnetcache/chunk/chunk_log.h"
#include "media/libnetcache/tools/mv_clock.h"
#include "media/libnetcache/tools/mv_error.h"
#include "media/libnetcache/url/mv_url.h"
#include "media/libnetcache/url/url_list.h"
#include "media/libnetcache/url/url_rewrites.h"

namespace {
// Further addresses in the HTTP-DNS answer are ignored.
constexpr size_t kMostAddresses = 5;
}  // namespace

// Creates neither thread nor handle; `init` does, and can report a failure.
CMVSimpleChunkController::CMVSimpleChunkController(MVCacheContextRef context, int32_t id,
                                                   CMVChunkQueue& queue, IMVLoadListener& listener)
    : MVWorkerController(std::move(context)),
      mId(id),
      mQueue(queue),
      mListener(listener),
      mRetryTimes(mContext->config.getInt32("retry_times", 60)),
      mProtoInfoUploadOn(mContext->config.getInt32("tcp_proto_info_upload_on", 0) != 0) {}

CMVSimpleChunkController::~CMVSimpleChunkController() {
  kChunkLog.log(LOG_INFO, "~CMVSimpleChunkController Enter");
  // The order matters. The worker ends first, as it uses the handle; closing the handle then waits
  // for the transfer, whose callbacks use this object and the actions client. Only after that may
  // the client be detached. It is null if `init` never ran.
  release();
  if (mThread) {
    kChunkLog.log(LOG_INFO, "wait thread quit before, (%d)", mId);
    mThread.reset();
    kChunkLog.log(LOG_INFO, "wait thread quit after, (%d)", mId);
  }
  mHandle.reset();
  if (mActionsClient) mActionsClient->Detach();
  kChunkLog.log(LOG_INFO, "~CMVSimpleChunkController eXit");
}

int32_t CMVSimpleChunkController::init() {
  CACHE_TRACE_CALL(kChunkLog, "mId[%d]", mId);
  mActionsClient = mv_make_actions_client();
  mActionsClient->Attach(mId);
  // Below DOWNLOADING, so the worker starts a transfer as soon as it runs, without waiting for a
  // message.
  mState = INITIALIZED;
  if (const int32_t result = prepareHandle()) return result;
  // Set before the thread exists, because the worker measures the total time-out from here.
  mInitTime = mv_steady_us();
  mTotalTimeoutMs = mContext->config.getInt64("total_timeout_ms", 120000);
  if (!startWorker("TimedLoadCtrl", [this] { onRun(); })) {
    kChunkLog.log(LOG_ERROR, "cannot creat thread");
    return MVERR_NOMEM;
  }
  return 0;
}

int32_t CMVSimpleChunkController::prepareHandle() {
  mHandle.reset(DL_CreateHandle());
  if (!mHandle) {
    kChunkLog.log(LOG_ERROR, "cannot alloc dl_hanlde");
    return MVERR_NOMEM;
  }
  const MVCacheConfig& settings = mContext->config;
  mTcpConnTimeout = settings.getInt32("TCP-Connection-Timeout", 4000);
  // The handle takes whole seconds and the division rounds down: 4000 gives 4, and so does 4999.
  // `watchFirstData` keeps using the milliseconds.
  const auto seconds = static_cast<int32_t>(mTcpConnTimeout / 1000);
  // The only parameter whose refusal makes `init` fail; the results of the others are not looked
  // at.
  if (mv_set_handle_parameter(mHandle.get(), DL_CONN_TIMEOUT_INT, seconds) != DL_OK) {
    kChunkLog.log(LOG_ERROR, "SetParameter DL_CONN_TIMEOUT_INT Failed");
    return MVERR_IO;
  }
  if (const int32_t enableIpv6 = settings.getInt32("enable_ipv6", 0)) {
    kChunkLog.log(LOG_INFO, "ipv6 is open!");
    mv_set_handle_parameter(mHandle.get(), DL_ENABLE_IPV6_INT, enableIpv6);
  }
  mv_set_handle_parameter(mHandle.get(), DL_DIRECT_MODE_INT, 1);
  mv_set_handle_parameter(mHandle.get(), DL_MAX_REDIRECTS_INT,
                          settings.getInt32("max_redirect_times", 20));
  return 0;
}

int32_t CMVSimpleChunkController::release() {
  kChunkLog.report(LOG_ALWAYS, mId, "Enter release");
  // Returns when the worker has handled the message in `onRelease` and its thread has ended. The
  // destructor calls this again.
  stopWorker(MV_LOAD_RELEASE);
  kChunkLog.log(LOG_INFO, "eXit release");
  return 0;
}

int32_t CMVSimpleChunkController::seekTime(int64_t timestamp, int32_t flag) {
  CACHE_TRACE_CALL(kChunkLog, "mId[%d], seekTime: %ld", mId, timestamp);
  const MVMessageRef message = MVMessage::create(MV_LOAD_SEEK);
  message->setInt64("seek_off", timestamp);
  message->setInt64("seek_flag", flag);
  // Waits until the worker has done the seek. Its result is dropped, so the caller gets 0 even
  // when no worker runs.
  sendMsg(message);
  CACHE_TRACE_CALL(kChunkLog, "mId[%d], seekTime: %ld", mId, timestamp);
  return 0;
}

void CMVSimpleChunkController::config(const MVMessage& parameters) {
  if (std::string url; parameters.findString("url", &url)) {
    // Goes one way: once a URL that isn't RTMP has been set, later ones are treated as plain
    // downloads too. Tested on the full text, before the split keeps only the first URL.
    mIsRtmp = mIsRtmp && IsRtmpUrl(url);
    kChunkLog.log(LOG_INFO, "mUrl: %s", url.c_str());
    url = splitUrls(url).front();
    kChunkLog.log(LOG_INFO, "mUrl: %s", url.c_str());
    mUrl.set(std::move(url));
    // Reads mUrl, so it has to follow the line above.
    getHttpDnsResult();
  }
  if (parameters.msgCode == MV_CMD_SWITCH_IP) postMsg(MVMessage::create(MV_LOAD_SWITCH_ADDRESS));
}

void CMVSimpleChunkController::getHttpDnsResult() {
  // The host comes from the CDN form of the URL, since the addresses are wanted for the CDN even
  // when the proxy does the loading.
  mHost = mv_url_split(toCdnUrl(mUrl.get())).host;
  const std::string text = mv_httpdns_text(mHost);
  kChunkLog.report(LOG_INFO, mId, "HttpDns Result: host[%s], iplist[%s]", mHost.c_str(),
                   text.c_str());
  for (std::string& address : mv_split_list(text, ';', kMostAddresses))
    mIpList.push_back(std::move(address));
  // Without addresses the local DNS has its turn from the beginning.
  mCurrentIpIndex = mIpList.empty() ? kLocalDns : 0;
}

int32_t CMVSimpleChunkController::getInfo(MVMessage& query) {
  // Answers only if the query asks for it: 1 for a plain download, 0 for RTMP.
  if (query.contains("is_m3u8")) query.setInt32("is_m3u8", !mIsRtmp);
  return 0;
}

int32_t CMVSimpleChunkController::getDownloadStatInfo(MVDownloadStatInfo& info) {
  DL_DebugData debug;
  // On failure `info` is left as it was.
  if (DL_GetDownloadDebugData(mHandle.get(), &debug) != DL_OK) {
    kChunkLog.log(LOG_ERROR, "getDownloadStatInfo Failed, mId[%d]", mId);
    return -1;
  }
  const std::string url = mUrl.get();
  info.url = url;
  if (!url.empty()) {
    kChunkLog.log(LOG_INFO, "CMVSimpleChunkController::getDownloadStatInfo, mUrl = %s",
                  url.c_str());
    kChunkLog.log(LOG_INFO, "CMVSimpleChunkController::getDownloadStatInfo, info->url = %s",
                  info.url.c_str());
    info.urlType = mv_get_url_type(url);
  }
  info.error = debug.failurePhase;
  info.ip = debug.addressText();
  info.via = "";
  info.httpdns_list = "";
  info.phase_code = debug.phase;
  info.network_error_code = debug.engineCode;
  info.ktime = 0;
  const int64_t began = mDownloadStartTime;
  // Microseconds since the latest transfer began, or 0 before the first one.
  info.cdntime = began > 0 ? mv_steady_us() - began : 0;
  // Content bytes of the latest transfer alone, as `beginTransfer` sets the counter back to 0.
  // RTMP chunk headers aren't in it, repeated content is.
  info.income = info.total = mRecvBytes;
  if (DL_GetDownloadSpeed(mHandle.get(), &info.speed) != DL_OK) info.speed = -1;
  return 0;
}

void CMVSimpleChunkController::postMsg(MVMessageRef message) {
  // Has to come before the trace, which reads the message.
  if (!message) return;
  kChunkLog.trace("post msg, msg code(%d)", message->msgCode);
  MVWorkerController::postMsg(std::move(message));
}

int32_t CMVSimpleChunkController::sendMsg(MVMessageRef message) {
  kChunkLog.trace("send Msg start");
  // Only a note for the log; the refusal with -1 is the base class's.
  if (mStop) kChunkLog.trace("stopped, would not receive msg");
  const int32_t result = MVWorkerController::sendMsg(std::move(message));
  kChunkLog.trace("send Msg end");
  return result;
}

void CMVSimpleChunkController::onRun() {
  kChunkLog.log(LOG_INFO, "Enter onRun");
  while (!mStop) {
    // States below DOWNLOADING want a transfer. While the retry pause lasts, the worker waits for
    // a message no longer than what is left of it, then comes round and starts. In the other
    // states it sleeps until a message arrives. A wait that brings none just leads to another look
    // at mStop and the state.
    const bool wantsTransfer = mState < DOWNLOADING;
    if (wantsTransfer && mRetryPause.isOver()) {
      startDownload();
    } else if (const MVMessageRef message = wantsTransfer ? mMessages.getMessage(mRetryPause.left())
                                                          : mMessages.getMessage()) {
      processMsg(*message);
    }
  }
  kChunkLog.log(LOG_INFO, "eXit onRun");
}

void CMVSimpleChunkController::processMsg(const MVMessage& message) {
  kChunkLog.trace("process msg, msg code(%d)", message.msgCode);
  const int32_t result = handle(message);
  kChunkLog.trace("process msg, msg code(%d) [done] ", message.msgCode);
  // After the handling, so that whoever used `sendMsg` finds the work done when it returns.
  reply(message, result);
}

int32_t CMVSimpleChunkController::handle(const MVMessage& message) {
  switch (message.msgCode) {
    case MV_LOAD_SEEK:
      return doSeek(message);
    case MV_LOAD_INFO:
      return onDownloadInfo(message);
    case MV_LOAD_ERROR:
      return onDownloadError(message);
    case kFirstDataTimeout:
      return onFirstDataTimeout(message);
    case MV_LOAD_END:
      return onDownloadCompelete(message);
    case MV_LOAD_APPEND_DATA:
    case MV_LOAD_RESUME:
      // For both codes: a parked load becomes IDLE, and the loop starts a transfer.
      removePendding();
      break;
    case MV_LOAD_RELEASE:
      onRelease();
      break;
    case MV_LOAD_RESET:
      // Leaves the state IDLE, so unlike an abort it leads to a new transfer.
      doDownloadReset();
      break;
    case MV_LOAD_ABORT:
      // Ends the transfer at once, and the PENDDING that follows keeps the loop from starting
      // another. A mere pause lets the transfer run on.
      stopDownload();
      [[fallthrough]];
    case MV_LOAD_PAUSE:
      setPendding();
      break;
    case kNothing:
    case kSpare:
      break;
    default:
      kChunkLog.log(LOG_WARNING, "invalid msg, discard");
  }
  return 0;
}

void CMVSimpleChunkController::onRelease() {
  kChunkLog.report(LOG_ALWAYS, mId, "onRelease");
  // Before the loop ends, because afterwards no message about this transfer would be handled.
  stopDownload();
  quitLoop();
}

int32_t CMVSimpleChunkController::doSeek(const MVMessage& message) {
  int64_t timestamp = 0;
  if (!message.findInt64("seek_off", &timestamp)) {
    kChunkLog.log(LOG_ERROR, "cannot find seek off");
    return -1;
  }
  CACHE_TRACE_CALL(kChunkLog, "mId[%d], mStartTs[%ld]", mId, timestamp);
  // A retry may have slipped in since the source emptied the queue.
  mQueue.recycle();
  // Ends the old transfer first: its thread uses the fields that change below, and `startDownload`
  // refuses to run in the state DOWNLOADING.
  stopDownload();
  followQueue();
  // After `followQueue`, which may set the position to -1 and would wipe out the target of the
  // seek.
  mStartTs = timestamp;
  mStream = -1;
  // Called directly, so a seek doesn't wait for the retry pause.
  startDownload();
  CACHE_TRACE_CALL(kChunkLog, "mId[%d], mStartTs[%ld]", mId, timestamp);
  return 0;
}

void CMVSimpleChunkController::doDownloadReset() {
  CACHE_TRACE_CALL(kChunkLog, "mId[%d]", mId);
  // The loop starts the next transfer itself, as soon as the retry pause allows it.
  stopDownload();
}

// The transfer goes on, and what it brings is dropped.
void CMVSimpleChunkController::setPendding() {
  kChunkLog.log(LOG_INFO, "[%d]Change State from %d to PENDDING", mId, mState.load());
  // `onDownloadProcess` ignores events from now on, but the handle stays busy until `endTransfer`.
  mState = PENDDING;
}

void CMVSimpleChunkController::removePendding() {
  // The reader starts over: the rest of the running transfer is of no use to it.
  if (mState == DOWNLOADING && mGeneration != mQueue.generation()) return stopDownload();
  if (mState != PENDDING) return;
  // The transfer behind the pause may still be running, and the handle must be free before IDLE
  // lets the loop use it again.
  endTransfer();
  kChunkLog.log(LOG_INFO, "[%d]Change State from PENDDING to IDLE", mId);
  mState = IDLE;
}

void CMVSimpleChunkController::stopDownload() {
  // No transfer has been started or it has been ended already. A parked one passes this test,
  // because its handle may still be busy.
  if (mState < DOWNLOADING) return;
  endTransfer();
  kChunkLog.log(LOG_INFO, "[%d]Change State from %d to IDLE", mId, mState.load());
  mState = IDLE;
}
