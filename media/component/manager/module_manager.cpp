/*
 * Keeps the table of the graph's modules, ties each to its filter by the filter's index, and
 * connects them through pipes. AddModule records how many downstream connections a module waits
 * for, ConnectModule counts one off, and a module with none left is bound and no longer offered to
 * new downstream modules. The look-ups copy references out under the lock, so that modules are
 * called without it. SetManagers must run before pipes are made or taken apart here, since it
 * fetches the pipe manager.
 */
#include "media/component/manager/module_manager.h"

#include <algorithm>
#include <utility>

#include "common/osal/zud_log.h"
#include "media/component/manager/managers.h"
#include "media/rezav/config/config.h"

namespace {
constexpr const char* kTag = "manager_modules";

// An entry that was counted down to zero stays in the map, so the number is tested and not just
// the presence of the type.
bool Counts(const MediaCounts& counts, MediaType type) {
  return std::ranges::any_of(counts, [type](const auto& entry) {
    return entry.second > 0 && (type == MEDIA_ANY || entry.first == type);
  });
}

auto Holding(const IObject* module) {
  return [module](const ModuleRecord& record) { return record.module.get() == module; };
}

auto OfFilter(int32_t index) {
  return [index](const ModuleRecord& record) { return record.filterIndex == index; };
}

// A module reports to its filter until it is deleted, so whoever holds the one holds the other.
sp<IModule> HoldTogether(sp<IFilter> filter, sp<IModule> module) {
  // Members are destroyed in reverse order, so the module goes first and can still report to its
  // filter while it is deleted.
  struct Both {
    sp<IFilter> filter;
    sp<IModule> module;
  };
  const auto both = std::make_shared<Both>(Both{std::move(filter), std::move(module)});
  // Points at the module but shares the ownership of the pair, so each copy of this pointer keeps
  // the filter alive too.
  return {both, both->module.get()};
}

int32_t NoEndpoint() {
  ZudLogPrint(LOG_ERROR, kTag, "Get PipeAble Interface Failed!");
  return ME_NOT_EXIST;
}
}  // namespace

template <class Matches>
sp<IModule> CManagerModules::First(Matches matches) const {
  const std::scoped_lock lock(mLock);
  const auto found = std::ranges::find_if(mModules, matches);
  return found == mModules.end() ? nullptr : found->module;
}

// Returns a snapshot in the order of adding. Modules added or removed afterwards do not change it,
// and those in it stay alive while it is held.
template <class Matches>
std::vector<sp<IModule>> CManagerModules::All(Matches matches) const {
  std::vector<sp<IModule>> found;
  const std::scoped_lock lock(mLock);
  for (const ModuleRecord& record : mModules) {
    if (matches(record)) found.push_back(record.module);
  }
  return found;
}

int32_t CManagerModules::SetManagers() {
  mpManagerPipelines = mpOwner->GetManager<CManagerPipelines>();
  ZudAssert(mpManagerPipelines != nullptr, "mpManagerPipelines != NULL");
  mpManagerPipes = mpOwner->GetManager<CManagerPipes>();
  ZudAssert(mpManagerPipes != nullptr, "mpManagerPipes != NULL");
  return ME_OK;
}

int32_t CManagerModules::AddModule(IFilter* filter, sp<IModule> module) {
  if (!ZudCheck(module && filter, "CHECK (pModule != NULL && filter != NULL) failed!"))
    return ME_FAILED;
  ModuleSpec* const spec = module->GetModuleSpec();
  const FilterSpec* const owner = filter->GetFilterSpec();
  const auto* filters = mpOwner->GetManager<CManagerFilters>();
  const bool last = owner->kind == KIND_CONSUMER;
  // The filter's kind decides the start: in a consumer filter nothing is pending and the module is
  // bound at once. Elsewhere a module with inputs {video 1, audio 2} waits for three connections.
  ModuleRecord record{
      .module = HoldTogether(filters ? filters->ShareFilter(filter) : nullptr, std::move(module)),
      .filterIndex = owner->index,
      .kind = spec->kind,
      .inputs = spec->inputs,
      .pending = last ? MediaCounts() : spec->inputs,
      .bound = last};

  // Taken only after ShareFilter has returned, because the filter manager's lock comes before this
  // one in the lock order.
  const std::scoped_lock lock(mLock);
  if (mEverAdded >= kMaxModules) {
    ZudLogPrint(LOG_ERROR, kTag, "Module num reach max(%d)!reject!", kMaxModules);
    return ME_NOT_NOW;
  }
  ++mEverAdded;
  // Kind flags replace the module's own flags as a whole; when they are zero, the module keeps
  // what it had.
  if (const uint32_t flags = mKindFlags[spec->kind]) spec->flags = flags;
  mModules.push_back(std::move(record));
  return ME_OK;
}

int32_t CManagerModules::RemoveModule(const IObject* module) {
  const sp<IModule> leaving = ShareModule(module);  // so that it is not deleted under the lock
  // Declared after the reference above, so it is released before that reference is dropped.
  const std::scoped_lock lock(mLock);
  return std::erase_if(mModules, Holding(module)) > 0 ? ME_OK : ME_NOT_EXIST;
}

int32_t CManagerModules::UnplugAndRemove(IModule* module) {
  // The pipes go while the module is still registered, since RemoveModule expects them gone. Only
  // the result of the removal is returned.
  mpManagerPipes->DestroyOutputPipes(module);
  mpManagerPipes->ReleaseInputPipes(module);
  return RemoveModule(module);
}

int32_t CManagerModules::ChangeKindFlags(int32_t kind, uint32_t set, uint32_t clear) {
  const std::scoped_lock lock(mLock);
  for (const ModuleKind each : {KIND_SOURCER, KIND_DECODER, KIND_CONSUMER}) {
    // A kind that matches none of these changes nothing and still gives ME_OK. Modules already in
    // the table keep their flags.
    if (kind == each || (kind == kKindOuter && each != KIND_DECODER))
      mKindFlags[each] = (mKindFlags[each] | set) & ~clear;
  }
  return ME_OK;
}

int32_t CManagerModules::SetKindFlag(int32_t kind, uint32_t bits) {
  return ChangeKindFlags(kind, bits, 0);
}

int32_t CManagerModules::ClearKindFlag(int32_t kind, uint32_t bits) {
  return ChangeKindFlags(kind, 0, bits);
}

int32_t CManagerModules::BindModuleOutputPipe(IModule* module, MediaType type) {
  if (!ShareModule(module)) {
    ZudLogPrint(LOG_ERROR, kTag, "The module don't add to manager.");
    return ME_NOT_EXIST;
  }
  auto* writer = Query<CPipeAble>(module);
  if (!writer) return NoEndpoint();
  const sp<IPipe> pipe = mpManagerPipes->CreateModulePipe(module, type);
  return pipe ? pipe->ConnectUpstream(writer) : ME_NO_MEMORY;
}

int32_t CManagerModules::ConnectModule(IModule* down, IModule* up, MediaType type, sp<IPipe> pipe) {
  auto* writer = Query<CPipeAble>(up);
  auto* reader = Query<CPipeAble>(down);
  if (!writer || !reader) return NoEndpoint();
  ZudLogPrint(LOG_DEBUG, kTag, "ConnectModule, up:%s, down%s.", up->GetModuleName(),
              down->GetModuleName());

  if (!pipe) pipe = writer->GetActiveOutputPipe(type);
  if (!pipe) {
    ZudLogPrint(LOG_ERROR, kTag, "Get up stream output pipe failed during connect module!");
    return ME_NOT_EXIST;
  }
  if (const int32_t error = pipe->ConnectDownstream(reader)) return error;
  if (const int32_t error = pipe->SetListenerMainQ(reader->GetMainQueue())) return error;
  // Counted only once the pipe has its reader and its listener queue, so after a failure `up`
  // still waits for a module.
  CountConnection(up, type);
  return ME_OK;
}

void CManagerModules::CountConnection(const IModule* up, MediaType type) {
  const std::scoped_lock lock(mLock);
  const auto record = std::ranges::find_if(mModules, Holding(up));
  if (record == mModules.end()) return;
  // From {video 1, audio 1}, a video connection leaves {video 0, audio 1} and the module unbound;
  // an audio one then makes it bound. A second video connection would change nothing.
  if (Counts(record->pending, type)) --record->pending[type];
  record->bound = !Counts(record->pending, MEDIA_ANY);
}

std::optional<ModuleRecord> CManagerModules::FindModuleRecord(const IObject* module) const {
  const std::scoped_lock lock(mLock);
  const auto record = std::ranges::find_if(mModules, Holding(module));
  return record == mModules.end() ? std::nullopt : std::optional(*record);
}

sp<IModule> CManagerModules::ShareModule(const IObject* module) const {
  return First(Holding(module));
}

std::vector<sp<IModule>> CManagerModules::FindFilterModules(int32_t filterIndex) const {
  std::vector<sp<IModule>> modules = All(OfFilter(filterIndex));
  if (modules.empty())
    ZudLogPrint(LOG_WARNING, kTag, "FindFilterModules no find modules for %d", filterIndex);
  return modules;
}

bool CManagerModules::HasFilterModules(int32_t filterIndex) const {
  const std::scoped_lock lock(mLock);
  return std::ranges::any_of(mModules, OfFilter(filterIndex));
}

sp<IModule> CManagerModules::FindAcceptingModule(IFilter* filter, MediaType type) const {
  // The index is read while the closure is built, before First takes the lock, so the filter is
  // not called under it.
  return First([type, index = filter->GetFilterSpec()->index](const ModuleRecord& record) {
    return record.filterIndex == index && !record.bound && Counts(record.pending, type);
  });
}

sp<IModule> CManagerModules::FindModule(ModuleKind kind, MediaType type) const {
  return First([&](const ModuleRecord& record) {
    return record.kind == kind && Counts(record.inputs, type);
  });
}

sp<IModule> CManagerModules::FindUnboundModule(ModuleKind kind, MediaType type) const {
  return First([&](const ModuleRecord& record) {
    // Looks at the declared inputs and not at the pending ones: a module whose video is connected
    // but whose audio still waits is found for video too.
    return record.kind == kind && !record.bound && Counts(record.inputs, type);
  });
}

int32_t CManagerModules::AllModulesAction(int32_t flag) {
  // Works on a snapshot, so that ForceExit runs without the lock and a module may call back into
  // this manager.
  const std::vector<sp<IModule>> modules = All([](const ModuleRecord&) { return true; });
  ZudLogPrint(LOG_INFO, kTag, "AllModulesAction(size %ld)", std::ssize(modules));
  // One pass per kind gives the order from consumers to sourcers; within a kind the order of
  // adding holds.
  for (const ModuleKind kind : {KIND_CONSUMER, KIND_DECODER, KIND_SOURCER}) {
    for (const sp<IModule>& module : modules) {
      if (module->GetModuleSpec()->kind != kind) continue;
      if (auto* active = Query<IActiveObject>(module.get())) {
        active->ForceExit(flag);
      } else {
        ZudLogPrint(LOG_ERROR, kTag, "no activeobject interface");
      }
    }
  }
  return ME_OK;
}

void CManagerModules::Dump() {
  ZudLogPrint(LOG_ALWAYS, kTag, "\t\t------------Dump All the Modules---------------");
  for (const sp<IModule>& module : All([](const ModuleRecord&) { return true; })) module->Dump();
}
