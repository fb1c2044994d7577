#pragma once

#include <vector>

#include "media/component/manager/pipeline.h"

class CManagerModules;
class CManagerPipes;

// Learns the pipelines of an engine from the pipes that its modules gain and lose: each output pipe
// of a sourcer starts one. Any thread may look up and count.
class CManagerPipelines : public virtual CObject,
                          public IManagerPipelines,
                          public IPipelineReports {
 public:
  static constexpr ManagerKind kManager = MANAGER_PIPELINES;

  static Owned<CManagerPipelines> Create(ZudGeneralConfig* owner) {
    return Owned<CManagerPipelines>(new CManagerPipelines(owner));
  }

  const char* GetObjectName() const override { return nullptr; }
  void Dump() override;
  int32_t SetManagers() override;

  int32_t AcceptModuleOutput(IModule* module, const sp<IPipe>& pipe, MediaType type) override;
  int32_t AcceptModuleInput(IModule* module, const sp<IPipe>& pipe, MediaType type) override;
  int32_t RemoveModuleOutput(IModule* module, const sp<IPipe>& pipe) override;
  int32_t RemoveModuleInput(IModule* module, const sp<IPipe>& pipe) override;

  // Null unless it is complete.
  sp<CPipeline> FindPipeline(const IObject* sourcer, const sp<IPipe>& sourcePipe) const;
  // That of the sourcer's first enabled track of this type.
  sp<CPipeline> FindSiblingPipeline(IObject* sourcer, MediaType type) const;
  // The clock observer of its consumer, if that has one.
  sp<CClockObserver> FindObserver(const CPipeline& pipeline) const;

  // The modules' threads must have ended.
  int32_t RemoveAllPipelines();
  // Stops and removes the sourcer and what it feeds.
  int32_t RemovePipelinesByModule(IModule* sourcer);

  int32_t GetBufferedCounts(int32_t* video, int32_t* audio) override;
  bool IsVideoPipelinesEmpty() override { return IsEmpty(MEDIA_VIDEO); }
  bool IsAudioPipelinesEmpty() override { return IsEmpty(MEDIA_AUDIO); }
  std::optional<PipelineState> GetSiblingPipelineState(IObject* sourcer, MediaType type) override;

 private:
  friend class CPipeline;
  using PipeMember = std::weak_ptr<IPipe> PipelineInfo::*;

  explicit CManagerPipelines(ZudGeneralConfig* owner) : mpOwner(owner) {}

  std::vector<sp<CPipeline>> Pipelines() const;
  template <class Matches>
  sp<CPipeline> First(Matches matches) const;
  sp<CPipeline> FindByPipe(PipeMember member, const sp<IPipe>& pipe) const;
  int32_t AcceptSourcerModuleOutput(IModule* module, const sp<IPipe>& pipe, MediaType type);
  // Notes who reads the pipe now. False when it is in no pipeline.
  bool SetReader(ModuleKind kind, const sp<IPipe>& pipe, const sp<IModule>& reader);
  // What waits in each complete pipeline of this type.
  std::vector<int32_t> BufferedCounts(MediaType type) const;
  bool IsEmpty(MediaType type) const;

  ZudGeneralConfig* const mpOwner;
  CManagerPipes* mpManagerPipes = nullptr;
  CManagerModules* mpManagerModules = nullptr;

  mutable CMutex mLock;
  std::vector<sp<CPipeline>> mPipelines;  // in the order they were started
};
