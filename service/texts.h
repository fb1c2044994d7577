#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "common/films/name_text.h"

namespace Json {
class Value;
}

namespace service {

// 32 small hexadecimal digits.
std::string md5Text(std::string_view text);
// Positive, and the same for the same text in every run.
int32_t numberOf(std::string_view text);

std::string jsonText(const Json::Value& value);
// An empty object for a text that is no JSON object.
Json::Value jsonObject(const std::string& text);

// One line on standard error, without the control characters that a client may have sent.
void complain(std::string line);

}  // namespace service
