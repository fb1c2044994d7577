#include "common/http_server/http_text.h"

#include <algorithm>
#include <charconv>
#include <optional>
#include <ostream>  // Beast needs it before its own headers
#include <string_view>

#include <boost/beast/http/status.hpp>

namespace service {
namespace {

std::optional<size_t> parseNumber(std::string_view digits) {
  size_t number = 0;
  const char* end = digits.data() + digits.size();
  const auto result = std::from_chars(digits.data(), end, number);
  if (result.ec != std::errc() || result.ptr != end) return std::nullopt;
  return number;
}

// Reads "bytes=5-9", "bytes=5-" and "bytes=-5".
std::optional<ByteRange> parseRange(std::string_view text, size_t size) {
  constexpr std::string_view kUnit = "bytes=";
  const size_t dash = text.find('-');
  if (!text.starts_with(kUnit) || dash == text.npos) return std::nullopt;
  const auto first = parseNumber(text.substr(kUnit.size(), dash - kUnit.size()));
  const auto last = parseNumber(text.substr(dash + 1));
  if (first) return ByteRange{*first, last && *last < size ? *last + 1 : size};
  if (last) return ByteRange{size - std::min(*last, size), size};
  return std::nullopt;
}

}  // namespace

Selection selectPart(const HttpRequest& request, size_t size) {
  const auto header = request.headers.find("range");
  const auto range =
      header == request.headers.end() ? std::nullopt : parseRange(header->second, size);
  if (!range) return {200, {0, size}};

  const std::string total = "/" + std::to_string(size);
  if (range->first >= range->end) return {416, {0, 0}, "bytes *" + total};
  return {206, *range,
          "bytes " + std::to_string(range->first) + "-" + std::to_string(range->end - 1) + total};
}

std::string answerHead(int status, const std::vector<std::string>& lines) {
  namespace http = boost::beast::http;
  const auto reason = http::obsolete_reason(http::int_to_status(static_cast<unsigned>(status)));
  std::string head = "HTTP/1.1 " + std::to_string(status) + " " + std::string(reason) + "\r\n";
  for (const std::string& line : lines) head += line + "\r\n";
  return head + "\r\n";
}

}  // namespace service
