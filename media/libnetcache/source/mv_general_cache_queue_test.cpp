/*
 * Checks the queue through its public calls, with the fixture itself as the listener. Slices go in
 * by a config message, filled as far as each test asks, and the notices are kept in order for
 * comparison.
 */
#include "media/libnetcache/source/mv_general_cache_queue.h"

#include <gmock/gmock.h>

#include <future>

#include "media/libnetcache/tools/mv_callbacks.h"

namespace {
using namespace std::chrono_literals;
constexpr int64_t kMiB = 1 << 20;

class SliceQueue : public testing::Test, IMVLoadListener {
 protected:
  MVSliceRef add(int32_t id, int64_t size, int64_t arrived) {
    const auto unit = std::make_shared<MVSliceUnit>();
    unit->sliceId = id;
    unit->payload.allocate(size);
    unit->payload.append(std::vector<uint8_t>(arrived));
    MVMessage parcel;
    parcel.setObject("new_chunk_parcel", unit);
    mQueue.config(parcel);
    return unit;
  }
  int32_t read() {
    uint8_t buffer[1000];
    return mQueue.readData(buffer);
  }
  int32_t ask(const char* key, int32_t value = 0) {
    MVMessage query;
    query.setInt32(key, value);
    mQueue.getInfo(query);
    return query.int32Or(key, -1);
  }
  void notify(MVMessage& message) override {
    // This takes the queue's lock, so a notice sent with the lock held would hang the test.
    mQueue.chunkCount();  // a listener may ask
    mHeard.emplace_back(
        message.msgCode,
        message.int32Or("playlist slice id", message.int32Or("befor skip slice id", 0)));
  }

  const MVCacheContextRef mContext = std::make_shared<MVCacheContext>();
  CMVGeneralCacheQueue mQueue{mContext, 1, 5, *this};
  std::vector<std::pair<int32_t, int32_t>> mHeard;
};

TEST_F(SliceQueue, TellsOfStartsEndsAndGaps) {
  add(7, 10, 10);
  add(9, 20, 20);
  // The braces run the reads from left to right. The second ends slice 7, tells of the gap and
  // gives slice 9; the third ends slice 9 and finds the queue empty, which adds one more end with
  // id 9.
  EXPECT_THAT((std::vector{read(), read(), read()}), testing::ElementsAre(10, 20, 0));
  const decltype(mHeard) expected = {
      {MV_NOTICE_SLICE_READ_START, 7}, {MV_NOTICE_SLICE_READ_END, 7}, {MV_NOTICE_SLICES_SKIPPED, 7},
      {MV_NOTICE_SLICE_READ_START, 9}, {MV_NOTICE_SLICE_READ_END, 9}, {MV_NOTICE_SLICE_READ_END, 9},
  };
  EXPECT_EQ(mHeard, expected);
}

TEST_F(SliceQueue, ASliceThatMustBeWholeGivesNothingOfItsPart) {
  const MVSliceRef part = add(1, 100, 10);
  part->completeBeforeRead = true;
  add(2, 30, 30);
  EXPECT_EQ(read(), 0);
  part->payload.endEarly();
  // The 10 bytes of the part are dropped, and the same read goes on to slice 2.
  EXPECT_EQ(read(), 30);
}

TEST_F(SliceQueue, WakesItsReaderWhenTheBytesOrTheEndOfTheSliceHaveCome) {
  const MVSliceRef slice = add(1, 100, 0);
  // Nothing is read, so the position stays 0: the first round wakes at 50 bytes, the second at
  // 100, where the slice ends short of 5000.
  for (const int64_t wanted : {50, 5000}) {
    const auto reader = std::async(std::launch::async, [&] { mQueue.waitForData(wanted, 60s); });
    EXPECT_EQ(reader.wait_for(50ms), std::future_status::timeout);
    slice->payload.append(std::vector<uint8_t>(50));
    EXPECT_EQ(reader.wait_for(30s), std::future_status::ready);
  }
}

TEST_F(SliceQueue, CountsItsMemoryAndLimitsItByWhatIsFree) {
  add(1, 2 * kMiB, 2 * kMiB);
  add(2, 3 * kMiB, kMiB);
  add(3, kMiB, kMiB);
  // Slice 1 has 2 MiB and slice 2 has 1 of its 3; slice 3 lies behind that gap and does not count.
  EXPECT_EQ(ask("cur_avail_data_size_mb"), 3);
  EXPECT_EQ(ask("cur_buffer_size_mb_before_chunk", 1), 0);
  // There is no slice 4, so the full sizes of all three add up: 2 + 3 + 1.
  EXPECT_EQ(ask("cur_buffer_size_mb_before_chunk", 4), 6);

  mQueue.initQueue(0);
  EXPECT_EQ(ask("max_buffer_size_mb"), 32);
  mvcache_set_free_memory_callback([]() -> int64_t { return 51200; });
  mQueue.initQueue(0);
  mvcache_set_free_memory_callback(nullptr);
  EXPECT_EQ(ask("max_buffer_size_mb"), 20);
}
}  // namespace
