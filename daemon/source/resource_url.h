#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace mxget {

struct query_item {
  std::string key;
  std::string value;  // not decoded; empty without a "="
};

/// What follows the first "?", in its order.
std::vector<query_item> query_items(const std::string& url);
/// What stands between "mvseg://" or "pnseg://" and the query.
std::string resource_id(const std::string& url);

/// Percent-encodes only what would end a value or break a request: the services compare ids, keys
/// and tokens as they handed them out.
std::string query_value(std::string_view text);

}  // namespace mxget
