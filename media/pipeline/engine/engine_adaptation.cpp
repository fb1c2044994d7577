// How playback follows the network and the machine: renditions, picture sizes, buffer and speed.

#include <cmath>
#include <utility>

#include "media/pipeline/engine/active_playback_engine.h"
#include "media/pipeline/engine/engine_log.h"
#include "media/pipeline/engine/message_items.h"
#include "media/pipeline/filter/sourcer_filter.h"
#include "media/rezav/module/sourcer.h"
#include "media/rezav/utils/component_utils.h"
#include "media/rezav/utils/device_info.h"

namespace {
// Turns adaptation messages, and the command that sets the network policy, into changes of the
// graph. A rendition is chosen through the sourcer's INetAdaptor. A new picture size takes two
// messages: the decoder's makes StartNextDecoder keep the old pipeline in mpDiscardPipeline and
// start a successor, and the consumer's makes SwitchToNextConsumer retire the old one and run the
// new consumer. The remaining handlers pass buffer and frame-drop requests on to filters or change
// the speed.
constexpr int32_t kSurfaceInUse = 0;  // the key under which a new decoder finds the surface taken
constexpr int32_t kPlatformWithBufferLevels = 9;
// 200 MB, as 200 * 1024 KB.
constexpr int64_t kMinFreeMemoryKb = 204800;
constexpr int32_t kDropInDecoder = 1;
constexpr double kPursueFactor = 0.95;  // lets a live stream's buffer fill up unnoticed
// The two factors in use, 1.0 and 0.95, lie 0.05 apart, so this tells them from each other and
// still forgives rounding.
constexpr double kSameFactor = 0.01;

std::optional<int32_t> CurrentTarget(INetAdaptor& adaptor) {
  AMessage query;
  // Stays at -1 if the adaptor does not fill it in, so the result is then -1 and not empty.
  query.setInt32("current target", -1);
  adaptor.QueryAdaptorParam(&query);
  return FindInt32(query, "current target");
}

// Asking for the target already in use succeeds without touching the adaptor. An unknown current
// target equals none, so the switch is tried. A missing adaptor and a refused target both end as
// ME_BAD_PARAM.
int32_t SpecifyTarget(INetAdaptor* adaptor, int32_t target) {
  if (adaptor) {
    const auto current = CurrentTarget(*adaptor);
    ZudAssert(current.has_value(), "message->findInt32(\"current target\", &value)");
    if (current == target) {
      ZudLogPrint(LOG_INFO, kEngineTag, "Same target in policy specify:%d", target);
      return ME_OK;
    }
    if (adaptor->SetAdaptorTarget(target) == ME_OK) return ME_OK;
  }
  ZudLogPrint(LOG_ERROR, kEngineTag, "Specify target is invalid, target %d!", target);
  return ME_BAD_PARAM;
}
}  // namespace

int32_t CActivePlaybackEngine::HandleSetNetPolicy(SCmd& cmd) {
  // Both items are required, even for policies that make no use of the target.
  const auto policy = FindInt32(cmd.param, "policy");
  const auto target = FindInt32(cmd.param, "target");
  if (!ZudAssert(policy.has_value(), "cmd.param.findInt32(\"policy\", &policyI)") ||
      !ZudAssert(target.has_value(), "cmd.param.findInt32(\"target\", &target)"))
    return ME_BAD_PARAM;

  auto* net = Query<IConfigNetPolicy>(&Env());
  const int32_t before = net->GetNetPolicy();
  if (*policy == before) {
    ZudLogPrint(LOG_INFO, kEngineTag, "Same net policy:%d", *policy);
    return ME_OK;
  }
  net->SetNetPolicy(*policy);
  if (*policy != NET_POLICY_FIXED_TARGET) return ME_OK;
  // The policy is already stored here. If the target is refused, the old policy comes back, so a
  // failed command leaves the configuration as it was.
  const int32_t result = SpecifyTarget(Query<INetAdaptor>(SourcerModule().get()), *target);
  // Else the next try would count as the same policy, and succeed without a switch.
  if (result != ME_OK) net->SetNetPolicy(before);
  return result;
}

int32_t CActivePlaybackEngine::HandleMsgRequestAdapt(SMsg& msg) {
  ZudLogPrint(LOG_INFO, kEngineTag, "HandleMsgRequestAdapt");
  const auto raise = FindInt32(msg.param, "raise rate");
  if (!raise) return Refuse(ME_BAD_PARAM, "set raise rate first!");
  const auto target = FindInt32(msg.param, "new target");
  if (!target) return Refuse(ME_BAD_PARAM, "must set the target!");

  const auto* net = Query<IConfigNetPolicy>(&Env());
  // ME_OK means that the adaptation is to go ahead; any other result means that the policy ignores
  // it. Ignoring is a normal outcome, hence ME_OK to the caller.
  if (net->IgnoreNetAdaption(*raise != 0) != ME_OK) {
    ZudLogPrint(LOG_INFO, kEngineTag, "ignore the net adaptor msg(raise:%d), cur policy:%d", *raise,
                net->GetNetPolicy());
    return ME_OK;
  }
  ZudLogPrint(LOG_INFO, kEngineTag,
              "do the net adaptor msg(raise:%d), cur policy:%d, new target:%d", *raise,
              net->GetNetPolicy(), *target);
  // The message carries a bare pointer. Sharing it through the manager yields a reference that
  // holds the module while it is used here.
  const sp<IModule> sourcer = Modules().ShareModule(msg.cp_extra);
  if (auto* adaptor = Query<INetAdaptor>(sourcer.get())) adaptor->SetAdaptorTarget(*target);
  return ME_OK;
}

int32_t CActivePlaybackEngine::HandleMsgVideoSizeChanged(SMsg& msg) {
  const sp<IModule> sourcer = Modules().ShareModule(msg.cp_extra);
  auto* adaptor = Query<INetAdaptor>(sourcer.get());
  const auto target = adaptor ? CurrentTarget(*adaptor) : std::nullopt;
  if (!target) return ME_NOT_EXIST;  // it has one rendition only
  AMessage query;
  query.setInt32("variant bit rate", *target);
  // The sourcer is not null here, since the adaptor was obtained from it. It gets the target as
  // "variant bit rate" and answers in the same message; without an answer a rate of 0 is reported.
  sourcer->QueryModuleInfo(&query);
  ReportBitRate(*target, FindInt64(query, "current bit rate").value_or(0));
  return ME_OK;
}

// A decoder that cannot take a new picture size asks for a successor, which decodes ahead. When the
// old consumer has shown its last picture, the new one takes over.
int32_t CActivePlaybackEngine::HandleMsgProcessAdapt(SMsg& msg) {
  IObject* sender = nullptr;
  msg.param.findPointer("The module which post msg", &sender);
  const sp<IModule> module = Modules().ShareModule(sender);
  if (!module) return ME_NOT_EXIST;
  ZudLogPrint(LOG_INFO, kEngineTag, "HandleMsgProcessAdapt, %s", module->GetObjectName());
  const ModuleKind kind = module->GetModuleSpec()->kind;
  // The first half of a change comes from a decoder, the second from a consumer. Only the first
  // needs the sourcer that the message names; the second takes the current one.
  if (kind == KIND_DECODER) return StartNextDecoder(*module, Modules().ShareModule(msg.cp_extra));
  return kind == KIND_CONSUMER ? SwitchToNextConsumer() : ME_OK;
}

// Puts a new decoder behind the pipe that fed the old one. The old decoder and consumer stay in
// the kept pipeline, to play out what they hold.
int32_t CActivePlaybackEngine::StartNextDecoder(IModule& decoder, const sp<IModule>& sourcer) {
  const sp<IPipe> pipe = Query<CPipeAble>(&decoder)->GetInputPipe(MEDIA_VIDEO);
  const sp<CPipeline> old = Pipelines().FindPipeline(sourcer.get(), pipe);
  if (!ZudAssert(old != nullptr, "pipeline != NULL")) return ME_NOT_EXIST;
  // Two changes in quick succession: the first is finished now, or its modules would stay for good.
  if (!ZudAssert(mpDiscardPipeline == nullptr, "mpDiscardPipeline == NULL")) SwitchToNextConsumer();
  // Cloned before the pipe is cut, because SwitchToNextConsumer needs the old downstream part in
  // order to retire it.
  mpDiscardPipeline = old->Clone();
  pipe->DisconnectDownstream();

  Env().SetOmxSurface(kSurfaceInUse, false);
  // The surface entry exists just for this call, in which the new modules are accepted but not
  // started. It is removed before the error is looked at, so a failure does not leave it behind.
  const int32_t error = mpSourcer->ReAccept(sourcer.get(), MEDIA_VIDEO,
                                            {.pipe = pipe, .onlyAccept = true, .dontStart = true});
  Env().RemoveOmxSurface(kSurfaceInUse);
  if (error != ME_OK) return Refuse(error, "DriveAcceptModule Failed!\n");
  // Runs the decoder alone; the new consumer has to wait until the old one has finished.
  if (const sp<CPipeline> next = Pipelines().FindSiblingPipeline(sourcer.get(), MEDIA_VIDEO))
    next->RunPipeline(SELECT_DECODER);
  Dump();
  return ME_OK;
}

int32_t CActivePlaybackEngine::SwitchToNextConsumer() {
  // Emptied at once, so a second call finds nothing, returns ME_NOT_EXIST and cannot retire the
  // same pipeline twice.
  const sp<CPipeline> old = std::exchange(mpDiscardPipeline, nullptr);
  if (!old) return ME_NOT_EXIST;
  // The old part goes before the new consumer runs, so the two never show pictures side by side.
  old->RetireDownstream();
  const sp<CPipeline> next = Pipelines().FindSiblingPipeline(SourcerModule().get(), MEDIA_VIDEO);
  if (!next) return ME_NOT_EXIST;

  auto* outputs = Query<IConfigHAL>(mpConfig.get());
  // The flag sits in the shared configuration, not in the consumer. It is therefore set just
  // around this start, or consumers made later would skip their first sync too.
  outputs->SetConsumerFlag(ECONFIG_CONSUMER_DISABLE_FIRST_SYNC);
  next->RunPipeline(SELECT_CONSUMER);
  // A consumer reads the flag after it has answered the run: any further answer comes after both.
  if (InState(EPB_STATE_PAUSED)) {
    // The new consumer takes on the engine's state; otherwise a change during a pause would set
    // the picture moving.
    next->PausePipeline(SELECT_CONSUMER);
  } else {
    next->ResumePipeline(SELECT_CONSUMER);
  }
  outputs->ClearConsumerFlag(ECONFIG_CONSUMER_DISABLE_FIRST_SYNC);
  return ME_OK;
}

// A flush takes from the old consumer the mark at which it would have asked for its successor.
void CActivePlaybackEngine::FinishAdaptBeforeFlush() {
  if (mpDiscardPipeline) SwitchToNextConsumer();
}

// Acts only if the engine is paused, the platform fits and memory suffices, checked in that order;
// memory is not measured before the first two hold. A request turned down gives ME_FAILED.
int32_t CActivePlaybackEngine::HandleAdvanceBuffLevel(SMsg& msg) {
  constexpr const char* kIgnore = "Ignore MSG_DATASOURCE_ADVANCE_BUFFLEVEL.";
  if (!InState(EPB_STATE_PAUSED)) {
    ZudLogPrint(LOG_INFO, kEngineTag, "%s state:%d", kIgnore, mState.load());
    return ME_FAILED;
  }
  if (const int32_t platform = GetPlatformType(); platform != kPlatformWithBufferLevels) {
    ZudLogPrint(LOG_INFO, kEngineTag, "%s platform:%d", kIgnore, platform);
    return ME_FAILED;
  }
  const int64_t freeKb = GetFreeMemoryKb();
  // The limit itself is enough: 204800 passes, 204799 does not.
  if (freeKb < kMinFreeMemoryKb) {
    ZudLogPrint(LOG_INFO, kEngineTag, "%s free buffer :%ld<%ld", kIgnore, freeKb, kMinFreeMemoryKb);
    return ME_FAILED;
  }

  const int32_t session = FindInt32(msg.param, "session").value_or(0);
  ZudLogPrint(LOG_INFO, kEngineTag,
              "Engine receive MSG_DATASOURCE_ADVANCE_BUFFLEVEL free buffer :%ld, session:%d ",
              freeKb, session);
  SCmd advance(CMD_ADVANCE_BUFFLEVEL);
  // The measured amount travels with the command, so the sourcers work from the same figure that
  // passed the check.
  advance.param.setInt64("freemem", freeKb);
  advance.param.setInt32("session", session);
  return CommandFilters(KIND_SOURCER, MEDIA_ANY, advance, Delivery::kPost,
                        "PostCmd CMD_ADVANCE_BUFFLEVEL");
}

int32_t CActivePlaybackEngine::HandleMsgDropFrame(SMsg& msg) {
  const auto type = FindInt32(msg.param, "drop_frame_type");
  const auto level = FindInt32(msg.param, "drop_frame_level");
  if (!type || !level) return Refuse(ME_BAD_PARAM, "HandleMsgDropFrame with error arg");
  // Other types are accepted and ignored, but even they must carry a level.
  if (*type != kDropInDecoder) return ME_OK;
  ZudLogPrint(LOG_INFO, kEngineTag, "HandleMsgDropFrame. type:%d, level:%d", *type, *level);
  SCmd drop(CMD_DROP_FRAME);
  drop.param.setInt32("drop_frame_level", *level);
  return CommandFilters(KIND_DECODER, MEDIA_VIDEO, drop, Delivery::kPost, "PostCmd CMD_DROP_FRAME");
}

int32_t CActivePlaybackEngine::HandleMsgLightBuffer(SMsg& msg) {
  // Any code other than the pursuit counts as the return to normal speed.
  const bool pursue = msg.code == MSG_LIGHTBUFFER_PURSUE;
  const double factor = pursue ? kPursueFactor : 1.0;
  // Held over the comparison, the store and both speed calls, so that a speed set on another
  // thread cannot come between them and leave an outdated product in force.
  const std::scoped_lock lock(mSpeedLock);
  // A repeated message ends here, without setting the speed again.
  if (std::abs(mLightBufferFactor - factor) < kSameFactor) return ME_OK;
  ZudLogPrint(LOG_INFO, kEngineTag, "%s",
              pursue ? "Handle MSG_LIGHTBUFFER_PURSUE, set to 0.9 playback"
                     : "Handle MSG_LIGHTBUFFER_RESUME_SPEED, reset to 1.0 playback");
  mLightBufferFactor = factor;
  // The caller's speed stays untouched in mAudioSpeed, so nothing adds up over several rounds: at
  // 1.5 a pursuit plays at 1.5 * 0.95 = 1.425, and the return gives exactly 1.5 again.
  SetAudioSpeed(mAudioSpeed * factor);
  Env().SetPlaySpeed(mAudioSpeed * factor);
  return ME_OK;
}
