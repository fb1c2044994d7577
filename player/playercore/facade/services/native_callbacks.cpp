#include "player/playercore/facade/services/native_callbacks.h"

#include "player/playercore/support/log_manager.h"

namespace {
constexpr int kOrdinaryLine = 1;
constexpr int kPlayLogLine = 2;
}  // namespace

void MXCoreNativeLogCallback(int kind, const char* text) {
  if (!text || (kind != kOrdinaryLine && kind != kPlayLogLine)) return;
  MXLogManager::sharedInstance()->logWithBundle(kNativeCoreBundle, {}, MXLogManager::kRaw, text,
                                                kind == kPlayLogLine);
}

void MXCoreZlogCallback(const char* text) { MXCoreNativeLogCallback(kPlayLogLine, text); }

void MXCoreP2PSetCallback(const char*, const char*) {}
void MXCoreP2PGetCallback(const char*, const char*, char*, int) {}
