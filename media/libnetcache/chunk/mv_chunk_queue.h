#pragma once

#include <cstdint>
#include <deque>
#include <mutex>
#include <span>
#include <vector>

#include "media/libnetcache/tools/mv_cache_config.h"
#include "media/libnetcache/tools/mv_condition.h"

class IMVLoadController;

// One piece of a timed stream, as it arrived.
struct mvchunk {
  std::vector<uint8_t> data = {};
  int64_t timestamp = -1;  // ms; -1 when it has none
  bool end = false;        // has no data, and ends the stream
  // The queue's when the chunk's transfer began.
  int64_t generation = 0;
};

// The chunks between a timed stream's transfer and its reader, first in, first out. A full queue
// holds the writer back, so the reader sets the pace. Any thread.
class CMVChunkQueue {
 public:
  CMVChunkQueue(const MVCacheConfig& config, int32_t id, IMVLoadController* owner);
  ~CMVChunkQueue();

  // "high_threshold" and "low_threshold", in MiB.
  void config(const MVMessage& marks);
  // For a new reader: undoes `abort`, and lowers the marks when memory is short. Returns 0.
  int32_t initQueue(int64_t offset);
  void setOwner(IMVLoadController* owner);
  void setId(int32_t id);

  // Copies from the oldest chunk only. The bytes copied; 0 when there are none yet; MVERR_EOF from
  // the end chunk on, until `recycle`.
  int32_t readData(std::span<uint8_t> destination, int64_t* timestamp);
  // Whether the reader has got any bytes since `initQueue`.
  bool wasRead() const;
  // What was read is gone, so the caller has to load anew.
  int32_t seek(int64_t /*timestamp*/, int32_t /*flags*/) { return -1; }

  // Queues the chunk, then waits while the queue is above its high mark. -1 for a chunk of an
  // earlier generation.
  int32_t appendBlock(mvchunk chunk);
  // Drops all chunks and begins a generation: a transfer that began before can neither add to the
  // queue nor wait for it.
  void recycle();
  int64_t generation() const;
  // No writer waits any more, until `initQueue`. Returns 0.
  int32_t abort();

 private:
  const int32_t mMemFreeUseRate;  // percent of the free memory

  mutable std::mutex mLock;  // guards the rest
  MVCondition mSpaceFreed;
  int32_t mId;
  IMVLoadController* mOwner;
  std::deque<mvchunk> mChunks;
  size_t mReadPosition = 0;  // in the oldest chunk
  int64_t mTotalSize = 0;    // bytes not yet read
  int64_t mGeneration = 0;
  int32_t mHighWaterThreshold = 8;  // MiB
  int32_t mLowWaterThreshold = 4;
  bool mAbort = false;
  bool mWasRead = false;
};
