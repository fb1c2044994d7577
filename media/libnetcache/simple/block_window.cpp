/*
 * Holds blocks with ascending ids and finds out which of their pages are still empty. `push_back`
 * adds at the end, `pop_front` and `moveTo` drop from the start, and `mNextLoadBid` is the id
 * expected next. A reader in `awaitBlock` sleeps on `mChanged` until its block is pushed or
 * waiting is switched off.
 */
#include "media/libnetcache/simple/block_window.h"

#include <algorithm>

#include "media/libnetcache/simple/simple_log.h"

int32_t BlockWindow::size() const {
  const std::scoped_lock lock(mLock);
  return static_cast<int32_t>(mBlocks.size());
}

int32_t BlockWindow::nextLoadBid() const {
  const std::scoped_lock lock(mLock);
  return mNextLoadBid;
}

MVBlockRef BlockWindow::head() const {
  const std::scoped_lock lock(mLock);
  return mBlocks.empty() ? nullptr : mBlocks.front();
}

MVBlockRef BlockWindow::getBlock(int32_t bid) const {
  const std::scoped_lock lock(mLock);
  for (const MVBlockRef& block : mBlocks) {
    if (block->id == bid) return block;
    if (block->id > bid) {
      kSimpleLog.log(LOG_INFO, "1.cannot find bid(%d)", bid);
      return nullptr;
    }
  }
  kSimpleLog.log(LOG_INFO, "2. cannot find bid(%d)", bid);
  return nullptr;
}

MVBlockRef BlockWindow::awaitBlock(int32_t bid) {
  std::unique_lock lock(mLock);
  auto block = mBlocks.end();
  // The lock is held again after the wait, so the iterator from the last check is still valid.
  mChanged.wait(lock, [&] {
    block = std::ranges::find(mBlocks, bid, &MVBlock::id);
    return !mMayWait || block != mBlocks.end();
  });
  return block == mBlocks.end() ? nullptr : *block;
}

void BlockWindow::setWaiting(bool allowed) {
  const std::scoped_lock lock(mLock);
  mMayWait = allowed;
  mChanged.signalAll();
}

std::optional<ByteRange> BlockWindow::findHole(int64_t offset) const {
  const std::scoped_lock lock(mLock);
  const int32_t first = BlockOf(offset);
  if (first >= mNextLoadBid) {
    kSimpleLog.log(LOG_INFO, "cur_bidx is out of range. cur_bidx(%d), mNextLoadBid(%d)", first,
                   mNextLoadBid);
    return std::nullopt;
  }
  auto block = std::ranges::find(mBlocks, first, &MVBlock::id);
  if (block == mBlocks.end()) {
    kSimpleLog.log(LOG_INFO, "Cannot find target first bid: %d, tpCurNode: %p", first,
                   static_cast<void*>(nullptr));
    return std::nullopt;
  }

  int32_t page = (*block)->findEmptyPage(PageOf(offset));
  // `kPages` means that this block has no such page, so the search goes on at page 0 of the next.
  while (page == MVBlock::kPages) {
    if (++block == mBlocks.end()) {
      kSimpleLog.log(LOG_INFO, "There is no empty page in current queue 1");
      return std::nullopt;
    }
    page = (*block)->findEmptyPage(0);
  }
  const int64_t start = OffsetOf((*block)->id, page);

  // If page 3 of block 2 is the first empty one and page 1 of block 3 the next filled one, the
  // range is `OffsetOf(2, 3)` to `OffsetOf(3, 1)`. Without a filled page it reaches the end of the
  // last block; the file's size isn't considered here.
  page = (*block)->findFilledPage(page);
  while (page == MVBlock::kPages && block + 1 != mBlocks.end())
    page = (*++block)->findFilledPage(0);
  return ByteRange{start, OffsetOf((*block)->id, page)};
}

void BlockWindow::push_back(MVBlockRef block) {
  const std::scoped_lock lock(mLock);
  mBlocks.push_back(std::move(block));
  // Counts without a look at the block's id, so the two must agree beforehand.
  ++mNextLoadBid;
  mChanged.signalAll();
}

void BlockWindow::pop_front() {
  const std::scoped_lock lock(mLock);
  // The window must not be empty here.
  mBlocks.pop_front();
}

void BlockWindow::moveTo(int32_t bid) {
  const std::scoped_lock lock(mLock);
  mBlocks.erase(mBlocks.begin(), std::ranges::find(mBlocks, bid, &MVBlock::id));
  if (mBlocks.empty()) mNextLoadBid = bid;
}

void BlockWindow::clear() {
  const std::scoped_lock lock(mLock);
  // `mNextLoadBid` stays as it was; `moveTo` on the empty window sets it anew.
  mBlocks.clear();
}
