// CMVCacheSource: opening and closing, settings, and what its controller reports.

#include "media/libnetcache/source/mv_cache_source.h"

#include <algorithm>
#include <utility>

#include "media/libnetcache/simple/mv_simple_controller.h"
#include "media/libnetcache/source/cache_source_log.h"
#include "media/libnetcache/url/mv_url.h"
#include "media/libnetcache/url/url_list.h"

namespace {
constexpr const CacheLogger& kLog = kCacheSourceLog;
constexpr int32_t kAdImportance = 10;
// With "buffer_control", one block is kept for so many bytes that play in a second.
constexpr int64_t kBytesPerSecondAndBlock = 100000;

// The "result" of MV_INFO_PRELOAD_RESULT.
int32_t ResultOf(MVSessionRecord::Preload state) {
  using enum MVSessionRecord::Preload;
  return state == kRunning ? 3 : state == kReached ? 5 : 6;
}
}  // namespace

// The settings are read through mContext, since the parameter has been moved from. Members are
// initialized in the order of their declaration, so mContext has to be declared before those that
// use it.
CMVCacheSource::CMVCacheSource(MVCacheContextRef context, int32_t id, std::string url)
    : mContext(std::move(context)),
      mId(id),
      mReadTimeMs(mContext->config.getInt32("MVS-Read-Timeout", 200)),
      mRetryLimit(mContext->config.getInt32("Connect-Retry-Times", 4)),
      mBufferControl(mContext->config.getInt32("buffer_control", 0)),
      mSession(*mContext->players, mListener),
      mAttributes{.url = std::move(url)} {
  kLog.log(LOG_INFO, "mBufferControl: %d", mBufferControl);
}

CMVCacheSource::~CMVCacheSource() {
  kLog.log(LOG_INFO, "~CMVCacheSource enter, mId[%d]", mId);
  // Releases the controller while the members that it reports to still exist.
  close();
  kLog.log(LOG_INFO, "~CMVCacheSource exit, mId[%d]", mId);
}

// Hands out shared ownership: a caller can go on using the opening after close() has dropped it,
// and learns of that from its closed flag.
CMVCacheSource::OpeningRef CMVCacheSource::opening() const {
  const std::scoped_lock lock(mLock);
  return mOpening;
}

CMVCacheSource::Attributes CMVCacheSource::attributes() const {
  const std::scoped_lock lock(mLock);
  return mAttributes;
}

void CMVCacheSource::setListener(MVRefPtr<IMVCacheListener> listener) {
  mListener.set(std::move(listener));
}

void CMVCacheSource::setInterruptCB(MVInterruptCB callback) {
  const std::scoped_lock lock(mLock);
  mInterruptCB = callback;
}

// Opening a source that is already open keeps its queue and controller, and only passes on new
// limits and the preload result.
int32_t CMVCacheSource::open(bool preload) {
  std::unique_lock life(mLifeLock);
  std::unique_lock lock(mLock);
  life.unlock();  // no earlier controller is left, and mLock keeps the next close out
  const OpeningRef running = mOpening;
  kLog.log(LOG_INFO, "Enter open: preload[%d], mHasOpened[%d], mId[%d]", preload,
           running != nullptr, mId);
  if (running) {
    lock.unlock();
    reopen(*running->controller, preload);
    return 0;
  }
  const int32_t result = startLoading(preload);
  // Without an opening even the queue has failed. If only the controller's init() failed, the
  // opening exists and is still announced below, with the error as the result.
  if (!mOpening) return result;
  // Copied while mLock is held, as config() may replace the URL once it is free.
  const std::string url = mAttributes.url;
  lock.unlock();

  MVMessage entries;
  entries.setInt32("upload current index", mSliceId);
  entries.setInt32("isCDN", mv_get_url_type(url));
  entries.setString("upload cdn url", splitUrls(url).front());
  mListener.sendInfo(MV_INFO_OPENED, std::move(entries));
  return result;
}

// Needs mLock. Clears what an earlier opening left behind, then builds the new one aside and
// publishes it in mOpening near the end, so a failed queue leaves the source closed.
int32_t CMVCacheSource::startLoading(bool preload) {
  mInterrupted = false;
  mError = mRetryCount = 0;
  mSession.clearTotal();
  auto fresh = std::make_shared<Opening>();
  fresh->queue = mContext->allocQueue(mId, this);

  const int32_t blocks = mContext->config.getInt32("Queue-Max_size", 32);
  MVMessage marks;
  marks.setInt32("high_threshold", blocks);
  // By default, the marks lie at 32 and 16 blocks.
  marks.setInt32("low_threshold", blocks / 2);
  fresh->queue->config(marks);
  if (const int32_t result = fresh->queue->initQueue(0); result < 0) {
    kLog.log(LOG_ERROR, "init queue failed, %d", result);
    return result;
  }

  // Has to come before controllerSettings(), which passes the flag on.
  if (mAttributes.url.find("ts_seg_no") != std::string::npos) mAttributes.isHls = 1;
  fresh->controller =
      std::make_unique<CMVSimpleController>(mContext, mPlayerId, *this, *fresh->queue);
  // The controller gets its URL, file ID and known size before init() starts it.
  fresh->controller->config(controllerSettings(preload));
  const int32_t result = fresh->controller->init();
  // Published even when init() has failed, so that close() finds the controller and releases it.
  mOpening = std::move(fresh);
  if (result == 0) return 0;
  kLog.log(LOG_ERROR, "load ctroller init failed, ret[%d]", result);
  // Nobody would ever tell the size.
  return mError = MVERR_IO;
}

// Needs mLock, as it reads the attributes directly. These are the values that config() collected
// before there was a controller to take them.
MVMessage CMVCacheSource::controllerSettings(bool preload) const {
  MVMessage settings;
  settings.setString("url", mAttributes.url);
  settings.setString("fileid", mAttributes.fileId);
  settings.setInt32("importent_level", mAttributes.ads == 1 ? kAdImportance : 1);
  settings.setInt32("limit_speed_type", preload);
  settings.setInt32("hd", mAttributes.hd);
  // A size learned in an earlier opening is still here, as close() doesn't clear it.
  settings.setInt64("file_size", mSize);
  settings.setInt64("preload_size", mAttributes.preloadSize);
  settings.setInt32("first_slice", mAttributes.firstSlice);
  settings.setInt32("is_hls", mAttributes.isHls);
  settings.setInt32("dl_timeout", mAttributes.dlTimeout);
  settings.setInt32("sliceid", mSliceId);
  settings.setInt32("ads", mAttributes.ads);
  return settings;
}

// A player takes over what was opened ahead of it.
void CMVCacheSource::reopen(IMVLoadController& controller, bool preload) {
  // attributes() locks mLock itself, which is why open() releases it before calling this.
  const Attributes known = attributes();
  if (mPlayerId >= 0) {
    MVMessage limits;
    limits.setInt32("limit_speed_type", preload);
    limits.setInt64("preload_size", known.preloadSize);
    controller.config(limits);
  }
  // The result is of use only to a real player, so nothing is sent while the source has had none
  // but the preload ID.
  if (!known.playerIdAssigned) return;
  MVMessage entries;
  entries.setInt32("result", ResultOf(mSession.preloadState()));
  mListener.sendInfo(MV_INFO_PRELOAD_RESULT, std::move(entries));
}

// Can be called again: the second call finds no opening and has nothing to release. mLifeLock is
// held until the controller is released, which keeps open() from starting another beside it.
void CMVCacheSource::close() {
  std::unique_lock life(mLifeLock);
  std::unique_lock lock(mLock);
  const OpeningRef open = std::exchange(mOpening, nullptr);
  kLog.log(LOG_INFO, "close enter, hasOpen[%d], mId[%d]", open != nullptr, mId);
  // Set and signalled under mLock, so that a getSize() about to wait can't miss it.
  mInterrupted = true;
  mSizeSettled.signalAll();
  // The controller's notices take mLock in onError() and onFileSize(), so holding it during
  // release() could block both sides.
  lock.unlock();

  MVDownloadStatInfo info;
  // The figures are fetched while the controller is still running, but reported only after both
  // locks are free.
  const bool hasInfo = open && mSession.getDownloadStatInfo(open->controller.get(), info) == 0;
  if (open) {
    // Tells a read that still holds this opening to stop using the queue.
    open->closed = true;
    open->controller->release();
  }
  life.unlock();

  if (hasInfo) mv_report_closing(mListener, mPlayerId, info);
  kLog.log(LOG_INFO, "close success");
}

// Unlike close(), this leaves the opening in place and asks the controller by message to abort.
// The next startLoading() clears the flag.
void CMVCacheSource::interrupt() {
  const std::scoped_lock lock(mLock);
  mInterrupted = true;
  mSizeSettled.signalAll();
  if (mOpening) mOpening->controller->postMsg(MVMessage::create(MV_LOAD_ABORT));
}

int32_t CMVCacheSource::getDownloadStatInfo(MVDownloadStatInfo& info) {
  const OpeningRef open = opening();
  return mSession.getDownloadStatInfo(open ? open->controller.get() : nullptr, info);
}

int32_t CMVCacheSource::getInfo(MVMessage& query) {
  const std::scoped_lock lock(mLock);
  MVMessage answers;
  answers.setInt32("playerid", mPlayerId);
  answers.setString("fileid", mAttributes.fileId);
  answers.setInt32("sliceid", mSliceId);
  answers.setInt32("is_running", mOpening != nullptr);
  answers.setInt64("preload_size", mAttributes.preloadSize);
  // The source gives its own answers first, then the controller adds to the query. mLock stays
  // held, so close() can't take the controller away in between.
  query.fillFrom(answers);
  if (mOpening) mOpening->controller->getInfo(query);
  return 0;
}

// Before opening, the values only wait in the attributes; afterwards, the controller gets the
// whole message too.
void CMVCacheSource::config(MVMessage& parameters) {
  // The address comes from the session and is added first, so that the controller finds it in the
  // message.
  if (parameters.msgCode == MV_CMD_SWITCH_IP)
    parameters.setString("download_ip", mSession.downloadIp());
  const std::scoped_lock lock(mLock);
  takeAttributes(parameters);
  if (mOpening) mOpening->controller->config(parameters);
}

void CMVCacheSource::takeAttributes(const MVMessage& parameters) {
  Attributes& own = mAttributes;
  // A real player ID is final; only a source with none or with the preload ID accepts another. A
  // preloaded source can thus pass to a player, but not from one player to the next.
  if (int32_t player = 0; (mPlayerId == MV_PLAYER_NONE || mPlayerId == MV_PLAYER_PRELOAD) &&
                          parameters.findInt32("playerid", &player)) {
    mPlayerId = player;
    // Once true, it stays so.
    own.playerIdAssigned |= player != MV_PLAYER_PRELOAD;
  }
  // Once the preload size is -1, later sizes are ignored and don't reach the session either.
  if (own.preloadSize != -1 && parameters.findInt64("preload_size", &own.preloadSize))
    mSession.setPreloadSize(own.preloadSize);
  if (parameters.findInt32("source_duration", &own.duration))
    kLog.log(LOG_INFO, "duration: %d", own.duration);
  // A missing key keeps the present value, so a message needs to carry only what changes.
  mSliceId = parameters.int32Or("sliceid", mSliceId);
  mLastConfigSpeed = parameters.int32Or("limit_speed", mLastConfigSpeed);
  parameters.findString("url", &own.url);
  parameters.findString("fileid", &own.fileId);
  parameters.findInt32("ads", &own.ads);
  parameters.findInt32("hd", &own.hd);
  parameters.findInt32("is_hls", &own.isHls);
  parameters.findInt32("first_slice", &own.firstSlice);
  parameters.findInt32("dl_timeout", &own.dlTimeout);
}

// Cases that return have dealt with the notice themselves. Those that break have added to it, and
// it goes on to the listener.
void CMVCacheSource::notify(MVMessage& message) {
  switch (message.msgCode) {
    case MV_NOTICE_FILE_SIZE:
      return onFileSize(message.int64Or("file_size", 0));
    case MV_NOTICE_ERROR:
      return onError(message);
    case MV_NOTICE_ADDRESS:
      return mSession.onAddress(mSliceId, message);
    case MV_NOTICE_SESSION:
      // What lies beside the file is looked for there.
      if (message.contains("dl_session_redirect_url")) mListener.notify(message);
      return mSession.onSessionUpdate(mPlayerId, message);
    case MV_NOTICE_CDN_SWITCH:
      kLog.log(LOG_INFO, "MVSource send STATIC_CDN_SWITCH");
      return mListener.sendInfo(MV_INFO_CDN_SWITCH);
    case MV_NOTICE_JITTER:
      return mListener.sendInfo(MV_INFO_JITTER, message);
    case MV_NOTICE_BUFFER_FULL:
      message.setInt32("source_id", mId);
      break;
    case MV_NOTICE_TIMEOUT:
      // Makes read() answer with MVERR_EOF, while the listener sees an ordinary completion with
      // the slice ID.
      mTimedOut = true;
      message.msgCode = MV_NOTICE_COMPLETE;
      [[fallthrough]];
    case MV_NOTICE_COMPLETE:
      message.setInt32("playlist slice id", mSliceId);
      break;
    default:
      kLog.log(LOG_INFO, "Unknown msg, msg code(%d)", message.msgCode);
  }
  mListener.notify(message);
}

void CMVCacheSource::updateSessionInfo(int32_t what, int32_t type, int32_t value,
                                       const std::string& text) {
  mSession.updateSessionInfo(mPlayerId, mSliceId, what, type, value, text);
}

void CMVCacheSource::onFileSize(int64_t size) {
  if (size <= 0) return;
  if (const int64_t known = mSize; known > 0) {
    // A later size can only lower the known one: with 1000 known, 1200 changes nothing and 800
    // becomes the size.
    mSize = std::min(known, size);  // the file ends before the size that its server tells
    return;
  }
  const Attributes known = attributes();
  // The size of an HLS file isn't stored for later use.
  if (!known.isHls) mContext->storage.setFileSize(known.fileId, size);

  const std::scoped_lock lock(mLock);
  if (known.duration > 0 && mBufferControl != 0 && mOpening) {
    // 90,000,000 bytes in 300 s are 300,000 a second and give 3 blocks. At 50,000 a second the
    // division yields 0, which is raised to 1.
    const auto blocks = static_cast<int32_t>(
        std::clamp<int64_t>(size / known.duration / kBytesPerSecondAndBlock, 1, INT32_MAX));
    MVMessage marks;
    marks.setInt32("high_threshold", blocks);
    marks.setInt32("sourcer_buff_size", blocks);
    mOpening->queue->config(marks);
    mOpening->controller->config(marks);
  }
  // Set after the marks, because read() takes nothing from the queue until the size is known.
  mSize = size;
  mSizeSettled.signalAll();
}

void CMVCacheSource::onError(const MVMessage& message) {
  int32_t error = 0;
  if (!message.findInt32("error", &error)) return;
  kLog.report(LOG_ERROR, mPlayerId, "find download error: %d", error);
  mListener.sendSubError(message);
  const std::scoped_lock lock(mLock);
  // Counted before mError is set, so a reader that sees the error also sees it counted when it
  // decides on a retry.
  ++mRetryCount;
  mError = error;
  mSizeSettled.signalAll();
}
