// CMVCacheSource: what the reader's thread does.

#include <algorithm>
#include <cstdio>
#include <thread>

#include "media/libnetcache/base/mv_speed_limits.h"
#include "media/libnetcache/base/mv_stall.h"
#include "media/libnetcache/source/cache_source_log.h"
#include "media/libnetcache/source/mv_cache_source.h"
#include "media/libnetcache/url/mv_download_error.h"

namespace {
constexpr const CacheLogger& kLog = kCacheSourceLog;
constexpr std::chrono::milliseconds kPollInterval{10};
constexpr std::chrono::milliseconds kInterruptCheckInterval{200};
}  // namespace

// The callback is copied under mLock but called without it, so a slow one holds nobody up and one
// that calls into this source can't deadlock.
bool CMVCacheSource::readerWantsToStop() const {
  std::unique_lock lock(mLock);
  const MVInterruptCB callback = mInterruptCB;
  lock.unlock();
  return mInterrupted || callback.wantsToStop();
}

int32_t CMVCacheSource::getSize(int64_t* size) {
  kLog.log(LOG_INFO, "start get file size, current time[%ld], mId[%d], addr[%p]", mv_wall_us(), mId,
           static_cast<void*>(this));
  const auto settled = [this] { return mSize > 0 || mError != 0 || mInterrupted; };
  while (!settled() && !readerWantsToStop()) {
    std::unique_lock lock(mLock);
    // The wait is cut into slices because the interrupt callback can't signal mSizeSettled; it has
    // to be asked again after each one.
    mSizeSettled.waitRelative(lock, kInterruptCheckInterval, settled);
  }
  *size = mSize;
  const int32_t error = mError;
  kLog.log(LOG_INFO,
           "get file size exit, size: %ld, errocode: %d, interrupted: %d, current time[%ld]", *size,
           error, mInterrupted.load(), mv_wall_us());
  if (*size > 0) return 0;
  mSession.logSizeFailure(mPlayerId);
  // An interrupted wait has no error of its own and ends here as MVERR_SIZE.
  return error < 0 ? error : MVERR_SIZE;
}

int32_t CMVCacheSource::read(std::span<uint8_t> buffer) {
  // This reference keeps the queue and the controller alive when close() drops mOpening during the
  // read.
  const OpeningRef open = opening();
  const int64_t size = mSize;
  if (mTimedOut || (open && size > 0 && open->mOff >= size)) {
    kLog.log(LOG_INFO, "End of file is reached. timeout: %d", mTimedOut.load());
    return MVERR_EOF;
  }
  if (size <= 0) {
    if (const int32_t error = mError; error < 0) return error;
    std::this_thread::sleep_for(kPollInterval);
    return MVERR_AGAIN;
  }
  if (!open) {
    logClosed(buffer);
    return mError < 0 ? mError.load() : MVERR_STALL;
  }
  if (buffer.empty()) return 0;

  // An empty message changes none of the attributes; it only gives the controller a config() call
  // on the reader's thread.
  if (MVMessage nothing; !readerWantsToStop()) config(nothing);
  // The exchange lets one read alone send the reset, even if several come at once.
  if (mSpeedResetPending.exchange(false)) {
    MVMessage playing;
    playing.setInt32("limit_speed_type", MV_LIMIT_PLAYING);
    open->controller->config(playing);
  }
  // Never past the end of the file, nor more than the return type can hold: at offset 900 of 1000
  // bytes, a buffer of 4096 gets 100.
  const int64_t want = std::min<int64_t>({size - open->mOff, std::ssize(buffer), INT32_MAX});
  const int32_t got = readQueued(*open, buffer.first(want));
  return got > 0 ? got : onNothingRead(*open);
}

// As much as comes within the read time.
int32_t CMVCacheSource::readQueued(Opening& open, std::span<uint8_t> buffer) {
  // The deadline matters only when the queue is empty. Data that is ready is still copied after
  // it.
  const int64_t endUs = mv_steady_us() + mReadTimeMs * kUsPerMs;
  int32_t got = 0;
  while (got < std::ssize(buffer)) {
    if (open.closed) {
      logClosed(buffer);
      break;
    }
    if (const int32_t count = open.queue->readData(buffer.subspan(got)); count > 0) {
      got += count;
      open.mOff += count;
      // Any data ends the stall and gives the download its full number of retries again.
      open.mReadTimeoutStart = 0;
      mRetryCount.store(0, std::memory_order_relaxed);
      continue;
    }
    if (mv_steady_us() >= endUs) break;
    watchStall(open);
    // Waits in short steps, so that a close and the deadline are noticed even if no data comes.
    open.queue->waitForData(std::ssize(buffer) - got, kPollInterval);
  }
  return got;
}

void CMVCacheSource::logClosed(std::span<uint8_t> buffer) const {
  kLog.log(LOG_WARNING,
           "Invalid State, source has been deleted. SourceId(%d), PlayerId(%d), buffer addr(%p)",
           mId, mPlayerId.load(), static_cast<void*>(buffer.data()));
}

// Has the download start anew when nothing has come for long.
void CMVCacheSource::watchStall(Opening& open) {
  const int64_t now = mv_steady_us();
  // Zero means that no stall is being timed. The start lives in the opening and so outlasts single
  // reads: at 200 ms per read, a limit of 5000 ms spans about 25 of them.
  if (open.mReadTimeoutStart == 0) open.mReadTimeoutStart = now;
  const int32_t limitMs = mv_stall_limit_ms(mContext->config, attributes().ads != 0);
  if (now - open.mReadTimeoutStart <= limitMs * kUsPerMs) return;

  // Gives the restarted download a whole limit before the next reset.
  open.mReadTimeoutStart = 0;
  kLog.report(LOG_WARNING, mPlayerId, "read timeout, ReadTimeout[%d], mLastConfigSpeed[%d]",
              limitMs, mLastConfigSpeed.load());
  // At a throttled speed, gaps are expected and a restart would gain nothing.
  if (mv_is_throttled(mLastConfigSpeed)) return;
  MVMessageRef reset = MVMessage::create(MV_LOAD_RESET);
  reset->setInt64("seek_off", open.mOff);
  open.controller->postMsg(std::move(reset));
}

int32_t CMVCacheSource::onNothingRead(Opening& open) {
  int32_t error = mError;
  // onError() counts the failures and readQueued() clears the count. With a limit of 4, the fifth
  // failure without data between is returned to the reader.
  if (open.closed || !mv_is_non_download_error(error) || mRetryCount > mRetryLimit)
    return error < 0 ? error : MVERR_STALL;
  // Before the resume, and only this one: the next may come at any moment.
  mError.compare_exchange_strong(error, 0);
  open.controller->resume();
  return MVERR_STALL;
}

int64_t CMVCacheSource::seek(int64_t offset, int32_t whence) {
  const int64_t size = mSize;
  if (whence == MV_SEEK_SIZE) return size;
  const OpeningRef open = opening();
  if (!open || size <= 0) return -1;

  const int64_t origin = whence == SEEK_CUR ? open->mOff : whence == SEEK_END ? size : 0;
  // The cap keeps the sum from overflowing. With 1000 bytes, SEEK_END and -100 lead to 900.
  offset = origin + std::min(offset, INT64_MAX - origin);
  if (offset < 0) {
    kLog.log(LOG_ERROR, "input offset error, off: %ld", offset);
    return offset;
  }
  if (offset >= size) {
    kLog.log(LOG_WARNING, "Warning: m_off(%ld) >= m_file_size(%ld)", offset, size);
    // The queue is left alone, since the next read() returns MVERR_EOF before it gets there.
    return open->mOff = size;
  }

  CMVCacheQueue& queue = *open->queue;
  // No block may be appended while the position moves. If the queue can't reach the offset itself,
  // it is emptied and set to the new start before the controller loads from there; otherwise data
  // for the old position could follow the new one.
  queue.stopAppends();
  if (queue.seekTo(offset) != 0) {
    queue.recycle();
    queue.initQueue(offset);
    open->controller->seekTo(offset, true);
    open->mReadTimeoutStart = 0;
  }
  queue.allowAppends();
  return open->mOff = offset;
}

int64_t CMVCacheSource::read_seek(int64_t, int32_t) {
  kLog.log(LOG_INFO, "Enter read_seek, invalid");
  return -1;
}
