#pragma once

#include <cstdint>
#include <string>

namespace support {

// Bytes without a pattern, so that a piece in the wrong place shows. A seed always gives the same.
std::string noise(size_t size, uint32_t seed = 1);

}  // namespace support
