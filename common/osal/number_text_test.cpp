#include "common/osal/number_text.h"

#include <gtest/gtest.h>

#include <clocale>
#include <cstdlib>

#include "tests/support/temp_folder.h"

TEST(NumberText, KeepsThePointUnderALocaleWithAComma) {
  const support::TempFolder locales;
  const std::string make = "localedef -i de_DE -f ISO-8859-1 " + (locales / "comma").string();
  ASSERT_EQ(std::system(make.c_str()), 0);
  const support::ScopedVariable path("LOCPATH", locales.path());
  ASSERT_TRUE(std::setlocale(LC_NUMERIC, "comma"));
  EXPECT_EQ(std::to_string(1.5), "1,500000");

  EXPECT_EQ(FixedText(1.5), "1.500000");
  EXPECT_EQ(GeneralText(0.1F, 9), "0.100000001");
  EXPECT_EQ(ParseReal("2.25"), 2.25);
  EXPECT_EQ(LeadingReal(" +2.25,5"), 2.25);
  std::setlocale(LC_NUMERIC, "C");
}

TEST(NumberText, WritesTheLongestNumberWhole) { EXPECT_EQ(FixedText(-1.7e308, 20).size(), 331U); }

TEST(NumberText, WhatIsNoDecimalNumberIsRefused) {
  for (const char* text : {"nan", "-inf", "1e999", "1,5"}) EXPECT_FALSE(ParseReal(text)) << text;
}

TEST(NumberText, ReadsStrictlyOrAsFarAsItCan) {
  const struct {
    const char* text;
    std::optional<int64_t> whole;
    int64_t leading;
    int32_t leading32;
  } cases[] = {
      {"-12", -12, -12, -12},
      {" +12abc", {}, 12, 12},
      {"", {}, 0, 0},
      {"0x10", {}, 0, 0},
      {"5000000000", 5000000000, 5000000000, INT32_MAX},
      {"-99999999999999999999", {}, INT64_MIN, INT32_MIN},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(ParseInteger(c.text), c.whole) << c.text;
    EXPECT_EQ(LeadingInteger(c.text), c.leading) << c.text;
    EXPECT_EQ(LeadingInt32(c.text), c.leading32) << c.text;
  }
}
