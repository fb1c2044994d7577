#include "media/pipeline/filter/sourcer_filter.h"

#include <algorithm>
#include <utility>

#include "common/osal/zud_log.h"
#include "media/component/manager/managers.h"
#include "media/rezav/config/config.h"
#include "media/rezav/module/sourcer.h"

namespace {
constexpr CGeneralFilter::Role kRole{"CGeneralSourcerFilter", "GenSrcFlter", KIND_SOURCER,
                                     MEDIA_ANY};
constexpr int32_t kReasonBase = -100;  // a score below it is this less an error code
constexpr int64_t kJumpCheckDelayMs = 2000;

constexpr const char* kUsePipe = "Use this output pipe";
constexpr const char* kOnlyAccept = "Only perform accept";
constexpr const char* kKeepPipe = "keep source output pipe";
constexpr const char* kDontStart = "Donot start consumer&processer";

SCmd CmdAbout(int32_t code, IModule* module, MediaType type) {
  SCmd cmd(code);
  cmd.first = static_cast<IObject*>(module);
  cmd.mediaType = type;
  return cmd;
}

bool IsSet(const SCmd& cmd, const char* name) {
  int32_t value = 0;
  return cmd.param.findInt32(name, &value) && value != 0;
}

template <class T>
void CopyPointer(const SCmd& from, const char* name, SCmd& to) {
  T* pointer = nullptr;
  if (from.param.findPointer(name, &pointer) && pointer) to.param.setPointer(name, pointer);
}

// The one that the command names, else that of the first enabled track.
sp<IPipe> PipeToReAccept(const SCmd& cmd, IModule* module) {
  const auto* endpoint = Query<CPipeAble>(module);
  if (!endpoint) return nullptr;
  if (IObject* named = nullptr; cmd.param.findPointer(kUsePipe, &named)) {
    const std::vector<sp<IPipe>> pipes = endpoint->GetOutputPipes(cmd.mediaType);
    const auto found =
        std::ranges::find_if(pipes, [&](const sp<IPipe>& pipe) { return pipe.get() == named; });
    return found == pipes.end() ? nullptr : *found;
  }
  const auto track = module->GetFirstEnabledTrack(cmd.mediaType);
  return track ? endpoint->GetSpecificOutputPipe(cmd.mediaType, *track) : nullptr;
}
}  // namespace

CGeneralSourcerFilter::CGeneralSourcerFilter(IMsgSink* engine, ZudGeneralConfig* config)
    : CGeneralFilter(kRole, engine, config),
      mpEnv(Query<IConfigEnvContext>(config)),
      mpManagerPipelines(config->GetManager<CManagerPipelines>()) {}

int32_t CGeneralSourcerFilter::AcceptSource(IConfigEnvContext* env) {
  int32_t reason = 0;
  const int32_t result = Accept(env->GetSourceContext(), &reason);
  if (result == ME_NO_MODULE) {
    mpConfig->GetStatisticsMessages()->GetErrorReport()->param.setInt32("statis error source",
                                                                        reason);
  }
  return result;
}

int32_t CGeneralSourcerFilter::AcceptNextSource(IConfigEnvContext* env) {
  int32_t reason = 0;
  return Accept(env->GetNextSourceContext(), &reason);
}

int32_t CGeneralSourcerFilter::Accept(SourceContext* source, int32_t* reason) {
  const ModuleRequest request{.owner = this, .config = mpConfig, .source = source};
  const SModuleRegEntry* const best = HighestBidder(
      RegisteredModules(KIND_SOURCER),
      [&](const SModuleRegEntry& entry) {
        mpParser = &entry;
        const int32_t score = entry.ParseModule(request);
        *reason = score < kReasonBase ? kReasonBase - score : 0;
        return score;
      },
      [](const SModuleRegEntry& entry) { entry.ClearParser(); });
  mpParser = best;
  if (!best) {
    ZudLogPrint(LOG_ERROR, mTag, "No Find Source!");
    return ME_NO_MODULE;
  }

  ZudLogPrint(LOG_INFO, mTag, "Find Source Module:%s", best->name);
  const sp<IModule> module = best->Create(request);
  if (!module) {
    ZudLogPrint(LOG_ERROR, mTag, "Create Module Failed. %s", best->name);
    return ME_FAILED;
  }
  if (const int32_t error = mpManagerModules->AddModule(this, module)) return error;
  source->module = module.get();
  return ME_OK;
}

int32_t CGeneralSourcerFilter::ForceStop() {
  ZudLogPrint(LOG_INFO, mTag, "CGeneralSourcerFilter ForceStop...mpParser(%p)",
              static_cast<const void*>(mpParser.load()));
  if (mpManagerModules->HasFilterModules(mSpec.index)) return ME_OK;
  if (const SModuleRegEntry* parser = mpParser.exchange(nullptr)) parser->ClearParser();
  return ME_OK;
}

int32_t CGeneralSourcerFilter::SelectTrack(IModule* module, const SCmd& engineCmd) {
  SCmd select = CmdAbout(CMD_SELECT_TRACK, module, engineCmd.mediaType);
  for (const char* name : {"track", "extra", "paused"}) {
    if (int32_t value = 0; engineCmd.param.findInt32(name, &value))
      select.param.setInt32(name, value);
  }
  ZudLogPrint(LOG_INFO, mTag, "SelectTrack type:%d", select.mediaType);
  return SendCmd(std::move(select));
}

int32_t CGeneralSourcerFilter::ChangeSource(IModule* module, const char* uri,
                                            const AMessage* headers) {
  SCmd change = CmdAbout(CMD_CHANGE_SOURCE, module, MEDIA_NONE);
  change.param.setPointer("uri", uri);
  change.param.setPointer("headers", headers);
  ZudLogPrint(LOG_INFO, mTag, "ChangeSource");
  return SendCmd(std::move(change));
}

int32_t CGeneralSourcerFilter::ReAccept(IModule* module, MediaType type,
                                        const ReAcceptOptions& options) {
  SCmd again = CmdAbout(CMD_REACCEPT_MODULE, module, type);
  if (options.pipe) again.param.setPointer<IObject>(kUsePipe, options.pipe.get());
  again.param.setInt32(kOnlyAccept, options.onlyAccept);
  again.param.setInt32(kKeepPipe, options.keepPipe);
  again.param.setInt32(kDontStart, options.dontStart);
  return SendCmd(std::move(again));
}

void CGeneralSourcerFilter::OnPipeCmd() {
  ZudCheck(false, "Should not be here.");
  ZudLogPrint(LOG_ERROR, mTag, "Source get data");
  ReplyToSender(kAcceptRefused);
}

void CGeneralSourcerFilter::OnQueueCmd(SCmd& cmd) {
  if (IsFilterPipeCmd(cmd) && KeepUntilRoom(cmd.mediaType)) {
    mKeptCmd = std::move(cmd);
    return;
  }
  ProcessCmd(cmd);  // also one without a pipe: it fails, but its sender is answered
}

int32_t CGeneralSourcerFilter::ProcessOwnCmd(SCmd& cmd) {
  switch (cmd.code) {
    case CMD_ACCEPT_MODULE:
      return DoAcceptModule(cmd.mediaType);
    case CMD_REACCEPT_MODULE:
      return ReAcceptModule(cmd);
    case CMD_PIPE_SPACE:
      return OnPipeSpace();
    case CMD_CLEAR_EOS:
      return ME_OK;
    case CMD_SELECT_TRACK:
      return DoSelectTrack(cmd);
    case CMD_CHANGE_SOURCE:
      return DoChangeSource(cmd);
    default:
      return CGeneralFilter::ProcessOwnCmd(cmd);
  }
}

int32_t CGeneralSourcerFilter::DoAcceptModule(MediaType type) {
  ZudLogPrint(LOG_INFO, mTag, "CGeneralSourcerFilter::DoAcceptModule, MediaType:%s",
              MediaTypeName(type));
  while (const sp<IModule> module = mpManagerModules->FindAcceptingModule(this, type)) {
    ZudLogPrint(LOG_INFO, mTag, "Get Module:%s", module->GetModuleName());
    if (const int32_t error = AcceptNewOutput(module.get(), type)) return error;
  }
  return ME_OK;
}

int32_t CGeneralSourcerFilter::AcceptNewOutput(IModule* module, MediaType type) {
  int32_t result = mpManagerModules->BindModuleOutputPipe(module, type);
  if (result == ME_OK) result = SendAccept(module, type);
  if (result != ME_OK) {
    ZudLogPrint(LOG_ERROR, mTag, "Accept Sourcer Module Failed, Module:%s, MediaType:%s",
                module->GetModuleName(), MediaTypeName(type));
  }
  return result;
}

int32_t CGeneralSourcerFilter::RemoveOldPipeline(IModule* module, MediaType type, bool keepPipe,
                                                 sp<IPipe>& pipe) {
  const sp<CPipeline> old = mpManagerPipelines->FindPipeline(module, pipe);
  if (!old) {
    ZudLogPrint(LOG_ERROR, mTag, "ReAccpet Module but meet null pipeline!");
    return ME_NOT_EXIST;
  }
  old->RetireDownstream(keepPipe ? PIPELINE_KEEP_SOURCE_DATA : PIPELINE_DESTROY_SOURCE_PIPE);
  if (keepPipe) return ME_OK;

  if (const auto track = module->GetFirstEnabledTrack(type))
    Query<IModuleSourcer>(module)->SetSpecifiedIdentity(*track, type);
  if (const int32_t error = mpManagerModules->BindModuleOutputPipe(module, type)) return error;
  pipe = Query<CPipeAble>(module)->GetActiveOutputPipe(type);
  return ME_OK;
}

int32_t CGeneralSourcerFilter::ReAcceptModule(const SCmd& cmd) {
  const sp<IModule> module = ModuleOf(cmd);
  if (!ZudCheck(module != nullptr, "CHECK (module no NULL) failed!")) return ME_FAILED;
  const MediaType type = cmd.mediaType;
  sp<IPipe> pipe = PipeToReAccept(cmd, module.get());
  if (!IsSet(cmd, kOnlyAccept)) {
    if (const int32_t error = RemoveOldPipeline(module.get(), type, IsSet(cmd, kKeepPipe), pipe))
      return error;
  }
  if (!pipe) return ME_NOT_EXIST;

  ZudLogPrint(LOG_INFO, mTag, "Perform ReAccept Module in %s", mSpec.name);
  if (const int32_t error = SendAccept(module.get(), type, pipe)) {
    ZudLogPrint(LOG_ERROR, mTag, "ReAccept Sourcer Module Failed, Module:%s, MediaType:%s",
                module->GetModuleName(), MediaTypeName(type));
    return error;
  }
  const sp<CPipeline> pipeline = mpManagerPipelines->FindPipeline(module.get(), pipe);
  if (!ZudCheck(pipeline != nullptr, "CHECK (newPipeline no NULL) failed!")) return ME_FAILED;
  pipeline->ApplySyncPipeline();
  if (!IsSet(cmd, kDontStart)) pipeline->RunPipeline(SELECT_DOWNSTREAM);
  return ME_OK;
}

int32_t CGeneralSourcerFilter::DoChangeSource(const SCmd& cmd) {
  const sp<IModule> module = ModuleOf(cmd);
  if (!ZudCheck(module != nullptr, "CHECK (module no NULL) failed!")) return ME_FAILED;
  SCmd change(CMD_CHANGE_MODULE_SOURCE);
  CopyPointer<const char>(cmd, "uri", change);
  CopyPointer<const AMessage>(cmd, "headers", change);
  module->SendModuleCmd(std::move(change), true);
  return ME_OK;
}

int32_t CGeneralSourcerFilter::MsgProc(SMsg& msg) {
  switch (msg.code) {
    case MSG_SOURCE_PTS_JUMP:
      OnPtsJump(msg);
      break;
    case MSG_CHECK_SOURCE_PTS_JUMP:
      ZudLogPrint(LOG_INFO, mTag, "Filter receive MSG_CHECK_SOURCE_PTS_JUMP");
      Query<IConfigTimeStamp>(mpConfig)->CheckTimeStampJump();
      break;
    case MSG_AUDIO_DRAINED: {
      const std::scoped_lock lock(mConditionLock);
      mbAudioDrained = true;
      mCondition.Signal();
      return ME_OK;
    }
    case MSG_DATASOURCE_UNDERFLOW:
    case MSG_DATASOURCE_BUFFERDONE:
      RelayToNextSource(msg);
      break;
    case MSG_MEDIA_SET_VIDEO_SIZE:
      ZudLogPrint(LOG_INFO, mTag, "MSG_MEDIA_SET_VIDEO_SIZE(video size change)");
      break;
  }
  return CMsgActiveFilter::MsgProc(msg);
}

void CGeneralSourcerFilter::OnPtsJump(const SMsg& msg) {
  int32_t number = MEDIA_NONE;
  msg.param.findInt32("media_type", &number);
  const auto type = static_cast<MediaType>(number);
  ZudLogPrint(LOG_INFO, mTag, "%s monitor the MSG_SOURCE_PTS_JUMP!", MediaTypeName(type));
  auto* timeStamps = Query<IConfigTimeStamp>(mpConfig);
  timeStamps->MarkPtsJump(type);
  if (timeStamps->GetAVSyncPolicy() == 0) return;
  ZudLogPrint(LOG_INFO, mTag, "post MSG_CHECK_SOURCE_PTS_JUMP");
  PostMsg(SMsg(MSG_CHECK_SOURCE_PTS_JUMP), kJumpCheckDelayMs);
}

void CGeneralSourcerFilter::RelayToNextSource(const SMsg& msg) {
  const IObject* const queued = mpEnv->GetNextSourceContext()->module;
  if (!queued || queued == msg.cp_extra) return;
  const sp<IModule> next = mpManagerModules->ShareModule(queued);
  auto* loading = Query<ILoadingControl>(next.get());
  if (!loading) return;
  if (msg.code == MSG_DATASOURCE_UNDERFLOW) {
    loading->OnUnderflow();
  } else {
    loading->OnBufferDone();
  }
}
