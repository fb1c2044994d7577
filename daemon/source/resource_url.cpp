#include "daemon/source/resource_url.h"

#include <algorithm>

#include "common/xo/util/encodings.h"
#include "common/xo/util/text.h"
#include "daemon/task/task_codes.h"

namespace mxget {

std::vector<query_item> query_items(const std::string& url) {
  const size_t mark = url.find('?');
  std::vector<std::string> texts;
  if (mark != url.npos) xo::utils::split(url.substr(mark + 1), texts, "&");

  std::vector<query_item> items;
  for (const std::string& text : texts) {
    const size_t equals = text.find('=');
    items.push_back({text.substr(0, equals), equals == text.npos ? "" : text.substr(equals + 1)});
  }
  return items;
}

std::string resource_id(const std::string& url) {
  constexpr size_t kSchemeSize = std::string_view(mv_resource_protocol_scheme).size();
  const std::string rest = url.substr(std::min(kSchemeSize, url.size()));
  return rest.substr(0, rest.find('?'));
}

std::string query_value(std::string_view text) {
  std::string value;
  for (const char& c : text) {
    const bool fits = c > ' ' && c < 0x7F && c != '&' && c != '#';
    value += fits ? std::string(1, c) : "%" + xo::utils::to_hex_string(&c, 1);
  }
  return value;
}

}  // namespace mxget
