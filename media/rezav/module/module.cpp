/*
 * Gives a pipeline stage its links to the configuration and to its owning filter. DescribeModule
 * fills the spec that GetObjectName and GetModuleName read, so until it runs those names are null.
 * Messages upward look for the owner's sink anew on each call and succeed even without one.
 */
#include "media/rezav/module/module.h"

#include <utility>

#include "media/rezav/config/config.h"

CModule::CModule(const ModuleRequest& request)
    : mpConfig(request.config),
      mpEnv(Query<IConfigEnvContext>(request.config)),
      mpOwner(request.owner),
      mpUpModule(request.upstream) {}

CModule::~CModule() {
  // mpConfig is a plain pointer and is used here, so the configuration must outlive its modules.
  if (mpConfig) mpConfig->ForgetModule(this);
}

void* CModule::QueryInterface(const InterfaceId& id) { return Answer<IModule, IObject>(this, id); }

int32_t CModule::GetId() const { return mpEnv ? mpEnv->GetDataSourceId() : -1; }

int64_t CModule::NextModuleIndex() {
  auto* numbers = mpConfig ? mpConfig->GetManager<IModuleNumbers>() : nullptr;
  // Without a numbering manager the answer is 0, so indices are then not distinct.
  return numbers ? numbers->NextModuleIndex() : 0;
}

void CModule::DescribeModule(const char* name, ModuleKind kind, MediaCounts inputs,
                             MediaCounts outputs) {
  mSpec.index = NextModuleIndex();
  mSpec.name = name;
  mSpec.kind = kind;
  mSpec.inputs = std::move(inputs);
  mSpec.outputs = std::move(outputs);
}

int32_t CModule::NotifyEngine(SMsg msg) {
  msg.sender = this;
  if (auto* sink = Query<IEngineMsgSink>(mpOwner)) sink->PostMsg(std::move(msg));
  return ME_OK;
}

int32_t CModule::NotifyEngineSync(SMsg msg) {
  msg.sender = this;
  if (auto* sink = Query<IEngineMsgSink>(mpOwner)) sink->SendMsg(std::move(msg));
  return ME_OK;
}

int32_t CModule::NotifyEngineDirect(SMsg& msg) {
  auto* sink = Query<IEngineMsgSink>(mpOwner);
  if (!sink) return ME_OK;
  // The mark lands in the caller's own message, which is passed by reference; without a sink it
  // stays unmarked.
  msg.param.setInt32(kDirectMessageKey, 1);
  sink->MsgProc(msg);
  return ME_OK;
}

int32_t CModule::NotifyInfoCode(int32_t infoCode) {
  SMsg info(MSG_DATASOURCE_INFO);
  info.param.setInt32("info_code", infoCode);
  return NotifyEngine(std::move(info));
}

int32_t CModule::ReturnCurrentBuffer(const sp<IPipe>& pipe) {
  // Without a pipe or a buffer nothing is released and the answer is ME_OK. The reset happens even
  // when the pipe reports an error, so a second call cannot give the same buffer back twice.
  const bool due = pipe && mCurBuffer.GetBufferType() != ETYPE_BUFFER_NONE;
  const int32_t result = due ? pipe->ReleaseBuffer(mCurBuffer) : ME_OK;
  mCurBuffer.Reset();
  return result;
}
