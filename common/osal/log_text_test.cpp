#include "common/osal/log_text.h"

#include <gtest/gtest.h>

TEST(LogText, BlanksSecretsAndNothingElse) {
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
      {R"({"accessToken":"abc","DESIGN":1})", R"({"accessToken":"***","DESIGN":1})"},
      {R"("u?a=1\u0026stoken=abc\u0026b=2")", R"("u?a=1\u0026stoken=***\u0026b=2")"},
      {R"("u?a\u003d1\u0026pwd\u003dabc")", R"("u?a\u003d1\u0026pwd\u003d***")"},
      {R"("a\npwd=abc")", R"("a\npwd=***")"},
      {"to=a%2526mvtk%253Dabc%2526b&c", "to=a%2526mvtk%253D***%2526b&c"},
      {"%22pwd%22%20%3A+%22a%5C%22b%22%7D", "%22pwd%22%20%3A+%22***%22%7D"},
      {R"({\"pwd\":\"a\\\"b\"})", R"({\"pwd\":\"***\"})"},
      {R"({\\\"pwd\\\":\\\"abc\\\"})", R"({\\\"pwd\\\":\\\"***\\\"})"},
      {"{'token': 'a b'} sign='c'", "{'token': '***'} sign='***'"},
      {"<f><token>abc</token>x</f>", "<f><token>***</token>x</f>"},
      {"A: 1\r\nSet-Cookie: a=b; c=d\r\nB: 2", R"(A: 1\r\nSet-Cookie: ***\r\nB: 2)"},
      {"x-token: Bearer abc\nB: 2", R"(x-token: ***\nB: 2)"},
      {"http://me:a@b@h:1/x:y@z http://h:1?a@b", "http://me:***@h:1/x:y@z http://h:1?a@b"},
  };
  for (const auto& [text, logged] : cases) EXPECT_EQ(LogText(text), logged);
}

TEST(LogText, IsNotHeldUpByAnAnswerFullOfSecrets) {
  std::string text, logged;
  for (int i = 0; i < 100'000; ++i) {
    text += "pwd%3Da%26";
    logged += "pwd%3D***%26";
  }
  EXPECT_TRUE(LogText(text) == logged);
}

TEST(LogText, KeepsAServerFromForgingALine) {
  using namespace std::string_literals;
  EXPECT_EQ(LogText("a\r\n{\0\x1b[2J 电影"s), R"(a\r\n{\x00\x1b[2J 电影)");
}
