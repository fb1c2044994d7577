/*
 * Drives a pooled queue with a controller double that records what it is asked and loads nothing,
 * so the tests append the blocks themselves. Blocks are 1 MiB in 1024 pages of 1 KiB, which the
 * offsets in the tests build on.
 */
#include "media/libnetcache/base/mv_cache_queue.h"

#include <gmock/gmock.h>

#include <future>

#include "media/libnetcache/base/test_doubles.h"
#include "media/libnetcache/tools/mv_callbacks.h"

namespace {
using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;
constexpr int64_t kMiB = MVBlock::kSize;

class CacheQueue : public testing::Test {
 protected:
  CacheQueue() { mQueue->setController(&mController); }
  ~CacheQueue() override { mvcache_set_free_memory_callback(nullptr); }

  // Every byte of it is its id.
  MVBlockRef block(int32_t id, int32_t firstPage = 0, int32_t endPage = MVBlock::kPages) {
    // Pages outside the range stay unwritten; 0 to 0 gives a block without data.
    MVBlockRef made = mContext->pool->getBlock();
    made->id = id;
    const std::vector<uint8_t> page(MVS_PAGE_SIZE, id);
    for (int32_t index = firstPage; index < endPage; ++index) made->writePage(page, index);
    return made;
  }
  // Counts the blocks taken, which is the high mark in force. `recycle` comes first because
  // `initQueue` needs an empty queue.
  int32_t appendUntilFull() {
    mQueue->recycle();
    mQueue->initQueue(0);
    int32_t id = 0;
    while (mQueue->appendBlock(block(id, 0, 0)) == CMVCacheQueue::kAppended) ++id;
    return id;
  }

  // Members are destroyed in reverse order, so the queue goes before the controller and the
  // context it uses.
  MVCacheContextRef mContext = std::make_shared<MVCacheContext>();
  IdleController mController{mContext};
  std::shared_ptr<CMVCacheQueue> mQueue = mContext->allocQueue(1, nullptr);
  std::vector<uint8_t> mBuffer = std::vector<uint8_t>(4096);
};

// The reader starts 1048 bytes before the end of block 3, with 24 left in page 1022 and then all
// of page 1023. Finishing that page drops the block and leaves one, below the low mark, hence the
// post. An empty page then reads as 0 and keeps its block.
TEST_F(CacheQueue, IsReadPageByPageAndAsksForMore) {
  mQueue->initQueue(4 * kMiB - 1024 - 24);
  EXPECT_EQ(mQueue->readData(mBuffer), 0);
  EXPECT_THAT(mController.sent, ElementsAre(MV_LOAD_APPEND_DATA));

  const MVBlockRef filling = block(4, 0, 0);
  mQueue->appendBlock(block(3));
  mQueue->appendBlock(filling);
  EXPECT_EQ(mQueue->readData(mBuffer), 24);
  EXPECT_THAT(mController.posted, IsEmpty());
  EXPECT_EQ(mQueue->readData(mBuffer), 1024);
  EXPECT_EQ(mBuffer[1023], 3);
  EXPECT_THAT(mController.posted, ElementsAre(MV_LOAD_APPEND_DATA));

  EXPECT_EQ(mQueue->readData(mBuffer), 0);
  EXPECT_EQ(mQueue->blockCount(), 1);
  filling->writePage(std::vector<uint8_t>(1024, 4), 0);
  EXPECT_EQ(mQueue->readData(mBuffer), 1024);
  EXPECT_EQ(mBuffer[0], 4);
}

// Of the 5000 bytes wanted, 2000 are left in the block, so the missing last page decides. The
// limit of 60 s exceeds the 30 s allowed below, so running out of time can't pass for a wake-up.
TEST_F(CacheQueue, WakesItsReaderWhenTheBytesOrTheEndOfTheBlockHaveCome) {
  mQueue->initQueue(kMiB - 2000);
  const MVBlockRef filling = block(0, 0, MVBlock::kPages - 1);
  mQueue->appendBlock(filling);
  const auto reader = std::async(std::launch::async, [this] { mQueue->waitForData(5000, 60s); });
  EXPECT_EQ(reader.wait_for(50ms), std::future_status::timeout);
  filling->writePage(std::vector<uint8_t>(MVS_PAGE_SIZE), MVBlock::kPages - 1);
  mQueue->onWritten(kMiB);
  EXPECT_EQ(reader.wait_for(30s), std::future_status::ready);
}

// After block 3 the tail is 4, so block 7 sends the controller to 3 MiB. The second block 3 is a
// different object and also wrong, but causes no second seek.
TEST_F(CacheQueue, TakesOnlyTheNextBlockAndCorrectsTheControllerOnce) {
  mQueue->initQueue(3 * kMiB + 5000);
  const MVBlockRef first = block(3);
  EXPECT_EQ(mQueue->appendBlock(nullptr), CMVCacheQueue::kWrongBlock);
  EXPECT_EQ(mQueue->appendBlock(first), CMVCacheQueue::kAppended);
  EXPECT_EQ(mQueue->appendBlock(first), CMVCacheQueue::kAlreadyQueued);
  EXPECT_EQ(mQueue->appendBlock(block(7)), CMVCacheQueue::kWrongBlock);
  EXPECT_EQ(mQueue->appendBlock(block(3)), CMVCacheQueue::kWrongBlock);
  EXPECT_THAT(mController.seeks, ElementsAre(3 * kMiB));
  mQueue->stopAppends();
  EXPECT_EQ(mQueue->appendBlock(block(4)), CMVCacheQueue::kAppendsStopped);
  mQueue->allowAppends();
  EXPECT_EQ(mQueue->appendBlock(block(4)), CMVCacheQueue::kAppended);
}

// Block 1 lacks its pages 0 to 99 and block 3 those from 500 on, so seeks to either gap fail.
// Offset 5 drops all three blocks, while -1 is refused before anything is dropped.
TEST_F(CacheQueue, ServesASeekOnlyWhereNoGapFollows) {
  const struct {
    int64_t offset;
    int32_t result, blocksLeft;
  } cases[] = {{kMiB + 200 * 1024, 0, 3}, {kMiB + 5, -1, 3}, {2 * kMiB + 5, 0, 2},
               {3 * kMiB, -1, 1},         {5, -1, 0},        {-1, -1, 3}};
  for (const auto& c : cases) {
    mQueue->recycle();
    mQueue->initQueue(kMiB + 100 * 1024);
    for (const MVBlockRef& next : {block(1, 100), block(2), block(3, 0, 500)})
      mQueue->appendBlock(next);
    EXPECT_EQ(mQueue->seekTo(c.offset), c.result) << c.offset;
    EXPECT_EQ(mQueue->blockCount(), c.blocksLeft) << c.offset;
    if (c.result != 0) continue;
    EXPECT_EQ(mQueue->readData(mBuffer), 1024 - c.offset % 1024);
    EXPECT_EQ(mBuffer[0], c.offset / kMiB);
  }
}

// 40 percent of 20480 KB holds 8 blocks; 40 percent of 1000 KB holds none, and the minimum of 2
// applies.
TEST_F(CacheQueue, HoldsNoMoreThanItsShareOfTheFreeMemory) {
  MVMessage marks;
  marks.setInt32("high_threshold", 12);
  mQueue->config(marks);
  EXPECT_EQ(appendUntilFull(), 12);
  mvcache_set_free_memory_callback([] { return int64_t{20480}; });
  EXPECT_EQ(appendUntilFull(), 8);
  mvcache_set_free_memory_callback([] { return int64_t{1000}; });
  EXPECT_EQ(appendUntilFull(), 2);
}

// No controller is set on the second queue, so its empty read sends nothing.
TEST_F(CacheQueue, ForgetsItsLastUserInThePool) {
  mQueue->stopAppends();
  mQueue.reset();
  mQueue = mContext->allocQueue(2, nullptr);
  mQueue->initQueue(0);
  EXPECT_EQ(mQueue->readData(mBuffer), 0);
  EXPECT_THAT(mController.sent, IsEmpty());
  EXPECT_EQ(mQueue->appendBlock(block(0)), CMVCacheQueue::kAppended);
}
}  // namespace
