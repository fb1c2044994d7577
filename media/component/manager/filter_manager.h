#pragma once

#include <atomic>
#include <map>
#include <optional>
#include <vector>

#include "media/component/manager/active_filter.h"

// What the engine and the consumer filters note about each of the latter.
enum FilterFlag : uint32_t {
  EFLAG_FILTER_EOS = 1,
  EFLAG_FILTER_CONSUMER_STATE = 2,
  EFLAG_FILTER_FIRST_SYNC = 4,
  EFLAG_FILTER_CAN_SEEK = 8,
};

// Owns the filters of an engine and chains them. The engine's thread builds and removes; any
// thread may look up and use the flags.
class CManagerFilters : public virtual CObject, public IManagerFilters {
 public:
  static Owned<CManagerFilters> Create(ZudGeneralConfig* owner) {
    return Owned<CManagerFilters>(new CManagerFilters(owner));
  }

  const char* GetObjectName() const override { return "Manager Filterss"; }
  void Dump() override;
  int32_t SetPipesManager(IObject* pipes) override;
  int32_t NextFilterIndex() { return mNextIndex++; }

  int32_t AddFilter(sp<IFilter> filter);
  // Ends its thread, and takes its pipes and the modules that it still has out of the graph. The
  // last user deletes it.
  int32_t RemoveFilter(IFilter* filter);
  // Consumers first, and the latest of a kind first.
  int32_t RemoveAllFilters();
  int32_t ForceStopAllFilters(int32_t flag);

  // The first filter of the next kind that serves this media type.
  sp<IFilter> FindNextFilter(IFilter* filter, MediaType type) const;
  // Those with a pipe of this media type; MEDIA_ANY for all.
  std::vector<sp<IFilter>> GetFilterByType(ModuleKind kind, MediaType type) const;
  // Only compares the address. Null for one that is not registered.
  sp<IFilter> ShareFilter(const IObject* filter) const;

  int32_t ConnectFilterChain(IFilter* filter, MediaType type);
  int32_t ConnectFilters(IFilter* up, IFilter* down, MediaType type);
  // Has decoders and consumers made behind every output of the sourcers.
  int32_t DriveAcceptModule();
  // Gives all consumers one new clock observer. Sound leads, else the first of them.
  int32_t ApplyModuleSync();

  int32_t SetManagerFlag(uint32_t bits);
  int32_t ClearManagerFlag(uint32_t bits);
  bool TestManagerFlag(uint32_t bits) const { return (mFlags & bits) != 0; }

  // These three only compare the address: ME_NOT_EXIST for a filter that is not registered.
  int32_t GetFilterFlags(const IObject* filter, uint32_t* flags);
  int32_t SetFilterFlag(const IObject* filter, uint32_t bits);
  int32_t ClearFilterFlag(const IObject* filter, uint32_t bits);
  // For these three only the filters that have modules count.
  int32_t ClearFilterFlags(ModuleKind kind, uint32_t bits);
  // Whether all have one of the bits; also true when there is none.
  bool QueryFilterFlag(ModuleKind kind, uint32_t bits) const;
  // Whether any has.
  bool HasFilterFlag(ModuleKind kind, uint32_t bits) const;

 private:
  struct FilterRecord {
    sp<IFilter> filter;
    int32_t index;
    const char* name;
    uint32_t flags = 0;
  };

  explicit CManagerFilters(ZudGeneralConfig* owner) : mpOwner(owner) {}

  // Nothing for a kind of which no filter was ever added.
  std::optional<std::vector<sp<IFilter>>> FiltersOf(ModuleKind kind) const;
  std::vector<sp<IFilter>> FiltersOrNone(ModuleKind kind) const;
  template <class Work>
  int32_t WithFlags(const IObject* filter, Work work);
  // Whether a filter with modules has (or lacks) the bits; nothing for an unknown kind.
  std::optional<bool> AnyFilter(const char* caller, ModuleKind kind, uint32_t bits,
                                bool having) const;
  bool HasModules(const FilterRecord& record) const;
  int PositionOf(ModuleKind kind) const;

  ZudGeneralConfig* const mpOwner;
  CManagerPipes* mpManagerPipes = nullptr;
  std::atomic<int32_t> mNextIndex{0};
  std::atomic<uint32_t> mFlags{0};

  mutable CMutex mLock{true};                                // taken before the module manager's
  std::map<ModuleKind, std::vector<FilterRecord>> mFilters;  // in the order they were added
};
