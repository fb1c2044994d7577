#include "common/foundation/zud_heap.h"

#include "common/osal/zud_log.h"

namespace {
constexpr size_t kMaxBlocks = 512;
}  // namespace

uint8_t* ZudHeap::HeapNew(size_t size) {
  const std::scoped_lock lock(mLock);
  if (mBlocks.size() >= kMaxBlocks) {
    ZudLogPrint(LOG_ERROR, kNoTag, "ZudHeap::HeapNew match max num %d",
                static_cast<int>(mBlocks.size()));
    return nullptr;
  }
  return mBlocks.emplace_back(new uint8_t[size]).get();
}

void ZudHeap::FreeAll() {
  const std::scoped_lock lock(mLock);
  for (auto& block : mBlocks) block.reset();
}
