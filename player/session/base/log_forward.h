#pragma once

#include "common/osal/zud_log.h"

// The one way from all sessions and their core players to the application's log. Any thread.

// Null for none. The callback runs on the thread that logs and must not call a session.
void MXCoreSoftwarePlayerSetLogCallback(ZudLogCallback callback);
// Does nothing without a callback.
void MXCoreSoftwarePlayerLogForward(int level, const char* line);
