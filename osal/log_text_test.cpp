/*
 * Checks LogText as a whole with pairs of input and expected line, covering both the blanking and
 * the escaping.
 */
#include "osal/log_text.h"

#include <gtest/gtest.h>

TEST(LogText, BlanksSecretsAndNothingElse) {
  // The pairs cover plain, JSON, nested and percent-encoded spellings. "design", "tokens" and
  // "sign in" must stay, and a text cut off within a secret is blanked to its end.
  const std::pair<std::string, std::string> cases[] = {
      {"http://h/a?vid=1&stoken=a/b%26c&x=2", "http://h/a?vid=1&stoken=***&x=2"},
      {"GET /?ckey=abc HTTP/1.1", "GET /?ckey=*** HTTP/1.1"},
      {"Signature=a&access_token=b&pwd=", "Signature=***&access_token=***&pwd="},
      {"design=1&tokens=2&sign in", "design=1&tokens=2&sign in"},
      {R"({"pwd" : "a\"b","id":1,"sign":77})", R"({"pwd" : "***","id":1,"sign":***})"},
      {R"({"cookies":{"a":"}","b":[1]},"id":1})", R"({"cookies":***,"id":1})"},
      {R"({"url":"u?mvtk=abc","id":1})", R"({"url":"u?mvtk=***","id":1})"},
      {R"({"data":"{\"ptoken\":\"abc\"}"})", R"({"data":"{\"ptoken\":\"***\"}"})"},
      {"next=%2Fa%3Ftoken%3dabc%26b&c=1", "next=%2Fa%3Ftoken%3d***%26b&c=1"},
      {"data=%7B%22stoken%22%3A%22abc%22%7D", "data=%7B%22stoken%22%3A%22***%22%7D"},
      {R"(password="a b" c)", R"(password="***" c)"},
      {R"({"token":"cut off\)", R"({"token":"***)"},
  };
  for (const auto& [text, logged] : cases) EXPECT_EQ(LogText(text), logged);
}

TEST(LogText, KeepsAServerFromForgingALine) {
  using namespace std::string_literals;
  // The s suffix keeps the text whole; as a plain C string it would end at \0.
  EXPECT_EQ(LogText("a\r\n{\0\x1b[2J 电影"s), R"(a\r\n{\x00\x1b[2J 电影)");
}
