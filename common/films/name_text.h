#pragma once

#include <string>
#include <string_view>

namespace service {

bool isUtf8(std::string_view text);
// Bytes that are no UTF-8 are replaced: one of them would spoil a whole answer.
std::string validUtf8(const std::string& text);

// For comparing names of files: without case, and with accents written in one way.
std::string caseless(std::string_view text);

// For comparing names: without case, accents and punctuation, in all scripts, with one blank
// between words.
std::string folded(std::string_view text);

}  // namespace service
