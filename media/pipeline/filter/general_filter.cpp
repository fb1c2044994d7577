/*
 * Runs a filter's loop, which takes commands from its own queue and from filter pipes as mState
 * allows. While running it serves both; a pipe command goes to OnPipeCmd, which may keep it by
 * moving to STATE_BUFFER, and ProcessKeptCmd carries it out once there is room. While pending or
 * in error the loop reads the queue alone. SendAccept and ReplyToSender are the two ends of one
 * exchange: the sender waits in the first until the receiver calls the second.
 */
#include "media/pipeline/filter/general_filter.h"

#include <utility>

#include "common/osal/zud_log.h"
#include "media/component/manager/module_manager.h"

// mTag holds just the pointer, so className has to outlive the filter, as a string literal does.
CGeneralFilter::CGeneralFilter(const Role& role, IMsgSink* engine, ZudGeneralConfig* config)
    : CMsgActiveFilter(engine, config), CPipeAble(config), mTag(role.className) {
  mSpec.name = role.name;
  mSpec.kind = role.kind;
  mSpec.mediaType = role.mediaType;
}

CGeneralFilter::~CGeneralFilter() { ZudLogPrint(LOG_INFO, mTag, "Destroy %s Done!", mTag); }

int32_t CGeneralFilter::Construct() {
  ZudLogPrint(LOG_VERBOSE, mTag, "****%s::Construct .\n", mTag);
  mSpec.index = NextFilterIndex();
  const int32_t result = CMsgActiveFilter::Construct();
  if (result != ME_OK) ZudLogPrint(LOG_ERROR, mTag, "%s::Construct fail err %d .\n", mTag, result);
  return result;
}

void CGeneralFilter::Delete() {
  ZudLogPrint(LOG_INFO, mTag, "%s Delete...", mTag);
  ZudAssert(!mpManagerModules->HasFilterModules(mSpec.index), "GetModules().isEmpty()");
  ZudAssert(GetOutputPipes(MEDIA_ANY).empty(), "mOutputPipe.isEmpty()");
  ZudAssert(GetInputPipes().empty(), "mInputPipe.isEmpty()");
  CMsgActiveFilter::Delete();
}

void CGeneralFilter::Dump() {
  ZudLogPrint(LOG_ALWAYS, mTag, "\t\t\t*****Filter:%s, has module num:%ld*****", mSpec.name,
              std::ssize(GetModules()));
  ZudLogPrint(LOG_ALWAYS, mTag, "\t\t\t*****input Pipe %ld, out pipe %ld*****",
              std::ssize(GetInputPipes()), std::ssize(GetOutputPipes(MEDIA_ANY)));
}

void* CGeneralFilter::QueryInterface(const InterfaceId& id) {
  void* answer = Answer<CPipeAble>(this, id);
  return answer ? answer : CMsgActiveFilter::QueryInterface(id);
}

void CGeneralFilter::OnRun() {
  mState = STATE_RUNNING;
  Reply(ME_OK);
  while (mbRun) {
    if (mState == STATE_RUNNING) {
      WaitForWork();
    } else if (mState == STATE_BUFFER) {
      WorkOnKeptCmd();
    } else {
      if (!ZudCheck(mState == STATE_PENDING || mState == STATE_FILTER_ERROR, "Should not be here."))
        ZudLogPrint(LOG_ERROR, mTag, "mState:%d", mState.load());
      SCmd cmd;
      GetCmd(cmd);
      ProcessCmd(cmd);
    }
  }
  ZudLogPrint(LOG_INFO, mTag, "%s OnRun Exit!\n", mTag);
}

void CGeneralFilter::WaitForWork() {
  SCmd cmd;
  PipeInput input;
  const QueueWait found = WaitInput(cmd, input);
  if (found == QUEUE_MSG) OnQueueCmd(cmd);
  if (found != QUEUE_DATA) return;
  mFilterCmd = std::get<SFilterCmd>(std::move(input.record));
  // Both members have to be in place before OnPipeCmd, which may reply at once.
  mpSourcePipe = std::move(input.pipe);
  OnPipeCmd();
}

bool CGeneralFilter::KeepUntilRoom(MediaType type) {
  mpNeededPipe = GetOutputPipe(type);
  if (!mpNeededPipe) {
    ZudLogPrint(LOG_ERROR, mTag, "Wrong cmd mediatype:%s", MediaTypeName(type));
    EnterFilterError();
    return false;
  }
  mState = STATE_BUFFER;
  return true;
}

// A null mpNeededPipe means that the kept command needs no room. If the pipe is full the command
// stays in mFilterCmd and the filter goes pending, so that its queue is still served. The state is
// set back before ProcessKeptCmd, or a state chosen in there would be overwritten.
void CGeneralFilter::WorkOnKeptCmd() {
  if (mpNeededPipe && mpNeededPipe->GetPipeFreeCount() <= 0) {
    SetPending(ETYPE_PENDING_WAITOUT);
    return;
  }
  mpNeededPipe = nullptr;
  mState = STATE_RUNNING;
  ProcessKeptCmd();
}

int32_t CGeneralFilter::OnPipeSpace() {
  if (IsPending(ETYPE_PENDING_WAITOUT) && HasRoomyOutputPipe()) ClearPending(ETYPE_PENDING_WAITOUT);
  return ME_OK;
}

int32_t CGeneralFilter::ProcessCmd(SCmd& cmd) {
  if (IsCommonCmd(cmd)) {
    ZudLogPrint(LOG_VERBOSE, mTag, "Common Cmd processsed by inherited class.");
    return CMsgActiveFilter::ProcessCmd(cmd);
  }
  ZudLogPrint(LOG_VERBOSE, mTag, "%s::ProcessCmd:%d.\n", mTag, cmd.code);
  const int32_t result = ProcessOwnCmd(cmd);
  // Even a discarded command is acknowledged.
  AckCmd(cmd, result);
  return result;
}

int32_t CGeneralFilter::ProcessOwnCmd(SCmd& cmd) {
  if (cmd.code == CMD_STOP_RUN) {
    ZudLogPrint(LOG_INFO, mTag, "%s Stop\n", mTag);
    mbRun = false;
  } else {
    ZudLogPrint(LOG_VERBOSE, mTag, "Discard cmd %d.\n", cmd.code);
  }
  return ME_OK;
}

int32_t CGeneralFilter::SendAccept(IModule* module, MediaType type, const sp<IPipe>& pipe) {
  const sp<IPipe> output = GetOutputPipe(type);
  if (!output) return ME_FAILED;
  SFilterCmd accept{SCmd(FILTER_CMD_ACCEPT_MODULE)};
  accept.mediaType = type;
  // Sent as an IObject*, the type that ModuleOf asks for. It owns nothing: the receiver looks the
  // module up in the graph and gets null if it has gone.
  accept.first = static_cast<IObject*>(module);
  if (pipe) accept.second = pipe;
  const int32_t answer = output->SendToPipe(std::move(accept));
  ZudLogPrintId(LOG_VERBOSE, mSpec.name, mSpec.index, "DoAcceptModule return from SendToPipe");
  return answer;
}

// To be called once for each pipe command. It empties both members, so the request can't be read
// afterwards, and a second call would find no pipe.
void CGeneralFilter::ReplyToSender(int32_t answer) {
  std::exchange(mpSourcePipe, nullptr)
      ->ReleaseBuffer(std::exchange(mFilterCmd, SFilterCmd()), answer);
}

sp<IModule> CGeneralFilter::ModuleOf(const SCmd& cmd) const {
  return mpManagerModules->ShareModule(cmd.First<IObject>());
}

ModuleRequest CGeneralFilter::RequestOfFilterCmd() {
  return {.owner = this,
          .config = mpConfig,
          .upstream = ModuleOf(mFilterCmd),
          .mediaType = mFilterCmd.mediaType};
}
