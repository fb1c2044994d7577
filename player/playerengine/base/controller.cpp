/*
 * Keeps the list of modules and tells each one when it joins and leaves.
 */
#include "player/playerengine/base/controller.h"

#include <utility>

#include "player/playercore/support/font_downloader.h"

int64_t MXEngineConfiguration::playerCoreType() { return MXDynamicFW::playerCoreType(); }

bool MXEngineController::isVipUser() const {
  const auto* source = configuration.configItem.adDataSource.get();
  return source && source->isVipUser();
}

void MXEngineController::installModule(std::shared_ptr<MXEngineModule> module) {
  mModules << module;
  module->moduleController = this;
  module->moduleControllerDidInstall(this);
}

// The list is emptied before any module is told. Each can still use its controller during the
// call; clearing the pointer then silences it in a relay() under way.
void MXEngineController::uninstallModules() {
  for (const auto& module : std::exchange(mModules, {})) {
    module->moduleContollerWillUninstall(this);
    module->moduleController = nullptr;
  }
}
