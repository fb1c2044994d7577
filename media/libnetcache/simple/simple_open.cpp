// CMVSimpleController: learning the file's size, for which the opener waits.

#include "media/libnetcache/simple/mv_simple_controller.h"
#include "media/libnetcache/simple/simple_log.h"
#include "media/libnetcache/url/file_id.h"
#include "media/libnetcache/url/mv_download_error.h"
#include "media/libnetcache/url/url_rewrites.h"

namespace {
constexpr std::chrono::milliseconds kTimeoutCheckInterval{20};

// A viewer without a network shouldn't wait longer for a film that lies on disk.
constexpr int64_t kLongestCheckUs = kUsPerSecond;

int64_t MsSince(int64_t startUs) { return (mv_steady_us() - startUs) / kUsPerMs; }
}  // namespace

// What a server says when it is asked for a file's first byte.
struct CMVSimpleController::ServerAnswer {
  static void take(void*, void* self, int32_t event, const void* data, int32_t length) {
    auto& answer = *static_cast<ServerAnswer*>(self);
    const auto* const text = static_cast<const char*>(data);
    if (event == DL_ET_HEADER) answer.headers.read({text, static_cast<size_t>(length)});
    if (event == DL_ET_CONNECT_IP) answer.address = text;
    answer.hasByte |= event == DL_ET_DATA;
  }
  static int32_t isEnough(void* self) {
    const auto& answer = *static_cast<const ServerAnswer*>(self);
    return answer.sendsAll() || answer.isReleased || mv_steady_us() >= answer.deadlineUs;
  }
  bool bringsFile() const { return headers.isComplete() && headers.carriesContent(); }
  // It ignores the range, and would send the whole film.
  bool sendsAll() const { return bringsFile() && !headers.hasContentRange(); }

  const std::atomic<bool>& isReleased;
  const int64_t deadlineUs;
  ResponseHeaders headers;
  std::string address = {};
  bool hasByte = false;
};

void CMVSimpleController::loadStoredSize() {
  const std::string fileId = mFileId.get();
  const bool isOpenedAnew = mFileSize <= 0;
  for (const external_storage_t* storage : {&mContext->preloadStorage, &mContext->storage}) {
    // A size may outlive its blocks, and the server may have another file by now.
    if (mIsHls || !storage->hasBlocks(fileId)) continue;
    const int64_t size = storage->getFileSize(fileId).value_or(0);
    if (mFileSize <= 0) mFileSize = size;
    if (size > 0) mVersions.add(storage->getVersions(fileId));
  }
  if (isOpenedAnew && mFileSize > 0 && (isPlaylistStored() || isStoredFileReplaced())) {
    kSimpleLog.report(LOG_INFO, mId, "the stored file is out of date");
    mContext->preloadStorage.cleanFile(fileId);
    mVersions = {};
    mFileSize = 0;
  }
  if (mFileSize <= 0) {
    mContext->storage.cleanFile(fileId);
    return;
  }
  kSimpleLog.report(LOG_INFO, mId, "load file size from storage. size(%ld)", mFileSize.load());
  if (mStorageFlag >= 0) mStorageFlag = 1;
  notifyFileSize(mFileSize);
}

bool CMVSimpleController::isPlaylistStored() const {
  const MVBlockRef block = mContext->pool->getBlock();
  const auto load = [&](const external_storage_t& storage) {
    return storage.loadBlock(mFileId.get(), 0, *block);
  };
  return block && (load(mContext->preloadStorage) || load(mContext->storage)) &&
         isPlaylist(block->getPage(0));
}

// Without an answer in time, the stored one is good enough.
bool CMVSimpleController::isStoredFileReplaced() {
  // The service's content servers name a file after its content. Any other id ends in its address.
  const bool mayChange = mFileId.get().ends_with(mv_file_id_from_hash(mUrl));
  if (mPreloadSize > 0 || !mayChange) return false;
  const int64_t deadlineUs = mv_steady_us() + kLongestCheckUs;
  FileVersions versions = mVersions;  // the first transfer is compared with what was stored, too
  // Twice, as several machines behind one address may name one file apart.
  return serverNamesOtherFile(versions, deadlineUs) && serverNamesOtherFile(versions, deadlineUs);
}

bool CMVSimpleController::serverNamesOtherFile(FileVersions& versions, int64_t deadlineUs) {
  const ServerAnswer answer = askForFirstByte(deadlineUs);
  return answer.bringsFile() && (answer.headers.fileSize().value_or(mFileSize) != mFileSize ||
                                 !versions.isSameFile(answer.address, answer.headers));
}

bool CMVSimpleController::serverSendsStart() {
  const ServerAnswer answer = askForFirstByte(mv_steady_us() + kLongestCheckUs);
  return answer.hasByte || answer.sendsAll();
}

CMVSimpleController::ServerAnswer CMVSimpleController::askForFirstByte(int64_t deadlineUs) {
  const std::string url = toCdnUrl(mCdnUrls.front());
  ServerAnswer answer{mIsReleased, deadlineUs, ResponseHeaders(url)};
  resolveHost();
  DL_Download(mCurrentNode.get(), url, 0, 1, false, ServerAnswer::take, &answer, requestHeaders(),
              ServerAnswer::isEnough);
  return answer;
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
