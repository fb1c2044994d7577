#pragma once

#include <string>

#include "media/streams/input/media_input.h"

namespace streams {

// Opens one slice of `parent` and learns its streams. The result of each read of its bytes is left
// in the parent's side block.
int OpenSliceInput(AVFormatContext& parent, const std::string& url, size_t index,
                   FormatContextPtr* opened);

}  // namespace streams
