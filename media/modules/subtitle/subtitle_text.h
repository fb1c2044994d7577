#pragma once

#include <string>
#include <string_view>

// A whole subtitle file as FFmpeg's readers can take it: in UTF-8, and WebVTT without the blocks
// that would end their reading.
std::string ReadableSubtitleText(std::string_view file);
// Whether a file that begins so is a text, in whatever encoding. A playlist is none: it only names
// other files.
bool BeginsSubtitleText(std::string_view head);
