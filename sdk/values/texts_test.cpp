/*
 * Checks the digests, URL encoding, HTML and JSON helpers, time labels and version order against
 * fixed results. Successful conversions share one table, while failures have their own test,
 * because the table compares std::string and there a null text looks the same as an empty one.
 */
#include <gtest/gtest.h>

#include "common/osal/whole_file.h"
#include "sdk/values/md5_util.h"
#include "sdk/values/safe_value.h"
#include "sdk/values/text_additions.h"
#include "sdk/values/time_texts.h"
#include "sdk/values/url_encode.h"
#include "tests/support/temp_folder.h"

namespace {

TEST(Texts, ComeOutAsPeopleAndServersExpect) {
  const std::pair<QString, std::string> cases[] = {
      {MD5Util::md5(""), "d41d8cd98f00b204e9800998ecf8427e"},
      {MD5Util::HMACMD5WithString("what do ya want for nothing?", "Jefe"),
       "750c783e6ab0b503eaa86e310a5db738"},
      {escape("a b.c~/正"), "a%20b.c~%2F%E6%AD%A3"},
      {UrlEncode::encodeString("a b.%20", true, true), "a+b%2E%2520"},
      {UrlEncode::decodeString("a+b%20%E6%AD%A3"), "a+b 正"},
      {htmlEntityDecode("&amp;lt;&quot;"), "&lt;\""},
      {flattenHTML(" <b>a</b> > b <i ", true), "a > b <i"},
      {flattenHTMLWithoutSpaces("<b>a</b> b\n", false), "ab\n"},
      {toString(NSDictionaryFromNSString("{&quot;a&quot;: 1}").toMap()), R"({"a":1})"},
      {TimeTool::stringForObjectValue(-61), "-00:01:01"},
      {TimeTool::stringForObjectValue("90061"), "25:01:01"},
      {TimeTool::formatTimeByStr(0), ""},
      {TimeTool::formatTimeByStr(3725.9f), "01:02:05"},
      {MVPlayTimeString(3599), "59:59"},
      {MVPlayTimeString(360000), "100:00:00"},
  };
  for (const auto& [text, expected] : cases) EXPECT_EQ(text.toStdString(), expected);
}

TEST(Texts, AreNullWhenTheyCannotBeMade) {
  // These are the first two bytes of a three-byte UTF-8 character.
  EXPECT_TRUE(UrlEncode::decodeString("%E6%AD").isNull());
  EXPECT_TRUE(toString({{"a", QVariantList{qQNaN()}}}).isNull());
  EXPECT_FALSE(toDictionary("{").isValid());
  EXPECT_TRUE(MD5Util::getFileMD5WithPath("/").isNull());
  // A process can open its own memory file, but reading at address 0 fails, so a read error must
  // not pass for the end of the file.
  EXPECT_TRUE(MD5Util::getFileMD5WithPath("/proc/self/mem").isNull());
}

TEST(Texts, AFileOfManyChunksHasTheDigestOfItsContent) {
  const support::TempFolder folder;
  // The digest below means nothing unless the file was written, so a failed write ends the test.
  ASSERT_TRUE(WriteWholeFile(folder / "a", std::string(1'000'000, 'a')));
  EXPECT_EQ(MD5Util::getFileMD5WithPath((folder / "a").c_str()),
            "7707d6ae4e027c70eea2a935c2296f21");
}

TEST(Texts, VersionsCompareByTheirNumbers) {
  // In the last row "11" has a single part, which gives -1 although 11 is above 10.1.
  const std::tuple<const char*, const char*, int> cases[] = {
      {"10.12", "10.12.0", 0}, {"10.12.1", "10.12", 1}, {"10.9", "10.10", -1}, {"11", "10.1", -1}};
  for (const auto& [a, b, order] : cases) EXPECT_EQ(compareSystemVersion(a, b), order) << a;
}

}  // namespace
