// CMVSimpleController: resting and going on, and the blocks on their way to the cache queue.

#include <algorithm>
#include <bit>

#include "media/libnetcache/simple/mv_simple_controller.h"
#include "media/libnetcache/simple/simple_log.h"

namespace {
constexpr int32_t kBlocksForHls = 2;

int32_t FilledBytes(const MVBlock& block) {
  int32_t pages = 0;
  for (const uint8_t bits : block.getBitmap()) pages += std::popcount(bits);
  return pages * MVS_PAGE_SIZE;
}
}  // namespace

void CMVSimpleController::setPendding(PenddingReason reason) {
  if (mState.exchange(LOAD_MANAGER_STATE_PENDDING) != LOAD_MANAGER_STATE_PENDDING) mPendding = 0;
  mPendding |= reason;
  kSimpleLog.report(LOG_INFO, mId, "Change State to PENDDING, Because of %d", reason);
}

void CMVSimpleController::removePendding(bool force) {
  if (mState == LOAD_MANAGER_STATE_BUFFERFULL) mState = LOAD_MANAGER_STATE_IDLE;
  if (mState != LOAD_MANAGER_STATE_PENDDING) return;
  if (!force && (mPendding & kAborted)) {
    mPendding = kAborted;
    return;
  }
  if (mPendding == kNoUrl) mCurCdnUrlIndex = 0;
  kSimpleLog.report(LOG_INFO, mId,
                    "Remove Pendding, Change State to IDLE, Current Pendding Type is %d",
                    mPendding);
  mPendding = 0;
  mError = 0;
  mState = LOAD_MANAGER_STATE_IDLE;
}

void CMVSimpleController::doResume(bool force) {
  if (force) mPreloadSize = -1;
  mPaused = false;
  removePendding(force);
}

int32_t CMVSimpleController::onSeek(const MVMessage& message) {
  int64_t offset = 0;
  if (!message.findInt64("seek_off", &offset)) {
    kSimpleLog.log(LOG_ERROR, "cannot find seek off");
    return -1;
  }
  const int64_t sentSeeks = mSentSeeks;
  if (message.int64Or("sent_seeks", sentSeeks) == sentSeeks) doSeek(offset);
  return 0;
}

void CMVSimpleController::doSeek(int64_t offset) {
  const int64_t written = mWriteoff;
  kSimpleLog.trace("mId[%d], off: %ld, mState: %d, mWriteoff: %ld, mStartOff: %ld", mId.load(),
                   offset, mState.load(), written, mStartOff);
  // The blocks before the offset go, and the transfer must not lose the one that it writes.
  const bool withinReach = offset >= mStartOff && offset <= written + MVS_PAGE_SIZE &&
                           BlockOf(offset) <= BlockOf(written);
  if (isDownloading() && !withinReach) {
    stopDownload();
    mBlocks.clear();
  }
  // What lies behind is looked for on disk.
  if (offset < mStartOff) mSaver.flush();
  mBlocks.moveTo(BlockOf(offset));
  kSimpleLog.log(LOG_INFO,
                 "mStartOff changing: from %ld, to %ld, mNextLoadBid[%d], buffer size[%d]",
                 mStartOff, offset, mBlocks.nextLoadBid(), mBlocks.size());
  mStartOff = offset;
  doResume(false);
  checkDownload();
}

void CMVSimpleController::doAppendata(const MVMessage& message) {
  kSimpleLog.log(LOG_INFO, "enter doAppendata, mstate(%d), mPendding(%d)", mState.load(),
                 mPendding);
  if (message.int32Or("append_data_remove_pause", 1) == 1) doResume(false);
  appendToQueue();
}

int32_t CMVSimpleController::bufferMaxSize() const {
  if (mIsHls) return kBlocksForHls;
  const int64_t preload = mPreloadSize;
  return preload > 0 ? BlockOf(preload - 1) + 1 : mBufferMaxSize.load();
}

bool CMVSimpleController::hasBlocksToLoad() const {
  const int64_t size = mFileSize;
  return size <= 0 || mBlocks.nextLoadBid() <= BlockOf(size);
}

void CMVSimpleController::allocBlocks() {
  kSimpleLog.log(LOG_INFO, "enter %s\n", __func__);
  if (mStop) return;
  while (mBlocks.size() < bufferMaxSize() && hasBlocksToLoad()) {
    const MVBlockRef block = mContext->pool->getBlock();
    if (!block) {
      kSimpleLog.report(LOG_ERROR, mId, "allock block failed, maybe oom");
      break;
    }
    block->id = mBlocks.nextLoadBid();
    kSimpleLog.log(LOG_INFO, "mNextLoadBid: %d", block->id);
    if (mUnsized.whole) fillFromUnsized(*block);
    const bool fromStorage = loadStoredBlock(*block);
    if (mStorageFlag >= 0) reportStorageResult(fromStorage, block->id);
    mBlocks.push_back(block);
    if (!fromStorage) continue;
    const int32_t bytes = FilledBytes(*block);
    kSimpleLog.log(LOG_INFO, "Load data from storage, size: %d", bytes);
    mContext->players->addBytesFrom(mId, MVPlayerStatistics::kStorage, bytes);
  }
  kSimpleLog.log(LOG_INFO, "exit %s\n", __func__);
}

bool CMVSimpleController::loadStoredBlock(MVBlock& block) {
  // Blocks without a size are about to be removed.
  if (mIsHls || mFileSize <= 0) return false;
  const std::string fileId = mFileId.get();
  const int32_t bid = block.id;
  if (mContext->preloadStorage.loadBlock(fileId, bid, block)) {
    kSimpleLog.report(LOG_INFO, mId, "PRELOAD SHOOTING mFileId = %s", fileId.c_str());
    notifyInfo(MV_INFO_PRELOAD_HIT);
    return true;
  }
  if (!mContext->storage.loadBlock(fileId, bid, block)) return false;
  kSimpleLog.log(LOG_INFO, "Load data from external cache, bid(%d)", bid);
  return true;
}

void CMVSimpleController::reportStorageResult(bool fromStorage, int32_t bid) {
  kSimpleLog.report(LOG_INFO, mId,
                    "Extcache shooting? mStorageFlag[%d], gotDataFromStorage[%d], mNextLoadBid[%d]",
                    mStorageFlag, fromStorage, bid);
  const bool beginsFromStorage = mStorageFlag > 0 && fromStorage && bid == 0;
  if (beginsFromStorage) mFirstSlice = 0;
  mStorageFlag = -1;
  MVMessage entries;
  entries.setInt32("result", beginsFromStorage);
  notifyInfo(MV_INFO_PRELOAD_RESULT, std::move(entries));
}

void CMVSimpleController::appendToQueue() {
  kSimpleLog.log(LOG_INFO, "enter %s\n", __func__);
  if (mPaused) return kSimpleLog.log(LOG_INFO, "Has pause pendding type, return");
  if (mBlocks.size() == 0) allocBlocks();
  if (mBlocks.size() == 0) return kSimpleLog.log(LOG_INFO, "Cannot allocate blocks");

  while (appendHead()) continue;
  // The server ignores the range and goes on.
  if (isDownloading() && BlockOf(mWriteoff) >= mBlocks.nextLoadBid() &&
      mBlocks.size() <= bufferMaxSize() / 2)
    allocBlocks();
  if (mState == LOAD_MANAGER_STATE_BUFFERFULL && mBlocks.size() <= bufferMaxSize() / 2) {
    mState = LOAD_MANAGER_STATE_IDLE;
    kSimpleLog.log(LOG_INFO, "Block Buffer is Idle, Change State to IDLE");
  }
  kSimpleLog.log(LOG_INFO, "exit %s\n", __func__);
}

// The cache queue gets a block while it is still filling. True when the next one may follow.
bool CMVSimpleController::appendHead() {
  kSimpleLog.log(LOG_INFO, "start bid: %d, start pid: %d", BlockOf(mStartOff), PageOf(mStartOff));
  const MVBlockRef head = mBlocks.head();
  if (!head) {
    kSimpleLog.log(LOG_INFO, "buffer is clear, node: %p", static_cast<void*>(nullptr));
    return false;
  }
  const CMVCacheQueue::AppendResult result = mCacheQueue.appendBlock(head);
  kSimpleLog.log(LOG_INFO, "append head block result: %d", result);
  if (result != CMVCacheQueue::kAppended && result != CMVCacheQueue::kAlreadyQueued) return false;
  if (head->findEmptyPage(PageOf(mStartOff)) != MVBlock::kPages) return false;

  mBlocks.pop_front();
  const int64_t next = OffsetOf(head->id + 1);
  kSimpleLog.log(LOG_INFO, "mStartOff changing: from %ld, to %ld", mStartOff, next);
  mStartOff = next;
  kSimpleLog.log(LOG_INFO, "head block is filled, pop it out (%d)", head->id);
  return true;
}

bool CMVSimpleController::findDownloadRange(ByteRange* range) {
  const int64_t preload = mPreloadSize;
  const int64_t size = mFileSize;
  if (preload <= 0 && size <= 0) {
    *range = {0, OffsetOf(mBlocks.size())};
    return range->end > 0;
  }
  const std::optional<ByteRange> hole = mBlocks.findHole(mStartOff);
  if (!hole) return false;
  *range = *hole;
  kSimpleLog.log(LOG_INFO, "soff %ld, filesize: %ld, spage: %d", range->start, size,
                 PageOf(range->start));
  if (preload > 0 && range->start >= preload) return false;
  if (preload <= 0 && range->start >= size) {
    postMsg(MVMessage::create(MV_NOTICE_COMPLETE));
    return false;
  }

  if (preload > 0 && range->end > preload)
    range->end = (preload / MVS_PAGE_SIZE + 1) * MVS_PAGE_SIZE;
  if (size > 0) range->end = std::min(range->end, size);
  kSimpleLog.log(LOG_INFO, "soff: %ld, eoff: %ld, epge: %d", range->start, range->end,
                 PageOf(hole->end));
  return range->start < range->end;
}
