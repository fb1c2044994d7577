/*
 * Gives an object a thread and a command queue. The thread sits in MainLoop, hands stray commands
 * to OnIdleCmd, and on CMD_RUN enters the owner's OnRun, which then fetches its commands itself
 * until mbRun is cleared. Ending goes through Terminate, which either sends a last command and
 * waits, or signals the thread and closes the queue. CActiveObject forwards to this queue and
 * keeps the state and pending flags that its own thread changes.
 */
#include "media/rezav/base/active_object.h"

#include "common/osal/zud_log.h"

namespace {
constexpr const char* kTag = "fw_base";

SCmd MakeCmd(int32_t code, std::any argument) {
  SCmd cmd(code);
  cmd.first = std::move(argument);
  return cmd;
}
}  // namespace

std::unique_ptr<CWorkQueue> CWorkQueue::Create(IActiveObject* owner) {
  std::unique_ptr<CWorkQueue> queue(new CWorkQueue(owner));
  return queue->Construct() == ME_OK ? std::move(queue) : nullptr;
}

// The queue must exist before the thread, because MainLoop reads from it at once.
int32_t CWorkQueue::Construct() {
  mpCmdQueue = CQueue<SCmd>::Create(nullptr, mpOwner, mpOwner->GetName());
  if (!mpCmdQueue) return ME_NO_MEMORY;
  mpThread = CThread::Create(mpOwner->GetName(), [this] { MainLoop(); });
  return mpThread ? ME_OK : ME_NO_RESOURCE;
}

// May be called repeatedly: the first call resets mpThread, so the one from the destructor returns
// early.
void CWorkQueue::End() {
  const CThread::NoExit cleanUp;
  if (!mpThread) return;
  Terminate();
  mpThread.reset();
}

int32_t CWorkQueue::SendCmd(int32_t code, std::any argument) {
  SCmd cmd = MakeCmd(code, std::move(argument));
  cmd.SetNeedReply();
  return mpCmdQueue->SendMsg(std::move(cmd));
}

int32_t CWorkQueue::PostCmd(int32_t code, std::any argument) {
  return mpCmdQueue->PostMsg(MakeCmd(code, std::move(argument)));
}

int32_t CWorkQueue::SendSignal(int32_t value) {
  if (!mpThread) return ME_OK;
  mpThread->SendSignal(value, mpOwner);
  if (value == 0) mpCmdQueue->Close(ME_NOT_NOW);
  return ME_OK;
}

void CWorkQueue::Terminate() {
  if (mpOwner->IsForceStopped()) {
    ZudLogPrint(LOG_VERBOSE, kTag, "Active force stopped, CMD_TERMINATE no send");
    return;
  }
  // Set before mbRun is read, while Run writes and reads in the opposite order. If mbRun is still
  // false here, a Run that starts later sees mbTerminating and goes back to MainLoop, which then
  // serves CMD_TERMINATE.
  mbTerminating = true;
  if (mpOwner->mbRun) {
    SendSignal(0);  // nobody stopped the run loop, and it does not know CMD_TERMINATE
    return;
  }
  // Whoever must end meanwhile does not wait for the work in hand.
  const std::stop_callback force(CThread::EndToken(), [this] { SendSignal(0); });
  // A failed send is accepted when the calling thread is itself being ended, since the callback
  // above has then closed the queue under it.
  ZudCheck(SendCmd(CMD_TERMINATE) == ME_OK || CThread::IsEnding(), "Terminate");
}

void CWorkQueue::MainLoop() {
  for (SCmd cmd;;) {
    mpCmdQueue->GetMsg(cmd);
    switch (cmd.code) {
      case CMD_RUN:
        Run(cmd);
        break;
      case CMD_STOP_RUN:
        if (cmd.NeedReply()) mpCmdQueue->Reply(ME_OK);
        break;
      case CMD_TERMINATE:
        ZudLogPrint(LOG_VERBOSE, kTag, "CWorkQueue::MainLoop belong to %s perform CMD_TERMINATE\n",
                    mpOwner->GetObjectName());
        // No look at NeedReply: Terminate uses SendCmd for this command and is waiting.
        mpCmdQueue->Reply(ME_OK);
        return;
      default:
        mpOwner->OnIdleCmd(cmd);
    }
  }
}

void CWorkQueue::Run(const SCmd& cmd) {
  mpOwner->mbRun = true;
  // Terminate sets this before it asks for mbRun, so that one of the two notices the other.
  if (mbTerminating) {
    // OnRun would have answered CMD_RUN, but it is not entered, so the sender is released here.
    if (cmd.NeedReply()) mpCmdQueue->Reply(ME_NOT_NOW);
    return;
  }
  ZudLogPrint(LOG_VERBOSE, kTag, "CWorkQueue::MainLoop belong to %s perform OnRun()\n",
              mpOwner->GetObjectName());
  mpOwner->OnRun();
  // Covers an OnRun that returned without a stop command. Left true, it would make Terminate
  // signal an idle thread instead of sending CMD_TERMINATE.
  mpOwner->mbRun = false;
  ZudLogPrint(LOG_VERBOSE, kTag, "CWorkQueue::MainLoop belong to %s perform OnRun(%lu) end\n",
              mpOwner->GetObjectName(), pthread_self());
}

int32_t CActiveObject::Construct() {
  mpWorkQ = CWorkQueue::Create(this);
  return mpWorkQ ? ME_OK : ME_NO_MEMORY;
}

void CActiveObject::Delete() {
  // The thread calls virtual methods of this object, so it has to be gone before the object is
  // taken apart.
  if (mpWorkQ) mpWorkQ->End();
  CObject::Delete();
}

void* CActiveObject::QueryInterface(const InterfaceId& id) {
  void* answer = Answer<IActiveObject>(this, id);
  return answer ? answer : CObject::QueryInterface(id);
}

void CActiveObject::OnIdleCmd(SCmd& cmd) {
  ZudLogPrint(LOG_VERBOSE, kTag, "%s receive not catched cmd(%d)!", GetObjectName(), cmd.code);
  AckCmd(cmd, ME_OK);
}

int32_t CActiveObject::SendCmd(SCmd cmd) {
  cmd.SetNeedReply();
  return GetCmdQueue()->SendMsg(std::move(cmd));
}

int32_t CActiveObject::PostCmd(SCmd cmd) {
  cmd.ClearNeedReply();
  return GetCmdQueue()->PostMsg(std::move(cmd));
}

int32_t CActiveObject::ForceExit(int32_t flag) {
  if (flag != 0) return ME_OK;
  SendSignal(0);
  const int32_t result = ForceStop();
  // From now on Terminate sends nothing, as the closed queue has no one left to answer.
  mbForceStopped = true;
  return result;
}

int32_t CActiveObject::ForceStop() {
  ZudLogPrint(LOG_WARNING, kTag, "Should Redefine CActiveObject::ForceStop");
  return ME_OK;
}

int32_t CActiveObject::AckCmd(const SCmd& cmd, int32_t result) {
  return cmd.NeedReply() ? Reply(result) : ME_OK;
}

int32_t CActiveObject::SetPending(PendingFlag flag) {
  const bool already = IsPending(flag);
  // Saved only on the way in. Otherwise a second flag would save STATE_PENDING itself and the
  // object could not return to its work.
  if (!already && mState != STATE_PENDING) mSavedState = mState;
  mPending.flags |= flag;
  mState = STATE_PENDING;
  return already ? ME_PENDING : ME_OK;
}

int32_t CActiveObject::ClearPending(PendingFlag flag) {
  mPending.flags &= ~flag;
  const bool free = mPending.flags == 0;
  // With WAITOUT and PAUSE set (1 | 2 = 3), clearing WAITOUT leaves 2 and the object stays
  // pending; clearing PAUSE brings back the saved state. An error state is not left this way.
  if (free && mState == STATE_PENDING && mSavedState != STATE_INITIAL) mState = mSavedState;
  PostCmd(SCmd(CMD_PENDING_CHANGED));
  return free ? ME_OK : ME_PENDING;
}

int32_t CActiveObject::ClearAllPending() {
  if (mState != STATE_PENDING) return ME_OK;
  // After a flush the object resumes as running, even if it was in STATE_BUFFER before. WAITOUT,
  // PAUSE and START are not in the list below and go on holding it.
  if (mSavedState != STATE_PENDING) mSavedState = STATE_RUNNING;
  for (const PendingFlag flag :
       {ETYPE_PENDING_EOS, ETYPE_PENDING_SYNC_QUEUE, ETYPE_PENDING_FIRST_SYNC}) {
    if (IsPending(flag)) ClearPending(flag);
  }
  return ME_OK;
}

int32_t CActiveObject::EnterErrorState(int32_t type) {
  ZudLogPrint(LOG_ERROR, kTag, "%s entering Error(type:%d) state(oldState:%d)!", GetObjectName(),
              type, mState.load());
  mState = STATE_ERROR;
  return ME_OK;
}
