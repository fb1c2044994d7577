#include "service/texts.h"

#include <glib.h>
#include <json/json.h>

#include <algorithm>
#include <cstdio>
#include <memory>
#include <sstream>
#include <utility>

#include "common/osal/ascii_text.h"
#include "common/osal/hex_text.h"
#include "common/xo/util/md5.h"

namespace service {
namespace {

Json::Value parsed(const std::string& text) {
  Json::Value value;
  try {
    std::istringstream(text) >> value;
  } catch (const Json::Exception&) {
    return {};
  }
  return value;
}

constexpr gunichar kFirstAccent = 0x300, kLastAccent = 0x36F;
// Letters that Unicode doesn't take apart, and what people type for them.
constexpr std::pair<gunichar, gunichar> kPlainLetters[] = {
    {U'ł', 'l'}, {U'ø', 'o'}, {U'đ', 'd'}, {U'ı', 'i'}};

// What Chinese keyboards make of letters and digits.
constexpr gunichar kFirstWide = 0xFF01, kLastWide = 0xFF5E, kWideOffset = 0xFEE0;

bool isLeftOut(gunichar c) {
  return (c >= kFirstAccent && c <= kLastAccent) || c == '\'' || c == U'’';
}

}  // namespace

std::string md5Text(std::string_view text) {
  using xo::crypt::MD5;
  std::string digest(MD5::kDigestSize, '\0');
  MD5::digest(reinterpret_cast<const unsigned char*>(text.data()), static_cast<int>(text.size()),
              reinterpret_cast<unsigned char*>(digest.data()));
  return LowerCase(HexText(digest));
}

int32_t numberOf(std::string_view text) {
  return 1 + std::stoi(md5Text(text).substr(0, 7), nullptr, 16);
}

std::string jsonText(const Json::Value& value) {
  Json::StreamWriterBuilder style;
  style["indentation"] = "";
  style["emitUTF8"] = true;
  style["precision"] = 12;
  return Json::writeString(style, value);
}

Json::Value jsonObject(const std::string& text) {
  Json::Value value = parsed(text);
  return value.isObject() ? value : Json::objectValue;
}

std::string validUtf8(const std::string& text) {
  if (g_utf8_validate(text.data(), static_cast<gssize>(text.size()), nullptr)) return text;
  // What Chinese archives unpack to. Hardly any other text is valid in it.
  const std::unique_ptr<char, decltype(&g_free)> chinese(
      g_convert(text.data(), static_cast<gssize>(text.size()), "UTF-8", "GB2312", nullptr, nullptr,
                nullptr),
      g_free);
  if (chinese) return chinese.get();
  return parsed(Json::valueToQuotedString(text.c_str())).asString();
}

std::string folded(std::string_view text) {
  using Text = std::unique_ptr<char, decltype(&g_free)>;
  const std::string valid = validUtf8(std::string(text));
  const Text cased(g_utf8_casefold(valid.data(), static_cast<gssize>(valid.size())), g_free);
  const Text apart(g_utf8_normalize(cased.get(), -1, G_NORMALIZE_DEFAULT), g_free);
  std::string result;
  bool isBetweenWords = false;
  for (const char* at = apart ? apart.get() : ""; *at; at = g_utf8_next_char(at)) {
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

void complain(std::string line) {
  std::ranges::replace_if(
      line, [](unsigned char c) { return c < ' '; }, '?');
  std::fprintf(stderr, "mirvo_service: %s\n", line.c_str());
}

}  // namespace service
