// Signing in: with any name, and without a password.

#include <algorithm>

#include "common/osal/ascii_text.h"
#include "service/pages.h"
#include "service/texts.h"

namespace service {
namespace {

// A sign-in needs just a name: signIn turns it into an account, gives the client three cookies and
// redirects it to the callback. The form and both redirects take their target from targetOf, so a
// callback that fails its test is replaced by this service's blank page. A refused name leads back
// to the form, which carries the callback along.
constexpr size_t kLongestName = 120;  // bytes
constexpr const char* kBlankPage = "/static-resources/html/blank.html";

// The callback, when it is a web address that can stand in a header.
std::string targetOf(const Question& question) {
  const std::string target = question.parameter("callback");
  // A control character such as a line break would end the Location header early. The bytes are
  // taken as unsigned, since those of UTF-8 text are negative where char is signed and would fail
  // the test.
  const bool isGood = (target.starts_with("http://") || target.starts_with("https://")) &&
                      std::ranges::none_of(target, [](unsigned char c) { return c < ' '; });
  return isGood ? target : question.baseAddress + kBlankPage;
}

Answer form(const Question& question) {
  return page("登录", filled("passport.html", {{"callback", escaped(targetOf(question))}}));
}

}  // namespace

Answer frontPage(const Question& question) {
  if (question.query.contains("callback")) return form(question);
  return plainPage(
      "Mirvo 本地服务",
      "这里的一切都来自这台电脑：你自己的影片，和一些示例。想看会员影片，登录时勾选“会员”即可。");
}

Answer signIn(const Question& question) {
  const std::string name = validUtf8(std::string(Trimmed(question.parameter("name"))));
  // The limit counts bytes after trimming and repair: 40 Chinese characters of three bytes each
  // just fit.
  if (name.empty() || name.size() > kLongestName) return form(question);
  // The presence of "member" decides, whatever its value.
  const Account account = question.viewers.signIn(name, question.query.contains("member"));
  const auto cookie = [](const std::string& pair) { return "Set-Cookie: " + pair + "; Path=/"; };
  return {.status = 302,
          .headers = {cookie("P_sck=" + account.stoken()), cookie("P_pck_rm=" + account.ptoken()),
                      cookie("mvtk=" + account.mvtk()), "Location: " + targetOf(question)}};
}

Answer blankPage(const Question&) { return page("Mirvo", ""); }

Answer crossSignIn(const Question& question) {
  return {.status = 302, .headers = {"Location: " + targetOf(question)}};
}

}  // namespace service
