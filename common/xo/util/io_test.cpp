#include "common/xo/util/io.h"

#include <gtest/gtest.h>

#include "common/xo/util/allocator.h"

using namespace xo::common;
using namespace std::string_literals;

TEST(MessageBlock, GrowsToWhatItNeedsAndEndsItsContentWithAZero) {
  char lent[4] = {};
  Message_Block block(lent, sizeof(lent), false);
  block.write("abc", 3);
  EXPECT_STREQ(lent, "abc");
  block.consume(1);
  block.write("de", 2);
  EXPECT_EQ(block.capacity(), 5u);
  EXPECT_STREQ(Message_Block(block).rd_ptr(), "bcde");
}

TEST(MemoryIo, WritesBigEndianAndReadsItBack) {
  Message_Block block;
  Memory_Io io(block, false);
  io.write_uint32(258);
  io.write_string("ab");
  EXPECT_EQ(std::string(block.rd_ptr(), block.length()), "\0\0\1\2\0\0\0\2ab"s);
  EXPECT_EQ(block.capacity(), 1024u);
  EXPECT_EQ(io.seek(3, Io::FROM_END), 10);
  EXPECT_EQ(io.seek(-99, Io::FROM_CURRENT), 0);
  EXPECT_EQ(io.read_uint64(), 0x0000'0102'0000'0002u);
  EXPECT_EQ(io.seek(-6, Io::FROM_END), 4);
  EXPECT_EQ(io.read_string(), "ab");
  EXPECT_TRUE(io.resize(4));
  EXPECT_EQ(io.size(), 4);
}

TEST(MemoryIo, StaysInsideWhatItMayOnlyRead) {
  const std::string bytes = "\0\0\0\x0Awxyz"s;
  Memory_Io io(bytes.data(), 8, false);
  EXPECT_EQ(io.read_string(), "wxyz");
  EXPECT_TRUE(io.eof());
  EXPECT_THROW(io.read_uint8(), Io_Exception);
  EXPECT_THROW(io.write_uint8(1), Io_Exception);
}

TEST(Allocator, FillsChunksAndUsesThemAgain) {
  Allocator arena(64, 0, nullptr);
  auto* const first = static_cast<char*>(arena.malloc(10));
  EXPECT_EQ(arena.malloc(10), first + 10);
  void* const own = arena.allocate(10);
  EXPECT_NE(own, first + 20);
  std::fill_n(static_cast<char*>(arena.malloc(100)), 100, 'x');
  arena.deallocate(own);
  EXPECT_EQ(arena.allocate(63), own);
  arena.reset();
  EXPECT_EQ(arena.malloc(1), first);
}
