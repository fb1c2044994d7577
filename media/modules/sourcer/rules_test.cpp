/*
 * Checks the sourcers' rules on buffer size, refilling after a stall, playing speed, time per
 * quality and the text in SEI units. Moments are passed in as plain numbers, so no test has to
 * wait. The rule objects keep state from call to call, so the order of the steps within a test
 * matters.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "media/modules/sourcer/hal_sourcer.h"
#include "media/modules/sourcer/live_refill.h"
#include "media/modules/sourcer/live_sei.h"
#include "media/modules/sourcer/quality_times.h"
#include "media/modules/sourcer/source_values.h"
#include "media/modules/sourcer/steal_time.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using Bytes = std::vector<uint8_t>;

// With -1 for both settings 40 percent of the free memory is expected: 102,400 KB give 40 MiB,
// while 40,959 KB would fall just short of 16 MiB and are raised to it. The other rows expect the
// cap of 80 MiB, a configured limit of 20 MiB, and the lower bound for a ratio of 0.
TEST(BufferLimits, FollowTheFreeMemoryWithinTheirBounds) {
  const struct {
    int64_t freeKb;
    int32_t megabytes, percent;
    int64_t expected;
  } cases[] = {{40959, -1, -1, 16 << 20},
               {102400, -1, -1, 40 << 20},
               {8 << 20, 300, 50, 80 << 20},
               {1 << 20, 20, 50, 20 << 20},
               {1 << 20, 20, 0, 16 << 20}};
  for (const auto& c : cases) {
    const HalBufferConfig remote{.maxBufferBytes = c.megabytes, .bufferUseRatio = c.percent};
    EXPECT_EQ(BufferLimits::For(AMessage(), remote, c.freeKb).maxBytes, c.expected);
  }
}

TEST(LiveRefill, TakesLittleUnlessTheStreamSoonStallsAgain) {
  LiveRefill refill(false);
  // The stalls follow one another by 10, 20 and 70 seconds. The first two gaps raise the amount
  // wanted to 4000 and then to the high mark of 7000; the long one brings it back to 2000.
  const struct {
    int64_t stall, enough;
  } cases[] = {{100'000, 2000}, {110'000, 4000}, {130'000, 7000}, {200'000, 2000}};
  for (const auto& c : cases) {
    refill.Begin({.high = 7000, .first = 2000}, c.stall);
    // Exactly the wanted amount is not enough, even 50 seconds later, whereas one millisecond more
    // is enough at once.
    EXPECT_FALSE(refill.IsEnough(c.enough, c.stall + 50'000)) << c.stall;
    EXPECT_TRUE(refill.IsEnough(c.enough + 1, c.stall)) << c.stall;
  }
}

TEST(LiveRefill, WaitsBeforeItPlaysAPartThatHasComeAtOnce) {
  LiveRefill refill(true);
  refill.Begin({.high = 7000, .first = 2000}, 100'000);
  EXPECT_FALSE(refill.IsEnough(0, 104'000));
  // 6000 is well above the first mark of 2000 and would do at once for a refill constructed with
  // false. Here it is refused until 107,000.
  EXPECT_FALSE(refill.IsEnough(6000, 105'000));
  EXPECT_FALSE(refill.IsEnough(6000, 106'999));
  EXPECT_TRUE(refill.IsEnough(6000, 107'000));
}

TEST(StealTime, SlowsDownForNineteenSecondsWhenAMinuteOfBufferHasHalved) {
  StealTime steal("test", SOURCE_ON_DEMAND, {.sixtySeconds = true});
  steal.SetContent(0, 600000);
  EXPECT_THAT(steal.DoStealTime({.duration = 20000}), IsEmpty());
  // Having once seen more than a minute of buffer is what makes the same 20,000 lead to slow play
  // further down; in the step before, it did not.
  EXPECT_THAT(steal.DoStealTime({.duration = 60001}), IsEmpty());
  // The newest sample is close to the 600,000 given to SetContent, so no slowing down is expected
  // although the buffer is low.
  EXPECT_THAT(steal.DoStealTime({.duration = 20000, .newestPts = 570000}), IsEmpty());
  EXPECT_THAT(steal.DoStealTime({.duration = 20000, .now = 1000}), ElementsAre(MSG_HAL_PLAY_SLOW));
  // Slow play began at 1000, so 19 seconds are just reached here, and normal speed is due one
  // millisecond later.
  EXPECT_THAT(steal.DoStealTime({.duration = 20000, .now = 20000}), IsEmpty());
  EXPECT_THAT(steal.DoStealTime({.duration = 20000, .now = 20001}),
              ElementsAre(MSG_HAL_PLAY_NORMAL));
}

TEST(QualityTimes, LeaveOutPausesAndKeepTheFirstSwitches) {
  QualityTimes times;
  // The first segment lasts from 0 to 15,000 with a pause of 10,000 in it, which leaves the 5
  // seconds expected for gear4. The next two last 3 and 2 seconds.
  times.EnterSegment(0, 4, 4, 0);
  times.Pause(2000);
  times.Resume(12000);
  times.EnterSegment(1, 1, 2, 15000);
  times.EnterSegment(2, 7, std::nullopt, 18000);
  times.Close(20000);
  AMessage answer;
  times.Answer(QualityTimes::SwitchQuery(), &answer);
  const std::pair<const char*, int32_t> expected[] = {
      {"gear4_playing_time", 5}, {"gear2_playing_time", 3}, {"gear9_playing_time", 2},
      {"hd_up_time", 0},         {"hd3_up_ts", 1},          {"hd_down_time", 5},
      {"hd2_down_time", -1}};
  // The fallback of -9 differs from every expected value, so a missing item cannot pass for an
  // expected -1.
  for (const auto& [name, value] : expected) EXPECT_EQ(Int32Or(answer, name, -9), value) << name;
}

// `head` is the unit's header.
Bytes SeiUnit(Bytes head, const SeiInfo& info, bool annexB) {
  // Payload type 5 is unregistered user data, which starts with a UUID of 16 bytes; the 'u'
  // characters below take its place.
  head.push_back(5);
  size_t size = 16 + info.id.size() + info.text.size();
  // The size is written as one 0xFF for each full 255 and then the remainder. A text of 248 makes
  // 16 + 36 + 248 = 300, written as 0xFF and 45.
  for (; size >= 255; size -= 255) head.push_back(0xFF);
  head.push_back(size);
  for (const char c : std::string(16, 'u') + info.id + info.text + '\x80') head.push_back(c);
  // Four bytes come first: the start code 0 0 0 1, or the unit's length with the high byte first.
  // A length of 305 gives 0 0 1 49. Two bytes of length are filled in, so a unit must stay below
  // 65,536 bytes.
  Bytes unit{0, 0, static_cast<uint8_t>(annexB ? 0 : head.size() >> 8),
             static_cast<uint8_t>(annexB ? 1 : head.size())};
  for (const uint8_t byte : head) unit.push_back(byte);
  return unit;
}

TEST(LiveSei, FindsTheTextInEachPackagingAndStaysInsideCutPackets) {
  // Both kinds of decoder record keep the prefix length minus one in the low two bits of a byte,
  // and with every byte 3 it reads as four in either layout.
  const Bytes record(23, 3);  // length prefixes of four bytes
  const struct {
    // H.264 has a header of one byte, with type 6 for SEI. HEVC has two, with the type one bit up:
    // 39 before the picture data and 40 after it.
    Bytes head;
    bool annexB;
    std::function<std::optional<SeiInfo>(ByteSpan)> parse;
  } cases[] = {
      {{6}, true, ParseAnnexbPacketSeiInfo},
      {{6}, false, [&](ByteSpan unit) { return ParseAvccPacketSeiInfo(unit, record); }},
      {{39 << 1, 1}, true, ParseHevcAnnexPacketSeiInfo},
      {{40 << 1, 1}, false, [&](ByteSpan unit) { return ParseHvccPacketSeiInfo(unit, record); }}};
  for (const auto& c : cases) {
    for (const size_t length : {40, 248, 5000}) {
      SeiInfo info{std::string(36, 'i'), std::string(length, 't')};
      const Bytes unit = SeiUnit(c.head, info, c.annexB);
      // Shortened after the unit was built, so the packet carries the whole text while the parser
      // is expected to return no more than the maximum.
      info.text.resize(std::min(length, SeiInfo::kMaxTextLength));
      EXPECT_EQ(c.parse(unit), info) << length;
      // No text byte fits into 59 bytes: even in the shortest unit the prefix takes 4, header,
      // type and size 3, and UUID and identifier 52.
      for (size_t size = 0; size < 60; ++size)
        EXPECT_FALSE(c.parse(Bytes(unit.begin(), unit.begin() + size))) << size;
    }
  }
}

}  // namespace
