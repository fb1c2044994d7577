#include "media/libnetcache/tools/mv_string.h"

#include <algorithm>

#include "common/osal/number_text.h"

namespace {
constexpr std::string_view kWhiteSpace = " \t\n\v\f\r";

std::string_view From(std::string_view text, size_t position) {
  return text.substr(std::min(position, text.size()));
}
}  // namespace

std::string_view mv_string_trim_left(std::string_view text) {
  return From(text, text.find_first_not_of(kWhiteSpace));
}

std::string_view mv_string_trim_right(std::string_view text) {
  const size_t last = text.find_last_not_of(kWhiteSpace);
  return text.substr(0, last == text.npos ? 1 : last + 1);
}

bool mv_string_starts_with(std::string_view text, std::string_view prefix, size_t from) {
  return text.starts_with(From(prefix, from));
}

std::optional<int64_t> mv_leading_digits(std::string_view text) {
  if (text.empty() || text.front() < '0' || text.front() > '9') return std::nullopt;
  return LeadingInteger(text);
}

std::string_view mv_name_after_last_dash(std::string_view name) {
  const size_t dash = name.rfind('-');
  return dash == name.npos ? std::string_view() : From(name, name.find_first_not_of('0', dash + 1));
}
