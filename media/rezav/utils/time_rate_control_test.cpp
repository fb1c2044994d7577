/*
 * Runs TimeRateControl on made-up time: the injected sleep just moves `now` forward, so the tests
 * take no real time and each wait can be measured exactly. They cover the choice between showing
 * and dropping, the long waits of sparse and forced frames, stamps that jump, the drop ratio and
 * the sync reports. Cases in a table share one control unless they build their own, so their order
 * matters.
 */
#include "media/rezav/utils/time_rate_control.h"

#include <gtest/gtest.h>

#include <map>

namespace {

using namespace std::chrono_literals;

class RateControl : public testing::Test {
 protected:
  RateControl() { control.SetRate({25, 1}); }

  // The frame time stays the same, so the gap between frames is zero and only the clock moves.
  // Positive lateness means the clock is past the frame.
  TimeRateControl::Report Step(int64_t lateness, bool forced = false) {
    return control.GetReport(1000000 + lateness, 1000000, forced);
  }
  // Thinned-out frames are not counted as steps, because they don't prolong the run that changes
  // the ratio.
  int32_t RatioAfter(int steps, int64_t lateness) {
    TimeRateControl::Report report;
    while (steps > 0)
      if (report = Step(lateness); report.result != ME_DROP_RATIO) --steps;
    return report.dropRatio;
  }

  std::chrono::microseconds now = 0us;
  // Both functions refer to the fixture's `now`, which is declared first and so is ready before
  // the control.
  TimeRateControl control{{[this] { return now; }, [this](auto time) { now += time; }}};
};

TEST_F(RateControl, WaitsForEarlyFramesAndDropsLateOnes) {
  // The interval is 40 ms. A lead of 300 ms exceeds 40 + 167 and is capped at 100, while one of
  // 200 ms is slept in full. 180001 ticks are just over 2 s late, so that frame waits for its slot
  // although it is dropped.
  const struct {
    int64_t lateness;
    bool forced;
    int32_t result;
    std::chrono::microseconds slept;
  } cases[] = {{-4500, false, ME_OK, 50ms},         {-27000, false, ME_OK, 100ms},
               {28800, false, ME_OK, 0ms},          {28801, false, ME_DROP_LATE, 0ms},
               {180001, false, ME_DROP_LATE, 40ms}, {-450000, false, ME_DROP_LATE, 40ms},
               {900000, true, ME_OK, 0ms},          {-18000, false, ME_OK, 200ms}};
  for (const auto& c : cases) {
    const auto before = now;
    EXPECT_EQ(Step(c.lateness, c.forced).result, c.result) << c.lateness;
    EXPECT_EQ(now - before, c.slept) << c.lateness;
  }
  control.SetRate({0, 0});
  EXPECT_EQ(Step(0).result, ME_NOT_NOW);
}

TEST_F(RateControl, HoldsSparseFramesBackUntilTheirTimeButNotThoseOfAJump) {
  const struct {
    ZudRational rate;
    std::chrono::milliseconds gap;    // from the frame before
    std::chrono::milliseconds ahead;  // of the clock
    bool forced;
    std::chrono::milliseconds waited;
  } cases[] = {{{1, 1}, 1s, 1500ms, false, 1500ms}, {{1, 10}, 10s, 10s, false, 10s},
               {{25, 1}, 3s, 3s, false, 3s},        {{2, 1}, 500ms, 0s, true, 500ms},
               {{25, 1}, 40ms, 3s, false, 100ms},   {{1, 1}, 1s, 60s, false, 100ms},
               {{60, 1}, 3s, 0s, true, 3s},         {{1000, 1}, 80ms, 0s, true, 80ms},
               {{25, 1}, 60s, 0s, true, 40ms},      {{25, 1}, -1s, 0s, true, 40ms},
               {{25, 1}, 60s, 60s, false, 60s},     {{1, 1}, 2h, 2h, false, 100ms}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.gap.count());
    control.SetRate(c.rate);
    // Gives the case a last frame at 1000000 from which its gap is measured.
    Step(0);
    const auto start = now;
    const int64_t frame = 1000000 + c.gap.count() * kTicksPerMs;
    // The clock advances with the naps, so what remains shrinks: 1500 ms take 74 naps of 20 ms,
    // and GetReport sleeps the last 20.
    const auto clock = [&] { return frame - (c.ahead - (now - start)) / 1ms * kTicksPerMs; };
    while (control.HoldBack(clock(), frame, c.forced)) continue;
    control.GetReport(clock(), frame, c.forced);
    EXPECT_EQ((now - start) / 1ms, c.waited.count());
  }
}

TEST_F(RateControl, HoldsALongStillOfASilentFilmAlsoThroughAPause) {
  // Without this a forced gap of 60 s would count as a jump and last one interval.
  control.SetSteadyStamps(true);
  Step(0, true);
  const auto start = now;
  now += 10s;
  control.Postpone(10s);
  while (control.HoldBack(0, 1000000 + 60 * kTicksPerSecond, true)) continue;
  control.GetReport(0, 1000000 + 60 * kTicksPerSecond, true);
  // The pause of 10 s is added to the still of 60 s, not taken out of it.
  EXPECT_EQ((now - start) / 1ms, 70000);
}

// 200 steps of 20 ms make 4000. The stall ends at 3003 ms, where the count begins anew, and 99
// more steps of 20 ms give 4983. With equal stamps the first nine frames go out together, and the
// other 192 take 40 ms each, which is 7680.
TEST_F(RateControl, KeepsTheTimeOfASilentFilmWhateverEachFrameTakes) {
  const struct {
    const char* film;
    int64_t step;  // of the stamps, in ms
    int together;  // frames with the same one
    std::chrono::milliseconds work;
    std::chrono::milliseconds stall;  // once, in the middle
    std::chrono::milliseconds expected;
  } cases[] = {{"delays don't add up", 20, 1, 3ms, 0ms, 4000ms},
               {"two frames share a stamp", 40, 2, 3ms, 0ms, 4000ms},
               {"nothing races after a wait for data", 20, 1, 3ms, 1000ms, 4983ms},
               {"without usable stamps the rate holds", 0, 1, 3ms, 0ms, 7680ms}};
  for (const auto& c : cases) {
    TimeRateControl film{{[this] { return now; }, [this](auto time) { now += time; }}};
    film.SetRate({25, 1});
    const auto start = now;
    for (int i = 0; i <= 200; ++i) {
      film.GetReport(0, i / c.together * c.step * kTicksPerMs, true);
      if (i < 200) now += i == 100 ? c.work + c.stall : c.work;
    }
    EXPECT_NEAR((now - start) / 1ms, c.expected / 1ms, 5) << c.film;
  }
}

TEST_F(RateControl, KnowsATimeThatLeadsAwayFromItsNeighbours) {
  const struct {
    int64_t last, time, later, due;  // in seconds
  } cases[] = {{10, 70, 11, 10}, {10, 2, 11, 10}, {10, 70, 71, 70},
               {10, 70, 70, 70}, {10, 70, 0, 70}, {10, 0, 1, 0}};
  for (const auto& c : cases) {
    // Forced, so that the last frame's time is set whatever the clock says.
    control.GetReport(0, c.last * kTicksPerSecond, true);
    EXPECT_EQ(control.DueTime(c.time * kTicksPerSecond, c.later * kTicksPerSecond),
              c.due * kTicksPerSecond)
        << c.time << " before " << c.later;
  }
}

TEST_F(RateControl, ThinsFramesOutWhileBehindAndRelaxesWhileAhead) {
  EXPECT_EQ(RatioAfter(21, 30000), 0);
  EXPECT_EQ(RatioAfter(1, 30000), 4);
  // 22 frames have been counted by now, so two more pass before count 24 is divisible by 4. Those
  // two are also why 19 further steps are enough for the next change.
  EXPECT_EQ(Step(30000).result, ME_DROP_LATE);
  EXPECT_EQ(Step(30000).result, ME_DROP_LATE);
  EXPECT_EQ(Step(30000).result, ME_DROP_RATIO);
  EXPECT_EQ(RatioAfter(19, 30000), 3);
  EXPECT_EQ(RatioAfter(42, 30000), 2);
  EXPECT_EQ(RatioAfter(22, -90), 4);
  EXPECT_EQ(RatioAfter(42, -90), 8);
  EXPECT_EQ(RatioAfter(21, -90), 0);
  EXPECT_EQ(RatioAfter(22, 30000), 4);
  EXPECT_EQ(RatioAfter(1, -540000), 0) << "a jump of the film starts anew";
}

TEST_F(RateControl, ReportsLastingLatenessThreeTimes) {
  std::map<int, int32_t> types;
  // The first late frame opens the run at 0, so the keys equal the number of repeats. Running to
  // 260 shows that no fourth report comes at 200.
  for (int repeats = 0; repeats < 260;) {
    const auto report = Step(30000);
    if (report.message.code == MSG_AVSYNC_DETECT)
      report.message.param.findInt32("av_sync_info_type", &types[repeats]);
    if (report.result == ME_DROP_LATE) ++repeats;
  }
  EXPECT_EQ(types, (std::map<int, int32_t>{{50, 1}, {100, 1}, {150, 3}}));
}

}  // namespace
