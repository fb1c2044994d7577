/*
 * Feeds the jitter monitor and the speed sampler with made-up times, so that the results don't
 * depend on the real clock. The monitor's cases are rows of samples with the one report expected,
 * or -1 for none; the sampler goes through one sequence of overlapping transfers.
 */
#include <gtest/gtest.h>

#include <array>
#include <vector>

#include "media/libnetcache/tools/mv_jitter_monitor.h"
#include "media/libnetcache/tools/mv_speed_sampler.h"

namespace {
// Second 0 of a test is second 100 of the clock.
int64_t At(double seconds) { return static_cast<int64_t>((100 + seconds) * kUsPerSecond); }

TEST(JitterMonitor, ReportsSlowPeriodsThatAreLongEnough) {
  constexpr double kSlow = 12500;  // exactly the threshold
  constexpr double kFast = 50000;
  struct Sample {
    double second, speed;
    bool pause = false;
  };
  // In the third case the pause from 6 to 20 doesn't count: 6 s before it and 5 s after it make
  // 11000 ms. In the second, slow periods of 8 s and 3 s aren't added up, and nothing is reported.
  const struct {
    std::vector<Sample> samples;  // 10 bytes arrive before each
    int64_t durationMs, income;
  } cases[] = {
      {{{0, kSlow}, {6, kSlow}, {12, kFast}}, 12000, 20},
      {{{0, kSlow}, {8, kFast}, {9, kSlow}, {12, kFast}}, -1, -1},
      {{{0, kSlow}, {6, kSlow, true}, {20, kSlow}, {25, kFast}}, 11000, 30},
      {{{0, kFast}, {1, kSlow}, {12, kFast, true}}, 11000, 10},
      {{{0, kSlow}, {12, kSlow, true}}, -1, -1},
  };
  for (const auto& c : cases) {
    MVJitterMonitor monitor;
    // Must be -1 beforehand, since a case without a report expects the outputs untouched.
    int64_t duration = -1;
    int64_t income = -1;
    int reports = 0;
    for (const Sample& sample : c.samples) {
      monitor.addIncome(10);
      reports += monitor.check(sample.pause, &duration, &income, sample.speed, At(sample.second));
    }
    EXPECT_EQ(reports, c.durationMs < 0 ? 0 : 1);
    EXPECT_EQ(duration, c.durationMs);
    EXPECT_EQ(income, c.income);
  }
}

TEST(SpeedSampler, CountsTheTimeInWhichAnyTransferRuns) {
  MVDownloadSpeedSampler sampler;
  using Stats = std::array<int64_t, 3>;
  const auto stats = [&sampler](double second) {
    Stats kbps;
    sampler.getStats(&kbps[0], &kbps[1], &kbps[2], At(second));
    return kbps;
  };
  sampler.start(At(0));
  sampler.start(At(0.1));
  sampler.addBytes(100000, At(0.5));
  EXPECT_EQ(stats(0.9), (Stats{0, 0, 0}));
  sampler.stop(At(1));
  sampler.addBytes(400000, At(2.5));
  EXPECT_EQ(stats(2.5), (Stats{2000, 2000, 2000}));
  sampler.addBytes(125000, At(3.5));
  sampler.stop(At(5));
  sampler.stop(At(9));
  // 625000 bytes are 5000000 bits; over the 5 s from the first start to the second stop they make
  // 1000 kbps. Neither the surplus stop at 9 nor the idle time until 60 lowers that.
  EXPECT_EQ(stats(60), (Stats{1000, 2000, 1000}));
  sampler.reset();
  EXPECT_EQ(stats(61), (Stats{0, 0, 0}));
}
}  // namespace
