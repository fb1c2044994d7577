#pragma once

#include <string_view>

// Whether a codec of a CODECS list, such as "avc1.64001f", is of the kind "audio" or "video".
// Codecs that are not known, HEVC among them, are of neither.
bool codecIsType(std::string_view codec, std::string_view kind);
