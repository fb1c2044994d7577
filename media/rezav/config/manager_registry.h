#pragma once

#include <array>
#include <atomic>

#include "media/rezav/config/manager_interfaces.h"

// Owns the managers of one engine, all but the subtitle manager, which is the engine's. Any thread
// may ask for one.
class CConfigManager : public virtual CObject, public IConfigManager {
 public:
  static Owned<CConfigManager> Create(ZudGeneralConfig* owner, const ManagerMakers& makers);
  explicit CConfigManager(ZudGeneralConfig* owner) : mpOwner(owner) {}
  ~CConfigManager() override;

  void Delete() override;
  // Ends and deletes the managers. Meanwhile they still find those that go after them.
  void DeleteManagers();

  int32_t SetupContext(const sp<AMessage>& config) override;
  using IConfigManager::GetManager;
  IObject* GetManager(int32_t kind) override;
  void DumpAllManagers() override;
  // A manager that these replace is not deleted.
  int32_t SetSubtitleManager(IObject* manager) override;
  int32_t SetComponentManager(IObject* manager) override;
  int32_t SetQualityMonitor(IObject* manager) override;

 private:
  static constexpr int32_t kKinds = MANAGER_QUALITY_MONITOR + 1;

  int32_t Construct(const ManagerMakers& makers);
  // False when there is a maker and it failed.
  template <class Manager>
  bool Make(ManagerKind kind, const ManagerMakers::Maker<Manager>& maker);
  void SetupManager(ManagerKind kind, const sp<AMessage>& config);

  ZudGeneralConfig* const mpOwner;
  std::array<std::atomic<IObject*>, kKinds> mGeneralManager{};
};
