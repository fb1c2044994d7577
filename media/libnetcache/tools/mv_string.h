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

// The same, where characters match too whose codes differ by 32, as those of a letter's cases do.
bool mv_string_starts_with_nocase(std::string_view text, std::string_view prefix, size_t from = 0);

// Without regard to the case of ASCII letters: the difference of the first bytes that differ, else
// that of the lengths. The second looks at `count` bytes at most.
int32_t mv_string_casecmp(std::string_view a, std::string_view b);
int32_t mv_string_ncasecmp(std::string_view a, std::string_view b, size_t count);
// Where `part` first stands in the text, with something behind it; -1 when it doesn't.
int64_t mv_string_find_nocase(std::string_view text, std::string_view part);

// The next run of characters that are no delimiters, from `from` on, and where it begins. -1, with
// an empty token, when there is none.
int64_t mv_string_next_token(std::string_view text, std::string_view delimiters, std::string* token,
                             size_t from = 0);
// `rest` may be null. It gets what follows the prefix, and stays as it is without the prefix.
bool mv_strstart(const char* text, const char* prefix, const char** rest);

inline std::string mv_int_to_string(int32_t value) { return std::to_string(value); }
// The decimal digits that the text begins with, without blanks or a sign. Nothing when it has none.
std::optional<int64_t> mv_leading_digits(std::string_view text);

// What follows the last '-', without leading zeros; empty without a '-'.
std::string_view mv_name_after_last_dash(std::string_view name);
