/*
 * Splits the head of an SSDP or HTTP message into a start line and a map of headers.
 * MessageHead::parse cuts line after line off the front of its view, and consistsOfTokens walks
 * each with FirstToken; a line that doesn't split into tokens refuses the whole head. The blank
 * line or the end of the text finishes the job.
 */
#include "multiscreen/upnp/message_head.h"

#include <algorithm>

#include "common/osal/ascii_text.h"
#include "multiscreen/upnp/settings.h"

namespace upnp {
namespace {

bool isOneOf(std::string_view set, char c) { return set.find(c) != set.npos; }
bool isHighByte(char c) { return static_cast<unsigned char>(c) > 126; }
bool isWordCharacter(char c) {
  return c > ' ' && !isHighByte(c) && !isOneOf("()<>@,;:\\\"/[]?={}", c);
}

bool consistsOfTokens(std::string_view line, bool wide) {
  while (!line.empty()) {
    // Each token holds at least one character, so the loop comes to an end.
    const auto token = FirstToken(line, wide);
    if (!token) return false;
    line.remove_prefix(token->size());
  }
  return true;
}

std::string_view takeLine(std::string_view& text) {
  const std::string_view line = text.substr(0, text.find('\n'));
  // The last line may lack its '\n'; then size + 1 would pass the end, hence the minimum.
  text.remove_prefix(std::min(line.size() + 1, text.size()));
  return Trimmed(line);
}

}  // namespace

std::optional<std::string_view> FirstToken(std::string_view line, bool wide) {
  if (line.empty() || (isHighByte(line[0]) && !wide)) return std::nullopt;
  if (line[0] == '"') {
    const size_t close = line.find('"', 1);
    // An unclosed quote is a token by itself, and the characters after it are checked as usual.
    return line.substr(0, close == line.npos ? 1 : close + 1);
  }
  if (!isWordCharacter(line[0]) && !isHighByte(line[0])) return line.substr(0, 1);

  const auto end = std::ranges::find_if_not(line, [wide](char c) {
    return isWordCharacter(c) || (wide && (isHighByte(c) || isOneOf("()@{}", c)));
  });
  return std::string_view(line.begin(), end);
}

std::optional<MessageHead> MessageHead::parse(std::string_view text) {
  const bool wide = SettingsInForce().is_support_chinese;
  MessageHead head{std::string(takeLine(text)), {}};
  if (head.startLine.empty() || !consistsOfTokens(head.startLine, wide)) return std::nullopt;

  for (std::string_view line; !(line = takeLine(text)).empty();) {
    if (!consistsOfTokens(line, wide)) return std::nullopt;
    const size_t colon = line.find(':');
    if (colon == line.npos) continue;
    // emplace keeps the first of two headers with the same name.
    head.headers.emplace(LowerCase(Trimmed(line.substr(0, colon))),
                         Trimmed(line.substr(colon + 1)));
  }
  return head;
}

std::string MessageHead::header(const std::string& lowerCaseName) const {
  const auto found = headers.find(lowerCaseName);
  return found == headers.end() ? "" : found->second;
}

}  // namespace upnp
