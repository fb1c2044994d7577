#pragma once

#include "common/osal/zud_types.h"

// An accurate seek takes what lies this far before and after its target, in ticks. Before it, that
// is no more than stamps lose by rounding: the film must not go on earlier than the viewer asked.
constexpr int64_t kMaxBeforeTarget = 5 * kTicksPerMs;
constexpr int64_t kMaxAfterTarget = 9 * kTicksPerSecond;
