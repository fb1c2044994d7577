/*
 * Implements the setters that adjust a group before storing it, and the read that resets its flag.
 */
#include "media/rezav/config/tuning_groups.h"

#include <utility>

int32_t TuningGroups::SetMultiDownloadConfig(MultiDownloadConfig group) {
  group.valid = true;
  return Store(mMultiDownload, group);
}

int32_t TuningGroups::SetZeruvidValue8(ZeruvidValue8 group) {
  group.highestGearControl = AString(group.highestGearControl, 0, ZeruvidValue8::kMaxControlLength);
  return Store(mZeruvid8, group);
}

bool TuningGroups::TakeForcePlay() {
  const std::scoped_lock lock(mLock);
  // Reading and clearing under one lock serves a single caller.
  return std::exchange(mbForcePlay, false);
}
