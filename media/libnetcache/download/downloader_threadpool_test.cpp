#include "media/libnetcache/download/downloader_threadpool.h"

#include <gtest/gtest.h>

#include <atomic>

#include "tests/support/wait_until.h"

namespace {

TEST(DownloaderThreadpool, NoTaskWaitsAndOnlyTheResidentsStay) {
  constexpr int kTasks = 11;
  std::atomic<int> started = 0;
  const auto meetTheOthers = [](void* argument) -> int32_t {
    auto& count = *static_cast<std::atomic<int>*>(argument);
    ++count;
    EXPECT_TRUE(support::waitUntil([&] { return count >= kTasks; }));
    return 0;
  };
  downloader_threadpool pool;
  EXPECT_EQ(pool.run(nullptr, nullptr), -1);
  for (int i = 0; i < kTasks; ++i) ASSERT_EQ(pool.run(meetTheOthers, &started), 0);
  EXPECT_TRUE(support::waitUntil([&] { return pool.thread_count() == pool.kMaxResidents; }));
}

}  // namespace
