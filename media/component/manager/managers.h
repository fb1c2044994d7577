#pragma once

// The managers of one engine's graph. Ask the configuration for them:
//   config->GetManager<CManagerModules>()
//
// Their tables are locked, and no lock is held while a filter or module is called. What a look-up
// returns stays valid while it is held, also when it leaves the graph meanwhile: the last user
// deletes it. So hold it briefly, and never hold a module on a thread that the module owns.

#include "media/component/manager/component_manager.h"
#include "media/component/manager/filter_manager.h"
#include "media/component/manager/module_manager.h"
#include "media/component/manager/pipe_manager.h"
#include "media/component/manager/pipeline_manager.h"

// For ZudGeneralConfig::Create: the makers of the filter, module, pipe and pipeline managers.
ManagerMakers GraphManagerMakers();
