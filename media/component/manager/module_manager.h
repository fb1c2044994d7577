#pragma once

#include <array>
#include <atomic>
#include <optional>
#include <vector>

#include "media/component/manager/active_filter.h"

class CManagerPipelines;

struct ModuleRecord {
  sp<IModule> module{};
  int32_t filterIndex = 0;
  ModuleKind kind = KIND_SOURCER;
  MediaCounts inputs{};
  MediaCounts pending{};  // connections that still wait for a downstream module
  bool bound = false;     // none waits any more
};

// Owns the modules of an engine. Any thread may call.
class CManagerModules : public virtual CObject, public IManagerModules, public IModuleNumbers {
 public:
  static constexpr ManagerKind kManager = MANAGER_MODULES;
  // Over the engine's whole life.
  static constexpr int32_t kMaxModules = 512;
  // For the kind flags: sourcers and consumers.
  static constexpr int32_t kKindOuter = 3;

  static Owned<CManagerModules> Create(ZudGeneralConfig* owner) {
    return Owned<CManagerModules>(new CManagerModules(owner));
  }

  const char* GetObjectName() const override { return "Manager Modules"; }
  void Dump() override;
  int32_t SetManagers() override;
  int64_t NextModuleIndex() override { return mNextIndex++; }

  // ME_NOT_NOW beyond kMaxModules.
  int32_t AddModule(IFilter* filter, sp<IModule> module);
  // Its pipes must be gone. The last user deletes it.
  int32_t RemoveModule(const IObject* module);
  // Destroys its output pipes, releases its input pipes and removes it.
  int32_t UnplugAndRemove(IModule* module);

  // The flags that modules of this kind get when they are added.
  int32_t SetKindFlag(int32_t kind, uint32_t bits);
  int32_t ClearKindFlag(int32_t kind, uint32_t bits);

  // Gives the module a new output pipe.
  int32_t BindModuleOutputPipe(IModule* module, MediaType type);
  // Without a pipe, through the one that `up` was given last.
  int32_t ConnectModule(IModule* down, IModule* up, MediaType type, sp<IPipe> pipe = nullptr);

  // Both only compare the address, so that one from an old message may be asked for.
  std::optional<ModuleRecord> FindModuleRecord(const IObject* module) const;
  sp<IModule> ShareModule(const IObject* module) const;

  std::vector<sp<IModule>> FindFilterModules(int32_t filterIndex) const;
  bool HasFilterModules(int32_t filterIndex) const;
  // The filter's first module that still waits for a downstream module of this type.
  sp<IModule> FindAcceptingModule(IFilter* filter, MediaType type) const;
  // The first of that kind with an input of this type; MEDIA_ANY for any.
  sp<IModule> FindModule(ModuleKind kind, MediaType type) const;
  sp<IModule> FindUnboundModule(ModuleKind kind, MediaType type) const;
  sp<IModuleView> FindModuleView(ModuleKind kind, MediaType type) override {
    return FindModule(kind, type);
  }

  // ForceExit on every module, consumers first.
  int32_t AllModulesAction(int32_t flag);

 private:
  explicit CManagerModules(ZudGeneralConfig* owner) : mpOwner(owner) {}

  template <class Matches>
  sp<IModule> First(Matches matches) const;
  template <class Matches>
  std::vector<sp<IModule>> All(Matches matches) const;
  int32_t ChangeKindFlags(int32_t kind, uint32_t set, uint32_t clear);
  void CountConnection(const IModule* up, MediaType type);

  ZudGeneralConfig* const mpOwner;
  CManagerPipes* mpManagerPipes = nullptr;
  CManagerPipelines* mpManagerPipelines = nullptr;
  std::atomic<int64_t> mNextIndex{0};

  mutable CMutex mLock;                // guards the rest
  std::vector<ModuleRecord> mModules;  // in the order they were added
  int32_t mEverAdded = 0;
  std::array<uint32_t, KIND_CONSUMER + 1> mKindFlags{};
};
