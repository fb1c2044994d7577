// CMVSimpleController: learning the file's size, for which the opener waits.

#include "media/libnetcache/simple/mv_simple_controller.h"
#include "media/libnetcache/simple/simple_log.h"
#include "media/libnetcache/url/mv_download_error.h"

namespace {
constexpr std::chrono::milliseconds kTimeoutCheckInterval{20};

int64_t MsSince(int64_t startUs) { return (mv_steady_us() - startUs) / kUsPerMs; }
}  // namespace

void CMVSimpleController::loadStoredSize() {
  const std::string fileId = mFileId.get();
  for (const external_storage_t* storage : {&mContext->preloadStorage, &mContext->storage}) {
    // A size may outlive its blocks, and the server may have another file by now.
    if (mIsHls || !storage->hasBlocks(fileId)) continue;
    const int64_t size = storage->getFileSize(fileId).value_or(0);
    if (mFileSize <= 0) mFileSize = size;
    if (size > 0) mVersions.add(storage->getVersions(fileId));
  }
  if (mFileSize <= 0) {
    mContext->storage.cleanFile(fileId);
    return;
  }
  kSimpleLog.report(LOG_INFO, mId, "load file size from storage. size(%ld)", mFileSize.load());
  if (mStorageFlag >= 0) mStorageFlag = 1;
  notifyFileSize(mFileSize);
}

void CMVSimpleController::preProcess() {
  if (mFileSize > 0) return kSimpleLog.trace("mId[%d], Already get file size", mId.load());
  OpenTimeouts timeouts = OpenTimeouts::read(mContext->config, mAds != 0);
  const int64_t startUs = mv_steady_us();
  int64_t attemptStartUs = startUs;

  while (!mStop) {
    if (mState == LOAD_MANAGER_STATE_IDLE && mRetryPause.isOver()) {
      checkDownload();
      attemptStartUs = mv_steady_us();
    }
    processMsg(mMessages.getMessage(kTimeoutCheckInterval));
    if (mStop) return;
    if (mFileSize > 0) return kSimpleLog.trace("mId[%d], Already get file size", mId.load());
    // A preload that fails tells no error, for which an opener would wait in vain.
    const bool failed = mState == LOAD_MANAGER_STATE_PENDDING && (mPendding & kFailed);
    if ((failed && mPreloadSize <= 0) || mv_is_fatal_download_error(mError)) {
      kSimpleLog.trace("mId[%d], Error happened[%d]", mId.load(), mError.load());
      return setPendding(kFailed);
    }
    attemptStartUs = std::max<int64_t>(attemptStartUs, mUnsized.lastDataUs);
    if (MsSince(startUs) > timeouts.totalMs)
      return giveUpWaiting(MVERR_HTTP_TIMEOUT, timeouts.totalMs);
    if (mState != LOAD_MANAGER_STATE_IDLE && !keepWaiting(timeouts, MsSince(attemptStartUs)))
      return;
  }
}

// Breaks off a try that has taken too long. False when it was the last.
bool CMVSimpleController::keepWaiting(OpenTimeouts& timeouts, int64_t attemptMs) {
  const bool scheduler = currUrlType() == MV_URL_SCHEDULER;
  ConnectTimeouts& tries = scheduler ? timeouts.scheduler : timeouts.cdn;
  const int64_t limitMs = tries.currentMs();
  kSimpleLog.log(LOG_VERBOSE, "%s[%ld], DownloadStartTime[%ld], currentTime[%ld]",
                 scheduler ? "curKTimtout" : "curCdnTimeout", limitMs,
                 mMeter.figures().transferStartUs, mv_steady_us());
  if (attemptMs <= limitMs) return true;
  if (!tries.next()) {
    giveUpWaiting(scheduler ? MVERR_SCHEDULER_TIMEOUT : MVERR_HTTP_TIMEOUT, limitMs);
    return false;
  }
  stopDownload();
  if (mAddresses.useLocalDns()) {
    nextCdnUrl();
  } else {
    getHttpDnsResult(true);
  }
  kSimpleLog.report(LOG_INFO, mId, "%s Timeout, use next timeout config",
                    scheduler ? "K" : "CDN/P2P");
  return true;
}

void CMVSimpleController::giveUpWaiting(int32_t error, int64_t timeoutMs) {
  failForGood(error);
  kSimpleLog.report(LOG_ERROR, mId, "send timeout message, %s timeout[%ld]",
                    error == MVERR_SCHEDULER_TIMEOUT ? "k" : "cdn", timeoutMs);
}
