#include "daemon/report/report_engine.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <boost/asio/read_until.hpp>
#include <boost/asio/write.hpp>

#include "daemon/report/log_report_handler.h"
#include "tests/support/http_server.h"
#include "tests/support/temp_folder.h"
#include "tests/support/wait_until.h"

namespace mac::svc::mxget {
namespace {

using namespace std::chrono_literals;
using boost::asio::ip::tcp;
using testing::Pair;

TEST(ReportEngine, SendsEachRecordToItsPathAndLetsNoneAddToTheRequest) {
  support::HttpServer collector;
  const support::TempHome home;
  const support::ScopedVariable address("MIRVO_SERVICE", collector.url(""));
  ReportEngine engine;

  engine.report_mac_ups_to_corva("title=a%20b&uid=1 HTTP/1.1\r\nCookie: x");
  ASSERT_TRUE(support::waitUntil([&] { return collector.requests().size() == 1; }));
  engine.report_mac_down_error_to_corva("");
  ASSERT_TRUE(support::waitUntil([&] { return collector.requests().size() == 2; }));

  const auto requests = collector.requests();
  EXPECT_EQ(requests[0].target,
            "/mx/mx_pcclient.mvpc-safety-chain.log?title=a%20b&uid=1%20HTTP/1.1%0D%0ACookie:%20x");
  EXPECT_EQ(requests[1].target, "/mx/mx_pcclient.play-err.log?");
  EXPECT_THAT(
      requests[0].headers,
      testing::UnorderedElementsAre(Pair("host", "127.0.0.1:" + std::to_string(collector.port())),
                                    Pair("accept", "*/*"), Pair("connection", "Keep-Alive"),
                                    Pair("content-type", "application/octet-stream")));
}

TEST(LogReportHandler, EndsEveryExchangeWithOneOutcome) {
  enum Peer { kAbsent, kCloses, kStalls };
  const struct {
    Peer peer;
    std::string answer;
    std::string outcome;
  } cases[] = {
      {kCloses, "HTTP/1.1 200 OK\r\nodd\r\nContent-Length: 5\r\n\r\nhello", "ok hello"},
      {kCloses, "HTTP/1.1 200 OK\r\n\r\n", "ok "},
      {kCloses, "HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\nhel", "failed"},
      {kCloses, "HTTP/1.1 204 No Content\r\n\r\n", "failed"},
      {kCloses, "ICY 200 OK\r\n\r\n", "failed"},
      {kStalls, "HTTP/1.1 200 OK\r\n", "failed"},
      {kAbsent, "", "unreachable"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.answer);
    boost::asio::io_service service;
    tcp::acceptor acceptor(service, tcp::v4());
    acceptor.bind({boost::asio::ip::address_v4::loopback(), 0});
    tcp::socket peer(service);
    std::string request;
    const auto answer = [&](auto, size_t) {
      boost::asio::write(peer, boost::asio::buffer(c.answer));
      if (c.peer == kCloses) peer.close();
    };
    if (c.peer != kAbsent) {
      acceptor.listen();
      acceptor.async_accept(peer, [&](auto) {
        boost::asio::async_read_until(peer, boost::asio::dynamic_buffer(request), '\n', answer);
      });
    }

    std::string outcome;
    LogReportHandler::Blocks blocks(1);
    blocks[0].write("GET\n", 4);
    std::make_shared<LogReportHandler>(service, c.peer == kStalls ? 2s : 30s)
        ->connect("127.0.0.1", acceptor.local_endpoint().port(), blocks,
                  {[&](auto) { return outcome += "unreachable", 0; },
                   [&](auto handler) { return outcome += "ok " + handler->body(), 0; },
                   [&](auto) { return outcome += "failed", 0; }});
    service.run();
    EXPECT_EQ(outcome, c.outcome);
  }
}

}  // namespace
}  // namespace mac::svc::mxget
