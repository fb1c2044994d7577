/*
 * Passes pointers to sample nodes between threads, first in, first out. A put appends a node and
 * posts the semaphore; a get claims one count and then takes the front node. The nodes themselves
 * lie in the pool's mSlots, so the pool must outlive any use of them in a data queue. Abort sets a
 * flag and posts once, and a waiter that wakes to the flag posts again for the next one.
 */
#include "media/rezav/utils/u_queue.h"

#include <mutex>

#include "media/rezav/utils/u_log.h"

namespace {

constexpr int32_t kMaxCapacity = 10000;
constexpr int32_t kLastType = 5;

void LogError(const char* text) { ULogPrintForward(ULOG_ERROR, kDefaultModule, "%s", text); }

bool IsDataKind(int32_t kind) { return kind == UQUEUE_TYPE_PCM || kind == UQUEUE_TYPE_YUV; }

// Null when the three fit together.
const char* FindFault(int32_t type, int32_t capacity, int32_t kind) {
  const bool pool = type == UQUEUE_TYPE_PACKET;
  // Types 2 and 5 pass this check although they are no data kinds; the last check refuses them.
  if (capacity < 0 || capacity > kMaxCapacity || type < UQUEUE_TYPE_PACKET || type > kLastType)
    return "UQueue: param err1";
  if (!pool && capacity != 0) return "UQueue: param err2";
  if (pool && capacity == 0) return "UQueue: param err3";
  if (pool && !IsDataKind(kind)) return "UQueue::UQueue:data_type UQUEUE_TYPE_UNKNOWN";
  if (!pool && !IsDataKind(type)) return "UQueue::UQueue:type UQUEUE_TYPE_UNKNOWN";
  return nullptr;
}

UAllocator* AllocatorFor(int32_t type, int32_t capacity, int32_t kind) {
  if (const char* fault = FindFault(type, capacity, kind)) {
    LogError(fault);
    return nullptr;
  }
  // A pool learns its sample type from `kind`, a data queue from its own type. The two enums
  // number PCM and YUV differently, 3 and 4 here but 2 and 3 for the allocator, so a cast would
  // not do.
  const bool pcm = (type == UQUEUE_TYPE_PACKET ? kind : type) == UQUEUE_TYPE_PCM;
  return UAllocatorFactory::GetAllocator(pcm ? UALLOCATOR_TYPE_PCM : UALLOCATOR_TYPE_YUV);
}

}  // namespace

// The initializers build on each other in the order the members are declared. A null allocator
// marks refused parameters: there are no slots, and the queue starts aborted so that nobody waits
// on it.
UQueue::UQueue(int32_t type, int32_t capacity, int32_t kind)
    : mType(type),
      mAllocator(AllocatorFor(type, capacity, kind)),
      mSlots(mAllocator ? capacity : 0),
      mSemaphore(static_cast<int32_t>(mSlots.size())),
      mbAborted(!mAllocator) {
  // mSlots keeps its size from here on, which keeps these pointers valid.
  for (UNode& node : mSlots) mNodes.push_back(&node);
}

UQueue::~UQueue() {
  for (UNode& node : mSlots) mAllocator->free(&node);
  UAllocatorFactory::DestoryAllocator(mAllocator);
}

bool UQueue::put(UNode* node) {
  if (!node) return false;
  if (!mAllocator) {
    LogError("UQueue::put:mAllocator == NULL");
    return false;
  }
  // The copy is made before the lock is taken, so a large buffer does not hold up the other side.
  // A put into a pool skips it and leaves the node's buffer for reuse.
  if (IsDataQueue() && !mAllocator->alloc(node)) {
    LogError("UQueue::put:mAllocator->alloc failed");
    return false;
  }
  const std::scoped_lock lock(mLock);
  mNodes.push_back(node);
  mSemaphore.posts();
  return true;
}

UNode* UQueue::flush_get(bool wait) {
  if (mbAborted) return nullptr;
  // Waits without mLock, since put needs that lock to add the node waited for.
  if (wait) mSemaphore.wait();
  if (mbAborted) {
    mSemaphore.posts();  // for the next who waits
    return nullptr;
  }
  const std::scoped_lock lock(mLock);
  // A waiting call has claimed its count above. The empty check is for a call without `wait` that
  // passed the flag just before Abort: the extra post has no node behind it.
  if ((!wait && mSemaphore.tryWait() != 0) || mNodes.empty()) return nullptr;
  UNode* const node = mNodes.front();
  mNodes.pop_front();
  return node;
}

void UQueue::Abort() {
  // The flag comes first, so that the thread woken by the post finds it set.
  mbAborted = true;
  mSemaphore.posts();
}

void UQueue::MoveAllTo(UQueue& dataQueue, UQueue& pool) {
  // Takes the oldest first and never waits. An aborted data queue gives nothing, so its nodes stay
  // there.
  if (!dataQueue.IsDataQueue() || pool.mType != UQUEUE_TYPE_PACKET) return;
  while (UNode* node = dataQueue.flush_get(false)) pool.put(node);
}

UNode* UQueue::at(int32_t index) const {
  // The lock ends with the call, so another thread may take the node out right after.
  const std::scoped_lock lock(mLock);
  return index >= 0 && index < std::ssize(mNodes) ? mNodes[index] : nullptr;
}

int32_t UQueue::size() const {
  const std::scoped_lock lock(mLock);
  return static_cast<int32_t>(mNodes.size());
}
