#include "media/libnetcache/download/speed_control.h"

#include <gtest/gtest.h>

namespace {

TEST(SpeedControl, TheLimitFollowsOurShareOfTheInterface) {
  const struct {
    int64_t ours;  // of 1000 bytes
    std::optional<int64_t> limit;
  } steps[] = {{500, 400}, {700, {}}, {300, {}},  {1000, {}},
               {450, 300}, {600, {}}, {850, 600}, {900, 800}};
  SpeedControl control(nullptr);
  control.set(true, 300, 800, true);
  EXPECT_EQ(control.takePendingLimit(), 800);
  uint32_t counter = UINT32_MAX - 500;
  int64_t nowMs = 2000;
  control.adapt(nowMs, [&] { return counter; });
  for (const auto& step : steps) {
    control.add(step.ours);
    EXPECT_EQ(control.adapt(nowMs += 1001, [&] { return counter += 1000; }), step.limit)
        << step.ours;
  }
}

TEST(SpeedControl, MeasuresEachSecondAndKeepsTheSpeedThroughAStall) {
  SpeedControl control(nullptr);
  control.sample(1000);
  control.add(6000);
  control.sample(1500);
  EXPECT_EQ(control.speed(), 6000);
  control.sample(3000);
  EXPECT_EQ(control.speed(), 3000);
  control.sample(5000);
  EXPECT_EQ(control.speed(), 3000);
}

}  // namespace
