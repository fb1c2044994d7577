#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "common/osal/ascii_text.h"

// The numbers and attribute lists of playlist tags.
namespace m3u {

struct Attribute {
  std::string key;   // as written
  std::string name;  // the key in lower case
  std::string value;
};

// What follows the first ':'; empty without one.
std::string_view tagValue(std::string_view line);

// Blanks and a sign may lead; a ',' or the end must follow.
std::optional<int32_t> parseInt32(std::string_view text);
std::optional<double> parseDouble(std::string_view text);
// Digits only.
std::optional<int64_t> parseUnsigned(std::string_view text);

// The first `wanted` outside double quotes, or npos.
size_t findNextUnquote(std::string_view text, char wanted);
// The trimmed pieces between the commas outside double quotes.
std::vector<std::string_view> splitList(std::string_view text);
// Of a whole tag line. Pieces without '=' are left out.
std::vector<Attribute> parseAttributes(std::string_view line);

bool isQuotedString(std::string_view value);
// A value that is not quoted stays as it is.
std::string unquote(std::string_view value);

}  // namespace m3u
