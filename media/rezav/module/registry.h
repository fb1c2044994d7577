#pragma once

#include <algorithm>
#include <mutex>
#include <vector>

#include "media/rezav/module/module.h"

// How a filter comes by a kind of module without knowing its class. Called on filter and engine
// threads of all engines at once.
struct SModuleRegEntry {
  const char* name;
  // Null on failure.
  Owned<IModule> (*Create)(const ModuleRequest& request);
  // The higher the better; 0 or less when it cannot serve. A sourcer gives its reason as
  // -100 - code.
  int32_t (*ParseModule)(const ModuleRequest& request);
  // Drops what scoring left behind.
  int32_t (*ClearParser)() = []() -> int32_t { return ME_OK; };
};

// The Create of a class that is made from the request and has a Construct.
template <class Module>
Owned<IModule> CreateModule(const ModuleRequest& request) {
  return CreateObject<Module>(request);
}

// The lists are process-wide, and any thread may call. An entry must outlive all engines; one that
// is listed already keeps its place.
void RegisterModule(ModuleKind kind, const SModuleRegEntry* entry);
// In the order of registration, which decides between equal scores.
std::vector<const SModuleRegEntry*> RegisteredModules(ModuleKind kind);

// Registered entries in their order, each once. Any thread may call.
template <class Entry>
class EntryList {
 public:
  void Add(const Entry* entry) {
    const std::scoped_lock lock(mLock);
    if (std::ranges::count(mEntries, entry) == 0) mEntries.push_back(entry);
  }
  void Remove(const Entry* entry) {
    const std::scoped_lock lock(mLock);
    std::erase(mEntries, entry);
  }
  std::vector<const Entry*> All() const {
    const std::scoped_lock lock(mLock);
    return mEntries;
  }

 private:
  mutable std::mutex mLock;
  std::vector<const Entry*> mEntries;
};

// The first of the entries with the highest score above 0, or null. `outbid` is called for each
// that was the best until a better one came.
template <class Entry, class Score, class Outbid>
const Entry* HighestBidder(const std::vector<const Entry*>& entries, Score score, Outbid outbid) {
  const Entry* best = nullptr;
  int32_t bestScore = 0;
  for (const Entry* entry : entries) {
    const int32_t bid = score(*entry);
    if (bid <= bestScore) continue;
    if (best) outbid(*best);
    best = entry;
    bestScore = bid;
  }
  return best;
}

// The highest bidder for this request.
const SModuleRegEntry* ChooseModule(const std::vector<const SModuleRegEntry*>& entries,
                                    const ModuleRequest& request);
