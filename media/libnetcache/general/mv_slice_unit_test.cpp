/*
 * Appends blocks of 1 MiB to a growing buffer until one is refused, which the limit of 128 MiB
 * brings about after 128.
 */
#include "media/libnetcache/general/mv_slice_unit.h"

#include <gtest/gtest.h>

namespace {

TEST(SlicePayload, ASliceThatNeverEndsIsGivenUpWhileThereIsMemory) {
  const std::vector<uint8_t> mebibyte(1 << 20);
  SlicePayload payload;
  payload.allocateGrowing();
  int count = 0;
  while (count < 300 && payload.append(mebibyte) == SlicePayload::Write::kDone) ++count;
  EXPECT_GT(count, 60);
  EXPECT_LT(count, 300);
}

}  // namespace
