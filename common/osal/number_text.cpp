#include "common/osal/number_text.h"

#include <algorithm>
#include <charconv>
#include <clocale>
#include <cmath>
#include <cstdlib>
#include <limits>

#include "common/osal/saturated.h"

namespace {

std::string RealText(double value, std::chars_format format, int precision) {
  constexpr int kSignDigitsAndPoint = std::numeric_limits<double>::max_exponent10 + 10;
  std::string text(kSignDigitsAndPoint + std::max(precision, 0), '\0');
  const auto written =
      std::to_chars(text.data(), text.data() + text.size(), value, format, precision);
  return {text.data(), written.ptr};
}

template <typename Number>
std::optional<Number> ParseWhole(std::string_view text) {
  Number value{};
  const char* end = text.data() + text.size();
  const auto read = std::from_chars(text.data(), end, value);
  if (read.ec != std::errc{} || read.ptr != end) return std::nullopt;
  return value;
}

locale_t PlainLocale() {
  static const locale_t locale = newlocale(LC_ALL_MASK, "C", nullptr);
  return locale;
}

}  // namespace

std::string FixedText(double value, int decimals) {
  return RealText(value, std::chars_format::fixed, decimals);
}

std::string GeneralText(double value, int digits) {
  return RealText(value, std::chars_format::general, digits);
}

std::optional<int64_t> ParseInteger(std::string_view text) { return ParseWhole<int64_t>(text); }

std::optional<double> ParseReal(std::string_view text) {
  const std::optional<double> value = ParseWhole<double>(text);
  return value && std::isfinite(*value) ? value : std::nullopt;
}

int64_t LeadingInteger(std::string_view text) {
  return strtoll_l(std::string(text).c_str(), nullptr, 10, PlainLocale());
}

int32_t LeadingInt32(std::string_view text) { return Saturated(LeadingInteger(text)); }

double LeadingReal(std::string_view text) {
  return strtod_l(std::string(text).c_str(), nullptr, PlainLocale());
}
