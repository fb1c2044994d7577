#include "common/xo/util/json.h"

#include <cerrno>
#include <climits>
#include <cmath>
#include <mutex>
#include <sstream>

#include "common/xo/util/text.h"

namespace npcommon {
namespace {

// cJSON's own integer ends at 32 bits.
long long WholePart(const cJSON* number) {
  constexpr double kLimit = 0x1p63;
  if (number->valuedouble >= kLimit) return LLONG_MAX;
  return number->valuedouble > -kLimit ? static_cast<long long>(number->valuedouble) : LLONG_MIN;
}

std::shared_ptr<cJSON> Own(cJSON* tree) {
  return tree ? std::shared_ptr<cJSON>(tree, cJSON_Delete) : nullptr;
}

}  // namespace

bool get_cjson_item_bool(const cJSON* object, const char* name, bool fallback) {
  const cJSON* const item = cJSON_GetObjectItem(object, name);
  if (cJSON_IsBool(item)) return cJSON_IsTrue(item);
  if (!cJSON_IsString(item)) return fallback;
  const std::string_view text = item->valuestring;
  return text == "true" || (text != "false" && fallback);
}

long long get_cjson_item_integer(const cJSON* object, const char* name, long long fallback) {
  const cJSON* const item = cJSON_GetObjectItem(object, name);
  if (cJSON_IsNumber(item)) return WholePart(item);
  return cJSON_IsString(item) ? xo::utils::from_string<long long>(item->valuestring) : fallback;
}

double get_cjson_item_double(const cJSON* object, const char* name, double fallback) {
  const cJSON* const item = cJSON_GetObjectItem(object, name);
  if (cJSON_IsNumber(item)) return item->valuedouble;
  return cJSON_IsString(item) ? xo::utils::from_string<double>(item->valuestring) : fallback;
}

std::string get_cjson_item_string(const cJSON* object, const char* name,
                                  const std::string& fallback) {
  const cJSON* const item = cJSON_GetObjectItem(object, name);
  if (cJSON_IsTrue(item)) return "1";
  if (cJSON_IsNumber(item)) return std::to_string(WholePart(item));
  return cJSON_IsString(item) ? item->valuestring : fallback;
}

cJSON* cjson_add_string_or_null_to_obj(cJSON* object, const char* name, const char* value) {
  if (object && name) {
    cJSON_AddItemToObject(object, name, value ? cJSON_CreateString(value) : cJSON_CreateNull());
  }
  return object;
}

int read_into_json_tree(const std::string& text, cJSON** out) {
  if (text.empty()) return -EINVAL;
  // Every parse writes the library's one record of the last error.
  static std::mutex parsing;
  const std::scoped_lock lock(parsing);
  *out = cJSON_Parse(text.c_str());
  return *out ? 0 : -EINVAL;
}

std::shared_ptr<cJSON> parseJson(const std::string& text) {
  cJSON* tree = nullptr;
  read_into_json_tree(text, &tree);
  return Own(tree);
}

std::shared_ptr<cJSON> createJsonObj() { return Own(cJSON_CreateObject()); }

int json_tree_to_string_stream(const cJSON* tree, std::ostringstream& out, bool formatted) {
  std::string text;
  const int result = json_tree_to_string(tree, text, formatted);
  out << text;
  return result;
}

int json_tree_to_string(const cJSON* tree, std::string& out, bool formatted) {
  const std::unique_ptr<char, decltype(&cJSON_free)> text(
      formatted ? cJSON_Print(tree) : cJSON_PrintUnformatted(tree), cJSON_free);
  if (!text) return -EINVAL;
  out = text.get();
  return 0;
}

double my_rint(double value) { return std::round(value); }

}  // namespace npcommon
