// How the sourcer filter switches tracks.

#include <chrono>

#include "common/osal/zud_log.h"
#include "media/component/manager/managers.h"
#include "media/pipeline/filter/sourcer_filter.h"
#include "media/rezav/module/sourcer.h"

namespace {
constexpr std::chrono::milliseconds kMaxDrainTime{3500};
}  // namespace

int32_t CGeneralSourcerFilter::DoSelectTrack(const SCmd& cmd) {
  ZudLogPrint(LOG_INFO, mTag, "DoSelectTrack type:%d", cmd.mediaType);
  if (cmd.mediaType == MEDIA_VIDEO) return DoSelectVideoTrack(cmd);
  if (cmd.mediaType == MEDIA_AUDIO) return DoSelectAudioTrack(cmd);
  ZudLogPrint(LOG_ERROR, mTag, "Filter only handle audio selection");
  return ME_NOT_NOW;
}

int32_t CGeneralSourcerFilter::DoSelectVideoTrack(const SCmd& cmd) {
  int32_t track = kNoTrack;
  int32_t extra = 0;
  cmd.param.findInt32("track", &track);
  cmd.param.findInt32("extra", &extra);
  ZudLogPrint(LOG_INFO, mTag, "DoSelectVideoTrack, track:%d, extra:%d", track, extra);
  const sp<IModule> module = ModuleOf(cmd);
  if (!module) return ME_FAILED;

  const bool disable = extra == 1;
  SCmd change(disable ? CMD_DISABLE_TRACK : CMD_ENABLE_TRACK);
  change.mediaType = MEDIA_VIDEO;
  change.param.setInt32(disable ? "disable track" : "enable track", track);
  module->SendModuleCmd(std::move(change), true);
  return ME_OK;
}

// Each track keeps a pipeline of its own. The old one plays what it has before the new one takes
// the clock over.
int32_t CGeneralSourcerFilter::DoSelectAudioTrack(const SCmd& cmd) {
  int32_t track = kNoTrack;
  int32_t paused = 0;
  ZudAssert(cmd.param.findInt32("track", &track), "inCmd.param.findInt32(\"track\", &newTrack)");
  cmd.param.findInt32("paused", &paused);

  const sp<IModule> module = ModuleOf(cmd);
  const sp<CPipeline> old = mpManagerPipelines->FindSiblingPipeline(module.get(), MEDIA_AUDIO);
  if (!ZudCheck(old != nullptr, "CHECK (oldPipeline no NULL) failed!")) return ME_FAILED;
  const sp<CClockObserver> observer = mpManagerPipelines->FindObserver(*old);

  sp<CPipeline> next = FindAudioPipeline(module.get(), track);
  if (next) {
    next->PausePipeline(SELECT_DOWNSTREAM);
  } else {
    if (const int32_t error = StartAudioPipeline(module.get(), track, observer)) return error;
    next = FindAudioPipeline(module.get(), track);
  }

  SendAudioTrack(module.get(), track);
  if (paused != 0) {
    next->PausePipeline(SELECT_DOWNSTREAM);
  } else {
    WaitUntilAudioDrained();
  }

  old->PausePipeline(SELECT_DOWNSTREAM);
  if (observer)
    observer->SwitchMainListener(Query<IClockListener>(next->GetModule(SELECT_CONSUMER).get()));
  if (paused == 0) next->ResumePipeline(SELECT_DOWNSTREAM);
  next->RefreshPipeline(SELECT_CONSUMER);
  old->FlushPipeline(SELECT_DOWNSTREAM);
  return ME_OK;
}

sp<CPipeline> CGeneralSourcerFilter::FindAudioPipeline(IModule* module, int32_t track) const {
  return mpManagerPipelines->FindPipeline(
      module, Query<CPipeAble>(module)->GetSpecificOutputPipe(MEDIA_AUDIO, track));
}

int32_t CGeneralSourcerFilter::StartAudioPipeline(IModule* module, int32_t track,
                                                  const sp<CClockObserver>& observer) {
  if (const int32_t error = Query<IModuleSourcer>(module)->SetSpecifiedIdentity(track, MEDIA_AUDIO))
    return error;
  mpManagerModules->SetKindFlag(KIND_CONSUMER, EFLAG_MODULE_TRACK_SWITCH);
  const int32_t accepted = AcceptNewOutput(module, MEDIA_AUDIO);
  mpManagerModules->ClearKindFlag(KIND_CONSUMER, EFLAG_MODULE_TRACK_SWITCH);
  if (accepted != ME_OK) {
    // The track must be free for the next try, or that would bind another one.
    const sp<IPipe> unread = Query<CPipeAble>(module)->GetSpecificOutputPipe(MEDIA_AUDIO, track);
    if (unread) mpManagerPipes->DestroyOutputPipes(module, unread);
    return accepted;
  }

  const sp<CPipeline> pipeline = FindAudioPipeline(module, track);
  if (!ZudCheck(pipeline != nullptr, "CHECK (newPipeline no NULL) failed!")) return ME_FAILED;
  pipeline->RunPipeline(SELECT_DOWNSTREAM);
  const sp<IModule> consumer = pipeline->GetModule(SELECT_CONSUMER);
  return Query<IModuleConsumer>(consumer.get())->SetClockObserver(observer);
}

void CGeneralSourcerFilter::SendAudioTrack(IModule* module, int32_t track) {
  {
    const std::scoped_lock lock(mConditionLock);
    mbAudioDrained = false;
  }
  SCmd select(CMD_SELECT_MODULE_TRACK);
  select.mediaType = MEDIA_AUDIO;
  select.param.setInt32("select track", track);
  module->SendModuleCmd(std::move(select), true);
}

void CGeneralSourcerFilter::WaitUntilAudioDrained() {
  using namespace std::chrono;
  const auto start = steady_clock::now();
  CCondition::Lock lock(mConditionLock);
  mCondition.WaitRelative(lock, kMaxDrainTime, [this] { return mbAudioDrained; });
  ZudLogPrint(LOG_INFO, mTag, "Select mpCondition wake up, cost time:%ld(us)",
              duration_cast<microseconds>(steady_clock::now() - start).count());
}
