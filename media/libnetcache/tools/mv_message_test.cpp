#include "media/libnetcache/tools/mv_message.h"

#include <gtest/gtest.h>

#include <bit>

#include "media/libnetcache/tools/mv_cache_config.h"

namespace {
TEST(Message, AKeyKeepsItsFirstTypeAndItsLastValue) {
  MVMessage message;
  message.setInt32("a", 1);
  message.setInt32("a", 2);
  message.setString("a", "text");
  message.setString("null", nullptr);
  message.setPointer("null", nullptr);
  EXPECT_EQ(message.countEntries(), 1);
  EXPECT_EQ(message.getEntryType("a"), MVMessage::kInt32);
  EXPECT_EQ(message.int32Or("a", 0), 2);
  EXPECT_EQ(message.stringOr("a", "none"), "none");
}

TEST(Message, NumbersAreFoundByTheirWidth) {
  MVMessage message;
  message.setInt64("wide", std::bit_cast<int64_t>(1.5));
  message.setInt32("narrow", 3);
  message.setString("text", "12345678");
  EXPECT_EQ(message.int32Or("wide", -1), -1);
  EXPECT_EQ(message.doubleOr("wide", -1), 1.5);
  EXPECT_EQ(message.int64Or("narrow", -1), -1);
  EXPECT_EQ(message.int64Or("text", -1), -1);
}

TEST(Message, KeepsAnObjectAlive) {
  MVMessage message;
  message.setObject("inner", MVMessage::create(7));
  EXPECT_EQ(message.findObject<MVMessage>("inner")->msgCode, 7);
  EXPECT_EQ(message.findObject<MVMessage>("other"), nullptr);
}

TEST(CacheConfig, AnswersWhatItHoldsAndLeavesOtherFallbacks) {
  const MVCacheConfig config;
  MVMessage request;
  EXPECT_EQ(config.getConfig(request), -1);
  request.setInt32("unknown", 5);
  EXPECT_EQ(config.getConfig(request), -1);

  request.setInt32("Queue-Max_size", 0);
  request.setInt32("total_timeout_ms", 9);  // which is stored with 64 bits
  EXPECT_EQ(config.getConfig(request), 0);
  EXPECT_EQ(request.countEntries(), 3);
  EXPECT_EQ(request.int32Or("Queue-Max_size", -1), 32);
  EXPECT_EQ(request.int32Or("unknown", -1), 5);
  EXPECT_EQ(request.int32Or("total_timeout_ms", 9), 9);
}

TEST(CacheConfig, AChangeLeavesTheOtherSettings) {
  MVCacheConfig config;
  MVMessage changes;
  changes.setString("User-Agent", "abc");
  changes.setInt32("new", 1);
  EXPECT_EQ(config.setConfig(changes), 0);
  EXPECT_EQ(config.getString("User-Agent"), "abc");
  EXPECT_EQ(config.getInt32("new", 0), 1);
  EXPECT_EQ(config.getInt64("total_timeout_ms", 0), 120000);
}
}  // namespace
