/*
 * Holds the pipes of one endpoint and turns queue reports into records. Adding and removing change
 * the maps under mPipesLock and then, for modules, tell the pipelines manager with the lock
 * released. Lookups by track or identity go through the track table from SetUserData instead of
 * the maps, and give null until it is set. Waiting and peeking both rely on TakeInput to find the
 * reported pipe and draw the record, because a report can be out of date.
 */
#include "media/rezav/module/pipe.h"

#include <algorithm>

#include "common/osal/zud_log.h"
#include "media/rezav/config/config.h"
#include "media/rezav/module/module.h"

namespace {
constexpr const char* kTag = "fw_base_pipeable";
}  // namespace

CPipeAble::CPipeAble(ZudGeneralConfig* config)
    : mpManagerPipelines(config ? config->GetManager<IPipelineReports>() : nullptr) {
  // An endpoint without a configuration is allowed and merely reports nothing; a configuration
  // without the pipelines manager is not.
  if (config) ZudAssert(mpManagerPipelines != nullptr, "mpManagerPipelines != NULL");
}

CPipeAble::~CPipeAble() { ZudLogPrint(LOG_VERBOSE, kTag, "~CPipeAble"); }

int32_t CPipeAble::SetUserData(TrackTable* tracks) {
  mpTracks = tracks;
  return ME_OK;
}

// The query needs the finished derived object to answer it, so its result cannot be fetched in the
// constructor.
IModule* CPipeAble::ReportedModule() { return mpManagerPipelines ? Query<IModule>(this) : nullptr; }

int32_t CPipeAble::AddOutputPipe(const sp<IPipe>& pipe, MediaType type) {
  {
    // The inner block ends the lock before the report, so the manager never runs with mPipesLock
    // held.
    const std::scoped_lock lock(mPipesLock);
    mOutputPipe[type].push_back(pipe);
    mpActiveOutputPipe = pipe;
  }
  if (IModule* module = ReportedModule())
    mpManagerPipelines->AcceptModuleOutput(module, pipe, type);
  return ME_OK;
}

int32_t CPipeAble::AddInputPipe(const sp<IPipe>& pipe, MediaType type) {
  {
    const std::scoped_lock lock(mPipesLock);
    // try_emplace leaves an existing entry alone: a second audio pipe is refused, the first stays
    // connected, and the manager hears nothing.
    if (!mInputPipe.try_emplace(type, pipe).second) {
      ZudLogPrint(LOG_ERROR, kTag, "Buffer Ref Count Don't Support Yet!!!");
      return ME_NO_MODULE;
    }
  }
  if (IModule* module = ReportedModule()) mpManagerPipelines->AcceptModuleInput(module, pipe, type);
  return ME_OK;
}

bool CPipeAble::TakeOutputPipe(const sp<IPipe>& pipe) {
  const std::scoped_lock lock(mPipesLock);
  size_t taken = 0;
  for (auto& [type, pipes] : mOutputPipe) taken += std::erase(pipes, pipe);
  // GetOutputPipe calls front() on whatever list it finds, so an emptied list must leave the map.
  std::erase_if(mOutputPipe, [](const auto& entry) { return entry.second.empty(); });
  // No earlier pipe moves up: after adding A and then B, removing B leaves no active pipe although
  // A is still listed.
  if (mpActiveOutputPipe == pipe) mpActiveOutputPipe = nullptr;
  return taken > 0;
}

int32_t CPipeAble::RemoveOutputPipe(const sp<IPipe>& pipe) {
  if (!TakeOutputPipe(pipe)) {
    ZudLogPrint(LOG_ERROR, kTag, "No output pipe on disconnect");
    return ME_NOT_EXIST;
  }
  if (IModule* module = ReportedModule()) mpManagerPipelines->RemoveModuleOutput(module, pipe);
  // The table can hold the pipe too, and would go on handing it out by track or identity.
  if (TrackTable* tracks = mpTracks) tracks->Unbind(pipe);
  return ME_OK;
}

int32_t CPipeAble::RemoveInputPipe(const sp<IPipe>& pipe) {
  {
    const std::scoped_lock lock(mPipesLock);
    if (std::erase_if(mInputPipe, [&](const auto& entry) { return entry.second == pipe; }) == 0) {
      ZudLogPrint(LOG_ERROR, kTag, "No input pipe on disconnect");
      return ME_NOT_EXIST;
    }
  }
  if (IModule* module = ReportedModule()) mpManagerPipelines->RemoveModuleInput(module, pipe);
  return ME_OK;
}

sp<IPipe> CPipeAble::GetActiveOutputPipe(MediaType type) const {
  const std::scoped_lock lock(mPipesLock);
  if (!mpActiveOutputPipe) return nullptr;
  // The type does not select anything here; it only checks that the caller and the active pipe
  // agree.
  ZudAssert(mpActiveOutputPipe->GetPipeSpec()->media_type == type,
            "mpActiveOutputPipe->GetPipeSpec()->media_type == type");
  return mpActiveOutputPipe;
}

sp<IPipe> CPipeAble::GetSpecificOutputPipe(MediaType type, int32_t track) const {
  const TrackTable* tracks = mpTracks;
  if (!tracks) return nullptr;
  const auto found = tracks->First(
      [&](const TrackRecord& record) { return record.mediaType == type && record.track == track; });
  // A track that is recorded but has no pipe yet also gives null, without the error log.
  if (found) return found->pipe;
  ZudLogPrint(LOG_ERROR, kTag, "GetSpecificOutputPipe Failed!");
  return nullptr;
}

sp<IPipe> CPipeAble::GetIdentityOutputPipe(MediaType type, int32_t identity) const {
  const TrackTable* tracks = mpTracks;
  if (!tracks) return nullptr;
  const auto found = tracks->First([&](const TrackRecord& record) {
    return record.mediaType == type && record.identity == identity;
  });
  if (found) return found->pipe;
  ZudLogPrint(LOG_ERROR, kTag, "GetIdentityOutputPipe Failed, type %d, identity%d!", type,
              identity);
  return nullptr;
}

std::vector<sp<IPipe>> CPipeAble::GetOutputPipes(MediaType type) const {
  const std::scoped_lock lock(mPipesLock);
  std::vector<sp<IPipe>> found;
  for (const auto& [carried, pipes] : mOutputPipe) {
    // Callers get a copy, grouped by media type and in order of adding within each, and can work
    // on it without the lock.
    if (type == MEDIA_ANY || type == carried) found.insert(found.end(), pipes.begin(), pipes.end());
  }
  return found;
}

sp<IPipe> CPipeAble::GetOutputPipe(MediaType type) const {
  const std::scoped_lock lock(mPipesLock);
  const auto entry = mOutputPipe.find(type);
  return entry == mOutputPipe.end() ? nullptr : entry->second.front();
}

std::vector<sp<IPipe>> CPipeAble::GetInputPipes() const {
  const std::scoped_lock lock(mPipesLock);
  std::vector<sp<IPipe>> pipes;
  for (const auto& [type, pipe] : mInputPipe) pipes.push_back(pipe);
  return pipes;
}

sp<IPipe> CPipeAble::GetInputPipe(MediaType type) const {
  const std::scoped_lock lock(mPipesLock);
  const auto entry = mInputPipe.find(type);
  if (entry != mInputPipe.end()) return entry->second;
  ZudLogPrint(LOG_VERBOSE, kTag, "GetInputPipe no pipe for type %s", MediaTypeName(type));
  return nullptr;
}

bool CPipeAble::HasRoomyOutputPipe() const {
  return std::ranges::any_of(GetOutputPipes(MEDIA_ANY), [](const sp<IPipe>& pipe) {
    // One such pipe is enough, and with no pipes the answer is false. The division rounds down: of
    // 5 buffers 3 must be free, and of 4 also 3.
    return pipe->GetPipeFreeCount() > pipe->GetBufferCnt() / 2;
  });
}

// Since the report the pipe may have been cleared, or taken away.
bool CPipeAble::TakeInput(const SDataQueueReport& report, PipeInput& input) const {
  sp<IPipe> pipe;
  {
    const std::scoped_lock lock(mPipesLock);
    for (const auto& [type, candidate] : mInputPipe) {
      // Only addresses are compared, so the reported owner is not touched even if it is gone. The
      // copied reference keeps a match alive once the lock ends.
      if (candidate.get() == report.owner) pipe = candidate;
    }
  }
  // Runs without mPipesLock. A pipe calls OnReleaseFromPipe under its own lock, and a look at the
  // pipes from there takes mPipesLock; taking the two in the opposite order here could deadlock.
  if (!pipe || pipe->GetBuffer(input.record) != ME_OK) return false;
  input.mediaType = pipe->GetPipeSpec()->media_type;
  input.pipe = std::move(pipe);
  return true;
}

QueueWait CPipeAble::WaitInput(SCmd& cmd, PipeInput& input) {
  for (SDataQueueReport report;;) {
    const QueueWait found = GetMainQueue()->WaitDataMsgCircularly(cmd, report);
    // A data report that yields no record is dropped and the wait begins again; any other outcome
    // goes straight to the caller.
    if (found != QUEUE_DATA || TakeInput(report, input)) return found;
  }
}

QueueWait CPipeAble::PeekInput(SCmd& cmd, PipeInput& input) {
  SDataQueueReport report;
  const QueueWait found = GetMainQueue()->PeekDataMsg(&cmd, report);
  // There is one try only: an outdated report gives QUEUE_NONE even if a further report is waiting
  // behind it.
  return found != QUEUE_DATA || TakeInput(report, input) ? found : QUEUE_NONE;
}
