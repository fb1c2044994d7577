#pragma once

#include <cstdint>
#include <string>
#include <string_view>

// Wraps an HTTP URL of a segment for the network cache; any other comes back as it is. The duration
// is in microseconds, and is left out unless it is positive.
std::string EncodeMvsScheme(std::string_view url, int32_t sliceId, int32_t duration, int32_t p2p);

enum PcdnMode : int32_t { PCDN_START = 1, PCDN_SEEK = 2 };

// Tells the peer-assisted proxy why a URL of its own is asked for; others come back as they are.
std::string AddPcdnFlag(std::string_view url, int32_t mode);
