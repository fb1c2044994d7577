#include "media/rezav/config/manager_registry.h"

#include "common/osal/zud_log.h"
#include "media/rezav/base/clock.h"

Owned<CConfigManager> CConfigManager::Create(ZudGeneralConfig* owner, const ManagerMakers& makers) {
  Owned<CConfigManager> registry(new CConfigManager(owner));
  return registry->Construct(makers) == ME_OK ? std::move(registry) : nullptr;
}

CConfigManager::~CConfigManager() { ZudLogPrint(LOG_VERBOSE, kNoTag, "~CConfigManager Done"); }

template <class Manager>
bool CConfigManager::Make(ManagerKind kind, const ManagerMakers::Maker<Manager>& maker) {
  if (!maker) return true;
  mGeneralManager[kind] = maker(mpOwner).release();
  return mGeneralManager[kind] != nullptr;
}

int32_t CConfigManager::Construct(const ManagerMakers& makers) {
  if (!ZudCheck(Make(MANAGER_HAL, makers.hal), "CHECK (mGeneralManager.pHAL no NULL) failed!"))
    return ME_FAILED;
  mGeneralManager[MANAGER_CLOCK] = CManagerClock::Create().release();
  if (!ZudCheck(GetManager(MANAGER_CLOCK), "CHECK (mGeneralManager.pClock no NULL) failed!"))
    return ME_FAILED;
  if (!Make(MANAGER_PIPELINES, makers.pipelines) || !Make(MANAGER_FILTERS, makers.filters) ||
      !Make(MANAGER_MODULES, makers.modules))
    return ME_FAILED;
  if (!ZudCheck(Make(MANAGER_PIPES, makers.pipes),
                "CHECK (mGeneralManager.pPipes no NULL) failed!"))
    return ME_FAILED;
  if (auto* filters = GetManager<IManagerFilters>())
    filters->SetPipesManager(GetManager(MANAGER_PIPES));
  if (!Make(MANAGER_QUALITY_MONITOR, makers.qualityMonitor))
    ZudLogPrint(LOG_WARNING, kNoTag, "Create Daduzarur Manager Filed!");
  return ME_OK;
}

void CConfigManager::Delete() {
  DeleteManagers();
  CObject::Delete();
}

void CConfigManager::DeleteManagers() {
  // The monitor goes first: after a forced stop its thread still runs and reads the others.
  static constexpr ManagerKind kOrder[] = {
      MANAGER_QUALITY_MONITOR, MANAGER_HAL,     MANAGER_CLOCK, MANAGER_PIPELINES,
      MANAGER_FILTERS,         MANAGER_MODULES, MANAGER_PIPES, MANAGER_COMPONENT};
  const CThread::NoExit cleanUp;
  for (const ManagerKind kind : kOrder) {
    IObject* manager = mGeneralManager[kind].exchange(nullptr);
    if (auto* clock = dynamic_cast<CManagerClock*>(manager)) clock->Stop();
    SafeDeleteObject(manager);
  }
}

int32_t CConfigManager::SetupContext(const sp<AMessage>& config) {
  SetupManager(MANAGER_HAL, config);
  if (auto* modules = GetManager<IManagerModules>()) modules->SetManagers();
  if (auto* pipelines = GetManager<IManagerPipelines>()) pipelines->SetManagers();
  SetupManager(MANAGER_COMPONENT, config);
  SetupManager(MANAGER_QUALITY_MONITOR, config);
  return ME_OK;
}

void CConfigManager::SetupManager(ManagerKind kind, const sp<AMessage>& config) {
  if (auto* manager = dynamic_cast<IManagerSetup*>(GetManager(kind))) manager->SetupContext(config);
}

IObject* CConfigManager::GetManager(int32_t kind) {
  return kind >= 0 && kind < kKinds ? mGeneralManager[kind].load() : nullptr;
}

void CConfigManager::DumpAllManagers() {
  static constexpr struct {
    ManagerKind kind;
    const char* title;
  } kDumped[] = {{MANAGER_FILTERS, "Filters"},
                 {MANAGER_PIPES, "Pipes"},
                 {MANAGER_MODULES, "Modules"},
                 {MANAGER_PIPELINES, "Pipelines"},
                 {MANAGER_SUBTITLE, "Subtitle"}};
  ZudLogPrint(LOG_ALWAYS, kNoTag, "=======================DumpAllManagers========================");
  for (const auto& [kind, title] : kDumped) {
    IObject* manager = GetManager(kind);
    if (!manager) continue;
    ZudLogPrint(LOG_ALWAYS, kNoTag, "\t\t------------Manager %s Info---------------", title);
    manager->Dump();
    ZudLogPrint(LOG_ALWAYS, kNoTag, "\t\t------------Manager %s Info Done---------------", title);
  }
  ZudLogPrint(LOG_ALWAYS, kNoTag,
              "=======================DumpAllManagers Done========================");
}

int32_t CConfigManager::SetSubtitleManager(IObject* manager) {
  mGeneralManager[MANAGER_SUBTITLE] = manager;
  return ME_OK;
}

int32_t CConfigManager::SetComponentManager(IObject* manager) {
  mGeneralManager[MANAGER_COMPONENT] = manager;
  return ME_OK;
}

int32_t CConfigManager::SetQualityMonitor(IObject* manager) {
  mGeneralManager[MANAGER_QUALITY_MONITOR] = manager;
  return ME_OK;
}
