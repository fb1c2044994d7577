#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

// Bytes as text: Base64, percent-encoding and hexadecimal digits.
namespace xo::utils {

inline constexpr std::string_view base64_chars =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
inline constexpr std::string_view alphabet_ = base64_chars;

/// Padded, on one line.
std::string base64_encode(const unsigned char* data, unsigned len);
/// Stops at the first character outside the alphabet; needs no padding.
std::string base64_decode(const std::string& text);

/// With `line_breaks`, CR LF follows every 104 characters.
std::vector<char> base64encode(const std::vector<char>& data, bool line_breaks);
std::string base64encode(const std::string& data, bool line_breaks);
/// Skips characters outside the alphabet. Empty when the last group lacks its padding.
std::string base64decode(const std::string& text);
/// The same, and leaves the bytes at the start of `text` too.
std::string decode_base64(char* text);
/// The alphabet's character; "=" for 64 and 0 beyond.
int getbase64character(const char& index);

/// Leaves letters, digits, "-", "_" and, when asked, ".".
std::string urlencode(const std::string& text, const bool& keep_period);
/// A "%" without two hexadecimal digits stays as it is.
std::string urldecode(const std::string& text, bool plus_as_space);

/// In capitals.
std::string to_hex_string(const char* data, int len);
/// The number of bytes; -1 for an odd length, too little room or a character that is no digit.
int from_hex_string(std::string_view text, char* out, size_t out_len);
/// A null `text` counts as empty.
int from_hex_string(const char* text, char* out, size_t out_len);

}  // namespace xo::utils
