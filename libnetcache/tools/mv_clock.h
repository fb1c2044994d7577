#pragma once

#include <chrono>
#include <cstdint>

// Microseconds for intervals and time-outs. Always above 0, so that 0 can mean "not yet".
inline int64_t mv_steady_us() {
  using namespace std::chrono;
  return duration_cast<microseconds>(steady_clock::now().time_since_epoch()).count();
}

// Microseconds since 1970, for values that leave the cache.
inline int64_t mv_wall_us() {
  using namespace std::chrono;
  return duration_cast<microseconds>(system_clock::now().time_since_epoch()).count();
}

constexpr int64_t kUsPerMs = 1'000;
constexpr int64_t kUsPerSecond = 1'000'000;
