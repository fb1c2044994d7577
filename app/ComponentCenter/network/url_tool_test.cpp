/*
 * Checks which ids come out of the service's page addresses, and which user agent the
 * configuration builds. The URL cases point MIRVO_SERVICE at a made-up host first, so that
 * addresses are compared with that one. The user agent cases replace the static provider of the
 * web view's text and then run config().
 */
#include "app/ComponentCenter/network/url_tool.h"

#include <gtest/gtest.h>

#include "app/ComponentCenter/network/configuration.h"
#include "sdk/values/text_additions.h"
#include "tests/support/temp_folder.h"

namespace {

// In the first case "x" has no value and is dropped, while "from=" stays as an empty text. In the
// third, "?a=1" stands behind "#", so it is no query.
TEST(UrlTool, TakesIdsOutOfTheServicesPagesOnly) {
  const support::ScopedVariable address("MIRVO_SERVICE", "v.example.org");
  const std::pair<QString, std::string> cases[] = {
      {"v.example.org/v_page/id_A==.html?spm=a%20b&x&from=",
       R"({"from":"","spm":"a b","vid":"A=="})"},
      {"v.example.org/v_following/id_S", R"({"type":"showid","vid":"S"})"},
      {"v.example.org/v_page/id_A.html#top?a=1", R"({"vid":"A"})"},
      {"v.example.org/v_page/id_A?vid=abc", R"({"vid":"abc"})"},
      {"v.example.org/?v.example.org/v_page/id_A.html", R"({"vid":"A"})"},
      {"v.example.org/other", "{}"},
      {"evil.example/v.example.org/v_page/id_A", "{}"},
  };
  for (const auto& [url, expected] : cases) {
    const auto id = MirvoUrlTool::mirvoVideoId("http://" + url);
    EXPECT_EQ(toString(id.value_or(QVariantMap())).toStdString(), expected);
  }
  EXPECT_EQ(MirvoUrlTool::mirvoLiveId("https://v.example.org/live/newplay?a=1&id=88"), "88");
  EXPECT_TRUE(MirvoUrlTool::isMirvoLiveURL("https://v.example.org/live/newshare?"));
  EXPECT_TRUE(MirvoUrlTool::mirvoLiveId("https://v.example.org/live/newshare?").isNull());
}

TEST(UserAgent, NamesTheWebViewsVersionOrTheFallback) {
  const std::pair<QString, QString> cases[] = {
      {"M AppleWebKit/537.36 (K) C (x)", "(x) webview Safari/537.36 mirvo/"},
      {"", "(KHTML, like Gecko) webview Safari/603.2.4 mirvo/"}};
  for (const auto& c : cases) {
    // The lambda holds its own copy of the pair, since the static provider outlives the loop's
    // variable.
    MVConfiguration::webViewUserAgent = [c] { return c.first; };
    MVConfiguration configuration;
    configuration.config();
    EXPECT_TRUE(configuration.httpRequestUserAgent.contains(c.second));
  }
}

}  // namespace
