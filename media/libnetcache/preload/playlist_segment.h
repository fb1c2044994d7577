#pragma once

#include <cstdint>
#include <string>

// The URL of the segment that plays at this second, or of the last one. Each segment counts with
// its whole seconds. Empty when the text is no playlist or has no segments.
std::string SegmentAt(const std::string& playlist, const std::string& playlistUrl, int32_t second);
