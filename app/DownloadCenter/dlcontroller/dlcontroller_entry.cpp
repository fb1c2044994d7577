#include "app/DownloadCenter/dlcontroller/dlcontroller_entry.h"

#include "app/DownloadCenter/dlcontroller/dlcimpl.h"
#include "app/DownloadCenter/dlcontroller/dlcm.h"
#include "common/xo/runtime/log_manager.h"

namespace {

using namespace xo::svc::dlcontroller;
using xo::common::Log_Manager;

constexpr int kBadHandle = -1;
constexpr int kNotUnderstood = -99;

int createController(dlcm& module, const char* workingPath, void** handle) {
  if (!workingPath || !handle) return kBadHandle;
  auto* const controller = new dlcimpl(workingPath);
  module.controllers.insert(controller);
  *handle = controller;
  return 0;
}

int callController(dlcm& module, std::string_view name, void* param, dlcimpl* controller) {
  if (!module.controllers.contains(controller)) return kBadHandle;
  if (name == "internal.releaseDlcontroller") {
    module.controllers.erase(controller);
    controller->stopWatch();
    delete controller;
    return 0;
  }
  if (!param) return kNotUnderstood;
  if (name == "internal.request") return controller->request(*static_cast<dlcrequest*>(param));

  auto* const callback = static_cast<IDLControllerCallback*>(param);
  if (name == "internal.setCallback") {
    controller->setCallback(callback);
  } else if (name == "internal.setCallback2") {
    controller->setCallback2(callback);
  } else {
    return kNotUnderstood;
  }
  return 0;
}

}  // namespace

int dlcontroller_entry(const char* entryName, int, int, void* param, void* handle) {
  dlcm& module = *dlcm::instance();
  const std::string_view name = entryName;
  if (name == "internal.pulse") return module.pulse();
  if (name == "internal.init") return module.init(0, nullptr);
  if (name == "internal.start") return module.start();
  if (name == "internal.stop") return module.stop(0);
  if (name == "internal.fini") return module.fini();
  if (name == "internal.logm" && param) {
    xo::common::Singleton<Log_Manager>::singleton_.reset(static_cast<Log_Manager*>(param), false);
    return 0;
  }
  if (name == "internal.external-func" && param) {
    *static_cast<dlcontroller_entry_function*>(param) = dlcontroller_entry;
    return 0;
  }
  if (name == "internal.createDlcontroller") {
    return createController(module, static_cast<const char*>(param), static_cast<void**>(handle));
  }
  return callController(module, name, param, static_cast<dlcimpl*>(handle));
}

int dlcontroller_startup(dlcontroller_descriptor* descriptor, int reserved) {
  if (!descriptor || reserved > 0) return -1;
  const uint32_t flags = descriptor->flags & dlcontroller_descriptor::kWantsEntry;
  *descriptor = {.format = 1,
                 .type_code = 5002,
                 .tag = "KESTAR",
                 .short_name = "dlcontroller",
                 .full_name = "kestar_dlcontroller",
                 .module_code = 7002,
                 .flags = flags,
                 .entry = flags ? dlcontroller_entry : nullptr};
  return 0;
}
