#pragma once

#include <QList>
#include <QObject>

#include <memory>

#include "player/playerengine/base/configuration.h"
#include "player/playerengine/base/module.h"

// Joins one engine's player with its configuration, modules and delegate. Main thread only.
class MXEngineController : public QObject {
 public:
  explicit MXEngineController(MXEngineConfiguration shared) : configuration(std::move(shared)) {}

  bool isVipUser() const;

  // Behind those that are installed already.
  void installModule(std::shared_ptr<MXEngineModule> module);
  void uninstallModules();

  // Calls the modules in order. One that is uninstalled meanwhile hears nothing more.
  template <class... Parameters, class... Arguments>
  void relay(void (MXEngineModule::*news)(MXEngineController*, Parameters...),
             const Arguments&... arguments) {
    for (const auto& module : QList(mModules)) {
      if (module->moduleController == this) (*module.*news)(this, arguments...);
    }
  }

  MXEngineConfiguration configuration;
  MXEnginePlayState* player = nullptr;  // set before the first module is installed
  kit::Weak<MXEnginePlayerDelegate> playerDelegate;

 private:
  QList<std::shared_ptr<MXEngineModule>> mModules;
};

using MXEngineModuleController = MXEngineController;
