// CMVSimpleController: files whose size is known only when they have ended, as those of a server
// that makes them while it sends.

#include <algorithm>
#include <array>

#include "media/libnetcache/simple/mv_simple_controller.h"
#include "media/libnetcache/simple/simple_log.h"
#include "media/libnetcache/tools/mv_error.h"

namespace {
constexpr size_t kLargest = 64 << 20;
// Of a live stream a viewer sees nothing until then.
constexpr int64_t kLongestGatheringUs = 2 * kUsPerSecond;

// An MP4 file can't be played before its index has come, which is often its end.
bool PlaysAsItComes(std::string_view bytes) {
  const std::string_view start = bytes.substr(0, 4096);
  const bool isMp4 = std::ranges::any_of(std::array{"ftyp", "wide", "mdat"},
                                         [start](auto type) { return start.find(type) == 4; });
  return !isMp4 || start.find("moov") != start.npos;
}
}  // namespace

bool CMVSimpleController::beginUnsized() {
  mTransfer.unsized = mPreloadSize <= 0 && mTransfer.headers.status() == 200 &&
                      !mTransfer.headers.hasContentRange();
  if (mTransfer.unsized) {
    mUnsized.bytes.clear();
    mUnsized.beganUs = mv_steady_us();
  }
  return mTransfer.unsized;
}

void CMVSimpleController::gatherUnsized(std::span<const uint8_t> page) {
  mUnsized.bytes.append(page.begin(), page.end());
  const int64_t now = mv_steady_us();
  // A segment may take its time.
  if (mIsHls) mUnsized.lastDataUs = now;
  const bool takesLong = !mIsHls && now - mUnsized.beganUs > kLongestGatheringUs;
  mTransfer.refused =
      mUnsized.bytes.size() > kLargest || (takesLong && PlaysAsItComes(mUnsized.bytes));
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
