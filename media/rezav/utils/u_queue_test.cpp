/*
 * Drives a pool of five nodes and a data queue as a producer and a consumer would, then checks
 * abort, refused parameters and the shared allocators. Produce takes a node from the pool, lends
 * it one byte and puts it into the data queue, where the tests take it out or look at it.
 */
#include "media/rezav/utils/u_queue.h"

#include <gtest/gtest.h>

#include <future>

namespace {

class Queues : public testing::Test {
 protected:
  void Produce(uint8_t byte) {
    UNode* node = pool.flush_get(true);
    // Points to a parameter that is gone when Produce returns, so the values read later prove that
    // put has copied the byte.
    node->data = &byte;
    node->size = 1;
    ASSERT_TRUE(data.put(node));
  }

  // Declared before the data queue and so destroyed after it, as it owns the nodes that queue
  // points to.
  UQueue pool{UQUEUE_TYPE_PACKET, 5, UQUEUE_TYPE_PCM};
  UQueue data{UQUEUE_TYPE_PCM, 0, UQUEUE_TYPE_UNKNOWN};
};

TEST_F(Queues, HandCopiesOverInOrderThroughFiveNodes) {
  const auto producer = std::async(std::launch::async, [this] {
    // With five nodes under way the producer blocks until one comes back, so each node serves
    // fifty times. 250 also keeps i within a byte.
    for (int i = 0; i < 250; ++i) Produce(i);
  });
  for (int i = 0; i < 250; ++i) {
    UNode* node = data.flush_get(true);
    EXPECT_EQ(*node->data, i);
    pool.put(node);
  }
}

TEST_F(Queues, RunDryAndGetAllNodesBack) {
  for (int i = 0; i < 5; ++i) Produce(i);
  EXPECT_EQ(pool.flush_get(false), nullptr);
  EXPECT_EQ(*data.at(4)->data, 4);
  EXPECT_EQ(data.at(5), nullptr);
  UQueue::MoveAllTo(data, pool);
  EXPECT_EQ(data.front(), nullptr);
  EXPECT_EQ(pool.size(), 5);
}

TEST_F(Queues, ReleaseAllWhoWaitWhenAborted) {
  const auto take = [this] { return data.flush_get(true); };
  auto first = std::async(std::launch::async, take), second = std::async(std::launch::async, take);
  // One Abort has to release both, whether they wait already or ask later.
  data.Abort();
  EXPECT_EQ(first.get(), nullptr);
  EXPECT_EQ(second.get(), nullptr);
}

TEST(UQueue, RefusesParametersThatDontFit) {
  // In order: too many nodes, a negative number, a data queue with nodes, a pool without any, a
  // pool of unknown kind, and a type that passes the range check but holds no data.
  const int32_t cases[][3] = {{1, 10001, 3}, {1, -1, 3}, {3, 5, 2},
                              {1, 0, 3},     {1, 5, 2},  {5, 0, 3}};
  for (const auto& [type, capacity, kind] : cases) {
    UQueue queue(type, capacity, kind);
    EXPECT_FALSE(queue.IsUsable());
    // Would hang if a refused queue did not start out aborted.
    EXPECT_EQ(queue.flush_get(true), nullptr);
  }
}

TEST(UAllocatorFactory, ServesPlayersThatComeAndGoAtOnce) {
  const auto player = [] {
    for (int i = 0; i < 500; ++i) {
      UAllocator* first = UAllocatorFactory::GetAllocator(UALLOCATOR_TYPE_YUV);
      UAllocator* second = UAllocatorFactory::GetAllocator(UALLOCATOR_TYPE_YUV);
      // While the first is held the count cannot reach 0, so the other thread's returns cannot
      // replace the allocator in between.
      EXPECT_EQ(first, second);
      UAllocatorFactory::DestoryAllocator(first);
      UAllocatorFactory::DestoryAllocator(second);
    }
  };
  const auto other = std::async(std::launch::async, player);
  player();
}

}  // namespace
