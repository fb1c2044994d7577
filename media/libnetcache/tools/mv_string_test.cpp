/*
 * Checks the string helpers with a table of calls and expected numbers, then the tokenizer step by
 * step. Booleans stand in the table as 0 and 1, so that one loop can compare them with the
 * positions and differences.
 */
#include "media/libnetcache/tools/mv_string.h"

#include <gtest/gtest.h>

namespace {
TEST(CacheStrings, CompareFindAndSplit) {
  std::string token;
  // Joins position and token into one text, so that a single comparison covers both: "2one" is the
  // token "one" found at 2.
  const auto next = [&token](const char* text, size_t from) {
    return std::to_string(mv_string_next_token(text, " ,", &token, from)) + token;
  };
  const char* rest = "";
  const struct {
    const char* what;
    int64_t result;
    int64_t expected;
  } numbers[] = {
      {"equal but for the case", mv_string_casecmp("aBc", "AbC"), 0},
      {"first difference", mv_string_casecmp("abX", "ABy"), 'x' - 'y'},
      {"a byte beyond ASCII", mv_string_casecmp("\xE9", "e"), 0xE9 - 'e'},
      {"longer", mv_string_casecmp("abcd", "AB"), 2},
      {"equal as far as asked", mv_string_ncasecmp("abcd", "ABxy", 2), 0},
      {"shorter than asked", mv_string_ncasecmp("ab", "ABcd", 3), -2},
      {"found", mv_string_find_nocase("http://Host/", "hOST"), 7},
      {"at the end", mv_string_find_nocase("http://Host", "host"), -1},
      {"empty part", mv_string_find_nocase("text", ""), -1},
      {"begins in another case", mv_string_starts_with_nocase("HTTP://h", "http://"), 1},
      {"from the prefix's fourth", mv_string_starts_with_nocase("P://h", "http://", 3), 1},
      {"nothing left of the prefix", mv_string_starts_with_nocase("", "http", 4), 1},
      {"text too short", mv_string_starts_with_nocase("htt", "http"), 0},
      {"other start", mv_strstart("rtmp://h", "http://", &rest), 0},
      {"same start", mv_strstart("http://h", "http://", &rest), 1},
      {"same start, no rest wanted", mv_strstart("http://h", "http://", nullptr), 1},
  };
  for (const auto& c : numbers) EXPECT_EQ(c.result, c.expected) << c.what;
  // Of the three calls to `mv_strstart`, only the one with the same start and a pointer to fill
  // may have set this.
  EXPECT_STREQ(rest, "h");
  EXPECT_EQ(next(", one,two", 0), "2one");
  // Position 5 is the comma behind "one", which is skipped, so the token begins at 6.
  EXPECT_EQ(next(", one,two", 5), "6two");
  EXPECT_EQ(next("one, ", 3), "-1");
  // A start beyond the end of the text is allowed and finds nothing.
  EXPECT_EQ(next("one", 9), "-1");
}
}  // namespace
