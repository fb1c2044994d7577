/*
 * Runs libcurl_get against local HTTP servers and checks what it leaves in the body, the error
 * text and standard error, and which requests reach a proxy.
 */
#include "daemon/net/libcurl_get.h"

#include <curl/curl.h>
#include <gmock/gmock.h>

#include "tests/support/http_server.h"
#include "tests/support/temp_folder.h"

using namespace std::chrono_literals;
using mxget::libcurl_get;
using testing::HasSubstr;

// The body starts with text to show that the answer is appended. Of the redirection nothing is
// kept, and a 404 is still a success, as the result tells only of the transfer.
TEST(BlockingGet, AppendsTheLastAnswerWhateverItsStatus) {
  support::HttpServer server;
  server.serve("/old", {.headers = {"Location: /new"}, .status = 302});
  server.serve("/new", {.body = "gone", .status = 404});
  std::string body = "kept ", error = "untouched";
  EXPECT_EQ(libcurl_get(server.url("/old").c_str(), body, error), 0);
  EXPECT_EQ(body, "kept gone");
  EXPECT_EQ(error, "untouched");
}

TEST(BlockingGet, TellsOfFailuresWithoutTheUsersTokens) {
  support::HttpServer server;
  server.serve("/stall", {.delay = 1h});
  server.serve("/cut", {.body = "0123456789", .cutAfter = 3});
  server.serve("/circle", {.headers = {"Location: /circle"}, .status = 302});
  const struct {
    std::string url;
    std::chrono::seconds silence;
    int code;
  } cases[] = {{server.url("/stall"), 1s, CURLE_OPERATION_TIMEDOUT},
               {server.url("/cut"), 30s, CURLE_PARTIAL_FILE},
               {server.url("/circle"), 30s, CURLE_TOO_MANY_REDIRECTS},
               {"file:///dev/null", 30s, CURLE_UNSUPPORTED_PROTOCOL}};
  for (const auto& c : cases) {
    std::string body, error;
    // Captured anew for each case, so that the line of one can't satisfy the next.
    testing::internal::CaptureStderr();
    EXPECT_EQ(libcurl_get((c.url + "?stoken=SECRET&a=1").c_str(), body, error, c.silence), c.code);
    EXPECT_THAT(testing::internal::GetCapturedStderr(),
                HasSubstr(" Failed to get" + c.url + "?stoken=***&a=1"));
    EXPECT_EQ(error, "Failed to get ");
  }
}

TEST(BlockingGet, HandsAProxyNothingThatIsMeantForThisMachine) {
  support::HttpServer server("127.3.2.1"), proxy;
  // An exception list from the tester's own environment could keep requests from the proxy and
  // make the test pass for the wrong reason.
  const support::ScopedVariable environment[] = {
      {"http_proxy", proxy.url("")}, {"no_proxy", std::nullopt}, {"NO_PROXY", std::nullopt}};
  std::string body, error;
  libcurl_get(server.url("/?stoken=SECRET").c_str(), body, error);
  EXPECT_EQ(server.requests().size(), 1);
  EXPECT_EQ(proxy.requests().size(), 0);
  // Shows that the proxy is in force; without this, the zero above would prove nothing. The name
  // needn't resolve, as the proxy receives the request.
  libcurl_get("http://a.example/", body, error);
  EXPECT_EQ(proxy.requests().size(), 1);
}
