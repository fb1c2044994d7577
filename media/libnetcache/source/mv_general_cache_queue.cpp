/*
 * Gives one reader the bytes of queued slices in order and tells the listener where each begins
 * and ends. A read takes the front slice, announces it once, copies what has arrived, and at its
 * end removes it and tries the next. Meanwhile other threads may add slices, seek or ask for
 * figures: mLock guards the deque and the counters, while payloads are read outside it through
 * shared references. It is released before the listener is called, so that the listener may call
 * back.
 */
#include "media/libnetcache/source/mv_general_cache_queue.h"

#include <algorithm>
#include <cinttypes>
#include <utility>

#include "media/libnetcache/tools/cache_log.h"
#include "media/libnetcache/tools/mv_callbacks.h"

namespace {
constexpr CacheLogger kLog("CMVGeneralCacheQueue");
constexpr int64_t kMiB = 1 << 20;

MVMessage SliceNotice(MVNotice code, int32_t sliceId) {
  MVMessage notice(code);
  notice.setInt32("playlist slice id", sliceId);
  return notice;
}
}  // namespace

CMVGeneralCacheQueue::CMVGeneralCacheQueue(MVCacheContextRef context, int32_t ownerId,
                                           int32_t maxBufferSizeMb, IMVLoadListener& listener)
    : mContext(std::move(context)),
      mOwnerId(ownerId),
      mListener(listener),
      mMaxBufferSizeMb(maxBufferSizeMb) {
  kLog.log(LOG_INFO, "construct general cache queue, (%d, %d, %d)", ownerId, maxBufferSizeMb,
           mBufferControl);
}

int32_t CMVGeneralCacheQueue::initQueue(int64_t) {
  const MVCacheConfig& settings = mContext->config;
  const int64_t mostMb = settings.getInt32("Queue-Max_size", 32);
  // With 51200 KB free and the default 40 percent, 20480 KB or 20 MB are usable, which is below
  // the default cap of 32 MB and so becomes the limit. A non-zero "buffer_control" replaces the
  // result with 1 MB.
  const int64_t usableKb =
      mvcache_get_free_memory_kb() * settings.getInt32("MemFree-Using_rate", 40) / 100;
  const int32_t control = settings.getInt32("buffer_control", 0);
  const auto limitMb = static_cast<int32_t>(control ? 1 : std::min(mostMb, usableKb / 1024));
  kLog.report(LOG_INFO, mOwnerId,
              "Memory Queue Size (%d) MB, Free Memory (%" PRId64 ") KB, Enable BufferControl (%d)",
              limitMb, usableKb, control);
  const std::scoped_lock lock(mLock);
  mBufferControl = control;
  mMaxBufferSizeMb = limitMb;
  return 0;
}

// The mode and the memory limit stay as configured. With the latest id back at -1, the next slice
// may have any number without being told as a skip.
void CMVGeneralCacheQueue::recycle() {
  const std::scoped_lock lock(mLock);
  mChunks.clear();
  mFrontBegun = mStaysAtEnd = false;
  mQueueMemorySize = 0;
  mLatestId = -1;
}

// An ended slice is finished and the next one tried within the same call, so the reader gets no 0
// merely for crossing a border. A 0 comes from a slice still filling, an empty queue or a single
// slice at its end.
int32_t CMVGeneralCacheQueue::readData(std::span<uint8_t> buffer) {
  for (bool follows = false; const MVSliceRef chunk = currentChunk(follows); follows = true) {
    if (const std::optional<int32_t> count = readChunk(*chunk, buffer)) return *count;
    if (!finishChunk(*chunk)) break;
  }
  return 0;
}

void CMVGeneralCacheQueue::waitForData(int64_t count, std::chrono::milliseconds limit) {
  std::unique_lock lock(mLock);
  if (mChunks.empty() || mStaysAtEnd) {
    mChunkAdded.waitRelative(lock, limit);
    return;
  }
  // Holding the reference lets the lock go, so that others can add slices or recycle during the
  // wait.
  const MVSliceRef chunk = mChunks.front();
  lock.unlock();
  // A slice that must be whole is awaited to its end, whatever count was asked. The min keeps the
  // target from overflowing: a position of INT64_MAX - 10 with a count of 50 gives INT64_MAX.
  const int64_t wanted = chunk->completeBeforeRead ? INT32_MAX : count;
  chunk->payload.waitFor(std::min(chunk->readPosition.load(), INT64_MAX - wanted) + wanted, limit);
}

MVSliceRef CMVGeneralCacheQueue::currentChunk(bool follows) {
  std::unique_lock lock(mLock);
  const int32_t latestId = mLatestId;
  MVSliceRef chunk = mChunks.empty() ? nullptr : mChunks.front();
  // The first read of a slice sets the flag and goes on to the notices; later reads return here.
  // An empty queue leaves the flag alone.
  if (chunk && std::exchange(mFrontBegun, true)) return chunk;
  lock.unlock();

  if (!chunk) {
    MVMessage empty = SliceNotice(MV_NOTICE_SLICE_READ_END, latestId);
    empty.setInt32("read eof no report", 1);
    mListener.notify(empty);
    return nullptr;
  }
  // After slice 7, an 8 passes in silence and a 9 is told as a skip from 7 to 9. At -1 there is no
  // earlier slice to compare with. The sum is made in 64 bits, as the largest 32-bit id plus one
  // would overflow.
  if (latestId != -1 && chunk->sliceId != int64_t{latestId} + 1) {
    kLog.log(LOG_ERROR, "Ts number skip netcache %slatest id:%d,now id:%d", follows ? "" : "00 ",
             latestId, chunk->sliceId);
    MVMessage skip(MV_NOTICE_SLICES_SKIPPED);
    skip.setInt32("befor skip slice id", latestId);
    skip.setInt32("after skip slice id", chunk->sliceId);
    mListener.notify(skip);
  }
  if (follows) kLog.log(LOG_INFO, "read next ts(%d)", chunk->sliceId);
  kLog.log(LOG_INFO, "report read start msg, chunkid(%d, %d)", chunk->sliceId, chunk->gearIndex);
  MVMessage start = SliceNotice(MV_NOTICE_SLICE_READ_START, chunk->sliceId);
  start.setInt32("playlist slice gear index", chunk->gearIndex);
  mListener.notify(start);
  return chunk;
}

std::optional<int32_t> CMVGeneralCacheQueue::readChunk(MVSliceUnit& chunk,
                                                       std::span<uint8_t> buffer) const {
  const SlicePayload::Progress progress = chunk.payload.progress();
  const int64_t position = chunk.readPosition;
  if (progress.sized && progress.size > 0 && position >= progress.size) return std::nullopt;
  // An early end settles both cases: a withheld slice gives up the bytes it has, and one read to
  // its last arrived byte is over. Otherwise the 0 tells the reader to come again.
  const bool withheld = chunk.completeBeforeRead && !progress.isWhole();
  if (withheld || position >= progress.downloaded)
    return progress.endedEarly ? std::nullopt : std::optional(0);
  if (!progress.allocated) {
    kLog.log(LOG_ERROR, "CRASH!!! current chunk id(%d)", chunk.sliceId);
    return 0;
  }
  const int32_t count = chunk.payload.copy(position, buffer);
  chunk.readPosition = position + count;
  return count;
}

bool CMVGeneralCacheQueue::finishChunk(const MVSliceUnit& chunk) {
  const SlicePayload::Progress progress = chunk.payload.progress();
  const int64_t position = chunk.readPosition;
  kLog.log(LOG_INFO,
           "report read eof msg, chunkid(%d),time(%d, %d, %" PRId64 ") postion(%" PRId64
           ", %" PRId64 ", %" PRId64 ") update",
           chunk.sliceId, chunk.completeBeforeRead, progress.endedEarly,
           progress.downloaded - position, position, progress.downloaded, progress.size);

  // The slice leaves first: on the notice, the controller looks for room.
  std::unique_lock lock(mLock);
  // One that was cut short is expected again, under the same id.
  if (!progress.endedEarly) mLatestId = chunk.sliceId;
  // A recycle may have emptied the queue since the slice was taken, and then there is nothing to
  // pop.
  const bool leaves = !mSingleSlice && !mChunks.empty();
  mStaysAtEnd = !leaves;
  if (leaves) {
    if (progress.sized) mQueueMemorySize -= progress.size;
    mChunks.pop_front();
    mFrontBegun = false;
  }
  lock.unlock();

  MVMessage end = SliceNotice(MV_NOTICE_SLICE_READ_END, chunk.sliceId);
  if (leaves && chunk.timedOut) end.setInt32("dl_timeout", 1);
  mListener.notify(end);
  return leaves;
}

void CMVGeneralCacheQueue::config(const MVMessage& parameters) {
  {
    // The block ends before the calls below, since they take the same lock, which is not
    // recursive. "chunk_file_size" is added to the count and does not replace it.
    const std::scoped_lock lock(mLock);
    parameters.findInt32("max_buffer_size_mb", &mMaxBufferSizeMb);
    mQueueMemorySize += parameters.int64Or("chunk_file_size", 0);
  }
  if (auto chunk = parameters.findObject<MVSliceUnit>("new_chunk_parcel"))
    addChunk(std::move(chunk));
  if (parameters.int32Or("check_buffer", 0) == 1) initQueue(0);
  if (int64_t offset = 0; parameters.findInt64("seek_off", &offset)) seekInSlice(offset);
  if (int32_t single = 0; parameters.findInt32("sigle_slice", &single)) {
    const std::scoped_lock lock(mLock);
    mSingleSlice = single != 0;
  }
}

void CMVGeneralCacheQueue::addChunk(MVSliceRef chunk) {
  // The flag belongs to the slice, so handing over the same one twice queues it once.
  if (chunk->inMemoryQueue.exchange(true)) return;
  kLog.log(LOG_INFO,
           "add new chunk memory item(%d): size(%" PRId64 "), fileid(%s), vid(%s), payload(%p)",
           chunk->sliceId, chunk->payload.progress().size, chunk->fileId.c_str(),
           chunk->vidKey.c_str(), chunk->payload.address());
  const std::scoped_lock lock(mLock);
  // Uses up the offset of a seek that found the queue empty; the slices after this one start at 0.
  chunk->readPosition = std::exchange(mStartOffset, 0);
  mChunks.push_back(std::move(chunk));
  mChunkAdded.signal();
}

void CMVGeneralCacheQueue::seekInSlice(int64_t offset) {
  const std::scoped_lock lock(mLock);
  if (!mSingleSlice) return;
  kLog.log(LOG_INFO, "mQueue Size: %zu", mChunks.size());
  if (mChunks.empty()) {
    mStartOffset = offset;
    return;
  }
  const SlicePayload::Progress progress = mChunks.front()->payload.progress();
  // With a size of 100, a seek to 500 lands on 100, which the next read takes as the end. Before
  // the size is known the offset stays as given, and a slice still filling gives 0 until bytes
  // beyond it arrive.
  if (progress.sized) offset = std::min(offset, progress.size);
  mChunks.front()->readPosition = offset;
  mStaysAtEnd = false;
  kLog.log(LOG_INFO, "Queue seek to %" PRId64, offset);
}

int32_t CMVGeneralCacheQueue::getInfo(MVMessage& query) {
  constexpr char kBefore[] = "cur_buffer_size_mb_before_chunk";
  const std::scoped_lock lock(mLock);
  kLog.log(LOG_INFO, "mMaxBufferSizeMb: %d, mQueueMemorySize: %" PRId64, mMaxBufferSizeMb,
           mQueueMemorySize);
  MVMessage answers;
  answers.setInt32("max_buffer_size_mb", mMaxBufferSizeMb);
  answers.setInt32("cur_avail_data_size_mb", static_cast<int32_t>(unreadBytes() / kMiB));
  answers.setInt32(kBefore, static_cast<int32_t>(bytesBefore(query.int32Or(kBefore, -1)) / kMiB));
  query.fillFrom(answers);
  return 0;
}

// As far as they follow one another without a gap.
int64_t CMVGeneralCacheQueue::unreadBytes() const {
  int64_t sum = 0;
  for (const MVSliceRef& chunk : mChunks) {
    const SlicePayload::Progress progress = chunk->payload.progress();
    // A seek can put the reader ahead of what has arrived, which must not count as negative.
    sum += std::max<int64_t>(progress.downloaded - chunk->readPosition, 0);
    if (progress.downloaded < progress.size) break;
  }
  return sum;
}

// A slice that is still filling counts with its full size. When the id is not in the queue, the
// sum covers all the slices in it.
int64_t CMVGeneralCacheQueue::bytesBefore(int32_t chunkId) const {
  int64_t sum = 0;
  for (const MVSliceRef& chunk : mChunks) {
    if (chunk->sliceId == chunkId) break;
    const SlicePayload::Progress progress = chunk->payload.progress();
    sum += std::max(progress.size, progress.downloaded);
  }
  return sum;
}

int32_t CMVGeneralCacheQueue::chunkCount() const {
  const std::scoped_lock lock(mLock);
  return static_cast<int32_t>(mChunks.size());
}

int32_t CMVGeneralCacheQueue::saveDataToExtCache(const std::string& vid, const std::string& fileId,
                                                 int32_t chunkId, std::span<const uint8_t> data) {
  kLog.log(LOG_ERROR, "saveDataToExtCache vid(%s), fileid(%s), chunkid(%d), size(%zu)", vid.c_str(),
           fileId.c_str(), chunkId, data.size());
  mContext->storage.saveBuffer(vid, fileId, chunkId, data, 1);
  return -1;
}
