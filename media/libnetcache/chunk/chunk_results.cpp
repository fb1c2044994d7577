// CMVSimpleChunkController: what the worker makes of a transfer's headers, failure and end.

#include <algorithm>
#include <utility>

#include "media/libnetcache/chunk/chunk_log.h"
#include "media/libnetcache/chunk/mv_chunk_controller.h"
#include "media/libnetcache/tools/mv_clock.h"
#include "media/libnetcache/url/mv_download_error.h"

// A message can wait in the queue while its transfer is replaced. `beginTransfer` gives each
// transfer a larger start time than the last, so an equal time stamp proves that the message
// belongs to the current one.
bool CMVSimpleChunkController::isOfThisTransfer(const MVMessage& message) const {
  if (message.int64Or("timestamp", 0) == mDownloadStartTime) return true;
  kChunkLog.log(LOG_INFO, "not the current download session");
  return false;
}

int32_t CMVSimpleChunkController::onDownloadInfo(const MVMessage& message) {
  if (int32_t code = 0; message.findInt32("forbidden_code", &code)) mForbiddenCode = code;
  if (std::string via; message.findString("info_via", &via)) {
    mVia.set(std::move(via));
    parseForbiddenCode();
  }
  if (std::string url; message.findString("dl_session_redirect_url", &url)) {
    MVMessage notice(MV_NOTICE_SESSION);
    notice.setString("dl_session_redirect_url", url);
    // Last use of `url`: the notice has its text already, and the move leaves the string
    // unspecified.
    mUrl.set(std::move(url));
    mListener.notify(notice);
  }
  if (message.contains("dl_session_header_end")) {
    MVMessage notice(MV_NOTICE_SESSION);
    notice.setInt32("dl_session_header_end", 1);
    mListener.notify(notice);
    kChunkLog.log(LOG_INFO, "report header received");
  }
  return 0;
}

int32_t CMVSimpleChunkController::onFirstDataTimeout(const MVMessage& message) {
  // The message from `watchFirstData` carries "error", so a late first byte is treated like a
  // failed transfer, with the same retries.
  const int32_t result = onDownloadError(message);
  onDownloadInfo(message);
  return result;
}

int32_t CMVSimpleChunkController::onDownloadError(const MVMessage& message) {
  kChunkLog.log(LOG_INFO, "Enter onDownloadError");
  if (!isOfThisTransfer(message)) return -1;
  const int32_t result = message.int32Or("error", 0);
  CACHE_TRACE_CALL(kChunkLog, "mId[%d], error[%d], mState[%d]", mId, result, mState.load());
  // Before the test of the state, so that the handle is also freed for a transfer that was paused
  // meanwhile. It must also precede the branches: when data came it resets mRetryPause, which
  // `isUnreachable` asks.
  endTransfer();
  if (mState != DOWNLOADING) return 0;

  if (mIsRtmp && result == DL_ERR_BAD_URL) {
    mError = MVERR_ILLEGAL_URL;
    reportError();
  } else if (mIsRtmp && isUnreachable()) {
    giveUp();
  } else if (mIsRtmp) {
    mError = result;
    rotateIpList();
    retryLater();
  } else if (message.contains("unusable_answer")) {
    // mError was set by `postUnusableAnswer` on the transfer's thread.
    reportError();
  } else if (message.contains("error")) {
    onHttpError(result);
  } else {
    retryLater();
  }
  return 0;
}

void CMVSimpleChunkController::onHttpError(int32_t result) {
  const std::string url = mUrl.get();
  const int32_t error = mv_download_result_to_error(result, mForbiddenCode, mv_get_url_type(url));
  mError = error;
  kChunkLog.report(LOG_ERROR, mId, "Download Error[%d]", error);
  // Another address may have a file that this one lacks, but won't grant one that it refuses.
  if (!mv_is_non_download_error(error)) return reportError();
  // A fatal error ends the load only on the local DNS's turn; while listed addresses remain, the
  // next one is tried.
  if (mCurrentIpIndex == kLocalDns && mv_is_fatal_download_error(error)) return reportError();

  if (!mayRetry()) {
    if (!isProxyGone(url, error)) return giveUp();
    // The proxy is gone, so its failures don't count against the CDN, which gets a full set of
    // retries.
    mP2pSwitchToCdn = true;
    mRetryCount = 0;
  }
  prepareRetry(url);
}

// Counts the failure.
bool CMVSimpleChunkController::mayRetry() {
  // Only turns of the local DNS count, as the test order ensures. With mRetryTimes 3, its first
  // and second failures leave 1 and 2 and allow a retry; the third reaches 3 and doesn't.
  if (mCurrentIpIndex == kLocalDns && ++mRetryCount >= mRetryTimes) return false;
  if (isUnreachable()) return false;
  // `onData` sets mInitTime to 0, so the total time-out applies only until the first content
  // arrives.
  return mInitTime == 0 || (mv_steady_us() - mInitTime) / kUsPerMs <= mTotalTimeoutMs;
}

// All addresses have had their turns, and nothing has ever come.
bool CMVSimpleChunkController::isUnreachable() const {
  return mInitTime != 0 && mCurrentIpIndex == kLocalDns &&
         mRetryPause.isVain(MVRetryPause::kLongestRefusal);
}

void CMVSimpleChunkController::prepareRetry(const std::string& url) {
  rotateIpList();
  // Reads mError, which therefore must not be cleared before this.
  setP2pSwitchToCdn(url, mError);
  mv_set_handle_parameter(mHandle.get(), DL_ENABLE_IPV6_INT, 1);
  if (mP2pRestarted && mv_get_url_type(url) == MV_URL_P2P) {
    // The proxy has had its second chance.
    mP2pSwitchToCdn = true;
    mP2pEnabled = false;
  }
  mError = 0;
  retryLater();
}

void CMVSimpleChunkController::retryLater() {
  // IDLE makes `onRun` start a transfer again once the pause is over.
  mState = IDLE;
  mRetryPause.begin();
}

// Each address leads the list once, then the local DNS has its turn.
void CMVSimpleChunkController::rotateIpList() {
  // With the list A, B and index 0, the first failure gives B, A and index 1. The second gives A,
  // B, and index 2 is past the end, so the local DNS is next.
  if (mCurrentIpIndex != kLocalDns && !mIpList.empty())
    std::ranges::rotate(mIpList, mIpList.begin() + 1);
  if (++mCurrentIpIndex >= std::ssize(mIpList)) mCurrentIpIndex = kLocalDns;
}

void CMVSimpleChunkController::reportError() {
  // Endless redirects are often those of somebody in between, who can't touch https.
  if (mError == MVERR_TOO_MANY_REDIRECTS && !std::exchange(mUseHttps, true)) {
    mError = 0;
    mState = IDLE;
    return;
  }
  MVMessage notice;
  notice.setInt32("sub_error_code", mForbiddenCode);
  kChunkLog.report(LOG_ALWAYS, mId, "mId[%d], download error[%d]", mId, mError.load());
  notifyError(std::move(notice), mError);
}

void CMVSimpleChunkController::giveUp() {
  kChunkLog.report(LOG_ERROR, mId, "mId[%d], download error[%d],retry times[%d]", mId,
                   mError.load(), mRetryTimes);
  // The listener is told of a time-out whatever the last failure was; mError is in the log line
  // above.
  notifyError(MVMessage(), MVERR_HTTP_TIMEOUT);
}

void CMVSimpleChunkController::notifyError(MVMessage notice, int32_t error) {
  notice.msgCode = MV_NOTICE_ERROR;
  notice.setInt32("error", error);
  notice.setString("source_url", mUrl.get());
  mListener.notify(notice);
  // Parks the worker, so that a failure already reported isn't followed by another try until a
  // resume or a seek.
  setPendding();
}

int32_t CMVSimpleChunkController::onDownloadCompelete(const MVMessage& message) {
  if (!isOfThisTransfer(message)) return -1;
  endTransfer();
  CACHE_TRACE_CALL(kChunkLog, "mId[%d], mState[%d]", mId, mState.load());
  // A paused or parked load gets no end block, though the listener still hears of the completion.
  // The generation ties the block to the queue contents that it ends.
  if (mState == DOWNLOADING) {
    setPendding();
    mQueue.appendBlock({.end = true, .generation = mGeneration});
  }
  MVMessage notice(MV_NOTICE_COMPLETE);
  notice.setString("source_url", mUrl.get());
  mListener.notify(notice);
  clearP2pSwitchToCdn();
  return 0;
}
