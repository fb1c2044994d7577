#pragma once

#include "common/osal/zud_log.h"

// Secret values in a playlist's URLs are blanked.
[[gnu::format(printf, 2, 3)]] void M3ULog(uint32_t level, const char* format, ...);
