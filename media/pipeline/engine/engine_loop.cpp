// The engine's thread: which command comes next, and who handles it.

#include <algorithm>
#include <utility>

#include "media/pipeline/engine/active_playback_engine.h"
#include "media/pipeline/engine/engine_log.h"

// Runs the engine's thread, which waits for the player's commands and the graph's messages and
// serves them one at a time. OnRun hands a command to ProcessCMD, which may merge a run of equal
// ones; ProcessGenericCmd then looks up the handler through FindCommand, calls it and acknowledges
// the result. A message goes to ProcessGenericMsg instead. Since the handlers run on this thread,
// a slow one holds up whatever waits behind it. The loop ends once HandleStopRun has cleared
// mbRun.
struct CActivePlaybackEngine::CommandEntry {
  CommandCode code;
  const char* name;
  int32_t (CActivePlaybackEngine::*handle)(SCmd&);
  // Table entries that leave the level out log their start and done lines as verbose; the two
  // state reports in ProcessGenericCmd do not depend on it.
  LogLevel level = LOG_VERBOSE;
};

const CActivePlaybackEngine::CommandEntry* CActivePlaybackEngine::FindCommand(int32_t code) {
  using Engine = CActivePlaybackEngine;
  static constexpr CommandEntry kCommands[] = {
      {CMD_STOP, "CMD_STOP", &Engine::ClearPlaybackGraph, LOG_ALWAYS},
      {CMD_ENGINE_START, "CMD_ENGINE_START", &Engine::HandleStartPlay, LOG_ALWAYS},
      {CMD_ENGINE_ADDSOURCE, "CMD_ENGINE_ADDSOURCE", &Engine::HandleAddSource, LOG_ALWAYS},
      {CMD_ENGINE_SET_NETPOLICY, "CMD_ENGINE_SET_NETPOLICY", &Engine::HandleSetNetPolicy},
      {CMD_ENGINE_PREPARE, "CMD_ENGINE_PREPARE", &Engine::HandlePrepareCmd, LOG_ALWAYS},
      {CMD_ENGINE_PREPARE_ASYNC, "CMD_ENGINE_PREPARE", &Engine::HandlePrepareCmd, LOG_ALWAYS},
      {CMD_ENGINE_PAUSE, "CMD_ENGINE_PAUSE", &Engine::HandlePause, LOG_ALWAYS},
      {CMD_ENGINE_RESUME, "CMD_ENGINE_RESUME", &Engine::HandleResume, LOG_ALWAYS},
      {CMD_ENGINE_FLUSH, "CMD_ENGINE_FLUSH", &Engine::HandleFlush, LOG_ALWAYS},
      {CMD_ENGINE_SEEK, "CMD_ENGINE_SEEK", &Engine::HandleSeekCmd, LOG_ALWAYS},
      {CMD_ENGINE_SELECT_TRACK, "CMD_ENGINE_SELECT_TRACK", &Engine::HandleSelectTrack},
      {CMD_ENGINE_REMOVE_SELECTED_TRACK, "CMD_ENGINE_REMOVE_SELECTED_TRACK",
       &Engine::HandleRemoveSelectedTrack},
      {CMD_ENGINE_ADDSUBTITLE, "CMD_ENGINE_ADDSUBTITLE", &Engine::HandleAddSubtitleCmd},
      {CMD_ENGINE_ADDNEXTSOURCE, "CMD_ENGINE_ADDNEXTSOURCE", &Engine::HandleAddNextSource},
      {CMD_ENGINE_RESPONSE_ACK, "CMD_ENGINE_RESPONSE_ACK", &Engine::HandleResponseAck},
      {CMD_ENGINE_SHIFTSUBTITLE, "CMD_ENGINE_SHIFTSUBTITLE", &Engine::HandleShiftSubtitle},
      {CMD_ENGINE_REFRECH_VIDEO_HAL, "CMD_ENGINE_REFRECH_VIDEO_HAL",
       &Engine::HandleRefreshVideoHAL},
      {CMD_ENGINE_CHANGE_DATASOURCE, "CMD_ENGINE_CHANGE_DATASOURCE",
       &Engine::HandleChangeDataSource},
      {CMD_ENGINE_SUBTITLE_LOAD_SOURCE, "CMD_ENGINE_SUBTITLE_LOAD_SOURCE",
       &Engine::HandleLoadSubtitle},
      {CMD_STOP_RUN, "CMD_STOP_RUN", &Engine::HandleStopRun},
  };
  const auto* found = std::ranges::find(kCommands, code, &CommandEntry::code);
  // An unlisted code gives null, so the caller must test the entry before it uses it.
  return found == std::end(kCommands) ? nullptr : found;
}

void CActivePlaybackEngine::OnRun() {
  ZudAssert(mpFilterMsgQ != nullptr, "mpFilterMsgQ");
  ZudAssert(GetCmdQueue() != nullptr, "mpCmdQueue");
  // The reply has to come before the loop, because after it nothing would be sent until mbRun had
  // gone false.
  Reply(ME_OK);
  while (mbRun) {
    SCmd cmd;
    SMsg msg;
    SDataQueueReport report;
    // A command arrives in cmd itself, while QUEUE_DATA only says that a filter message is ready,
    // which must still be fetched from mpFilterMsgQ.
    const QueueWait found = GetCmdQueue()->WaitDataMsg(cmd, report);
    if (found == QUEUE_MSG) {
      ProcessCMD(cmd);
    } else if (!ZudCheck(found == QUEUE_DATA && mpFilterMsgQ->PeekData(msg),
                         "Should not be here.")) {
      ZudLogPrint(LOG_ERROR, kEngineTag, "Fatal error here");
    } else if (!ProcessGenericMsg(msg)) {
      ZudLogPrint(LOG_INFO, kEngineTag, "Not processed msg, code: %d.\n", msg.code);
    }
  }
  LogStep("OnRun Exit.");
}

int32_t CActivePlaybackEngine::OnSignal(int32_t) {
  ZudLogPrint(LOG_INFO, kEngineTag,
              "Notify jni detach thread before exit this thread when forcestop.");
  return ME_OK;
}

// When two or more commands have piled up behind a mergeable one, only the latest of its run is
// served. Nobody waits for the others: senders take turns, and only seeks are posted.
void CActivePlaybackEngine::ProcessCMD(SCmd& cmd) {
  const size_t waiting = cmd.merge ? GetCmdQueue()->GetDataCnt() : 0;
  SCmd next;
  bool hasNext = waiting > 0 && PeekCmd(next);
  // With seek A in hand and seeks B and C and a pause waiting, B replaces A, C replaces B, and the
  // pause ends the run: C is served, then the pause. With B alone waiting, the count is 1, so A
  // and B are both served.
  while (waiting > 1 && hasNext && next.code == cmd.code) {
    cmd = std::move(next);
    hasNext = PeekCmd(next);
  }
  ProcessGenericCmd(cmd);
  // The command that ended the run has already left the queue, so it would be lost if it were not
  // served here.
  if (hasNext) ProcessGenericCmd(next);
}

int32_t CActivePlaybackEngine::ProcessGenericCmd(SCmd& cmd) {
  ZudLogReport(LOG_ALWAYS, kEngineTag,
               "CActivePlaybackEngine(state:%d)::ProcessGenericCmd, (code:%d)", mState.load(),
               cmd.code);
  const CommandEntry* const entry = FindCommand(cmd.code);
  if (!entry) return ME_FAILED;

  ZudLogPrint(entry->level, kEngineTag, "****CActivePlaybackEngine %s cmd, start.", entry->name);
  const int32_t result = (this->*entry->handle)(cmd);
  // The acknowledgement must follow the handler, since it carries the handler's result.
  AckCmd(cmd, result);
  ZudLogPrint(entry->level, kEngineTag, "****CActivePlaybackEngine %s cmd, done.", entry->name);
  ZudLogReport(LOG_ALWAYS, kEngineTag,
               "CActivePlaybackEngine(state:%d)::ProcessGenericCmd done, (code:%d)", mState.load(),
               cmd.code);
  return result;
}

int32_t CActivePlaybackEngine::HandleStopRun(SCmd&) {
  // OnRun looks at the flag only after the current command is finished, so this one is still
  // acknowledged.
  mbRun = false;
  ZudLogPrint(LOG_INFO, kEngineTag, "Notify jni detach thread during engine thread exit");
  PostAppMsgCode(MSG_ENGINE_THREAD_EXIT);
  return ME_OK;
}
