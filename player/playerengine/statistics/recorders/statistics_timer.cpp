/*
 * Adds up the stretches for which a stopwatch ran: running 2 s, pausing 5 s and running 1 s gives
 * 3. The wall clock supplies only the time of the start.
 */
#include "player/playerengine/statistics/recorders/statistics_timer.h"

void TimerInternal::start() {
  if (mState == State::kPaused) return;
  mState = State::kRunning;
  mBegin = WallUs() / 1e6;
  mStretchStartUs = now();
  mEarlierStretches = 0;
}

void TimerInternal::pause() {
  if (mState != State::kRunning) return;
  // Comes before the state changes, since currentDuration counts the present stretch only while
  // kRunning.
  mEarlierStretches = currentDuration();
  mState = State::kPaused;
}

void TimerInternal::resume() {
  if (mState != State::kPaused) return;
  mStretchStartUs = now();
  mState = State::kRunning;
}

double TimerInternal::duration() {
  const double total = currentDuration();
  mState = State::kIdle;
  return total;
}

double TimerInternal::currentDuration() const {
  if (mState == State::kIdle) return 0;
  return mEarlierStretches + (mState == State::kRunning ? (now() - mStretchStartUs) / 1e6 : 0);
}

TimerInternal& MXEngineStatisticsTimer::p_timerOfType(uint64_t type) {
  const std::scoped_lock lock(mLock);
  // The lock covers the lookup alone; references into a std::map stay valid when other types are
  // added.
  return timerCatalog[type];
}
