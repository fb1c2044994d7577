/*
 * Turns the bytes of an HTTP answer into a status, headers and a body. consume keeps the
 * connection's flags, read drives the state machine through the head, and the body then takes one
 * of three ways: chunk by chunk, up to a known length, or until the peer closes. The state
 * outlives the call, so input may be cut anywhere. When the peer closes, end_of_input has to be
 * called, as a body of the third kind is finished only there.
 */
#include <ostream>
#include <utility>

#include "common/osal/ascii_text.h"
#include "common/xo/runtime/log_manager.h"
#include "daemon/net/http_parser.h"

namespace mxget {
namespace {

// clang-format off
constexpr const char* kStateNames[] = {
    "http_version_h", "http_version_t_1", "http_version_t_2", "http_version_p",
    "http_version_slash", "http_version_major_start", "http_version_major",
    "http_version_minor_start", "http_version_minor", "status_code_start", "status_code",
    "reason_phrase_start", "reason_phrase", "expecting_newline_1", "header_line_start",
    "header_lws", "header_name", "space_before_header_value", "header_value",
    "expecting_newline_2", "expecting_newline_3", "erroneous", "body", "chunk_header_start",
    "chunk_header", "chunk_data", "last_chunk", "trailer", "finished",
};
// clang-format on
static_assert(std::size(kStateNames) == http_response_parser::finished + 1);

// That is 307,200 bytes. Interim answers count towards it, and so do the lines between two chunks.
constexpr int64_t kMaxHeadSize = 300 << 10;  // libcurl's limit too

}  // namespace

// True can mean a single chunk as well as the whole answer; is_finished tells them apart.
boost::tribool http_response_parser::consume(http_exchange& connection, buffer_ptr& input) {
  if (!input || input->size() == 0) return false;
  if (is_finished()) begin_message();
  connection.body_pending_ = false;
  const boost::tribool verdict = read(connection, input);
  if (is_erroneous() || (is_finished() && !connection.keep_alive_)) {
    xo::common::logger().log(xo::common::LM_DEBUG,
                             "http_response_parser::consume should_close_sock_ set\n");
    connection.should_close_sock_ = true;
  }
  return verdict;
}

boost::tribool http_response_parser::read(http_exchange& connection, buffer_ptr& input) {
  if (mState == chunk_data) return read_chunk(connection, input);
  while (mState != body) {
    if (is_finished()) return true;
    // The line that announces a chunk ends the call even if input is left, so indeterminate
    // doesn't mean that the input is used up. The next call goes straight to read_chunk.
    if (mState == chunk_data || input->size() == 0) return boost::indeterminate;
    if (!read_char(take_char(*input), connection)) {
      mState = erroneous;
      return false;
    }
  }
  return read_body(connection, input);
}

bool http_response_parser::read_char(char c, http_exchange& connection) {
  if (++mHeadSize > kMaxHeadSize) return false;
  if (mState == http_version_minor && c == ' ') return advance(true, status_code_start);
  if (mState <= http_version_minor) return read_version(http_version_h, c);
  if (mState >= header_line_start && mState <= expecting_newline_2) {
    return read_header(header_line_start, c, connection);
  }
  switch (mState) {
    case status_code_start:
      // Until here the status is -1, which digits can't be appended to.
      mStatus = 0;
      return advance(append_digit(mStatus, c), status_code);
    case status_code:
      // The reason may be missing along with its space, so a CR may follow the code directly.
      return advance(c == ' ', reason_phrase_start) || advance(c == '\r', expecting_newline_1) ||
             append_digit(mStatus, c);
    case reason_phrase_start:
    case reason_phrase:
      if (c == '\r') return advance(true, expecting_newline_1);
      return advance(append_text(mReason, c), reason_phrase);
    case expecting_newline_1:
      return advance(c == '\n', header_line_start);
    case expecting_newline_3:
      return c == '\n' && end_head();
    case chunk_header_start:
      // read_chunk leaves the line end behind a chunk's data in the input, and it is skipped here.
      if (c == '\r' || c == '\n') return true;
      mChunkSize = 0;
      mInExtension = false;
      return advance(read_chunk_size(c) && !mInExtension, chunk_header);
    case chunk_header:
      // The CR passes through read_chunk_size as the start of an extension, so the LF alone ends
      // the line. "1A;x" gives 1 * 16 + 10 = 26 bytes.
      if (c != '\n') return read_chunk_size(c);
      mChunkLeft = mChunkSize;
      return advance(true, mChunkSize == 0 ? last_chunk : chunk_data);
    case last_chunk:
    case trailer:
      return advance(true, c == '\n' ? finished : mState);
    default:
      return false;
  }
}

bool http_response_parser::end_head() {
  if (mStatus / 100 == 1) {  // an interim answer: the real one follows
    // begin_message clears the count. Putting it back keeps a row of interim answers within the
    // one limit.
    const int64_t size = mHeadSize;
    begin_message();
    mHeadSize = size;
    return true;
  }
  // Chunks are decided on before any length is looked at, so they win over it.
  mChunked = EqualsIgnoringCase(header("Transfer-Encoding"), "chunked");
  return advance(true, mChunked ? chunk_header_start : body);
}

bool http_response_parser::read_chunk_size(char c) {
  constexpr std::string_view kDigits = "0123456789abcdef";
  const size_t digit = kDigits.find(LowerCase(c));
  if (digit == kDigits.npos) mInExtension = true;
  if (mInExtension) return true;
  // At the bound itself, 16 times the size plus 15 is exactly INT64_MAX, so the next line can't
  // overflow.
  if (mChunkSize > INT64_MAX / 16) return false;
  mChunkSize = mChunkSize * 16 + static_cast<int64_t>(digit);
  return true;
}

// Without a length, only the peer's close tells that all has come. The bodies of HTTP/1.1
// redirections and errors are not worth that wait.
bool http_response_parser::ends_with_connection() const {
  if (mMessage.hasLength || mStatus == 204 || mStatus == 304) return false;
  // Without a length, a 200 waits for the close under any version, a 404 under HTTP/1.0 but not
  // under HTTP/1.1.
  return mStatus / 100 == 2 || mMessage.major == 0 || mMessage.minor == 0;
}

boost::tribool http_response_parser::read_body(http_exchange& connection, buffer_ptr& input) {
  if (ends_with_connection()) {
    // A piece that isn't due stays in the input. Either way the answer remains open, as only the
    // close can end it.
    if (piece_is_due(connection, *input)) hand_over(connection, input, input->size());
    return boost::indeterminate;
  }
  if (!mMessage.hasLength) {
    hand_over(connection, input, input->size());
  } else if (!read_sized_body(connection, input)) {
    return boost::indeterminate;
  }
  mState = finished;
  return true;
}

boost::tribool http_response_parser::read_chunk(http_exchange& connection, buffer_ptr& input) {
  if (std::cmp_less(input->size(), mChunkLeft)) {
    if (piece_is_due(connection, *input)) {
      // Counted before the buffer is handed over, since hand_over gets it by reference and may
      // change it. With 10 bytes left and 4 in the input, 6 remain.
      mChunkLeft -= static_cast<int64_t>(input->size());
      hand_over(connection, input, input->size());
    }
    return boost::indeterminate;
  }
  // Copied, as the input behind a chunk is mostly longer than the chunk.
  add_piece(connection, buffer::clone(*input, mChunkLeft));
  input->consume(mChunkLeft);
  // Each gap between chunks gets the full limit again; otherwise the chunk lines of a long
  // download would add up to an error.
  mHeadSize = 0;
  mState = chunk_header_start;
  return true;
}

void http_response_parser::end_of_input(http_exchange& connection, buffer_ptr& input) {
  if (mState != body && mState != chunk_data) return;
  // With a known length or inside a chunk, the close came too early: the rest is passed on, but
  // the state doesn't become finished.
  if (mState != body || !ends_with_connection()) return hand_over_rest(connection, input);
  hand_over(connection, input, input->size());
  mState = finished;
  connection.should_close_sock_ = true;
}

void http_response_parser::hand_over_rest(http_exchange& connection, buffer_ptr& input) {
  const bool inBody = mState == body || mState == chunk_data;
  // A receiver that wants the body whole gets no part of a broken one.
  if (inBody && !connection.whole_body_) hand_over(connection, input, input->size());
}

void http_response_parser::begin_message() {
  http_parser::begin_message();
  mStatus = -1;
  mReason.clear();
  mChunked = false;
  mChunkSize = 0;
  mHeadSize = 0;
}

std::string http_response_parser::state_string(int state) const {
  return state >= 0 && state <= finished ? kStateNames[state] : "unknown";
}

void http_response_parser::dump(std::ostream& out) {
  http_parser::dump(out);
  out << "sta " << mStatus << " rp " << mReason << " \n"
      << "ss " << state_string(mState) << '\n'
      << "ce " << int{mChunked} << " cs " << mChunkSize << '\n';
}

}  // namespace mxget
