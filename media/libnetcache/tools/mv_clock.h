#pragma once

#include <cstdint>

#include "common/osal/clock_time.h"

// Microseconds for intervals and time-outs. Always above 0, so that 0 can mean "not yet".
inline int64_t mv_steady_us() { return SteadyUs(); }

// Microseconds since 1970, for values that leave the cache.
inline int64_t mv_wall_us() { return WallUs(); }

constexpr int64_t kUsPerMs = 1'000;
constexpr int64_t kUsPerSecond = 1'000'000;
