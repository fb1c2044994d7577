/*
 * Carries messages two ways: from modules to the engine's own thread through mpFilterMsgQ, and
 * from the engine to the app through a sink or a callback. Each queued message is stamped with the
 * session it was posted in, and SendAppMsg drops those of another session. The app's receivers are
 * guarded by mStateLock.
 */
#include "media/pipeline/engine/active_engine.h"

#include <utility>

#include "common/osal/zud_log.h"

namespace {
constexpr const char* kTag = "fw_base_engine";
constexpr size_t kMsgQueueRoom = 8;

// Underflow and buffer done lie between these, and are never dropped.
bool IsDispensable(int32_t code) {
  return code == MSG_DATASOURCE_INFO || code == MSG_DATASOURCE_STATE ||
         (code >= MSG_DATASOURCE_NETADAPTION && code <= MSG_DATASOURCE_ADVANCE_BUFFLEVEL);
}
}  // namespace

int32_t CActiveEngine::Construct() {
  if (CActiveObject::Construct() != ME_OK) return ME_NOT_CONSTRUCTED;
  // The base class is constructed first because the message queue is attached to its command
  // queue.
  mpFilterMsgQ = CQueue<SMsg>::Create(GetCmdQueue(), this, GetName());
  return mpFilterMsgQ ? ME_OK : ME_NOT_CONSTRUCTED;
}

void* CActiveEngine::QueryInterface(const InterfaceId& id) {
  void* answer = Answer<IActiveEngine, IMsgSink, IAppMsgSink>(this, id);
  return answer ? answer : CActiveObject::QueryInterface(id);
}

int32_t CActiveEngine::GetId() const { return mpConfig ? Env().GetDataSourceId() : -1; }

void CActiveEngine::OnRun() {
  ZudCheck(false, "Should not be here.");
  ZudLogPrint(LOG_ERROR, kTag, "CActiveEngine::OnRun()");
  Reply(ME_NOT_SUPPORTED);
}

int32_t CActiveEngine::ForceExit(int32_t flag) {
  if (flag != 0) return ME_OK;
  // Only flag 0 asks for the exit; with others the call does nothing and still answers ME_OK.
  SendSignal(0);
  mbExited = true;
  return ME_OK;
}

int32_t CActiveEngine::SetAppMsgSink(IAppMsgReceiver* sink) {
  const std::scoped_lock lock(mStateLock);
  mpAppMsgSink = sink;
  return ME_OK;
}

int32_t CActiveEngine::SetAppMsgCallback(AppMsgProc* callback, void* context) {
  const std::scoped_lock lock(mStateLock);
  mAppCallback = {callback, context};
  return ME_OK;
}

AppReporter CActiveEngine::GetAppCallback() const {
  const std::scoped_lock lock(mStateLock);
  return mAppCallback;
}

int32_t CActiveEngine::SendAppMsg(SMsg& msg) {
  std::unique_lock lock(mStateLock);
  const int32_t session = mSessionId;
  IAppMsgReceiver* const sink = mpAppMsgSink;
  const AppReporter callback = mAppCallback;
  // The receiver is called without the lock, so it may itself call back into the engine, for
  // instance to set another sink.
  lock.unlock();

  // An identity of -1 means that none was given, and the present session is filled in. A message
  // from an older session is logged and dropped, but answers ME_OK.
  if (msg.identity == -1) msg.identity = session;
  if (msg.identity != session) {
    ZudLogPrint(LOG_WARNING, kTag,
                "should not comes here, not correct seesion id %d, engine's session id %d.\n",
                msg.identity, session);
  } else if (sink) {
    sink->OnAppMsg(msg);
  } else if (callback.proc) {
    callback.proc(callback.context, msg);
  } else {
    ZudLogPrint(LOG_ERROR, kTag, "no app msg sink or msg call back.\n");
    return ME_FAILED;
  }
  return ME_OK;
}

int32_t CActiveEngine::PostAppMsgCode(int32_t code) { return PostAppMsg(SMsg(code)); }

int32_t CActiveEngine::PostAppMsgCode(int32_t code, const char* name, int32_t value) {
  SMsg msg(code);
  msg.param.setInt32(name, value);
  // This goes straight to the app's receiver on the calling thread.
  return SendAppMsg(msg);
}

int32_t CActiveEngine::PostEngineMsg(SMsg msg) {
  if (!ZudAssert(mpFilterMsgQ != nullptr, "mpFilterMsgQ") ||
      !ZudAssert(mpWorkQ != nullptr, "mpWorkQ"))
    return ME_FAILED;
  // With eight waiting, a ninth progress report is dropped and answered with ME_NOT_NOW, while an
  // underflow is still queued. The limit is thus no upper bound.
  if (const size_t waiting = mpFilterMsgQ->GetDataCnt();
      waiting >= kMsgQueueRoom && IsDispensable(msg.code)) {
    ZudLogPrint(LOG_WARNING, kTag, "Engine Msg Queue is full, msg cnt(%zu),discard code(%d).",
                waiting, msg.code);
    return ME_NOT_NOW;
  }
  msg.identity = mSessionId;
  return mpFilterMsgQ->PutData(std::move(msg));
}

int32_t CActiveEngine::SendEngineMsg(SMsg msg) {
  ZudLogPrint(LOG_WARNING, kTag, "SendEngineMsg is not thread safe yet, replaced by PostEngineMsg");
  // The mark is cleared because nobody waits for the answer; the caller only learns whether the
  // message was queued.
  msg.ClearSync();
  return PostEngineMsg(std::move(msg));
}

void CActiveEngine::FinishEngineMsg(const SMsg& msg) {
  if (!msg.IsSync()) return;
  const std::scoped_lock senderWaits(mMsgLock);
}

void CActiveEngine::SignalEngineMsg(const SMsg& msg) {
  if (msg.IsSync()) mMsgCondition.Signal();
}
