#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace dlna {

// What was put in is not searched again. Nothing happens for an empty `from`.
void ReplaceAll(std::string& text, std::string_view from, std::string_view to);

// Appends the pieces between any of the delimiters, empty ones too.
void SplitText(std::string_view text, std::string_view delimiters, std::vector<std::string>& out);

// "H:MM:SS"; the first piece always counts hours. -1 for the empty text and "NOT_IMPLEMENTED".
int32_t TimeTextToSeconds(std::string_view text);

}  // namespace dlna
