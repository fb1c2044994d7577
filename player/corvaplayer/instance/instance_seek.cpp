// Seeks, from the request through the command thread to the completion; and the position.

#include "common/osal/clock_time.h"
#include "common/osal/saturated.h"
#include "media/libnetcache/api/mvcache.h"
#include "media/pipeline/engine/message_items.h"
#include "player/corvaplayer/instance/corva_player_interface.h"

using namespace std::chrono_literals;

namespace {
constexpr int32_t kThreadLocked = -35;
// A seek that has run for so long is overtaken by the next request.
constexpr int64_t kOvertakeAfterMs = 501;
// With these two, runSeekStep() tries at most 10 s / 50 ms = 200 times. Only the sleeps are
// counted, not the time that the tries take.
constexpr auto kReadyPoll = 50ms;
constexpr auto kReadyTimeout = 10s;
constexpr int64_t kPositionLogIntervalUs = 8'000'000;

// For all instances together.
bool IsPositionLogDue() {
  static std::atomic<int64_t> lastUs{0};
  const int64_t now = SteadyUs();
  if (lastUs != 0 && now - lastUs < kPositionLogIntervalUs) return false;
  lastUs = now;
  return true;
}
}  // namespace

// Clamps the request to the stream, stores it in mCurrentPosition, and then either hands it on
// through handleSeek() or leaves it for resolveSeek() to pick up when the running seek completes.
// mLock is held throughout, and getDuration() takes it again, so it has to stay a recursive mutex.
int32_t CorvaPlayerInterface::seekTo(int32_t msec) {
  const std::scoped_lock lock(mLock);
  log().trace("Begin seekTo(%d)", msec);
  if (!hasEngineIn(kPlayable)) {
    log().traceError("Attempt to perform seekTo in wrong state: mCurrentState=%u", state());
    return PLAYER_INVALID_OPERATION;
  }
  if (msec < 0) {
    log().trace("Attempt to seek to invalid position: %d", msec);
    msec = 0;
  }
  int64_t duration = 0;
  if (const int32_t error = getDuration(&duration)) {
    log().trace("Stream has no duration and is therefore not seekable.");
    return error;
  }
  if (duration < msec) {
    log().trace("Attempt to seek to past end of file: request = %d, durationMs = %ld", msec,
                duration);
    // With a duration of 60000, a request for 75000 becomes 60000. A duration of 0 sets no limit,
    // and the request stays as it is.
    if (duration > 0) msec = static_cast<int32_t>(duration);
  }
  bool seekable = false;
  if (isSourceSeekable(&seekable) != PLAYER_OK)
    log().trace("error when get seekable param, please check it.");

  std::unique_lock seekLock(mSeekLock);
  const int64_t previous = mCurrentPosition.exchange(msec);
  const bool running = mSeekPosition >= 0;
  // A request waits while the running seek is younger than 501 ms: after 300 ms it is queued,
  // after 501 it goes out at once. If the source isn't seekable, or couldn't be asked, it waits
  // whatever the age.
  const bool waits = running && (!seekable || SteadyMs() - mLastSeekSteadyMs < kOvertakeAfterMs);
  if (!waits) markSeekHandedOn();
  // Unlocked before handleSeek(), which may report a completion straight away; resolveSeek() and
  // abandonSeek() take this lock themselves.
  seekLock.unlock();
  if (waits) {
    log().trace("Seek in progress - queue up seekTo[%d]", msec);
    return PLAYER_OK;
  }

  const int32_t result = handleSeek(msec, true);
  if (result == PLAYER_OK) return PLAYER_OK;
  log().traceError("Seek error ,state:%d", result);
  abandonSeek(previous);
  return running ? result : PLAYER_OK;
}

// Under mSeekLock. An overtaking seek becomes the running one, so that no target is sought twice.
void CorvaPlayerInterface::markSeekHandedOn() {
  mSeekPosition = mCurrentPosition.load();
  mbSeeking = true;
  mLastSeekTime = WallMs();
  mStartCallTime = WallUs();
  mLastSeekSteadyMs = SteadyMs();
  mPausedSinceSeek = 0;
}

// seekTo() passes the request it replaced, to be put back; resolveSeek() passes none, and
// mCurrentPosition stays. With mbSeeking cleared, getCurrentPosition() stops answering with the
// target.
void CorvaPlayerInterface::abandonSeek(std::optional<int64_t> previousRequest) {
  const std::scoped_lock seekLock(mSeekLock);
  if (previousRequest) mCurrentPosition = *previousRequest;
  mSeekPosition = -1;
  mbSeeking = false;
}

// Compares the target handed on, mSeekPosition, with the newest request, mCurrentPosition. If 1000
// runs while 5000 and then 9000 are queued, its completion sends 9000, and 5000 is never sought. A
// repeated request for 1000 isn't sent again.
void CorvaPlayerInterface::resolveSeek(int32_t reached) {
  // The end of the stream may have overtaken the seek in the engine's queue.
  if (engineState() == EPB_STATE_COMPLETED) mBeginPosition = reached;

  std::unique_lock seekLock(mSeekLock);
  const int64_t target = mCurrentPosition;
  const bool requestWaits = mSeekPosition >= 0 && mSeekPosition != target;
  if (requestWaits) {
    markSeekHandedOn();
  } else {
    mSeekPosition = -1;
    // An overtaken seek may complete first. If 1000 was overtaken by 9000, its completion leaves
    // mbSeeking set, and getCurrentPosition() goes on showing 9000 until a completion reports
    // 9000.
    if (reached == target) mbSeeking = false;
  }
  seekLock.unlock();

  log().verbose("Received seek complete ext1:%d, mCurrentPosition:%ld", reached, target);
  if (!requestWaits) {
    log().verbose(reached == target ? "All seeks complete - return to regularly scheduled program"
                                    : "Engine have another seek cmd to do.");
    return;
  }
  log().verbose("Executing queued seekTo(%ld)", target);
  // No probe: this may be the very thread that has to answer it.
  if (!hasEngineIn(kPlayable) || handleSeek(target, false) != PLAYER_OK) abandonSeek();
}

// Success means that the command is queued, or that the stream had ended and the completion is
// already reported. The engine itself is moved only later, by runSeekStep().
int32_t CorvaPlayerInterface::handleSeek(int64_t msec, bool mayProbe) {
  log().trace("handleSeek , time %ld ms", msec);
  if (mayProbe && mbEngineThreadLocked) {
    if (!probe()) return kThreadLocked;
    log().trace("Probe success, set mbEngineThreadLocked to false.");
  }
  if (!engine()) return PLAYER_UNKNOWN_ERROR;
  if (engineState() == EPB_STATE_COMPLETED) {
    seekAfterEnd(msec);
    return PLAYER_OK;
  }
  mLastHistoryPosition = msec;
  const int32_t initialSpeed = -1;
  mvcache_config_by_player_id(mListenerId, MV_SET_LIMIT_SPEED, &initialSpeed);

  SCmd seek(kCmdSeek);
  // startOffset() is what separates the caller's time from the engine's. With an offset of 2000, a
  // seek to 5000 is posted as 7000; both are milliseconds until trySeek() turns them into ticks.
  seek.param.setInt64("position", msec + startOffset());
  const bool waitedBefore = mbWaiPtsFlag.exchange(true);  // the begin that clears it may be quick
  const int32_t posted = PostCmd(std::move(seek));
  log().trace("handleSeek");
  if (posted == ME_OK) return PLAYER_OK;
  mbWaiPtsFlag = waitedBefore;
  log().traceError("Seek to %ld ms fail", msec);
  return PLAYER_UNKNOWN_ERROR;
}

// The next start begins there.
void CorvaPlayerInterface::seekAfterEnd(int64_t msec) {
  mBeginPosition = mLastHistoryPosition = msec;
  notify(MEDIA_EVENT_SEEK_COMPLETE, Saturated(msec));
}

int32_t CorvaPlayerInterface::runSeekStep(const SCmd& cmd) {
  const auto position = FindInt64(cmd.param, "position");
  if (!position) {
    log().traceError("Get seek target position failed.\n");
    return ME_OK;
  }
  for (auto waited = 0ms; waited < kReadyTimeout; waited += kReadyPoll) {
    // mEngineUse is held only inside trySeek(), so between two tries the engine can be released,
    // which the next try then notices.
    if (const auto result = trySeek(*position)) return *result;
    CThread::Sleep(kReadyPoll);
  }
  log().traceError("Not seekable ,Send seek cmd to Engine timeout\n");
  const std::scoped_lock inside(mEngineUse);
  // Gives the seek an end even though the engine never took it. As the newest request is reported,
  // resolveSeek() finds reached equal to its target and clears mbSeeking, unless another request
  // waits.
  notify(MEDIA_EVENT_SEEK_COMPLETE, Saturated(mCurrentPosition));
  return ME_OK;
}

// Nothing while the engine can't take a seek yet.
std::optional<int32_t> CorvaPlayerInterface::trySeek(int64_t position) {
  const std::scoped_lock inside(mEngineUse);
  if (mbReleased) return ME_OK;
  if (!engine()) {
    log().traceError("Engine has release, we can't send seek cmd yet.\n");
    return ME_OK;
  }
  bool seekable = false;
  isSourceSeekable(&seekable);
  // CanDoSeek says yes only once for each begin of playback.
  if (seekable && engineState() != EPB_STATE_COMPLETED && !engine()->CanDoSeek())
    return std::nullopt;
  const int32_t result = engine()->SeekPlay(position * kTicksPerMs);
  if (result != ME_WRONG_STATE) return result;
  seekAfterEnd(position - startOffset());
  return ME_OK;
}

int32_t CorvaPlayerInterface::isSourceSeekable(bool* seekable) const {
  if (!ZudAssert(seekable && engine(), "0")) return PLAYER_UNKNOWN_ERROR;
  AMessage question;
  question.setInt32("seekable", 0);
  if (!ask(question)) log().verbose("isSourceSeekable return error, seekable may be wrong");
  if (!FindInt32(question, "seekable")) log().error("get seekable from message failed, check me!");
  *seekable = IsSet(question, "seekable");
  return PLAYER_OK;
}

// Three sources, in this order: the target of a running seek, the remembered position while
// mbWaiPtsFlag is set, and else the engine. A paused or completed engine isn't asked; the
// remembered position stands.
int32_t CorvaPlayerInterface::getCurrentPosition(int64_t* msec) {
  const std::scoped_lock lock(mLock);
  if (!msec || !engine()) return PLAYER_INVALID_OPERATION;
  if (mbSeeking) {
    *msec = mCurrentPosition;
    log().verbose("Using cached seek position: %ld", *msec);
    return PLAYER_OK;
  }
  const bool hasSource = state() == INSTANCE_ERROR || state() & kPlayable;
  if (hasSource && mbWaiPtsFlag) {
    log().verbose("mbWaiPtsFlag is true, use seek position(%ld) instead !",
                  mLastHistoryPosition.load());
  } else if (hasSource && !(engineState() & (EPB_STATE_PAUSED | EPB_STATE_COMPLETED))) {
    mLastHistoryPosition = askPosition();
  }
  *msec = mLastHistoryPosition;
  return PLAYER_OK;
}

// Turns ticks into milliseconds without the start offset and not below 0: an engine time of 7000
// ms with an offset of 2000 gives 5000, and one of 1500 gives 0.
int64_t CorvaPlayerInterface::askPosition() {
  const auto answer = askTicks("current position", "GetCurrentPosition");
  if (!answer) log().error("get position from message failed, check me!");
  const int64_t ticks = answer.value_or(0);
  if (IsPositionLogDue()) log().verbose("didozeviz(id:%d) position:%ld", mListenerId.load(), ticks);
  if (ticks < 0)
    log().verbose("get invalid position(%ld), mLastHistoryPosition(%ld)", ticks,
                  mLastHistoryPosition.load());

  // Between the begin of playback and their first output, the consumers know no time.
  if (ticks <= 0) return std::max<int64_t>(mLastHistoryPosition, 0);

  const bool live = mLiveType != 0;
  if (!live) mCurrentPTSMode = 0;
  const int64_t msec =
      std::max<int64_t>(ticks / kTicksPerMs - (mCurrentPTSMode == 0 ? startOffset() : 0), 0);
  if (msec > 0 && mDuration == 0) updateDuration();
  // A clock that runs a little over, say 60040 of 60000, is reported as 60000; live streams and
  // those of unknown length aren't limited.
  const int64_t duration = mDuration;
  return live || duration <= 0 ? msec : std::min(msec, duration);
}

int32_t CorvaPlayerInterface::getDuration(int64_t* msec) {
  const std::scoped_lock lock(mLock);
  if (!msec || !hasEngineIn(kPlayable | INSTANCE_STOPPED)) {
    log().error("Attempt to call getDuration without a valid DidOzeviz, mpControl(%p), state(%d).",
                static_cast<void*>(engine()), state());
    return PLAYER_INVALID_OPERATION;
  }
  // A stopped engine has no source, and would answer its mark for "unknown".
  const auto ticks = state() == INSTANCE_STOPPED ? 0 : askTicks("duration", "GetDuration");
  if (!ticks) log().error("get position from message failed, check me!");
  *msec = mDuration = ticks.value_or(0) / kTicksPerMs;
  log().verbose("CorvaPlayerInterface GetDuration %lld.", static_cast<long long>(*msec));
  return PLAYER_OK;
}

// Writes 0 if the side is missing from the answer. On an error *size is untouched, and size may be
// null, so the callers return before they read it.
int32_t CorvaPlayerInterface::askResolution(const char* side, int32_t* size) {
  const std::scoped_lock lock(mLock);
  if (!size || !engine()) return PLAYER_INVALID_OPERATION;
  AMessage question;
  question.setInt32("resolution", 0);
  if (!ask(question)) log().error("GetVideoWidth return error, %s may be wrong", side);
  const auto answer = FindInt32(question, side);
  if (!answer) log().error("get video %s from message failed, check me!", side);
  *size = answer.value_or(0);
  return PLAYER_OK;
}

int32_t CorvaPlayerInterface::getVideoWidth(int32_t* width) {
  if (const int32_t error = askResolution("width", width)) return error;
  log().verbose("CorvaPlayerInterface::getVideoWidth, width = %d", *width);
  return PLAYER_OK;
}

int32_t CorvaPlayerInterface::getVideoHeight(int32_t* height) {
  if (const int32_t error = askResolution("height", height)) return error;
  log().verbose("CorvaPlayerInterface::getVideoHeight, height = %d", *height);
  return PLAYER_OK;
}
