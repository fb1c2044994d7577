#include "media/component/actions/switch_ip_controller.h"

#include "media/rezav/utils/u_log.h"

namespace {

constexpr int64_t kHealthyTimeMs = 30000;

SwitchIpSourceType SourceTypeOf(int32_t liveType, int32_t feedMode) {
  if (feedMode != 0) return SWITCH_IP_SOURCE_FEED;
  if (liveType == 1) return SWITCH_IP_SOURCE_LIVE1;
  return liveType == 2 ? SWITCH_IP_SOURCE_LIVE2 : SWITCH_IP_SOURCE_FILM;
}

void TakeThresholds(const HalBufferConfig& settings, SwitchIpPart& part) {
  if (settings.changeIpBufferDuration >= 0)
    part.packetBufferNeedChangeIPDurations = settings.changeIpBufferDuration;
  if (settings.changeIpThreshold > 0) part.changeIPDurationThreshold = settings.changeIpThreshold;
  if (settings.speedToBitrateRatio > 0) part.speedToBitrateRatio = settings.speedToBitrateRatio;
  if (part.mSourceType == SWITCH_IP_SOURCE_FEED)
    part.packetBufferNeedChangeIPDurations = SwitchIpPart::kDefaultLowBuffer;
}

// Then the download is slow on purpose.
bool IsHeldByLimiter(const PlayInfo& info) {
  if (!info.adaptiveSpeedLimit) return false;
  const double limit = info.adaptiveSpeedLimit();
  return limit > 0 && !info.speedLimitSuspended && limit <= info.downloadSpeed;
}

bool NeedsSwitch(const SwitchIpPart& part, const PlayInfo& info) {
  if (part.mEnableSwitchIp == 0 || part.mSourceType >= SWITCH_IP_SOURCE_LIVE1) return false;
  if (part.mEnableSwitchIpBufferLow == 0 && info.bufferState == PLAY_BUFFER_LOW) return false;
  return !info.seeking && info.BufferWater() < part.packetBufferNeedChangeIPDurations &&
         info.downloadSpeed <= info.bitrate * part.speedToBitrateRatio;
}

}  // namespace

CPlaybackSwitchIPController::CPlaybackSwitchIPController(ActionServices services)
    : CActionControllerBase(std::move(services)) {
  ULogPrint(ULOG_INFO, GetName(), "CPlaybackSwitchIPController construct enter!");
}

CPlaybackSwitchIPController::~CPlaybackSwitchIPController() {
  ULogPrint(ULOG_INFO, GetName(), "CPlaybackSwitchIPController release enter!");
}

void CPlaybackSwitchIPController::Attach(ActionContext* context, ZudGeneralConfig* config,
                                         const AMessage& options) {
  SwitchIpPart* part = PartOf(context, &ActionContext::switchIp, "Attach invalid config!");
  const IConfigEnvContext* environment = part ? EnvironmentOf(config) : nullptr;
  if (!environment) return;
  const HalBufferConfig thresholds = environment->GetHalBufferConfig();
  int32_t liveType = 0;
  int32_t feedMode = 0;
  options.findInt32("datasource_live_type", &liveType);
  options.findInt32("feed source mode", &feedMode);

  const std::scoped_lock lock(part->lock);
  options.findInt32("source enable switch ip", &part->mEnableSwitchIp);
  options.findInt32("source switch cdn to p2p duration", &part->mSwitchIPDurationCdnToP2p);
  options.findInt32("source enable switch ip when buffer low", &part->mEnableSwitchIpBufferLow);
  ULogPrint(ULOG_INFO, GetName(),
            "CPlaybackSwitchIPController::Attach, liveType (%d), feedMode(%d), "
            "mEnableSwitchIp(%d), mSwitchIPDurationCdnToP2p(%d), mEnableSwitchIpBufferLow(%d)\n",
            liveType, feedMode, part->mEnableSwitchIp, part->mSwitchIPDurationCdnToP2p,
            part->mEnableSwitchIpBufferLow);
  part->mSourceType = SourceTypeOf(liveType, feedMode);
  TakeThresholds(thresholds, *part);
  ULogPrint(ULOG_INFO, GetName(),
            "CPlaybackSwitchIPController::Attach, packetBufferNeedChangeIPDurations(%d), "
            "changeIPDurationThreshold(%d), speedToBitrateRatio(%f)",
            part->packetBufferNeedChangeIPDurations, part->changeIPDurationThreshold,
            part->speedToBitrateRatio);
}

void CPlaybackSwitchIPController::ReleaseContext(ActionContext* context) {
  if (context) context->switchIp.reset();
}

void CPlaybackSwitchIPController::NotifyFirstFrame(ActionContext* context) {
  auto* part = PartOf(context, &ActionContext::switchIp, "NotifyFirstFrame, context is invalid!");
  if (!part) return;
  const std::scoped_lock lock(part->lock);
  part->waitingForFirstFrame = false;
  part->lastCheckTime = Now();
}

void CPlaybackSwitchIPController::NotifyFirstFrameAfterSeek(ActionContext* context) {
  auto* part = PartOf(context, &ActionContext::switchIp, "NotifyFirstFrame, context is invalid!");
  if (!part) return;
  const std::scoped_lock lock(part->lock);
  part->lastCheckTime = Now();
}

void CPlaybackSwitchIPController::UpdateEveryFrame(ActionContext* context, const PlayInfo& info) {
  SwitchIpPart* part = PartOf(context, &ActionContext::switchIp, "context is invalid!");
  if (part && TakeDueCheck(*part, info)) DoCheckSwitchIp(context->id, *part, info);
}

bool CPlaybackSwitchIPController::TakeDueCheck(SwitchIpPart& part, const PlayInfo& info) const {
  const std::scoped_lock lock(part.lock);
  part.bufferWater = info.BufferWater();
  const int64_t now = Now();
  if (part.waitingForFirstFrame || now - part.lastCheckTime < part.changeIPDurationThreshold)
    return false;
  part.lastCheckTime = now;
  return true;
}

void CPlaybackSwitchIPController::DoCheckSwitchIp(int32_t id, SwitchIpPart& part,
                                                  const PlayInfo& info) {
  ULogPrint(ULOG_INFO, GetName(), "llll debug, DoCheckSwitchIp\n");
  if (IsHeldByLimiter(info)) return;
  {
    const std::scoped_lock lock(part.lock);
    if (!NeedsSwitch(part, info)) return;
    part.switched = true;
    ULogPrint(ULOG_INFO, GetName(),
              "WE DO SWITCH IP! mSourceType(%d), remainBufDuration(%d), speed(%f), bitrate(%f), "
              "ratio(%f), needDoChange(%d)\n",
              part.mSourceType, info.BufferWater(), info.downloadSpeed, info.bitrate,
              part.speedToBitrateRatio, 1);
  }
  const std::scoped_lock lock(mSwitching);
  Cache().ReportAddresses(id);
  Cache().SwitchIp(id, info.BufferWater());
}

int32_t CPlaybackSwitchIPController::UpdateEvery500Ms(ActionContext* context, const PlayInfo&) {
  auto* part = PartOf(context, &ActionContext::switchIp, "UpdateEvery500Ms, context is invalid!");
  if (!part || !TakeRecovery(*part)) return 0;
  ULogPrint(ULOG_INFO, GetName(), "llll debug, notify switch cdn to p2p\n");
  Cache().ReportAddresses(context->id);
  Cache().SwitchCdnToP2p(context->id);
  return 0;
}

bool CPlaybackSwitchIPController::TakeRecovery(SwitchIpPart& part) const {
  const std::scoped_lock lock(part.lock);
  if (!part.switched || part.bufferWater < part.mSwitchIPDurationCdnToP2p) {
    part.healthySince.reset();
    return false;
  }
  const int64_t now = Now();
  if (!part.healthySince) part.healthySince = now;
  if (now - *part.healthySince < kHealthyTimeMs) return false;
  part.healthySince.reset();
  part.switched = false;
  return true;
}
