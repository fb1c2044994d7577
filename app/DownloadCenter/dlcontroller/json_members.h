#pragma once

#include "common/xo/util/json.h"
#include "common/xo/util/text.h"

// How the client reads and writes the members of lines and of its store. A number may come as a
// text; what is missing or malformed reads as empty, or as 0.
namespace xo::svc::dlcontroller {

inline std::string textOf(const cJSON* object, const char* name) {
  return npcommon::get_cjson_item_string(object, name, "");
}

template <class Number = int32_t>
Number numberOf(const cJSON* object, const char* name) {
  return utils::from_string<Number>(textOf(object, name));
}

inline void addText(cJSON* object, const char* name, const std::string& text) {
  cJSON_AddStringToObject(object, name, text.c_str());
}

// A JSON number would not hold all 64 bits.
inline void addText(cJSON* object, const char* name, int64_t number) {
  addText(object, name, std::to_string(number));
}

inline cJSON* appendObject(cJSON* array) {
  cJSON* const object = cJSON_CreateObject();
  cJSON_AddItemToArray(array, object);
  return object;
}

}  // namespace xo::svc::dlcontroller
