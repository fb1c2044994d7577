// CMVSimpleController: what a transfer brings about, and where to turn when it fails.

#include <utility>

#include "media/libnetcache/simple/mv_simple_controller.h"
#include "media/libnetcache/simple/simple_log.h"
#include "media/libnetcache/url/mv_download_error.h"
#include "media/libnetcache/url/url_rewrites.h"

namespace {
// It should have redirected.
constexpr int32_t kSchedulerAnswered = mv_error_tag("K404");
// The server has closed the line before the end of its answer.
constexpr int32_t kCutShort = -18;
}  // namespace

// Whether an earlier transfer has posted it.
bool CMVSimpleController::isStale(const MVMessage& message) const {
  return message.int64Or("timestamp", mTimestamp) != mTimestamp;
}

void CMVSimpleController::onDownloadInfo(MVMessage& message) {
  if (int64_t size = 0; message.findInt64("file_size", &size)) {
    kSimpleLog.log(LOG_INFO, "file size: %ld", size);
    notifyFileSize(size);
  }
  if (std::string versions; !mIsHls && message.findString("versions", &versions))
    mContext->storage.setVersions(mFileId.get(), versions);
  if (isStale(message)) return;
  if (int64_t size = 0; message.findInt64("other_file_size", &size)) onOtherFile(size);
  if (message.int32Or("state_code", 0) == 200 && currUrlType() == MV_URL_SCHEDULER) {
    failForGood(kSchedulerAnswered);
    mError = kSchedulerAnswered;
  }
  message.findInt32("forbidden_code", &mForbiddenCode);
  if (std::string via; message.findString("info_via", &via)) {
    mVia.set(via);
    parseForbiddenCode();
    parseP2PIpFormVia(message);
    mListener.updateSessionInfo(MV_NOTICE_SESSION, MV_SESSION_VIA, 0, via);
  }
  if (std::string text; message.findString("info_x_cache", &text))
    mListener.updateSessionInfo(MV_NOTICE_SESSION, MV_SESSION_X_CACHE, 0, text);
  if (std::string address; message.findString("download_ip", &address)) {
    notifyAddress(address);
    reportSwitch(mSwitch.succeed(mSliceId, mWriteoff));
  }
  if (message.contains("new_connection")) notifyInfo(MV_INFO_NEW_CONNECTION);
}

void CMVSimpleController::onDownloadFirstDataComes() const {
  kSimpleLog.trace("mId[%d], mState[%d], First data comes", mId.load(), mState.load());
}

void CMVSimpleController::parseForbiddenCode() {
  const std::optional<int32_t> code = ForbiddenCodeOfVia(mVia.get());
  if (!code) return;
  mForbiddenCode = *code;
  kSimpleLog.log(LOG_INFO, "mId[%d], mForbiddenCode[%d]", mId.load(), mForbiddenCode);
}

void CMVSimpleController::parseP2PIpFormVia(MVMessage& message) {
  constexpr std::string_view kMarker = "PCDN-";
  const std::string via = mVia.get();
  kSimpleLog.log(LOG_INFO, "parseP2PIpFormVia, via: %s", via.c_str());
  if (via.empty()) return;
  const size_t marker = via.find(kMarker);
  if (marker == via.npos) return kSimpleLog.log(LOG_INFO, "cann't find PCDN-");

  mChosenAddress = via.substr(marker + kMarker.size());
  kSimpleLog.log(LOG_INFO, "ipStr: %s", mChosenAddress.c_str());
  notifyAddress(mChosenAddress);
  mDownloadIp.set(mChosenAddress);
  message.setString("download_ip", mChosenAddress);
}

// The server's file isn't the one of which the reader or the disk has a part.
void CMVSimpleController::onOtherFile(int64_t size) {
  kSimpleLog.report(LOG_ERROR, mId, "file size changed from %ld to %ld", mFileSize.load(), size);
  mSaver.flush();
  mContext->preloadStorage.cleanFile(mFileId.get());
  mContext->storage.cleanFile(mFileId.get());
  failForGood(MVERR_SIZE);
}

void CMVSimpleController::onDownloadRedirect(const MVMessage& message) {
  kSimpleLog.trace("mId[%d]", mId.load());
  std::string url;
  if (isStale(message) || !message.findString("redirect_url", &url)) return;
  mbUseRedirectIp = true;
  kSimpleLog.log(LOG_INFO, "hhhh debug, mbUseRedirectIp = 1");
  const int64_t now = mv_steady_us();
  if (currUrlType() == MV_URL_SCHEDULER) mMeter.leaveScheduler(now);
  mCurrUrl.set(url);

  MVMessage session(MV_NOTICE_SESSION);
  session.setString("dl_session_redirect_url", url);
  session.setInt64("dl_session_redirect_time", now);
  notify(std::move(session));
  if (isLegalUrl(url)) return;
  // At once: the page is small, and the transfer's end may be in the queue already.
  MVMessage failure(MV_LOAD_ERROR);
  failure.setInt32("error", MVERR_ILLEGAL_URL);
  onDownloadError(failure);
}

void CMVSimpleController::onDownloadEnd(const MVMessage& message) {
  kSimpleLog.log(LOG_INFO, "onDownloadEnd, mCurrentState: %d", mState.load());
  if (isStale(message)) return;
  if (!isDownloading()) return kSimpleLog.log(LOG_INFO, "maybe invalid state");
  kSimpleLog.log(LOG_INFO, "Download End, Change State to IDLE");
  stopDownload();
  const bool advanced = paceRetries();
  if (mTransfer.unsized) onUnsizedEnd();

  if (mPreloadSize > 0) {
    const int32_t bid = BlockOf(mWriteoff);
    kSimpleLog.log(LOG_INFO, "save preload block to storage, bid(%d)", bid);
    if (MVBlockRef block = mBlocks.getBlock(bid)) saveBlock(std::move(block));
    mSaver.flush();  // the next transfer goes on in this block
    mState = LOAD_MANAGER_STATE_BUFFERFULL;
    return notify(MVMessage(MV_NOTICE_BUFFER_FULL));
  }
  MVMessage session(MV_NOTICE_SESSION);
  session.setInt64("dl_session_endtime", mv_steady_us());
  notify(std::move(session));
  clearP2pSwitchToCdn();
  if (!advanced && !mTransfer.unsized) onUselessAnswer();
}

// Such as one without a body, or a film's that doesn't tell its size.
void CMVSimpleController::onUselessAnswer() {
  if (isHopeless(moveOn())) failForGood(MVERR_HTTP_TIMEOUT);
}

void CMVSimpleController::onDownloadError(const MVMessage& message) {
  kSimpleLog.log(LOG_INFO, "enter onDownloadError, state: %d", mState.load());
  if (isStale(message)) return;
  mIsDownloadError = true;
  kSimpleLog.log(LOG_INFO, "hhhh debug, mIsDownloadError = 1");
  if (!isDownloading()) return;
  reportSwitch(mSwitch.fail(message.stringOr("download_ip"), mSliceId, mWriteoff));
  stopDownload();
  const bool advanced = paceRetries();
  if (mPreloadSize > 0) {
    setPendding(kFailed);
    return notify(MVMessage(MV_NOTICE_BUFFER_FULL));
  }
  notifyInfo(MV_INFO_DOWNLOAD_FAILED);

  int32_t result = 0;
  bool wayLeft = true;
  if (message.findInt32("error", &result)) {
    mError = toErrorTag(result);
    // Without https, the redirects remain the reason.
    if (mUseHttps && !mHttpsServes) mError = MVERR_TOO_MANY_REDIRECTS;
    kSimpleLog.report(
        LOG_ERROR, mId,
        "Download Error[%d], mUseLocalDns: %d, mCurCdnUrlIndex: %zu, CdnUlrSize: %zu, "
        "mStageCode: %d",
        mError.load(), mAddresses.useLocalDns(), mCurCdnUrlIndex, mCdnUrls.size(), mStageCode);
    wayLeft = moveOn();
  } else {
    kSimpleLog.log(LOG_ERROR, "cannot find error code");
  }

  // The record comes first: the error wakes an opener, who may then ask for it.
  MVMessage session(MV_NOTICE_SESSION);
  session.setInt32("dl_session_error", result);
  session.setInt64("dl_session_endtime", mv_steady_us());
  notify(std::move(session));
  // A server that has lost its disk for a while sends no other part either.
  if (!advanced && isCutShort() && serverSendsStart() && isHopeless(wayLeft)) return endFileEarly();
  if (shouldRetry(wayLeft)) return retry();
  kSimpleLog.report(LOG_ERROR, mId, "mId[%d], download error[%d]", mId.load(), mError.load());
  failForGood(mError, mForbiddenCode);
}

int32_t CMVSimpleController::toErrorTag(int32_t result) const {
  return mv_download_result_to_error(result, mForbiddenCode, currUrlType());
}

// To the host's next address and, after the system's resolver, to the next URL. False when all have
// had their turn: the addresses then begin again.
bool CMVSimpleController::moveOn() {
  if (!mAddresses.useLocalDns()) {
    getHttpDnsResult(true);
    return true;
  }
  if (mCurCdnUrlIndex + 1 < mCdnUrls.size()) {
    nextCdnUrl();
    return true;
  }
  mAddresses.startOver();
  return false;
}

// Counts a failure for which the network isn't to blame. True when all ways have had their turns.
bool CMVSimpleController::isHopeless(bool wayLeft) {
  return !wayLeft && ++mUselessRounds >= MVRetryPause::kMostUselessAnswers;
}

bool CMVSimpleController::shouldRetry(bool wayLeft) {
  const bool isLaterSlice = mSliceId > 0 && !mFirstSlice;
  const bool amidFilm = mIsHls || mFileSize > 0 || isLaterSlice;
  if (!mv_is_fatal_download_error(mError)) {
    const bool mayPass = mv_is_passing_failure(mError);
    if (mayPass && (amidFilm || wayLeft || !mRetryPause.isVain(MVRetryPause::kLongestRefusal)))
      return true;
    if (!mayPass && !isHopeless(wayLeft)) return true;
    mError = MVERR_HTTP_TIMEOUT;
    return false;
  }
  if (wayLeft && mv_is_non_download_error(mError)) return true;
  // Amid a film an overloaded server is waited for, as a broken line is. It ends the same way, too:
  // what the viewer has seen was no damaged film.
  if (amidFilm && mv_is_passing_answer(mError, false)) {
    if (!mRetryPause.isVain()) return true;
    mError = MVERR_HTTP_TIMEOUT;
    return false;
  }
  if (mv_is_passing_answer(mError, mIsHls) && !isHopeless(wayLeft)) return true;
  return mError == MVERR_TOO_MANY_REDIRECTS && !std::exchange(mUseHttps, true);
}

void CMVSimpleController::retry() {
  mv_set_handle_parameter(mCurrentNode.get(), DL_ENABLE_IPV6_INT, 1);
  setP2pSwitchToCdn(mCurrUrl.get(), mError);
  if (currUrlType() == MV_URL_P2P && mP2pRestarted) {
    mP2pSwitchToCdn = true;
    mP2pEnabled = false;
  }
  // The switch leads around the proxy for as long as it is gone. It keeps its turn for afterwards.
  if (currUrlType() == MV_URL_P2P && mP2pSwitchToCdn) mAddresses.startOver();
  kSimpleLog.report(LOG_INFO, mId,
                    "Download Error, Should Retry, Change State to IDLE, error code: %d",
                    mError.load());
  mError = 0;
  DL_ResetCurlHandle(mCurrentNode.get());
}

void CMVSimpleController::failForGood(int32_t error, std::optional<int32_t> subError) {
  stopDownload();
  setPendding(kFailed);
  MVMessage notice(MV_NOTICE_ERROR);
  notice.setInt32("error", error);
  if (subError) notice.setInt32("sub_error_code", *subError);
  notify(std::move(notice));
}

// Whether the server may have less of the file than it says. A film mostly plays without its end,
// and some formats look for more behind it before they begin.
bool CMVSimpleController::isCutShort() const {
  return mError == kCutShort && mTransfer.headers.carriesContent() && !mIsHls &&
         mTransferOffset > 0;
}

void CMVSimpleController::endFileEarly() {
  kSimpleLog.report(LOG_ERROR, mId, "file ends at %ld of %ld", mTransferOffset, mFileSize.load());
  mError = 0;
  setPendding(kFailed);
  notifyFileSize(mTransferOffset);
}

// A transfer that has ended without bringing a page isn't repeated at once. True when it has.
bool CMVSimpleController::paceRetries() {
  const bool advanced = mWriteoff > mTransferOffset;
  mHttpsServes |= mUseHttps && mTransfer.headers.status() != 0;
  if (advanced) {
    mRetryPause.reset();
    mUselessRounds = 0;
  } else {
    mRetryPause.begin();
  }
  return advanced;
}

void CMVSimpleController::reportSwitch(const std::optional<std::string>& report) {
  if (!report) return;
  MVMessage entries;
  entries.setString("switch_ip_slice_info", *report);
  notifyInfo(MV_INFO_SWITCH_IP, std::move(entries));
}
