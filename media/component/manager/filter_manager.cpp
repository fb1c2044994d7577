#include "media/component/manager/filter_manager.h"

#include <algorithm>
#include <ranges>
#include <utility>

#include "common/osal/zud_log.h"
#include "media/component/manager/managers.h"
#include "media/rezav/config/config.h"

namespace {
constexpr const char* kTag = "manager_filters";
constexpr ModuleKind kKinds[] = {KIND_SOURCER, KIND_DECODER, KIND_CONSUMER};

bool Carries(IFilter* filter, MediaType type) {
  if (type == MEDIA_ANY) return true;
  const auto* endpoint = Query<CPipeAble>(filter);
  return endpoint && (endpoint->GetOutputPipe(type) || endpoint->GetInputPipe(type));
}

// Nothing for a filter without any output.
std::optional<int32_t> AcceptOutputs(IFilter* sourcer) {
  const auto* endpoint = Query<CPipeAble>(sourcer);
  std::optional<int32_t> result;
  for (const MediaType type : {MEDIA_VIDEO, MEDIA_AUDIO, MEDIA_SUBTITLE}) {
    if (!endpoint || !endpoint->GetOutputPipe(type)) {
      ZudLogPrint(LOG_WARNING, kTag, "Skip the %s during accept module!", MediaTypeName(type));
      continue;
    }
    SCmd accept(CMD_ACCEPT_MODULE);
    accept.mediaType = type;
    result = sourcer->SendCmd(std::move(accept));
    if (result != ME_OK) break;
  }
  return result;
}

bool PlaysSound(IModule* consumer) {
  const auto* endpoint = Query<CPipeAble>(consumer);
  return endpoint && endpoint->GetInputPipe(MEDIA_AUDIO);
}
}  // namespace

int32_t CManagerFilters::SetPipesManager(IObject* pipes) {
  auto* manager = dynamic_cast<CManagerPipes*>(pipes);
  if (!ZudCheck(manager != nullptr, "CHECK (pipe no NULL) failed!")) return ME_FAILED;
  mpManagerPipes = manager;
  return ME_OK;
}

int CManagerFilters::PositionOf(ModuleKind kind) const {
  const std::scoped_lock lock(mLock);
  const auto entry = mFilters.find(kind);
  return entry == mFilters.end() ? -1 : static_cast<int>(std::distance(mFilters.begin(), entry));
}

int32_t CManagerFilters::AddFilter(sp<IFilter> filter) {
  if (!ZudCheck(filter != nullptr, "CHECK (pFilter != NULL) failed!")) return ME_FAILED;
  const FilterSpec spec = *filter->GetFilterSpec();
  const std::scoped_lock lock(mLock);
  const int position = PositionOf(spec.kind);
  ZudLogPrint(LOG_DEBUG, kTag, "AddFilter type:%d, index:%d", spec.kind, position);
  std::vector<FilterRecord>& records = mFilters[spec.kind];
  records.push_back({.filter = std::move(filter), .index = spec.index, .name = spec.name});
  if (position >= 0)
    ZudLogPrint(LOG_DEBUG, kTag, "info name:%s, size:%ld", spec.name, std::ssize(records));
  return ME_OK;
}

std::optional<std::vector<sp<IFilter>>> CManagerFilters::FiltersOf(ModuleKind kind) const {
  const std::scoped_lock lock(mLock);
  const auto entry = mFilters.find(kind);
  if (entry == mFilters.end()) return std::nullopt;
  std::vector<sp<IFilter>> filters;
  for (const FilterRecord& record : entry->second) filters.push_back(record.filter);
  return filters;
}

std::vector<sp<IFilter>> CManagerFilters::FiltersOrNone(ModuleKind kind) const {
  return FiltersOf(kind).value_or(std::vector<sp<IFilter>>());
}

sp<IFilter> CManagerFilters::ShareFilter(const IObject* filter) const {
  const std::scoped_lock lock(mLock);
  for (const FilterRecord& record : mFilters | std::views::values | std::views::join) {
    if (record.filter.get() == filter) return record.filter;
  }
  return nullptr;
}

sp<IFilter> CManagerFilters::FindNextFilter(IFilter* filter, MediaType type) const {
  const ModuleKind kind = filter->GetFilterSpec()->kind;
  if (kind == KIND_CONSUMER) return nullptr;
  const auto next = static_cast<ModuleKind>(kind + 1);
  const auto candidates = FiltersOf(next);
  if (!candidates) {
    ZudLogPrint(LOG_WARNING, kTag, "No register filter for need type:%d", next);
    return nullptr;
  }
  const auto found = std::ranges::find_if(*candidates, [type](const sp<IFilter>& candidate) {
    const MediaType served = candidate->GetFilterSpec()->mediaType;
    return served == type || served == MEDIA_ANY;
  });
  return found == candidates->end() ? nullptr : *found;
}

std::vector<sp<IFilter>> CManagerFilters::GetFilterByType(ModuleKind kind, MediaType type) const {
  auto filters = FiltersOf(kind);
  if (!filters) {
    ZudLogPrint(LOG_WARNING, kTag, "GetFilterByType no find filters for %d", kind);
    return {};
  }
  std::erase_if(*filters,
                [type](const sp<IFilter>& filter) { return !Carries(filter.get(), type); });
  return std::move(*filters);
}

int32_t CManagerFilters::ConnectFilterChain(IFilter* filter, MediaType type) {
  const sp<IFilter> next = FindNextFilter(filter, type);
  if (!next) return ME_OK;
  ConnectFilters(filter, next.get(), type);
  return ConnectFilterChain(next.get(), type);
}

int32_t CManagerFilters::ConnectFilters(IFilter* up, IFilter* down, MediaType type) {
  ZudLogPrint(LOG_DEBUG, kTag, "Connect Filters, upFilter:%s, downFilter:%s, mediatype:%s",
              up->GetFilterSpec()->name, down->GetFilterSpec()->name, MediaTypeName(type));
  auto* writer = Query<CPipeAble>(up);
  auto* reader = Query<CPipeAble>(down);
  if (!writer || !reader) {
    ZudLogPrint(LOG_ERROR, kTag, "Get PipeAble Interface Failed!");
    return ME_NOT_EXIST;
  }
  const sp<IPipe> pipe = mpManagerPipes->CreateFilterPipe(up, type);
  if (!pipe) return ME_NO_MEMORY;
  pipe->ConnectUpstream(writer);
  if (const int32_t error = pipe->ConnectDownstream(reader)) return error;
  return pipe->SetListenerMainQ(reader->GetMainQueue());
}

int32_t CManagerFilters::DriveAcceptModule() {
  ZudLogPrint(LOG_DEBUG, kTag, "DriveAcceptModule");
  const auto sourcers = FiltersOf(KIND_SOURCER);
  if (!sourcers) {
    ZudLogPrint(LOG_ERROR, kTag, "Cann't find sourcer filter!");
    return ME_FAILED;
  }
  int32_t result = ME_OK;
  for (const sp<IFilter>& sourcer : *sourcers)
    result = AcceptOutputs(sourcer.get()).value_or(result);
  return result;
}

int32_t CManagerFilters::ApplyModuleSync() {
  const auto filters = FiltersOf(KIND_CONSUMER);
  ZudLogPrint(LOG_DEBUG, kTag, "ApplyModuleSync type:%d, index:%d", KIND_CONSUMER,
              PositionOf(KIND_CONSUMER));
  if (!ZudCheck(filters.has_value(), "Should not be here.")) {
    ZudLogPrint(LOG_ERROR, kTag, "No find consumer filters");
    return ME_NOT_EXIST;
  }

  const sp<CClockObserver> observer = mpOwner->GetManager<CManagerClock>()->CreateObserver();
  sp<IModule> leader;
  for (const sp<IFilter>& filter : *filters) {
    const sp<IModule> module = filter->GetModule(0);
    if (!module) continue;
    auto* consumer = Query<IModuleConsumer>(module.get());
    if (!ZudCheck(consumer != nullptr, "CHECK (consumer no NULL) failed!")) return ME_FAILED;
    ZudLogPrint(LOG_DEBUG, kTag, "%s, SetClockObserver.", module->GetObjectName());
    consumer->SetClockObserver(observer);
    if (!leader || PlaysSound(module.get())) leader = module;
  }
  if (!leader) return ME_OK;
  ZudLogPrint(LOG_DEBUG, kTag, "%s, PermitMainObserver.", leader->GetObjectName());
  Query<IModuleConsumer>(leader.get())->PermitMainObserver();
  return ME_OK;
}

int32_t CManagerFilters::RemoveFilter(IFilter* filter) {
  const bool pipeAble = Query<CPipeAble>(filter) != nullptr;
  ZudCheck(pipeAble, "CHECK (pipeAble no NULL) failed!");
  if (!filter) return ME_FAILED;

  const sp<IFilter> leaving = ShareFilter(filter);  // so that it is not deleted under the lock
  filter->Retire();
  // A forced stop leaves those that are in no complete pipeline, such as a queued next source.
  auto* modules = mpOwner->GetManager<CManagerModules>();
  if (modules->HasFilterModules(filter->GetFilterSpec()->index)) {
    for (const sp<IModule>& module : filter->GetModules()) modules->UnplugAndRemove(module.get());
  }
  if (pipeAble) {
    mpManagerPipes->DestroyOutputPipes(filter);
    mpManagerPipes->ReleaseInputPipes(filter);
  }
  ZudLogPrint(LOG_DEBUG, kTag, "Remove Filter:%s", filter->GetObjectName());

  const std::scoped_lock lock(mLock);
  for (auto& [kind, records] : mFilters)
    std::erase_if(records, [&](const FilterRecord& record) { return record.filter == leaving; });
  return pipeAble ? ME_OK : ME_FAILED;
}

int32_t CManagerFilters::RemoveAllFilters() {
  for (const ModuleKind kind : std::views::reverse(kKinds)) {
    auto filters = FiltersOf(kind);
    if (!filters) {
      ZudLogPrint(LOG_WARNING, kTag, "Filter type(%s) no exit.", "type");
      continue;
    }
    for (; !filters->empty(); filters->pop_back()) RemoveFilter(filters->back().get());
  }
  return ME_OK;
}

int32_t CManagerFilters::ForceStopAllFilters(int32_t flag) {
  for (const ModuleKind kind : kKinds) {
    for (const sp<IFilter>& filter : FiltersOrNone(kind)) {
      if (auto* active = Query<IActiveObject>(filter.get())) active->ForceExit(flag);
    }
  }
  return ME_OK;
}

int32_t CManagerFilters::SetManagerFlag(uint32_t bits) {
  mFlags |= bits;
  return ME_OK;
}

int32_t CManagerFilters::ClearManagerFlag(uint32_t bits) {
  mFlags &= ~bits;
  return ME_OK;
}

template <class Work>
int32_t CManagerFilters::WithFlags(const IObject* filter, Work work) {
  const std::scoped_lock lock(mLock);
  for (FilterRecord& record : mFilters | std::views::values | std::views::join) {
    if (record.filter.get() != filter) continue;
    work(record.flags);
    return ME_OK;
  }
  return ME_NOT_EXIST;
}

int32_t CManagerFilters::GetFilterFlags(const IObject* filter, uint32_t* flags) {
  return WithFlags(filter, [flags](uint32_t held) { *flags = held; });
}

int32_t CManagerFilters::SetFilterFlag(const IObject* filter, uint32_t bits) {
  return WithFlags(filter, [bits](uint32_t& flags) { flags |= bits; });
}

int32_t CManagerFilters::ClearFilterFlag(const IObject* filter, uint32_t bits) {
  return WithFlags(filter, [bits](uint32_t& flags) { flags &= ~bits; });
}

bool CManagerFilters::HasModules(const FilterRecord& record) const {
  return mpOwner->GetManager<CManagerModules>()->HasFilterModules(record.index);
}

int32_t CManagerFilters::ClearFilterFlags(ModuleKind kind, uint32_t bits) {
  const std::scoped_lock lock(mLock);
  const auto entry = mFilters.find(kind);
  if (entry == mFilters.end()) {
    ZudLogPrint(LOG_WARNING, kTag, "ClearFilterFlags Filter type(%s) no exit.", "type");
    return ME_OK;
  }
  for (FilterRecord& record : entry->second) {
    ZudLogPrint(LOG_VERBOSE, kTag, "Filter(%s) flag(%d), clear flag:%d", record.name, record.flags,
                bits);
    if (HasModules(record)) record.flags &= ~bits;
  }
  return ME_OK;
}

std::optional<bool> CManagerFilters::AnyFilter(const char* caller, ModuleKind kind, uint32_t bits,
                                               bool having) const {
  const std::scoped_lock lock(mLock);
  ZudLogPrint(LOG_VERBOSE, kTag, "%s", caller);
  const auto entry = mFilters.find(kind);
  if (entry == mFilters.end()) {
    ZudLogPrint(LOG_WARNING, kTag, "%s Filter type(%s) no exit.", caller, "type");
    return std::nullopt;
  }
  int position = 0;
  for (const FilterRecord& record : entry->second) {
    ZudLogPrint(LOG_VERBOSE, kTag, "Filter(%d, %s) get flag:%d, wanted flag:%d", position++,
                record.name, record.flags, bits);
    if (!HasModules(record)) {
      ZudLogPrint(LOG_VERBOSE, kTag, "No modules filter");
      continue;
    }
    if (((record.flags & bits) != 0) == having) return true;
  }
  return false;
}

bool CManagerFilters::QueryFilterFlag(ModuleKind kind, uint32_t bits) const {
  return !AnyFilter("QueryFilterFlag", kind, bits, false).value_or(true);
}

bool CManagerFilters::HasFilterFlag(ModuleKind kind, uint32_t bits) const {
  return AnyFilter("HasFilterFlag", kind, bits, true).value_or(false);
}

void CManagerFilters::Dump() {
  for (const ModuleKind kind : kKinds) {
    const auto filters = FiltersOf(kind);
    if (!filters) {
      ZudLogPrint(LOG_ALWAYS, kTag, "\t\t------------Filter type(%s) no exit.---------------",
                  "type");
      continue;
    }
    ZudLogPrint(LOG_ALWAYS, kTag, "\t\t------------Filter type(%s) has %ld---------------", "type",
                std::ssize(*filters));
    for (const sp<IFilter>& filter : *filters) filter->Dump();
  }
}
