#include "common/foundation/a_string.h"

#include <gtest/gtest.h>

TEST(String, EditsInPlace) {
  AString text("  Some Text\n");
  text.trim();
  text.tolower();
  text.append(" ");
  text.append(-7);
  text.append(uint64_t{8});
  text.append(1.5f);
  text.insert("[", 1, 0);
  text.erase(5, 5);
  EXPECT_STREQ(text.c_str(), "[some -781.500000");
}

TEST(String, PositionsOutsideChangeNothing) {
  AString text("abc");
  text.insert("x", 1, 4);
  text.erase(3, 1);
  text.erase(1, 3);
  text.setTo(text, 0, 1);
  EXPECT_EQ(text, "abc");
  EXPECT_EQ(text.find("a", 4), -1);
}

TEST(String, FindsAndCompares) {
  const AString text("abcabc");
  EXPECT_EQ(text.find("c", 3), 5);
  EXPECT_EQ(text.find("x"), -1);
  EXPECT_TRUE(text.startsWith("abc"));
  EXPECT_FALSE(AString("abc").endsWith("abcd"));

  const AString longer("ab\0c", 4);
  EXPECT_FALSE(longer == AString("ab"));
  EXPECT_EQ(longer.compare("ab"), 0);
  EXPECT_EQ(longer.find("c"), -1);
  EXPECT_TRUE(longer < AString("b"));
}

TEST(String, HashTakesSignedBytes) {
  EXPECT_EQ(AString().hash(), 0u);
  EXPECT_EQ(AString("ab").hash(), 97u * 31 + 98);
  EXPECT_EQ(AString("\xff").hash(), UINT64_MAX);
}
