/*
 * Makes a foreign text fit for one log line. The text is scanned once from left to right; where a
 * secret name begins a word, the following value is located in one of several spellings and
 * replaced, and the scan goes on behind it. Control characters are escaped afterwards. The helpers
 * pass positions into the same view and copy nothing.
 */
#include "osal/log_text.h"

#include <strings.h>

#include <algorithm>
#include <optional>

namespace {

// The order does not matter: at "signature=" the name "sign" fits as well, but no value follows it
// directly, so the search goes on.
constexpr std::string_view kSecretNames[] = {"pwd",   "password", "mvtk", "stoken",    "ptoken",
                                             "token", "ckey",     "sign", "signature", "cookies"};
constexpr std::string_view kBlanks = " \t\r\n";

// How a text spells its punctuation: as it is, inside a JSON text, or inside a query item.
struct Spelling {
  std::string_view equals, ampersand, quote, colon;
};
constexpr Spelling kSpellings[] = {
    {"=", "&", "\"", ":"},
    {"=", "&", "\\\"", ":"},
    {"%3D", "%26", "%22", "%3A"},
    {"%3D", "%26", "%22", ":"},
};

struct Span {
  size_t begin, end;
};

bool IsLetterOrDigit(char c) {
  return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
}

// `at` must not exceed the size, or the subtraction wraps around. Callers clip their positions
// with EndOr.
bool StandsAt(std::string_view text, size_t at, std::string_view word) {
  return text.size() - at >= word.size() &&
         strncasecmp(text.data() + at, word.data(), word.size()) == 0;
}

bool Skip(std::string_view text, size_t& at, std::string_view word) {
  if (!StandsAt(text, at, word)) return false;
  at += word.size();
  return true;
}

size_t EndOr(std::string_view text, size_t found) { return std::min(found, text.size()); }

bool BeginsWord(std::string_view text, size_t at) {
  // In "%3Ftoken" the letter before the name is part of an escape and not of a word. In "design"
  // no escape precedes "sign", so it is passed over.
  const bool followsEscape = at >= 3 && text[at - 3] == '%';
  return at == 0 || !IsLetterOrDigit(text[at - 1]) || followsEscape;
}

// A text that is cut off before its closing quote is secret to its end.
size_t ClosingQuote(std::string_view text, size_t at, std::string_view quote) {
  // The quote is tested before the backslash, because in one spelling the quote is itself \" and
  // skipping two characters would miss it.
  while (at < text.size() && !StandsAt(text, at, quote)) {
    const bool escapes = text[at] == '\\';
    at += escapes ? 2 : 1;
  }
  // A backslash at the very end moves the position one past the text; this brings it back.
  return EndOr(text, at);
}

// Starts on the opening bracket, so the depth returns to 0 at its partner. Brackets inside strings
// are jumped over: {"a":"}"} ends at the last one.
size_t BehindClosingBracket(std::string_view text, size_t at) {
  for (int depth = 0; at < text.size(); ++at) {
    if (text[at] == '"') {
      at = ClosingQuote(text, at + 1, "\"");
    } else if (text[at] == '{' || text[at] == '[') {
      ++depth;
    } else if ((text[at] == '}' || text[at] == ']') && --depth == 0) {
      return at + 1;
    }
  }
  return text.size();
}

std::optional<Span> ItemValue(std::string_view text, size_t at, const Spelling& spelling) {
  if (!Skip(text, at, spelling.equals)) return std::nullopt;
  if (Skip(text, at, spelling.quote)) return Span{at, ClosingQuote(text, at, spelling.quote)};
  const size_t end = EndOr(text, text.find_first_of("&\" \t\r\n", at));
  // Whichever comes first ends the value: in "token%3dabc%26b&c=1" that is "%26", so "abc" is
  // blanked and "b" stays.
  return Span{at, std::min(end, text.substr(0, end).find(spelling.ampersand, at))};
}

// `at` stands right behind the name, so the first thing expected is the quote that closes it.
std::optional<Span> MemberValue(std::string_view text, size_t at, const Spelling& spelling) {
  if (!Skip(text, at, spelling.quote)) return std::nullopt;
  at = EndOr(text, text.find_first_not_of(kBlanks, at));
  if (!Skip(text, at, spelling.colon)) return std::nullopt;
  at = EndOr(text, text.find_first_not_of(kBlanks, at));
  if (Skip(text, at, spelling.quote)) return Span{at, ClosingQuote(text, at, spelling.quote)};
  if (StandsAt(text, at, "{") || StandsAt(text, at, "[")) {
    return Span{at, BehindClosingBracket(text, at)};
  }
  return Span{at, EndOr(text, text.find_first_of(",}]& \r\n", at))};
}

// The value that belongs to a secret name beginning at `at`.
std::optional<Span> SecretValue(std::string_view text, size_t at) {
  if (!BeginsWord(text, at)) return std::nullopt;
  for (const std::string_view name : kSecretNames) {
    if (!StandsAt(text, at, name)) continue;
    for (const Spelling& spelling : kSpellings) {
      if (auto value = ItemValue(text, at + name.size(), spelling)) return value;
      if (auto value = MemberValue(text, at + name.size(), spelling)) return value;
    }
  }
  return std::nullopt;
}

void AppendEscaped(std::string& line, char c) {
  constexpr std::string_view kDigits = "0123456789abcdef";
  // Where char is signed, UTF-8 bytes would be negative and pass for control characters; as
  // unsigned they are kept as they are.
  const auto byte = static_cast<unsigned char>(c);
  if (c == '\n') {
    line += "\\n";
  } else if (c == '\r') {
    line += "\\r";
  } else if (byte < 0x20 || byte == 0x7f) {
    // The byte 0x1b is 27: 27 / 16 is 1 and 27 % 16 is 11, which gives \x1b.
    line += {'\\', 'x', kDigits[byte / 16], kDigits[byte % 16]};
  } else {
    line += c;
  }
}

}  // namespace

std::string BlankSecrets(std::string_view text) {
  std::string blanked;
  size_t copied = 0;
  for (size_t at = 0; at < text.size();) {
    const std::optional<Span> value = SecretValue(text, at);
    // An empty value, as in "pwd=", has nothing to hide and stays as it is.
    if (!value || value->begin == value->end) {
      ++at;
      continue;
    }
    blanked.append(text.substr(copied, value->begin - copied)).append("***");
    // Going on behind the value keeps its characters from being searched or copied.
    copied = at = value->end;
  }
  return blanked.append(text.substr(copied));
}

std::string LogText(std::string_view text) {
  std::string line;
  // Blanking comes first, since a value may end at a line break, which is no longer there to be
  // found once it is escaped.
  for (const char c : BlankSecrets(text)) AppendEscaped(line, c);
  return line;
}
