#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <deque>
#include <mutex>
#include <span>

#include "media/libnetcache/extcache/memory_block.h"
#include "media/libnetcache/tools/mv_cache_config.h"
#include "media/libnetcache/tools/mv_condition.h"
#include "media/libnetcache/tools/mv_message.h"

class IMVLoadController;
class MVSource;

// A byte source's window onto its file: consecutive blocks, of which the last may still be filling.
// The controller's worker appends; one reader reads and seeks. The controller is called without the
// lock. Get one from MVCacheContext::allocQueue.
class CMVCacheQueue {
 public:
  enum AppendResult : int32_t {
    kAppended = 0,
    kFull = -1,
    kWrongBlock = -2,  // null, or not the next one
    kAlreadyQueued = -3,
    kAppendsStopped = -4,
  };

  CMVCacheQueue(int32_t id, MVSource* owner) : mOwner(owner), mId(id) {}
  ~CMVCacheQueue();

  // Begins a new use, without a controller. The water marks stay as the last user left them.
  void assign(int32_t id, MVSource* owner, const MVCacheConfig& settings);
  // The controller must live while `readData`, `seekTo` or `appendBlock` may run.
  void setController(IMVLoadController* controller);
  // Takes "high_threshold" and "low_threshold", in blocks.
  void config(const MVMessage& parameters);

  // Places the reader of an empty queue. Returns 0.
  int32_t initQueue(int64_t offset);
  // Drops all blocks.
  void recycle();

  // Up to the end of the current page; 0 when that hasn't arrived. When the queue is empty, it
  // waits for the controller to handle MV_LOAD_APPEND_DATA.
  int32_t readData(std::span<uint8_t> buffer);
  // After a read of nothing. Rests until `count` bytes or the rest of the block have arrived; when
  // the time is over, whatever has.
  void waitForData(int64_t count, std::chrono::milliseconds limit);
  // Drops the blocks before the offset. -1 when it can't be served: then `recycle` and `initQueue`.
  int32_t seekTo(int64_t offset);

  AppendResult appendBlock(const MVBlockRef& block);
  // The transfer has written its pages up to this offset. Cheap enough to follow each page.
  void onWritten(int64_t offset) {
    if (offset >= mAwaitedOff.load(std::memory_order_relaxed)) wakeReader();
  }
  // Around a seek, so that no block of the old position gets in.
  void stopAppends();
  void allowAppends();

  int32_t blockCount() const;

 private:
  using Lock = std::unique_lock<std::mutex>;

  static constexpr int64_t kNobodyWaits = INT64_MAX;

  void updateWaterMarks();
  void wakeReader();
  // These need mLock; those that take it may let go of it.
  int32_t readIndex() const;
  bool askForBlock(Lock& lock);
  void askForMoreWhenLow(Lock& lock);
  void adjustController(Lock& lock);
  void popFront();

  // Apart in the processor's cache: for each page the transfer reads one, the reader takes the
  // other.
  alignas(64) std::atomic<int64_t> mAwaitedOff{kNobodyWaits};
  alignas(64) mutable std::mutex mLock;  // guards the rest
  MVCondition mDataArrived;
  std::deque<MVBlockRef> mBlocks;
  MVSource* mOwner;
  IMVLoadController* mController = nullptr;
  const MVCacheConfig* mSettings = nullptr;
  int32_t mId;           // the source's, for the log
  int32_t mTailBid = 0;  // the id that the next block must have
  int64_t mOff = 0;      // the reader's position in the file, within the first block
  int32_t mHighWaterThreshold = 8;
  int32_t mLowWaterThreshold = 4;
  int32_t mMemFreeUseRate = 40;  // percent of the free memory that the blocks may take
  bool mAppendsStopped = false;
  bool mControllerAdjusted = false;  // it was sent back to mTailBid, and no block has fitted since
};
