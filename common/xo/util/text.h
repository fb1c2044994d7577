#pragma once

#include <charconv>
#include <cmath>
#include <cstddef>
#include <ctime>
#include <string>
#include <string_view>
#include <vector>

namespace xo::utils {

int strcasecmp(const char* a, const char* b);
int strcasecmp(const wchar_t* a, const wchar_t* b);

/// Change the first `len` characters in place and return `text`.
char* to_lower(char* text, size_t len);
char* to_upper(char* text, size_t len);

/// Cut, or filled up with "0", to `n` characters; unchanged when `n` is not positive.
std::string chg_str_len(std::string text, int n);

/// Appends the runs of characters between the delimiters, none empty, and returns their number.
int split(const std::string& text, std::vector<std::string>& parts, const std::string& delimiters);

/// 0 unless the whole text is one decimal number of that type.
template <class Number>
Number from_string(std::string_view text) {
  if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
  Number value{};
  const char* const end = text.data() + text.size();
  const auto read = std::from_chars(text.data(), end, value);
  return read.ec == std::errc{} && read.ptr == end && std::isfinite(value) ? value : Number{};
}

template <class Integer>
std::string to_string(Integer value) {
  return std::to_string(value);
}

}  // namespace xo::utils

namespace xo {

/// "62:05": minutes don't become hours.
std::string DurationFormat(unsigned seconds);
/// The seconds of "h:m:s", "m:s" or "90.7"; 0 for all else, also for a bare integer.
unsigned DurationFormat(const std::string& text);

/// Local time as "2024-02-29 08:05".
std::string TimetFormat(time_t time);

}  // namespace xo
