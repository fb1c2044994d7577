/*
 * Runs the HTTP client against real local servers: a plain one that each test of the HttpClient
 * fixture scripts with replies, and an openssl one for certificates. Most tests go through
 * fetch(), which turns the asynchronous send() into a returned Outcome by running the main loop
 * until a callback has come. Where it matters that something was not sent, the tests look at the
 * requests the server recorded. Cookies live in a jar shared by the whole process, so the cookie
 * test empties it before storing its own.
 */
#include "sdk/http/http_client.h"

#include <gtest/gtest.h>

#include <QElapsedTimer>
#include <QTest>

#include <atomic>
#include <thread>

#include "common/osal/whole_file.h"
#include "tests/support/child_process.h"
#include "tests/support/full_disk.h"
#include "tests/support/http_server.h"
#include "tests/support/nginx.h"
#include "tests/support/temp_folder.h"

namespace {

using namespace std::chrono_literals;
using support::HttpReply;

// The capitals and the charset are deliberate: the tests accept "application/json", so a match has
// to ignore both.
const std::string kJson = "Content-Type: Application/JSON; charset=utf-8";

struct Outcome {
  http::Response response;
  // Empty when the success callback ran.
  std::optional<http::Error> error;
};

Outcome fetch(const http::Request& request) {
  std::optional<Outcome> outcome;
  http::send(
      request,
      [&](const auto& response) {
        outcome = {response, {}};
      },
      [&](const auto& error, const auto& response) {
        outcome = {response, error};
      });
  // Callbacks arrive on the main loop, so it has to run while we wait; blocking the thread would
  // keep them from ever coming. Without an answer in 30 seconds, value() below throws.
  EXPECT_TRUE(QTest::qWaitFor([&] { return outcome.has_value(); }, 30'000));
  return outcome.value();
}

// Serves the files of its folder, which are whole HTTP answers, with a certificate for "localhost"
// that it signs itself.
class TlsServer {
 public:
  QString url(const QString& host, const QString& path) const {
    QString port;
    EXPECT_TRUE(QTest::qWaitFor([&] { return !(port = announcedPort()).isEmpty(); }, 30'000));
    return "https://" + host + ':' + port + path;
  }

  const support::TempFolder folder;

 private:
  QString announcedPort() const {
    for (const std::string& line : mProcess.lines()) {
      if (line.starts_with("ACCEPT ")) return QString::fromStdString(line).section(':', -1);
    }
    return {};
  }

  support::ChildProcess start() const {
    // The key and certificate must exist before openssl starts, as it reads them from its working
    // folder. With exec, openssl replaces the shell and is itself the child process.
    support::makeCertificate(folder.path(), "localhost");
    return {
        {"/bin/sh", "-c", "exec openssl s_server -accept 127.0.0.1:0 -key key -cert cert -HTTP"},
        folder.path()};
  }

  // Declared after the folder, because start() already uses it during construction.
  support::ChildProcess mProcess = start();
};

struct HttpClient : testing::Test {
  QString url(const std::string& path) const { return QString::fromStdString(server.url(path)); }
  support::HttpServer server;
};

TEST_F(HttpClient, SendsTheUrlAsGivenAndNoLanguage) {
  server.serve("/a", {.body = R"({"n":1})", .headers = {kJson}});
  // Any decoding, re-encoding or tidying of the URL would show here: "%252F" could shrink to
  // "%2F", "+" could become a space, and "%7e" could turn into "~".
  const std::string target = "/a?t=%252F+%7B%22:,%7e";
  const Outcome outcome = fetch({.url = url(target),
                                 .method = http::Method::kPost,
                                 .headers = {{"User-Agent", "mine"}},
                                 .body = "x=1",
                                 .acceptedContentTypes = {"application/json"},
                                 .decodesJson = true});
  EXPECT_EQ(outcome.response.json.toMap()["n"], 1);
  const support::HttpRequest seen = server.requests().at(0);
  EXPECT_EQ(seen.method + seen.target + seen.body, "POST" + target + "x=1");
  EXPECT_EQ(seen.headers.at("user-agent"), "mine");
  EXPECT_FALSE(seen.headers.contains("accept-language"));
}

TEST_F(HttpClient, TellsEachFailureByItsCodeAndWithoutTheUrl) {
  // Each reply is wrong in one way only. The "image/png" one still holds valid JSON, so only its
  // type can fail; 2000 spaces exceed the limit of 1000 set below; the redirect to "/a" meets
  // itself again until the client gives up.
  const std::pair<HttpReply, int> cases[] = {
      {{.body = "{}", .headers = {kJson}, .status = 403}, http::kBadStatus},
      {{.body = "{}", .headers = {"Content-Type: image/png"}}, http::kUnacceptableContentType},
      {{.body = "GIF89a", .headers = {kJson}}, http::kNotJson},
      {{.body = "{      }", .headers = {kJson}, .cutAfter = 2}, http::kConnectionLost},
      {{.body = std::string(2000, ' '), .headers = {kJson}}, http::kBodyTooLarge},
      {{.headers = {"Location: /a?token=PLANTED"}, .status = 302}, http::kTooManyRedirects},
      {{.headers = {"Location: file:///etc/passwd"}, .status = 302}, http::kUnsupportedUrl},
      {{.delay = 20s}, http::kTimedOut},
  };
  for (const auto& [reply, code] : cases) {
    server.serve("/a", reply);
    const Outcome outcome = fetch({.url = url("/a?token=PLANTED"),
                                   .timeout = code == http::kTimedOut ? 200ms : 30s,
                                   .acceptedContentTypes = {"application/json"},
                                   .decodesJson = true,
                                   .maxBodySize = 1000});
    ASSERT_TRUE(outcome.error) << code;
    EXPECT_EQ(outcome.error->code, code);
    // "PLANTED" stands in the request's URL and in one redirect's target; neither may leak into
    // the text.
    EXPECT_FALSE(outcome.error->description().contains("PLANTED"));
  }
}

TEST_F(HttpClient, TrustsOnlyAKnownCertificateForTheRightNameAndStaysOnHttps) {
  // Both certificates name "localhost" and differ only in who signed them, so the stranger can
  // fail only for its unknown signer.
  const TlsServer known, stranger;
  const support::ScopedVariable authorities("SSL_CERT_FILE", known.folder / "cert");
  ASSERT_TRUE(WriteWholeFile(known.folder / "a", "HTTP/1.0 200 OK\r\nContent-Length: 2\r\n\r\nhi"));
  ASSERT_TRUE(WriteWholeFile(known.folder / "plain",
                             "HTTP/1.0 302 Found\r\nLocation: " + server.url("/a") + "\r\n\r\n"));

  const Outcome trusted = fetch({known.url("localhost", "/a")});
  EXPECT_FALSE(trusted.error) << trusted.error->description().toStdString();
  EXPECT_EQ(trusted.response.body, "hi");

  // The first address reaches the known server under a name its certificate lacks. The last one
  // has a good certificate but redirects to plain HTTP.
  const std::pair<QString, int> refused[] = {
      {known.url("127.0.0.1", "/a"), http::kCertificateUntrusted},
      {stranger.url("localhost", "/a"), http::kCertificateUntrusted},
      {known.url("localhost", "/plain"), http::kUnsupportedUrl},
  };
  for (const auto& [address, code] : refused) {
    EXPECT_EQ(fetch({address}).error.value_or(http::Error{}).code, code) << address.toStdString();
  }
  // The redirect's target is on this plain server, so an empty record proves that it was not
  // followed.
  EXPECT_TRUE(server.requests().empty());
}

TEST_F(HttpClient, RefusesAHeaderThatWouldForgeAnother) {
  // Sent unchanged, the line break would end header "A" and start a header "B". The request must
  // fail before anything reaches the server.
  EXPECT_TRUE(fetch({.url = url("/a"), .headers = {{"A", "1\r\nB: 2"}}}).error);
  EXPECT_TRUE(server.requests().empty());
}

TEST_F(HttpClient, ReplacesAFileOnlyByAWholeAnswer) {
  const support::TempFolder folder;
  const http::Request request{.url = url("/a"), .savedPath = (folder / "a").c_str()};
  server.serve("/a", {.body = "first"});
  EXPECT_FALSE(fetch(request).error);
  // One answer breaks off after 3 bytes, the other is whole but has a bad status. Neither may
  // touch the old file, and the count of 1 shows that no partial file stays beside it.
  for (const HttpReply& bad :
       {HttpReply{.body = "second", .cutAfter = 3}, HttpReply{.body = "gone", .status = 404}}) {
    server.serve("/a", bad);
    EXPECT_TRUE(fetch(request).error);
    EXPECT_EQ(ReadWholeFile(folder / "a"), "first");
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.path()), {}), 1);
  }
  server.serve("/a", {.body = "too much"});
  // A failed write must spare the old content as well.
  EXPECT_TRUE(support::onFullDisk(3, [&] { return fetch(request); }).error);
  EXPECT_EQ(ReadWholeFile(folder / "a"), "first");
  // The folder "no" doesn't exist, so the file can't be created.
  EXPECT_EQ(fetch({.url = url("/a"), .savedPath = (folder / "no/a").c_str()}).error.value().code,
            http::kCannotWriteToFile);
}

TEST_F(HttpClient, SharesCookiesOnlyAmongThoseWhoAsk) {
  server.serve("/wanted", {.headers = {"Set-Cookie: wanted=1"}});
  server.serve("/unwanted", {.headers = {"Set-Cookie: unwanted=1"}});
  const auto cookiesSent = [&](bool usesCookies) {
    fetch({.url = url("/a"), .usesCookies = usesCookies});
    return server.requests().back().headers["cookie"];
  };
  fetch({.url = url("/wanted"), .usesCookies = true});
  // This answer sets a cookie too, but the request didn't ask for the jar, so the cookie must not
  // turn up below.
  fetch({.url = url("/unwanted")});
  EXPECT_EQ(cookiesSent(true), "wanted=1");
  EXPECT_EQ(cookiesSent(false), "");

  http::removeAllCookies();
  // This cookie is marked secure and still goes out over plain HTTP, because the server is on this
  // machine. The other one is for a foreign domain and stays in the jar.
  http::storeCookie({"mine", "2", "127.0.0.1", "/", true});
  http::storeCookie({"other", "3", ".example.org"});
  EXPECT_EQ(cookiesSent(true), "mine=2");
}

TEST_F(HttpClient, StaysSilentAfterCancelAndLetsGoOfItsCallbacks) {
  server.serve("/a", {.delay = 20s});
  // The success callback holds a copy, so the count falls back to 1 only when the client has
  // destroyed that callback.
  const auto held = std::make_shared<int>();
  const http::Operation operation = http::send(
      {.url = url("/a")}, [held](auto&) { ADD_FAILURE(); }, [](auto&, auto&) { ADD_FAILURE(); });
  // Cancelling only after the server has seen the request makes sure that an open transfer is hit,
  // not a waiting order.
  ASSERT_TRUE(QTest::qWaitFor([&] { return !server.requests().empty(); }, 30'000));
  operation.cancel();
  EXPECT_TRUE(QTest::qWaitFor([&] { return held.use_count() == 1; }, 30'000));
}

// The handler sets the flag only after 100 ms, so finding it set shows that finishChanges() really
// waited. The slow request before it is no change and must not hold up the end.
TEST_F(HttpClient, WaitsAtTheEndForChangesOnlyAndNotForLong) {
  std::atomic<bool> isKept = false;
  server.serve("/change", [&](const support::HttpRequest&) {
    std::this_thread::sleep_for(100ms);
    isKept = true;
    return HttpReply{};
  });
  server.serve("/slow", {.delay = 60s});
  QElapsedTimer span;
  span.start();
  http::send({.url = url("/slow")}, {}, {});
  http::send({.url = url("/change"), .isChange = true}, {}, {});
  http::finishChanges(30s);
  EXPECT_TRUE(isKept);
  http::send({.url = url("/slow"), .isChange = true}, {}, {});
  http::finishChanges(10ms);
  // 25 seconds is less than the first limit of 30 and the slow reply's 60, so waiting for the
  // wrong request or past the short limit fails here.
  EXPECT_FALSE(span.hasExpired(25'000));
}

TEST_F(HttpClient, AnswersAllThreadsOnTheMainThread) {
  server.serve("/a", HttpReply{});
  fetch({.url = url("/a")});
  int answers = 0;
  // The counter needs no lock, as only main-thread callbacks are expected. One that ran elsewhere
  // would add 0, and the sum would stay below 20.
  const auto count = [&answers, main = std::this_thread::get_id()](const http::Response&) {
    answers += std::this_thread::get_id() == main;
  };
  std::vector<std::jthread> senders;
  for (int i = 0; i < 20; ++i) senders.emplace_back([&] { http::send({url("/a")}, count, {}); });
  EXPECT_TRUE(QTest::qWaitFor([&] { return answers == 20; }, 30'000));
}

TEST(HttpQuery, EncodesKeysAndValues) {
  // The map sorts its keys, so "a" comes before "b"; true becomes 1; and as the URL already has a
  // "?", the pairs are joined on with "&".
  EXPECT_EQ(http::withQuery("u?x", {{"b", "1 &+"}, {"a", QVariantList{true, 2}}}).toStdString(),
            "u?x&a%5B%5D=1&a%5B%5D=2&b=1%20%26%2B");
}

}  // namespace
