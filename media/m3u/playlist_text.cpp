/*
 * Cuts tag lines into numbers and attributes. Most of the work is done on views into the caller's
 * line, which must outlive them; parseAttributes copies its results into strings. It takes the
 * text after the colon, splits it at commas outside quotes and then at the first '='. Values keep
 * their quotes until a caller removes them with unquote.
 */
#include "media/m3u/playlist_text.h"

#include <utility>

#include "common/osal/number_text.h"

namespace m3u {
namespace {
// " +9.5,Title" becomes "9.5". Text of blanks alone makes the search return npos, which the min
// turns into the whole length, leaving an empty view.
std::string_view firstNumber(std::string_view text) {
  text = text.substr(0, text.find(','));
  text.remove_prefix(std::min(text.find_first_not_of(" \t"), text.size()));
  if (text.starts_with('+')) text.remove_prefix(1);
  return text;
}
}  // namespace

std::string_view tagValue(std::string_view line) {
  const size_t colon = line.find(':');
  return colon == line.npos ? std::string_view() : line.substr(colon + 1);
}

std::optional<int32_t> parseInt32(std::string_view text) {
  const std::optional<int64_t> number = ParseInteger(firstNumber(text));
  if (!number || !std::in_range<int32_t>(*number)) return std::nullopt;
  return static_cast<int32_t>(*number);
}

std::optional<double> parseDouble(std::string_view text) { return ParseReal(firstNumber(text)); }

std::optional<int64_t> parseUnsigned(std::string_view text) {
  if (text.find_first_not_of("0123456789") != text.npos) return std::nullopt;
  return ParseInteger(text);
}

// An unclosed quote hides all that follows it, so splitList then returns the rest as one piece.
size_t findNextUnquote(std::string_view text, char wanted) {
  bool quoted = false;
  for (size_t at = 0; at < text.size(); ++at) {
    if (text[at] == '"') quoted = !quoted;
    if (text[at] == wanted && !quoted) return at;
  }
  return text.npos;
}

std::vector<std::string_view> splitList(std::string_view text) {
  std::vector<std::string_view> pieces;
  for (size_t end; (end = findNextUnquote(text, ',')) != text.npos; text.remove_prefix(end + 1)) {
    pieces.push_back(Trimmed(text.substr(0, end)));
  }
  // The last piece has no comma behind it. Empty text thus yields one empty piece, which
  // parseAttributes drops for want of a '='.
  pieces.push_back(Trimmed(text));
  return pieces;
}

std::vector<Attribute> parseAttributes(std::string_view line) {
  std::vector<Attribute> attributes;
  for (const std::string_view piece : splitList(tagValue(line))) {
    // The first '=' divides, so a value such as "key?id=7" keeps its own.
    const size_t equals = piece.find('=');
    if (equals == piece.npos) continue;
    const std::string key(Trimmed(piece.substr(0, equals)));
    attributes.push_back({key, LowerCase(key), std::string(Trimmed(piece.substr(equals + 1)))});
  }
  return attributes;
}

bool isQuotedString(std::string_view value) {
  // The length test stops a lone quote from counting as both the opening and the closing one.
  return value.size() >= 2 && value.front() == '"' && value.back() == '"';
}

std::string unquote(std::string_view value) {
  return std::string(isQuotedString(value) ? value.substr(1, value.size() - 2) : value);
}

}  // namespace m3u
