#pragma once

#include <boost/logic/tribool.hpp>
#include <cstdint>
#include <iosfwd>
#include <map>
#include <string>
#include <string_view>

#include "daemon/net/buffer.h"

namespace mxget {

/// What a connection and its parser tell each other.
struct http_exchange {
  bool whole_body_ = true;          // else the body is handed over in pieces as it arrives
  bool body_pending_ = false;       // a piece waits for the owner
  bool should_close_sock_ = false;  // the exchange is over; an owner may set it in its callback
  bool keep_alive_ = false;
  int recv_chunk_ = 32768;  // the least room for a read, and the least size of a piece
};

class http_request_parser;
class http_response_parser;

/// Reads HTTP/1.x messages as their bytes arrive. For its connection's thread only.
class http_parser {
 public:
  enum Kind { REQUEST = 1, RESPONSE = 2 };

  virtual ~http_parser() = default;

  /// Takes what it can use from `input`, which it may keep as a piece of the body and replace.
  /// True: the message or one chunk is complete. False: it is malformed, or `input` is empty.
  virtual boost::tribool consume(http_exchange& connection, buffer_ptr& input) = 0;
  virtual void reset();
  virtual bool header_finished() const = 0;
  /// "unknown" for a number that is no state.
  virtual std::string state_string(int state) const = 0;
  /// Sets `dumped`.
  virtual void dump(std::ostream& out);
  /// The peer has closed. Finishes a body that ends that way, and hands over the rest of another.
  virtual void end_of_input(http_exchange& /*connection*/, buffer_ptr& /*input*/) {}
  /// The answer is cut short. Hands over what has come of its body, unless it is wanted whole.
  virtual void hand_over_rest(http_exchange& /*connection*/, buffer_ptr& /*input*/) {}

  virtual bool is_finished() const = 0;
  virtual bool is_erroneous() const = 0;
  int state() const { return mState; }

  /// The first value of this name, in whatever case; empty when there is none.
  std::string header(std::string_view name) const;
  const auto& headers() const { return mMessage.headers; }
  /// Such as "HTTP/1.1".
  std::string version() const;
  /// 0 when there is none.
  int64_t content_length() const { return mMessage.contentLength; }
  /// The three numbers of "Content-Range"; -1, -1 and 0 when there is none.
  int64_t range_first() const { return mMessage.rangeFirst; }
  int64_t range_last() const { return mMessage.rangeLast; }
  int64_t instance_length() const { return mMessage.instanceLength; }
  /// Of the body, also what the owner has taken.
  int64_t received() const { return mMessage.received; }
  /// Takes all pieces out as one buffer; null when there are none.
  buffer_ptr take_body();

  static bool is_ok_status(int code) { return code == 200 || code == 206 || is_redirect(code); }
  static bool is_redirect(int code) { return code >= 300 && code <= 399; }
  /// Null for the other kind.
  http_request_parser* request_parser_cast();
  http_response_parser* response_parser_cast();

  buffer_list body_pieces;  // oldest first, none empty; they stay until the owner takes them
  bool dumped = false;      // the connection clears it at each attempt

 protected:
  struct NameOrder {
    using is_transparent = void;
    bool operator()(std::string_view a, std::string_view b) const;
  };

  struct Message {
    std::string versionText;
    int major = 0;
    int minor = 0;
    std::multimap<std::string, std::string, NameOrder> headers;
    std::string name;  // this and the next: of the header line being read
    std::string value;
    bool hasLength = false;
    int64_t contentLength = 0;
    int64_t received = 0;
    int64_t rangeFirst = -1;
    int64_t rangeLast = -1;
    int64_t instanceLength = 0;
  };

  explicit http_parser(Kind kind) : mKind(kind) {}

  /// Forgets the message, but not its pieces.
  virtual void begin_message();

  // Both kinds of message have these runs of states, under different numbers; `first` is the
  // number of the run's first state. False: the character does not fit.
  bool read_version(int first, char c);
  bool read_header(int first, char c, http_exchange& connection);
  /// Moves on to the state `next` when the character `fits`.
  bool advance(bool fits, int next);
  static bool append_text(std::string& text, char c);
  static bool append_printable(std::string& text, char c);
  static bool append_digit(int& number, char c);

  /// Goes on with a body of the announced length. True once all has been handed over.
  bool read_sized_body(http_exchange& connection, buffer_ptr& input);
  /// Whether the input is large enough to be handed over before the body is complete.
  static bool piece_is_due(const http_exchange& connection, const buffer& input);
  /// Makes a piece of the first `size` bytes, without copying them.
  void hand_over(http_exchange& connection, buffer_ptr& input, size_t size);
  void add_piece(http_exchange& connection, buffer_ptr piece);
  /// Takes the first character off the input.
  static char take_char(buffer& input);

  int mState = 0;
  Message mMessage;

 private:
  bool store_header(http_exchange& connection);
  bool store_content_length(const std::string& value);
  void store_content_range(const std::string& value);

  const Kind mKind;
};

class http_response_parser : public http_parser {
 public:
  // clang-format off
  enum State : int {
    http_version_h, http_version_t_1, http_version_t_2, http_version_p, http_version_slash,
    http_version_major_start, http_version_major, http_version_minor_start, http_version_minor,
    status_code_start, status_code, reason_phrase_start, reason_phrase, expecting_newline_1,
    header_line_start, header_lws, header_name, space_before_header_value, header_value,
    expecting_newline_2, expecting_newline_3,
    erroneous, body, chunk_header_start, chunk_header, chunk_data, last_chunk, trailer, finished,
  };
  // clang-format on

  http_response_parser() : http_parser(RESPONSE) {}

  boost::tribool consume(http_exchange& connection, buffer_ptr& input) override;
  bool header_finished() const override { return mState > erroneous; }
  std::string state_string(int state) const override;
  void dump(std::ostream& out) override;
  void end_of_input(http_exchange& connection, buffer_ptr& input) override;
  void hand_over_rest(http_exchange& connection, buffer_ptr& input) override;
  bool is_finished() const override { return mState == finished; }
  bool is_erroneous() const override { return mState == erroneous; }

  /// -1 before it has been read.
  int status() const { return mStatus; }
  const std::string& reason() const { return mReason; }
  bool chunked() const { return mChunked; }

 private:
  void begin_message() override;
  boost::tribool read(http_exchange& connection, buffer_ptr& input);
  bool read_char(char c, http_exchange& connection);
  bool end_head();
  bool read_chunk_size(char c);
  boost::tribool read_body(http_exchange& connection, buffer_ptr& input);
  boost::tribool read_chunk(http_exchange& connection, buffer_ptr& input);
  bool ends_with_connection() const;

  int mStatus = -1;
  std::string mReason;
  bool mChunked = false;
  int64_t mChunkSize = 0;
  int64_t mChunkLeft = 0;     // bytes of the chunk that have not been handed over
  bool mInExtension = false;  // behind the digits of the chunk's size
  int64_t mHeadSize = 0;      // with the interim answers before it; or of a chunk
};

class http_request_parser : public http_parser {
 public:
  // clang-format off
  enum State : int {
    method_start, method, uri,
    http_version_h, http_version_t_1, http_version_t_2, http_version_p, http_version_slash,
    http_version_major_start, http_version_major, http_version_minor_start, http_version_minor,
    expecting_newline_1,
    header_line_start, header_lws, header_name, space_before_header_value, header_value,
    expecting_newline_2, expecting_newline_3,
    erroneous, body, finished,
  };
  // clang-format on

  http_request_parser() : http_parser(REQUEST) {}

  boost::tribool consume(http_exchange& connection, buffer_ptr& input) override;
  bool header_finished() const override { return mState > erroneous; }
  std::string state_string(int state) const override;
  void dump(std::ostream& out) override;
  bool is_finished() const override { return mState == finished; }
  bool is_erroneous() const override { return mState == erroneous; }

  const std::string& method_text() const { return mMethod; }
  const std::string& uri_text() const { return mUri; }

 private:
  void begin_message() override;
  bool read_char(char c, http_exchange& connection);

  std::string mMethod;
  std::string mUri;
};

}  // namespace mxget
