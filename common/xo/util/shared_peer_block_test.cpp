#include "common/xo/util/shared_peer_block.h"

#include <gtest/gtest.h>

using xo::common::Shm_DurazOdev;

TEST(SharedPeerBlock, ListsComeBackCutToTheirRoom) {
  char items[7];
  std::string text;
  EXPECT_EQ(Shm_DurazOdev::setup(items, 5, "ab|cdef"), 5);
  EXPECT_STREQ(Shm_DurazOdev::get(items, text), "ab|cd|");
}
