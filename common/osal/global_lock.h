#pragma once

// One read-write lock for the few values that all players of the process share.

void ZudGlobalReadLock();
void ZudGlobalWriteLock();
// Gives either back.
void ZudGlobalUnlock();
