#include "daemon/net/http_parser.h"

#include <algorithm>
#include <boost/algorithm/string/predicate.hpp>
#include <charconv>
#include <locale>
#include <ostream>
#include <sstream>
#include <utility>

#include "common/osal/number_text.h"
#include "daemon/net/parse_url.h"

namespace mxget {
namespace {

// The runs of states that requests and responses share, counted from their first.
enum VersionState { kMajorStart = 5, kMajor, kMinorStart, kMinor };
enum HeaderState { kLineStart, kLws, kName, kSpace, kValue, kLineEnd, kHeadEnd };

bool IsBlank(char c) { return c == ' ' || c == '\t'; }

bool Same(std::string_view a, std::string_view b) {
  return boost::iequals(a, b, std::locale::classic());
}

}  // namespace

bool http_parser::NameOrder::operator()(std::string_view a, std::string_view b) const {
  return boost::ilexicographical_compare(a, b, std::locale::classic());
}

void http_parser::reset() {
  begin_message();
  body_pieces.clear();
}

void http_parser::begin_message() {
  mState = 0;
  mMessage = {};
}

std::string http_parser::header(std::string_view name) const {
  const auto [first, end] = mMessage.headers.equal_range(name);
  return first == end ? "" : first->second;
}

std::string http_parser::version() const {
  return mMessage.versionText + '/' + std::to_string(mMessage.major) + '.' +
         std::to_string(mMessage.minor);
}

buffer_ptr http_parser::take_body() {
  buffer_ptr whole;
  for (const buffer_ptr& piece : std::exchange(body_pieces, {})) {
    if (whole) {
      whole->append(piece->view());
    } else {
      whole = piece;
    }
  }
  return whole;
}

http_request_parser* http_parser::request_parser_cast() {
  return mKind == REQUEST ? static_cast<http_request_parser*>(this) : nullptr;
}

http_response_parser* http_parser::response_parser_cast() {
  return mKind == RESPONSE ? static_cast<http_response_parser*>(this) : nullptr;
}

void http_parser::dump(std::ostream& out) {
  dumped = true;
  out << "prot " << version() << '\n';
  for (const auto& [name, value] : mMessage.headers) out << name << ": " << value << '\n';
  out << "n_got " << mMessage.received << " r/cr " << range_first() << '-' << range_last() << '/'
      << instance_length() << '\n';
}

bool http_parser::advance(bool fits, int next) {
  if (fits) mState = next;
  return fits;
}

// Whatever language it is in.
bool http_parser::append_text(std::string& text, char c) {
  if (c != '\t' && std::iscntrl(c, std::locale::classic())) return false;
  text += c;
  return true;
}

bool http_parser::append_printable(std::string& text, char c) {
  if (!std::isprint(c, std::locale::classic())) return false;
  text += c;
  return true;
}

bool http_parser::append_digit(int& number, char c) {
  constexpr int kLongest = 99'999'999;  // that one more digit cannot make overflow
  if (c < '0' || c > '9' || number > kLongest) return false;
  number = number * 10 + (c - '0');
  return true;
}

char http_parser::take_char(buffer& input) {
  const char c = input.view().front();
  input.consume(1);
  return c;
}

bool http_parser::read_version(int first, char c) {
  constexpr std::string_view kProtocol = "HTTP/";
  switch (const int step = mState - first) {
    case kMajor:
      if (c == '.') return advance(true, first + kMinorStart);
      [[fallthrough]];
    case kMajorStart:
      return advance(append_digit(mMessage.major, c), first + kMajor);
    case kMinorStart:
    case kMinor:
      return advance(append_digit(mMessage.minor, c), first + kMinor);
    default:
      if (c != kProtocol[step]) return false;
      if (c != '/') mMessage.versionText += c;
      return advance(true, mState + 1);
  }
}

bool http_parser::read_header(int first, char c, http_exchange& connection) {
  switch (mState - first) {
    case kLineStart:
      if (c == '\r') return advance(true, first + kHeadEnd);
      if (IsBlank(c) && !mMessage.headers.empty()) return advance(true, first + kLws);
      mMessage.name.clear();
      return advance(append_printable(mMessage.name, c), first + kName);
    case kLws:  // a folded line, which becomes another header of the same name
      if (IsBlank(c)) return true;
      if (c == '\r') return advance(true, first + kLineEnd);
      mMessage.value.clear();
      return advance(append_text(mMessage.value, c), first + kValue);
    case kName:
      if (c == '\r') return advance(true, first + kLineEnd);  // no header, and no harm
      return advance(c == ':', first + kSpace) || append_printable(mMessage.name, c);
    case kSpace:
      mMessage.value.clear();
      if (IsBlank(c)) return advance(true, first + kValue);
      [[fallthrough]];
    case kValue:
      if (c == '\r') return advance(store_header(connection), first + kLineEnd);
      return advance(append_text(mMessage.value, c), first + kValue);
    default:
      return advance(c == '\n', first + kLineStart);
  }
}

bool http_parser::store_header(http_exchange& connection) {
  const std::string& name = mMessage.name;
  const std::string value = trim(mMessage.value, " \t");
  mMessage.headers.emplace(name, value);
  if (Same(name, "Content-Length")) return store_content_length(value);
  if (Same(name, "Content-Range")) store_content_range(value);
  if (Same(name, "Connection") && Same(value, "close")) connection.keep_alive_ = false;
  return true;
}

bool http_parser::store_content_length(const std::string& value) {
  int64_t length = 0;
  const char* const end = value.data() + value.size();
  const auto read = std::from_chars(value.data(), end, length);
  if (length < 0 || read.ec == std::errc::result_out_of_range) return false;
  mMessage.hasLength = read.ec == std::errc{} && read.ptr == end;
  mMessage.contentLength = mMessage.hasLength ? length : 0;
  return true;
}

void http_parser::store_content_range(const std::string& value) {
  std::string spaced = value.substr(value.starts_with("bytes ") ? value.find(' ') : 0);
  std::ranges::replace_if(
      spaced, [](char c) { return c == '/' || c == '-'; }, ' ');
  std::istringstream words(spaced);
  for (int64_t* number : {&mMessage.rangeFirst, &mMessage.rangeLast, &mMessage.instanceLength}) {
    if (std::string word; words >> word) *number = ParseInteger(word).value_or(0);
  }
}

bool http_parser::read_sized_body(http_exchange& connection, buffer_ptr& input) {
  const auto left = static_cast<uint64_t>(mMessage.contentLength - mMessage.received);
  const bool complete = input->size() >= left;
  if (complete || piece_is_due(connection, *input)) {
    hand_over(connection, input, std::min(left, input->size()));
  }
  return complete;
}

bool http_parser::piece_is_due(const http_exchange& connection, const buffer& input) {
  return !connection.whole_body_ && std::cmp_greater_equal(input.size(), connection.recv_chunk_);
}

void http_parser::hand_over(http_exchange& connection, buffer_ptr& input, size_t size) {
  if (size == 0) return;
  const buffer_ptr rest = input->split(size);
  add_piece(connection, std::exchange(input, rest ? rest : std::make_shared<buffer>()));
}

void http_parser::add_piece(http_exchange& connection, buffer_ptr piece) {
  mMessage.received += static_cast<int64_t>(piece->size());
  body_pieces.push_back(std::move(piece));
  connection.body_pending_ = !connection.whole_body_;
}

}  // namespace mxget
