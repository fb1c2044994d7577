#pragma once

#include <optional>
#include <string>
#include <string_view>

// Two capital digits for each byte.
std::string HexText(std::string_view bytes);
// The byte that the first two characters spell, in either case.
std::optional<char> HexByte(std::string_view text);

// ASCII letters, digits and the `kept` characters stay; any other byte becomes "%XX".
std::string PercentEncoded(std::string_view text, std::string_view kept);
// A "%" without two digits stays as it is, and so does a "+".
std::string PercentDecoded(std::string_view text);
