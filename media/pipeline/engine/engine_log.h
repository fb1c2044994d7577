#pragma once

// How the sources of this folder log.

#include <cstdint>
#include <source_location>

#include "common/osal/zud_log.h"
#include "common/osal/zud_types.h"

constexpr const char* kEngineTag = "active_pb_engine";

// A step that is always logged, and that the player's owner sees too.
inline void LogStep(const char* text) { ZudLogReport(LOG_ALWAYS, kEngineTag, "%s", text); }

// Both log, and return the result.
inline int32_t FailStep(int32_t result, const char* text) {
  LogStep(text);
  return result;
}
inline int32_t Refuse(int32_t result, const char* reason) {
  ZudLogPrint(LOG_ERROR, kEngineTag, "%s", reason);
  return result;
}
