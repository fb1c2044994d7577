#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "common/osal/osal.h"

// Owns up to 512 blocks that all go with it.
class ZudHeap {
 public:
  // Null when the heap is full.
  uint8_t* HeapNew(size_t size);
  // The places of the blocks are not used again.
  void FreeAll();

 private:
  CMutex mLock;
  std::vector<std::unique_ptr<uint8_t[]>> mBlocks;
};

// For owners that may have given their heap away: null then.
inline uint8_t* HeapNew(const std::unique_ptr<ZudHeap>& heap, size_t size) {
  return heap ? heap->HeapNew(size) : nullptr;
}
