#include "common/foundation/zud_heap.h"

#include <gtest/gtest.h>

#include <set>

TEST(Heap, HandsOut512BlocksAndNoMore) {
  ZudHeap heap;
  std::set<uint8_t*> blocks;
  for (int i = 0; i < 512; ++i) blocks.insert(heap.HeapNew(i % 2));
  EXPECT_EQ(blocks.size(), 512u);
  EXPECT_EQ(blocks.count(nullptr), 0u);
  heap.FreeAll();
  EXPECT_EQ(heap.HeapNew(1), nullptr);
}
