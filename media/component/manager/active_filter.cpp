#include "media/component/manager/active_filter.h"

#include <algorithm>
#include <utility>

#include "common/osal/zud_log.h"
#include "media/component/manager/managers.h"
#include "media/rezav/config/config.h"

namespace {
constexpr const char* kTag = "fw_base_filter";

// What a filter hands to its modules as it is.
constexpr int32_t kModuleCmds[] = {
    CMD_MODULE_PAUSE, CMD_MODULE_RESUME,  CMD_FLUSH,        CMD_MODULE_STOP,
    CMD_RESET,        CMD_BEGIN_PLAYBACK, CMD_SEEK,         CMD_ADVANCE_BUFFLEVEL,
    CMD_DROP_FRAME,   CMD_SNAPSHOT,       CMD_RESET_DECODER};

bool IsModuleCmd(const SCmd& cmd) { return std::ranges::count(kModuleCmds, cmd.code) > 0; }
}  // namespace

CActiveFilter::CActiveFilter(IMsgSink* engine, ZudGeneralConfig* config)
    : CActiveObject("Filter"),
      mpConfig(config),
      mpManagerModules(config->GetManager<CManagerModules>()),
      mpManagerFilters(config->GetManager<CManagerFilters>()),
      mpManagerPipes(config->GetManager<CManagerPipes>()),
      mpEngineSink(engine) {}

CActiveFilter::~CActiveFilter() {
  ZudLogPrint(LOG_VERBOSE, kTag, "~CActiveFilter\n");
  mpWorkQ.reset();
  ZudLogPrint(LOG_VERBOSE, kTag, "~CActiveFilter Done\n");
}

void* CActiveFilter::QueryInterface(const InterfaceId& id) {
  void* answer = Answer<IFilter>(this, id);
  return answer ? answer : CActiveObject::QueryInterface(id);
}

int32_t CActiveFilter::GetId() const {
  const auto* env = Query<IConfigEnvContext>(mpConfig);
  return env ? env->GetDataSourceId() : -1;
}

int32_t CActiveFilter::NextFilterIndex() { return mpManagerFilters->NextFilterIndex(); }

int32_t CActiveFilter::SetMediaType(MediaType type) {
  mSpec.mediaType = type;
  return ME_OK;
}

std::vector<sp<IModule>> CActiveFilter::GetModules() {
  return mpManagerModules->FindFilterModules(mSpec.index);
}

sp<IModule> CActiveFilter::GetModule(int32_t index) {
  const std::vector<sp<IModule>> modules = GetModules();
  return index >= 0 && index < std::ssize(modules) ? modules[index] : nullptr;
}

void CActiveFilter::Retire() {
  if (!mpWorkQ) return;
  mpWorkQ->End();
  GetCmdQueue()->Close(ME_NOT_NOW);  // whoever still holds the filter waits for nobody
}

int32_t CActiveFilter::ForceStop() {
  ZudLogPrint(LOG_WARNING, kTag, "Should Redefine CActiveFilter::ForceStop");
  return ME_OK;
}

bool CActiveFilter::IsCommonCmd(const SCmd& cmd) const {
  return IsModuleCmd(cmd) || cmd.code == CMD_REMOVE_MODULES || cmd.code == CMD_RUN_MODULES;
}

bool CActiveFilter::IsFilterPipeCmd(const SCmd& cmd) const {
  return cmd.code == CMD_ACCEPT_MODULE || cmd.code == CMD_REACCEPT_MODULE ||
         cmd.code == CMD_SELECT_TRACK;
}

int32_t CActiveFilter::ProcessCmd(SCmd& cmd) {
  int32_t result = ME_OK;
  if (IsModuleCmd(cmd)) {
    result = DoModuleCmd(cmd);
  } else if (cmd.code == CMD_REMOVE_MODULES) {
    result = DoRemoveModules();
  } else if (cmd.code == CMD_RUN_MODULES) {
    result = DoRunModules();
  } else {
    ZudCheck(false, "Should not be here.");
    ZudLogPrint(LOG_ERROR, kTag, "cmd.code:%d", cmd.code);
  }
  AckCmd(cmd, result);
  return result;
}

int32_t CActiveFilter::DoModuleCmd(const SCmd& cmd) {
  ZudLogPrint(LOG_VERBOSE, kTag, "CActiveFilter DoModuleCmd Cmd:%d.\n", cmd.code);
  int32_t result = ME_OK;
  for (const sp<IModule>& module : GetModules())
    result = module->SendModuleCmd(cmd, cmd.code != CMD_BEGIN_PLAYBACK);
  return result;
}

int32_t CActiveFilter::DoRemoveModules() {
  ZudLogPrint(LOG_VERBOSE, kTag, "CActiveFilter DoRemoveModules.\n");
  for (const sp<IModule>& module : GetModules()) mpManagerModules->UnplugAndRemove(module.get());
  return ME_OK;
}

int32_t CActiveFilter::DoRunModules() {
  ZudLogPrint(LOG_VERBOSE, kTag, "CActiveFilter DoRunModules.\n");
  DoModuleCmd(SCmd(CMD_RUN));
  return ME_OK;
}

SMsg CActiveFilter::Signed(SMsg msg) {
  ZudAssert(msg.p_extra == nullptr, "msg.p_extra == NULL");
  msg.p_extra = this;
  return msg;
}

int32_t CActiveFilter::PostEngineMsg(SMsg msg) {
  return mpEngineSink->PostMsg(Signed(std::move(msg)));
}

int32_t CActiveFilter::SendEngineMsg(SMsg msg) {
  return mpEngineSink->SendMsg(Signed(std::move(msg)));
}

int32_t CMsgActiveFilter::Construct() {
  if (CActiveObject::Construct() != ME_OK) {
    ZudLogPrint(LOG_ERROR, kTag, "CMsgActiveFilter::Construct fail err %d .\n", ME_NO_MEMORY);
    return ME_NO_MEMORY;
  }
  if (auto* msgSys = Query<CMsgSys>(mpEngineSink)) mpMsgPort = CMsgPort::Create(this, msgSys);
  return mpMsgPort ? ME_OK : ME_NO_MEMORY;
}

void CMsgActiveFilter::Retire() {
  if (mpMsgPort) mpMsgPort->Close();
  CActiveFilter::Retire();
}

void CMsgActiveFilter::Delete() {
  Retire();
  CActiveFilter::Delete();
}

void* CMsgActiveFilter::QueryInterface(const InterfaceId& id) {
  void* answer = Answer<IMsgSink, IEngineMsgSink>(this, id);
  return answer ? answer : CActiveFilter::QueryInterface(id);
}

int32_t CMsgActiveFilter::PostMsg(SMsg msg, int64_t delayMs) {
  msg.ClearSync();
  return mpMsgPort->PostMsg(std::move(msg), delayMs);
}

int32_t CMsgActiveFilter::SendMsg(SMsg msg) {
  msg.SetSync();
  return mpMsgPort->SendMsg(std::move(msg));
}

int32_t CMsgActiveFilter::MsgProc(SMsg& msg) {
  int32_t direct = 0;
  msg.param.findInt32(kDirectMessageKey, &direct);
  if (direct != 0) return mpEngineSink->MsgProc(msg);
  return msg.IsSync() ? SendEngineMsg(msg) : PostEngineMsg(msg);
}
