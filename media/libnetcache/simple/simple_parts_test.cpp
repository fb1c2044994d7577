#include <gmock/gmock.h>

#include "media/libnetcache/simple/address_rotation.h"
#include "media/libnetcache/simple/block_window.h"
#include "media/libnetcache/simple/open_timeouts.h"
#include "media/libnetcache/simple/transfer_meter.h"

namespace {
using testing::ElementsAre;

TEST(BlockWindow, FindsTheFirstRunOfEmptyPages) {
  const struct {
    std::vector<ByteRange> filled;
    int64_t from;
    std::optional<ByteRange> hole;
  } cases[] = {
      {{}, OffsetOf(1, 5) + 10, ByteRange{OffsetOf(1, 5), OffsetOf(3)}},
      {{{OffsetOf(1), OffsetOf(1, 512)}, {OffsetOf(1, 600), OffsetOf(2)}},
       OffsetOf(1, 100),
       ByteRange{OffsetOf(1, 512), OffsetOf(1, 600)}},
      {{{OffsetOf(0, 9), OffsetOf(1, 3)}, {OffsetOf(2, 7), OffsetOf(2, 8)}},
       OffsetOf(0, 9),
       ByteRange{OffsetOf(1, 3), OffsetOf(2, 7)}},
      {{{OffsetOf(1), OffsetOf(3)}}, OffsetOf(1), std::nullopt},
      {{}, OffsetOf(3), std::nullopt},
  };
  for (const auto& c : cases) {
    BlockWindow window;
    while (window.size() < 3) {
      const MVBlockRef block = MVBlock::create();
      block->id = window.nextLoadBid();
      window.push_back(block);
    }
    for (const ByteRange& range : c.filled) {
      for (int64_t at = range.start; at < range.end; at += MVS_PAGE_SIZE)
        window.getBlock(BlockOf(at))->writePage({}, PageOf(at));
    }
    EXPECT_EQ(window.findHole(c.from), c.hole) << c.from;
  }
}

TEST(ConnectTimeouts, FollowTheListUpToItsFirstFault) {
  const struct {
    const char* list;
    std::vector<int64_t> ms;
  } cases[] = {{"2,5,x,9", {3000, 5000}}, {"", {7000}}, {"-4", {7000}}, {"4s,", {4000}}};
  for (const auto& c : cases) {
    ConnectTimeouts timeouts(c.list, 7000, 3000);
    std::vector<int64_t> ms = {timeouts.currentMs()};
    while (timeouts.next()) ms.push_back(timeouts.currentMs());
    EXPECT_EQ(ms, c.ms) << c.list;
  }
}

TEST(AddressRotation, GivesFiveAddressesTheirTurnAndThenTheSystemsResolver) {
  const MVCacheConfig config;
  AddressRotation addresses(config);
  ASSERT_TRUE(addresses.takeHostOf("http://h/f?corvacdn_ip=a,,b,c,d,e,f&x=y"));
  EXPECT_FALSE(addresses.takeHostOf("http://h/other"));
  std::vector<std::string> turns;
  for (addresses.refresh(); !addresses.useLocalDns(); addresses.refresh()) {
    turns.push_back(addresses.first());
    addresses.advance();
  }
  EXPECT_THAT(turns, ElementsAre("a", "b", "c", "d", "e"));
}

TEST(TransferMeter, CountsTheTimeOfTransfersButNotTheRestBetween) {
  const MVCacheConfig config;
  TransferMeter meter(config);
  EXPECT_EQ(meter.figures().averageKbps(), -1);
  meter.begin(1 * kUsPerSecond);
  EXPECT_EQ(meter.add(250'000, 3 * kUsPerSecond).speed, 125'000);
  meter.end(3 * kUsPerSecond);
  EXPECT_EQ(meter.figures().averageKbps(), 1000);

  meter.begin(60 * kUsPerSecond);
  EXPECT_EQ(meter.exceeds(4, 61 * kUsPerSecond), std::nullopt);
  EXPECT_EQ(meter.exceeds(4, 63 * kUsPerSecond), 50'000);
}
}  // namespace
