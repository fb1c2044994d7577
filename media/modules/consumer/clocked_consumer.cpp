/*
 * Drives a consumer thread as a small state machine. A step takes one record from the input pipe
 * into mCurBuffer, asks the clock about it through ConsumerSync, and then presents it, leaves it
 * in the sync queue, gives it back unseen or keeps it for another try. Commands are served between
 * steps; a time notification becomes such a command too, and it presents held records that have
 * come due. Pending flags stop the intake of input until a command clears them.
 */
#include "media/modules/consumer/clocked_consumer.h"

#include <utility>

#include "common/osal/zud_log.h"

namespace {
// With no more than these held, input is taken again.
constexpr int32_t kFewHeld = 2;
}  // namespace

int32_t CClockedConsumer::Score(const Role& role, const ModuleRequest& request,
                                int32_t (*rate)(const ModuleRequest&)) {
  ZudLogPrint(LOG_VERBOSE, role.tag, "%s::ParseModule\n", role.className);
  if (!ZudCheck(request.upstream != nullptr, "CHECK (pModule != NULL) failed!") ||
      !ZudCheck(request.upstream->GetModuleSpec() != nullptr, "CHECK (upModule != NULL) failed!"))
    return ME_FAILED;
  // The media type is compared first, so `rate` may take it as given: a sound request put to a
  // picture role scores -100 without a call.
  const int32_t score = request.mediaType == role.mediaType ? rate(request) : kScoreUnfit;
  ZudLogPrint(LOG_VERBOSE, role.tag, "%s ParseFile, Score:%d\n", role.className, score);
  return score;
}

int32_t CClockedConsumer::ConstructBases() {
  if (!ZudCheck(mpUpModule != nullptr, "CHECK (mpUpModule != NULL) failed!")) return ME_FAILED;
  if (const int32_t error = CActiveObject::Construct()) {
    ZudLogPrint(LOG_ERROR, mRole.tag, "%s inherited Construct failed!", mRole.className);
    return error;
  }
  DescribeModule(mRole.moduleName, KIND_CONSUMER, {{mRole.mediaType, 1}});
  const int32_t result = CModuleConsumer::Construct();
  if (result != ME_OK)
    ZudLogPrint(LOG_ERROR, mRole.tag, "%s CModuleConsumer Construct failed!", mRole.className);
  return result;
}

// The pipes are checked first because no member may be touched after Delete().
void CClockedConsumer::DeleteBases() {
  ZudAssert(GetOutputPipes(MEDIA_ANY).empty(), "mOutputPipe.isEmpty()");
  ZudAssert(GetInputPipes().empty(), "mInputPipe.isEmpty()");
  CActiveConsumer::Delete();
}

// The flush comes first because it also drops the clock request and the pending flags, which
// DoStop leaves alone.
int32_t CClockedConsumer::ForceStop() {
  DoFlush();
  DoStop();
  return ME_OK;
}

int32_t CClockedConsumer::OnReleaseFromPipe(PipeRecord&) {
  ZudCheck(false, "Should not be here.");
  ZudLogPrint(LOG_ERROR, mRole.tag, "Consumer OnReleaseFromPipe");
  return ME_OK;
}

void CClockedConsumer::OnRun() {
  mState = STATE_RUNNING;
  OnRunBegin();
  // Answered only after the state is set and the hook has run, so whoever waits for the answer
  // finds both done.
  Reply(ME_OK);
  while (mbRun) Step();
  OnRunEnd();
}

void CClockedConsumer::OnRunEnd() { ZudLogPrint(LOG_ALWAYS, mRole.tag, "OnRun Exit."); }

void CClockedConsumer::Step() {
  SCmd cmd;
  switch (const int32_t state = mState) {
    case STATE_RUNNING:
      // Either a command or a record ends this wait; a command leaves the switch for ProcessCmd
      // below.
      if (WaitInputBuffer(cmd) == QUEUE_MSG) break;
      // Before the hook: the state that a pending flag saves is the one to come back to.
      mState = STATE_BUFFER;
      return OnBufferTaken();
    case STATE_BUFFER:
      // A waiting command goes first. mState stays at STATE_BUFFER meanwhile, so the record is
      // looked at again afterwards unless the command changes the state.
      if (PeekCmd(cmd)) break;
      mState = STATE_RUNNING;
      // The hook, a flush or a reset may have taken the record away.
      if (mCurBuffer.GetBufferType() != ETYPE_BUFFER_NONE) SyncCurrentBuffer();
      return;
    default:
      if (!ZudCheck(state == STATE_PENDING || state == STATE_ERROR, "Should not be here."))
        ZudLogPrint(LOG_ERROR, mRole.tag, "mState:%d", state);
      GetCmd(cmd);
  }
  ProcessCmd(cmd);
}

void CClockedConsumer::SyncCurrentBuffer() {
  const auto log = [this](const char* decision) {
    ZudLogPrint(LOG_VERBOSE, mRole.tag, "%s %s", MediaTypeName(mRole.mediaType), decision);
  };
  switch (const int32_t decision = ConsumerSync(mCurBuffer)) {
    case ME_OK:
      log("OK Processer Buffer");
      break;
    case ME_CONSUME_NOW:
      log("Consumer & Processer Buffer");
      // The held records came before this one: pictures among them are given back unseen, sound is
      // played first.
      mRole.skipsOverdue ? CleanSyncQueue() : ConsumerSyncQueue();
      break;
    case ME_NOT_NOW:
      log("Wait Time");
      // The sync queue holds the record now. Only this reference is dropped, as giving it back to
      // the pipe here would return it twice.
      return mCurBuffer.Reset();
    case ME_PENDING:
      log("Pending");
      // Stops the input until DoClockNotify finds the queue short enough again.
      SetPending(ETYPE_PENDING_SYNC_QUEUE);
      return mCurBuffer.Reset();
    case ME_MORE:
      log("consumer sync trynext");
      return ReturnBuffer();
    default:
      ZudCheck(false, "Should not be here.");
      return ZudLogPrint(LOG_ERROR, mRole.tag, "Error:%d", decision);
  }
  // Without this state the next step would take a new record over the one that still waits for
  // room.
  if (ProcessCurrentBuffer() == ME_MORE) mState = STATE_BUFFER;
}

std::optional<int32_t> CClockedConsumer::ProcessNonData() {
  if (!ZudCheck(mCurBuffer.GetBufferType() != ETYPE_BUFFER_NONE, "Should not be here.")) {
    ZudLogPrint(LOG_ERROR, mRole.tag, "Get Noinit cur buffer");
    return ME_WRONG_STATE;
  }
  if (mCurBuffer.GetBufferType() != ETYPE_BUFFER_EOS) return std::nullopt;
  // Called while the record is still in mCurBuffer, so that an override can read from it.
  NotifyEOS();
  ReturnBuffer();
  return ME_NOT_NOW;
}

SMsg CClockedConsumer::MessageOfMedia(int32_t code) const {
  SMsg message(code);
  message.param.setInt32("media_type", mRole.mediaType);
  return message;
}

int32_t CClockedConsumer::ReportEndOfStream() {
  const int32_t result = NotifyEngineSync(MessageOfMedia(MSG_PLAYBACK_EOS));
  // Set whatever the engine answers. DoFlush lifts it with all other flags.
  SetPending(ETYPE_PENDING_EOS);
  return result;
}

int32_t CClockedConsumer::ProcessCmd(SCmd& cmd) {
  ZudLogPrint(LOG_VERBOSE, mRole.tag, "%s ::ProcessCmd %d", mRole.className, cmd.code);
  switch (cmd.code) {
    case CMD_MODULE_PAUSE:
      DoPause();
      break;
    case CMD_MODULE_RESUME:
      DoResume();
      break;
    case CMD_FLUSH:
      DoFlush();
      break;
    case CMD_MODULE_STOP:
      DoStop();
      break;
    case CMD_CLOCK_NOTIFY:
      DoClockNotify(cmd);
      break;
    case CMD_RESET:
      DoReset();
      break;
    case CMD_PENDING_CHANGED:  // only wakes the loop
      break;
    default:
      // The override answers the command itself, so the AckCmd below must not be reached.
      return ProcessOwnCmd(cmd);
  }
  return AckCmd(cmd, ME_OK);
}

int32_t CClockedConsumer::ProcessOwnCmd(SCmd& cmd) {
  ZudCheck(false, "Should not be here.");
  ZudLogPrint(LOG_ERROR, mRole.tag, "wrong cmd %d.\n", cmd.code);
  return AckCmd(cmd, ME_OK);
}

void CClockedConsumer::DoFlush() {
  ClearClockNotify();
  CleanSyncQueue();
  ReturnBuffer();
  ClearAllPending();
}

void CClockedConsumer::DoStop() {
  mbRun = false;
  CleanSyncQueue();
  ReturnBuffer();
}

void CClockedConsumer::DoReset() {
  mCurBuffer.Reset();
  mbResync = true;
  mbFirstSyncDisabled = false;
  mLastMainTime = -1;
}

int32_t CClockedConsumer::TimeNotify(int64_t now) {
  // Nothing is posted if the base reports an error.
  if (const int32_t error = CModuleConsumer::TimeNotify(now)) return error;
  SCmd notify(CMD_CLOCK_NOTIFY);
  notify.param.setInt64("current_time", now);
  return PostCmd(std::move(notify));
}

void CClockedConsumer::DoClockNotify(const SCmd& cmd) {
  if (IsPending(ETYPE_PENDING_EOS)) return;
  int64_t now = 0;
  cmd.param.findInt64("current_time", &now);

  // ProcessCurrentBuffer works on mCurBuffer only, so a record that waits there for another try is
  // set aside and put back after the loop.
  CGBuffer inHand = std::exchange(mCurBuffer, {});
  for (int32_t found = ME_MORE; found == ME_MORE;) {
    found = RemoveFromSyncQueue(mCurBuffer, now);
    if (found == ME_NOT_NOW) break;
    // ME_MORE says that a later record is due as well. With pictures for 300, 340 and 380 ms held
    // and the time at 1000, the first two go back unseen and 380 is shown.
    const bool overtaken = found == ME_MORE && mRole.skipsOverdue;
    overtaken ? ReturnBuffer() : ProcessHeldBuffer();
  }
  mCurBuffer = std::move(inHand);

  // With two records left input is taken again; with three it stays shut.
  if (IsPending(ETYPE_PENDING_SYNC_QUEUE) && GetSyncQueueSize() <= kFewHeld)
    ClearPending(ETYPE_PENDING_SYNC_QUEUE);
}

void CClockedConsumer::ProcessHeldBuffer() {
  // The caller refills mCurBuffer next, so a record that finds no room goes back unplayed.
  if (ProcessCurrentBuffer() == ME_MORE) ReturnBuffer();
}

int32_t CClockedConsumer::ConsumerSyncQueue() {
  ZudLogPrint(LOG_INFO, mRole.tag, "ConsumerSyncQueue Left num:%d", GetSyncQueueSize());
  CGBuffer inHand = std::exchange(mCurBuffer, {});
  while (PopSyncedBuffer(mCurBuffer) != ME_NOT_NOW) ProcessHeldBuffer();
  mCurBuffer = std::move(inHand);
  return ME_OK;
}

int32_t CClockedConsumer::CleanSyncQueue() {
  ZudLogPrint(LOG_INFO, mRole.tag, "CleanSyncQueue Left num:%d", GetSyncQueueSize());
  // Pops into a variable of its own, so that SyncCurrentBuffer can call this with a record in
  // mCurBuffer.
  for (CGBuffer held; PopSyncedBuffer(held) != ME_NOT_NOW;) mpCurInPipe->ReleaseBuffer(held);
  return ME_OK;
}
