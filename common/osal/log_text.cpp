#include "common/osal/log_text.h"

#include <algorithm>
#include <optional>
#include <span>

#include "common/osal/ascii_text.h"

namespace {

constexpr std::string_view kSecretNames[] = {"pwd",       "password", "mvtk",   "stoken",
                                             "ptoken",    "token",    "ckey",   "sign",
                                             "signature", "cookie",   "cookies"};

// The ways in which a text spells its punctuation: as it is, inside a JSON text or inside a query
// item, once or twice.
using Spellings = std::span<const std::string_view>;
constexpr std::string_view kBlanks[] = {" ", "\t", "\r", "\n", "+", "%20", "%2520"};
constexpr std::string_view kColons[] = {":", "%3A", "%253A"};

struct Quote {
  std::string_view mark;
  std::string_view backslash;  // which makes the next mark a part of the value
};
constexpr Quote kQuotes[] = {{"\"", "\\"},           {"'", "\\"},    {R"(\")", R"(\\)"},
                             {R"(\\\")", R"(\\\\)"}, {"%22", "%5C"}, {"%2522", "%255C"}};

struct ItemSpelling {
  std::string_view equals, ampersand;
};
constexpr ItemSpelling kItems[] = {
    {"=", "\\u0026"}, {"\\u003d", "\\u0026"}, {"%3D", "%26"}, {"%253D", "%2526"}};

struct Span {
  size_t begin, end;
};

bool IsSmall(char c) { return c >= 'a' && c <= 'z'; }
bool IsCapital(char c) { return c >= 'A' && c <= 'Z'; }
bool IsLetterOrDigit(char c) { return (c >= '0' && c <= '9') || IsSmall(c) || IsCapital(c); }

bool StandsAt(std::string_view text, size_t at, std::string_view word) {
  return at <= text.size() && StartsWithIgnoringCase(text.substr(at), word);
}

bool Skip(std::string_view text, size_t& at, std::string_view word) {
  if (!StandsAt(text, at, word)) return false;
  at += word.size();
  return true;
}

bool SkipOne(std::string_view text, size_t& at, Spellings words) {
  return std::ranges::any_of(words, [&](std::string_view word) { return Skip(text, at, word); });
}

void SkipBlanks(std::string_view text, size_t& at) {
  while (SkipOne(text, at, kBlanks)) {
  }
}

size_t EndAtOneOf(std::string_view text, size_t at, std::string_view ends) {
  return std::min(text.find_first_of(ends, at), text.size());
}

bool BeginsWord(std::string_view text, size_t at) {
  if (at == 0 || !IsLetterOrDigit(text[at - 1])) return true;
  if (IsCapital(text[at]) && !IsCapital(text[at - 1])) return true;
  // An escaped character ends in a letter or a digit.
  const auto begun = [&](size_t ago, std::string_view escape) {
    return at >= ago && StandsAt(text, at - ago, escape);
  };
  return begun(2, "\\") || begun(3, "%") || begun(5, "%25") || begun(6, "\\u");
}

// A text that is cut off before its closing quote is secret to its end.
size_t ClosingQuote(std::string_view text, size_t at, const Quote& quote) {
  while (at < text.size() && !StandsAt(text, at, quote.mark)) {
    const bool escapes = Skip(text, at, quote.backslash);
    if (!escapes || !(Skip(text, at, quote.mark) || Skip(text, at, quote.backslash))) ++at;
  }
  return std::min(at, text.size());
}

std::optional<Span> QuotedValue(std::string_view text, size_t at) {
  for (const Quote& quote : kQuotes) {
    if (Skip(text, at, quote.mark)) return Span{at, ClosingQuote(text, at, quote)};
  }
  return std::nullopt;
}

size_t BehindClosingBracket(std::string_view text, size_t at) {
  for (int depth = 0; at < text.size(); ++at) {
    if (text[at] == '"') {
      at = ClosingQuote(text, at + 1, kQuotes[0]);
    } else if (text[at] == '{' || text[at] == '[') {
      ++depth;
    } else if ((text[at] == '}' || text[at] == ']') && --depth == 0) {
      return at + 1;
    }
  }
  return text.size();
}

// Each of the next four looks at what follows a name.

std::optional<Span> ItemValue(std::string_view text, size_t at) {
  constexpr std::string_view kEnds = "&\" \t\r\n";
  for (const auto& [equals, ampersand] : kItems) {
    if (!Skip(text, at, equals)) continue;
    if (const auto quoted = QuotedValue(text, at)) return quoted;
    size_t end = at;
    while (end < text.size() && kEnds.find(text[end]) == kEnds.npos &&
           !StandsAt(text, end, ampersand)) {
      ++end;
    }
    return Span{at, end};
  }
  return std::nullopt;
}

std::optional<Span> MemberValue(std::string_view text, size_t at) {
  const auto endsName = [&](const Quote& quote) { return Skip(text, at, quote.mark); };
  if (std::ranges::none_of(kQuotes, endsName)) return std::nullopt;
  SkipBlanks(text, at);
  if (!SkipOne(text, at, kColons)) return std::nullopt;
  SkipBlanks(text, at);
  if (const auto quoted = QuotedValue(text, at)) return quoted;
  if (StandsAt(text, at, "{") || StandsAt(text, at, "[")) {
    return Span{at, BehindClosingBracket(text, at)};
  }
  return Span{at, EndAtOneOf(text, at, ",}]& \r\n")};
}

std::optional<Span> HeaderValue(std::string_view text, size_t at) {
  if (!Skip(text, at, ": ")) return std::nullopt;
  return Span{at, EndAtOneOf(text, at, "\r\n")};
}

std::optional<Span> ElementValue(std::string_view text, size_t at) {
  if (!Skip(text, at, ">")) return std::nullopt;
  return Span{at, std::min(text.find("</", at), text.size())};
}

// Of "scheme://user:password@host".
std::optional<Span> PasswordOfAddress(std::string_view text, size_t at) {
  if (!Skip(text, at, "://")) return std::nullopt;
  const std::string_view authority = text.substr(at, EndAtOneOf(text, at, "/?#\" \r\n") - at);
  const size_t colon = authority.find(':'), end = authority.rfind('@');
  if (end == authority.npos || colon > end) return std::nullopt;
  return Span{at + colon + 1, at + end};
}

// The secret that is announced at `at`, mostly by its name.
std::optional<Span> SecretValue(std::string_view text, size_t at) {
  if (text[at] == ':') return PasswordOfAddress(text, at);
  if (!BeginsWord(text, at)) return std::nullopt;
  const bool beginsTag = at > 0 && text[at - 1] == '<';
  for (const std::string_view name : kSecretNames) {
    if (!StandsAt(text, at, name)) continue;
    const size_t behind = at + name.size();
    for (const auto form : {ItemValue, MemberValue, HeaderValue}) {
      if (const auto value = form(text, behind)) return value;
    }
    if (const auto value = beginsTag ? ElementValue(text, behind) : std::nullopt) return value;
  }
  return std::nullopt;
}

void AppendEscaped(std::string& line, char c) {
  constexpr std::string_view kDigits = "0123456789abcdef";
  const auto byte = static_cast<unsigned char>(c);
  if (c == '\n') {
    line += "\\n";
  } else if (c == '\r') {
    line += "\\r";
  } else if (byte < 0x20 || byte == 0x7f) {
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
    if (!value || value->begin == value->end) {
      ++at;
      continue;
    }
    blanked.append(text.substr(copied, value->begin - copied)).append("***");
    copied = at = value->end;
  }
  return blanked.append(text.substr(copied));
}

std::string LogText(std::string_view text) {
  std::string line;
  for (const char c : BlankSecrets(text)) AppendEscaped(line, c);
  return line;
}
