// Start, pause, stop, reset and release.

#include "common/osal/clock_time.h"
#include "media/libnetcache/api/mvcache.h"
#include "player/corvaplayer/instance/corva_player_interface.h"
#include "player/corvaplayer/instance/report_codes.h"

namespace {
// A command for a locked thread counts as done.
int32_t ResultOfCommand(int32_t reply) {
  return reply == ME_OK || reply == ME_TIMEOUT ? PLAYER_OK : PLAYER_UNKNOWN_ERROR;
}
}  // namespace

int32_t CorvaPlayerInterface::start() {
  log().trace("Begin start");
  const std::scoped_lock lock(mLock);
  if (state() == INSTANCE_STARTED) {
    log().trace("Already started!");
    // The instance can count as started while its engine does not play. handleStart() goes by the
    // engine's own state, and returns early when that is playing already.
    if (engine()) handleStart();
    return PLAYER_OK;
  }
  if (!hasEngineIn(kPlayable)) {
    log().traceError("start called in state %d", state());
    return PLAYER_INVALID_OPERATION;
  }
  notify(MEDIA_EVENT_INFO_EXTEND, TYPE_MSG_ZPLAYER_UP, corvaplayer::kInfoStartAccepted);
  // Handed over at each start, because setLooping() merely stores the wish when there is no
  // engine.
  engine()->SetLoopTimes(mbLooping ? kLoopCount : 0);
  mCurrentState = INSTANCE_STARTED;  // first, for the end may be reported before the answer
  const int32_t result = handleStart();
  if (result == PLAYER_OK) return PLAYER_OK;
  mCurrentState = INSTANCE_ERROR;
  notify(MEDIA_EVENT_INFO_EXTEND, TYPE_MSG_ZPLAYER_UP, corvaplayer::kInfoStartFailed);
  return result;
}

int32_t CorvaPlayerInterface::handleStart() {
  log().trace("handleStart");
  mStartCallTime = WallUs();
  int32_t reply = ME_OK;
  // The engine's state picks the command, as the instance's already says started by now. A
  // prepared engine is started, a paused one resumed and a completed one begun again.
  switch (engineState()) {
    case EPB_STATE_PREPARED:
      mFirstStartTime = WallMs();
      reply = CallController(kCmdStart);
      break;
    case EPB_STATE_STARTED:
      return PLAYER_OK;
    case EPB_STATE_PAUSED:
      reply = resume();
      break;
    case EPB_STATE_COMPLETED:
      log().trace("Restart a completed file");
      // Goes straight to the engine, without the command thread and its time-out. The position is
      // kept in milliseconds and converted to ticks here.
      reply = engine()->StartPlay(mBeginPosition * kTicksPerMs);  // it adds the start position
      break;
    default:
      log().trace("Start in unexpected state!");
      return PLAYER_INVALID_OPERATION;
  }
  log().trace("handleStart, err:%d", reply);
  // A loop or the end of the stream may have come between the question and the command.
  if (reply == ME_WRONG_STATE && (engineState() & (EPB_STATE_STARTED | EPB_STATE_COMPLETED)))
    return PLAYER_OK;
  return ResultOfCommand(reply);
}

int32_t CorvaPlayerInterface::resume() {
  log().trace("ResumePlay");
  const int32_t reply = CallController(kCmdResume);
  if (reply != ME_OK || mPauseStartTime <= 0) return reply;
  // A pause begun at 10000 and ended at 12500 adds 2500 to both sums. The exchange sets the mark
  // back to 0, so the same pause is not counted again.
  const int64_t paused = WallMs() - mPauseStartTime.exchange(0);
  mPausedSinceSeek += paused;
  mPausedTotal += paused;
  return ME_OK;
}

int32_t CorvaPlayerInterface::pause() {
  log().trace("Begin pause, mCurrentState(%d).", state());
  const std::scoped_lock lock(mLock);
  // Pausing twice, or after the end, succeeds without a question to the engine.
  if (state() & (INSTANCE_PAUSED | INSTANCE_PLAYBACK_COMPLETE)) return PLAYER_OK;
  if (!hasEngineIn(INSTANCE_STARTED)) {
    log().traceError("pause called in state %d", state());
    return PLAYER_INVALID_OPERATION;
  }
  const int32_t result = handlePause();
  // The state stays as it is here: the engine is at an end or between two rounds, and its own
  // event decides what comes next.
  if (result == PLAYER_NOT_FOUND) return PLAYER_INVALID_OPERATION;
  // An event that came meanwhile has the last word.
  InstanceState before = INSTANCE_STARTED;
  mCurrentState.compare_exchange_strong(before,
                                        result == PLAYER_OK ? INSTANCE_PAUSED : INSTANCE_ERROR);
  return result;
}

// PLAYER_NOT_FOUND when nothing plays just now: at the end, or between two loops.
int32_t CorvaPlayerInterface::handlePause() {
  log().trace("handlePause");
  const EngineState now = engineState();
  if (now == EPB_STATE_PAUSED) return PLAYER_OK;
  if (now != EPB_STATE_STARTED) {
    log().trace("Pause in unexpected state !");
    return now == EPB_STATE_COMPLETED ? PLAYER_NOT_FOUND : PLAYER_INVALID_OPERATION;
  }
  // A paused instance answers the position last asked for, which may be from long ago.
  int64_t position = 0;
  // The value is not used here; the call is made so that the remembered position is a fresh one.
  getCurrentPosition(&position);
  log().trace("HandlePause:PausePlay");
  const int32_t reply = CallController(kCmdPause);
  log().trace("handlePause, err:%d", reply);
  // The engine may have reached its end after its state was read above, so the refusal is treated
  // like a completed state.
  if (reply == ME_WRONG_STATE) return PLAYER_NOT_FOUND;
  // A pause that timed out is also reported as ME_OK, but when it takes effect is unknown. Without
  // a mark, resume() adds nothing to the sums.
  if (reply == ME_OK && !mbEngineThreadLocked) mPauseStartTime = WallMs();
  return ResultOfCommand(reply);
}

int32_t CorvaPlayerInterface::stop() {
  log().trace("Begin stop");
  const std::scoped_lock lock(mLock);
  if (state() == INSTANCE_STOPPED) return PLAYER_OK;
  // INSTANCE_ERROR is 0 and matches no mask, so an instance in error that still has its engine can
  // be stopped.
  if (!engine() || state() & (INSTANCE_IDLE | INSTANCE_INITIALIZED)) {
    log().traceError("stop called in state %d", state());
    return PLAYER_INVALID_OPERATION;
  }
  const int32_t result = handleStop();
  mCurrentState = result == PLAYER_OK ? INSTANCE_STOPPED : INSTANCE_ERROR;
  return result;
}

int32_t CorvaPlayerInterface::handleStop() {
  log().trace("handleStop");
  // Done before the engine is stopped: it sets mbReleased, and with that what the engine reports
  // during the stop no longer changes the state.
  clearPlaybackInfo();
  if (engineState() == EPB_STATE_IDLE) {
    log().traceError("not need stop");
    return PLAYER_OK;
  }
  const int32_t reply = stopEngine();
  log().trace("handleStop, err:%d", reply);
  return ResultOfCommand(reply);
}

int32_t CorvaPlayerInterface::reset() {
  log().trace("Begin reset");
  const std::scoped_lock lock(mLock);
  if (state() == INSTANCE_IDLE) return PLAYER_OK;
  clearPlaybackInfo();  // first, so that a seek that waits on the command thread gives up
  if (!engine()) return PLAYER_OK;
  const int32_t result = handleReset();
  if (result != PLAYER_OK) log().traceError("reset failed with return code (%d)", result);
  // INSTANCE_IDLE is set after the engine has gone, because in that state track() accepts new
  // states even while mbReleased is set.
  mCurrentState = result == PLAYER_OK ? INSTANCE_IDLE : INSTANCE_ERROR;
  return result;
}

// Reports success whatever the engine answers to the stop, as the engine is deleted in either
// case.
int32_t CorvaPlayerInterface::handleReset() {
  log().trace("handleReset");
  stopAndDeleteEngine();
  log().trace("handleReset done.");
  return PLAYER_OK;
}

int32_t CorvaPlayerInterface::release() {
  log().trace("Begin release");
  const std::scoped_lock lock(mLock);
  clearPlaybackInfo();
  // reset() leaves these two in place, so a surface and an audio output outlast a reset but not a
  // release.
  mRenderSettings.renderSurface = mRenderSettings.audioOutput = nullptr;
  // The state is not changed by a release; with the engine gone, hasEngineIn() fails for every
  // state.
  stopAndDeleteEngine();
  mvcache_config_by_player_id(mListenerId, MV_SET_CLEAR_COUNTERS, nullptr);
  log().trace("release done.");
  return PLAYER_OK;
}

bool CorvaPlayerInterface::isPlaying() {
  const std::scoped_lock lock(mLock);
  if (!engine()) {
    log().verbose("isPlaying: no active player");
    return false;
  }
  // During a seek the instance's own state answers, so that what the engine passes through
  // meanwhile does not show. Otherwise the engine is asked.
  return mbSeeking ? state() == INSTANCE_STARTED : engineState() == EPB_STATE_STARTED;
}

int32_t CorvaPlayerInterface::setLooping(bool on) {
  const std::scoped_lock lock(mLock);
  mbLooping = on;
  // Looping is a large but finite count, 10000 rounds. Without an engine the call still succeeds,
  // and start() passes the stored wish on.
  return engine() ? engine()->SetLoopTimes(on ? kLoopCount : 0) : PLAYER_OK;
}

bool CorvaPlayerInterface::isLooping() {
  const std::scoped_lock lock(mLock);
  if (!engine()) log().verbose("isLooping: no active player");
  // False without an engine, even when looping has been asked for.
  return engine() && mbLooping;
}
