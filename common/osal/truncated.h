#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

// A cast toward zero that is defined for every value: the nearest that fits, and 0 for no number.
inline int32_t Truncated(double value) {
  if (std::isnan(value)) return 0;
  return static_cast<int32_t>(std::clamp<double>(value, INT32_MIN, INT32_MAX));
}
