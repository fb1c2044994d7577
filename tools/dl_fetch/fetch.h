#pragma once

#include <cstdint>
#include <cstdio>
#include <string>

// Writes what the download library delivers for `url` to `file`, and gives its result.
// With `breakEvery`, an RTMP stream is broken off and resumed after that many packets.
int32_t Fetch(const std::string& url, FILE* file, int64_t breakEvery);
