#include "common/osal/hex_text.h"

#include <charconv>
#include <cstdint>

namespace {
bool IsLetterOrDigit(char c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9');
}
}  // namespace

std::string HexText(std::string_view bytes) {
  constexpr std::string_view kDigits = "0123456789ABCDEF";
  std::string text;
  for (const uint8_t byte : bytes) text += {kDigits[byte >> 4], kDigits[byte & 0x0F]};
  return text;
}

std::optional<char> HexByte(std::string_view text) {
  if (text.size() < 2) return std::nullopt;
  uint8_t value = 0;
  const char* const end = text.data() + 2;
  if (std::from_chars(text.data(), end, value, 16).ptr != end) return std::nullopt;
  return static_cast<char>(value);
}

std::string PercentEncoded(std::string_view text, std::string_view kept) {
  std::string encoded;
  for (const char c : text) {
    if (IsLetterOrDigit(c) || kept.find(c) != kept.npos) {
      encoded += c;
    } else {
      encoded.append("%").append(HexText({&c, 1}));
    }
  }
  return encoded;
}

std::string PercentDecoded(std::string_view text) {
  std::string decoded;
  while (!text.empty()) {
    const std::optional<char> escaped = text[0] == '%' ? HexByte(text.substr(1)) : std::nullopt;
    decoded += escaped.value_or(text[0]);
    text.remove_prefix(escaped ? 3 : 1);
  }
  return decoded;
}
