#include "common/films/name_text.h"

#include <glib.h>

#include <memory>
#include <utility>

namespace service {
namespace {

using Text = std::unique_ptr<char, decltype(&g_free)>;

constexpr gunichar kFirstAccent = 0x300, kLastAccent = 0x36F;
// Letters that Unicode doesn't take apart, and what people type for them.
constexpr std::pair<gunichar, gunichar> kPlainLetters[] = {
    {U'ł', 'l'}, {U'ø', 'o'}, {U'đ', 'd'}, {U'ı', 'i'}};

// What Chinese keyboards make of letters and digits.
constexpr gunichar kFirstWide = 0xFF01, kLastWide = 0xFF5E, kWideOffset = 0xFEE0;

bool isLeftOut(gunichar c) {
  return (c >= kFirstAccent && c <= kLastAccent) || c == '\'' || c == U'’';
}

constexpr gunichar kReplacement = 0xFFFD;

// Of a text whose bad bytes are replaced. Nothing else looks like UTF-8 beyond ASCII.
bool wasUtf8(const char* valid) {
  for (; *valid; valid = g_utf8_next_char(valid)) {
    const gunichar letter = g_utf8_get_char(valid);
    if (letter > 0x7F && letter != kReplacement) return true;
  }
  return false;
}

}  // namespace

bool isUtf8(std::string_view text) {
  return g_utf8_validate(text.data(), static_cast<gssize>(text.size()), nullptr);
}

std::string validUtf8(const std::string& text) {
  if (isUtf8(text)) return text;
  const auto size = static_cast<gssize>(text.size());
  const auto from = [&](const char* encoding) {
    return Text(g_convert(text.data(), size, "UTF-8", encoding, nullptr, nullptr, nullptr), g_free);
  };
  // What Chinese archives unpack to. Hardly any other text is valid in it.
  if (const Text chinese = from("GB2312")) return chinese.get();
  const Text valid(g_utf8_make_valid(text.data(), size), g_free);
  if (wasUtf8(valid.get())) return valid.get();  // such as a long name that was cut in a letter
  const Text western = from("WINDOWS-1252");
  return western ? western.get() : valid.get();
}

std::string caseless(std::string_view text) {
  if (!isUtf8(text)) return caseless(validUtf8(std::string(text)));
  const Text cased(g_utf8_casefold(text.data(), static_cast<gssize>(text.size())), g_free);
  const Text apart(g_utf8_normalize(cased.get(), -1, G_NORMALIZE_DEFAULT), g_free);
  return apart ? apart.get() : "";
}

std::string folded(std::string_view text) {
  const std::string letters = caseless(text);
  std::string result;
  bool isBetweenWords = false;
  for (const char* at = letters.c_str(); *at; at = g_utf8_next_char(at)) {
    gunichar letter = g_utf8_get_char(at);
    if (isLeftOut(letter)) continue;
    if (letter >= kFirstWide && letter <= kLastWide)
      letter = g_unichar_tolower(letter - kWideOffset);
    if (!g_unichar_isalnum(letter) && !g_unichar_ismark(letter)) {
      isBetweenWords = true;
      continue;
    }
    for (const auto& [special, plain] : kPlainLetters) {
      if (letter == special) letter = plain;
    }
    if (std::exchange(isBetweenWords, false) && !result.empty()) result += ' ';
    char bytes[6];
    result.append(bytes, g_unichar_to_utf8(letter, bytes));
  }
  return result;
}

}  // namespace service
