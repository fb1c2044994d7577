#pragma once

#include <cjson/cJSON.h>

#include <iosfwd>
#include <memory>
#include <string>

namespace npcommon {

// Members are found whatever their case. A missing object, name or member and one of an unusable
// type give the fallback. Numbers and booleans may come as text; a text that is no number gives 0.
bool get_cjson_item_bool(const cJSON* object, const char* name, bool fallback);
long long get_cjson_item_integer(const cJSON* object, const char* name, long long fallback);
double get_cjson_item_double(const cJSON* object, const char* name, double fallback);
/// A number gives its whole part, true gives "1", false the fallback.
std::string get_cjson_item_string(const cJSON* object, const char* name,
                                  const std::string& fallback);

/// Returns the object.
cJSON* cjson_add_string_or_null_to_obj(cJSON* object, const char* name, const char* value);

/// 0 or -22. The caller owns the tree; an empty text leaves `out` alone.
int read_into_json_tree(const std::string& text, cJSON** out);
/// Empty when the text is no JSON.
std::shared_ptr<cJSON> parseJson(const std::string& text);
std::shared_ptr<cJSON> createJsonObj();

/// 0 or -22. The stream is appended to, the string replaced.
int json_tree_to_string_stream(const cJSON* tree, std::ostringstream& out, bool formatted);
int json_tree_to_string(const cJSON* tree, std::string& out, bool formatted);

/// Rounds halves away from zero.
double my_rint(double value);

}  // namespace npcommon
