#include "media/libnetcache/url/mv_url.h"

#include <gtest/gtest.h>

#include <tuple>

#include "media/libnetcache/url/mv_download_error.h"
#include "media/libnetcache/url/url_list.h"
#include "media/libnetcache/url/url_rewrites.h"

TEST(Url, IsClassedByItsHost) {
  EXPECT_EQ(mv_get_url_type("http://k.example/x"), MV_URL_CDN);
  mv_set_scheduling_host("k.example");
  const std::pair<const char*, MVUrlType> cases[] = {
      {"http://127.0.0.1:6666/x?iscdn=p2p", MV_URL_P2P},
      {"https://127.0.0.1/x?iscdn=p2p", MV_URL_P2P},
      {"http://[::1]:6666/x?iscdn=p2p", MV_URL_P2P},
      {"http://127.0.0.1:6666/x", MV_URL_CDN},
      {"http://cdn/x?host=127.0.0.1&iscdn=p2p", MV_URL_CDN},
      {"https://k.example/x", MV_URL_SCHEDULER},
      {"http://cdn/k.example", MV_URL_CDN},
  };
  for (const auto& [url, type] : cases) EXPECT_EQ(mv_get_url_type(url), type) << url;
  mv_set_scheduling_host("");
}

TEST(Url, IsSplit) {
  using Parts = std::tuple<std::string, std::string, std::string, int32_t, std::string>;
  const std::pair<const char*, Parts> cases[] = {
      {"http://u:p@h:8080/a?b", {"http", "u:p", "h", 8080, "/a?b"}},
      {"https://[::1]:443/x", {"https", "", "::1", 443, "/x"}},
      {"http://h:x?a=/b@c", {"http", "", "h", -1, "?a=/b@c"}},
      {"file:///a", {"file", "", "", -1, "/a"}},
      {"h:8080", {"h", "", "8080", -1, ""}},
      {"noscheme", {"", "", "", -1, "noscheme"}},
  };
  for (const auto& [url, expected] : cases) {
    const auto [protocol, user, host, port, path] = mv_url_split(url);
    EXPECT_EQ(Parts(protocol, user, host, port, path), expected) << url;
  }
}

TEST(Url, GivesUpAParameter) {
  const struct {
    const char *url, *value, *left;
    int64_t position;
  } cases[] = {
      {"b?x=1&key=v&y=2", "v", "b?x=1&y=2", 5}, {"b?key=v&y=2", "v", "b?y=2", 2},
      {"b?x=1&key=", "", "b?x=1", 5},           {"b?xkey=1&key=2", "", "b?xkey=1&key=2", -1},
      {"b&key=1", "", "b&key=1", -1},
  };
  for (const auto& c : cases) {
    std::string url = c.url, value = "old";
    EXPECT_EQ(mv_url_find_param(url, "key", &value, true), c.position) << c.url;
    EXPECT_EQ(value, c.value);
    EXPECT_EQ(url, c.left);
  }
}

TEST(Url, IsRewrittenBetweenProxyAndContentServer) {
  const std::string proxy = "http://127.0.0.1:6666/";
  const std::string file = "/v.mp4?iscdn=p2p";
  for (const std::string way : {"", "pcdn/h/x/", "pcdn/s/a/b/c/"}) {
    EXPECT_EQ(toCdnUrl(proxy + way + "cdn" + file), "http://cdn" + file);
    EXPECT_EQ(replaceUrlDomain(proxy + way + "cdn" + file, "new"), proxy + way + "new" + file);
  }
  const std::pair<std::string, std::string> cases[] = {
      {toCdnUrl(proxy + "pcdn/h?iscdn=p2p"), proxy + "pcdn/h?iscdn=p2p"},
      {toCdnUrl("http://cdn/a/b"), "http://cdn/a/b"},
      {replaceUrlDomain("http://cdn:80/a", "new"), "http://new/a"},
      {replaceUrlDomain("http://cdn", "new"), "http://new"},
      {replaceUrlDomain("cdn/a", "new"), "cdn/a"},
      {concatP2PUrl(proxy + "h" + file, "a_b"), proxy + "h" + file + "&ips=a_b"},
      {concatP2PUrl(proxy + "iscdn=p2p", "a"), proxy + "iscdn=p2p?ips=a"},
      {concatP2PUrl("http://cdn" + file, "a"), "http://cdn" + file},
      {toHttpsUrl("http://a/b"), "https://a/b"},
      {toHttpsUrl("https://a/b?from=http://other/"), "https://a/b?from=http://other/"},
      {toHttpsUrl(proxy + "h" + file), proxy + "h" + file},
      {mv_strip_p2p_param(proxy + "v?a=1&iscdn=p2p&b=2"), proxy + "v?a=1&b=2"},
      {mv_strip_p2p_param(proxy + "v?iscdn=p2p"), proxy + "v"},
      {mv_strip_p2p_param("http://cdn" + file), "http://cdn" + file},
  };
  for (const auto& [actual, expected] : cases) EXPECT_EQ(actual, expected);
}

TEST(Url, KeepsItsSemicolonsInAList) {
  const std::pair<const char*, std::vector<std::string>> cases[] = {
      {"http://a/x;y.mp4?b=1;c=http://d;", {"http://a/x;y.mp4?b=1;c=http://d;"}},
      {"http://a/x;y;https://b/x;y", {"http://a/x;y", "https://b/x;y"}},
      {";rtmp://a/x;;HTTP://b/x;", {"rtmp://a/x", "HTTP://b/x"}},
      {"", {""}},
  };
  for (const auto& [list, urls] : cases) EXPECT_EQ(splitUrls(list), urls) << list;
}

TEST(Url, OfAPageIsIllegal) {
  EXPECT_FALSE(isLegalUrl("http://a/index.html?x"));
  EXPECT_FALSE(isLegalUrl("http://a/p.htm"));
  EXPECT_TRUE(isLegalUrl("http://a/v.mp4?from=html"));
  EXPECT_TRUE(isLegalUrl("http://html.a/html/in.html5.mp4"));
}

TEST(DownloadError, DependsOnWhoAnsweredAndWhy) {
  const struct {
    int32_t result, subCode;
    const char *proxy, *scheduler, *cdn;
  } cases[] = {
      {1008, 0, "TCNF", "TCNF", "TCNF"},      {2004, 403001, "H404", "K404", "H404"},
      {2003, 403000, "H403", "K000", "H403"}, {2003, 403005, "C005", "K005", "C005"},
      {2003, 403104, "C104", "K403", "C104"}, {2003, 403203, "H403", "K203", "H403"},
      {2003, 403612, "C612", "K403", "C612"}, {2009, 503004, "H503", "H503", "3004"},
      {2010, 504001, "K504", "K504", "4001"}, {2010, 0, "K504", "K504", "H504"},
  };
  for (const auto& c : cases) {
    const auto tag = [&c](MVUrlType type) {
      return mv_download_result_to_error(c.result, c.subCode, type);
    };
    EXPECT_EQ(tag(MV_URL_P2P), mv_error_tag(c.proxy)) << c.proxy;
    EXPECT_EQ(tag(MV_URL_SCHEDULER), mv_error_tag(c.scheduler)) << c.scheduler;
    EXPECT_EQ(tag(MV_URL_CDN), mv_error_tag(c.cdn)) << c.cdn;
  }
  for (const auto& [result, error] : {std::pair(0, 0), {7, -7}, {-5, -5}, {1003, -1003}})
    EXPECT_EQ(mv_download_result_to_error(result, 0, MV_URL_CDN), error);
}

TEST(DownloadError, IsFatalOrARefusal) {
  const struct {
    const char* tag;
    bool fatal, refusal;
  } cases[] = {{"TCNF", false, false}, {"HTOT", false, false}, {"H404", true, false},
               {"3004", true, false},  {"K403", true, true},   {"C612", true, true},
               {"C613", false, false}, {"FEIO", false, true}};
  for (const auto& c : cases) {
    EXPECT_EQ(mv_is_fatal_download_error(mv_error_tag(c.tag)), c.fatal) << c.tag;
    EXPECT_EQ(mv_is_non_download_error(mv_error_tag(c.tag)), !c.refusal) << c.tag;
  }
  EXPECT_TRUE(mv_is_non_download_error(0));
}
