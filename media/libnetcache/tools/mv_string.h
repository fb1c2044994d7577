#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "common/osal/ascii_text.h"

// Texts as bytes: no locale has a say.

constexpr char mv_char_to_lower(char c) { return LowerCase(c); }
inline std::string mv_string_to_lower(std::string_view text) { return LowerCase(text); }

std::string_view mv_string_trim_left(std::string_view text);
// Never removes the first character.
std::string_view mv_string_trim_right(std::string_view text);

// Whether `text` begins with what `prefix` holds from `from` on.
bool mv_string_starts_with(std::string_view text, std::string_view prefix, size_t from = 0);

inline std::string mv_int_to_string(int32_t value) { return std::to_string(value); }
// The decimal digits that the text begins with, without blanks or a sign. Nothing when it has none.
std::optional<int64_t> mv_leading_digits(std::string_view text);

// What follows the last '-', without leading zeros; empty without a '-'.
std::string_view mv_name_after_last_dash(std::string_view name);
