/*
 * Checks when StallWatch gives up on a silent stream: silence beyond the limit asks for one reset,
 * and silence close to a known duration counts as the end. The time is handed in, so the test
 * never sleeps.
 */
#include "media/libnetcache/chunk/stall_watch.h"

#include <gtest/gtest.h>

#include "media/libnetcache/tools/mv_clock.h"

namespace {
using enum StallWatch::Verdict;

// The first call marks the start of the silence and must still say wait; the second asks again ms
// later.
StallWatch::Verdict AfterSilence(StallWatch& watch, int64_t ms, int32_t duration = -1) {
  constexpr int32_t kLimitMs = 10'000;
  EXPECT_EQ(watch.onNothing(kUsPerSecond, kLimitMs, duration), kWait);
  return watch.onNothing(kUsPerSecond + ms * kUsPerMs, kLimitMs, duration);
}

TEST(StallWatch, AsksForOneResetUntilTheStreamHasRecoveredOrWasSought) {
  StallWatch watch(0);
  watch.onData(5000);
  EXPECT_EQ(AfterSilence(watch, 10'000), kWait);
  EXPECT_EQ(AfterSilence(watch, 10'001), kResetDownload);
  // 14'999 is 9'999 ms past the 5'000 of the reset, one short of recovery.
  watch.onData(14'999);
  EXPECT_EQ(AfterSilence(watch, 10'001), kWait);
  watch.onData(15'000);
  EXPECT_EQ(AfterSilence(watch, 10'001), kResetDownload);
  watch.onSeek(0);
  EXPECT_EQ(AfterSilence(watch, 10'001), kResetDownload);
}

TEST(StallWatch, TakesSilenceCloseToTheDurationForTheEnd) {
  const struct {
    int32_t timestamp, duration, silenceMs;
    StallWatch::Verdict verdict;
  } cases[] = {{59'500, 60, 3001, kEnded}, {60'999, 60, 20'000, kEnded}, {59'500, 60, 3000, kWait},
               {59'000, 60, 3001, kWait},  {61'000, 60, 3001, kWait},    {0, 0, 3001, kWait}};
  for (const auto& c : cases) {
    StallWatch watch(0);
    watch.onData(c.timestamp);
    EXPECT_EQ(AfterSilence(watch, c.silenceMs, c.duration), c.verdict) << c.timestamp;
  }
}
}  // namespace
