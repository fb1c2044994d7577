#include "common/osal/file_name.h"

#include <gtest/gtest.h>

#include <string>

TEST(FileName, CannotLeaveItsFolder) {
  const std::pair<std::string, bool> cases[] = {
      {"film.mp4", true},
      {"..a", true},
      {std::string(255, 'a'), true},
      {std::string(256, 'a'), false},
      {"", false},
      {".", false},
      {"..", false},
      {"a/b", false},
      {std::string("a\0b", 3), false},
  };
  for (const auto& [name, allowed] : cases) EXPECT_EQ(IsFileName(name), allowed) << name;
}
