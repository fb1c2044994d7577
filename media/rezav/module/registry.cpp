/*
 * Keeps one process-wide entry list per module kind and picks an entry for a request by score.
 */
#include "media/rezav/module/registry.h"

namespace {
// Constant initialisation makes the lists ready before any static initialiser registers an entry.
constinit EntryList<SModuleRegEntry> gEntries[KIND_CONSUMER + 1];
}  // namespace

void RegisterModule(ModuleKind kind, const SModuleRegEntry* entry) { gEntries[kind].Add(entry); }

std::vector<const SModuleRegEntry*> RegisteredModules(ModuleKind kind) {
  return gEntries[kind].All();
}

const SModuleRegEntry* ChooseModule(const std::vector<const SModuleRegEntry*>& entries,
                                    const ModuleRequest& request) {
  // With scores 5, 8 and 8 the first 8 wins, and ClearParser runs for the 5 alone.
  return HighestBidder(
      entries, [&](const SModuleRegEntry& entry) { return entry.ParseModule(request); },
      [](const SModuleRegEntry& entry) { entry.ClearParser(); });
}
