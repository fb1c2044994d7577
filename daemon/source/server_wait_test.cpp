#include "daemon/source/server_wait.h"

#include <gtest/gtest.h>

namespace mxget {
namespace {

TEST(ServerWait, EndsWithinAMinuteOfTheServersReturnAlsoAfterANight) {
  server_wait wait;
  int pause = 0;
  for (int second = 0; second < 8 * 3600; ++second) {
    ASSERT_LE(++pause, 60);
    if (!wait.tick()) continue;
    wait.count_failure();
    pause = 0;
  }
}

}  // namespace
}  // namespace mxget
