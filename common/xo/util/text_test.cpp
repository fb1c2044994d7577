#include "common/xo/util/text.h"

#include <gmock/gmock.h>

#include "common/xo/util/argv.h"
#include "common/xo/util/encodings.h"
#include "common/xo/util/unicode.h"
#include "common/xo/util/version.h"

using namespace xo::utils;
using Words = std::vector<std::string>;

TEST(Unicode, ConvertsCharactersOfEveryLengthBothWays) {
  const std::wstring wide = L"a\u00E9\u20AC\U0001F600";
  const std::string narrow = "a\xC3\xA9\xE2\x82\xAC\xF0\x9F\x98\x80";
  EXPECT_EQ(unicode_to_utf8(wide), narrow);
  EXPECT_EQ(utf8_to_unicode(narrow), wide);
  EXPECT_EQ(utf8_to_unicode("a\xE2\x82"), L"a");
}

TEST(Unicode, NeverWritesHalfACharacter) {
  char two[2];
  EXPECT_EQ(uni_to_u8(L"\u20ACa", 2, nullptr, 0), 4);
  EXPECT_EQ(uni_to_u8(L"\u20ACa", -1, nullptr, 0), 5);
  EXPECT_EQ(uni_to_u8(L"\u20ACa", 2, two, sizeof(two)), 0);
  wchar_t wide[3];
  EXPECT_EQ(u8_to_uni(wide, "\xC3\xA9", 2), 1);
  EXPECT_STREQ(wide, L"\u00E9");
}

TEST(Base64, OneDecoderStopsAtStrangeCharactersAndTheOtherSkipsThem) {
  const struct {
    std::string text, stopping, skipping;
  } cases[] = {{"YWJj", "abc", "abc"}, {"YWI=", "ab", "ab"},  {"YW I=", "a", "ab"},
               {"YWJ", "ab", ""},      {"YWJjZ=", "abc", ""}, {"YQ==YQ==", "a", "a"}};
  for (auto c : cases) {
    EXPECT_EQ(base64_decode(c.text), c.stopping) << c.text;
    EXPECT_EQ(decode_base64(c.text.data()), c.skipping) << c.text;
  }
}

TEST(Base64, BreaksLinesBeforeThePadding) {
  const auto zeros = [](size_t n) { return base64encode(std::string(n, '\0'), true); };
  EXPECT_EQ(zeros(75), std::string(100, 'A'));
  EXPECT_EQ(zeros(76), std::string(102, 'A') + "\r\n==");
  EXPECT_EQ(zeros(79), std::string(104, 'A') + "\r\nAA==");
  EXPECT_EQ(base64_encode(reinterpret_cast<const unsigned char*>("ab"), 2), "YWI=");
}

TEST(UrlCoding, EscapesAllButLettersAndReadsEitherCase) {
  EXPECT_EQ(urlencode("a b~c.d\xE4", false), "a%20b%7Ec%2Ed%E4");
  EXPECT_EQ(urlencode("c.d-_", true), "c.d-_");
  EXPECT_EQ(urldecode("%41%2B+%2f", true), "A+ /");
  EXPECT_EQ(urldecode("+%zz%4", false), "+%zz%4");
}

TEST(HexText, RefusesWhatIsNoWholeBytes) {
  char out[2];
  ASSERT_EQ(from_hex_string("0aFf", out, 2), 2);
  EXPECT_EQ(to_hex_string(out, 2), "0AFF");
  for (const char* bad : {"0af", "0g", "-1", "000000"}) EXPECT_EQ(from_hex_string(bad, out, 2), -1);
  EXPECT_EQ(from_hex_string(nullptr, out, 2), 0);
}

TEST(Text, ReadsAndWritesDurationsAndTimes) {
  const std::pair<std::string, unsigned> cases[] = {
      {"1:02:03", 3723}, {"2:05", 125}, {"90.7", 90}, {"125", 0}, {"1:2:3:4", 0}, {"-1:05", 5}};
  for (const auto& [text, seconds] : cases) EXPECT_EQ(xo::DurationFormat(text), seconds) << text;
  EXPECT_EQ(xo::DurationFormat(3725u), "62:05");
  EXPECT_THAT(xo::TimetFormat(1'000'000'000), testing::MatchesRegex("2001-09-0. ..:.."));
  EXPECT_EQ(xo::TimetFormat(INT64_MAX), "0000-00-00 00:00:00");
}

TEST(Argv, KeepsQuotedWordsTogetherOnlyWhereAsked) {
  const auto words = [](const ARGV& line) { return Words(line.argv, line.argv + line.argc); };
  const std::pair<const char*, Words> cases[] = {
      {"add  'my file' \"x\"", {"add", "my file", "x"}},
      {"ab\"c 'd\"e", {"ab", "c 'd", "e"}},
      {"a \"b", {"a", "\"b"}},
      {"''", {""}},
      {" \t\r\n", {}},
      {nullptr, {}},
  };
  for (const auto& [text, expected] : cases) EXPECT_EQ(words(npcommon::ARGV(text)), expected);
  const ARGV plain("a  'b c'");
  EXPECT_EQ(ARGV::argv_to_string(plain.argc, plain.argv), "a 'b c' ");
  EXPECT_EQ(plain.argv[3], nullptr);
}

TEST(Argv, FindsTheValueBehindAKey) {
  std::string value;
  EXPECT_TRUE(ARGV::get_value("a= 5 ;b=2", "a", ";", value));
  EXPECT_FALSE(ARGV::get_value("a= 5 ;b=2", "c", ";", value));
  EXPECT_EQ(value, "5");
  EXPECT_EQ(ARGV::get_value("a= 5 ;b=2", "a", ";"), "= 5");
  EXPECT_EQ(ARGV::get_value("a=  ;b=2", "a=", ";"), "  ");
}

TEST(Version, ReadsItsFourForms) {
  const std::pair<std::string, std::string> cases[] = {
      {"1.2.3.4", "1.2.3.4"},
      {"Peer 5.6.7.8 (build: x)", "5.6.7.8"},
      {std::string(999, 'w') + " 4,3,2,1", "4.3.2.1"},
      {"7.7.7", "7.7.7.1"}};
  xo::common::Version version;
  for (const auto& [text, expected] : cases) {
    EXPECT_EQ(version.set(text.c_str()), 0);
    EXPECT_EQ(version.to_string(), expected);
  }
  EXPECT_EQ(version.set("none"), -1);
}
