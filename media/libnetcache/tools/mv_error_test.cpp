#include "media/libnetcache/tools/mv_error.h"

#include <gtest/gtest.h>

namespace {
TEST(ErrorTags, HaveTheValuesThatTheServiceKnows) {
  EXPECT_EQ(mv_error_tag('C', 1), -825241667);
  EXPECT_EQ(MVERR_EOF, -1179600199);
}

TEST(ErrorTags, BecomePlayerCodes) {
  const struct {
    const char* tag;
    int32_t info, code;
  } cases[] = {{"C001", 0, 31001},     {"C612", 0, 31612},     {"H416", 0, 31416},
               {"K000", 0, 33000},     {"K504", 0, 33504},     {"TCNF", 0, 30000},
               {"3004", 0, 31334},     {"HTOT", 11011, 31920}, {"HTOT", 11010, 31910},
               {"KTOT", 11010, 33910}, {"C000", 0, 0},         {"C006", 0, 0},
               {"H402", 0, 0},         {"K104", 0, 0},         {"K502", 0, 0}};
  for (const auto& c : cases)
    EXPECT_EQ(mv_error_to_player_code(mv_error_tag(c.tag), c.info), c.code) << c.tag;
}

TEST(ErrorTags, SubErrorsBecomePlayerCodes) {
  const std::pair<int32_t, int32_t> cases[] = {{0x0041, 18001}, {0x13ABC, 18300}, {0x5009, 18509},
                                               {0x5111, 18521}, {0x5200, 18530},  {0x8005, 18805},
                                               {0x8006, 18800}, {0x9001, 18000}};
  for (const auto& [value, code] : cases) EXPECT_EQ(mv_sub_error_to_player_code(value), code);
}
}  // namespace
