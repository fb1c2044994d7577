/*
 * Serves a player's reads from a chunk queue that a controller fills on other threads. `open`
 * builds queue, controller and stall watch as one Stream, and `close` takes it down; `read` holds
 * a shared reference, so the Stream lives on until a running read returns. The controller's
 * answers and errors come in through `notify`, which stores them under mLock and wakes a `getSize`
 * that waits for the header. Where both locks are needed, mControlLock is taken before mLock.
 */
#include "media/libnetcache/chunk/mv_timed_source.h"

#include <chrono>
#include <thread>
#include <utility>

#include "media/libnetcache/base/mv_session_record.h"
#include "media/libnetcache/base/mv_stall.h"
#include "media/libnetcache/chunk/chunk_log.h"
#include "media/libnetcache/chunk/mv_chunk_controller.h"
#include "media/libnetcache/chunk/stall_watch.h"

namespace {
constexpr std::chrono::milliseconds kReadPause{10};
// How often a wait for the header asks the reader whether to go on.
constexpr std::chrono::seconds kInterruptPeriod{1};
constexpr int32_t kRtmpQueueMib = 1;
constexpr int32_t kInterrupted = -1;

// Changes the setting only if the key is there and its value has exactly the type T: an int32
// given for the 64-bit preload size is ignored.
template <class T>
void Take(const MVMessage& parameters, const char* key, std::atomic<T>& setting) {
  const auto entry = parameters.entries().find(key);
  if (entry == parameters.entries().end()) return;
  if (const T* value = std::get_if<T>(&entry->second)) setting = *value;
}
}  // namespace

struct CMVTimedSource::Stream {
  explicit Stream(CMVTimedSource& source)
      : queue(source.mContext->config, source.mId, nullptr),
        controller(source.mContext, source.mId, queue, source),
        watch(source.mId) {}

  // Comes before the controller, which refers to it and therefore has to be destroyed first.
  CMVChunkQueue queue;
  CMVSimpleChunkController controller;
  StallWatch watch;  // the reader's own
};

CMVTimedSource::CMVTimedSource(MVCacheContextRef context, int32_t id, std::string url,
                               std::string fileId)
    : mContext(std::move(context)),
      mId(id),
      mUrl(std::move(url)),
      mFileId(std::move(fileId)),
      mReadTimeMs(mContext->config.getInt32("MVS-Read-Timeout", 200)) {}

// Harmless after an explicit `close`, which leaves no stream to release or to report on.
CMVTimedSource::~CMVTimedSource() { close(); }

std::shared_ptr<CMVTimedSource::Stream> CMVTimedSource::stream() const {
  const std::scoped_lock lock(mLock);
  return mStream;
}

void CMVTimedSource::setListener(MVRefPtr<IMVCacheListener> listener) {
  mListener.set(std::move(listener));
}

void CMVTimedSource::setInterruptCB(MVInterruptCB callback) {
  const std::scoped_lock lock(mLock);
  mInterruptCB = callback;
}

int32_t CMVTimedSource::open(bool preload) {
  const std::scoped_lock control(mControlLock);
  const bool opened = stream() != nullptr;
  kTimedLog.log(LOG_INFO, "preload[%d], hasopend[%d]", preload, opened);
  if (opened) return 0;

  auto fresh = std::make_shared<Stream>(*this);
  // The marks have to be set before `initQueue`, which fits them to the free memory. If that
  // fails, mStream is still null and the source stays closed.
  setMarks(*fresh);
  kTimedLog.log(LOG_INFO, "CMVTimedSource::open, mUrl = %s", mUrl.c_str());
  if (const int32_t result = fresh->queue.initQueue(0); result < 0) {
    kTimedLog.log(LOG_ALWAYS, "init queue failed, ret[%d]", result);
    return result;
  }
  // The queue was built with a null owner, because the controller is constructed after it.
  fresh->queue.setOwner(&fresh->controller);
  MVMessage settings;
  settings.setString("url", mUrl);
  settings.setString("fileid", mFileId);
  fresh->controller.config(settings);
  const int32_t result = start(std::move(fresh));
  kTimedLog.log(LOG_ALWAYS, "open result[%d]", result);
  return result;
}

void CMVTimedSource::setMarks(Stream& fresh) const {
  const int32_t high = mUrl.find("rtmp://") != mUrl.npos
                           ? kRtmpQueueMib
                           : mContext->config.getInt32("Queue-Max_size", 0);
  MVMessage marks;
  marks.setInt32("high_threshold", high);
  marks.setInt32("low_threshold", high / 2);
  fresh.queue.config(marks);
}

// In one step, so that whoever hears from the controller finds the source open.
int32_t CMVTimedSource::start(std::shared_ptr<Stream> fresh) {
  const std::scoped_lock lock(mLock);
  mStream = std::move(fresh);
  mHeaderReceived = false;
  // mError is written before the lock is released. `onError` needs that lock, so an early error
  // from the worker is stored after this result and isn't overwritten by it.
  return mError = mStream->controller.init() == 0 ? 0 : MVERR_IO;
}

void CMVTimedSource::close() {
  kTimedLog.log(LOG_ALWAYS, "Enter CMVTimedSource::close");
  MVDownloadStatInfo info;
  std::unique_lock control(mControlLock);
  // Has to come before mStream is cleared, as there is no controller to ask afterwards.
  const bool hasInfo = getDownloadStatInfo(info) == 0;

  std::unique_lock lock(mLock);
  const std::shared_ptr<Stream> open = std::exchange(mStream, nullptr);
  // Wakes `waitForHeader`, which finds the stream gone and gives up.
  mAnswered.signalAll();
  // The worker's notices take mLock, so holding it while `release` waits for the worker could
  // block both for good.
  lock.unlock();
  if (open) {
    // The transfer can't stop while it waits for room in the queue.
    open->queue.abort();
    open->queue.recycle();
    open->controller.release();
    // A transfer that began after the first recycling may have queued chunks before the release;
    // they are dropped here, so that a read still running on this Stream doesn't get them.
    open->queue.recycle();
  }
  control.unlock();

  // Neither lock is held here, so the listener may call the source.
  if (hasInfo) mv_report_closing(mListener, mId, info);
  kTimedLog.log(LOG_INFO, "Exit CMVTimedSource::close");
}

// Takes only mLock, so it gets through while another thread holds mControlLock in a slow seek or
// close.
void CMVTimedSource::interrupt() {
  kTimedLog.trace("CMVTimedSource::interrupt, mId[%d]", mId);
  const std::scoped_lock lock(mLock);
  mError = kInterrupted;
  mAnswered.signalAll();
  if (mStream) mStream->queue.abort();
}

int32_t CMVTimedSource::read(std::span<uint8_t> buffer) {
  const std::shared_ptr<Stream> open = stream();
  if (!open) return MVERR_IO;
  mReadStarted = true;
  const int64_t startUs = mv_steady_us();
  int32_t got = 0;
  // The time is checked after each pass, so there is at least one try for a buffer that isn't
  // empty, even with a timeout of 0.
  for (bool inTime = true; inTime && !buffer.empty();
       inTime = mv_steady_us() - startUs < mReadTimeMs * kUsPerMs) {
    int64_t timestamp = -1;
    const int32_t count = open->queue.readData(buffer, &timestamp);
    // Bytes already copied are returned first; the end chunk stays in the queue, so the next call
    // reports MVERR_EOF.
    if (count < 0 || (count == 0 && !waitForData(*open))) return got > 0 ? got : MVERR_EOF;
    if (count > 0) open->watch.onData(timestamp);
    got += count;
    buffer = buffer.subspan(count);
  }
  const int32_t error = mError;
  kTimedLog.trace("got = %d, size = %zu, time = %ld, mError: %d, mTimeStamp: %ld, duration: %d",
                  got, buffer.size(), mv_steady_us() - startUs, error, open->watch.timestamp(),
                  mDuration.load());
  if (got > 0) return got;
  // A stored error shows only when a whole call has brought nothing, so chunks queued before the
  // failure are still delivered.
  return error < 0 ? error : MVERR_STALL;
}

// False when the stream has ended.
bool CMVTimedSource::waitForData(Stream& open) {
  const int32_t limitMs = mv_stall_limit_ms(mContext->config, mAds != 0);
  const StallWatch::Verdict verdict = open.watch.onNothing(mv_steady_us(), limitMs, mDuration);
  if (verdict == StallWatch::Verdict::kEnded) return false;
  if (verdict == StallWatch::Verdict::kResetDownload)
    open.controller.postMsg(MVMessage::create(MV_LOAD_RESET));
  // The queue doesn't signal arriving data, so the reader polls: about 20 tries in a timeout of
  // 200 ms.
  std::this_thread::sleep_for(kReadPause);
  return true;
}

int64_t CMVTimedSource::read_seek(int64_t timeMs, int32_t flags) {
  kTimedLog.log(LOG_INFO, "enter read_seek: timestamp[%ld]", timeMs);
  const std::scoped_lock control(mControlLock);
  const std::shared_ptr<Stream> open = stream();
  if (!open) return MVERR_IO;
  // `CMVChunkQueue::seek` always returns -1, so each seek loads anew.
  if (open->queue.seek(timeMs, flags) < 0) {
    // First, for the worker may be waiting for a transfer that waits for room in the queue.
    open->queue.recycle();
    open->controller.pause();
    // The watch has no lock of its own, so a seek must not overlap a `read`.
    open->watch.onSeek(timeMs);
    open->controller.seekTo(timeMs, true);
  }
  kTimedLog.log(LOG_INFO, "exit read_seek");
  return 0;
}

void CMVTimedSource::restart() {
  const std::scoped_lock control(mControlLock);
  const std::shared_ptr<Stream> open = stream();
  // Acts only if there was a read since the last restart; a second restart in a row leaves the
  // queue and its chunks alone.
  if (!open || !mReadStarted.exchange(false)) return;
  // In this order, a retry that slips in behind the recycling knows that the reader is a new one.
  open->queue.initQueue(0);
  open->queue.recycle();
  open->controller.resume();
}

int32_t CMVTimedSource::getSize(int64_t*) {
  kTimedLog.log(LOG_INFO, "enter CMVTimedSource::getSize start");
  // For RTMP there is no wait: the caller gets the present error, or 0.
  if (IsRtmpUrl(mUrl)) return mError;
  const int32_t error = waitForHeader();
  kTimedLog.log(LOG_INFO, "enter CMVTimedSource::getSize end, mError:%d", error);
  return error;
}

int32_t CMVTimedSource::waitForHeader() {
  MVCondition::Lock lock(mLock);
  const auto settled = [this] { return mError != 0 || mHeaderReceived || !mStream; };
  while (!settled()) {
    // The callback is copied and then called without the lock, so the application's code can't
    // hold up the notices that this wait depends on.
    const MVInterruptCB reader = mInterruptCB;
    lock.unlock();
    if (reader.wantsToStop()) return mError;
    lock.lock();
    // An answer may have come while the lock was released, so the condition is passed along and
    // checked again rather than slept through.
    mAnswered.waitRelative(lock, kInterruptPeriod, settled);
  }
  // 0 once the header has come. If the source was closed meanwhile, an earlier error still counts,
  // and without one the result is -1.
  return mStream || mError != 0 ? mError.load() : kInterrupted;
}

// Must not take mControlLock, which `close` already holds when it calls this. mLock keeps mStream
// in place during the query.
int32_t CMVTimedSource::getDownloadStatInfo(MVDownloadStatInfo& info) {
  const std::scoped_lock lock(mLock);
  return mStream ? mStream->controller.getDownloadStatInfo(info) : -1;
}

int32_t CMVTimedSource::getInfo(MVMessage& query) {
  const std::scoped_lock lock(mLock);
  MVMessage answers;
  answers.setInt32("playerid", mPlayerId);
  answers.setInt32("sliceid", mSliceId);
  answers.setInt32("is_running", mStream != nullptr);
  answers.setInt64("preload_size", mPreloadSize);
  query.fillFrom(answers);
  return mStream ? mStream->controller.getInfo(query) : 0;
}

void CMVTimedSource::config(MVMessage& parameters) {
  Take(parameters, "ads", mAds);
  Take(parameters, "source_duration", mDuration);
  Take(parameters, "playerid", mPlayerId);
  Take(parameters, "sliceid", mSliceId);
  Take(parameters, "preload_size", mPreloadSize);
  kTimedLog.log(LOG_INFO, "mDuration: %d", mDuration.load());
  if (parameters.msgCode == MV_CMD_RESTART) restart();
}

void CMVTimedSource::notify(MVMessage& message) {
  switch (message.msgCode) {
    case MV_NOTICE_SESSION:
      // Session notices end here; the listener gets at most the redirect URL from them, as a
      // separate MV_NOTICE_INFO.
      return onSession(message);
    case MV_NOTICE_ERROR:
      // Stores the error before the listener hears of it, so a listener that queries the source at
      // once sees it failed.
      onError(message);
      [[fallthrough]];
    case MV_NOTICE_COMPLETE:
      message.setInt32("source_id", mId);
      break;
    default:
      kTimedLog.log(LOG_INFO, "Unknown msg, msg code(%d)", message.msgCode);
  }
  mListener.notify(message);
}

void CMVTimedSource::onSession(const MVMessage& message) {
  if (std::string url; message.findString("dl_session_redirect_url", &url)) {
    MVMessage info(MV_NOTICE_INFO);
    info.setString("dl_session_redirect_url", url);
    mListener.notify(info);
  }
  if (!message.contains("dl_session_header_end")) return;
  // Locked only after the listener was called, since a listener may use `getInfo`, which takes the
  // same lock.
  const std::scoped_lock lock(mLock);
  mHeaderReceived = true;
  mAnswered.signalAll();
}

void CMVTimedSource::onError(const MVMessage& message) {
  int32_t error = 0;
  if (!message.findInt32("error", &error)) return;
  kTimedLog.report(LOG_ERROR, mId, "find download error: %d", error);
  mListener.sendSubError(message);
  const std::scoped_lock lock(mLock);
  mError = error;
  mAnswered.signalAll();
}
