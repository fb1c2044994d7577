// An instance's engine and command thread: how they come, serve commands, and go.

#include <unistd.h>

#include "media/pipeline/engine/active_playback_engine.h"
#include "media/rezav/utils/ffmpeg_glue.h"
#include "player/corvaplayer/instance/corva_player_interface.h"

using namespace std::chrono_literals;

namespace {
// Owns the engine and the command thread that keeps callers from hanging with it. CallController()
// queues a command and waits for a limited time; OnRun() takes it from the queue, execute() runs
// it on the engine while holding mEngineUse, and the reply wakes the sender. If the wait runs out,
// mbEngineThreadLocked records that the thread is still busy: the next command is then preceded by
// a probe, while a stop turns into a forced one. Engine and pointer are set and cleared together
// by createEngine() and deleteEngine().
constexpr std::chrono::nanoseconds kCommandTimeout = 4490ms;
// A stop gets 300 ms more than the other commands, and running out of time costs more: it ends in
// EnterForceStop().
constexpr std::chrono::nanoseconds kStopTimeout = 4790ms;

SCmd Awaited(int32_t code) {
  SCmd cmd(code);
  cmd.SetNeedReply();
  return cmd;
}
}  // namespace

int32_t CorvaPlayerInterface::Construct() {
  log().trace("CorvaPlayerInterface::Construct");
  if (const int32_t error = CActiveObject::Construct()) {
    log().traceError("CorvaPlayerInterface inherited Construct failed(%d)!", error);
    return error;
  }
  ZudFFMpegGlobalInit(ProcessZudMsg, this);
  if (const int32_t error = createEngine()) return error;
  mpWorkQ->SendCmd(CMD_RUN);
  mCurrentState = INSTANCE_INITIALIZED;
  log().trace("CorvaPlayerInterface::Construct done.");
  return PLAYER_OK;
}

int32_t CorvaPlayerInterface::createEngine() {
  mEngine = CActivePlaybackEngine::CreateInterface();
  if (!mEngine) {
    log().traceError("Cannot create PlaybackControl\n");
    return PLAYER_UNKNOWN_ERROR;
  }
  // Set before mpController is published, so that whoever finds the engine there finds it with its
  // callback in place.
  mEngine->SetAppMsgCallback(ProcessZudMsg, this);
  mpController = mEngine.get();
  mbEngineSpent = false;
  return PLAYER_OK;
}

void CorvaPlayerInterface::deleteEngine() {
  {
    // Waits until a command that is inside the engine has come out. Later ones find no engine in
    // execute() and return at once.
    const std::scoped_lock commandThreadIsOutside(mEngineUse);
    mpController = nullptr;
  }
  // With the pointer already cleared, notify() drops nearly all that the engine may still report
  // while it is destroyed.
  mEngine = nullptr;
}

void CorvaPlayerInterface::renewSpentEngine() {
  if (!hasEngineIn(INSTANCE_STOPPED) || !mbEngineSpent) return;
  deleteEngine();
  createEngine();
}

int32_t CorvaPlayerInterface::stopEngine() {
  // The command thread itself may be in a read, for a seek before the start.
  sendInt32("source interrupt", 1);
  return CallController(kCmdStop);
}

void CorvaPlayerInterface::stopAndDeleteEngine() {
  if (engineState() != EPB_STATE_IDLE) stopEngine();
  // A forced stop has deleted the engine already; doing it again just clears two empty pointers.
  deleteEngine();
}

int32_t CorvaPlayerInterface::setListener(IPlayerNotify* listener, int32_t id) {
  const std::scoped_lock lock(mLock);
  mpListener = listener;
  mListenerId = id;
  SetLastBoundPlayerId(id);
  return PLAYER_OK;
}

// mbEngineThreadLocked stays: the stop that follows must know of it.
void CorvaPlayerInterface::clearPlaybackInfo() {
  // Comes first, so that events arriving during the clearing can no longer change the state of an
  // instance that is being stopped.
  mbReleased = true;
  mSourceParam.clear();
  mSourceOptions.clear();
  mpEngineParam->clear();
  mUrl.clear();
  abandonSeek(-1);
  mDuration = mStartPosition = mLastHistoryPosition = -1;
  mLastSeekTime = mBeginPosition = mPrepareAsyncCallTime = mPreparedTime = mFirstStartTime = 0;
  mbWaiPtsFlag = mbStartPositionKnown = mbLooping = mbForceStopped = false;
  mPrepareStage = mLoadingStage = -1;
  mSourcePreloadMode = 0;
  // The exchange leaves -1 behind, so a second run, as in a release() followed by Delete(), does
  // not close the descriptor twice.
  if (mFd >= 0) close(std::exchange(mFd, -1));
}

void CorvaPlayerInterface::Delete() {
  log().trace("~CorvaPlayerInterface");
  ZudFFMpegWithdrawCallback(this);
  clearPlaybackInfo();
  mpListener = nullptr;
  // The listener is gone by now, so nothing that the stop brings about reaches it. The command
  // thread must still be there, as it carries out the stop.
  stopAndDeleteEngine();
  log().trace("~CorvaPlayerInterface2.");
  // Sent just while the loop runs and has not been forced out, because the loop is what answers
  // it.
  if (mbRun && !IsForceStopped()) mpWorkQ->SendCmd(CMD_STOP_RUN);
  log().trace("~CorvaPlayerInterface3.");
  if (mpWorkQ) mpWorkQ->End();
  mListenerId = -1;
  log().trace("~CorvaPlayerInterface done.");
  CActiveObject::Delete();
}

void CorvaPlayerInterface::OnRun() {
  Reply(ME_OK);
  while (mbRun) {
    SCmd cmd;
    SDataQueueReport unused;
    const QueueWait found = GetCmdQueue()->WaitDataMsg(cmd, unused);
    log().trace("Interface thread get cmd: type%d, code%d.", found, cmd.code);
    if (found == QUEUE_DATA) continue;
    if (!ZudCheck(found == QUEUE_MSG, " Should not be here.")) {
      // After a forced stop, waiting senders get their answer without the engine being touched.
      // CMD_STOP_RUN is still carried out, or the loop would not end.
      log().error("Fatal error here");
    } else if (mbForceStopped && cmd.code != CMD_STOP_RUN) {
      log().trace("Ack direct:cmd %d", cmd.code);
      AckCmd(cmd, ME_OK);
    } else {
      ProcessCMD(cmd);
    }
  }
  log().trace("DidOzevizDriver OnRun Exit");
}

void CorvaPlayerInterface::ProcessCMD(SCmd& cmd) {
  const int32_t result = cmd.code == kCmdSeek ? runSeekStep(cmd) : execute(cmd);
  log().verbose("CorvaPlayerInterface ProcessCMD exit:%d", result);
  AckCmd(cmd, result);
}

int32_t CorvaPlayerInterface::execute(const SCmd& cmd) {
  // Handled ahead of the lock and the engine check, since the loop has to end without an engine as
  // well.
  if (cmd.code == CMD_STOP_RUN) {
    mbRun = false;
    return ME_OK;
  }
  const std::scoped_lock inside(mEngineUse);
  IPlaybackEngine* const target = engine();
  if (!target) return ME_OK;  // its sender has given up long ago
  switch (cmd.code) {
    case kCmdStart:
      return target->StartPlay(0);
    case kCmdStop:
      return target->StopPlay();
    case kCmdPause:
      return target->PausePlay();
    case kCmdResume:
      return target->ResumePlay();
    case kCmdProbe:
      return target->ResponseAck();
    case kCmdNothing:
      break;
    case kCmdForbidden:
      ZudAssert(false, "0");
      break;
    default:
      ZudCheck(false, " Should not be here.");
      log().error("No expect cmd code:%d", cmd.code);
  }
  return ME_OK;
}

// One thread serves the commands, so an answer to the probe proves that it has come out of the
// call that held it up.
bool CorvaPlayerInterface::probe() {
  log().trace("Engine thread locked, send Probe CMD first.");
  if (GetCmdQueue()->SendMsgRelative(Awaited(kCmdProbe), kCommandTimeout) == ME_TIMEOUT) {
    // The count is in nanoseconds: 4490 ms is logged as 4490000000.
    log().trace("TimeOut Probe CMD, probe time:%ld.", kCommandTimeout.count());
    return false;
  }
  mbEngineThreadLocked = false;
  return true;
}

// A pause that hangs returns ME_OK after 4490 ms and leaves the thread marked as locked. The next
// start first spends up to 4490 ms on a probe, and returns ME_TIMEOUT without being queued if that
// fails.
int32_t CorvaPlayerInterface::CallController(Command code) {
  if (mbEngineThreadLocked) {
    if (code == kCmdStop) {
      log().trace("Engine thread locked, need to force stop it.");
      return EnterForceStop();
    }
    if (!probe()) return ME_TIMEOUT;
    log().trace("set mbEngineThreadLocked: false");
  }
  const int32_t reply = GetCmdQueue()->SendMsgRelative(
      Awaited(code), code == kCmdStop ? kStopTimeout : kCommandTimeout);
  if (reply != ME_TIMEOUT) return reply;
  log().trace("CallController timeout, cmd code:%d", code);
  if (code == kCmdStop) return EnterForceStop();
  // It counts as done: the thread will carry it out when it comes free.
  mbEngineThreadLocked = true;
  return ME_OK;
}

int32_t CorvaPlayerInterface::EnterForceStop() {
  log().trace("Zud Engine Enter force stop flow......");
  // Set before the thread is forced out, so that the loop acknowledges what is still queued and
  // does not run it.
  mbForceStopped = true;
  ForceExit(0);
  mbEngineThreadLocked = false;
  if (!engine()) {
    log().trace("Forcestop but controller is null, return.");
    return PLAYER_OK;
  }
  const int32_t result = engine()->ForceStop();
  // Comes after ForceStop(), because deleteEngine() waits for mEngineUse, which a command stuck in
  // the engine would still hold.
  deleteEngine();
  log().trace("EnterForceStop done.");
  return result;
}
