#pragma once

#include <chrono>
#include <cstdint>

// The clocks as plain numbers, for records and interfaces that hold no time points.

// For intervals and time-outs.
inline int64_t SteadyUs() {
  return std::chrono::steady_clock::now().time_since_epoch() / std::chrono::microseconds(1);
}
inline int64_t SteadyMs() { return SteadyUs() / 1000; }

// Since 1970, for what people or servers read.
inline int64_t WallUs() {
  return std::chrono::system_clock::now().time_since_epoch() / std::chrono::microseconds(1);
}
inline int64_t WallMs() { return WallUs() / 1000; }
