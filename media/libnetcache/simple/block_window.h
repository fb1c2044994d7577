#pragma once

#include <cstdint>
#include <deque>
#include <mutex>
#include <optional>

#include "media/libnetcache/extcache/memory_block.h"
#include "media/libnetcache/tools/mv_condition.h"

// Bytes of a file; the end isn't one of them.
struct ByteRange {
  int64_t start = 0;
  int64_t end = 0;

  bool operator==(const ByteRange&) const = default;
};

constexpr int32_t BlockOf(int64_t offset) { return static_cast<int32_t>(offset / MVBlock::kSize); }
constexpr int32_t PageOf(int64_t offset) {
  return static_cast<int32_t>(offset % MVBlock::kSize / MVS_PAGE_SIZE);
}
constexpr int64_t OffsetOf(int32_t block, int32_t page = 0) {
  return int64_t{block} * MVBlock::kSize + page * MVS_PAGE_SIZE;
}

// The consecutive blocks that a controller is filling. Its worker changes it; the transfer's thread
// only gets blocks from it.
class BlockWindow {
 public:
  int32_t size() const;
  // The id of the block to come behind the last.
  int32_t nextLoadBid() const;
  // Null when it is empty.
  MVBlockRef head() const;
  // Null when it isn't here.
  MVBlockRef getBlock(int32_t bid) const;
  // Waits for it, unless `setWaiting(false)` was called.
  MVBlockRef awaitBlock(int32_t bid);
  void setWaiting(bool allowed);
  // The first run of empty pages from `offset` on.
  std::optional<ByteRange> findHole(int64_t offset) const;

  // The block's id is `nextLoadBid`.
  void push_back(MVBlockRef block);
  void pop_front();
  // Drops the blocks before this one; all, when it isn't here, and then it is the next to come.
  void moveTo(int32_t bid);
  void clear();

 private:
  mutable std::mutex mLock;  // guards all others
  MVCondition mChanged;
  bool mMayWait = true;
  std::deque<MVBlockRef> mBlocks;
  int32_t mNextLoadBid = 0;
};
