/*
 * Feeds header lines to ResponseHeaders as a server would send them, and checks what each line
 * says, which answers have a flaw, what file size they tell and where the redirects lead. The
 * tables hold one case per row, and each row gets a fresh object, so no row depends on another.
 * The remaining tests check that logins and cookies stay out of stored and logged text, and that a
 * Via text yields its refusal code.
 */
#include "media/libnetcache/download/response_headers.h"

#include <gmock/gmock.h>

namespace {

TEST(ResponseHeaders, TellsWhatALineSays) {
  using enum HeaderLine::Kind;
  const struct {
    const char* line;
    HeaderLine::Kind kind;
    int64_t number = 0;
    // Null when the row doesn't check the value, which is then compared with itself.
    const char* value = nullptr;
  } cases[] = {
      {"HTTP/1.1  404 Not Found", kStatus, 404},
      {"Via: HTTP/1.1 edge", kVia, 0, "HTTP/1.1 edge"},
      {"content-length:5000000000", kContentLength, 5'000'000'000},
      {"Content-Length: -1", kOther},
      {"X-Content-Length: 7", kOther},
      {"CONTENT-RANGE: bytes 0-1023/734003", kContentRange, 734003},
      {"Content-Range: */500", kContentRange, 500},
      {"Content-Range: bytes 0-1/*", kContentRange, 0},
      {"Content-Range: byt 0-1/9", kOther},
      {"Content-Location: /other", kOther},
      {"Location: /x/b.ts", kLocation, 0, "http://h:8080/x/b.ts"},
      {"location: ../b.ts?y=2", kLocation, 0, "http://h:8080/b.ts?y=2"},
      {"Location: //cdn/x", kLocation, 0, "http://cdn/x"},
      {"Location: https://o/y", kLocation, 0, "https://o/y"},
      {"Location: file:///etc/passwd", kOther},
      {"x-cache: HIT", kXCache, 0, "HIT"},
      {"Forbidden-Reason: 403007 expired", kForbiddenReason, 403007},
      {"", kEnd},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.line);
    // The port and the folder make the relative targets telling: "../b.ts" climbs from /live/ to
    // the root, and "//cdn/x" keeps nothing but the scheme.
    ResponseHeaders headers("http://h:8080/live/a.ts?x=1");
    // A Content-Length counts only in an answer with content, so each row starts from a 206.
    headers.read("HTTP/1.1 206 Partial Content\r\n");
    const HeaderLine line = headers.read(std::string(c.line) + "\r\n");
    EXPECT_EQ(line.kind, c.kind);
    EXPECT_EQ(line.number, c.number);
    EXPECT_EQ(line.value, c.value ? c.value : line.value);
    // Only the row with the 404 replaces that status; no other header may.
    EXPECT_EQ(headers.carriesContent(), c.kind != kStatus);
  }
}

TEST(ResponseHeaders, JudgesAnAnswerAndTellsTheSizeOfItsFile) {
  using enum ResponseHeaders::Flaw;
  const struct {
    int status;
    std::vector<const char*> lines;
    ResponseHeaders::Flaw flaw;
    std::optional<int64_t> size = {};
    // It doesn't begin with '<', so a row that isn't about web pages can't be taken for one.
    const char* body = "film";
  } cases[] = {
      {200, {"Content-Length: 9"}, kNone, 9},
      {200, {}, kNone},
      {404, {"Content-Length: 9", "Content-Encoding: gzip"}, kNone},
      {416, {"Content-Range: bytes */9"}, kNone, 9},
      {206, {"Content-Length: 4", "Content-Range: bytes 5-8/9"}, kNone, 9},
      {206, {"Content-Length: 4", "Content-Range: bytes 0-3/*"}, kNone},
      {206, {"Content-Length: 4"}, kBadRange},
      {206, {"Content-Range: bytes 0-x/9"}, kBadRange},
      {206, {"Content-Range: bytes */9"}, kBadRange},
      {206, {"Content-Range: bytes 5-9/9"}, kBadRange},
      {206, {"Content-Length: 9", "Content-Range: bytes 5-8/9"}, kBadRange},
      {200, {"Content-Length: 9", "Content-Encoding: GZIP"}, kEncoded},
      {200, {"Content-Length: 9", "Content-Encoding: identity"}, kNone, 9},
      {200, {"Content-Type: text/html; charset=utf-8"}, kWebPage, {}, "\r\n<!DOCTYPE html>"},
      {200, {"Content-Type: text/html"}, kNone, {}, "#EXTM3U\n"},
      {200, {"Content-Type: text/html"}, kNone, {}, "<a\x02\x91 is a key"},
  };
  for (const auto& c : cases) {
    ResponseHeaders headers;
    headers.read("HTTP/1.1 " + std::to_string(c.status));
    for (const char* line : c.lines) headers.read(line);
    // The rows have no name, so a failure shows their index.
    EXPECT_EQ(headers.flaw(c.body), c.flaw) << &c - cases;
    EXPECT_EQ(headers.fileSize(), c.size) << &c - cases;
  }
}

TEST(ResponseHeaders, ARedirectLeavesNothingButItsTarget) {
  ResponseHeaders headers("http://a/1");
  for (const char* line : {"HTTP/1.1 302 Found", "Location: http://b/films/2", "Content-Length: 9",
                           "Content-Range: bytes 0-8/9", "HTTP/1.1 302 Found", "Location: 3"}) {
    headers.read(line);
    EXPECT_FALSE(headers.fileSize());
  }
  headers.read("HTTP/1.1 200 OK");
  EXPECT_EQ(headers.url(), "http://b/films/3");
  EXPECT_FALSE(headers.fileSize());
}

TEST(ResponseHeaders, ALoginIsTakenAlongToTheSameServerOnly) {
  // Scheme, host and port must all match for the login to go along: https, b and port 80 each lose
  // it. A login in the Location itself wins over the old one.
  const std::pair<const char*, const char*> cases[] = {
      {"http://a:8/2", "http://me:key@a:8/2"},  {"2", "http://me:key@a:8/2"},
      {"http://you@a:8/2", "http://you@a:8/2"}, {"http://a:80/2", "http://a:80/2"},
      {"https://a:8/2", "https://a:8/2"},       {"http://b/2", "http://b/2"}};
  for (const auto& [location, url] : cases) {
    ResponseHeaders headers("http://me:key@a:8/1");
    headers.read("HTTP/1.1 302 Found");
    headers.read(std::string("Location: ") + location);
    EXPECT_EQ(headers.url(), url);
  }
}

TEST(FileVersions, KeepNoPassword) {
  ResponseHeaders headers("http://me:key@a/1");
  for (const char* line : {"HTTP/1.1 200 OK", "ETag: 5", ""}) headers.read(line);
  FileVersions versions;
  EXPECT_TRUE(versions.isSameFile("1.2.3.4", headers));
  // The tag follows the URL on the next line, so this also shows that host and path survive when
  // the login is blanked.
  EXPECT_THAT(versions.toText(), testing::AllOf(testing::HasSubstr("a/1\n5"),
                                                testing::Not(testing::HasSubstr("key"))));
}

TEST(ResponseHeaders, CookiesStayOutOfTheLog) {
  EXPECT_EQ(HeaderLineForLog("set-cookie: id=secret\r\n"), "set-cookie: ***");
  EXPECT_EQ(HeaderLineForLog("Via: edge\r\n"), "Via: edge");
}

TEST(ResponseHeaders, ViaCarriesTheReasonOfARefusal) {
  EXPECT_EQ(ForbiddenCodeOfVia("a[0], cache1[403004]"), 403004);
  // The first has too few characters before its bracket, the second is beyond the last code, and
  // the third has no bracket.
  for (const char* via : {"x[12]", "[999999]", "403004"}) EXPECT_FALSE(ForbiddenCodeOfVia(via));
}

}  // namespace
