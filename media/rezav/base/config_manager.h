#pragma once

#include "common/foundation/a_message.h"
#include "media/rezav/base/object.h"

enum ManagerKind : int32_t {
  MANAGER_CLOCK = 0,
  MANAGER_FILTERS = 2,
  MANAGER_MODULES = 3,
  MANAGER_PIPES = 4,
  MANAGER_PIPELINES = 5,
  MANAGER_HAL = 6,
  MANAGER_SUBTITLE = 7,
  MANAGER_COMPONENT = 8,
  MANAGER_QUALITY_MONITOR = 9,
};

// The managers of one engine.
class IConfigManager : public virtual IObject {
 public:
  static constexpr InterfaceId kId = interface_id::kConfigManager;

  virtual int32_t SetupContext(const sp<AMessage>& config) = 0;
  // Null for a kind that the engine has no manager of.
  virtual IObject* GetManager(int32_t kind) = 0;
  virtual void DumpAllManagers() = 0;
  virtual int32_t SetSubtitleManager(IObject* manager) = 0;
  virtual int32_t SetComponentManager(IObject* manager) = 0;
  virtual int32_t SetQualityMonitor(IObject* manager) = 0;

  // By class: manager classes name their kind as kManager.
  template <class Manager>
  Manager* GetManager() {
    return dynamic_cast<Manager*>(GetManager(Manager::kManager));
  }
};
