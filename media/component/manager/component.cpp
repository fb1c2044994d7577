#include "media/component/manager/component.h"

#include "media/rezav/config/config.h"
#include "media/rezav/module/registry.h"

namespace {
constinit EntryList<SComponentRegEntry> gEntries;
}  // namespace

int32_t CComponent::GetId() const {
  const auto* env = Query<IConfigEnvContext>(mpConfig);
  return env ? env->GetDataSourceId() : -1;
}

int32_t CComponent::Enable(int32_t value) {
  mEnabled = value;
  return ME_OK;
}

void RegisterComponent(const SComponentRegEntry* entry) { gEntries.Add(entry); }
void UnregisterComponent(const SComponentRegEntry* entry) { gEntries.Remove(entry); }
std::vector<const SComponentRegEntry*> RegisteredComponents() { return gEntries.All(); }
