// CMVGeneralLoadController: what becomes of a slice when its transfer ends.

#include <utility>

#include "media/libnetcache/general/controller_log.h"
#include "media/libnetcache/general/mv_general_load_controller.h"
#include "media/libnetcache/url/mv_download_error.h"

namespace {
constexpr int32_t kUnknownHost = -6;  // libcurl's code, negated

// A message that names no session counts as one of the unit's present session, and so passes
// IsStale().
int64_t SessionOf(const MVMessage& message, const MVSliceUnit& unit) {
  return message.int64Or("session", unit.sessionId);
}

// A handle serves one transfer after another, and the reports of the earlier may still be queued.
bool IsStale(const char* handler, const MVMessage& message, const MVSliceUnit& unit) {
  if (SessionOf(message, unit) == unit.sessionId) return false;
  kSliceLog.log(LOG_INFO,
                "%s wrong session message, discard it. CurSessionId(%" PRId64
                "), MsgSessionId(%" PRId64 ")",
                handler, unit.sessionId.load(), SessionOf(message, unit));
  return true;
}

bool IsRetryable(int32_t error) {
  return mv_is_non_download_error(error) && !mv_is_fatal_download_error(error) &&
         error != MVERR_NOMEM;
}

bool UsesProxy(const MVSliceUnit& unit) {
  return mv_get_url_type(unit.downloadUrl.get()) == MV_URL_P2P;
}

// True when bytes came in beyond the start of the range: with rangeStart 4096, 4096 bytes held are
// no progress and 4097 are.
bool HasAdvanced(const MVSliceUnit& unit) {
  return unit.payload.progress().downloaded > unit.rangeStart;
}
}  // namespace

// The entries are tried in this order and only the first one found is handled. An address means
// that a connection stands, so a switch ends as a success here; onDownloadError() ends it as a
// failure.
void CMVGeneralLoadController::onConnection(MVSliceUnit& unit, MVMessage& message) {
  if (std::string address; message.findString("connect_ip", &address)) {
    kSliceLog.report(LOG_INFO, playerId(), "===>[%d][%" PRId64 "] Connect IP: %s", playerId(),
                     unit.sessionId.load(), address.c_str());
    reportAddress(address);
    endSwitch(unit, true);
  } else if (message.contains("new_connection")) {
    notifyInfo(MV_INFO_NEW_CONNECTION);
  } else if (message.contains("chunk_file_size")) {
    mListener.notify(message);
  }
}

// A transfer may end before the slice is whole. The tests ask in turn whether all bytes are there,
// the time is used up, or nothing was gained. What is left has made progress, and the slice goes
// back to waiting so that checkDownload() can ask for the rest. Without a known size a slice can't
// count as complete here.
void CMVGeneralLoadController::onDownloadEnd(const MVSliceRef& unit, MVMessage& message) {
  if (IsStale(__func__, message, *unit)) return;
  if (unit->status != MVSliceUnit::kDownloading) {
    return kSliceLog.log(LOG_INFO,
                         "onDownloadEnd wrong state message, discard it. CurSessionId(%" PRId64
                         "), current state(%d), pending(%d)",
                         unit->sessionId.load(), mState, mPendingFlags);
  }
  const SlicePayload::Progress progress = unit->payload.progress();
  kSliceLog.log(LOG_INFO, "head->download_size(%" PRId64 "), head->file_size(%" PRId64 ")",
                progress.downloaded, progress.size);
  if (progress.sized && progress.downloaded >= progress.size)
    return onDownloadComplete(unit, message);
  if (unit->isOutOfTime(mv_steady_us())) {
    onDownloadTimeout(unit, message);
    return kSliceLog.log(LOG_INFO, "Download Timeout end");
  }
  if (!HasAdvanced(*unit)) {
    // Asking again at once would bring the same nothing, for ever.
    message.setInt32("error_code", MVERR_OPERATION);
    return onDownloadError(unit, message);
  }
  recycleHandle(*unit);
  unit->status = MVSliceUnit::kWaiting;
  clearP2pSwitchToCdn();
  mRetries = {};
  mState = kWorking;
}

// The reader gets what has arrived, and the client hears that it wasn't all.
void CMVGeneralLoadController::onDownloadTimeout(const MVSliceRef& unit, const MVMessage& message) {
  if (IsStale(__func__, message, *unit)) return;
  if (unit->status != MVSliceUnit::kDownloading) {
    return kSliceLog.log(LOG_INFO,
                         "onDownloadTimeout wrong state, discard it. state(%d), pending(%d)",
                         mState, mPendingFlags);
  }
  // This sets the session number to 0, so reports of the old session that still come in are stale
  // from here on. It must follow the test above, which compares with that number.
  recycleHandle(*unit);
  const SlicePayload::Progress progress = unit->payload.progress();
  unit->timedOut = !progress.isWhole();
  kSliceLog.report(LOG_INFO, playerId(),
                   "onDownloadTimeout (%d, %d, %" PRId64 ", %" PRId64 ", %" PRId64 ")",
                   unit->sliceId, unit->timedOut.load(), progress.downloaded,
                   unit->readPosition.load(), progress.size);
  onDownloadComplete(unit, message);
}

void CMVGeneralLoadController::onDownloadHttpReqTimeout(const MVSliceRef& unit,
                                                        const MVMessage& message) {
  if (SessionOf(message, *unit) != unit->sessionId) {
    return kSliceLog.log(LOG_INFO,
                         "onDownloadHttpReqTimeout, wrong session message, Cur(%" PRId64
                         "), Msg(%" PRId64 ")",
                         unit->sessionId.load(), SessionOf(message, *unit));
  }
  if (unit->status != MVSliceUnit::kDownloading) {
    return kSliceLog.log(LOG_INFO, "onDownloadHttpReqTimeout, wrong state, state(%d), pending(%d)",
                         mState, mPendingFlags);
  }
  onDownloadError(unit, message);
}

// Settles a failed transfer: the slice is asked for again, passed over, or failed, which pends the
// controller. mayRetry() and mayPassOver() count as they answer, so the order of the branches
// matters, and mayRetry() runs at most once per failure.
void CMVGeneralLoadController::onDownloadError(const MVSliceRef& unit, const MVMessage& message) {
  if (unit->status != MVSliceUnit::kDownloading) {
    return kSliceLog.log(LOG_INFO,
                         "onDownloadError wrong state, discard it. state(%d), pending(%d)", mState,
                         mPendingFlags);
  }
  if (IsStale(__func__, message, *unit)) return;
  const int64_t sessionId = unit->sessionId;
  MVMessage detail;
  void* handle = nullptr;
  message.findPointer("handle", &handle);
  if (const MVSessionRef session = mTaskManager.getDownloadSession(handle)) {
    session->stop();  // after a time-out it still runs
    detail.setInt32("sub_error_code", session->errorDetail());
  }
  endSwitch(*unit, false);
  notifyInfo(MV_INFO_DOWNLOAD_FAILED);

  const int32_t error = message.int32Or("error_code", 0);
  if (error == MVERR_COMPLETE_TIMEOUT) extendCompleteTimeout(*unit);
  if (IsRetryable(error)) {
    mayRetry(*unit, error) ? retry(unit, error, message) : failSlice(*unit, MVERR_HTTP_TIMEOUT);
  } else if (error == MVERR_TOO_MANY_REDIRECTS && !std::exchange(mHttps, true)) {
    // Taken only while mHttps was unset, so a second overflow of redirects goes on to the branches
    // below. This try isn't counted in mRetries.
    mState = kWorking;
    unit->status = MVSliceUnit::kWaiting;
  } else if (mv_is_passing_answer(error, true) && mayRetry(*unit, error)) {
    retry(unit, error, message);
  } else if (mayPassOver(error)) {
    onDownloadComplete(unit, message);
  } else if (mv_is_passing_answer(error, false)) {
    failSlice(*unit, MVERR_HTTP_TIMEOUT);  // as when the line is down
  } else {
    failSlice(*unit, error, std::move(detail));
  }

  // Comes last, because retry() and onDownloadTimeout() still need the session number. Where the
  // slice was completed, the number is 0 already and this does nothing.
  recycleHandle(*unit);
  mIsDownloadError = true;
  kSliceLog.log(LOG_INFO, "hhhh debug, mIsDownloadError = 1");
  kSliceLog.report(LOG_INFO, playerId(),
                   "===> Download Error[%" PRId64
                   "]: %d, retry: %d, chunk_id: %d, chunk_status: %d",
                   sessionId, error, mState == kWorking, unit->sliceId, unit->status.load());
}

// Each try may take longer, and at last as long as it needs.
void CMVGeneralLoadController::extendCompleteTimeout(MVSliceUnit& unit) {
  // 0 stands for no limit and stays so. With a start of 10, a step of 5 and a maximum of 15, the
  // first failure leads to 15 and the second to 20, which is over, so to 0.
  if (unit.completeTimeout <= 0) return;
  mContext->players->countErrorEvent(playerId());
  const int32_t seconds = unit.completeTimeout + mTimeouts.completeInc;
  unit.completeTimeout = seconds > mTimeouts.completeMax ? 0 : seconds;
}

// Counts the failure. When the proxy has had all its tries, the content server gets its own.
bool CMVGeneralLoadController::mayRetry(const MVSliceUnit& unit, int32_t error) {
  // A try that brought bytes starts the count and the pause afresh, so only failures in a row
  // without any gain use up the retries.
  if (HasAdvanced(unit)) mRetries = {};
  const bool tooLate = mRetries.pause.isVain();
  if (tooLate) {
    const std::chrono::milliseconds limit = MVRetryPause::kLongestOutage;
    kSliceLog.report(LOG_INFO, playerId(),
                     "retry timeout, too late to receivero data, totalRetryTimeout(%" PRId64 ")",
                     int64_t{limit.count()});
  }
  if (!mv_is_passing_failure(error) && !mv_is_passing_answer(error, false))
    ++mRetries.uselessAnswers;
  // The count is compared before it grows: with mRetryTimes 3 the first three failures see 0, 1
  // and 2 and may be retried, the fourth sees 3 and may not. It grows in any case, as it stands
  // left of the ||.
  const bool tooOften = mRetries.count++ >= mRetryTimes ||
                        mRetries.uselessAnswers >= MVRetryPause::kMostUselessAnswers;
  if (tooOften)
    kSliceLog.report(LOG_INFO, playerId(), "all ip have been tried, retryTimes(%d)", mRetryTimes);
  if (!tooLate && !tooOften) {
    mRetries.pause.begin();
    return true;
  }

  // The tries are used up. The reset gives a full count to the content server, or to the next
  // slice when this one fails.
  mRetries = {};
  // Set already, it means that there is no way around the proxy in this URL.
  if (!UsesProxy(unit) || mP2pSwitchToCdn.exchange(true)) return false;
  // After errors other than a failed connection or host lookup, the content server's first failure
  // is retried and its second is not.
  if (error != MVERR_CONNECT && error != kUnknownHost) mRetryTimes = 1;
  return true;
}

// A server may have lost a slice for good, and the film goes on behind it. But one that has lost
// the whole film is soon told.
bool CMVGeneralLoadController::mayPassOver(int32_t error) {
  const bool isMissing = error == mv_error_tag("H404") || error == MVERR_HTTP_OTHER_4XX;
  if (!isMissing || mMissingSlices == kMostMissingSlices) return false;
  ++mMissingSlices;
  mRetries.uselessAnswers = MVRetryPause::kMostUselessAnswers;  // the next one isn't asked for long
  return true;
}

void CMVGeneralLoadController::retry(const MVSliceRef& unit, int32_t error,
                                     const MVMessage& message) {
  setP2pSwitchToCdn(unit->downloadUrl.get(), error);
  if (UsesProxy(*unit) && unit->proxyRestarted) {
    mP2pSwitchToCdn = true;
    mP2pEnabled = false;
  }
  mTaskManager.resetHandle(unit->sessionId);
  mTaskManager.setParameter(unit->sessionId, DL_ENABLE_IPV6_INT, 1);
  // There is no time for another try, so the slice ends with what it has. onDownloadTimeout() sets
  // state and status itself, which the two lines below would overwrite.
  if (unit->isOutOfTime(mv_steady_us())) return onDownloadTimeout(unit, message);
  mState = kWorking;
  unit->status = MVSliceUnit::kWaiting;
}

// Pends the controller and leaves the slice in mTasks as failed, where findWaitingTask() passes it
// by. `entries` may bring details of the error, which go out with the notice.
void CMVGeneralLoadController::failSlice(MVSliceUnit& unit, int32_t error, MVMessage entries) {
  mState = kPending;
  unit.status = MVSliceUnit::kFailed;
  entries.setInt32("error_code", error);
  notify(MV_NOTICE_SLICE_ERROR, std::move(entries));
}

// Ends a slice, also one that is short or came from disk. The order counts: store() and the report
// come before the bytes are freed, and the unit is marked as finished before it leaves mTasks.
void CMVGeneralLoadController::onDownloadComplete(const MVSliceRef& unit,
                                                  const MVMessage& message) {
  recycleHandle(*unit);
  const bool external = message.int32Or("load from external", 0) == 1;
  const SlicePayload::Progress progress = unit->payload.progress();
  if (!progress.isWhole()) unit->payload.endEarly();
  const int64_t elapsedUs = external ? 0 : mv_steady_us() - unit->firstStartUs;
  mMeter.addTime(elapsedUs);
  if (!external) store(*unit);
  if (progress.isWhole()) mMissingSlices = 0;
  // A short slice keeps mRetries, and with it the mark that mayPassOver() has set for the next
  // one.
  if (!external && progress.isWhole()) mRetries = {};
  reportComplete(*unit, message, external, elapsedUs);
  if (mCachedDurationUpdate && !external && progress.isWhole()) requestScan(*unit);

  unit->status = MVSliceUnit::kFinished;
  {
    const std::scoped_lock lock(mTaskLock);
    mLastUnit = unit;
  }
  mState = kWorking;
  // A slice bound for memory is done with here. One bound for disk keeps its place in mTasks until
  // bringBack() fetches it, which also takes its bytes off mDataSizeLoadExt again.
  if (unit->cacheFlag == MVSliceUnit::kMemory) return removeTask(unit);
  mDataSizeLoadExt += progress.downloaded;
  kSliceLog.log(LOG_INFO, "download complete: %" PRId64 ", chunk_id(%d), free_payload(%p)",
                mDataSizeLoadExt.load(), unit->sliceId, unit->payload.address());
  // A short slice keeps its bytes, as bringBack() will not look for them on disk.
  if (progress.isWhole()) unit->payload.freeBytes();
}

void CMVGeneralLoadController::reportComplete(const MVSliceUnit& unit, const MVMessage& cause,
                                              bool external, int64_t elapsedUs) {
  const double elapsedMs = static_cast<double>(elapsedUs) / kUsPerMs;
  const int32_t queued = mQueue.chunkCount();
  kSliceLog.report(LOG_INFO, playerId(),
                   "report download complete msg, consumed(%0.2f), chunkid(%d), msgcode(%d), "
                   "payload(%p), cache queue size(%d), ext(%d), timeout(%d)",
                   elapsedMs, unit.sliceId, cause.msgCode, unit.payload.address(), queued, external,
                   unit.timedOut.load());
  MVMessage entries;
  entries.setInt32("playlist slice id", unit.sliceId);
  // A load from disk has an elapsed time of 0 and so no speed; -1 says so.
  entries.setDouble("download_speed",
                    external ? -1 : KbitPerSecond(unit.payload.progress().downloaded, elapsedUs));
  entries.setInt32("force report", 1);
  entries.setInt32("dl_timeout", unit.timedOut);
  entries.setDouble("download time", elapsedMs);
  entries.setInt32("cache queue size", queued);
  notify(MV_NOTICE_COMPLETE, std::move(entries));
}

int32_t CMVGeneralLoadController::doTimeoutDownload(MVMessage& message) {
  const MVSliceRef head = headTask();
  if (!head) return -1;
  const int32_t sliceId = message.int32Or("action for slice id", -1);
  // Both ids may be -1, the default of a message and of a slice without one; the first test keeps
  // these from matching.
  if (sliceId < 0 || sliceId != head->sliceId) {
    kSliceLog.log(LOG_INFO, "doTimeoutDownload id not match, current(%d), config(%d)",
                  head->sliceId, sliceId);
    return -1;
  }
  if (mState != kAwaitingHandle)
    kSliceLog.log(LOG_INFO, "doTimeoutDownload state wrong, state(%d)", mState);
  message.setInt64("session", head->sessionId);
  onDownloadTimeout(head, message);
  return 0;
}

// exchange() hands the number to one caller only, so a second call, as after a time-out within
// onDownloadError(), does nothing.
void CMVGeneralLoadController::recycleHandle(MVSliceUnit& unit) {
  if (const int64_t sessionId = unit.sessionId.exchange(0))
    mTaskManager.recycleDownloadHandleBySessionId(sessionId);
}
