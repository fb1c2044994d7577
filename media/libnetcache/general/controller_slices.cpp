// CMVGeneralLoadController: taking slices, and choosing which is loaded next and where to.

#include <algorithm>
#include <utility>

#include "media/libnetcache/general/controller_log.h"
#include "media/libnetcache/general/mv_general_load_controller.h"
#include "media/libnetcache/url/file_id.h"
#include "media/libnetcache/url/mv_scheme_parser.h"
#include "media/libnetcache/url/url_rewrites.h"
#include "media/m3u/playlist_url.h"

namespace {
constexpr int32_t kHighestQuality = 5;
constexpr int64_t kMiB = 1 << 20;
}  // namespace

// One message may carry settings, a new slice, a cancellation and a command at once; each part is
// taken on its own, and an absent one changes nothing.
void CMVGeneralLoadController::config(const MVMessage& parameters) {
  // Settings first: the worker may start the slice at once.
  takeSettings(parameters);
  if (std::string text; parameters.findString("append_new_url", &text))
    appendSlice(text, parameters);
  if (int32_t sliceId = 0; parameters.findInt32("action for slice id", &sliceId) &&
                           parameters.int32Or("cancel download", 0) == 1) {
    MVMessage entries;
    entries.setInt32("action for slice id", sliceId);
    post(MV_SLICE_CANCEL, std::move(entries));
  }
  runCommand(parameters);
}

void CMVGeneralLoadController::takeSettings(const MVMessage& parameters) {
  int32_t value = 0;
  // Values outside 0 to 5 are ignored, so after a 6 mHd stays as it was.
  if (parameters.findInt32("hd", &value) && value >= 0 && value <= kHighestQuality) mHd = value;
  // A message with both speed entries posts twice; by the second post both values are set.
  if (parameters.findInt32("limit_speed_type", &value)) {
    mLimitSpeedType = value;
    post(MV_SLICE_CONFIG_SPEED);
  }
  if (parameters.findInt32("limit_speed", &value)) {
    mLimitSpeed = value;
    post(MV_SLICE_CONFIG_SPEED);
  }
  if (parameters.findInt32("is_live", &value) && value >= 0) mIsLive = value != 0;
  if (parameters.findInt32("playerid", &value)) mPlayerId = value;
  // The first size of 0 or more stays; later ones are ignored.
  if (int64_t size = 0; mPreloadSize < 0 && parameters.findInt64("preload_size", &size))
    mPreloadSize = size;
}

void CMVGeneralLoadController::runCommand(const MVMessage& command) {
  // Codes that aren't listed do nothing, so config() can pass on every message.
  switch (command.msgCode) {
    case MV_CMD_RESUME:
      resume();
      return;
    case MV_CMD_ABORT:
      return post(MV_SLICE_ABORT);
    case MV_CMD_SWITCH_IP:
      return switchAddress(command);
    case MV_CMD_SWITCH_TO_P2P:
      return switchToProxy(command);
    case MV_CMD_STREAM_TYPE:
      return setStreamType(command.stringOr("streamtypecode"));
    case MV_CMD_MAX_TASK_NUM: {
      MVMessage entries;
      entries.setInt32("max_task_num", command.int32Or("max_task_num", 1));
      return post(MV_SLICE_MAX_TASK_NUM, std::move(entries));
    }
    case MV_CMD_REPORT_URLS:
      return mTaskManager.reportSessionUrls();
    case MV_CMD_SWITCH_DOMAIN:
      if (std::string domain; command.findString("switchDomainName", &domain)) {
        kSliceLog.log(LOG_INFO, "controller config switchDomainName: %s", domain.c_str());
        // appendSlice() reads this for each new slice; it is not applied here to those already in
        // mTasks.
        mDomainNameAfterNetChanged.set(std::move(domain));
      }
      return;
  }
}

// Fills the unit completely before it goes into mTasks, since other threads may read it from then
// on. A text that the parser doesn't accept is taken as the URL itself.
void CMVGeneralLoadController::appendSlice(const std::string& text, const MVMessage& parameters) {
  const auto unit = std::make_shared<MVSliceUnit>();
  const MVSchemeParser parser(text);
  std::string url = parser.isValid() ? parser.realUrl() : text;
  unit->isLocal = hasLocalContentSentinel(url);
  if (const std::string domain = mDomainNameAfterNetChanged.get();
      !domain.empty() && !unit->isLocal)
    url = replaceUrlDomain(url, domain);

  unit->url.set(url);
  mContext->parsers->parse(url, &unit->fileId);
  unit->vidKey = mv_vid_key(url);
  if (url.find("vid=") == url.npos) mNoVid = true;
  unit->payload.expect(parameters.int32Or("chunk_size", 0));
  unit->sliceId = parameters.int32Or("append_new_url_chunkid", -1);
  unit->gearIndex = parameters.int32Or("slice_gear_index", -1);
  // Seconds become milliseconds: 15 gives 15000. The 64-bit factor keeps a large value, such as
  // 3000000, from overflowing.
  unit->downloadTimeoutMs = int64_t{1000} * parameters.int32Or("download timeout", 0);
  unit->completeTimeout = mTimeouts.completeInit;
  kSliceLog.report(LOG_INFO, playerId(),
                   "CMVGeneralLoadController append new url, sliceid: %d, vid:%s, fileid:%s, gear "
                   "index:%d, url: %s, timeout: %" PRId64,
                   unit->sliceId, unit->vidKey.c_str(), unit->fileId.c_str(), unit->gearIndex,
                   url.c_str(), unit->downloadTimeoutMs);

  if (mHost.get().empty()) learnHost(url);
  {
    const std::scoped_lock lock(mTaskLock);
    mTasks.push_back(unit);
  }
  post(MV_SLICE_ADDED);
}

// Called while no host is known, thus as a rule for the first slice. The name comes from the URL
// without the proxy, unless a new domain was set, and is kept even when no address list is fetched
// below.
void CMVGeneralLoadController::learnHost(const std::string& url) {
  const bool isProxyUrl = mv_get_url_type(url) == MV_URL_P2P;
  const std::string cdnUrl = aroundProxy(url);
  std::string host = mDomainNameAfterNetChanged.get();
  if (host.empty()) host = mv_url_split(cdnUrl).host;
  mHost.set(host);
  if (hasLocalContentSentinel(cdnUrl) || !mActionsClient) return;
  std::string proxyIps;
  mHttpDnsList.set(mActionsClient->GetIpStrategyList(url, host, &proxyIps, isProxyUrl));
  mProxyIps.set(std::move(proxyIps));
}

// Takes the first waiting slice, finds room for it, and tries the disk cache before it starts a
// transfer. Without a waiting slice or room it pends the controller.
void CMVGeneralLoadController::checkDownload() {
  // The end of a transfer sets the controller working, also after an abort.
  const MVSliceRef unit = mPendingFlags & kAborted ? nullptr : findWaitingTask();
  if (!unit) {
    kSliceLog.log(LOG_INFO, "Find no waiting task, pending controller");
    mState = kPending;
    return;
  }
  // A slice that the reader's queue holds already has its room.
  if (!unit->payload.progress().allocated && !unit->inMemoryQueue) {
    // A full disk shows in mState, not in the result, which is kExternal in that case too.
    const MVSliceUnit::CacheFlag room = checkMemory(unit->sliceId);
    if (mState == kPending)
      return kSliceLog.log(LOG_INFO, "Find no available memory space, pending controller");
    // A slice that findWaitingTask() has already bound for disk stays so, even if memory has room
    // by now.
    if (unit->cacheFlag == MVSliceUnit::kMemory) unit->cacheFlag = room;
  }
  kSliceLog.log(LOG_INFO,
                "pick one unit, chunk_id(%d), cache_flag(%d), download_status(%d), "
                "load_queu_size(%zu)",
                unit->sliceId, unit->cacheFlag.load(), unit->status.load(), tasks().size());
  if (loadDataFromExtCache(unit) != 0) startDownload(unit);
}

// Behind a slice that goes to disk all others do, or they would overtake it.
MVSliceRef CMVGeneralLoadController::findWaitingTask() {
  MVSliceUnit::CacheFlag before = MVSliceUnit::kMemory;
  for (const MVSliceRef& unit : tasks()) {
    if (unit->status == MVSliceUnit::kWaiting) {
      // The flag of the slice just ahead decides: behind slice 10, bound for disk, slice 11 goes
      // there too, while a slice at the head starts with memory, which checkMemory() may still
      // change.
      unit->cacheFlag = before;
      return unit;
    }
    kSliceLog.log(LOG_INFO, "findWaitingTask: chunk_id: %d, status: %d", unit->sliceId,
                  unit->status.load());
    before = unit->cacheFlag;
  }
  return nullptr;
}

// Pends the controller when the disk has no room either.
MVSliceUnit::CacheFlag CMVGeneralLoadController::checkMemory(int32_t sliceId) {
  MVMessage query;
  query.setInt32("max_buffer_size_mb", 0);
  // This entry goes in as a slice id and comes back as the megabytes held ahead of that slice.
  query.setInt32("cur_buffer_size_mb_before_chunk", sliceId);
  mQueue.getInfo(query);
  const int32_t limitMb = query.int32Or("max_buffer_size_mb", 0);
  const int32_t heldMb = query.int32Or("cur_buffer_size_mb_before_chunk", 0);
  kSliceLog.log(LOG_INFO, "check buffer[%d]: max(%d)MB, curent(%d)MB", sliceId, limitMb, heldMb);
  // With a limit of 0 nothing would ever be read, and so no room be made.
  if (heldMb < std::max(limitMb, 1)) return MVSliceUnit::kMemory;

  const int32_t aheadMb = mContext->config.getInt32("fast_mode_extarnal_size_mb", 0);
  const int32_t diskMb = mContext->config.getInt32("external_cache_size_mb", 0);
  kSliceLog.log(LOG_INFO, "mDataSizeLoadExt: %" PRId64 ", config size: %d, total size: %d",
                mDataSizeLoadExt.load(), aheadMb, diskMb);
  // With settings of 100 and 150 the limit is min(100, 75), so 75 MiB or 78643200 bytes. When
  // either setting is absent the limit is 0 and the controller pends at once.
  if (mDataSizeLoadExt >= std::min(aheadMb, diskMb / 2) * kMiB) {
    MVMessage check;
    check.setInt32("check_buffer", 1);
    mQueue.config(check);
    mState = kPending;
  }
  return MVSliceUnit::kExternal;
}

// The reader has finished a slice, so the first one that its queue lacks may take the room.
void CMVGeneralLoadController::doAppendDataToMemQueue() {
  const std::deque<MVSliceRef> units = tasks();
  const auto next =
      std::ranges::find_if(units, [](const MVSliceRef& unit) { return !unit->inMemoryQueue; });
  if (next != units.end()) {
    MVSliceUnit& unit = **next;
    kSliceLog.log(LOG_INFO,
                  "doAppendDataToMemQueue: head unit: chunk_id(%d), cache_flag(%d), "
                  "download_status(%d), payload(%p)",
                  unit.sliceId, unit.cacheFlag.load(), unit.status.load(), unit.payload.address());
    if (unit.cacheFlag == MVSliceUnit::kExternal) bringBack(*next);
  }
  // Runs also when no slice was brought back, because the room that the reader made may serve a
  // waiting one.
  leavePending();
}

void CMVGeneralLoadController::bringBack(const MVSliceRef& unit) {
  if (unit->status != MVSliceUnit::kFinished) {
    // The slice isn't finished: from now on its bytes are meant for memory, and the reader's queue
    // gets the unit while it fills. onDownloadComplete() then drops it from mTasks.
    unit->cacheFlag = MVSliceUnit::kMemory;
    return queueParcel(unit);
  }
  // One that ended early was not stored, and has kept its bytes.
  const SlicePayload::Progress progress = unit->payload.progress();
  CacheAssert(!progress.allocated || progress.endedEarly, "doAppendDataToMemQueue");
  mDataSizeLoadExt -= progress.downloaded;
  if (!progress.endedEarly && loadDataFromExtCache(unit) != 0) {
    kSliceLog.log(LOG_INFO, "State error, cannot load data from external cache, chunkid(%d)",
                  unit->sliceId);
    // Back to the start: the slice stays in mTasks without its bytes or start time, and
    // checkDownload() can load it anew.
    unit->payload.clear();
    unit->firstStartUs = 0;
    unit->status = MVSliceUnit::kWaiting;
    return;
  }
  removeTask(unit);
  kSliceLog.log(LOG_INFO, "doAppendDataToMemQueue: %" PRId64, mDataSizeLoadExt.load());
  queueParcel(unit);
}

void CMVGeneralLoadController::queueParcel(const MVSliceRef& unit) {
  // The parcel holds the shared unit itself, so the queue can see bytes that arrive later.
  MVMessage parcel;
  parcel.setObject("new_chunk_parcel", unit);
  mQueue.config(parcel);
}

std::deque<MVSliceRef> CMVGeneralLoadController::tasks() const {
  const std::scoped_lock lock(mTaskLock);
  // A copy made under the lock, so callers can walk it without holding mTaskLock; the shared
  // references keep the units alive even if they are removed meanwhile.
  return mTasks;
}

MVSliceRef CMVGeneralLoadController::headTask() const {
  const std::scoped_lock lock(mTaskLock);
  return mTasks.empty() ? nullptr : mTasks.front();
}

void CMVGeneralLoadController::removeTask(const MVSliceRef& unit) {
  const std::scoped_lock lock(mTaskLock);
  // Does nothing when the unit is no longer in the list.
  std::erase(mTasks, unit);
}
