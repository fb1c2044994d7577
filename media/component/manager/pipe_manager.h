#pragma once

#include "media/component/manager/active_filter.h"
#include "media/rezav/pipe/pipe.h"

// Makes the pipes of an engine and takes them out again. A pipe belongs to its writer.
class CManagerPipes : public virtual CObject {
 public:
  static constexpr ManagerKind kManager = MANAGER_PIPES;

  static Owned<CManagerPipes> Create() { return Owned<CManagerPipes>(new CManagerPipes); }

  const char* GetObjectName() const override { return "Manager Pipes"; }

  // Both make a pipe that is not connected yet, as deep as the writer's description says.
  sp<IPipe> CreateFilterPipe(IFilter* upFilter, MediaType type);
  sp<IPipe> CreateModulePipe(IModule* module, MediaType type);

  // All of them, or only the given one. What they hold is dropped, and their readers lose them.
  int32_t DestroyOutputPipes(IObject* endpoint, const sp<IPipe>& only = nullptr);
  // The pipes stay with their writers.
  int32_t ReleaseInputPipes(IObject* endpoint);
  sp<IPipe> GetModuleOutputPipe(IModule* module, MediaType type);

  int32_t AttachPipeHook(IPipe* pipe, IPipeHook* hook);
  int32_t SetupPipeHooks(int32_t) { return ME_OK; }
};
