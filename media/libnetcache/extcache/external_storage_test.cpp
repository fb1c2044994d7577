#include "media/libnetcache/extcache/external_storage.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <chrono>
#include <filesystem>
#include <fstream>
#include <functional>
#include <thread>

#include "common/osal/whole_file.h"
#include "media/libnetcache/extcache/dir_parser.h"
#include "media/libnetcache/tools/mvplog.h"
#include "tests/support/wait_until.h"

namespace fs = std::filesystem;
using namespace std::chrono_literals;

namespace {
constexpr int64_t kMiB = 1 << 20;
constexpr size_t kHeader = 201;

std::string Read(const fs::path& file) { return ReadWholeFile(file).value_or(""); }

void Write(const fs::path& file, const std::string& text) {
  std::ofstream(file, std::ios::binary) << text;
}

void Flip(const fs::path& file, size_t position) {
  std::string text = Read(file);
  text[position] ^= 1;
  Write(file, text);
}

std::string Bytes(const std::string& hex) {
  std::string bytes;
  for (size_t i = 0; i < hex.size(); i += 2) {
    bytes += static_cast<char>(std::stoi(hex.substr(i, 2), nullptr, 16));
  }
  return bytes;
}

const std::vector<uint8_t> kData = {'a', 'b', 'c'};

std::string gReport;
void KeepReport(void*, const char* line) { gReport = line; }

class Storage : public testing::Test {
 protected:
  Storage() { Open(); }
  ~Storage() override {
    mStorage.finalizePool();
    fs::remove_all(mHome);
  }

  void Open(int64_t capacity = 64 * kMiB) {
    mStorage.finalizePool();
    ASSERT_TRUE(mStorage.initPool(mHome, capacity));
    ASSERT_TRUE(support::waitUntil([this] { return IsReady(); }));
  }
  bool IsReady() const { return !mStorage.getFilePath("v", "s").empty(); }

  // Every byte of block n is n.
  bool Save(const std::string& file, int32_t index, int32_t pages = MVBlock::kPages) {
    const auto block = MVBlock::create();
    const std::vector<uint8_t> page(MVS_PAGE_SIZE, index);
    for (int32_t i = 0; i < pages; ++i) block->writePage(page, i);
    return mStorage.saveBlock(file, index, *block, 1, index * kMiB);
  }

  const std::string mHome = testing::TempDir() + "extcache_" + std::to_string(getpid());
  const std::string mUsing = mHome + "/using/";
  external_storage_t mStorage;
};
}  // namespace

TEST_F(Storage, FilesKeepTheirFormat) {
  ASSERT_TRUE(mStorage.saveBuffer("v", "s", 7, kData, 1));
  EXPECT_EQ(
      Read(mUsing + "v/s"),
      Bytes("6d6972766f6361636865626c6f636b7a0200000049000000010000000300000000000000000000000000"
            "000000000000c24124350107000000") +
          std::string(128, 0) + Bytes("b688706a360abfe87c5a2b50462e5bcf") + "abc");
  EXPECT_EQ(Read(mUsing + "v/.filesize"),
            Bytes("6d6972766f636163686566696c73697a0200000019000000030000000000000001"
                  "62e2183e93e0d4f721158d65d87018f5"));
  EXPECT_EQ(Read(mHome + "/.version"),
            Bytes("6d6972766f636163686576657273696e020000002c00000000001000"
                  "ee41ee8fc0c2a3dc8047acd4ce1402ca"));
}

TEST_F(Storage, KeepsBlocksAndSegmentsOverARestart) {
  EXPECT_TRUE(Save("film", 2, 5));
  EXPECT_TRUE(mStorage.setFileSize("film", 9 * kMiB));
  EXPECT_TRUE(mStorage.saveBuffer("stream", "clip-0007", 7, kData, 1));
  EXPECT_TRUE(mStorage.saveBuffer("stream", "clip-000", 0, {}, 1));
  Open();

  const auto block = MVBlock::create();
  EXPECT_TRUE(mStorage.loadBlock("film", 2, *block));
  EXPECT_EQ(block->findEmptyPage(0), 5);
  EXPECT_EQ(block->getPage(4)[0], 2);
  EXPECT_FALSE(mStorage.loadBlock("film", 1, *block));
  EXPECT_EQ(mStorage.getFileSize("film"), 9 * kMiB);

  std::vector<uint8_t> data;
  EXPECT_TRUE(mStorage.loadBuffer("stream", "clip-0007", 7, data));
  EXPECT_EQ(data, kData);
  EXPECT_TRUE(mStorage.loadBuffer("stream", "clip-000", 0, data));
  EXPECT_TRUE(data.empty());
  EXPECT_EQ(mStorage.getCachedFiles("stream"), "7");
}

TEST_F(Storage, ServesNothingOfADamagedFile) {
  ASSERT_TRUE(mStorage.saveBuffer("stream", "0", 0, kData, 1));
  const std::string path = mUsing + "film/0";
  const struct {
    const char* damage;
    std::function<void()> apply;
  } cases[] = {
      {"field", [&] { Flip(path, 60); }},
      {"digest", [&] { Flip(path, kHeader - 1); }},
      {"body", [&] { Flip(path, kHeader + 5000); }},
      {"end missing", [&] { fs::resize_file(path, kHeader + kMiB - 1); }},
      {"another block", [&] { Save("film", 1), Write(path, Read(mUsing + "film/1")); }},
      {"a segment", [&] { Write(path, Read(mUsing + "stream/0")); }},
      {"a pipe", [&] { fs::remove(path), mkfifo(path.c_str(), 0666); }},
  };
  const auto block = MVBlock::create();
  for (const auto& [damage, apply] : cases) {
    ASSERT_TRUE(Save("film", 0));
    ASSERT_TRUE(mStorage.loadBlock("film", 0, *block));
    apply();
    EXPECT_FALSE(mStorage.loadBlock("film", 0, *block)) << damage;
    EXPECT_EQ(block->findFilledPage(0), MVBlock::kPages) << damage;
  }

  ASSERT_TRUE(Save("film", 0));
  std::vector<uint8_t> data;
  EXPECT_FALSE(mStorage.loadBuffer("film", "0", 0, data)) << "a block";
  Flip(mUsing + "stream/0", kHeader);
  EXPECT_FALSE(mStorage.loadBuffer("stream", "0", 0, data));
  EXPECT_TRUE(data.empty());
}

TEST_F(Storage, NamesDoNotLeadOutOfTheCache) {
  Write(mHome + "/0", "");
  const std::string cases[] = {"",          ".",   "..",        "../temporary",
                               ".filesize", "a/b", {"a\0b", 3}, std::string(256, 'x')};
  const auto block = MVBlock::create();
  std::vector<uint8_t> data;
  for (const std::string& name : cases) {
    EXPECT_FALSE(mStorage.createFileDir(name)) << name;
    EXPECT_FALSE(mStorage.setFileSize(name, 1)) << name;
    EXPECT_FALSE(mStorage.getFileSize(name)) << name;
    EXPECT_FALSE(mStorage.hasBlock(name, 0)) << name;
    EXPECT_FALSE(Save(name, 0)) << name;
    EXPECT_FALSE(mStorage.loadBlock(name, 0, *block)) << name;
    EXPECT_FALSE(mStorage.saveBuffer(name, "s", 0, kData, 1)) << name;
    EXPECT_FALSE(mStorage.saveBuffer("v", name, 0, kData, 1)) << name;
    EXPECT_FALSE(mStorage.loadBuffer("v", name, 0, data)) << name;
    EXPECT_EQ(mStorage.getFilePath("v", name), "") << name;
    EXPECT_EQ(mStorage.getCachedFiles(name), "") << name;
    EXPECT_FALSE(mStorage.merge(name, mHome + "/merged")) << name;
    EXPECT_FALSE(mStorage.cleanFile(name)) << name;
  }
}

TEST_F(Storage, OldestFilesMakeRoom) {
  Open(8 * kMiB);
  for (int32_t index = 0; index < 12; ++index) EXPECT_TRUE(Save("film", index));
  for (int32_t index = 0; index < 12; ++index) {
    EXPECT_EQ(mStorage.hasBlock("film", index), index >= 5) << index;
  }

  mStorage.clearCachedFiles();
  Open(3 * kMiB);
  const std::vector<uint8_t> segment(kMiB);
  for (const char* name : {"0", "1", "2", "3"}) {
    EXPECT_TRUE(mStorage.saveBuffer("stream", name, 0, segment, 1));
    EXPECT_EQ(fs::exists(mUsing + "stream/0"), *name != '3') << name;
  }
}

TEST_F(Storage, AFilmThatIsWatchedAgainAfterItsRemovalIsKept) {
  Open(8 * kMiB);
  for (int32_t index = 0; index < 6; ++index) ASSERT_TRUE(Save("film", index));
  mStorage.clearCachedFiles();
  for (int32_t index = 0; index < 6; ++index) ASSERT_TRUE(Save("film", index));
  for (int32_t index = 0; index < 6; ++index) EXPECT_TRUE(mStorage.hasBlock("film", index));
}

TEST_F(Storage, StartTrimsToTheCapacityAndRemovesLeftovers) {
  for (int32_t index = 0; index < 4; ++index) ASSERT_TRUE(Save("film", index));
  ASSERT_TRUE(mStorage.saveBuffer("stream", "s", 0, std::vector<uint8_t>(kMiB), 1));
  Write(mHome + "/temporary/1", "half");
  Write(mHome + "/mergetemp/1", "half");
  mvplog_set_callback(nullptr, KeepReport);
  Open(3 * kMiB);
  mvplog_clear_callback();
  EXPECT_NE(gReport.find("[MVPLOG][NetCache][-2]["), gReport.npos) << gReport;
  int32_t left = fs::exists(mUsing + "stream/s");
  for (int32_t index = 0; index < 4; ++index) left += mStorage.hasBlock("film", index);
  EXPECT_EQ(left, 2);
  EXPECT_TRUE(fs::exists(mUsing + "stream/.filesize"));
  EXPECT_TRUE(fs::is_empty(mHome + "/temporary"));
  EXPECT_TRUE(fs::is_empty(mHome + "/mergetemp"));
}

TEST_F(Storage, AStartRemovesTheDirectoriesOfFilmsThatHaveLeftTheCache) {
  for (const char* film : {"gone", "kept"}) {
    ASSERT_TRUE(mStorage.setFileSize(film, kMiB));
    ASSERT_TRUE(Save(film, 0));
  }
  fs::remove(mUsing + "gone/0");
  Open();
  EXPECT_FALSE(fs::exists(mUsing + "gone"));
  EXPECT_EQ(mStorage.getFileSize("kept"), kMiB);
}

TEST_F(Storage, ACrashOrAnotherLayoutEmptiesTheCache) {
  const std::string crash = mHome + "/.cachecrash";
  const std::function<void()> cases[] = {[&] { Write(crash, ""); },
                                         [&] { Flip(mHome + "/.version", 24); }};
  for (const auto& apply : cases) {
    ASSERT_TRUE(Save("film", 0));
    ASSERT_TRUE(mStorage.saveBuffer("stream", "s", 0, kData, 1));
    mStorage.finalizePool();
    apply();
    Open();
    EXPECT_TRUE(fs::is_empty(mUsing));
    EXPECT_FALSE(fs::exists(crash));
  }
}

TEST_F(Storage, ASizeIsKeptHoweverEarlyItComes) {
  fs::create_directory(mUsing + "film");
  for (int i = 0; i < 1000; ++i) Write(mUsing + "film/" + std::to_string(i), "");
  mStorage.finalizePool();
  Write(mHome + "/.cachecrash", "");
  ASSERT_TRUE(mStorage.initPool(mHome, kMiB));
  EXPECT_TRUE(mStorage.cleanFile("film"));
  EXPECT_TRUE(mStorage.setFileSize("film", 5));
  ASSERT_TRUE(support::waitUntil([this] { return IsReady(); }));
  EXPECT_EQ(mStorage.getFileSize("film"), 5);
}

TEST_F(Storage, ABlockThatFollowsACleaningIsKept) {
  fs::create_directory(mUsing + "film");
  for (int i = 0; i < 1000; ++i) Write(mUsing + "film/" + std::to_string(i), "");
  EXPECT_TRUE(mStorage.cleanFile("film"));
  EXPECT_TRUE(Save("film", 999));
  EXPECT_TRUE(mStorage.setFileSize("film", 5));  // once all is cleaned
  EXPECT_TRUE(mStorage.hasBlock("film", 999));
}

TEST_F(Storage, MergesWholeFilesOnly) {
  const std::string merged = mHome + "/merged";
  const int64_t size = 2 * kMiB + 1500;
  ASSERT_TRUE(mStorage.setFileSize("film", size));
  EXPECT_TRUE(Save("film", 0) && Save("film", 1));
  EXPECT_FALSE(mStorage.merge("film", merged)) << "last block missing";
  EXPECT_TRUE(Save("film", 2, 1));
  EXPECT_FALSE(mStorage.merge("film", merged)) << "last page missing";
  EXPECT_TRUE(Save("film", 2, 2));
  EXPECT_FALSE(fs::exists(merged));
  EXPECT_TRUE(mStorage.merge("film", merged));
  EXPECT_EQ(Read(merged), std::string(kMiB, 0) + std::string(kMiB, 1) + std::string(1500, 2));

  Write(merged, "other");
  EXPECT_FALSE(mStorage.merge("film", merged));
  EXPECT_EQ(Read(merged), "other");

  ASSERT_TRUE(mStorage.setFileSize("empty", 0));
  EXPECT_TRUE(mStorage.merge("empty", mHome + "/empty"));
  EXPECT_TRUE(fs::is_empty(mHome + "/empty"));

  ASSERT_TRUE(mStorage.saveBuffer("stream", "0", 0, kData, 1));
  EXPECT_FALSE(mStorage.merge("stream", mHome + "/stream"));
  EXPECT_TRUE(fs::is_empty(mHome + "/temporary"));
}

TEST_F(Storage, RemovesOneContentOrAll) {
  for (const char* file : {"film", "other"}) {
    ASSERT_TRUE(Save(file, 0) && mStorage.setFileSize(file, kMiB));
  }
  EXPECT_TRUE(mStorage.cleanFile("film"));
  EXPECT_TRUE(support::waitUntil([&] { return !fs::exists(mUsing + "film"); }));
  EXPECT_TRUE(mStorage.hasBlock("other", 0));
  mStorage.clearCachedFiles();
  EXPECT_TRUE(fs::is_empty(mUsing));

  // What can't be removed must not pass for a stored film.
  ASSERT_TRUE(mStorage.setFileSize("film", kMiB));
  fs::create_directory(mUsing + "film/folder");
  EXPECT_TRUE(mStorage.cleanFile("film"));
  EXPECT_TRUE(support::waitUntil([&] { return !mStorage.getFileSize("film"); }));
}

TEST_F(Storage, SegmentsSavedAtOnceAreAllCounted) {
  std::vector<std::thread> threads;
  for (int thread = 0; thread < 4; ++thread) {
    threads.emplace_back([this, thread] {
      for (int i = 0; i < 10; ++i) {
        const std::string segment = std::to_string(thread) + "-" + std::to_string(i);
        EXPECT_TRUE(mStorage.saveBuffer("stream", segment, i, kData, 1));
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(mStorage.getFileSize("stream"), 4 * 10 * 3);
}

TEST_F(Storage, WithoutAHomeNothingIsKept) {
  Write(mHome + "/file", "");
  EXPECT_FALSE(mStorage.initPool(mHome + "/file", kMiB));
  EXPECT_FALSE(mStorage.setFileSize("film", kMiB));
  EXPECT_FALSE(mStorage.getFileSize("film"));
}

TEST(BlockFile, AFullDiskFailsTheSave) {
  const block_file_parser_t parser;
  blk_parser_v1_t file = parser.allocate_file("/dev/full");
  ASSERT_TRUE(parser.prepare_save(file));
  EXPECT_FALSE(parser.save(file, std::span(kData)) && parser.post_save(file));
}
