#include "media/libnetcache/extcache/memory_pool.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

namespace {
struct Queue {
  Queue(int32_t, void*) {}
  void recycle() { blocks.clear(); }
  std::vector<MVBlockRef> blocks;
};
using Pool = CMVMemoryPool<Queue>;

using Page = std::vector<uint8_t>;
}  // namespace

TEST(MemoryBlock, ShowsFilledPagesOnly) {
  const auto block = MVBlock::create();
  EXPECT_EQ(block->findFilledPage(0), MVBlock::kPages);
  for (const int32_t page : {0, 1, 700}) block->writePage(Page(MVS_PAGE_SIZE, 7), page);
  const struct {
    int32_t start, empty, filled;
  } cases[] = {{0, 2, 0}, {2, 2, 700}, {700, 701, 700}, {701, 701, 1024}, {1023, 1023, 1024}};
  for (const auto& [start, empty, filled] : cases) {
    EXPECT_EQ(block->findEmptyPage(start), empty) << start;
    EXPECT_EQ(block->findFilledPage(start), filled) << start;
  }

  Page read(100);
  EXPECT_EQ(block->readPage(read, 0, 2), 0);
  EXPECT_EQ(block->readPage(read, 1000, 700), 24);
  EXPECT_EQ(read[23], 7);
  EXPECT_EQ(read[24], 0);

  block->writePage(Page{1, 2}, 700);
  EXPECT_EQ(block->readPage(read, 1, 700), 100);
  EXPECT_EQ(read[0], 2);
  EXPECT_EQ(read[1], 0);
}

TEST(MemoryBlock, IsReadWhileItFills) {
  const auto block = MVBlock::create();
  std::thread writer([&] {
    for (int32_t i = 0; i < MVBlock::kPages; ++i) block->writePage(Page(MVS_PAGE_SIZE, i), i);
  });
  Page read(MVS_PAGE_SIZE);
  for (int32_t page = 0; page < MVBlock::kPages;) {
    if (block->readPage(read, 0, page) == 0) continue;
    EXPECT_EQ(read, Page(MVS_PAGE_SIZE, page));
    ++page;
  }
  writer.join();
}

TEST(MemoryPool, LendsItsBlocksAgainEmpty) {
  const auto pool = std::make_shared<Pool>();
  pool->initPool(MVBlock::kSize);
  MVBlockRef block = pool->getBlock();
  const MVBlock* const pooled = block.get();
  block->writePage(Page(MVS_PAGE_SIZE), 3);
  block.reset();
  block = pool->getBlock();
  EXPECT_EQ(block.get(), pooled);
  EXPECT_EQ(block->findFilledPage(0), MVBlock::kPages);
}

TEST(MemoryPool, QueuesComeBackWithoutBlocks) {
  auto pool = std::make_shared<Pool>();
  pool->initPool(0);
  const std::weak_ptr<MVBlock> queued = [&] {
    const auto queue = pool->getQueue();
    queue->blocks.push_back(pool->getBlock());
    return queue->blocks.front();
  }();
  EXPECT_TRUE(queued.expired());

  const MVBlockRef outlives = pool->getBlock();
  pool.reset();
  outlives->writePage(Page(MVS_PAGE_SIZE), 0);
}
