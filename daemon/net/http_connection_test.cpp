/*
 * Drives the client against a scripted server, raw sockets and nginx, and checks which callbacks
 * its owner hears and which bytes arrive. An Exchange runs one client on its own io_service: get
 * blocks until the connection has closed itself, and then the recorded errors and body can be
 * compared. Looking up a name needs the Connection fixture, which starts the pool and the resolver
 * first. A hand-made peer that has to act runs in another thread, since get occupies this one. The
 * last tests turn to the server role and to the bytes of assembled packets.
 */
#include "daemon/net/http_connection.h"

#include <gmock/gmock.h>

#include <boost/asio/read_until.hpp>
#include <boost/asio/ssl.hpp>
#include <boost/asio/write.hpp>
#include <future>

#include "common/osal/whole_file.h"
#include "common/xo/runtime/log_manager.h"
#include "daemon/net/dns_resolver.h"
#include "daemon/net/libcurl_get.h"
#include "tests/support/http_server.h"
#include "tests/support/nginx.h"
#include "tests/support/noise.h"
#include "tests/support/temp_folder.h"

using namespace mxget;
using namespace std::chrono_literals;
using namespace std::string_literals;
using boost::asio::ip::tcp;
using boost::system::error_code;
using testing::AnyOf;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

const error_code kFine;
const error_code kEndOfFile = boost::asio::error::eof;
// Port 0 lets the system pick a free port; the tests read it back from local_endpoint.
const tcp::endpoint kAnyLocalPort(boost::asio::ip::address_v4::loopback(), 0);

// One client exchange, and all that its owner was told.
struct Exchange {
  explicit Exchange(bool whole = false) {
    const auto onConnect = [this](const error_code& error, auto) { connects.push_back(error); };
    const auto onData = [this](const error_code& error, auto) {
      results.push_back(error);
      if (const buffer_ptr piece = parser->take_body()) body += piece->view();
      if (afterData) afterData();
    };
    connection = std::make_shared<http_connection>(service, whole, onConnect, onData, parser);
  }

  // Returns once the exchange is over, or when nothing has happened for 60 s; the close below then
  // catches a connection that is still open.
  Exchange& get(const std::string& url, const http_connection::header_map& headers = {}) {
    EXPECT_EQ(connection->request_url(url, headers), 0);
    const auto busy = boost::asio::make_work_guard(service);  // also while a name is looked up
    while (!connection->should_close_sock_ && service.run_one_for(60s) > 0) continue;
    EXPECT_EQ(connection->close(true, false), -1) << "it has not closed itself";
    // Runs the handlers that closing cancelled, which would otherwise still hold the connection.
    service.poll();
    return *this;
  }

  // Needs a finished exchange: with no on_data, the last word is that of on_connect.
  error_code end() const { return results.empty() ? connects.back() : results.back(); }

  // Declared first and so destroyed last, after the connection whose sockets use it.
  boost::asio::io_service service;
  std::shared_ptr<http_response_parser> parser = std::make_shared<http_response_parser>();
  http_connection_ptr connection;
  std::function<void()> afterData;
  std::vector<error_code> connects, results;
  std::string body;
};

class Connection : public testing::Test {
 protected:
  Connection() {
    std::vector<std::string> options;
    pool.init(1, 1, 1, "mpm_main");
    pool.start();
    resolver.pool(&pool);
    resolver.init(options);
  }
  ~Connection() override {
    // The pool stops first, so that no lookup is left running when the resolver goes.
    pool.stop(pool.WAIT);
    resolver.fini();
    pool.fini();
  }

  npcommon::iosm pool{0};
  dns_resolver& resolver = *xo::common::Singleton<dns_resolver>::instance();
  support::HttpServer server;
  // Large enough to arrive in several reads, which the test of whole and piecewise delivery counts
  // on.
  const std::string film = support::noise(700'000);
};

// ssi makes nginx drop the length; with chunking also off, only the closed connection marks the
// end. 40k a second stretches the 700,000 bytes to some 17 s, time enough to stop the server, and
// 444 closes without an answer.
constexpr const char* kNginxLocations = R"(
  location /chunked/ { alias ./; ssi on; ssi_types *; }
  location /unsized/ { alias ./; ssi on; ssi_types *; chunked_transfer_encoding off; }
  location /slow/ { alias ./; limit_rate 40k; }
  location /mute { return 444; })";

}  // namespace

TEST_F(Connection, FetchesARangeWholeOrInPiecesHoweverItIsFramed) {
  for (const bool chunked : {false, true}) {
    server.serve("/film", {.body = film, .chunked = chunked, .lowerCaseHeaders = chunked});
    for (const bool whole : {false, true}) {
      SCOPED_TRACE(testing::Message() << "chunked " << chunked << ", whole " << whole);
      Exchange exchange(whole);
      exchange.get(server.url("/film"), {{"Range", "bytes=1000-"}});
      EXPECT_THAT(exchange.connects, ElementsAre(kFine));
      EXPECT_THAT(exchange.results, testing::Each(kFine));
      // One callback must mean the whole body; in pieces there must be more than one.
      EXPECT_EQ(exchange.results.size() == 1, whole);
      EXPECT_EQ(exchange.parser->range_first(), 1000);
      EXPECT_TRUE(exchange.body == film.substr(1000));
    }
  }
}

TEST_F(Connection, AnAnswerCutShortGivesItsBytesAndThenAnError) {
  for (const bool chunked : {false, true}) {
    server.serve("/film", {.body = film, .cutAfter = 5000, .chunked = chunked});
    Exchange pieces;
    EXPECT_EQ(pieces.get(server.url("/film")).end(), kEndOfFile);
    EXPECT_TRUE(pieces.body == film.substr(0, 5000));
    EXPECT_THAT(Exchange(true).get(server.url("/film")).results, ElementsAre(kEndOfFile));
  }
}

TEST_F(Connection, WhatCameBeforeABreakIsHandedOver) {
  const std::string some = film.substr(0, 5000);
  server.serve("/silent", {.body = some + some, .mayFinish = [] { return false; }});
  Exchange silent;
  // Bytes have arrived by then, so the silence ends the exchange without a second attempt.
  silent.connection->idle_timeout(1);
  EXPECT_EQ(silent.get(server.url("/silent")).end(), error_code(conn_idle_timeout));
  EXPECT_TRUE(silent.body.starts_with(some));

  boost::asio::io_service service;
  tcp::acceptor acceptor(service, kAnyLocalPort);
  auto resetting = std::async(std::launch::async, [&] {
    tcp::socket peer = acceptor.accept();
    // Promises 9000 bytes and sends 5000, so even a plain end counts as an error.
    const std::string answer = "HTTP/1.1 200 OK\r\nContent-Length: 9000\r\n\r\n" + some;
    boost::asio::write(peer, boost::asio::buffer(answer));
    // With no time to linger, closing the socket sends a reset in place of an orderly end.
    peer.set_option(tcp::socket::linger(true, 0));
  });
  Exchange reset;
  reset.get("http://127.0.0.1:" + std::to_string(acceptor.local_endpoint().port()));
  // Depending on what it meets, the kernel may tell the reset as an early end.
  EXPECT_THAT(reset.end(), AnyOf(error_code(boost::asio::error::connection_reset),
                                 error_code(boost::asio::error::eof)));
  EXPECT_TRUE(reset.body == some);
}

TEST_F(Connection, AnEndlessAnswerIsGivenUp) {
  boost::asio::io_service service;
  tcp::acceptor acceptor(service, kAnyLocalPort);
  const std::string url = "http://127.0.0.1:" + std::to_string(acceptor.local_endpoint().port());
  // One answer is for our client and one for libcurl_get. The future waits in its destructor, so
  // the server must get both connections for the test to end.
  auto endless = std::async(std::launch::async, [&] {
    const std::string some(1 << 20, 'x');
    for (int answers = 0; answers < 2; ++answers) {
      tcp::socket peer = acceptor.accept();
      error_code gone;
      // Without a length the answer would last until the server closes, which this one does only
      // after a write has failed.
      boost::asio::write(peer, boost::asio::buffer("HTTP/1.1 200 OK\r\n\r\n"s), gone);
      while (!gone) boost::asio::write(peer, boost::asio::buffer(some), gone);
    }
  });
  EXPECT_EQ(Exchange(true).get(url).end(), error_code(invalid_response));
  std::string body, error;
  EXPECT_NE(libcurl_get(url.c_str(), body, error), 0);
  EXPECT_LE(body.size(), kMaxWholeAnswer);
}

TEST_F(Connection, FindsAHostByItsIpv4Address) {
  server.serve("/", {.body = "found"});
  Exchange exchange;
  EXPECT_EQ(exchange.get("http://localhost:" + std::to_string(server.port())).body, "found");
  EXPECT_EQ(exchange.connection->getaddr(), "127.0.0.1");
}

TEST_F(Connection, EveryFailureReachesItsCallbackOnce) {
  boost::asio::io_service service;
  const tcp::socket deaf(service, kAnyLocalPort);  // bound, but not listening
  const std::tuple<std::string, error_code, bool> cases[] = {
      {"http://127.0.0.1:" + std::to_string(deaf.local_endpoint().port()), could_not_connect, true},
      {"http://0.0.0.0/", could_not_connect, false},
      {"http://" + std::string(64, 'x'), could_not_resolve, false},
  };
  for (const auto& [url, error, refused] : cases) {
    Exchange exchange;
    EXPECT_THAT(exchange.get(url).connects, ElementsAre(error)) << url;
    EXPECT_EQ(exchange.connection->was_refused(), refused) << url;
    EXPECT_THAT(exchange.results, testing::IsEmpty());
  }
  server.serve("/", {.headers = {"Broken\1: header"}});
  EXPECT_THAT(Exchange().get(server.url("/")).results, ElementsAre(error_code(invalid_response)));
  EXPECT_EQ(error_code(conn_idle_timeout).message(), "'conn_idle_timeout'");

  // In turn: no scheme, a foreign one, port 0, no host, and a line end that would add a header.
  for (const char* url : {"", "ftp://h/", "http://h:0/", "http:///", "http://h/\r\nX: y"}) {
    EXPECT_EQ(Exchange().connection->request_url(url), -1) << url;
  }
}

TEST_F(Connection, ASilentServerIsAskedTwice) {
  server.serve("/", {.delay = 1h});
  Exchange exchange;
  exchange.connection->idle_timeout(1);
  // The first silent second leads to a new connection and the next one to the error, so on_connect
  // is heard twice and on_data once.
  EXPECT_THAT(exchange.get(server.url("/")).results, ElementsAre(error_code(conn_idle_timeout)));
  EXPECT_THAT(exchange.connects, ElementsAre(kFine, kFine));
}

TEST_F(Connection, AHandshakeThatStallsRunsIntoTheConnectLimit) {
  boost::asio::io_service service;
  // The kernel completes the TCP connection although nobody accepts it, so only the TLS handshake
  // is left hanging. Both attempts have a second each, and the owner hears once.
  const tcp::acceptor mute(service, kAnyLocalPort);
  Exchange exchange;
  exchange.connection->connect_timeout(1);
  exchange.get("https://127.0.0.1:" + std::to_string(mute.local_endpoint().port()));
  EXPECT_THAT(exchange.connects, ElementsAre(error_code(could_not_connect)));
}

TEST_F(Connection, AnOwnerThatHasEnoughHearsNoMore) {
  server.serve("/", {.body = film});
  Exchange exchange;
  exchange.afterData = [&] { exchange.connection->should_close_sock_ = true; };
  EXPECT_THAT(exchange.get(server.url("/")).results, ElementsAre(kFine));
  // No handler may still hold the connection once it is over.
  EXPECT_EQ(exchange.connection.use_count(), 1);
}

TEST_F(Connection, FollowsFiveRedirectionsWhenAsked) {
  server.serve("/old", {.headers = {"Location: new"}, .status = 301});
  server.serve("/new", {.body = "moved"});
  server.serve("/circle", {.headers = {"Location: " + server.url("/circle")}, .status = 302});
  // Path, whether to follow, final status, number of requests. /circle takes the first request and
  // five redirections, which makes 6, and then its 302 is delivered as an ordinary answer.
  const std::tuple<const char*, bool, int, size_t> cases[] = {
      {"/old", false, 301, 1}, {"/old", true, 200, 2}, {"/circle", true, 302, 6}};
  for (const auto& [path, follow, status, requests] : cases) {
    Exchange exchange;
    exchange.connection->follow_redirects_ = follow;
    EXPECT_THAT(exchange.get(server.url(path)).results, ElementsAre(kFine));
    EXPECT_EQ(exchange.parser->status(), status);
    EXPECT_EQ(exchange.connects.size(), requests);
  }
}

TEST_F(Connection, LogsWhatItSendsWithoutSecrets) {
  xo::common::Log_Manager& log = xo::common::logger();
  log.destination_mask(log.MEM);
  log.priority_mask(xo::common::LM_INFO);
  // SECRET is in the answer as well as in the query below, and neither may reach the log in the
  // clear.
  server.serve("/", {.body = R"({"token":"SECRET"})"});
  Exchange().get(server.url("/?ckey=SECRET"));
  log.priority_mask(0);
  EXPECT_THAT(log.get_last_log(),
              testing::AllOf(HasSubstr("GET /?ckey=*** HTTP/1.1"), Not(HasSubstr("SECRET"))));
}

TEST_F(Connection, SpeaksWithNginx) {
  const support::TempFolder folder;
  ASSERT_TRUE(WriteWholeFile(folder / "film", film));
  support::Nginx nginx(folder.path(), "localhost", kNginxLocations);
  const std::string base = "http://127.0.0.1:" + nginx.plainPort();

  Exchange range;
  EXPECT_EQ(range.get(base + "/film", {{"Range", "bytes=100-199999"}}).end(), kFine);
  EXPECT_EQ(range.parser->status(), 206);
  // The length of the whole film, not of the range; both ends count, so 100-199999 is 199,900
  // bytes.
  EXPECT_EQ(range.parser->instance_length(), std::ssize(film));
  EXPECT_TRUE(range.body == film.substr(100, 199'900));

  for (const std::string framing : {"/chunked", "/unsized"}) {
    Exchange exchange;
    EXPECT_EQ(exchange.get(base + framing + "/film").end(), kFine) << framing;
    EXPECT_EQ(exchange.parser->chunked(), framing == "/chunked");
    EXPECT_EQ(exchange.parser->header("Content-Length"), "");
    EXPECT_TRUE(exchange.body == film) << framing;
  }

  EXPECT_EQ(Exchange().get(base + "/mute").end(), kEndOfFile);
  Exchange cut;
  cut.afterData = [&] { nginx.stop(); };
  EXPECT_NE(cut.get(base + "/slow/film").end(), kFine);
  EXPECT_TRUE(!cut.body.empty() && film.starts_with(cut.body));
}

// The authorities are read once in a process, so this needs one of its own.
TEST(TlsDeathTest, TrustsOnlyAKnownCertificateForTheRightName) {
  // "threadsafe" starts the program anew for the child, which then reads the authorities only
  // after SSL_CERT_FILE is set.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  struct WithResolver : Connection {
    void TestBody() override {
      const support::TempFolder known, unknown;
      ASSERT_TRUE(WriteWholeFile(known / "film", film));
      const support::Nginx trusted(known.path(), "localhost"),
          stranger(unknown.path(), "localhost");
      const support::ScopedVariable authorities("SSL_CERT_FILE", known / "cert");

      Exchange exchange;
      EXPECT_EQ(exchange.get("HTTPS://localhost:" + trusted.tlsPort() + "/film").end(), kFine);
      EXPECT_TRUE(exchange.body == film);

      // Without a length, and without a word at its end.
      boost::asio::io_service service;
      tcp::acceptor acceptor(service, kAnyLocalPort);
      auto rude = std::async(std::launch::async, [&] {
        namespace ssl = boost::asio::ssl;
        ssl::context context(ssl::context::tls_server);
        context.use_certificate_file(known / "cert", ssl::context::pem);
        context.use_private_key_file(known / "key", ssl::context::pem);
        // Goes out of scope without a TLS shutdown, so the client sees the stream just stop; with
        // no length announced that has to count as the end.
        ssl::stream<tcp::socket> peer(acceptor.accept(), context);
        peer.handshake(ssl::stream_base::server);
        std::string request;
        boost::asio::read_until(peer, boost::asio::dynamic_buffer(request), "\r\n\r\n");
        boost::asio::write(peer, boost::asio::buffer("HTTP/1.1 200 OK\r\n\r\n" + film));
      });
      Exchange unsized;
      unsized.get("https://localhost:" + std::to_string(acceptor.local_endpoint().port()));
      EXPECT_EQ(unsized.end(), kFine);
      EXPECT_TRUE(unsized.body == film);

      // A known certificate under a name it does not cover, an authority nobody knows, and a port
      // that speaks no TLS.
      for (const std::string& peer :
           {"127.0.0.1:" + trusted.tlsPort(), "localhost:" + stranger.tlsPort(),
            "localhost:" + trusted.plainPort()}) {
        EXPECT_EQ(Exchange().get("https://" + peer + "/film").end(), could_not_connect) << peer;
      }
    }
  };
  const auto run = [] {
    WithResolver().TestBody();
    // The parent sees only the exit code, so a failed expectation has to become 1.
    _exit(HasFailure());
  };
  EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
}

TEST(ServerConnection, AnswersOneRequestAndCloses) {
  boost::asio::io_service service;
  tcp::acceptor acceptor(service, kAnyLocalPort);
  const auto answer = [](const error_code& error, const http_connection_ptr& connection) {
    ASSERT_EQ(error, kFine);
    const auto target = connection->parser_->request_parser_cast()->uri_text();
    http_connection::buffer_queue packet;
    connection->assemble_http_response_pkt(packet, http_status_code_t::ok, {}, false,
                                           std::make_shared<buffer>(target));
    connection->send_queue_append(packet);
  };
  int drained = 0;
  const auto connection = std::make_shared<http_connection>(
      service, answer, [&](auto&&...) { ++drained; }, std::make_shared<http_request_parser>(),
      true);
  // The peer is accepted straight into the connection's own socket, which must happen before
  // start.
  acceptor.async_accept(connection->socket(), [&](auto) { connection->start(); });
  auto serving = std::async(std::launch::async, [&] { service.run(); });

  const std::string url = "http://127.0.0.1:" + std::to_string(acceptor.local_endpoint().port());
  std::string body, error;
  EXPECT_EQ(libcurl_get((url + "/dump%20shm").c_str(), body, error), 0);
  // run returns when the connection has no work left, so drained no longer changes once this wait
  // is over.
  serving.get();
  EXPECT_EQ(body, "/dump%20shm");
  EXPECT_EQ(drained, 1);
}

TEST(Packets, GetTheHeadersThatAreMissing) {
  http_connection::buffer_queue out;
  // "mine" must give way to keep_alive, while Range stays. The map sorts the names, hence the
  // alphabetical order below.
  http_connection::header_map headers{{"Range", "bytes=5-"}, {"Connection", "mine"}};
  http_connection::assemble_http_request_pkt(out, "GET", "/p", "h", 8080, headers, false, nullptr);
  // 418 is not among the known codes, so the status line says 500. The given Content-Type stays in
  // front of the headers that are added.
  http_connection::assemble_http_response_pkt(out, http_status_code_t{418}, {{"Content-Type", "a"}},
                                              true, nullptr);
  ASSERT_EQ(out.size(), 2u);
  EXPECT_EQ(out[0]->view(),
            "GET /p HTTP/1.1\r\nConnection: close\r\nContent-Type: text/plain\r\nHost: h:8080\r\n"
            "Range: bytes=5-\r\nUser-Agent: vizudir/1.0\r\n\r\n");
  EXPECT_EQ(out[1]->view(),
            "HTTP/1.0 500 Internal Server Error\r\nContent-Type: a\r\nConnection: Keep-Alive\r\n"
            "Content-Length: 0\r\n\r\n");
}
