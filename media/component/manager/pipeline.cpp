/*
 * Sends commands to the modules of one stream and takes its downstream part apart. An operation
 * copies the weak references under mLock, turns the selected ones into strong ones and talks to
 * the modules with the lock released, so other threads can read the pipeline meanwhile. Retiring
 * follows a fixed order of pause, flush, stop and remove. Joining the clocks goes through the
 * owner, which finds the sibling stream.
 */
#include "media/component/manager/pipeline.h"

#include <vector>

#include "common/osal/zud_log.h"
#include "media/component/manager/managers.h"
#include "media/rezav/config/config.h"

namespace {
constexpr const char* kTag = "manager_pipelines";

// Holds the module strongly, so it cannot go away between being selected and being sent its
// command.
struct Stage {
  ModuleSelector place;
  sp<IModule> module;
};

// The consumer first.
std::vector<Stage> Selected(const PipelineInfo& info, int32_t selector) {
  std::vector<Stage> stages = {{SELECT_CONSUMER, info.consumer_module.lock()},
                               {SELECT_DECODER, info.decoder_module.lock()},
                               {SELECT_SOURCER, info.sourcer_module.lock()}};
  // A module that has gone is dropped like one that is not selected. SELECT_DOWNSTREAM leaves
  // consumer and decoder; its SELECT_PROCESSOR bit matches no stage here.
  std::erase_if(stages,
                [&](const Stage& stage) { return !stage.module || (selector & stage.place) == 0; });
  return stages;
}
}  // namespace

// Locks once and counts through that reference, so the pipe cannot go between the test and the
// count.
int32_t CountRecords(const std::weak_ptr<IPipe>& pipe) {
  const sp<IPipe> held = pipe.lock();
  return held ? held->GetPipeDataCount() : 0;
}

PipelineInfo CPipeline::GetInfo() const {
  const std::scoped_lock lock(mLock);
  return mInfo;
}

// The sourcer is not asked for. Both tests run under one lock, so they see the same state.
int32_t CPipeline::CheckPipeline() const {
  const std::scoped_lock lock(mLock);
  return mInfo.decoder_module.expired() || mInfo.consumer_module.expired() ? ME_FAILED : ME_OK;
}

bool CPipeline::CheckComplete() const {
  return ZudCheck(CheckPipeline() == ME_OK, "CHECK (CheckPipeline() == ME_OK) failed!");
}

// One module at most: SELECT_ALL yields the sourcer, even if that is null while the others are
// there.
sp<IModule> CPipeline::GetModule(int32_t selector) const {
  const PipelineInfo info = GetInfo();
  sp<IModule> module;
  if (selector & SELECT_SOURCER) {
    module = info.sourcer_module.lock();
  } else if (selector & SELECT_DECODER) {
    module = info.decoder_module.lock();
  } else if (selector & SELECT_CONSUMER) {
    module = info.consumer_module.lock();
  }
  if (!module) ZudLogPrint(LOG_WARNING, kTag, "Get null module form pipeline");
  return module;
}

// ME_OK says that the pipeline was complete, not how each module answered.
int32_t CPipeline::SendPipelineCmd(const SCmd& cmd, int32_t selector) {
  if (!CheckComplete()) return ME_FAILED;
  for (const Stage& stage : Selected(GetInfo(), selector)) stage.module->SendModuleCmd(cmd, true);
  return ME_OK;
}

int32_t CPipeline::PausePipeline(int32_t selector) {
  ZudLogPrint(LOG_VERBOSE, kTag, "%s", "PausePipeline");
  return SendPipelineCmd(SCmd(CMD_MODULE_PAUSE), selector);
}

int32_t CPipeline::FlushPipeline(int32_t selector, int32_t options) {
  if (!CheckComplete()) return ME_FAILED;
  const PipelineInfo info = GetInfo();
  for (const auto& [place, module] : Selected(info, selector)) {
    module->SendModuleCmd(SCmd(CMD_FLUSH), true);
    // Reached after the decoder itself was flushed. The records waiting in front of it go too,
    // unless the caller wants to keep them.
    if (place != SELECT_DECODER || (options & PIPELINE_KEEP_SOURCE_DATA)) continue;
    ZudLogPrint(LOG_VERBOSE, kTag, "Flush pipleline decoder, flush the input pipe sametime");
    // Not source_pipe: that may feed another decoder by now.
    const sp<IPipe> input = Query<CPipeAble>(module.get())->GetInputPipe(info.media_type);
    if (input) input->ClearPipe();
  }
  return ME_OK;
}

int32_t CPipeline::RefreshPipeline(int32_t selector) {
  if (!CheckComplete()) return ME_FAILED;
  // Passes the consumer's bit alone, so SELECT_ALL does not send the command to the other modules.
  if (selector & SELECT_CONSUMER) return SendPipelineCmd(SCmd(CMD_BEGIN_PLAYBACK), SELECT_CONSUMER);
  ZudLogPrint(LOG_INFO, kTag, "Pipeline refresh is only for consumer!");
  return ME_NOT_NOW;
}

// Completeness is tested once, before anything is removed. The loop works from its copy, which
// still leads to the sourcer and its pipe when mInfo changes on the way.
int32_t CPipeline::RemovePipelineModules(int32_t selector, int32_t options) {
  if (!CheckComplete()) return ME_FAILED;
  const PipelineInfo info = GetInfo();
  for (auto& [place, module] : Selected(info, selector)) {
    mpOwner->mpManagerModules->UnplugAndRemove(module.get());
    // Gives up this loop's reference before the pipe that the decoder read from is destroyed.
    module = nullptr;
    if (place != SELECT_DECODER || !(options & PIPELINE_DESTROY_SOURCE_PIPE)) continue;
    // The test matters: a null pipe would ask DestroyOutputPipes for all outputs of the sourcer,
    // those of its other streams included.
    if (const sp<IPipe> pipe = info.source_pipe.lock())
      mpOwner->mpManagerPipes->DestroyOutputPipes(info.sourcer_module.lock().get(), pipe);
  }
  return ME_OK;
}

// An incomplete pipeline fails at the pause, and nothing is touched.
int32_t CPipeline::RetireDownstream(int32_t options) {
  if (const int32_t error = PausePipeline(SELECT_DOWNSTREAM)) return error;
  FlushPipeline(SELECT_DOWNSTREAM, options);
  StopPipeline(SELECT_DOWNSTREAM);
  return RemovePipelineModules(SELECT_DOWNSTREAM, options);
}

int32_t CPipeline::ApplySyncPipeline() {
  if (!CheckComplete()) return ME_FAILED;
  const PipelineInfo info = GetInfo();
  const sp<IModule> module = info.consumer_module.lock();
  auto* consumer = Query<IModuleConsumer>(module.get());
  if (!ZudCheck(consumer != nullptr, "CHECK (consumer no NULL) failed!")) return ME_FAILED;

  const bool sound = info.media_type == MEDIA_AUDIO;
  const sp<CPipeline> sibling = mpOwner->FindSiblingPipeline(info.sourcer_module.lock().get(),
                                                             sound ? MEDIA_VIDEO : MEDIA_AUDIO);
  const sp<CClockObserver> observer = sibling ? mpOwner->FindObserver(*sibling) : nullptr;
  // Nobody to follow: the consumer gets a clock observer of its own and may lead it.
  if (!observer) {
    ZudLogPrint(LOG_INFO, kTag, "ApplySyncPipeline for only single pipelien.");
    consumer->SetClockObserver(mpOwner->mpOwner->GetManager<CManagerClock>()->CreateObserver());
    return consumer->PermitMainObserver();
  }
  consumer->SetClockObserver(observer);
  // Sound that joins a picture's clock takes over as main listener; a picture that joins the
  // sound's leaves the lead as it is.
  if (sound) observer->SwitchMainListener(Query<IClockListener>(module.get()));
  return ME_OK;
}

// The sourcer's bit wins over the decoder's, and the consumer's alone gives 0. An incomplete
// pipeline gives ME_FAILED rather than a count.
int32_t CPipeline::GetPipeDataCount(int32_t selector) const {
  if (!CheckComplete()) return ME_FAILED;
  if (selector & SELECT_CONSUMER)
    ZudLogPrint(LOG_WARNING, kTag, "Consumer hasnot outpipe return 0.");
  if (selector & SELECT_SOURCER) return CountRecords(GetInfo().source_pipe);
  return selector & SELECT_DECODER ? CountRecords(GetInfo().decoder_pipe) : 0;
}
