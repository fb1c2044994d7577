/*
 * Holds one slice's bytes and counts behind a single mutex, so that the reader can copy from a
 * buffer that is still being filled. A transfer makes the buffer with `allocate` or
 * `allocateGrowing` and fills it through `append`, while `adopt` brings a whole slice at once. The
 * reader sleeps in `waitFor`, whose condition `hasAwaited` judges from the counts.
 */
#include "media/libnetcache/general/mv_slice_unit.h"

#include <algorithm>
#include <new>

#include "media/libnetcache/tools/mv_clock.h"

namespace {
// A server names the size, and the disk cache counts in 32 bits.
constexpr int64_t kLargestSlice = INT32_MAX;
// One whose server tells no size may never end. Ten seconds of the best pictures are shorter.
constexpr int64_t kLargestUnsized = 128 << 20;
}  // namespace

SlicePayload::Progress SlicePayload::progress() const {
  const std::scoped_lock lock(mLock);
  return mProgress;
}

void SlicePayload::expect(int64_t size) {
  const std::scoped_lock lock(mLock);
  mProgress.size = size;
}

bool SlicePayload::allocate(int64_t size) {
  if (size > kLargestSlice) return false;
  const std::scoped_lock lock(mLock);
  try {
    mBytes.reserve(size);
  } catch (const std::bad_alloc&) {
    return false;
  }
  mProgress.size = size;
  // Set only after `reserve` has succeeded, so that a failure leaves the counts alone. The signal
  // matters after `allocateGrowing`: if 500 bytes are in and the size turns out to be 500, the
  // slice is whole now, and no further `append` need come.
  mProgress.allocated = mProgress.sized = true;
  mArrived.signal();
  return true;
}

void SlicePayload::allocateGrowing() {
  const std::scoped_lock lock(mLock);
  mProgress.size = 0;
  mProgress.allocated = true;
}

SlicePayload::Write SlicePayload::append(std::span<const uint8_t> bytes) {
  const std::scoped_lock lock(mLock);
  const int64_t end = mProgress.downloaded + std::ssize(bytes);
  // With 90 of 100 bytes in, 10 more fit, and 11 are refused as a whole.
  if (mProgress.sized && end > mProgress.size) return Write::kTooLong;
  if (end > (mProgress.sized ? kLargestSlice : kLargestUnsized)) return Write::kNoMemory;
  try {
    mBytes.insert(mBytes.end(), bytes.begin(), bytes.end());
  } catch (const std::bad_alloc&) {
    return Write::kNoMemory;
  }
  mProgress.downloaded = end;
  if (hasAwaited()) mArrived.signal();
  return Write::kDone;
}

void SlicePayload::adopt(std::vector<uint8_t> whole) {
  const std::scoped_lock lock(mLock);
  mBytes = std::move(whole);
  const int64_t size = std::ssize(mBytes);
  mProgress = {.size = size, .downloaded = size, .allocated = true, .sized = true};
  mArrived.signal();
}

void SlicePayload::endEarly() {
  const std::scoped_lock lock(mLock);
  mProgress.endedEarly = true;
  mArrived.signal();
}

void SlicePayload::freeBytes() {
  const std::scoped_lock lock(mLock);
  // Assigning a new vector gives the memory back, where the vector's `clear` would keep its
  // capacity.
  mBytes = std::vector<uint8_t>();
  mProgress.allocated = false;
}

void SlicePayload::clear() {
  const std::scoped_lock lock(mLock);
  mBytes = std::vector<uint8_t>();
  mProgress = {.size = 0};
}

void SlicePayload::waitFor(int64_t downloaded, std::chrono::milliseconds limit) {
  std::unique_lock lock(mLock);
  mAwaited = downloaded;
  mArrived.waitRelative(lock, limit, [this] { return hasAwaited(); });
}

bool SlicePayload::hasAwaited() const {
  // A wait past the end finishes with the slice: 1200 bytes awaited of a 1000-byte slice end at
  // 1000. This needs `sized`, since a guess from `expect` may be reached too early.
  return mProgress.downloaded >= mAwaited || mProgress.endedEarly ||
         (mProgress.sized && mProgress.isWhole());
}

int32_t SlicePayload::copy(int64_t position, std::span<uint8_t> buffer) const {
  const std::scoped_lock lock(mLock);
  const int64_t count = std::min(std::ssize(buffer), std::ssize(mBytes) - position);
  if (count <= 0) return 0;
  std::copy_n(mBytes.begin() + position, count, buffer.begin());
  return static_cast<int32_t>(count);
}

std::span<const uint8_t> SlicePayload::bytes() const {
  const std::scoped_lock lock(mLock);
  return mBytes;
}

bool MVSliceUnit::isOutOfTime(int64_t nowUs) const {
  return downloadTimeoutMs > 0 && nowUs - firstStartUs > downloadTimeoutMs * kUsPerMs;
}
