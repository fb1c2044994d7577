#pragma once

#include <string>
#include <vector>

#include "common/xo/util/json.h"
#include "daemon/net/buffer.h"

// Short ways through the services' answers. All take null for a node that is missing.
namespace mxget::json {

/// Null without a buffer, and for one that holds no JSON.
inline std::shared_ptr<cJSON> parse(const buffer_ptr& answer) {
  return answer ? npcommon::parseJson(std::string(answer->view())) : nullptr;
}

inline cJSON* member(const cJSON* object, const char* name) {
  return cJSON_GetObjectItem(object, name);
}

/// None unless it is an array.
inline std::vector<const cJSON*> elements(const cJSON* array) {
  std::vector<const cJSON*> all;
  if (!cJSON_IsArray(array)) return all;
  for (const cJSON* each = array->child; each; each = each->next) all.push_back(each);
  return all;
}

/// Empty unless the node is a text.
inline std::string text(const cJSON* node) { return cJSON_IsString(node) ? node->valuestring : ""; }

/// `otherwise` stands in for an empty text too.
inline std::string text(const cJSON* object, const char* name, const std::string& otherwise = "") {
  const std::string value = npcommon::get_cjson_item_string(object, name, "");
  return value.empty() ? otherwise : value;
}

inline int64_t integer(const cJSON* object, const char* name, int64_t otherwise = 0) {
  return npcommon::get_cjson_item_integer(object, name, otherwise);
}

inline std::string minified(const cJSON* node) {
  std::string printed;
  npcommon::json_tree_to_string(node, printed, false);
  return printed;
}

}  // namespace mxget::json
