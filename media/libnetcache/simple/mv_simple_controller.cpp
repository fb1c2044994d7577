// CMVSimpleController: its life, and the worker's loop.

#include "media/libnetcache/simple/mv_simple_controller.h"

#include <algorithm>
#include <utility>

#include "media/libnetcache/simple/simple_log.h"
#include "media/libnetcache/tools/mv_error.h"

// The constant settings are read once, here, so a later change of the configuration doesn't reach
// them. The number of tasks is forced into 1 to 10: 0 becomes 1, and 50 becomes 10. Neither the
// handle nor the worker exists before `init`.
CMVSimpleController::CMVSimpleController(MVCacheContextRef context, int32_t playerId,
                                         IMVLoadListener& listener, CMVCacheQueue& queue)
    : MVWorkerController(std::move(context)),
      mListener(listener),
      mCacheQueue(queue),
      mUserAgent("User-Agent: " + mContext->config.getString("User-Agent")),
      mMultiCdnEnable(mContext->config.getInt32("Multi-CDN_Enable", 0) != 0),
      mMultiTask(std::clamp(mContext->config.getInt32("Multi-Task_Number", 1), 1, 10)),
      mTcpConnTimeout(mContext->config.getInt32("TCP-Connection-Timeout", 3000)),
      mParseContentLength(mContext->config.getInt32("parse_content_length", 1) != 0),
      mDisableP2pPlayBegin(mContext->config.getInt32("disable_p2p_playbegin", 0) != 0),
      mUseCurrentSpeed(mContext->config.getInt32("enable_use_current_speed", 0) != 0),
      mProtoInfoUploadOn(mContext->config.getInt32("tcp_proto_info_upload_on", 0) != 0),
      mId(playerId),
      mLimitSpeed(mContext->initialSpeed(playerId)),
      mSaver(mContext->storage),
      mMeter(mContext->config),
      mAddresses(mContext->config) {
  const MVCacheConfig& settings = mContext->config;
  mDomainAfterNetChanged.set(settings.getString("Domain-After-Net-Changed"));
  kSimpleLog.log(LOG_INFO, "mParseContentLength: %d", mParseContentLength);
  kSimpleLog.log(LOG_INFO, "mUserAgent: %s", mUserAgent.c_str());
  kSimpleLog.log(LOG_INFO,
                 "mMultiCdnEnable: %d, mMultiTask: %d, mTcpConnTimeout[%d] mSpeedMaxPlayStr[%s] "
                 "mSpeedMaxPreloadStr[%s]",
                 mMultiCdnEnable, mMultiTask, mTcpConnTimeout,
                 settings.getString("speedMaxPlay").c_str(),
                 settings.getString("speedMaxPreload").c_str());
}

CMVSimpleController::~CMVSimpleController() {
  kSimpleLog.log(LOG_INFO, "CMVSimpleController::~CMVSimpleController Enter");
  kSimpleLog.log(LOG_INFO, "befor controller quit");
  // The worker has to be gone first, since it uses the queue, the download handle and the listener
  // that are dealt with below.
  release();
  kSimpleLog.log(LOG_INFO, "after controller quit");
  mCacheQueue.setController(nullptr);
  mCurrentNode.reset();

  // Sent from the destructor's thread, which is why the listener has to be alive until the very
  // end.
  MVMessage last(MV_NOTICE_SESSION);
  last.setDouble("dl_speed_update", mMeter.figures().speed);
  notify(std::move(last));
  // Null when `init` was never called.
  if (mActionsClient) mActionsClient->Detach();
  kSimpleLog.log(LOG_INFO, "CMVSimpleController::~CMVSimpleController Exit");
}

// The thread starts last because its loop needs the client, the queue and the handle at once.
// After a failure the queue still points to this controller; the destructor takes that back.
int32_t CMVSimpleController::init() {
  mActionsClient = mv_make_actions_client();
  mActionsClient->Attach(mId);
  mCacheQueue.setController(this);
  if (const int32_t error = createHandle()) return error;
  if (startWorker("LoadCtrl-" + std::to_string(mId), [this] { onRun(); })) return 0;
  kSimpleLog.report(LOG_ERROR, mId, "create thread failed");
  return MVERR_NOMEM;
}

int32_t CMVSimpleController::createHandle() {
  mCurrentNode.reset(DL_CreateHandle());
  if (!mCurrentNode) {
    kSimpleLog.report(LOG_ERROR, mId, "cannot create download handle");
    return MVERR_NOMEM;
  }
  // Logs a failure and leaves it to the caller whether it matters. Buffer size and connection
  // timeout are essential and end `init` with an error; for the settings further down the result
  // is ignored.
  const auto set = [this](DL_Parameter index, int32_t value, const char* name) {
    const int32_t result = mv_set_handle_parameter(mCurrentNode.get(), index, value);
    if (result != DL_OK)
      kSimpleLog.report(LOG_ERROR, mId, "SetParameter %s Failed, error: %d", name, result);
    return result == DL_OK;
  };
  if (!set(DL_WRITEBUFFER_SIZE_INT, MVS_PAGE_SIZE, "DL_WRITEBUFFER_SIZE_INT")) return MVERR_IO;
  // The setting is in milliseconds and is divided down to whole seconds: 3000 gives 3, and so does
  // 3999. With 0 or less the handle keeps its own default.
  if (mTcpConnTimeout > 0 &&
      !set(DL_CONN_TIMEOUT_INT, mTcpConnTimeout / 1000, "DL_CONN_TIMEOUT_INT"))
    return MVERR_IO;

  const MVCacheConfig& settings = mContext->config;
  if (const int32_t ipv6 = settings.getInt32("enable_ipv6", 0)) {
    kSimpleLog.log(LOG_INFO, "ipv6 is open!");
    set(DL_ENABLE_IPV6_INT, ipv6, "DL_ENABLE_IPV6_INT");
  }
  set(DL_RESET_ENABLE_INT, settings.getInt32("enable_reset_handle", 1), "DL_RESET_ENABLE_INT");
  set(DL_MAX_REDIRECTS_INT, settings.getInt32("max_redirect_times", 20), "DL_MAX_REDIRECTS_INT");
  return 0;
}

int32_t CMVSimpleController::release() {
  kSimpleLog.log(LOG_INFO, "CMVSimpleController::relese Enter. Stop[%d]", mStop.load());
  // Set before the worker is stopped, so that other threads can see the release while it is still
  // going on.
  mIsReleased = true;
  stopWorker(MV_LOAD_RELEASE);
  kSimpleLog.log(LOG_INFO, "CMVSimpleController::relese Exit.");
  return 0;
}

int64_t CMVSimpleController::seekTo(int64_t offset, bool sync) {
  kSimpleLog.log(LOG_INFO, "CMVSimpleController::seekTo Enter, off[%ld]", offset);
  MVMessageRef seek = MVMessage::create(MV_LOAD_SEEK);
  seek->setInt64("seek_off", offset);
  if (sync) {
    // Counted before the message goes out. A posted seek carries the count of its own time: one
    // that was posted at 2 and is handled when the count is 3 can be recognised as older than the
    // seek that was sent.
    ++mSentSeeks;
    sendMsg(std::move(seek));
  } else {
    postMsg(std::move(seek));
  }
  kSimpleLog.log(LOG_INFO, "CMVSimpleController::seekTo Exit, off[%ld]", offset);
  // The offset comes back in any case, even when `sendMsg` has refused because the worker was
  // stopped.
  return offset;
}

int64_t CMVSimpleController::readSeekTo(int64_t) {
  kSimpleLog.log(LOG_INFO, "enter readSeekTo, invalid");
  return -1;
}

// The worker only notes the pause in `mPaused`; handling this message doesn't itself stop a
// running transfer.
int32_t CMVSimpleController::pause() { return sendMsg(MVMessage::create(MV_LOAD_PAUSE)); }

int32_t CMVSimpleController::resume() { return sendMsg(MVMessage::create(MV_LOAD_RESUME)); }

void CMVSimpleController::postMsg(MVMessageRef message) {
  if (!message) return;
  kSimpleLog.log(LOG_VERBOSE, "post msg, msg code(%d)", message->msgCode);
  // A seek that is sent may overtake it, and then this position is of the past.
  if (message->contains("seek_off")) message->setInt64("sent_seeks", mSentSeeks);
  MVWorkerController::postMsg(std::move(message));
}

int32_t CMVSimpleController::sendMsg(MVMessageRef message) {
  // Once `mStop` is set the loop takes no further messages, so there would be no one to answer.
  if (mStop) {
    kSimpleLog.trace("stopped, would not receive msg, mId[%d]", mId.load());
    return -1;
  }
  kSimpleLog.trace("send Msg start, mId[%d]", mId.load());
  const int32_t result = MVWorkerController::sendMsg(std::move(message));
  kSimpleLog.trace("send Msg end, mId[%d]", mId.load());
  return result;
}

void CMVSimpleController::onRun() {
  kSimpleLog.log(LOG_INFO, "CMVSimpleController::onRun Enter");
  // Has to come before the early messages, as handling them may already change the state.
  mState = LOAD_MANAGER_STATE_IDLE;
  // The URL is among them.
  while (const MVMessageRef early = mMessages.peekMessage()) processMsg(early);
  // A release overtakes it, and nothing is known of the file then.
  if (!mStop) loadStoredSize();
  // Runs even if a release was among the early messages; only the stored size is left out then.
  preProcess();
  kSimpleLog.log(LOG_INFO, "After preProcess mState: %d", mState.load());
  mStageCode = 1;

  while (!mStop) {
    // In any state but idle there is no download to start, so the worker sleeps until a message
    // comes, without a limit.
    if (mState != LOAD_MANAGER_STATE_IDLE) {
      processMsg(mMessages.getMessage());
      continue;
    }
    // When idle it sleeps no longer than what is left of the pause between retries. If that runs
    // out there may be no message, and `processMsg` does nothing with null.
    processMsg(mMessages.getMessage(mRetryPause.left()));
    // Everything is checked again because the message may have stopped the loop or changed the
    // state, or may have come before the pause was over. In the last case the next round waits for
    // the rest of it.
    if (!mStop && mState == LOAD_MANAGER_STATE_IDLE && mRetryPause.isOver()) checkDownload();
  }
  kSimpleLog.log(LOG_INFO, "CMVSimpleController::onRun Exit");
}

void CMVSimpleController::processMsg(const MVMessageRef& message) {
  // Each message gets a reply, also a posted one; for the sender of a sent message it carries the
  // result of `dispatch`.
  if (message) reply(*message, dispatch(*message));
}

// Runs on the worker, so the handlers may use its fields without a lock. Only a seek has a result
// of its own; the others give 0, even for an unknown code.
int32_t CMVSimpleController::dispatch(MVMessage& message) {
  switch (message.msgCode) {
    // These two are accepted without a word, while other unknown codes are logged.
    case 0:
    case 13:
      break;
    case MV_LOAD_APPEND_DATA:
      doAppendata(message);
      break;
    case MV_LOAD_RELEASE:
      // The order matters: with the transfer stopped no new blocks are handed to the saver, then
      // `flush` waits for those it has, and only then does the loop end.
      stopDownload();
      mSaver.flush();
      quitLoop();
      break;
    case MV_LOAD_SEEK:
      return onSeek(message);
    case MV_LOAD_PAUSE:
      mPaused = true;
      break;
    case MV_LOAD_RESUME:
      doResume(message.int32Or("force start", 0) != 0);
      break;
    case MV_LOAD_RESET:
    case MV_LOAD_SWITCH_ADDRESS:
      doDownloadReset(message);
      break;
    case MV_LOAD_ABORT:
      kSimpleLog.report(LOG_INFO, mId, "===> abort download[%d]", mId.load());
      stopDownload();
      setPendding(kAborted);
      break;
    case MV_LOAD_REDIRECT:
      onDownloadRedirect(message);
      break;
    case MV_LOAD_INFO:
      onDownloadInfo(message);
      break;
    case MV_LOAD_ERROR:
      onDownloadError(message);
      break;
    case MV_LOAD_END:
      onDownloadEnd(message);
      break;
    case MV_LOAD_FIRST_DATA:
      onDownloadFirstDataComes();
      break;
    case MV_LOAD_CONFIG_SPEED:
      doConfigDownloadSpeed();
      break;
    case kNewUrlMessage:
      takeUrl(message.stringOr("url"));
      break;
    case MV_NOTICE_COMPLETE:
      mSaver.flush();  // whoever hears of it may want the file from the disk
      // Added here and not by whoever posted the message, so it is the average at the time of
      // handling.
      message.setDouble("download_speed", mMeter.figures().averageKbps());
      notify(message);
      break;
    case MV_NOTICE_TIMEOUT:
      // The listener hears of it while the transfer still stands; only then is that stopped and
      // the reason noted.
      notify(message);
      stopDownload();
      setPendding(kTimedOut);
      break;
    case MV_NOTICE_JITTER:
      // Address and URL are those in use when the message is handled, which may be later than the
      // jitter itself.
      message.setString("jitter_event_ip", mDownloadIp.get());
      message.setString("jitter_event_url", mCurrUrl.get());
      notify(message);
      break;
    default:
      kSimpleLog.log(LOG_INFO, "invalid msg, discard");
  }
  return 0;
}

// Takes the message by value: `dispatch` still has to reply to its own one, so a copy goes to the
// listener.
void CMVSimpleController::notify(MVMessage message) { mListener.notify(message); }

void CMVSimpleController::notifyInfo(MVInfoCode code, MVMessage entries) {
  // Overwrites the code that `entries` came with, so callers only fill in the values.
  entries.msgCode = MV_NOTICE_INFO;
  entries.setInt32("info_code", code);
  notify(std::move(entries));
}

void CMVSimpleController::notifyFileSize(int64_t size) {
  MVMessage notice(MV_NOTICE_FILE_SIZE);
  notice.setInt64("file_size", size);
  notify(std::move(notice));
}

// For the worker only, since `mAddresses` has no lock. The HTTP-DNS text is that of the host
// looked up last, whichever address is reported.
void CMVSimpleController::notifyAddress(const std::string& address) {
  MVMessage notice(MV_NOTICE_ADDRESS);
  notice.setString("download_ip", address);
  notice.setString("http_dns_result", mAddresses.httpDnsResult());
  notify(std::move(notice));
}
