/*
 * Makes the pipes that join filters or modules, and takes them apart by walking those that an
 * endpoint reports. An object without the CPipeAble interface has no pipes to walk, so the
 * teardown calls fail on it. Outputs are cut at both ends, inputs only at the reader's.
 */
#include "media/component/manager/pipe_manager.h"

#include "common/osal/zud_log.h"

namespace {
constexpr int32_t kDefaultPipeDepth = 48;

// Passes a null pipe through, so the caller can report that none was made.
sp<IPipe> WithMediaType(sp<IPipe> pipe, MediaType type) {
  if (pipe) pipe->SetMediaType(type);
  return pipe;
}
}  // namespace

sp<IPipe> CManagerPipes::CreateFilterPipe(IFilter* upFilter, MediaType type) {
  const FilterSpec* spec = upFilter->GetFilterSpec();
  return WithMediaType(CPipe::CreateFilterPipe(this, spec->name, spec->pipeDepth), type);
}

sp<IPipe> CManagerPipes::CreateModulePipe(IModule* module, MediaType type) {
  const ModuleSpec* spec = module->GetModuleSpec();
  const auto named = spec->outputs.find(type);
  // The module's own depth for this exact media type wins; a type it does not list gets 48.
  const int32_t depth = named == spec->outputs.end() ? kDefaultPipeDepth : named->second;
  return WithMediaType(CPipe::CreateModulePipe(this, spec->name, depth), type);
}

int32_t CManagerPipes::DestroyOutputPipes(IObject* endpoint, const sp<IPipe>& only) {
  const auto* pipeAble = Query<CPipeAble>(endpoint);
  if (!ZudCheck(pipeAble != nullptr, "CHECK (pipeAble no NULL) failed!")) return ME_FAILED;
  for (const sp<IPipe>& pipe : pipeAble->GetOutputPipes(MEDIA_ANY)) {
    // Without `only`, all output pipes go.
    if (only && pipe != only) continue;
    pipe->DisconnectUpstream();
    pipe->DisconnectDownstream();
    pipe->ClearPipe();
  }
  return ME_OK;
}

int32_t CManagerPipes::ReleaseInputPipes(IObject* endpoint) {
  const auto* pipeAble = Query<CPipeAble>(endpoint);
  if (!ZudCheck(pipeAble != nullptr, "CHECK (pipeAble no NULL) failed!")) return ME_FAILED;
  // The writer's end stays connected, as that side belongs to the upstream endpoint.
  for (const sp<IPipe>& pipe : pipeAble->GetInputPipes()) pipe->DisconnectDownstream();
  return ME_OK;
}

sp<IPipe> CManagerPipes::GetModuleOutputPipe(IModule* module, MediaType type) {
  const auto* pipeAble = Query<CPipeAble>(module);
  return pipeAble ? pipeAble->GetOutputPipe(type) : nullptr;
}

int32_t CManagerPipes::AttachPipeHook(IPipe* pipe, IPipeHook* hook) {
  auto* hooks = Query<IPipeHooks>(pipe);
  if (!ZudCheck(hooks != nullptr, "CHECK (wPipe no NULL) failed!")) return ME_FAILED;
  return hooks->AddObserver(hook);
}
