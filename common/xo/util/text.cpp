#include "common/xo/util/text.h"

#include <strings.h>

#include <algorithm>
#include <cctype>
#include <climits>
#include <cstdio>
#include <cwchar>

namespace xo::utils {

int strcasecmp(const char* a, const char* b) { return ::strcasecmp(a, b); }
int strcasecmp(const wchar_t* a, const wchar_t* b) { return ::wcscasecmp(a, b); }

char* to_lower(char* text, size_t len) {
  std::transform(text, text + len, text, [](unsigned char c) { return std::tolower(c); });
  return text;
}

char* to_upper(char* text, size_t len) {
  std::transform(text, text + len, text, [](unsigned char c) { return std::toupper(c); });
  return text;
}

std::string chg_str_len(std::string text, int n) {
  if (n > 0) text.resize(n, '0');
  return text;
}

int split(const std::string& text, std::vector<std::string>& parts, const std::string& delimiters) {
  int count = 0;
  for (size_t end = 0, at; (at = text.find_first_not_of(delimiters, end)) != text.npos; ++count) {
    end = text.find_first_of(delimiters, at);
    parts.push_back(text.substr(at, end - at));
  }
  return count;
}

}  // namespace xo::utils

namespace xo {

std::string DurationFormat(unsigned seconds) {
  char text[16];
  std::snprintf(text, sizeof(text), "%u:%02u", seconds / 60, seconds % 60);
  return text;
}

unsigned DurationFormat(const std::string& text) {
  const auto colons = std::ranges::count(text, ':');
  if (colons > 2) return 0;
  if (colons == 0) {
    const double seconds = text.find('.') == text.npos ? 0 : utils::from_string<double>(text);
    return seconds > 0 && seconds <= UINT_MAX ? static_cast<unsigned>(seconds) : 0;
  }
  unsigned seconds = 0;
  for (size_t begin = 0; begin <= text.size();) {
    const size_t end = std::min(text.find(':', begin), text.size());
    seconds = seconds * 60 + utils::from_string<unsigned>(text.substr(begin, end - begin));
    begin = end + 1;
  }
  return seconds;
}

std::string TimetFormat(time_t time) {
  tm local{};
  if (!localtime_r(&time, &local)) return "0000-00-00 00:00:00";
  char text[32];
  return {text, strftime(text, sizeof(text), "%Y-%m-%d %H:%M", &local)};
}

}  // namespace xo
