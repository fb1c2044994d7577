#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

#include "common/osal/osal.h"
#include "media/libnetcache/extcache/memory_block.h"
#include "media/libnetcache/tools/cache_log.h"

// The process's stock of memory blocks and of the queues that hold them for a reader. What it lends
// comes back with the last copy, or is destroyed when the pool has gone. Any thread. To be made
// with std::make_shared. A Queue takes (-1, nullptr) for its id and owner; recycle() drops its
// blocks.
template <class Queue>
class CMVMemoryPool : public std::enable_shared_from_this<CMVMemoryPool<Queue>> {
 public:
  // Once, before the others. Blocks that can't be had now are made when they are needed.
  void initPool(int64_t bytes) {
    const std::scoped_lock lock(mLock);
    CacheAssert(mBlockPool.empty() && mQueuePool.empty(), __func__);
    for (int i = 0; i < 8; ++i) mQueuePool.push_back(std::make_unique<Queue>(-1, nullptr));
    for (int64_t count = bytes / MVBlock::kSize; count > 0; --count) {
      std::unique_ptr<MVBlock> block = MVBlock::create();
      if (!block) {
        CacheReport(LOG_INFO, REPORT_MEMORY, "Warning: failed to allocate memory block");
        return;
      }
      mBlockPool.push_back(std::move(block));
    }
  }

  // All pages are empty. Null when there is no memory.
  MVBlockRef getBlock() {
    std::unique_ptr<MVBlock> block = take(mBlockPool);
    if (!block) {
      CacheLog(LOG_INFO, "mBlockPool.size() = %d", 0);
      block = MVBlock::create();
      if (!block) return nullptr;
      block->outsidePool = true;
    }
    block->recycle();
    return lend(std::move(block), &CMVMemoryPool::putBlock);
  }

  std::shared_ptr<Queue> getQueue() {
    std::unique_ptr<Queue> queue = take(mQueuePool);
    if (!queue) {
      CacheLog(LOG_INFO, "mQueuePool.size() = %d", 0);
      queue = std::make_unique<Queue>(-1, nullptr);
    }
    return lend(std::move(queue), &CMVMemoryPool::putQueue);
  }

  // Destroys what nobody uses.
  void release() {
    // They go when the lock is free: a queue calls the pool with its own lock held.
    std::vector<std::unique_ptr<Queue>> queues;
    const std::scoped_lock lock(mLock);
    queues.swap(mQueuePool);
    mBlockPool.clear();
  }

 private:
  void putBlock(std::unique_ptr<MVBlock> block) {
    if (block->outsidePool) return;
    const std::scoped_lock lock(mLock);
    mBlockPool.push_back(std::move(block));
  }

  void putQueue(std::unique_ptr<Queue> queue) {
    queue->recycle();
    const std::scoped_lock lock(mLock);
    mQueuePool.push_back(std::move(queue));
  }

  template <class T>
  std::unique_ptr<T> take(std::vector<std::unique_ptr<T>>& pool) {
    const std::scoped_lock lock(mLock);
    if (pool.empty()) return nullptr;
    std::unique_ptr<T> item = std::move(pool.back());
    pool.pop_back();
    return item;
  }

  template <class T>
  std::shared_ptr<T> lend(std::unique_ptr<T> item, void (CMVMemoryPool::*put)(std::unique_ptr<T>)) {
    return {item.release(), [put, home = this->weak_from_this()](T* used) {
              std::unique_ptr<T> returned(used);
              if (const auto pool = home.lock()) (pool.get()->*put)(std::move(returned));
            }};
  }

  CMutex mLock;  // guards the next two
  std::vector<std::unique_ptr<MVBlock>> mBlockPool;
  std::vector<std::unique_ptr<Queue>> mQueuePool;
};
