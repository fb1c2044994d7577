/*
 * Guesses the encoding of a subtitle line by trying to decode it: UTF-8 first, then GB18030, then
 * Latin-1. Once a line is clearly Chinese, the recoder remembers it for the later, more doubtful
 * ones.
 */
#include "media/modules/subtitle/text_encoding.h"

#include <iconv.h>

#include <optional>

namespace {

// Nothing when the text is not of that encoding.
std::optional<std::string> Decode(std::string_view text, const char* encoding) {
  const iconv_t converter = iconv_open("UTF-8", encoding);
  if (converter == reinterpret_cast<iconv_t>(-1)) return std::nullopt;
  // Twice the input is enough: a Latin-1 byte becomes at most two, a GB18030 pair three.
  std::string result(2 * text.size(), '\0');
  char* in = const_cast<char*>(text.data());
  char* out = result.data();
  size_t inLeft = text.size(), outLeft = result.size();
  iconv(converter, &in, &inLeft, &out, &outLeft);
  iconv_close(converter);
  // Input left over means an invalid or cut-off character.
  if (inLeft != 0) return std::nullopt;
  result.resize(result.size() - outLeft);
  return result;
}

// Many Latin-1 words are valid GB18030 too, but their high bytes stand among letters.
bool HasChineseCharacter(std::string_view text) {
  const auto isHigh = [&](size_t at) { return at < text.size() && (text[at] & 0x80); };
  const auto isLetter = [&](size_t at) {
    return at < text.size() && (text[at] | 0x20) >= 'a' && (text[at] | 0x20) <= 'z';
  };
  for (size_t at = 0; at < text.size(); at += isHigh(at) ? 2 : 1) {
    // In Latin-1 "Größe" the bytes F6 DF form a valid pair, but stand between r and e, so they do
    // not count.
    if (isHigh(at) && isHigh(at + 1) && !(at > 0 && isLetter(at - 1)) && !isLetter(at + 2))
      return true;
  }
  return false;
}

}  // namespace

std::string TextRecoder::ToUtf8(std::string_view text) {
  if (Decode(text, "UTF-8")) return std::string(text);
  if (const auto chinese = Decode(text, "GB18030")) {
    mbChinese = mbChinese || HasChineseCharacter(text);
    if (mbChinese) return *chinese;
  }
  return Decode(text, "ISO-8859-1").value_or("");
}
