/*
 * Checks the queue first on one thread, against a table of expected reads up to the end chunk and
 * beyond a recycling. Then a second thread writes until the high mark stops it, and a read, a
 * recycling or an abort must set it free.
 */
#include "media/libnetcache/chunk/mv_chunk_queue.h"

#include <gtest/gtest.h>

#include <array>
#include <atomic>
#include <functional>
#include <thread>

#include "media/libnetcache/tools/mv_error.h"
#include "tests/support/wait_until.h"

namespace {
constexpr size_t kMib = 1024 * 1024;

TEST(ChunkQueue, HandsOutOneChunkAtATimeAndThenTheEnd) {
  CMVChunkQueue queue(MVCacheConfig(), 0, nullptr);
  std::array<uint8_t, 3> bytes{};
  // An arbitrary value, to show that a read from an empty queue leaves the timestamp alone.
  int64_t timestamp = 7;
  EXPECT_EQ(queue.readData(bytes, &timestamp), 0);
  EXPECT_EQ(timestamp, 7);

  queue.appendBlock({{1, 2, 3, 4}, 40});
  queue.appendBlock({{}, 60});
  queue.appendBlock({{5}, 80});
  queue.appendBlock({.end = true});
  const struct {
    int32_t result, firstByte, timestamp;
  } reads[] = {{3, 1, 40}, {1, 4, 40},         {0, 4, 60},
               {1, 5, 80}, {MVERR_EOF, 5, 80}, {MVERR_EOF, 5, 80}};
  // The third read meets the empty chunk: it copies nothing, so the first byte is still 4, but the
  // timestamp moves on to 60.
  for (const auto& read : reads) {
    EXPECT_EQ(queue.readData(bytes, &timestamp), read.result);
    EXPECT_EQ(bytes[0], read.firstByte);
    EXPECT_EQ(timestamp, read.timestamp);
  }

  queue.recycle();
  EXPECT_EQ(queue.appendBlock({{6}, 100}), -1) << "its transfer began before the recycling";
  EXPECT_EQ(queue.readData(bytes, &timestamp), 0);
}

TEST(ChunkQueue, HoldsTheWriterAboveTheMarkThatMemoryAllows) {
  const auto readOne = [](CMVChunkQueue& queue) {
    std::vector<uint8_t> bytes(kMib);
    int64_t timestamp = 0;
    queue.readData(bytes, &timestamp);
  };
  // Without the application's callback, 256 MB count as free.
  const struct {
    int32_t percent, markMib;
    std::function<void(CMVChunkQueue&)> letGo;
  } cases[] = {{40, 8, readOne}, {2, 5, &CMVChunkQueue::recycle}, {0, 2, &CMVChunkQueue::abort}};
  for (const auto& c : cases) {
    MVCacheConfig config;
    MVMessage settings;
    settings.setInt32("MemFree-Using_rate", c.percent);
    config.setConfig(settings);
    CMVChunkQueue queue(config, 0, nullptr);
    queue.initQueue(0);

    std::atomic<int32_t> appended{0};
    const std::jthread writer([&] {
      // The append that brings the queue exactly to the mark returns; the one after it has to
      // wait, so the count stops at markMib.
      for (; appended <= c.markMib; ++appended) queue.appendBlock({std::vector<uint8_t>(kMib)});
    });
    EXPECT_TRUE(support::waitUntil([&] { return appended >= c.markMib; }));
    EXPECT_FALSE(
        support::waitUntil([&] { return appended > c.markMib; }, std::chrono::milliseconds(50)));
    // Must free the writer, for the jthread is joined at the end of the scope, before the queue is
    // destroyed.
    c.letGo(queue);
  }
}
}  // namespace
