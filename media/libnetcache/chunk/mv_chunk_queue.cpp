/*
 * Passes timed chunks from the transfer's thread to the reader's under one mutex. `appendBlock`
 * adds at the back, then sleeps on mSpaceFreed while the unread bytes exceed the high mark;
 * `readData` takes from the front and wakes it when a chunk is used up. `recycle` and `abort` wake
 * it too, one by emptying the queue and starting a new generation, the other by a flag that stays
 * until `initQueue`.
 */
#include "media/libnetcache/chunk/mv_chunk_queue.h"

#include <algorithm>
#include <utility>

#include "media/libnetcache/tools/cache_log.h"
#include "media/libnetcache/tools/mv_callbacks.h"
#include "media/libnetcache/tools/mv_error.h"

namespace {
constexpr CacheLogger kLog("CMVChunkQueue");
constexpr int64_t kKbPerMib = 1024;
constexpr int64_t kBytesPerMib = 1024 * 1024;
// For a machine that has no memory to spare.
constexpr int32_t kLastResortMib = 2;
}  // namespace

CMVChunkQueue::CMVChunkQueue(const MVCacheConfig& config, int32_t id, IMVLoadController* owner)
    : mMemFreeUseRate(config.getInt32("MemFree-Using_rate", 40)), mId(id), mOwner(owner) {
  kLog.log(LOG_INFO, "mMemFreeUseRate[%d]", mMemFreeUseRate);
}

CMVChunkQueue::~CMVChunkQueue() {
  kLog.log(LOG_INFO, "CMVChunkQueue::~CMVChunkQueue Enter");
  recycle();
  kLog.log(LOG_INFO, "CMVChunkQueue::~CMVChunkQueue Exit");
}

void CMVChunkQueue::config(const MVMessage& marks) {
  const std::scoped_lock lock(mLock);
  marks.findInt32("low_threshold", &mLowWaterThreshold);
  marks.findInt32("high_threshold", &mHighWaterThreshold);
}

int32_t CMVChunkQueue::initQueue(int64_t offset) {
  // Asked before the lock is taken, so the application's callback for free memory doesn't run
  // under mLock.
  const int64_t usableKb = mvcache_get_free_memory_kb() * mMemFreeUseRate / 100;
  std::unique_lock lock(mLock);
  mAbort = mWasRead = false;
  const int32_t id = mId, before = mHighWaterThreshold;
  // With 256 MiB free and a rate of 2 percent, 5242 KB are usable, which makes 5 MiB; at 40
  // percent it would be 102 MiB, so the configured mark stands.
  auto high = static_cast<int32_t>(std::min<int64_t>(usableKb / kKbPerMib, before));
  if (high <= 0) high = kLastResortMib;
  if (high != before) mLowWaterThreshold = high / 2;
  mHighWaterThreshold = high;
  lock.unlock();

  kLog.trace("mId[%d], off[%ld]", id, offset);
  kLog.report(LOG_INFO, id, "HighWaterThreshold[%d], MemoryFree[%ld](KB), MaxSize[%d]", high,
              usableKb, before);
  return 0;
}

void CMVChunkQueue::setOwner(IMVLoadController* owner) {
  const std::scoped_lock lock(mLock);
  mOwner = owner;
}

void CMVChunkQueue::setId(int32_t id) {
  const std::scoped_lock lock(mLock);
  mId = id;
}

int32_t CMVChunkQueue::readData(std::span<uint8_t> destination, int64_t* timestamp) {
  const std::scoped_lock lock(mLock);
  if (mChunks.empty()) {
    kLog.trace("Chunk Queue is Empty!!!");
    return 0;
  }
  const mvchunk& head = mChunks.front();
  // The end chunk is never popped here, so every later call meets it again; the timestamp stays as
  // it was.
  if (head.end) return MVERR_EOF;

  // A 4-byte chunk read into 3 bytes takes two calls, of 3 and 1. An empty chunk gives 0 like an
  // empty queue, but it sets the timestamp and is popped.
  const size_t count = std::min(destination.size(), head.data.size() - mReadPosition);
  std::copy_n(head.data.begin() + mReadPosition, count, destination.begin());
  *timestamp = head.timestamp;
  mReadPosition += count;
  mTotalSize -= count;
  mWasRead |= count > 0;
  if (mReadPosition == head.data.size()) {
    mChunks.pop_front();
    mReadPosition = 0;
    mSpaceFreed.signalAll();
  }
  return static_cast<int32_t>(count);
}

bool CMVChunkQueue::wasRead() const {
  const std::scoped_lock lock(mLock);
  return mWasRead;
}

int32_t CMVChunkQueue::appendBlock(mvchunk chunk) {
  MVCondition::Lock lock(mLock);
  kLog.trace("Enter appendBlock, mId[%d]", mId);
  // Compared under the same lock that `recycle` holds, so no chunk of an old transfer can slip in
  // behind the clearing.
  if (chunk.generation != mGeneration) return -1;
  mTotalSize += std::ssize(chunk.data);
  // Queued before the wait, so the queue may exceed its mark by one chunk, and a chunk larger than
  // the mark still gets through.
  mChunks.push_back(std::move(chunk));
  mSpaceFreed.wait(lock,
                   [this] { return mAbort || mTotalSize <= mHighWaterThreshold * kBytesPerMib; });
  kLog.trace("eXit appendBlock, mId[%d], mTotalSize[%ld]", mId, mTotalSize);
  return 0;
}

void CMVChunkQueue::recycle() {
  kLog.log(LOG_INFO, "CMVChunkQueue::recycle Enter");
  {
    const std::scoped_lock lock(mLock);
    mChunks.clear();
    mReadPosition = 0;
    mTotalSize = 0;
    ++mGeneration;
    mSpaceFreed.signalAll();
  }
  kLog.log(LOG_INFO, "CMVChunkQueue::recycle Exit");
}

int64_t CMVChunkQueue::generation() const {
  const std::scoped_lock lock(mLock);
  return mGeneration;
}

int32_t CMVChunkQueue::abort() {
  const std::scoped_lock lock(mLock);
  mAbort = true;
  mSpaceFreed.signalAll();
  return 0;
}
