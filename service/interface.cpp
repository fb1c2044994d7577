#include "service/interface.h"

#include <json/json.h>

#include <algorithm>
#include <charconv>

namespace service {
namespace {

bool isUnreserved(char c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '-' ||
         c == '_' || c == '.' || c == '/';
}

}  // namespace

std::string Question::parameter(const std::string& name) const {
  const auto found = query.find(name);
  return found == query.end() ? "" : found->second;
}

Answer jsonAnswer(const Json::Value& value) {
  Json::StreamWriterBuilder style;
  style["indentation"] = "";
  style["emitUTF8"] = true;
  style["precision"] = 12;
  return {.headers = {"Content-Type: application/json"}, .body = Json::writeString(style, value)};
}

std::string percentEncoded(std::string_view text) {
  constexpr char kDigits[] = "0123456789ABCDEF";
  std::string encoded;
  for (const char c : text) {
    if (isUnreserved(c)) {
      encoded += c;
    } else {
      encoded += {'%', kDigits[c >> 4 & 0x0F], kDigits[c & 0x0F]};
    }
  }
  return encoded;
}

std::string percentDecoded(std::string_view text) {
  std::string decoded;
  while (!text.empty()) {
    unsigned char byte = 0;
    const bool escape =
        text.size() >= 3 && text[0] == '%' &&
        std::from_chars(text.data() + 1, text.data() + 3, byte, 16).ptr == text.data() + 3;
    decoded += escape ? static_cast<char>(byte) : text[0];
    text.remove_prefix(escape ? 3 : 1);
  }
  return decoded;
}

std::map<std::string, std::string> parseQuery(std::string_view query) {
  std::map<std::string, std::string> values;
  while (!query.empty()) {
    const std::string_view item = query.substr(0, query.find('&'));
    const std::string_view name = item.substr(0, item.find('='));
    values[percentDecoded(name)] =
        percentDecoded(item.substr(std::min(name.size() + 1, item.size())));
    query.remove_prefix(std::min(item.size() + 1, query.size()));
  }
  return values;
}

}  // namespace service
