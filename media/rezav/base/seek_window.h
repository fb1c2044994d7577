#pragma once

#include "common/osal/zud_types.h"

// An accurate seek takes what lies this far before and after its target, in ticks.
constexpr int64_t kMaxBeforeTarget = 300 * kTicksPerMs;
constexpr int64_t kMaxAfterTarget = 9 * kTicksPerSecond;
