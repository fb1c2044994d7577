#pragma once

#include <atomic>
#include <deque>
#include <vector>

#include "media/rezav/utils/u_allocator.h"
#include "media/rezav/utils/u_lock.h"

enum UQueueType : int32_t {
  UQUEUE_TYPE_PACKET = 1,  // a pool of free nodes
  UQUEUE_TYPE_UNKNOWN = 2,
  UQUEUE_TYPE_PCM = 3,  // data queues: a put copies the node's bytes
  UQUEUE_TYPE_YUV = 4,
};

// Hands buffers of samples from one thread to another. A pool owns the nodes: the producer takes
// one from it and puts it into a data queue, the consumer takes it there and puts it back.
class UQueue {
 public:
  // A pool starts with `capacity` nodes for the data of `kind`, PCM or YUV; a data queue has
  // capacity 0. Anything else is logged and leaves a queue that takes and gives nothing.
  UQueue(int32_t type, int32_t capacity, int32_t kind);
  ~UQueue();

  bool IsUsable() const { return mAllocator != nullptr; }

  // False when the node is not queued: there is none, or a data queue finds no bytes in it.
  bool put(UNode* node);
  // The oldest node. Null when the queue is aborted or, without `wait`, empty.
  UNode* flush_get(bool wait);
  // Ends all waiting, now and later.
  void Abort();
  static void MoveAllTo(UQueue& dataQueue, UQueue& pool);

  // These leave the node in the queue. Null when there is no such node.
  UNode* front() const { return at(0); }
  UNode* at(int32_t index) const;
  int32_t size() const;

 private:
  bool IsDataQueue() const { return mType == UQUEUE_TYPE_PCM || mType == UQUEUE_TYPE_YUV; }

  const int32_t mType;
  UAllocator* const mAllocator;
  std::vector<UNode> mSlots;  // the nodes of a pool
  USemaphore mSemaphore;      // counts the nodes that nobody has claimed
  std::atomic<bool> mbAborted;

  mutable ULock mLock;  // guards the nodes
  std::deque<UNode*> mNodes;
};
