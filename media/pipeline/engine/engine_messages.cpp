// What the engine makes of the graph's messages: begin, end and buffering.

#include <algorithm>
#include <utility>

#include "media/component/monitor/quality_monitor.h"
#include "media/pipeline/engine/active_playback_engine.h"
#include "media/pipeline/engine/engine_log.h"
#include "media/pipeline/engine/message_items.h"
#include "media/pipeline/filter/consumer_filter.h"

namespace {
// Turns the graph's messages into state changes, orders to the filters and news for the player.
// ProcessGenericMsg drops those of an old session, DispatchMsg picks a handler from its table, and
// ForwardMsg takes the codes that have none. Playback begins in BeginPlayback, either when the
// consumers are in sync or by force, and kFirstSyncForced keeps a later sync message from
// beginning it again. Underflow and buffer done work as a pair through mPlayFlags and the state,
// which they change together under mPlayLock.
constexpr int64_t kNoForceTime = -1;

// Where the time to the first frame went.
constexpr const char* kStageTimes[] = {"prepare stage ffmpeg open",
                                       "prepare stage avio open",
                                       "prepare stage probe",
                                       "prepare stage read header",
                                       "prepare stage find stream info",
                                       "read first frame time",
                                       "m3u8 download time",
                                       "m3u8 parser time"};
}  // namespace

bool CActivePlaybackEngine::ProcessGenericMsg(SMsg& msg) {
  const int32_t code = msg.code;
  ZudLogReport(LOG_ALWAYS, kEngineTag,
               "CActivePlaybackEngine(state:%d)::ProcessGenericMsg, (code:%d)", mState.load(),
               code);
  // This comes before the session check, so it is done for an outdated message too, whereas
  // SignalEngineMsg is reached only by messages of the current session.
  FinishEngineMsg(msg);
  if (const int32_t session = mSessionId; msg.identity != session) {
    ZudLogPrint(LOG_WARNING, kEngineTag,
                "ProcessGenericMsg msg(%d) with old sessionID %d, current sessionID %d.\n", code,
                msg.identity, session);
    return false;
  }
  DispatchMsg(msg);
  SignalEngineMsg(msg);
  ZudLogReport(LOG_ALWAYS, kEngineTag,
               "CActivePlaybackEngine(state:%d)::ProcessGenericMsg done, (code:%d)", mState.load(),
               code);
  return true;
}

int32_t CActivePlaybackEngine::DispatchMsg(SMsg& msg) {
  using Engine = CActivePlaybackEngine;
  struct Handler {
    MessageCode code;
    int32_t (Engine::*handle)(SMsg&);
  };
  // The MSG_BEGIN_PLAYBACK that arrives here is not passed on; the player gets the engine's own
  // from BeginPlayback, once the checks of HandleMsgFirstSync have passed.
  static constexpr Handler kHandlers[] = {
      {MSG_PLAYBACK_EOS, &Engine::HandleMsgEos},
      {MSG_BEGIN_PLAYBACK, &Engine::HandleMsgFirstSync},
      {MSG_CHECK_FIRST_SYNC, &Engine::HandleMsgCheckFirstSync},
      {MSG_CANDOSEEK, &Engine::HandleMsgCanDoSeek},
      {MSG_PLAYBACK_ERROR, &Engine::HandleMsgPlaybackError},
      {MSG_AVSYNC_DETECT, &Engine::HandleMsgAvSyncDetectInfo},
      {MSG_FIRST_FRAME, &Engine::HandleMsgFirstFrame},
      {MSG_LIGHTBUFFER_PURSUE, &Engine::HandleMsgLightBuffer},
      {MSG_LIGHTBUFFER_RESUME_SPEED, &Engine::HandleMsgLightBuffer},
      {MSG_DATASOURCE_UNDERFLOW, &Engine::HandleMsgUnderflow},
      {MSG_DATASOURCE_BUFFERDONE, &Engine::HandleMsgBufferDone},
      {MSG_DATASOURCE_NETADAPTION, &Engine::HandleMsgRequestAdapt},
      {MSG_DATASOURCE_NETWORKLOST, &Engine::HandleMsgNetworkLost},
      {MSG_DATASOURCE_ADVANCE_BUFFLEVEL, &Engine::HandleAdvanceBuffLevel},
      {MSG_VIDEO_SIZE_CHANGED, &Engine::HandleMsgVideoSizeChanged},
      {MSG_PROCESS_ADAPT, &Engine::HandleMsgProcessAdapt},
      {MSG_REQUEST_DROP_FRAME, &Engine::HandleMsgDropFrame},
  };
  const auto* found = std::ranges::find(kHandlers, msg.code, &Handler::code);
  return found == std::end(kHandlers) ? ForwardMsg(msg) : (this->*found->handle)(msg);
}

// For what asks nothing of the engine: it goes up as it is, in another form, or not at all.
int32_t CActivePlaybackEngine::ForwardMsg(SMsg& msg) {
  // A break sends the message up unchanged, a return of ME_OK drops it, and the other returns post
  // a different message in its place. A code that is not listed here goes up unchanged too.
  switch (msg.code) {
    case MSG_CONSUMER_STATE:
      if (!Filters().QueryFilterFlag(KIND_CONSUMER, EFLAG_FILTER_CONSUMER_STATE)) return ME_OK;
      break;
    case MSG_SUBTITLE_CONTEXT:
      ZudLogPrint(LOG_VERBOSE, kEngineTag, "Engine receive MSG_SUBTITLE_CONTEXT.");
      if (InState(EPB_STATE_COMPLETED)) return ME_OK;
      break;
    case MSG_ACODEC_ERROR:
      if (!IsSet(msg.param, "post flag")) return ME_OK;
      break;
    case MSG_FRAME_NOTIFY:
      ZudLogPrint(LOG_VERBOSE, kEngineTag, "ENGINE Receive video MSG_FRAME_NOTIFY.");
      break;
    case MSG_MEDIA_SET_VIDEO_SIZE:
      ZudLogPrint(LOG_INFO, kEngineTag, "MSG_MEDIA_SET_VIDEO_SIZE");
      break;
    case MSG_EXTRA_SUBTITLE_STAT:
      return PostAppMsg(mpConfig->GetStatisticsMessages()->TakeSubtitleReport());
    case MSG_DATASOURCE_SERVERRESPONSE:
      return PostAppMsgCode(MSG_STATISTICS_NETWORK, "statis network response",
                            FindInt32(msg.param, "server status").value_or(0));
    case MSG_DATASOURCE_READ_ERROR:
    // Both kinds of read error reach the player as the same statistics message, with 0 when the
    // source gave no error code.
    case MSG_DATASOURCE_READ_FAILED:
      return PostAppMsgCode(MSG_STATISTICS_ERROR, "statis error io",
                            FindInt32(msg.param, "error code").value_or(0));
  }
  return SendAppMsg(msg);
}

int32_t CActivePlaybackEngine::HandleMsgEos(SMsg& msg) {
  // The end counts only while playing and once the query on the consumers' end flags succeeds;
  // until then the message is dropped.
  if (!InState(kPlaying) || !Filters().QueryFilterFlag(KIND_CONSUMER, EFLAG_FILTER_EOS))
    return ME_OK;
  // The flags are cleared so that a loop or the next source has to reach its own end before this
  // handler acts again.
  Filters().ClearFilterFlags(KIND_CONSUMER, EFLAG_FILTER_EOS);
  {
    // The buffering flag and the state change under one lock, so that another holder of mPlayLock
    // cannot see a completed state that is still buffering.
    const std::scoped_lock lock(mPlayLock);
    mPlayFlags.buffering = false;
    EnterState(EPB_STATE_COMPLETED);
  }

  // Looping goes before a queued next source: while loops are left, the player hears of a
  // completed loop instead of the end, and the next source keeps waiting.
  if (Env().GetLoopTimes() > 0) {
    Env().DecreaseLoopTimes();
    ZudLogPrint(LOG_INFO, kEngineTag, "=======Looping=======");
    // The start is posted rather than called, so it is served by the loop after this message is
    // finished.
    PostCmd(SCmd(CMD_ENGINE_START));
    return PostAppMsgCode(MSG_PLAYBACK_LOOP_COMPLETE);
  }
  if (Env().GetNextSourceContext()->module) {
    ZudLogPrint(LOG_INFO, kEngineTag, "Cur source go to eos, enable next source");
    // A failure here is only logged, and the end message still goes up, so the player learns that
    // the current source is over in either case.
    if (HandlePrepareNext() != ME_OK) ZudLogPrint(LOG_ERROR, kEngineTag, "prepare next failed!");
  }
  return SendAppMsg(msg);
}

int32_t CActivePlaybackEngine::HandleMsgFirstSync(SMsg& msg) {
  // A forced begin has already started playback, so the ordinary sync that comes late must not
  // start it a second time.
  if (Filters().TestManagerFlag(kFirstSyncForced)) {
    ZudLogPrint(LOG_INFO, kEngineTag, "checking firstsync! %s discard the firstsync!",
                MediaTypeName(MEDIA_NONE));
    return ME_OK;
  }
  // The flags are ahead of the queue. Only the last consumer's message has the first frame before
  // it.
  if (IsSet(msg.param, CGeneralConsumerFilter::kOthersPendingItem) ||
      !Filters().QueryFilterFlag(KIND_CONSUMER, EFLAG_FILTER_FIRST_SYNC))
    return ME_OK;
  // The clock has to be right before BeginPlayback acknowledges the consumers' sync.
  SetClockToFirstSound();
  BeginPlayback(kNoForceTime);
  return ME_OK;
}

// The sound sets it once it plays, but the pictures may be quicker, and would go by the time before
// the seek.
void CActivePlaybackEngine::SetClockToFirstSound() {
  const int64_t firstPts = mpConsumerAudio->GetFirstPts();
  // This reference keeps the module alive while the raw consumer pointer below is in use.
  const sp<IModule> module = Modules().FindModule(KIND_CONSUMER, MEDIA_AUDIO);
  auto* consumer = Query<IModuleConsumer>(module.get());
  const sp<CClockObserver> observer = consumer ? consumer->GetClockObserver() : nullptr;
  // Without an audio consumer, its clock or a first sound, which a negative pts stands for, the
  // clock is left as it is.
  if (!observer || firstPts < 0) return;
  observer->SyncTime(consumer->ClockTimeBefore(firstPts));
}

int32_t CActivePlaybackEngine::HandleMsgCheckFirstSync(SMsg& msg) {
  ZudLogPrint(LOG_INFO, kEngineTag, "Engine receive MSG_CHECK_FIRST_SYNC mStateFirstSync %d",
              mStateFirstSync);
  // Only the presence of the item matters, not its value. The second test makes sure that a
  // consumer's first sync flag is set before anything is forced.
  if (!FindInt32(msg.param, "Force First Sync") ||
      !Filters().HasFilterFlag(KIND_CONSUMER, EFLAG_FILTER_FIRST_SYNC))
    return ME_OK;
  const int64_t firstPts = FindInt64(msg.param, "first pts").value_or(kNoForceTime);
  ZudLogPrint(LOG_INFO, kEngineTag, "Engine perform force first sync, first pts:%ld", firstPts);
  // Set before playback begins, the flag makes HandleMsgFirstSync discard later sync messages
  // until HandleMsgCanDoSeek clears it.
  Filters().SetManagerFlag(kFirstSyncForced);
  BeginPlayback(firstPts);
  return ME_OK;
}

// Both ways to begin end here. The time is kNoForceTime after an ordinary sync and the reported
// first pts after a forced one, and the consumers and the subtitles get the same value.
void CActivePlaybackEngine::BeginPlayback(int64_t forceTime) {
  AckConsumerSync(forceTime);
  AckSourcerSync();
  mStateFirstSync = true;
  mSeekTarget.reset();
  if (mpManagerSubtitle) mpManagerSubtitle->BeginSubtitlePlayback(forceTime);
  PostAppMsgCode(MSG_BEGIN_PLAYBACK);
}

int32_t CActivePlaybackEngine::HandleMsgCanDoSeek(SMsg& msg) {
  IObject* filter = nullptr;
  if (!msg.param.findPointer("msg post filter", &filter) || !filter) return ME_OK;
  ZudLogPrint(LOG_INFO, kEngineTag, "Engine receive MSG_CANDOSEEK.");
  Filters().SetFilterFlag(filter, EFLAG_FILTER_CAN_SEEK);
  // Once the query on the consumers' seek flags succeeds, the mark of a forced begin is lifted, so
  // that the next first sync is heard again.
  if (Filters().QueryFilterFlag(KIND_CONSUMER, EFLAG_FILTER_CAN_SEEK))
    Filters().ClearManagerFlag(kFirstSyncForced);
  return ME_OK;
}

int32_t CActivePlaybackEngine::HandleMsgFirstFrame(SMsg& msg) {
  ZudLogPrint(LOG_INFO, kEngineTag, "Receive video first frame notify.");
  AMessage question;
  question.setInt64("prepare stage time", 0);
  const AMessage answer = AskSourcer(std::move(question));
  for (const char* name : kStageTimes) {
    // A stage the source did not answer for is left out of the message, so that the player does
    // not take a missing time for zero.
    if (const auto time = FindInt64(answer, name)) msg.param.setInt64(name, *time);
  }
  // BuildPipelines measured this time when the graph was last built.
  msg.param.setInt64("drive pipeline time", mDrivePipelineTimeMs);
  if (mpManagerMonitor) mpManagerMonitor->FirstFrame();
  return SendAppMsg(msg);
}

int32_t CActivePlaybackEngine::HandleMsgUnderflow(SMsg& msg) {
  // The state is read once, so that the test, the state change and the pause below all act on the
  // same value.
  const int32_t state = mState;
  if ((state & kPlaying) == 0) {
    ZudLogPrint(LOG_INFO, kEngineTag, "Underflow on state%d, ignored.", state);
    return ME_OK;
  }
  ZudLogPrint(LOG_INFO, kEngineTag, "Receive MSG_DATASOURCE_UNDERFLOW,state: %d", state);
  {
    const std::scoped_lock lock(mPlayLock);
    // The flag is set even when playback is already paused, since HandleMsgBufferDone passes its
    // message on only if an underflow came before it.
    mPlayFlags.buffering = true;
    if (state == EPB_STATE_STARTED) EnterState(EPB_STATE_PAUSED);
  }
  // The graph is paused after the lock is released, so mPlayLock is not held during that work.
  if (state == EPB_STATE_STARTED) PausePlayback();
  return SendAppMsg(msg);
}

int32_t CActivePlaybackEngine::HandleMsgBufferDone(SMsg& msg) {
  const int32_t state = mState;
  if ((state & kPlaying) == 0) {
    ZudLogPrint(LOG_INFO, kEngineTag, "Bufferdone on state%d, ignored.", state);
    // Before the start there is no underflow to undo, but in the prepared state the player is
    // still told that the buffer is filled.
    return state == EPB_STATE_PREPARED ? SendAppMsg(msg) : ME_OK;
  }
  ZudLogPrint(LOG_INFO, kEngineTag,
              "Receive MSG_DATASOURCE_BUFFERDONE,state: %d, mStateFirstSync:%d", state,
              mStateFirstSync);
  std::unique_lock lock(mPlayLock);
  const bool wasBuffering = std::exchange(mPlayFlags.buffering, false);
  // After an underflow in the started state, the buffer done resumes playback. If a pause was
  // requested in between, buffering is cleared and the message is sent, but playback stays paused.
  const bool resume = wasBuffering && !mPlayFlags.pauseRequested;
  if (resume) EnterState(EPB_STATE_STARTED);
  lock.unlock();

  if (resume) ResumePlayback();
  if (wasBuffering) return SendAppMsg(msg);
  ZudLogPrint(LOG_INFO, kEngineTag, "BufferDone but not underflow yet, donothing");
  return ME_OK;
}
