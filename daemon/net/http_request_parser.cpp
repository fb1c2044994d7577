/*
 * Turns the bytes of an HTTP request into a message, one character at a time. consume feeds
 * read_char until the head is complete, then passes the body on and finishes. The method and the
 * URI are collected here, while the version and header states, which form unbroken runs, go to
 * shared helpers. The state outlives the call, so a request may arrive cut at any point.
 */
#include <locale>
#include <ostream>

#include "common/xo/runtime/log_manager.h"
#include "daemon/net/http_parser.h"

namespace mxget {
namespace {

// clang-format off
constexpr const char* kStateNames[] = {
    "method_start", "method", "uri", "http_version_h", "http_version_t_1", "http_version_t_2",
    "http_version_p", "http_version_slash", "http_version_major_start", "http_version_major",
    "http_version_minor_start", "http_version_minor", "expecting_newline_1", "header_line_start",
    "header_lws", "header_name", "space_before_header_value", "header_value",
    "expecting_newline_2", "expecting_newline_3", "erroneous", "body", "finished",
};
// clang-format on
static_assert(std::size(kStateNames) == http_request_parser::finished + 1);

}  // namespace

// True means a complete request, false an error or no input, and indeterminate that more bytes are
// needed. A parser that has finished starts over by itself, so one object can take several
// requests in turn.
boost::tribool http_request_parser::consume(http_exchange& connection, buffer_ptr& input) {
  if (!input || input->size() == 0) return false;
  if (is_finished()) begin_message();
  connection.body_pending_ = false;
  while (mState != body) {
    if (input->size() == 0) return boost::indeterminate;
    if (read_char(take_char(*input), connection)) continue;
    mState = erroneous;
    xo::common::logger().log(xo::common::LM_INFO,
                             "http_request_parser::consume should_close_sock_ set\n");
    connection.should_close_sock_ = true;
    return false;
  }
  // A request without a length doesn't wait: the rest of the input, even if it is empty, counts as
  // its body.
  if (!mMessage.hasLength) {
    hand_over(connection, input, input->size());
  } else if (!read_sized_body(connection, input)) {
    return boost::indeterminate;
  }
  mState = finished;
  return true;
}

bool http_request_parser::read_char(char c, http_exchange& connection) {
  // The classic locale keeps letters to ASCII, whatever global locale the program has set.
  const std::locale& plain = std::locale::classic();
  // This has to come before the range below, which includes this state and would take the CR for a
  // part of the version.
  if (mState == http_version_minor && c == '\r') return advance(true, expecting_newline_1);
  if (mState >= http_version_h && mState <= http_version_minor) {
    return read_version(http_version_h, c);
  }
  if (mState >= header_line_start && mState <= expecting_newline_2) {
    return read_header(header_line_start, c, connection);
  }
  switch (mState) {
    case method_start:
      return advance(std::isalpha(c, plain) && append_printable(mMethod, c), method);
    case method:
      return advance(c == ' ', uri) || (std::isalnum(c, plain) && append_printable(mMethod, c));
    case uri:
      if (c == ' ') return advance(true, http_version_h);
      mUri += c;
      return !std::iscntrl(c, plain);
    case expecting_newline_1:
      return advance(c == '\n', header_line_start);
    case expecting_newline_3:
      return advance(c == '\n', body);
    default:
      return false;
  }
}

void http_request_parser::begin_message() {
  http_parser::begin_message();
  mMethod.clear();
  mUri.clear();
}

std::string http_request_parser::state_string(int state) const {
  return state >= 0 && state <= finished ? kStateNames[state] : "unknown";
}

void http_request_parser::dump(std::ostream& out) {
  http_parser::dump(out);
  out << "m " << mMethod << " uri " << mUri << '\n' << "ss " << state_string(mState) << '\n';
}

}  // namespace mxget
