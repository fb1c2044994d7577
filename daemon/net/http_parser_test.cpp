#include "daemon/net/http_parser.h"

#include <gtest/gtest.h>

#include <sstream>

#include "tests/support/damage.h"

using namespace mxget;

namespace {

// Gives the bytes to the parser `step` at a time, as a connection would.
struct Feeder {
  http_exchange connection;
  buffer_ptr input = std::make_shared<buffer>();

  void feed(http_parser& parser, std::string_view bytes, size_t step = 1 << 20) {
    const auto goesOn = [&] { return !parser.is_finished() && !parser.is_erroneous(); };
    for (size_t at = 0; at < bytes.size() && goesOn(); at += step) {
      input->append(bytes.substr(at, step));
      for (size_t before = 0; goesOn() && input->size() > 0 && input->size() != before;) {
        before = input->size();
        parser.consume(connection, input);
      }
    }
  }
};

std::string Body(http_parser& parser) {
  const buffer_ptr body = parser.take_body();
  return body ? std::string(body->view()) : "";
}

const std::string kOk = "HTTP/1.1 200 OK\r\n";
const std::string kChunked = kOk + "transfer-encoding: Chunked\r\n\r\n";

}  // namespace

TEST(ResponseParser, GivesTheSameBodyHoweverTheBytesAreCut) {
  const std::pair<std::string, std::string> cases[] = {
      {kOk + "Content-Length: 11\r\n\r\nhello world", "hello world"},
      {kOk + "content-length: 5 \r\n\r\nhello and more", "hello"},
      {"HTTP/1.0 404 Not Found\r\nContent-Length: 0\r\n\r\n", ""},
      {"HTTP/1.1 302 Found\r\nLocation: /x\r\n\r\n", ""},
      {"HTTP/1.1 206 \r\nContent-Length:3\r\n\r\nabc", "abc"},
      {"HTTP/1.1 200\r\nContent-Length:\t3\t\r\n\r\nabc", "abc"},
      {"HTTP/1.1 200 \xE5\xA5\xBD\r\nA:\r\nB: \r\nC: x\ty\xE4\r\nodd\r\nContent-Length: 1\r\n\r\na",
       "a"},
      {"HTTP/1.1 100 Continue\r\nA: b\r\n\r\n" + kOk + "Content-Length: 2\r\n\r\nhi", "hi"},
      {kChunked + "1\r\nh\r\nA;face=1\r\nello world\r\n0\r\n\r\n", "hello world"},
  };
  for (const auto& [bytes, body] : cases) {
    for (const bool whole : {true, false}) {
      for (size_t step = 1; step <= bytes.size(); ++step) {
        SCOPED_TRACE(bytes + " in steps of " + std::to_string(step));
        http_response_parser parser;
        Feeder feeder{{.whole_body_ = whole, .recv_chunk_ = 4}};
        feeder.feed(parser, bytes, step);
        ASSERT_TRUE(parser.is_finished());
        ASSERT_TRUE(feeder.connection.should_close_sock_);
        ASSERT_EQ(Body(parser), body);
      }
    }
  }
}

TEST(ResponseParser, RefusesMalformedAnswers) {
  const std::string cases[] = {
      "HTTQ/1.1 200 OK\r\n",
      "HTTP/1.1 99999999999 OK\r\n",
      kOk + "Name: \1\r\n",
      kOk + "Name: " + std::string(300 << 10, 'x'),
      kChunked + "1;" + std::string(300 << 10, 'x'),
      kOk + "Content-Length: -1\r\n",
      kOk + "Content-Length: 9223372036854775808\r\n",
      kChunked + "-1\r\n",
      kChunked + "8000000000000000\r\n",
  };
  for (const std::string& bytes : cases) {
    http_response_parser parser;
    Feeder feeder;
    feeder.feed(parser, bytes);
    EXPECT_TRUE(parser.is_erroneous()) << bytes;
    EXPECT_TRUE(feeder.connection.should_close_sock_);
  }
}

TEST(ResponseParser, OnlyABodyWithoutALengthEndsWithTheConnection) {
  const std::pair<std::string, bool> cases[] = {
      {"HTTP/1.0 200 OK\r\n\r\nabc", true},
      {kOk + "\r\nabc", true},
      {kOk + "Content-Length: 9223372036854775807\r\n\r\nabc", false},
      {kChunked + "7fffffffffffffff\r\nabc", false},
  };
  for (const auto& [bytes, finishes] : cases) {
    SCOPED_TRACE(bytes);
    http_response_parser parser;
    Feeder feeder;
    feeder.feed(parser, bytes);
    EXPECT_FALSE(parser.is_finished());
    parser.end_of_input(feeder.connection, feeder.input);
    EXPECT_EQ(parser.is_finished(), finishes);
    EXPECT_EQ(Body(parser), finishes ? "abc" : "");
  }
}

TEST(ResponseParser, ReportsEachChunkAndThenStartsTheNextMessageAfresh) {
  http_response_parser parser;
  http_exchange connection;
  auto input = std::make_shared<buffer>(kChunked + "4\r\nabcd\r\n0\r\n\r\nHTTP/1.1 204 No\r\n\r\n");
  EXPECT_TRUE(boost::indeterminate(parser.consume(connection, input)));
  for (const char* state : {"chunk_header_start", "finished", "finished"}) {
    EXPECT_TRUE(bool(parser.consume(connection, input)));
    EXPECT_EQ(parser.state_string(parser.state()), state);
  }
  EXPECT_EQ(parser.status(), 204);
  EXPECT_EQ(parser.header("Transfer-Encoding"), "");
  EXPECT_EQ(Body(parser), "abcd");
}

TEST(ResponseParser, DumpsRangeAndHeaders) {
  http_response_parser parser;
  Feeder().feed(parser,
                "HTTP/1.1 206 Part\r\ncontent-range: bytes 100-199/5000000000\r\n"
                "X: first\r\n\tfolded\r\nContent-Length: 100\r\n\r\n");
  EXPECT_EQ(parser.header("x"), "first");
  std::ostringstream text;
  parser.dump(text);
  EXPECT_TRUE(parser.dumped);
  EXPECT_EQ(text.str(),
            "prot HTTP/1.1\nContent-Length: 100\ncontent-range: bytes 100-199/5000000000\n"
            "X: first\nX: folded\nn_got 0 r/cr 100-199/5000000000\n"
            "sta 206 rp Part \nss body\nce 0 cs 0\n");
}

// What a connection would know once the peer has sent these bytes and closed.
template <class Parser>
static std::string Outcome(const std::string& bytes, bool whole, size_t step) {
  Parser parser;
  Feeder feeder{{.whole_body_ = whole, .recv_chunk_ = 4}};
  feeder.feed(parser, bytes, step);
  parser.end_of_input(feeder.connection, feeder.input);
  const bool hasFixedEnd = !parser.header("Content-Length").empty() && parser.content_length() > 0;
  return parser.state_string(parser.state()) +
         (parser.is_finished() && hasFixedEnd ? Body(parser) : "");
}

TEST(Parsers, JudgeDamagedMessagesAlikeHoweverTheyArrive) {
  const std::pair<decltype(&Outcome<http_request_parser>), std::string> cases[] = {
      {Outcome<http_response_parser>,
       "HTTP/1.1 100 Go\r\n\r\nHTTP/1.1 206 Part\r\nContent-Range: bytes 1-11/20\r\n\tx\r\n"
       "Content-Length: 11\r\n\r\nhello world"},
      {Outcome<http_response_parser>, kChunked + "1\r\nh\r\nA;x=1\r\nello world\r\n0\r\n\r\n"},
      {Outcome<http_request_parser>, "POST /a HTTP/1.1\r\nContent-Length: 5\r\n\r\nhello"},
  };
  for (const auto& [outcome, message] : cases) {
    for (int round = 0; round < 2000; ++round) {
      const std::string bytes = support::damaged(message);
      ASSERT_EQ(outcome(bytes, false, 1 + round % 7), outcome(bytes, true, 1000)) << bytes;
    }
  }
}

TEST(RequestParser, ReadsMethodTargetAndBody) {
  const std::pair<std::string, std::string> cases[] = {
      {"GET /a%20b HTTP/1.1\r\nHost: h\r\n\r\n", "GET /a%20b "},
      {"GET / HTTP/1.0\r\n\r\n", "GET / "},
      {"POST / HTTP/1.1\r\ncontent-length: 2\r\n\r\nhi", "POST / hi"},
      {"1GET / HTTP/1.1\r\n\r\n", ""},
      {"GET /\n HTTP/1.1\r\n\r\n", ""},
  };
  for (const auto& [bytes, expected] : cases) {
    SCOPED_TRACE(bytes);
    http_request_parser parser;
    Feeder().feed(parser, bytes, 1);
    ASSERT_TRUE(expected.empty() ? parser.is_erroneous() : parser.is_finished());
    if (expected.empty()) continue;
    EXPECT_EQ(parser.method_text() + " " + parser.uri_text() + " " + Body(parser), expected);
  }
}
