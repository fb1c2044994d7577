#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// Numbers as files and peers write them. printf and strtod follow the locale that Qt sets, and a
// decimal comma breaks JSON and playlists; these never do.

// Like "%.*f".
std::string FixedText(double value, int decimals = 6);
// Like "%.*g".
std::string GeneralText(double value, int digits = 6);

// The whole text must be one decimal number that fits the type.
std::optional<int64_t> ParseInteger(std::string_view text);
std::optional<double> ParseReal(std::string_view text);

// Like atoll, atoi and atof: blanks, a sign, then as much as is a number; 0 when nothing is.
// An integer that does not fit becomes the nearest that does.
int64_t LeadingInteger(std::string_view text);
int32_t LeadingInt32(std::string_view text);
double LeadingReal(std::string_view text);
