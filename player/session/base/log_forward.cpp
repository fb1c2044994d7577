/*
 * Holds one log callback for the whole process and passes each forwarded line to it.
 */
#include "player/session/base/log_forward.h"

#include <atomic>

namespace {
std::atomic<ZudLogCallback> gCallback = nullptr;
}

void MXCoreSoftwarePlayerSetLogCallback(ZudLogCallback callback) { gCallback = callback; }

void MXCoreSoftwarePlayerLogForward(int level, const char* line) {
  // Loaded once, so the pointer tested is the pointer called even if another thread clears it.
  if (const ZudLogCallback callback = gCallback) callback(level, line);
}
