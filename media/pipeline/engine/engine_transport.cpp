// Start, pause, resume, flush and seek.

#include <utility>

#include "media/component/monitor/quality_monitor.h"
#include "media/pipeline/engine/active_playback_engine.h"
#include "media/pipeline/engine/engine_log.h"
#include "media/pipeline/engine/message_items.h"
#include "media/rezav/module/sourcer.h"
#include "media/rezav/utils/component_utils.h"

namespace {
constexpr int32_t kSeekBeforeStart = 1;

// The log numbers the steps of a seek: 1 to 6 while it plays, 7 to 10 while it is paused.
constexpr int kFlushStepStarted = 2;
constexpr int kFlushStepPaused = 7;

void LogSeekStep(int step) { ZudLogReport(LOG_ALWAYS, kEngineTag, "HandleSeekPlay%d", step); }

// Shared by HandleSeekCmd, which adds times and buffer items to it, and SeekBeforeStart, which
// posts it as it is.
SMsg SeekReport(int64_t target) {
  ZudLogPrint(LOG_INFO, kEngineTag, "PostAppMsg Seek Completed(%ld)", target);
  SMsg report(MSG_SEEK_COMPLETE);
  report.param.setInt64("position", target);
  return report;
}
}  // namespace

// The state is tested again, since a stop or another start may have been handled between the check
// in StartPlay and this moment.
int32_t CActivePlaybackEngine::HandleStartPlay(SCmd& cmd) {
  if (!ZudCheck(InState(EPB_STATE_PREPARED | EPB_STATE_COMPLETED), "Should not be here.")) {
    ZudLogPrint(LOG_ERROR, kEngineTag, "state= %d, check me", mState.load());
    return ME_WRONG_STATE;
  }
  if (InState(EPB_STATE_PREPARED)) {
    StartGraph();
  } else {
    Replay(FindInt64(cmd.param, "begin position").value_or(0));
  }
  return ME_OK;
}

// Clock, modules, subtitles and monitor are set going first and the state changes last, so the
// engine does not count as started while parts of it still stand.
void CActivePlaybackEngine::StartGraph() {
  mpManagerHAL->AlignDeviceDelay();
  if (Clock().IsRunning()) {
    Clock().Resume();  // the source before may have ended in a pause
  } else {
    Clock().SetClockSource(CClockSourceSystem::Create());
    Clock().Start();
  }
  Filters().ApplyModuleSync();
  RunAllFilterModules();
  if (mpManagerSubtitle) mpManagerSubtitle->StartSubtitlePipeline();
  if (mpManagerMonitor) mpManagerMonitor->Start();
  EnterState(EPB_STATE_STARTED);
}

void CActivePlaybackEngine::Replay(int64_t beginPosition) {
  // The caller counts from the beginning of the film, the sourcer from its own start position.
  // With a start position of 2000, a begin position of 5000 becomes 7000.
  const int64_t target = beginPosition + AskInt64("start position");
  PausePlayback();
  FlushAllFilters(MEDIA_ANY);
  RefreshAllFilters(MEDIA_ANY);
  SeekPlayback(target, MEDIA_ANY);

  // A pause that came with the end of a loop holds for the next one.
  std::unique_lock lock(mPlayLock);
  const bool hold = mPlayFlags.pauseRequested;
  // The state changes under the same lock as the read of the request. PausePlay takes this lock
  // too, so a pause either is seen here or finds the new state and sends its own command; it can't
  // fall between the two.
  EnterState(hold ? EPB_STATE_PAUSED : EPB_STATE_STARTED);
  lock.unlock();
  if (!hold) ResumePlayback();
}

// Halts clock, monitor and filters without touching mState. That lets a seek or a track change use
// it for a short halt, while HandlePause enters the paused state itself.
void CActivePlaybackEngine::PausePlayback() {
  Clock().Pause();
  if (mpManagerMonitor) mpManagerMonitor->Pause();
  PauseAllFilters(MEDIA_ANY);
}

void CActivePlaybackEngine::ResumePlayback() {
  Clock().Resume();
  if (mpManagerMonitor) mpManagerMonitor->Resume();
  ResumeAllFilters(MEDIA_ANY);
}

// A pause that comes too late is no error: the request was noted in PausePlay and the reason it
// lost its turn is legitimate, so the caller gets ME_OK.
int32_t CActivePlaybackEngine::HandlePause(SCmd&) {
  // An underflow, the end of the stream or a stop may have come first.
  if (!InState(EPB_STATE_STARTED)) return ME_OK;
  PausePlayback();
  EnterState(EPB_STATE_PAUSED);
  return ME_OK;
}

int32_t CActivePlaybackEngine::HandleResume(SCmd&) {
  {
    // After an underflow that came first, it is for the buffer done to resume.
    const std::scoped_lock lock(mPlayLock);
    // ME_OK here means that the wish is noted, not that the film runs.
    if (!InState(EPB_STATE_PAUSED) || mPlayFlags.buffering) return ME_OK;
  }
  ResumePlayback();
  EnterState(EPB_STATE_STARTED);
  return ME_OK;
}

int32_t CActivePlaybackEngine::HandleFlush(SCmd&) {
  FinishAdaptBeforeFlush();
  FlushAllFilters(MEDIA_ANY);
  return ME_OK;
}

SCmd CActivePlaybackEngine::SeekRequest(int64_t position) {
  SCmd seek(CMD_ENGINE_SEEK);
  seek.param.setInt64("position", position);
  return seek;
}

// Reports a failed seek too: callers leave their seeking state on the report.
int32_t CActivePlaybackEngine::HandleSeekCmd(SCmd& cmd) {
  // Taken before the seek, so the report tells when the engine took up the request and not when it
  // was done.
  const int64_t startTime = GetTimeMs();
  ZudLogPrint(LOG_INFO, kEngineTag, "TEST: seek_start_time: %ld", startTime);
  const int32_t result = HandleSeekPlay(cmd);

  const auto target = FindInt64(cmd.param, "position");
  ZudAssert(target.has_value(), "cmd.param.findInt64(\"position\", &target) == true");
  SMsg report = SeekReport(target.value_or(0));
  report.param.setInt64("response start time", startTime);
  AMessage question;
  question.setInt32("source seek info", 1);
  const AMessage answer = AskSourcer(std::move(question));
  for (const char* name : {"seek in buffer", "index before seek", "index after seek",
                           "buffer after seek", "seek in buffer need load"}) {
    // An item the sourcer did not answer is left out, so the receiver can tell a missing value
    // from a 0.
    if (const auto value = FindInt32(answer, name)) report.param.setInt32(name, *value);
  }
  if (const auto time = FindInt64(answer, "seek consumed time"))
    report.param.setInt64("seek consumed time", *time);
  SendAppMsg(report);
  return result;
}

// Works for the application's seeks and for the engine's own, such as the one after a change of
// the sound track. It sends no report; HandleSeekCmd does that around it.
int32_t CActivePlaybackEngine::HandleSeekPlay(const SCmd& cmd) {
  ZudLogReport(LOG_ALWAYS, kEngineTag, "HandleSeekPlay, state:%d", mState.load());
  if (InState(EPB_STATE_COMPLETED))
    return FailStep(ME_WRONG_STATE, "HandleSeekPlay in EPB_STATE_COMPLETED state!");
  const auto target = FindInt64(cmd.param, "position");
  if (!target) return FailStep(ME_NO_TARGET, "Get seek target position failed.\n");
  // Remembered before the network is looked at, so a track change during the outage also starts
  // from this target.
  mSeekTarget = target;
  if (mbNetworkLost) {
    // A later seek overwrites an earlier one: after 50000 and then 70000 only 70000 is left to be
    // done. ME_OK lets the caller leave its seeking state although nothing has moved yet.
    mPendingSeek = target;
    return ME_OK;
  }

  // A hand-over to a new decoder or consumer has to end first, before the flush below empties the
  // filters.
  FinishAdaptBeforeFlush();
  int32_t result = ME_OK;
  if (InState(EPB_STATE_STARTED)) {
    LogSeekStep(1);
    PausePlayback();
    result = SeekGraph(*target, kFlushStepStarted);
    // Resumes whether or not the seek worked, so a failed one leaves the film playing instead of
    // stuck in a halt.
    ResumePlayback();
    LogSeekStep(6);
  } else {
    ZudAssert(CheckState(EPB_STATE_PAUSED) == ME_OK, "CheckState(EPB_STATE_PAUSED) == ME_OK");
    // A paused film stays paused at the new place.
    result = SeekGraph(*target, kFlushStepPaused);
  }
  if (result != ME_OK)
    ZudLogPrint(LOG_ERROR, kEngineTag, "seek to %ld, error %d.\n", *target, result);
  ZudLogReport(LOG_ALWAYS, kEngineTag, "HandleSeekPlay done, err:%d", result);
  return result;
}

// Old data is flushed, the filters are made ready again, and then they are sent to the target. The
// step counts on from the number given: 2 logs 2, 3, 4 and then 5 with the result; 7 logs 7, 8, 9
// and then 10.
int32_t CActivePlaybackEngine::SeekGraph(int64_t target, int step) {
  LogSeekStep(step++);
  FlushAllFilters(MEDIA_ANY);
  LogSeekStep(step++);
  RefreshAllFilters(MEDIA_ANY);
  LogSeekStep(step++);
  const int32_t result = SeekPlayback(target, MEDIA_ANY);
  ZudLogReport(LOG_ALWAYS, kEngineTag, "HandleSeekPlay%d, err:%d", step, result);
  return result;
}

// Runs on the caller's thread and needs no flush, as the modules have not been set running. The
// sourcer moves first, then the other modules, and the report goes out even if the sourcer
// returned an error.
int32_t CActivePlaybackEngine::SeekBeforeStart(int64_t position) {
  ZudLogReport(LOG_ALWAYS, kEngineTag,
               "CActivePlaybackEngine::SeekPlay in EPB_STATE_PREPARED,time:%ld", position);
  const sp<IModule> module = SourcerModule();
  auto* sourcer = Query<IModuleSourcer>(module.get());
  if (!sourcer) return ME_FAILED;
  const int32_t result = sourcer->SeekSource(position, kSeekBeforeStart);
  SeekModules(position, MEDIA_ANY);
  PostAppMsg(SeekReport(position));
  return result;
}
