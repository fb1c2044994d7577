#pragma once

#include <cinttypes>
#include <cstdint>

#include "common/osal/zud_log.h"

// To the framework's log and the application's sink, with secrets blanked. `handle` may be null.
[[gnu::format(printf, 3, 4)]] void DLLog(uint32_t level, const void* handle, const char* format,
                                         ...);

// The same behind the caller's function and line.
[[gnu::format(printf, 5, 6)]] void DLLogAt(uint32_t level, const void* handle, const char* function,
                                           int line, const char* format, ...);
#define DL_LOG_AT(level, handle, ...) DLLogAt(level, handle, __func__, __LINE__, __VA_ARGS__)
