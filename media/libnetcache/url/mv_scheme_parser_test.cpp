#include "media/libnetcache/url/mv_scheme_parser.h"

#include <gtest/gtest.h>

#include <optional>

TEST(SliceUrl, NeedsWholeBlocksAndOneRealUrl) {
  const std::pair<const char*, const char*> cases[] = {
      {R"( mvstream://[[:ads="0":]][[:url="a.ts":]] )", "a.ts"},
      {R"(mvstream://[[:url="a":]][[:hd="":]])", "a"},
      {R"(mvstream://[[:url="a":]])", "a"},
      {R"(MVSTREAM://[[:url="a.ts":]])", ""},
      {R"(mvstream://[[:ads="0":]][[:url="":]])", ""},
      {R"(mvstream://[[:url="a":]][[:url="b":]])", ""},
      {R"(mvstream://[[:url="a":]] [[:ads="0":]])", ""},
      {R"(mvstream://[[:url="a":]][[:="0":]])", ""},
      {R"(mvstream://[[:url="a":]][[:ads="0)", ""},
      {R"(mvstream://[[:playerid="1":]])", ""},
      {"", ""},
  };
  for (const auto& [url, real] : cases) {
    const MVSchemeParser parser(url);
    std::string value;
    EXPECT_EQ(parser.realUrl(), real) << url;
    EXPECT_EQ(parser.getString("url", &value), *real != '\0') << url;
  }
}

TEST(SliceUrl, GivesWholeNumbersThatFit) {
  const std::pair<const char*, std::optional<int32_t>> cases[] = {
      {"+12", 12}, {"-2147483648", INT32_MIN},
      {"-", 0},    {"2147483648", {}},
      {"12a", {}}, {"", {}},
      {" 1", {}},  {"99999999999999999999999", {}}};
  for (const auto& [text, expected] : cases) {
    const MVSchemeParser parser(MVSchemeParser::encode("a", {{"n", text}, {"n", "5"}}));
    int32_t number = 77;
    EXPECT_EQ(parser.getInt("n", &number), expected.has_value()) << text;
    EXPECT_EQ(number, expected.value_or(77)) << text;
  }
}

TEST(SliceUrl, GetsNoAttributesFromTheRealUrl) {
  const MVSchemeParser parser(MVSchemeParser::encode(R"(a":]][[:hd="4)", {}));
  int32_t hd = 0;
  EXPECT_FALSE(parser.getInt("hd", &hd));
  EXPECT_EQ(parser.realUrl(), "a%22:]][[:hd=%224");
}

TEST(SliceUrl, IsEncodedFromPairs) {
  EXPECT_EQ(EncodeMvsScheme("u", "[a:1] [b][:2][d:][c:3:4][e:5"),
            R"(mvstream://[[:a="1":]][[:c="3:4":]][[:url="u":]])");
}
