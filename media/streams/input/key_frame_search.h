#pragma once

#include <cstdint>

struct AVFormatContext;

// The time stamp to seek backward to, so that the pictures of `stream` begin with the last key
// frame before `target`. Most demuxers see to that themselves; in the others it is searched for,
// which moves their place of reading. Microseconds.
int64_t DecodableSeekTime(AVFormatContext* source, int32_t stream, int64_t target);
