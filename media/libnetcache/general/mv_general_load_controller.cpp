// CMVGeneralLoadController: its life, its worker and its answers to queries.

#include "media/libnetcache/general/mv_general_load_controller.h"

#include <algorithm>
#include <utility>

#include "media/libnetcache/general/controller_log.h"
#include "media/libnetcache/tools/mv_error.h"

namespace {
// Values of "preload_ret".
enum PreloadResult : int32_t { kPreloadUnfinished = 3, kPreloadReached = 5, kNoPreload = 6 };

// The wanted size must be exceeded: with 1000 wanted, 1000 loaded is still unfinished and 1001 is
// reached. A wanted size of 0 or less means that no preload was asked for.
PreloadResult PreloadResultOf(int64_t wanted, int64_t loaded) {
  if (wanted < 1) return kNoPreload;
  return wanted < loaded ? kPreloadReached : kPreloadUnfinished;
}

void LogTeardownStep(int32_t step) {
  kSliceLog.log(LOG_INFO, "~CMVGeneralLoadController LINE:%d", step);
}
}  // namespace

// `context` has been moved into the base class by the time the members are built, so they read the
// settings through `mContext`.
CMVGeneralLoadController::CMVGeneralLoadController(MVCacheContextRef context, int32_t playerId,
                                                   IMVSliceQueue& queue, IMVLoadListener& listener)
    : MVWorkerController(std::move(context)),
      mQueue(queue),
      mListener(listener),
      mPlayerId(playerId),
      mRetryTimes(mContext->config.getInt32("retry_times", 60)),
      mTaskManager(mContext->config) {
  kSliceLog.log(LOG_INFO, "Enter CMVGeneralLoadController, playerid(%d)", playerId);
}

// The order matters: the worker is stopped first, as it uses the handles and the slices, and the
// handles are closed before the slices go. The actions client is detached last, because ending
// sessions may still report to such a client.
CMVGeneralLoadController::~CMVGeneralLoadController() {
  kSliceLog.log(LOG_INFO, "Enter ~CMVGeneralLoadController, playerid(%d)", playerId());
  CMVGeneralLoadController::release();
  LogTeardownStep(137);
  // `onRelease` has done this if the worker ran; for a controller that was never started it
  // happens here.
  mTaskManager.release();
  LogTeardownStep(139);
  mThread.reset();
  LogTeardownStep(141);
  mTasks.clear();
  LogTeardownStep(148);
  if (mActionsClient) mActionsClient->Detach();
  kSliceLog.log(LOG_INFO, "Exit ~CMVGeneralLoadController, playerid(%d)", playerId());
}

int32_t CMVGeneralLoadController::init() {
  kSliceLog.log(LOG_INFO, "%s enter, playerid(%d)", __func__, playerId());
  // Made once, so that another `init` keeps the client that is attached.
  if (!mActionsClient) {
    mActionsClient = mv_make_actions_client();
    mActionsClient->Attach(playerId());
    mActionsClient->NotifyIpStrategy();
  }
  mActionsClient->NotifyIpStrategy();
  mTaskManager.configTaskNumber(mContext->players->taskLimit(playerId()));
  // The player's limit is told to a source only when it changes.
  if (mLimitSpeed <= 0) mLimitSpeed = mContext->players->speedSetting(playerId()).value_or(0);
  // Must come before the worker starts, which uses these values from its first round on.
  readSettings();

  const bool started = startWorker("GeneralCtl1-" + std::to_string(playerId()), [this] {
    kSliceLog.log(LOG_INFO, "enter load thread");
    onRun();
    kSliceLog.log(LOG_INFO, "exit load thread");
  });
  if (!started) {
    kSliceLog.report(LOG_ERROR, playerId(), "create thread failed");
    return MVERR_NOMEM;
  }
  kSliceLog.log(LOG_INFO, "%s eXit, playerid(%d), mDomainNameAfterNetChanged(%s)", __func__,
                playerId(), mDomainNameAfterNetChanged.get().c_str());
  return 0;
}

void CMVGeneralLoadController::readSettings() {
  const MVCacheConfig& settings = mContext->config;
  mUserAgentLine = "User-Agent: " + settings.getString("User-Agent");
  mDomainNameAfterNetChanged.set(settings.getString("Domain-After-Net-Changed"));
  mSpeedLimits = MVSpeedLimits::forQuality(settings, mHd, kSliceLog);
  mMeter.setJitterThresholds(settings.getInt32("jitter_duration_threshold", 10000),
                             settings.getInt32("jitter_low_threshold", 100));
  mCachedDurationUpdate = settings.getInt32("enable_cached_duration_update", 0) != 0;
  mProtoInfoUpload = settings.getInt32("tcp_proto_info_upload_on", 0) != 0;

  // Each pair refers to a member of `mTimeouts`, so the loop writes straight into it. The present
  // value is the default, so a missing key changes nothing.
  const std::pair<const char*, int32_t&> timeouts[] = {
      {"first_packet_timeout", mTimeouts.firstPacket},
      {"data_receive_timeout", mTimeouts.dataReceive},
      {"complete_timeout_init", mTimeouts.completeInit},
      {"complete_timeout_max", mTimeouts.completeMax},
      {"complete_timeout_inc", mTimeouts.completeInc},
  };
  for (const auto& [key, seconds] : timeouts) seconds = settings.getInt32(key, seconds);
}

int32_t CMVGeneralLoadController::release() {
  // The message makes the worker run `onRelease` on its own thread, where the handles and slices
  // are in use.
  stopWorker(MV_SLICE_RELEASE);
  return 0;
}

int32_t CMVGeneralLoadController::resume() {
  post(MV_SLICE_RESUME);
  return 0;
}

void CMVGeneralLoadController::onRun() {
  kSliceLog.log(LOG_INFO, "%s enter, playerid(%d)", __func__, playerId());
  while (!mStop) {
    // While working, the wait lasts no longer than the retry pause and may end without a message.
    // In any other state no download is due, so only a message can wake the worker.
    const MVMessageRef message =
        mState == kWorking ? mMessages.getMessage(mRetries.pause.left()) : mMessages.getMessage();
    if (message) reply(*message, processMsg(*message));
    // Tested again because the message may have ended the loop or changed the state. A message
    // that comes during a pause doesn't cut the pause short.
    if (!mStop && mState == kWorking && mRetries.pause.isOver()) checkDownload();
  }
  kSliceLog.log(LOG_INFO, "%s eXit, playerid(%d)", __func__, playerId());
}

int32_t CMVGeneralLoadController::processMsg(MVMessage& message) {
  const int32_t code = message.msgCode;
  kSliceLog.log(LOG_INFO, "process message(%d) start, state(%d), pending(%d)", code, mState,
                mPendingFlags);
  const int32_t result = dispatch(message);
  kSliceLog.log(LOG_INFO, "process message(%d) end(%d), state(%d), pending(%d)", code, result,
                mState, mPendingFlags);
  return result;
}

int32_t CMVGeneralLoadController::dispatch(MVMessage& message) {
  switch (message.msgCode) {
    case MV_SLICE_CONNECTION:
    case MV_SLICE_DOWNLOAD_END:
    case MV_SLICE_COMPLETE:
    case MV_SLICE_DOWNLOAD_ERROR:
    case MV_SLICE_OUT_OF_TIME:
    case MV_SLICE_REQUEST_TIMEOUT:
      dispatchSessionMessage(message);
      break;
    case MV_NOTICE_JITTER:
      // The session's address is known only here, so it is added before the message goes on to the
      // listener like a slice size.
      message.setString("jitter_event_ip", mConnectIp);
      [[fallthrough]];
    case MV_NOTICE_SLICE_SIZE:
      mListener.notify(message);
      break;
    case MV_SLICE_ADDED:
      // New slices wake a waiting controller, but not one that was aborted.
      leavePending();
      break;
    case MV_SLICE_SPARE:
      // Needs no work of its own: its arrival ends the wait in `onRun`, which then looks for
      // downloads if no pause is left.
      break;
    case MV_SLICE_RELEASE:
      onRelease();
      break;
    case MV_SLICE_RESUME:
      onResume();
      break;
    case MV_SLICE_CONFIG_SPEED:
      applySpeedLimits();
      break;
    case MV_LOAD_SLICE_RESET:
      onResetDownload(message);
      break;
    case MV_LOAD_SLICE_APPEND:
      doAppendDataToMemQueue();
      break;
    case MV_SLICE_ABORT:
      onAbort();
      break;
    case MV_SLICE_SCAN:
      scanExternalStorage(message);
      break;
    case MV_SLICE_MAX_TASK_NUM:
      mTaskManager.configTaskNumber(message.int32Or("max_task_num", 1));
      mState = kWorking;
      break;
    case MV_SLICE_CANCEL:
      // The one case whose own result goes into the reply; the others answer 0.
      return doTimeoutDownload(message);
    default:
      kSliceLog.log(LOG_INFO, "unknown message(%d)", message.msgCode);
  }
  return 0;
}

void CMVGeneralLoadController::dispatchSessionMessage(MVMessage& message) {
  void* handle = nullptr;
  message.findPointer("handle", &handle);
  // The handle serves only as a key here. Messages are queued, so its transfer may have been
  // recycled meanwhile; such a message finds no owner and is dropped. The reference keeps the
  // slice alive while it is handled.
  const MVSliceRef unit = mTaskManager.getOwnerTask(handle);
  if (!unit) return;
  switch (message.msgCode) {
    case MV_SLICE_CONNECTION:
      return onConnection(*unit, message);
    case MV_SLICE_DOWNLOAD_END:
      return onDownloadEnd(unit, message);
    case MV_SLICE_COMPLETE:
      return onDownloadComplete(unit, message);
    case MV_SLICE_DOWNLOAD_ERROR:
      return onDownloadError(unit, message);
    case MV_SLICE_OUT_OF_TIME:
      return onDownloadTimeout(unit, message);
    case MV_SLICE_REQUEST_TIMEOUT:
      return onDownloadHttpReqTimeout(unit, message);
  }
}

void CMVGeneralLoadController::onRelease() {
  kSliceLog.log(LOG_INFO, "Release LoadController. %d", playerId());
  // Comes before the loop, so that no transfer is still writing to a slice while it is stored.
  mTaskManager.release();
  // A reader that keeps up has a slice's last byte, and closes, before we hear of its end.
  for (const MVSliceRef& unit : tasks()) {
    if (unit->status == MVSliceUnit::kDownloading) store(*unit);
  }
  // Last, since `onRun` leaves as soon as this message is done.
  quitLoop();
}

void CMVGeneralLoadController::onResume() {
  // Cleared first, or `leavePending` would see the abort and stay pending.
  mPendingFlags = 0;
  leavePending();
  kSliceLog.report(LOG_INFO, playerId(), "===> Resume download Speed[%d], mState[%d], Pending[%d]",
                   playerId(), mState, mPendingFlags);
}

void CMVGeneralLoadController::onAbort() {
  kSliceLog.report(LOG_INFO, playerId(), "===> abort download[%d]", playerId());
  // Running transfers aren't stopped here; the state only keeps `onRun` from calling
  // `checkDownload`. The flag makes the abort outlast slices that are added later.
  mState = kPending;
  mPendingFlags |= kAborted;
}

void CMVGeneralLoadController::leavePending() {
  if (mState == kPending && !(mPendingFlags & kAborted)) mState = kWorking;
}

// Queues the message for the worker, whereas `notify` calls the listener at once on the calling
// thread.
void CMVGeneralLoadController::post(int32_t code, MVMessage entries) {
  entries.msgCode = code;
  postMsg(std::make_shared<MVMessage>(std::move(entries)));
}

void CMVGeneralLoadController::notify(int32_t code, MVMessage entries) {
  entries.msgCode = code;
  mListener.notify(entries);
}

void CMVGeneralLoadController::notifyInfo(MVInfoCode code, MVMessage entries) {
  entries.setInt32("info_code", code);
  notify(MV_NOTICE_INFO, std::move(entries));
}

int32_t CMVGeneralLoadController::getInfo(MVMessage& query) {
  // Answers are gathered apart and handed to the query at the end, so the query can still be asked
  // what it contains.
  MVMessage answers;
  answers.setDouble("download_speed", mMeter.currentSpeed());
  answers.setDouble("download_avg_speed", mMeter.averageSpeed());
  answers.setInt64("ext_size", mDataSizeLoadExt);
  answers.setString("host_name", mHost.get());
  answers.setInt32("preload_ret", PreloadResultOf(mPreloadSize, mMeter.totalBytes()));
  const auto isIncomplete = [](const MVSliceRef& unit) {
    return unit->status != MVSliceUnit::kFinished;
  };
  answers.setInt32("incomplete_cnt",
                   static_cast<int32_t>(std::ranges::count_if(tasks(), isIncomplete)));
  // The queue is asked only if the caller wants this entry. The 0 put in beforehand stands if the
  // queue doesn't change it.
  if (query.contains("memq_size")) {
    MVMessage memory;
    memory.setInt32("cur_avail_data_size_mb", 0);
    mQueue.getInfo(memory);
    answers.setInt32("memq_size", memory.int32Or("cur_avail_data_size_mb", 0));
  }
  query.fillFrom(answers);
  return 0;
}

int32_t CMVGeneralLoadController::getDownloadStatInfo(MVDownloadStatInfo& info) {
  std::unique_lock lock(mTaskLock);
  const bool idle = mTasks.empty();
  // With no slice left, the last one still gives the address and the times. The lock covers just
  // this choice: the reference keeps the slice alive, and the texts are built without holding up
  // other threads.
  const MVSliceRef unit = idle ? mLastUnit : mTasks.front();
  lock.unlock();
  if (!unit) return -1;

  const std::string url = unit->downloadUrl.get();
  info.urlType = mv_get_url_type(url);
  info.url = url;
  info.ip = unit->candidateIp.get();
  // The labels stay when a value is empty, so "via__x_cache_" means that neither is known.
  info.via = "via_" + unit->via.get() + "_x_cache_" + unit->xCache.get();
  info.connected_ips = mUsedIpsText.get();
  info.httpdns_list = mHttpDnsList.get();
  info.use_local_dns = 0;

  const int64_t startUs = unit->firstStartUs;
  const bool runs = unit->status != MVSliceUnit::kFinished && startUs != 0;
  info.ktime = 0;
  // A started, unfinished slice shows the time since its start. A finished one, or one that hasn't
  // started, shows the stored duration.
  info.cdntime = runs ? mv_steady_us() - startUs : unit->durationUs.load();
  info.income = unit->payload.progress().downloaded;
  info.total = mMeter.totalBytes();
  info.task_num = mTaskManager.getTaskNumber();
  info.download_status = info.task_num > 0;
  // -1 marks a speed that doesn't apply, as opposed to a transfer that stands still at 0.
  info.speed = info.task_num > 0 ? mMeter.currentSpeed() : -1;
  // For 3000000 bytes in 2000000 us this is 1500000 bytes per second. The test for 0 avoids a
  // division without a duration, and the last slice of an empty list gets -1.
  info.avg_speed = info.cdntime != 0 && !idle ? BytesPerSecond(info.income, info.cdntime) : -1;
  info.multi_connection = unit->multi;
  info.complete_timeout = unit->completeTimeout;
  return 0;
}
