#include "service/interface.h"

#include <json/json.h>

#include <algorithm>

#include "common/osal/hex_text.h"

namespace service {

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

std::string percentEncoded(std::string_view text) { return PercentEncoded(text, "-_./"); }

std::map<std::string, std::string> parseQuery(std::string_view query) {
  std::map<std::string, std::string> values;
  while (!query.empty()) {
    const std::string_view item = query.substr(0, query.find('&'));
    const std::string_view name = item.substr(0, item.find('='));
    values[PercentDecoded(name)] =
        PercentDecoded(item.substr(std::min(name.size() + 1, item.size())));
    query.remove_prefix(std::min(item.size() + 1, query.size()));
  }
  return values;
}

}  // namespace service
