#pragma once

#include <chrono>
#include <cstdint>
#include <deque>
#include <mutex>
#include <optional>
#include <span>
#include <string>

#include "media/libnetcache/base/mv_cache_context.h"
#include "media/libnetcache/base/mv_listener.h"
#include "media/libnetcache/general/mv_slice_unit.h"
#include "media/libnetcache/tools/mv_condition.h"

// The slices that lie before a segment source's reader, in order; they may still be filling. One
// thread reads; any may make the other calls. The listener hears, on the reader's thread and
// without the lock, when a slice begins or ends and when ids are left out.
class CMVGeneralCacheQueue : public IMVSliceQueue {
 public:
  // The listener outlives it.
  CMVGeneralCacheQueue(MVCacheContextRef context, int32_t ownerId, int32_t maxBufferSizeMb,
                       IMVLoadListener& listener);

  // Sets the memory limit by the settings and the free memory. Returns 0.
  int32_t initQueue(int64_t offset);
  // From one slice only; 0 when nothing can be read now.
  int32_t readData(std::span<uint8_t> buffer);
  // After a read of nothing. Rests until `count` bytes, the slice's end or the first slice have
  // arrived, or the time is over.
  void waitForData(int64_t count, std::chrono::milliseconds limit);
  // Moves nothing: a single slice is sought with "seek_off".
  int64_t seekTo(int64_t offset) const { return offset; }
  // Drops all slices.
  void recycle();

  // Also "max_buffer_size_mb", "chunk_file_size", "seek_off" and "sigle_slice".
  void config(const MVMessage& parameters) override;
  int32_t getInfo(MVMessage& query) override;
  int32_t chunkCount() const override;

  // Always answers -1.
  int32_t saveDataToExtCache(const std::string& vid, const std::string& fileId, int32_t chunkId,
                             std::span<const uint8_t> data);

 private:
  // Null when the queue is empty. `follows`: the slice before has ended in this very read.
  MVSliceRef currentChunk(bool follows);
  // Nothing when the slice has ended.
  std::optional<int32_t> readChunk(MVSliceUnit& chunk, std::span<uint8_t> buffer) const;
  // False when the reader stays at its end.
  bool finishChunk(const MVSliceUnit& chunk);
  void addChunk(MVSliceRef chunk);
  void seekInSlice(int64_t offset);

  // These need mLock.
  int64_t unreadBytes() const;
  int64_t bytesBefore(int32_t chunkId) const;

  const MVCacheContextRef mContext;
  const int32_t mOwnerId;
  IMVLoadListener& mListener;

  mutable std::mutex mLock;  // guards the rest
  MVCondition mChunkAdded;
  std::deque<MVSliceRef> mChunks;
  bool mStaysAtEnd = false;  // of the single slice
  bool mFrontBegun = false;  // the listener knows that the reader is in the first slice
  int32_t mLatestId = -1;    // of the last slice that was read to its end
  int64_t mStartOffset = 0;  // of a seek that came before the single slice
  int64_t mQueueMemorySize = 0;
  int32_t mMaxBufferSizeMb;
  int32_t mBufferControl = 0;
  bool mSingleSlice = false;  // it stays in the queue, so that the reader may go back
};
