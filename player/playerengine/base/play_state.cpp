/*
 * Each setter stores the value before it emits, so receivers read the new state. Setting the same
 * value again emits nothing.
 */
#include "player/playerengine/base/play_state.h"

void MXEnginePlayState::setIsLoading(bool loading) {
  if (std::exchange(mIsLoading, loading) != loading) emit isLoadingChanged(loading);
}

void MXEnginePlayState::setIsSeeking(bool seeking) {
  if (std::exchange(mIsSeeking, seeking) != seeking) emit isSeekingChanged(seeking);
}

void MXEnginePlayState::setIsPausing(bool pausing) {
  if (std::exchange(mIsPausing, pausing) != pausing) emit isPausingChanged(pausing);
}
