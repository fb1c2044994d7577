#include "daemon/net/cache_aggregation.h"

#include <gtest/gtest.h>

#include <future>
#include <numeric>
#include <random>
#include <sstream>

#include "common/osal/whole_file.h"
#include "tests/support/full_disk.h"
#include "tests/support/temp_folder.h"
#include "tests/support/wait_until.h"

using namespace mxget;

namespace {

struct OpenCache : cache_aggregation {
  using cache_aggregation::blocks;
  using cache_aggregation::insert_cache_block_i;
};

// A segment of 1000 bytes, and its source.
class Cache : public testing::Test, public cache_owner {
 protected:
  Cache() {
    std::iota(film.begin(), film.end(), 1);
    cache.segment = 3;
    cache.max_offset(999);
    cache.owner_ptr(this);
    cache.swap_fname(temp / "swap");
  }

  source_tmp_file_meta_info& tmp_file_meta_at(int) override { return head; }
  int save_meta_in_tmp_file(int, std::fstream&) override {
    savedCounts.push_back(head.committed_count);
    return headResult;
  }

  void put(int64_t first, int64_t last, int status = buffer::IN_MEMORY) {
    const auto block = std::make_shared<buffer>(first, last, status);
    if (status == buffer::IN_MEMORY) block->append(film.substr(first, last - first + 1));
    cache.put_cache_block(nullptr, {block});
  }

  // What the scheduler would ask for next.
  std::string gap() {
    std::vector<buffer_list> gaps;
    int64_t next = 0;
    EXPECT_EQ(cache.check_cache_blocks(0, gaps, next), 0);
    if (gaps[0].empty()) return "none at " + std::to_string(next);
    return std::to_string(gaps[0].front()->start) + ".." + std::to_string(gaps[0].front()->end);
  }

  std::string stored() { return ReadWholeFile(temp / "swap").value().substr(kSwapHeadSize); }

  support::TempFolder temp;
  std::string film = std::string(1000, '\0');
  source_tmp_file_meta_info head;
  std::vector<int64_t> savedCounts;
  int headResult = 0;
  OpenCache cache;
};

}  // namespace

TEST_F(Cache, WritesTheHeadWithEveryTenthBlockAndTheLast) {
  EXPECT_EQ(gap(), "0..-1");
  for (int first = 0; first < 1000; first += 40) put(first, first + 39);
  EXPECT_EQ(savedCounts, (std::vector<int64_t>{40, 440, 840, 1000}));
  EXPECT_EQ(head.segment_size, 1000);
  EXPECT_EQ(stored(), film);
  EXPECT_EQ(gap(), "none at 1000");
  EXPECT_EQ(cache.state, cache.COMPLETE);
}

TEST_F(Cache, BlocksInAnyOrderMakeTheSegmentAndTheHeadNeverPassesAGap) {
  std::minstd_rand random(1);
  std::vector<bool> there(1000);
  for (int64_t whole = 0; whole < 1000;) {
    const int64_t first = std::max<int64_t>(random() % 1050, 50) - 50;
    const int64_t last = std::min<int64_t>(first + random() % 80, 999);
    put(first, last);
    if (random() % 4 == 0) cache.close();
    std::fill(there.begin() + first, there.begin() + last + 1, true);
    whole = std::find(there.begin(), there.end(), false) - there.begin();
    int64_t count = 0;
    ASSERT_EQ(cache.check_cache_blocks1(0, count), 0);
    ASSERT_EQ(count, whole);
    ASSERT_EQ(head.committed_count, whole);
  }
  EXPECT_EQ(savedCounts.back(), 1000);
  EXPECT_EQ(stored(), film);
}

TEST_F(Cache, OffersTheFirstGapOnlyWhileIdle) {
  put(0, 99);
  put(300, 399);
  EXPECT_EQ(gap(), "100..299");
  cache.begin_download();
  EXPECT_EQ(gap(), "none at 100");
  std::ostringstream text;
  cache.dump(text);
  EXPECT_EQ(text.str(), "seg 3 [0, 999] st 1\n0-99/2 100-299/0 300-399/2 \n400-999/0 \n");
}

TEST_F(Cache, ASegmentThatGrowsIsMissingItsNewBytes) {
  cache.max_offset(499);
  put(400, 599);
  EXPECT_EQ(cache.write_bpos(), 0);
  put(0, 499);
  EXPECT_EQ(gap(), "none at 500");
  cache.max_offset(999);
  EXPECT_EQ(gap(), "500..-1");
  put(500, 999);
  EXPECT_EQ(stored(), film);
}

TEST_F(Cache, AResumedFileKeepsItsBytes) {
  ASSERT_TRUE(WriteWholeFile(temp / "swap", std::string(kSwapHeadSize, 0) + film.substr(0, 600)));
  head.written_count = head.committed_count = 600;
  cache.truncate_on_open = false;
  put(0, 599, buffer::STORED);
  EXPECT_EQ(cache.save_to_file(), 0);
  EXPECT_EQ(gap(), "600..-1");
  put(0, 999);  // a server that ignores ranges
  EXPECT_EQ(stored(), film);
}

TEST_F(Cache, CountsOfARefusedOrClearedHeadLeaveNoHoles) {
  head.written_count = 600;
  put(0, 499);
  EXPECT_EQ(stored(), film.substr(0, 500));
  cache.clear();
  film[7] = 'x';
  put(0, 99);
  put(100, 999);
  EXPECT_EQ(stored(), film);
}

TEST_F(Cache, WhatAFullDiskRefusesStaysMissingAndComesLater) {
  cache.begin_download();
  {
    const support::FullDisk disk(kSwapHeadSize + 450);
    for (int first = 0; first < 1000; first += 100) put(first, first + 99);
  }
  cache.end_download();
  EXPECT_EQ(cache.state, cache.FAILED);
  EXPECT_EQ(cache.write_bpos(), 400);
  EXPECT_EQ(head.committed_count, 400);

  cache.state = cache.IDLE;
  EXPECT_EQ(gap(), "400..-1");
  put(400, 999);
  EXPECT_EQ(gap(), "none at 1000");
  EXPECT_EQ(stored(), film);
}

TEST_F(Cache, FailsWhenTheFileOrItsHeadCannotBeWritten) {
  const std::pair<std::string, int> cases[] = {
      {"", 0}, {temp / "no/folder", 0}, {"/dev/full", 0}, {temp / "swap", -35}};
  for (const auto& [name, result] : cases) {
    SCOPED_TRACE(name);
    cache.swap_fname(name);
    cache.truncate_on_open = true;
    headResult = result;
    put(0, 999);
    EXPECT_EQ(cache.state.exchange(cache.IDLE), cache.FAILED);
    EXPECT_EQ(gap(), "0..-1");
    EXPECT_EQ(head.written_count, 0);
  }
}

TEST_F(Cache, RecordsInMemoryAreReadDumpedAndDropped) {
  buffer_ptr record;
  cache.blocks.clear();
  cache.insert_cache_block_i(0, 99, film.data(), 100, buffer::IN_MEMORY, record);
  cache.insert_cache_block_i(100, 999, nullptr, 0, buffer::MISSING, record);
  put(50, 199);
  std::string read(300, '\0');
  size_t got = 0;
  EXPECT_EQ(cache.get_cache_block(90, read.data(), read.size(), got), 1);
  EXPECT_EQ(read.substr(0, got), film.substr(90, 110));
  EXPECT_EQ(cache.save_to_file(), 0);
  EXPECT_EQ(stored(), film.substr(0, 200));
  EXPECT_EQ(cache.get_total_bytes(), 100u);
  EXPECT_EQ(cache.shrink(0, 1), 0);
  EXPECT_EQ(gap(), "0..99");
}

TEST_F(Cache, AReaderWaitsForItsBytesOrForRepeatedFailures) {
  char byte = 0;
  size_t got = 0;
  const auto read = [&] { return cache.get_cache_block(500, &byte, 1, got); };

  auto result = std::async(std::launch::async, read);
  int failures = 0;
  EXPECT_TRUE(support::waitUntil([&] {
    ++failures;
    cache.wakeup_waiter(0, 999, -61);
    return result.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
  }));
  EXPECT_EQ(result.get(), -61);
  EXPECT_GE(failures, 6);

  result = std::async(std::launch::async, read);
  EXPECT_TRUE(support::waitUntil([&] { return cache.wakeup_waiter(500, 500, 0) == 1; }));
  put(0, 599);
  cache.wakeup_waiter(0, 600, 0);
  EXPECT_EQ(result.get(), 1);
  EXPECT_EQ(byte, film[500]);
}
