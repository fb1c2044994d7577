#pragma once

#include <algorithm>
#include <cstdint>

// The nearest value that fits 32 bits.
constexpr int32_t Saturated(int64_t value) {
  return static_cast<int32_t>(std::clamp<int64_t>(value, INT32_MIN, INT32_MAX));
}
