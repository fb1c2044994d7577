#pragma once

// What the configuration needs of the managers and modules, whose classes stand above it.

#include <functional>
#include <optional>
#include <string>

#include "common/foundation/a_message.h"
#include "media/rezav/base/config_manager.h"

class ZudGeneralConfig;

// Every module. Any thread may ask.
class IModuleView : public virtual IObject {
 public:
  virtual const char* GetModuleName() const = 0;
  // Fills in what the items of `query` ask for.
  virtual int32_t QueryModuleInfo(AMessage* query) = 0;

  // The rest is for sourcers. The first of GetEnabledTracks, if there is one.
  virtual std::optional<int32_t> GetFirstEnabledTrack(MediaType) { return std::nullopt; }
  // The framework's codec type of the current video track, if there is one.
  virtual std::optional<int32_t> GetCurVideoCodecType() { return std::nullopt; }
  // The result of the network adaptor's parameter query; nothing without an adaptor.
  virtual std::optional<int32_t> QueryNetAdaptor(AMessage*) { return std::nullopt; }
};

// Managers that read the player's settings: output HAL, components and quality monitor.
class IManagerSetup : public virtual IObject {
 public:
  virtual int32_t SetupContext(const sp<AMessage>& config) = 0;
};

class IManagerHAL : public IManagerSetup {
 public:
  static constexpr ManagerKind kManager = MANAGER_HAL;

  // Hands the record of IConfigHAL::GetHalSettings to the open outputs.
  virtual int32_t ApplyHalSettings() = 0;
};

class IManagerFilters : public virtual IObject {
 public:
  static constexpr ManagerKind kManager = MANAGER_FILTERS;

  virtual int32_t SetPipesManager(IObject* pipes) = 0;
};

class IManagerModules : public virtual IObject {
 public:
  static constexpr ManagerKind kManager = MANAGER_MODULES;

  // Fetches the other managers that it works with.
  virtual int32_t SetManagers() = 0;
  // What FindModule finds. The module stays while the answer is held.
  virtual sp<IModuleView> FindModuleView(ModuleKind kind, MediaType type) = 0;
};

// A complete pipeline at one moment.
struct PipelineState {
  int32_t sourcePipeCount = 0;
  int32_t decoderPipeCount = 0;
  std::string decoderName{};
};

class IManagerPipelines : public virtual IObject {
 public:
  static constexpr ManagerKind kManager = MANAGER_PIPELINES;

  // Fetches the other managers that it works with.
  virtual int32_t SetManagers() = 0;
  virtual bool IsVideoPipelinesEmpty() = 0;
  virtual bool IsAudioPipelinesEmpty() = 0;
  virtual int32_t GetBufferedCounts(int32_t* video, int32_t* audio) = 0;
  // Of the pipeline that FindSiblingPipeline finds.
  virtual std::optional<PipelineState> GetSiblingPipelineState(IObject* sourcer,
                                                               MediaType type) = 0;
};

// How the registry makes its managers; a maker returns null on failure. An engine has no manager
// whose maker is left empty. While a maker runs, the owner does not answer IConfigManager yet.
struct ManagerMakers {
  template <class Manager>
  using Maker = std::function<Owned<Manager>(ZudGeneralConfig* owner)>;

  Maker<IManagerHAL> hal{};
  Maker<IManagerPipelines> pipelines{};
  Maker<IManagerFilters> filters{};
  Maker<IManagerModules> modules{};
  Maker<IObject> pipes{};
  Maker<IManagerSetup> qualityMonitor{};
};
