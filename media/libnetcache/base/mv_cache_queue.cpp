/*
 * Holds a run of consecutive blocks between a controller that appends them and a reader that takes
 * their bytes page by page. `mOff` gives the reader's block and page, `mTailBid` the id that may
 * come next; a block leaves the front once its last page is read. An empty queue makes the reader
 * wait for the controller, a low one just posts a request. `assign` comes first, as `initQueue`
 * reads the settings it stores. `mLock` is let go before the controller is called, because
 * appending needs it.
 */
#include "media/libnetcache/base/mv_cache_queue.h"

#include <algorithm>

#include "media/libnetcache/base/mv_load_controller.h"
#include "media/libnetcache/tools/cache_log.h"
#include "media/libnetcache/tools/mv_callbacks.h"

namespace {
constexpr CacheLogger kLog("CMVCacheQueue");
constexpr int64_t kKbPerBlock = MVBlock::kSize / 1024;

int32_t BlockOf(int64_t offset) { return static_cast<int32_t>(offset / MVBlock::kSize); }

bool IsFilledFrom(const MVBlock& block, int32_t page) {
  return block.findEmptyPage(page) == MVBlock::kPages;
}
}  // namespace

CMVCacheQueue::~CMVCacheQueue() {
  kLog.log(LOG_INFO, "~CMVCacheQueue enter");
  recycle();
  kLog.log(LOG_INFO, "~CMVCacheQueue exit");
}

void CMVCacheQueue::assign(int32_t id, MVSource* owner, const MVCacheConfig& settings) {
  const std::scoped_lock lock(mLock);
  mId = id;
  mOwner = owner;
  mSettings = &settings;
  mController = nullptr;
  mAppendsStopped = mControllerAdjusted = false;
}

void CMVCacheQueue::setController(IMVLoadController* controller) {
  const std::scoped_lock lock(mLock);
  mController = controller;
}

void CMVCacheQueue::config(const MVMessage& parameters) {
  const std::scoped_lock lock(mLock);
  parameters.findInt32("low_threshold", &mLowWaterThreshold);
  parameters.findInt32("high_threshold", &mHighWaterThreshold);
  kLog.log(LOG_INFO, "mHighWaterThreshold: %d", mHighWaterThreshold);
}

// The queue must be empty, since `mTailBid` restarts at the block that holds the offset: 3 MiB +
// 5000 gives block 3, read from its page 4.
int32_t CMVCacheQueue::initQueue(int64_t offset) {
  Lock lock(mLock);
  CacheAssert(mBlocks.empty(), __func__);
  kLog.log(LOG_INFO, "mTailBid changing, from %d to %d", mTailBid, BlockOf(offset));
  mOff = offset;
  mTailBid = BlockOf(offset);
  mMemFreeUseRate = mSettings->getInt32("MemFree-Using_rate", mMemFreeUseRate);
  kLog.log(LOG_INFO, "mMemFreeUseRate[%d]", mMemFreeUseRate);
  lock.unlock();

  updateWaterMarks();
  lock.lock();
  kLog.log(LOG_INFO,
           "mId[%d], mOff[%ld], mTailBid[%d], mReadIndex[%d], mHighWaterThreshold[%d], "
           "mLowWaterThreshold[%d]",
           mId, mOff, mTailBid, readIndex(), mHighWaterThreshold, mLowWaterThreshold);
  return 0;
}

// Fits the marks to the free memory: 20480 KB at 40 percent is 8192 KB, so a high mark of 12 comes
// down to 8 and the low one to 4. With `buffer_control` each call starts again from the configured
// maximum, otherwise from the mark as it stands, perhaps lowered by an earlier call.
void CMVCacheQueue::updateWaterMarks() {
  const int64_t freeKb = mvcache_get_free_memory_kb();
  const std::scoped_lock lock(mLock);
  const int32_t bufferControl = mSettings->getInt32("buffer_control", 0);
  if (bufferControl != 0) mHighWaterThreshold = mSettings->getInt32("Queue-Max_size", 32);
  const int32_t maxSize = mHighWaterThreshold;

  const int64_t shareKb = freeKb * mMemFreeUseRate / 100;
  if (const int64_t blocks = shareKb / kKbPerBlock; blocks < mHighWaterThreshold) {
    mHighWaterThreshold = static_cast<int32_t>(blocks);
    mLowWaterThreshold = mHighWaterThreshold / 2;
  }
  // A share below one block would give a mark of 0, and `appendBlock` would refuse everything as
  // full.
  if (mHighWaterThreshold < 1) {
    mHighWaterThreshold = 2;
    mLowWaterThreshold = 1;
  }
  kLog.log(LOG_INFO, "HighWaterThreshold[%d], MemoryFree[%ld](KB), MaxSize[%d], bufferControl[%d]",
           mHighWaterThreshold, shareKb, maxSize, bufferControl);
}

void CMVCacheQueue::recycle() {
  std::deque<MVBlockRef> dropped;  // go back to the pool without the lock
  const std::scoped_lock lock(mLock);
  dropped.swap(mBlocks);
}

int32_t CMVCacheQueue::readData(std::span<uint8_t> buffer) {
  Lock lock(mLock);
  if (mBlocks.empty() && !askForBlock(lock)) return 0;
  const MVBlock& head = *mBlocks.front();
  if (!CacheAssert(head.id == BlockOf(mOff), __func__)) return 0;

  const int32_t count = head.readPage(buffer, mOff % MVS_PAGE_SIZE, readIndex());
  mOff += count;
  // Nothing read at the start of a block also leaves the offset on a page boundary; without the
  // count test that unread block would be dropped below.
  if (count == 0 || mOff % MVS_PAGE_SIZE != 0) return count;
  kLog.trace("m_read_bid[%d], m_read_page[%d]", head.id, readIndex());
  if (readIndex() == 0) {
    popFront();
    askForMoreWhenLow(lock);
  }
  return count;
}

void CMVCacheQueue::waitForData(int64_t count, std::chrono::milliseconds limit) {
  Lock lock(mLock);
  // The wait goes no further than the block: 2000 bytes before its end, a wish for 5000 becomes
  // 2000.
  const int64_t wanted = std::min(count, MVBlock::kSize - mOff % MVBlock::kSize);
  const auto lastPage = static_cast<int32_t>((mOff + wanted - 1) % MVBlock::kSize / MVS_PAGE_SIZE);
  // The test sets `mAwaitedOff` afresh each time, as `wakeReader` clears it.
  mDataArrived.waitRelative(lock, limit, [&] {
    mAwaitedOff = mOff + wanted;
    return !mBlocks.empty() && mBlocks.front()->findEmptyPage(readIndex()) > lastPage;
  });
  mAwaitedOff = kNobodyWaits;
}

void CMVCacheQueue::wakeReader() {
  {
    const std::scoped_lock lock(mLock);
    // Cleared so that the pages that follow don't each take the lock. Taking it here keeps the
    // signal from falling between the reader's test and its sleep.
    mAwaitedOff = kNobodyWaits;
  }
  mDataArrived.signal();
}

int32_t CMVCacheQueue::seekTo(int64_t offset) {
  Lock lock(mLock);
  if (offset < 0) {
    kLog.trace("Invalid parameter, id[%d]", mId);
    return -1;
  }
  // Moves even when the seek then fails. An offset before the first block drops them all.
  mOff = offset;
  while (!mBlocks.empty() && mBlocks.front()->id != BlockOf(offset)) popFront();

  // Not only the last block can have a gap: the first is filled from where loading began.
  const bool served = !mBlocks.empty() && IsFilledFrom(*mBlocks.front(), readIndex());
  kLog.trace("mId[%d], mOff[%ld], mReadIndex[%d], mBlockCount[%zu], ret[%d]", mId, mOff,
             readIndex(), mBlocks.size(), served ? 0 : -1);
  if (!served) return -1;
  askForMoreWhenLow(lock);
  return 0;
}

CMVCacheQueue::AppendResult CMVCacheQueue::appendBlock(const MVBlockRef& block) {
  Lock lock(mLock);
  if (!block) {
    kLog.log(LOG_WARNING, "mId[%d], invalid block", mId);
    return kWrongBlock;
  }
  if (mAppendsStopped) {
    mControllerAdjusted = false;
    return kAppendsStopped;
  }
  // Tested ahead of the id, so a full queue answers `kFull` to a wrong block too. The marks are
  // worked out again for the next try.
  if (std::ssize(mBlocks) >= mHighWaterThreshold) {
    kLog.log(LOG_INFO, "mId[%d], buffer is full[%zu, %d]", mId, mBlocks.size(),
             mHighWaterThreshold);
    lock.unlock();
    updateWaterMarks();
    return kFull;
  }
  if (block->id == mTailBid) {
    mControllerAdjusted = false;
    kLog.log(LOG_INFO, "mId[%d], mTailBid changing, from %d to %d", mId, mTailBid, mTailBid + 1);
    ++mTailBid;
    mBlocks.push_back(block);
    mDataArrived.signal();
    kLog.trace("mId[%d], mTailBid[%d], newbid[%d]", mId, mTailBid, block->id);
    return kAppended;
  }
  // The last block is recognised by its pointer; another one with the same id counts as wrong. An
  // empty queue has just the id to go by.
  if (block->id == mTailBid - 1 && (mBlocks.empty() || mBlocks.back() == block)) {
    kLog.log(LOG_INFO, "mId[%d], block already in the queue", mId);
    mControllerAdjusted = false;
    return kAlreadyQueued;
  }
  kLog.log(LOG_INFO, "new block's id is wrong, mTailBid(%d), newBlockId(%d)", mTailBid, block->id);
  adjustController(lock);
  return kWrongBlock;
}

void CMVCacheQueue::stopAppends() {
  const std::scoped_lock lock(mLock);
  mAppendsStopped = true;
}

void CMVCacheQueue::allowAppends() {
  const std::scoped_lock lock(mLock);
  mAppendsStopped = false;
}

int32_t CMVCacheQueue::blockCount() const {
  const std::scoped_lock lock(mLock);
  return static_cast<int32_t>(mBlocks.size());
}

int32_t CMVCacheQueue::readIndex() const {
  return static_cast<int32_t>(mOff % MVBlock::kSize / MVS_PAGE_SIZE);
}

bool CMVCacheQueue::askForBlock(Lock& lock) {
  kLog.log(LOG_WARNING, "No buffer in queue, Id[%d], mTailBid[%d]", mId, mTailBid);
  IMVLoadController* const controller = mController;
  if (!controller) return CacheFailed("No active load controller");
  // The block comes in through `appendBlock`, which takes `mLock`; holding it across `sendMsg`
  // would leave both threads waiting.
  lock.unlock();
  controller->sendMsg(MVMessage::create(MV_LOAD_APPEND_DATA));
  lock.lock();
  return !mBlocks.empty();
}

// Posts at or below the low mark: with a mark of 4, five blocks keep it silent. After posting it
// returns unlocked, so callers must not touch the queue's state afterwards.
void CMVCacheQueue::askForMoreWhenLow(Lock& lock) {
  IMVLoadController* const controller = mController;
  if (!controller || std::ssize(mBlocks) > mLowWaterThreshold) return;
  lock.unlock();
  controller->postMsg(MVMessage::create(MV_LOAD_APPEND_DATA));
}

// Sends the controller back to the last block taken, so a tail of 4 gives 3 MiB. The flag holds
// off further seeks until `appendBlock` clears it. It may return unlocked.
void CMVCacheQueue::adjustController(Lock& lock) {
  IMVLoadController* const controller = mController;
  if (!controller || mControllerAdjusted) return;
  if (!mBlocks.empty()) {
    kLog.log(LOG_INFO, "Adjust the state of controller, Last Block is Filled?[%d]",
             IsFilledFrom(*mBlocks.back(), mBlocks.size() == 1 ? readIndex() : 0));
  }
  mControllerAdjusted = true;
  const int64_t offset = int64_t{std::max(mTailBid - 1, 0)} * MVBlock::kSize;
  lock.unlock();
  controller->seekTo(offset, false);
}

void CMVCacheQueue::popFront() {
  mBlocks.pop_front();
  if (mBlocks.empty()) {
    kLog.trace("mId[%d], Queue is empty", mId);
  } else {
    kLog.trace("mId[%d], mBlockCount[%zu]", mId, mBlocks.size());
  }
}
