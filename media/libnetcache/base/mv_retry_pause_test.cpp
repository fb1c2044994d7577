/*
 * Passes fixed times instead of the clock to check the growth, the cap, the time limit and the
 * reset.
 */
#include "media/libnetcache/base/mv_retry_pause.h"

#include <gtest/gtest.h>

using namespace std::chrono_literals;

TEST(RetryPause, GrowsAndEndsInVainUnlessDataComes) {
  const MVRetryPause::Clock::time_point start{1h};
  MVRetryPause pause;
  EXPECT_FALSE(pause.isVain(36s, start));
  for (const auto expected : {100ms, 200ms, 400ms, 800ms, 1600ms, 2000ms, 2000ms}) {
    pause.begin(start);
    EXPECT_EQ(pause.left(start), expected);
  }
  // Exactly 36 s isn't too long yet: the comparison is strict.
  EXPECT_FALSE(pause.isVain(36s, start + 36s));
  // A later failure doesn't move the first one, from which the time counts.
  pause.begin(start + 36s);
  EXPECT_TRUE(pause.isVain(36s, start + 37s));
  EXPECT_TRUE(pause.isVain(5s, start + 6s));
  pause.reset();
  EXPECT_FALSE(pause.isVain(36s, start + 99s));
}
