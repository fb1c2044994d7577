#include "media/modules/decoder/decoder_loop.h"

#include "common/osal/zud_log.h"
#include "media/rezav/config/env_context.h"

IModuleSourcer* CDecoderLoop::FindSourcer(const ModuleRequest& request) {
  if (!ZudCheck(request.upstream != nullptr, "CHECK (pModule != NULL) failed!")) return nullptr;
  auto* sourcer = Query<IModuleSourcer>(request.upstream.get());
  ZudCheck(sourcer != nullptr, "CHECK (sourcer != NULL) failed!");
  return sourcer;
}

bool CDecoderLoop::IsDescribed(const ModuleRequest& request, const void* codecInfo) {
  return ZudCheck(request.upstream->GetModuleSpec() && codecInfo,
                  "CHECK (sourcerSpec != NULL || codecInfo != NULL) failed!");
}

CDecoderLoop::~CDecoderLoop() {
  ZudLogPrint(LOG_VERBOSE, mRole.tag, "~%s done.\n", mRole.className);
}

int32_t CDecoderLoop::StartThread() {
  const int32_t result = CActiveObject::Construct();
  if (result != ME_OK)
    ZudLogReport(LOG_ALWAYS, mRole.tag, "%s inherited Construct failed!", mRole.className);
  return result;
}

void CDecoderLoop::Delete() {
  const char* const tag = mRole.tag;
  ZudLogReport(LOG_ALWAYS, tag, "Begin Delete");
  if (mpWorkQ) mpWorkQ->End();
  ReleaseCodec();
  ZudAssert(GetOutputPipes(MEDIA_ANY).empty(), "mOutputPipe.isEmpty()");
  ZudAssert(GetInputPipes().empty(), "mInputPipe.isEmpty()");
  CActiveDecoder::Delete();
  ZudLogReport(LOG_ALWAYS, tag, "Delete done.");
}

void CDecoderLoop::OnRun() {
  mState = STATE_RUNNING;
  Reply(ME_OK);
  for (SCmd cmd; mbRun;) {
    switch (mState) {
      case STATE_RUNNING:
        WaitForWork();
        break;
      case STATE_BUFFER:
        WorkOnBuffer();
        break;
      default:
        if (!ZudCheck(mState == STATE_PENDING || mState == STATE_ERROR, "Should not be here."))
          ZudLogPrint(LOG_ERROR, mRole.tag, "mState:%d", mState.load());
        GetCmd(cmd);
        ProcessCmd(cmd);
    }
  }
  ZudLogReport(LOG_ALWAYS, mRole.tag, "%s", mRole.exitText);
}

void CDecoderLoop::WaitForWork() {
  SCmd cmd;
  const QueueWait found = WaitInputBuffer(cmd);
  if (found == QUEUE_MSG) ProcessCmd(cmd);
  if (found != QUEUE_DATA) return;

  const MediaType type = mpCurInPipe->GetPipeSpec()->media_type;
  mCurOutPipe = GetOutputPipe(type);
  if (mCurOutPipe) {
    mState = STATE_BUFFER;
    return;
  }
  ZudLogReport(mRole.wrongTypeLevel, mRole.tag, "Wrong cmd mediatype:%s", MediaTypeName(type));
  EnterErrorState(ME_FAILED);
}

void CDecoderLoop::WorkOnBuffer() {
  if (mCurOutPipe->GetPipeFreeCount() > 0) return Proceed(ProcessBuffer());
  mPending.SetWaitTarget(mCurOutPipe.get());
  SetPending(ETYPE_PENDING_WAITOUT);
}

void CDecoderLoop::Proceed(int32_t result) {
  if (result != ME_OK && result != ME_END_OF_STREAM) {
    EnterErrorState(result);
    return;
  }
  mState = STATE_RUNNING;
  if (result == ME_END_OF_STREAM) SetPending(ETYPE_PENDING_EOS);
}

int32_t CDecoderLoop::ProcessCmd(SCmd& cmd) {
  ZudLogPrint(LOG_VERBOSE, mRole.tag, "%s %d", mRole.commandText, cmd.code);
  return AckCmd(cmd, Obey(cmd));
}

int32_t CDecoderLoop::Obey(SCmd& cmd) {
  switch (cmd.code) {
    case CMD_MODULE_PAUSE:
      DoPause();
      break;
    case CMD_MODULE_RESUME:
      ClearPending(ETYPE_PENDING_PAUSE);
      break;
    case CMD_FLUSH:
      DoFlush();
      break;
    case CMD_MODULE_STOP:
      DoStop();
      break;
    case CMD_PIPE_SPACE:
      if (IsPending(ETYPE_PENDING_WAITOUT) && HasRoomyOutputPipe())
        ClearPending(ETYPE_PENDING_WAITOUT);
      break;
    case CMD_RESET:
      DoRest();
      break;
    case CMD_PENDING_CHANGED:  // only wakes the loop
      break;
    default:
      return ProcessOwnCmd(cmd);
  }
  return ME_OK;
}

int32_t CDecoderLoop::ProcessOwnCmd(SCmd& cmd) {
  ZudCheck(false, "Should not be here.");
  ZudLogPrint(LOG_ERROR, mRole.tag, "wrong cmd %d.\n", cmd.code);
  return ME_OK;
}

void CDecoderLoop::DoPause() {
  ZudLogReport(LOG_ALWAYS, mRole.tag, "%s::%s enter", mRole.className, "DoPause");
  SetPending(ETYPE_PENDING_PAUSE);
}

void CDecoderLoop::DoFlush() {
  ReturnCurrentBuffer(mpCurInPipe);
  for (const sp<IPipe>& pipe : GetOutputPipes(MEDIA_ANY)) pipe->ClearPipe();
  FlushCodec();
  ClearAllPending();
}

void CDecoderLoop::DoStop() {
  ZudLogReport(LOG_ALWAYS, mRole.tag, "DoStop");
  mbRun = false;
  ReturnCurrentBuffer(mpCurInPipe);
}

void CDecoderLoop::DoRest() {
  ZudLogReport(LOG_ALWAYS, mRole.tag, "DoRest");
  mCurBuffer.Reset();
}

int32_t CDecoderLoop::ReleaseRecord(PipeRecord& record) const {
  CGBuffer& buffer = std::get<CGBuffer>(record);
  if (buffer.GetBufferType() == ETYPE_BUFFER_DATA) return buffer.ReleaseContent();
  ZudLogPrint(LOG_VERBOSE, mRole.tag, "GetBuffertype()=%d.\n", buffer.GetBufferType());
  return ME_NOT_EXIST;
}

int32_t CDecoderLoop::OnReleaseFromPipe(PipeRecord& record) {
  const int32_t result = ReleaseRecord(record);
  PostCmd(SCmd(CMD_PIPE_SPACE));
  return result;
}

bool CDecoderLoop::HasCurrentBuffer() const {
  if (ZudCheck(mCurBuffer.GetBufferType() != ETYPE_BUFFER_NONE, "Should not be here.")) return true;
  ZudLogPrint(LOG_ERROR, mRole.tag, "Get Noinit cur buffer");
  return false;
}

bool CDecoderLoop::CheckOutputPipe() const {
  if (!ZudCheck(mCurOutPipe != nullptr, "CHECK (mCurOutPipe no NULL) failed!")) return false;
  ZudAssert(mCurOutPipe->GetPipeFreeCount() > 0, "mCurOutPipe->GetPipeFreeCount() > 0");
  return true;
}

CGBuffer CDecoderLoop::MakeFrameBuffer(sp<AVFrame> frame, MediaType type, int64_t pts) {
  CGBuffer buffer;
  buffer.SetContent(std::move(frame));
  buffer.SetSource(this);
  buffer.SetBufferType(ETYPE_BUFFER_DATA);
  buffer.SetMediaType(type);
  buffer.pts = mNewestPts = pts;
  return buffer;
}

int32_t CDecoderLoop::PostEndOfStream(int32_t endCode) {
  CGBuffer end;
  end.SetBufferType(ETYPE_BUFFER_EOS);
  end.SetSource(this);
  end.parameter = endCode;
  for (const MediaType type : {MEDIA_VIDEO, MEDIA_AUDIO, MEDIA_SUBTITLE, MEDIA_ANY}) {
    end.SetMediaType(type);
    if (const sp<IPipe> pipe = GetOutputPipe(type)) pipe->PostToPipe(end, true);
  }
  ReturnCurrentBuffer(mpCurInPipe);
  return ME_END_OF_STREAM;
}

sp<AVCodecContext> CDecoderLoop::CarriedCodec() const {
  const auto* const carried = std::any_cast<sp<AVCodecContext>>(&mCurBuffer.GetExtra());
  return carried ? *carried : nullptr;
}

const AMessage& CDecoderLoop::GetSourceParam() const { return mpEnv->GetSourceContext()->options; }

std::optional<int32_t> CDecoderLoop::FindSourceParam(std::string_view name) const {
  int32_t value = 0;
  return GetSourceParam().findInt32(name, &value) ? std::optional(value) : std::nullopt;
}
