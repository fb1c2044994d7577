#pragma once

#include <concepts>
#include <string>
#include <string_view>

#include "common/osal/number_text.h"

namespace MirvoPlayerNS {

// A value as reports write it: flags as 1 or 0, reals with six significant digits.
template <typename Value>
std::string reportValue(const Value& value) {
  if constexpr (std::floating_point<Value>) {
    return GeneralText(value);
  } else if constexpr (std::integral<Value>) {
    return std::to_string(value);
  } else {
    return std::string(value);
  }
}

template <typename Values>
std::string joinValues(const Values& values, char separator) {
  std::string text;
  for (const auto& value : values) {
    if (!text.empty()) text += separator;
    text += reportValue(value);
  }
  return text;
}

// Builds the texts that the application reads by name. A key comes with its "=" or ":".
class ReportText {
 public:
  // Items that end in ";".
  ReportText() = default;
  // A list inside one item: pairs that end in "&".
  static ReportText list() { return ReportText('&'); }

  template <typename Value>
  ReportText& add(std::string_view key, const Value& value) {
    mText.append(key).append(reportValue(value)) += mEnd;
    return *this;
  }
  ReportText& addOrigin(bool fromPeer) { return add("isCDN=", fromPeer ? "p2p" : "cdn"); }
  // Finished items.
  ReportText& append(std::string_view items) {
    mText += items;
    return *this;
  }

  const std::string& str() const { return mText; }
  // Without the mark behind the last value.
  std::string unclosed() const { return mText.substr(0, mText.size() - 1); }

 private:
  explicit ReportText(char end) : mEnd(end) {}

  char mEnd = ';';
  std::string mText;
};

}  // namespace MirvoPlayerNS
