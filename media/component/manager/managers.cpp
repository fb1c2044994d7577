/*
 * Names the factory of each graph manager; only the pipe manager's takes no configuration.
 */
#include "media/component/manager/managers.h"

ManagerMakers GraphManagerMakers() {
  return {.pipelines = CManagerPipelines::Create,
          .filters = CManagerFilters::Create,
          .modules = CManagerModules::Create,
          .pipes = [](ZudGeneralConfig*) { return CManagerPipes::Create(); }};
}
