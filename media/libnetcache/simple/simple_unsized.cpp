// CMVSimpleController: files whose size is known only when they have ended, as those of a server
// that makes them while it sends.

#include "media/libnetcache/simple/mv_simple_controller.h"
#include "media/libnetcache/simple/simple_log.h"
#include "media/libnetcache/tools/mv_error.h"

namespace {
constexpr size_t kLargest = 64 << 20;
}  // namespace

bool CMVSimpleController::beginUnsized() {
  mTransfer.unsized = mPreloadSize <= 0 && mTransfer.headers.status() == 200 &&
                      !mTransfer.headers.hasContentRange();
  if (mTransfer.unsized) mUnsized.bytes.clear();
  return mTransfer.unsized;
}

void CMVSimpleController::gatherUnsized(std::span<const uint8_t> page) {
  mUnsized.bytes.append(page.begin(), page.end());
  // A segment may take its time. But a film that isn't whole when a try is over is a long one, or a
  // live stream, and won't fit.
  if (mIsHls) mUnsized.lastDataUs = mv_steady_us();
  mTransfer.refused = mUnsized.bytes.size() > kLargest;
  if (mTransfer.refused) postMsg(transferMessage(MV_LOAD_END));
}

void CMVSimpleController::onUnsizedEnd() {
  const int64_t size = std::ssize(mUnsized.bytes);
  kSimpleLog.log(LOG_INFO, "a file without a size has ended after %ld bytes", size);
  if (size == 0 || mTransfer.refused) return failForGood(MVERR_SIZE);
  mRetryPause.reset();
  // The download library ends a transfer at the end of the range that was asked for.
  if (size >= mTransfer.range.end && !std::exchange(mUnsized.outgrowsRange, true)) return;

  mUnsized.whole = true;
  mFileSize = size;
  for (int32_t bid = mBlocks.nextLoadBid() - mBlocks.size(); bid < mBlocks.nextLoadBid(); ++bid)
    fillFromUnsized(*mBlocks.getBlock(bid));
  notifyFileSize(size);
  // Next time the server may send another size, and again not tell.
  if (!mIsHls) mContext->storage.cleanFile(mFileId.get());
  appendToQueue();
}

void CMVSimpleController::fillFromUnsized(MVBlock& block) const {
  const std::span bytes(reinterpret_cast<const uint8_t*>(mUnsized.bytes.data()),
                        mUnsized.bytes.size());
  for (int32_t page = 0; page < MVBlock::kPages; ++page) {
    const size_t offset = OffsetOf(block.id, page);
    if (offset >= bytes.size()) return;
    block.writePage(bytes.subspan(offset, std::min<size_t>(MVS_PAGE_SIZE, bytes.size() - offset)),
                    page);
  }
}
