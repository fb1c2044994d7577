/*
 * Byte-wise text helpers for trimming, prefix tests, comparison without case, search and
 * splitting. Those that return a view point into the caller's text, so that text must outlive the
 * result. Position arithmetic leans on `npos`: `From` turns it into an empty view, and `substr`
 * cuts a length that is too large.
 */
#include "media/libnetcache/tools/mv_string.h"

#include <algorithm>
#include <cstdlib>

#include "common/osal/number_text.h"
#include "common/osal/saturated.h"

namespace {
constexpr std::string_view kWhiteSpace = " \t\n\v\f\r";

// Clamps the position, because `substr` throws when it starts beyond the end, as with `npos` from
// a failed search.
std::string_view From(std::string_view text, size_t position) {
  return text.substr(std::min(position, text.size()));
}
}  // namespace

std::string_view mv_string_trim_left(std::string_view text) {
  return From(text, text.find_first_not_of(kWhiteSpace));
}

std::string_view mv_string_trim_right(std::string_view text) {
  const size_t last = text.find_last_not_of(kWhiteSpace);
  // A text of blanks only keeps its first one: three spaces become one. An empty text stays empty.
  return text.substr(0, last == text.npos ? 1 : last + 1);
}

bool mv_string_starts_with(std::string_view text, std::string_view prefix, size_t from) {
  return text.starts_with(From(prefix, from));
}

bool mv_string_starts_with_nocase(std::string_view text, std::string_view prefix, size_t from) {
  prefix = From(prefix, from);
  const auto matches = [](char a, char b) { return a == b || std::abs(a - b) == 32; };
  // The size test must come first: `std::equal` reads as many characters of `text` as the prefix
  // has.
  return text.size() >= prefix.size() &&
         std::equal(prefix.begin(), prefix.end(), text.begin(), matches);
}

int32_t mv_string_casecmp(std::string_view a, std::string_view b) {
  return mv_string_ncasecmp(a, b, std::string_view::npos);
}

int32_t mv_string_ncasecmp(std::string_view a, std::string_view b, size_t count) {
  const size_t common = std::min({a.size(), b.size(), count});
  for (size_t i = 0; i < common; ++i) {
    // Through uint8_t, bytes from 0x80 up rank above ASCII even where char is signed.
    const int32_t difference =
        static_cast<uint8_t>(mv_char_to_lower(a[i])) - static_cast<uint8_t>(mv_char_to_lower(b[i]));
    if (difference != 0) return difference;
  }
  // When fewer than `count` bytes were compared, the whole lengths decide: "ab" and "ABcd" with
  // count 3 share two bytes and give 2 - 4 = -2.
  return common == count ? 0 : Saturated(std::ssize(a) - std::ssize(b));
}

int64_t mv_string_find_nocase(std::string_view text, std::string_view part) {
  // A part as long as the text could have nothing behind it. Past this test the text isn't empty,
  // which `remove_suffix` requires.
  if (part.empty() || part.size() >= text.size()) return -1;
  text.remove_suffix(1);
  const size_t found = mv_string_to_lower(text).find(mv_string_to_lower(part));
  return found == text.npos ? -1 : static_cast<int64_t>(found);
}

int64_t mv_string_next_token(std::string_view text, std::string_view delimiters, std::string* token,
                             size_t from) {
  token->clear();
  const size_t begin = text.find_first_not_of(delimiters, from);
  if (begin == text.npos) return -1;
  *token = text.substr(begin, text.find_first_of(delimiters, begin) - begin);
  // To go on, pass this position plus the token's length as the next `from`.
  return static_cast<int64_t>(begin);
}

bool mv_strstart(const char* text, const char* prefix, const char** rest) {
  const std::string_view start(prefix);
  if (!std::string_view(text).starts_with(start)) return false;
  if (rest) *rest = text + start.size();
  return true;
}

std::optional<int64_t> mv_leading_digits(std::string_view text) {
  if (text.empty() || text.front() < '0' || text.front() > '9') return std::nullopt;
  return LeadingInteger(text);
}

std::string_view mv_name_after_last_dash(std::string_view name) {
  const size_t dash = name.rfind('-');
  // "seg-007" gives "7". After "seg-000" or "seg-" the search finds nothing, and the result is
  // empty.
  return dash == name.npos ? std::string_view() : From(name, name.find_first_not_of('0', dash + 1));
}
