#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>

namespace upnp {

// The token that a line of an SSDP or HTTP head starts with: a word, a quoted text, or one
// separator or control character. None at a byte above 126, unless `wide` lets words hold those.
std::optional<std::string_view> FirstToken(std::string_view line, bool wide);

// The start line and the headers of an SSDP message, an HTTP request or an HTTP answer.
struct MessageHead {
  std::string startLine;
  std::map<std::string, std::string> headers;  // names in lower case, values trimmed

  // Reads up to the blank line. Follows the setting is_support_chinese.
  static std::optional<MessageHead> parse(std::string_view text);

  // Empty when the header is missing.
  std::string header(const std::string& lowerCaseName) const;
};

}  // namespace upnp
