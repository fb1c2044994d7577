/*
 * Keeps the list of pipelines in step with the pipes that modules report. A sourcer's output adds
 * an entry; a decoder is then matched to it by the pipe it reads, the decoder's output by the
 * decoder, and the consumer by that output, so the reports have to come in this order. When the
 * sourcer loses the output, the entry goes. Lookups walk a copy of the list, so mLock is not held
 * while a pipeline's own lock is taken or a module is called.
 */
#include "media/component/manager/pipeline_manager.h"

#include <algorithm>

#include "common/osal/zud_log.h"
#include "media/component/manager/managers.h"
#include "media/rezav/config/config.h"
#include "media/rezav/module/sourcer.h"

namespace {
constexpr const char* kTag = "manager_pipelines";

// Callers have turned sourcers away before, so what is not a decoder is called a consumer.
const char* RoleName(ModuleKind kind) { return kind == KIND_DECODER ? "decoder" : "consumer"; }

template <class T>
void* Address(const std::weak_ptr<T>& held) {
  // For printing alone: the strong reference ends with this expression, so the address must not be
  // followed.
  return held.lock().get();
}

void DumpPipeline(int index, const PipelineInfo& info) {
  const char* const media = MediaTypeName(info.media_type);
  const sp<IModule> sourcer = info.sourcer_module.lock();
  const sp<IModule> decoder = info.decoder_module.lock();
  const sp<IModule> consumer = info.consumer_module.lock();
  // Names can be asked for when all three modules are held. Otherwise the addresses are printed
  // alone, null for what has gone.
  if (sourcer && decoder && consumer) {
    ZudLogPrint(
        LOG_ALWAYS, kTag,
        "\t\t\t*****pipeline(%d) media(%s), S(%p,%s) ---%p---D(%p,%s)---%p---C(%p,%s).*****", index,
        media, Address(info.sourcer_module), sourcer->GetObjectName(), Address(info.source_pipe),
        Address(info.decoder_module), decoder->GetObjectName(), Address(info.decoder_pipe),
        Address(info.consumer_module), consumer->GetObjectName());
    return;
  }
  ZudLogPrint(LOG_ALWAYS, kTag, "\t\t\t*****no completed pipeline(%d) media(%s)*****", index,
              media);
  ZudLogPrint(LOG_ALWAYS, kTag, "\t\t\t*****S(%p)----%p----D(%p)----%p----C(%p)*****",
              Address(info.sourcer_module), Address(info.source_pipe), Address(info.decoder_module),
              Address(info.decoder_pipe), Address(info.consumer_module));
}
}  // namespace

// Has to run before modules report pipes, since the other methods use both pointers without a
// test.
int32_t CManagerPipelines::SetManagers() {
  mpManagerPipes = mpOwner->GetManager<CManagerPipes>();
  ZudAssert(mpManagerPipes != nullptr, "mpManagerPipes != NULL");
  mpManagerModules = mpOwner->GetManager<CManagerModules>();
  ZudAssert(mpManagerModules != nullptr, "mpManagerModules != NULL");
  return ME_OK;
}

// The copy shares ownership, so a pipeline stays valid for the caller even if it leaves the list
// meanwhile.
std::vector<sp<CPipeline>> CManagerPipelines::Pipelines() const {
  const std::scoped_lock lock(mLock);
  return mPipelines;
}

// Gives the earliest started pipeline that matches. The test sees a copy of the info, and may
// therefore take its time or lock other things.
template <class Matches>
sp<CPipeline> CManagerPipelines::First(Matches matches) const {
  for (const sp<CPipeline>& pipeline : Pipelines()) {
    if (matches(pipeline->GetInfo())) return pipeline;
  }
  return nullptr;
}

sp<CPipeline> CManagerPipelines::FindByPipe(PipeMember member, const sp<IPipe>& pipe) const {
  // A reference that was not set or has expired locks to null, so a null pipe would match the
  // first pipeline that lacks this one.
  if (!pipe) return nullptr;
  return First([&](const PipelineInfo& info) { return (info.*member).lock() == pipe; });
}

int32_t CManagerPipelines::AcceptSourcerModuleOutput(IModule* module, const sp<IPipe>& pipe,
                                                     MediaType type) {
  // A pipe that has already started a pipeline does not start a second one.
  if (!ZudAssert(!FindByPipe(&PipelineInfo::source_pipe, pipe), "0")) return ME_OK;
  ZudLogPrint(LOG_WARNING, kTag, "Accept new sourcer module(%s) and new out pipe(%p) as a pipeline",
              module->GetObjectName(), static_cast<void*>(pipe.get()));
  // The info holds weak references, so being listed here does not keep the module or the pipe
  // alive.
  const PipelineInfo info{.sourcer_module = mpManagerModules->ShareModule(module),
                          .source_pipe = pipe,
                          .media_type = type};
  const std::scoped_lock lock(mLock);
  mPipelines.push_back(std::make_shared<CPipeline>(this, info));
  return ME_OK;
}

int32_t CManagerPipelines::AcceptModuleOutput(IModule* module, const sp<IPipe>& pipe,
                                              MediaType type) {
  const ModuleKind kind = module->GetModuleSpec()->kind;
  if (kind == KIND_SOURCER) return AcceptSourcerModuleOutput(module, pipe, type);
  if (!ZudAssert(kind != KIND_CONSUMER, "0")) return ME_FAILED;

  // Looks for the module rather than the pipe, as the new pipe is in no pipeline yet. This works
  // once the decoder's input was accepted; before that the decoder counts as isolated and its
  // output is not recorded.
  const sp<CPipeline> pipeline =
      First([&](const PipelineInfo& info) { return info.decoder_module.lock().get() == module; });
  if (pipeline) {
    pipeline->Update([&](PipelineInfo& info) { info.decoder_pipe = pipe; });
  } else {
    ZudLogPrint(LOG_WARNING, kTag, "Find a isolated decoder(%s)", module->GetObjectName());
  }
  return ME_OK;
}

// The kind selects both the pipe to search and the module to set. A decoder is looked up by
// source_pipe and stored in decoder_module; a consumer is looked up by decoder_pipe and stored in
// consumer_module. A null reader clears the entry.
bool CManagerPipelines::SetReader(ModuleKind kind, const sp<IPipe>& pipe,
                                  const sp<IModule>& reader) {
  const bool decoder = kind == KIND_DECODER;
  const sp<CPipeline> pipeline =
      FindByPipe(decoder ? &PipelineInfo::source_pipe : &PipelineInfo::decoder_pipe, pipe);
  if (!pipeline) return false;
  pipeline->Update(
      [&](PipelineInfo& info) { (decoder ? info.decoder_module : info.consumer_module) = reader; });
  return true;
}

// The media type is not needed, since the pipeline has had it from its sourcer's output. A pipe in
// no pipeline is logged and still answered with ME_OK.
int32_t CManagerPipelines::AcceptModuleInput(IModule* module, const sp<IPipe>& pipe, MediaType) {
  const ModuleKind kind = module->GetModuleSpec()->kind;
  if (!ZudAssert(kind != KIND_SOURCER, "0")) return ME_FAILED;
  if (!SetReader(kind, pipe, mpManagerModules->ShareModule(module))) {
    ZudLogPrint(LOG_ERROR, kTag, "Cannot find a pipeline accept %s(%s)", RoleName(kind),
                module->GetObjectName());
  }
  return ME_OK;
}

// The pipe decides which entry is cleared; the module gives the kind and the name for the log.
int32_t CManagerPipelines::RemoveModuleInput(IModule* module, const sp<IPipe>& pipe) {
  ZudLogPrint(LOG_DEBUG, kTag, "RemoveModuleInput:%s pipe:%p", module->GetObjectName(),
              static_cast<void*>(pipe.get()));
  const ModuleKind kind = module->GetModuleSpec()->kind;
  if (!ZudAssert(kind != KIND_SOURCER, "0")) return ME_FAILED;
  if (!SetReader(kind, pipe, nullptr)) {
    ZudLogPrint(LOG_WARNING, kTag, "Cannot find a pipeline to remove %s(%s)", RoleName(kind),
                module->GetObjectName());
  }
  return ME_OK;
}

int32_t CManagerPipelines::RemoveModuleOutput(IModule* module, const sp<IPipe>& pipe) {
  // A decoder's lost output needs no work here, because the pipeline refers to it weakly.
  if (module->GetModuleSpec()->kind != KIND_SOURCER) return ME_OK;
  ZudLogPrint(LOG_DEBUG, kTag, "source remove output, remove this pipeline");
  const sp<CPipeline> pipeline = FindByPipe(&PipelineInfo::source_pipe, pipe);
  if (!pipeline) return ME_NOT_EXIST;
  const PipelineInfo info = pipeline->GetInfo();
  // The readers are expected to have left first, through RemoveModuleInput or by being destroyed.
  ZudAssert(info.decoder_module.expired() && info.consumer_module.expired(),
            "cur->mInfo.decoder_module == NULL && cur->mInfo.consumer_module == NULL");
  // Declared after the local reference and so released before it: the pipeline is not destroyed
  // under this lock.
  const std::scoped_lock lock(mLock);
  std::erase(mPipelines, pipeline);
  return ME_OK;
}

sp<CPipeline> CManagerPipelines::FindPipeline(const IObject* sourcer,
                                              const sp<IPipe>& sourcePipe) const {
  const sp<CPipeline> pipeline = FindByPipe(&PipelineInfo::source_pipe, sourcePipe);
  // The pipe must also belong to the given sourcer, and decoder and consumer must both be there.
  const bool found = pipeline && pipeline->GetInfo().sourcer_module.lock().get() == sourcer &&
                     pipeline->CheckPipeline() == ME_OK;
  return found ? pipeline : nullptr;
}

sp<CPipeline> CManagerPipelines::FindSiblingPipeline(IObject* sourcer, MediaType type) const {
  const auto* tracks = Query<IModuleSourcer>(sourcer);
  const auto* endpoint = Query<CPipeAble>(sourcer);
  if (!tracks || !endpoint) return nullptr;
  const std::vector<int32_t> enabled = tracks->GetEnabledTracks(type);
  // With no track of this type enabled there is no sibling, as when a film without sound is asked
  // for its audio.
  if (enabled.empty()) return nullptr;
  return FindPipeline(sourcer, endpoint->GetSpecificOutputPipe(type, enabled.front()));
}

sp<CClockObserver> CManagerPipelines::FindObserver(const CPipeline& pipeline) const {
  const sp<IModule> consumer = pipeline.GetModule(SELECT_CONSUMER);
  auto* listener = Query<IClockListener>(consumer.get());
  return listener ? mpOwner->GetManager<CManagerClock>()->FindObserverOfListener(listener)
                  : nullptr;
}

// No value means that there is no complete sibling, which differs from a sibling whose pipes are
// empty and count 0.
std::optional<PipelineState> CManagerPipelines::GetSiblingPipelineState(IObject* sourcer,
                                                                        MediaType type) {
  const sp<CPipeline> pipeline = FindSiblingPipeline(sourcer, type);
  if (!pipeline) return std::nullopt;
  const PipelineInfo info = pipeline->GetInfo();
  const sp<IModule> decoder = info.decoder_module.lock();
  // The decoder may have gone since the lookup found the pipeline complete, so it is tested again
  // before its name is read.
  if (!decoder) return std::nullopt;
  return PipelineState{.sourcePipeCount = CountRecords(info.source_pipe),
                       .decoderPipeCount = CountRecords(info.decoder_pipe),
                       .decoderName = decoder->GetModuleName()};
}

// Takes out decoders and consumers first and the sourcers last. A sourcer may feed several
// pipelines, so removing it inside the loop would pull it from under those still to come.
int32_t CManagerPipelines::RemoveAllPipelines() {
  ZudLogPrint(LOG_DEBUG, kTag, "RemoveAllPipelines");
  std::vector<sp<IModule>> sourcers;
  for (const sp<CPipeline>& pipeline : Pipelines()) {
    pipeline->RemovePipelineModules(SELECT_DOWNSTREAM);
    const sp<IModule> sourcer = pipeline->GetModule(SELECT_SOURCER);
    // One sourcer that feeds a video and an audio pipeline is noted once and removed once.
    if (sourcer && std::ranges::count(sourcers, sourcer) == 0) sourcers.push_back(sourcer);
  }
  for (const sp<IModule>& sourcer : sourcers) mpManagerModules->UnplugAndRemove(sourcer.get());
  // Locked only after the modules are out, because RemoveModuleOutput takes the same lock. What is
  // left in the list goes here.
  const std::scoped_lock lock(mLock);
  mPipelines.clear();
  return ME_OK;
}

// Takes down each complete pipeline of the sourcer, and then the sourcer itself.
int32_t CManagerPipelines::RemovePipelinesByModule(IModule* sourcer) {
  ZudLogPrint(LOG_DEBUG, kTag, "RemovePipelinesByModule");
  const auto* endpoint = Query<CPipeAble>(sourcer);
  if (!endpoint) return ME_OK;
  for (const sp<IPipe>& pipe : endpoint->GetOutputPipes(MEDIA_ANY)) {
    const sp<CPipeline> pipeline = FindPipeline(sourcer, pipe);
    if (!pipeline) continue;
    // The sourcer is paused along with the rest before the flush. It is not stopped yet, since its
    // other outputs are still to be handled.
    pipeline->PausePipeline(SELECT_ALL);
    pipeline->FlushPipeline(SELECT_DOWNSTREAM);
    pipeline->StopPipeline(SELECT_DOWNSTREAM);
    pipeline->RemovePipelineModules(SELECT_DOWNSTREAM);
  }
  // Done once, after the loop, as the sourcer is shared by its pipelines.
  sourcer->SendModuleCmd(SCmd(CMD_FLUSH), true);
  sourcer->SendModuleCmd(SCmd(CMD_MODULE_STOP), true);
  mpManagerModules->UnplugAndRemove(sourcer);
  return ME_OK;
}

std::vector<int32_t> CManagerPipelines::BufferedCounts(MediaType type) const {
  std::vector<int32_t> counts;
  for (const sp<CPipeline>& pipeline : Pipelines()) {
    const PipelineInfo info = pipeline->GetInfo();
    // Records before and after the decoder are added: 12 in the source pipe and 3 in the decoder
    // pipe count as 15. Pipelines that lack a decoder or consumer are left out.
    if (info.media_type == type && pipeline->CheckPipeline() == ME_OK)
      counts.push_back(CountRecords(info.source_pipe) + CountRecords(info.decoder_pipe));
  }
  return counts;
}

int32_t CManagerPipelines::GetBufferedCounts(int32_t* video, int32_t* audio) {
  // The list runs in starting order, so the last count is that of the newest complete pipeline:
  // counts of 40 and 7 give 7. Without one the answer is 0.
  const auto latest = [this](MediaType type) {
    const std::vector<int32_t> counts = BufferedCounts(type);
    return counts.empty() ? 0 : counts.back();
  };
  *video = latest(MEDIA_VIDEO);
  *audio = latest(MEDIA_AUDIO);
  return ME_OK;
}

// True also when there is no complete pipeline of this type, as a test over no counts holds.
bool CManagerPipelines::IsEmpty(MediaType type) const {
  return std::ranges::all_of(BufferedCounts(type), [](int32_t count) { return count == 0; });
}

void CManagerPipelines::Dump() {
  ZudLogPrint(LOG_ALWAYS, kTag, "\t\t------------Dump Pipelines---------------");
  int index = 0;
  for (const sp<CPipeline>& pipeline : Pipelines()) DumpPipeline(index++, pipeline->GetInfo());
}
