#include "common/xo/util/payload_queue.h"

#include <gtest/gtest.h>

#include <future>

using namespace mxget;

namespace {
payload* Sized(int bytes) {
  auto* const made = new payload;
  made->bytes = bytes;
  return made;
}
}  // namespace

TEST(PayloadQueue, KeepsOrderSizesAndSerials) {
  payload_queue queue;
  queue.start();
  queue.put_back(Sized(10), false);
  queue.put_front(Sized(5), true);
  std::shared_ptr<payload> got;
  ASSERT_EQ(queue.get(got, 0, /*peek=*/true), 1);
  EXPECT_EQ(got->serial, 1);
  EXPECT_EQ(queue.size(), 15);
  EXPECT_EQ(queue.pop_front(), 1);
  ASSERT_EQ(queue.get(got, 0, false), 1);
  EXPECT_EQ(got->type, payload::kFlush);
  EXPECT_EQ(queue.get_nb(), 1);
  EXPECT_EQ(queue.size(), 10);
  queue.clear();
  EXPECT_EQ(queue.get(got, 5, false), 0);
}

TEST(PayloadQueue, ATakerWaitsForAPayloadOrAnAbort) {
  payload_queue queue;
  const auto take = [&] {
    std::shared_ptr<payload> got;
    return queue.get(got, -1, false);
  };
  auto taken = std::async(std::launch::async, take);
  queue.put_back(Sized(1), false);
  EXPECT_EQ(taken.get(), 1);
  taken = std::async(std::launch::async, take);
  queue.abort_request(1);
  EXPECT_EQ(taken.get(), -1);
  EXPECT_EQ(queue.put_back(Sized(1), false), -1);
}
