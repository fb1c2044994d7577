// How the queue reports its state and steers the download.

#include <cmath>

#include "common/osal/number_text.h"
#include "common/osal/zud_log.h"
#include "media/component/actions/manager_actions.h"
#include "media/libnetcache/api/mvcache.h"
#include "media/modules/sourcer/hal_sourcer_queue.h"
#include "media/rezav/config/config.h"
#include "media/rezav/module/sourcer.h"
#include "media/streams/interfaces/adaptive_speed.h"

namespace {
constexpr int32_t kFullFollowsTarget = 0x40;     // in the limiter's mode
constexpr int32_t kFastModeSizeProperty = 123;   // the cache's "fast_mode_extarnal_size_mb"
constexpr int32_t kBufferControlProperty = 138;  // its "buffer_control"
constexpr int32_t kNoLimit = -1;
constexpr int64_t kSpeedSampleMs = 500;
constexpr uint32_t kReportsPerPruning = 10;
constexpr const char* kTargetBuffer = "current target buffer";

// The enable property is read last and has the final word: a target of 30 alone turns mode 1 on,
// but together with enable 0 the mode ends at 0 and CreateAdaptiveSpeed makes no limiter. A target
// of 8 replaces the size and leaves the mode as configured.
SpeedControlConfig WithDebugProperties(SpeedControlConfig control) {
  if (const auto target = ZudGetProperty("debug.zud.adaptivespeed.target")) {
    control.targetBufferSize = LeadingInt32(*target);
    if (control.targetBufferSize > 10) control.adaptiveMode = 1;
  }
  if (const auto mode = ZudGetProperty("debug.zud.adaptivespeed.enable"))
    control.adaptiveMode = LeadingInt32(*mode);
  return control;
}

// The keys are plain strings, some with spaces and some with underscores, so the compiler can't
// catch a misspelt one. Keep them as they are when a field is renamed.
AMessage Tunables(const SpeedControlConfig& control, const TuningGroups& groups) {
  const SpeedControlBufferConfig buffer = groups.GetSpeedControlBufferConfig();
  const SpeedControlBoundaryConfig boundary = groups.GetSpeedControlBoundaryConfig();
  AMessage items;
  items.setInt32("speed control adaptive mode", control.adaptiveMode);
  items.setInt32("speed control target buffer size", control.targetBufferSize);
  items.setInt32("speed control buffer hungry gap", control.bufferHungryGap);
  items.setFloat("speed control buffer hungry gap factor", control.bufferHungryGapFactor);
  items.setFloat("speed control pause download factor", control.pauseDownloadFactor);
  items.setInt32("speed control window size", control.windowSize);
  items.setInt32("speed control frequency", control.frequency);
  items.setFloat("speed control bitrate factor", control.bitrateFactor);
  items.setFloat("speed control bitrate change factor", control.bitrateChangeFactor);
  items.setFloat("speed control buffer factor", control.bufferFactor);
  items.setInt32("speed control min buffer", buffer.minBuffer);
  items.setInt32("speed control max buffer", buffer.maxBuffer);
  items.setInt32("speed control buffer inc rate", buffer.bufferIncreaseRate);
  items.setInt32("speed control launch time", buffer.launchTime);
  items.setInt32("speed_control_low_boundary_min", boundary.lowBoundaryMin);
  items.setInt32("speed_control_low_boundary_rate", boundary.lowBoundaryRate);
  items.setInt32("speed_control_high_boundary_rate", boundary.highBoundaryRate);
  items.setInt32("speed_control_ratio_of_bitrate", boundary.ratioOfBitrate);
  return items;
}

AMessage OneItem(const char* name, int32_t value) {
  AMessage message;
  message.setInt32(name, value);
  return message;
}

// The item goes in as 0 and is read back from the same message. If the limiter leaves it
// untouched, the answer is 0, which FollowTargetBuffer takes for "no target".
int32_t Ask(CAdaptiveSpeed& limiter, const char* name) {
  AMessage query = OneItem(name, 0);
  limiter.GetInfo(&query);
  return Int32Or(query, name);
}
}  // namespace

// Before the reading thread runs.
void CHalSourcerQueue::CreateAdaptiveSpeed() {
  SpeedControlConfig control = WithDebugProperties(mpEnv->GetSpeedControlConfig());
  // Without a limiter mpAdaptiveSpeed stays null, so the methods that other code may call in any
  // mode test it before use.
  if (control.adaptiveMode < 1) return;
  if (mKind.adaptive) set_property(kFastModeSizeProperty, "0");
  mpAdaptiveSpeed =
      CAdaptiveSpeed::create(mpOwner, mKind.adaptive ? mpEngineConfig : nullptr, this);
  if (!mpAdaptiveSpeed) return;

  // Must be set before FollowTargetBuffer runs below, which tests a bit of it.
  mAdaptiveSpeedMode = control.adaptiveMode;
  // Asks the limiter at the time of the call, not now. ReportState copies mNetInfo into a deferred
  // task and the callback goes along, so this queue and its limiter have to be alive whenever a
  // copy is used.
  mNetInfo.adaptiveSpeedLimit = [this] { return Ask(*mpAdaptiveSpeed, "adaptive speed limit"); };
  const int32_t highSeconds = mLimits.high / 1000;
  // Keeps the target between the high and the full limit, in seconds. With high 20000 and full
  // 50000, a target of 10 becomes 20, 70 becomes 50 and 30 stays. Should full lie below high, full
  // wins; std::clamp would be undefined there.
  control.targetBufferSize =
      std::min(std::max(control.targetBufferSize, highSeconds), Saturated(mLimits.full / 1000));
  mpAdaptiveSpeed->SetConfig(Tunables(control, *mpEnv));
  mpAdaptiveSpeed->SetConfig(OneItem("hal loading buffer duration sec", highSeconds));
  // Comes after the limiter has its settings, since it asks for the target they lead to, and
  // before the engine is told the maximum, since it may change mLimits.full.
  FollowTargetBuffer();
  if (mKind.adaptive) mpEngineConfig->SetInt64("hal_max_buffer_ms", mLimits.full);
}

// Without the lock.
void CHalSourcerQueue::FollowTargetBuffer() {
  // Mode 65 (0x41) has the bit and lets the full limit follow the target; mode 1 hasn't, and the
  // limit stays as configured.
  if (!(mAdaptiveSpeedMode & kFullFollowsTarget)) return;
  // Asked before the lock is taken, so that the limiter isn't called while it is held.
  const int32_t target = Ask(*mpAdaptiveSpeed, kTargetBuffer);
  if (target <= 0) return;
  Locked([&] {
    SetFullDuration(target);
    if (!mKind.adaptive) return;
    ZudLogPrint(LOG_INFO, mTag, "AdaptiveSpeed: change max buffer duration: %ld, target_buffer: %d",
                mLimits.full, target);
  });
}

// Multiplies in 64 bits, as 3000000 s would already overflow 32 bits in milliseconds. The full
// limit never drops below the high one: with high 20000, a target of 15 gives 20000. The callers
// hold the lock.
void CHalSourcerQueue::SetFullDuration(int32_t seconds) {
  mLimits.full = std::max<int64_t>(seconds * int64_t{1000}, mLimits.high);
}

void CHalSourcerQueue::SetBitrate(int64_t bitrate) {
  // ConfigBufferSpeed falls back on this value when the queue can't tell the bytes of a span. The
  // lock is released again before the limiter is called.
  Locked([&] { mBitrate = Saturated(bitrate); });
  if (mpAdaptiveSpeed) mpAdaptiveSpeed->SetConfig(OneItem("current bit rate", Saturated(bitrate)));
}

double CHalSourcerQueue::PlaySpeed() const { return std::clamp(mpEnv->GetPlaySpeed(), 0.5, 2.0); }

// Refreshes the snapshot that ReportState later copies, so the copy is as fresh as the last call
// of this. It takes no lock itself, and leaves the adaptiveSpeedLimit callback in place.
void CHalSourcerQueue::UpdateNetInfo() {
  const SampleTotals& queued = Queued();
  mNetInfo.speedLimitSuspended = mbSpeedLimitSuspended;
  mNetInfo.bufferState = mBufferState;
  mNetInfo.oneStream = HasOneStream();
  mNetInfo.audioDuration = Saturated(queued.audio.duration);
  mNetInfo.videoDuration = Saturated(queued.video.duration);
  mNetInfo.audioBytes = Saturated(queued.audio.bytes);
  mNetInfo.videoBytes = Saturated(queued.video.bytes);
  mNetInfo.bitrate = GetRecentBitrate();
  mNetInfo.downloadSpeed = mSpeedWindow.Value();
  mNetInfo.playSpeed = PlaySpeed();
  mNetInfo.seeking = mSeek.refilling;
}

void CHalSourcerQueue::GetSpeedAndBitrate(double* speed, int32_t* bitrate) {
  *speed = mvcache_get_download_speed(mPlayerId);
  *bitrate = mCurrentVideoBitrate = GetRecentBitrate();
  ZudLogPrint(LOG_DEBUG, mTag, "GetSpeedAndBitrate speed:%f, bitrate:%d", *speed, *bitrate);
}

void CHalSourcerQueue::ReportState(int64_t now) {
  mLastReportTime = now;
  // Reports that come sooner than this reuse the window as it is. The exchange yields the old
  // sample time while storing the new one: last 1000 and now 1600 add 600 ms and leave 1600.
  if (now - mLastSpeedSampleTime > kSpeedSampleMs) {
    int64_t total = 0;
    mvcache_get_info_by_player_id(mPlayerId, MV_PLAYER_TOTAL_BYTES, &total);
    mSpeedWindow.Add(total, now - std::exchange(mLastSpeedSampleTime, now));
  }
  double speed = 0;
  int32_t bitrate = 0;
  GetSpeedAndBitrate(&speed, &bitrate);
  const int64_t buffered = mKind.adaptive ? Queued().Longer() : Playable();
  // Percent of the high limit, at most 100: 5000 of 20000 ms gives 25, and 30000 gives 100. With a
  // high limit of 0 the division is skipped and the milliseconds themselves are capped at 100.
  const auto ratio = static_cast<int32_t>(
      std::min<int64_t>(mLimits.high > 0 ? buffered * 100 / mLimits.high : buffered, 100));

  SMsg state(MSG_DATASOURCE_STATE);
  state.param.setInt64("speed", std::llround(speed));
  state.param.setInt32("bufferpool ratio", ratio);
  state.param.setInt64("bufferpool duration in ms", buffered);
  state.param.setInt32("bufferpool total bytes", Saturated(Queued().Bytes()));
  state.param.setInt32("playerid", mPlayerId);
  NotifyBufferMsg(std::move(state));
  ZudLogPrint(LOG_DEBUG, mTag, "player %d: buffer %d%%, %ld KB, %ld s, speed %f, bitrate %d",
              mPlayerId, ratio, Queued().Bytes() / 1024, buffered / 1000, speed, bitrate);

  // Deferred because ConfigBufferSpeed takes the lock itself and calls the limiter. While the
  // limit is suspended no report schedules it, so that EnableSpeedLimit's kNoLimit isn't replaced
  // by a new figure.
  if (mpAdaptiveSpeed && !mbSpeedLimitSuspended)
    Defer([this, bitrate] { ConfigBufferSpeed(bitrate); });
  // The result is dropped: every tenth report makes this call for its effect on the window.
  if (++mReports % kReportsPerPruning == 0) mBitrateWindow.Value();
  // The snapshot is copied into the task, as mNetInfo may have changed by the time it runs.
  Defer([this, info = mNetInfo] {
    DoActionManagerCmd(mpActionManager->UpdateEvery500Ms(mPlayerId, info));
  });
  OnStateReport();
}

// Without the lock.
void CHalSourcerQueue::ConfigBufferSpeed(int32_t bitrate) {
  const int32_t target = mpAdaptiveSpeed->GetTargetBuffer();
  int64_t buffered = 0;
  int64_t queuedBytes = 0;
  int64_t gap = 0;
  Locked([&] {
    buffered = Queued().Longer() / 1000;
    queuedBytes = Queued().Bytes();
    // Whole seconds on both sides. With 12 s buffered and a target of 20 the distance is 8 s, and
    // the gap is what the queue holds for 8000 ms or, failing that, 8 times mBitrate.
    const int64_t distance = std::abs(buffered - target);
    gap = mDataQueue.BytesSpanning(distance * 1000, mKind.adaptive).value_or(distance * mBitrate);
  });
  // A positive gap is still to be loaded, a negative one is surplus: 25 s buffered against a
  // target of 20 turns the 5 s gap negative.
  if (buffered > target) gap = -gap;

  int32_t speed = 1024;
  const double playSpeed = PlaySpeed();
  // Any result but 0 leaves the limit set earlier in force.
  if (mpAdaptiveSpeed->GetExpectSpeed(bitrate, Saturated(buffered), Saturated(gap), &speed,
                                      playSpeed) != 0)
    return;
  SetDownloadLimit(speed);
  ZudLogPrint(LOG_INFO, mTag,
              "limit speed %d: bitrate %d, %ld KB, target %d s, play speed %f, %ld s", speed,
              bitrate, queuedBytes / 1024, target, playSpeed, buffered);
}

// Without the lock.
void CHalSourcerQueue::DoActionManagerCmd(int32_t actions) {
  if (actions <= 0) return;
  ZudLogPrint(LOG_INFO, mTag, "[action_controller_net_info]: DoActionManagerCmd(%d)!", actions);
  if (!(actions & (ACTION_DISABLE_SPEED_LIMIT | ACTION_ENABLE_SPEED_LIMIT))) return;
  // If both bits are set, disabling wins. The change goes through ConfigHal, which takes the lock,
  // so it must not be held here.
  const bool enable = !(actions & ACTION_DISABLE_SPEED_LIMIT);
  ConfigHal(OneItem("speed_control_enable_dynamic", enable));
  ZudLogPrint(LOG_INFO, mTag, "[action_controller_net_info]: we %s download speed limit!",
              enable ? "enable" : "disable");
}

int32_t CHalSourcerQueue::ConfigHal(const AMessage& settings) {
  int32_t value = 0;
  if (mpAdaptiveSpeed && settings.findInt32("speed control target buffer size", &value)) {
    ZudLogPrint(LOG_INFO, mTag, "config speed control buffer: %d", value);
    mpAdaptiveSpeed->SetTargetBuffer(value);
  }
  Locked([&] {
    if (const int32_t target = Int32Or(settings, kTargetBuffer);
        target > 0 && (mAdaptiveSpeedMode & kFullFollowsTarget)) {
      ZudLogPrint(LOG_INFO, mTag, "AdaptiveSpeed: change max buffer duration: %d", target);
      SetFullDuration(target);
      if (mKind.adaptive) mpEngineConfig->SetInt64("hal_max_buffer_ms", mLimits.full);
    }
    ConfigOwn(settings);
    if (int64_t duration = 0; settings.findInt64("buffer_full_switch", &duration))
      SwitchFullDuration(duration);
    // Comes last on purpose of order: a message that also carries "buffer_full_switch" and turns
    // the limit off ends with the default full duration, not with the switched one.
    if (settings.findInt32("speed_control_enable_dynamic", &value)) EnableSpeedLimit(value != 0);
  });
  if (mKind.adaptive && mpAdaptiveSpeed) mpAdaptiveSpeed->UpdateConfig(settings);
  return ME_OK;
}

// While another player prepares the next quality, this one leaves it the network.
void CHalSourcerQueue::SwitchFullDuration(int64_t duration) {
  ZudLogPrint(LOG_INFO, mTag, "%s: %ld",
              mKind.adaptive ? "Get BufferFull when Switch 1" : "Config Max Buffer", duration);
  if (duration <= 0) {
    // Nothing was shortened before, so there is nothing to restore and the download isn't touched.
    if (!mSavedFullDuration) return;
    mLimits.full = *std::exchange(mSavedFullDuration, std::nullopt);
    return PauseDownload(false);
  }
  // Only the first switch saves the limit, so repeated ones can't overwrite the original: 50000,
  // switched to 10000, then to 5000, then to 0, is 50000 again.
  if (!mSavedFullDuration) mSavedFullDuration = mLimits.full;
  mLimits.full = std::min<int64_t>(duration, INT32_MAX);
  // The download is paused only when the module is already waiting for room in its output pipes;
  // otherwise the lower limit alone takes effect.
  if (!IsPending(ETYPE_PENDING_WAITOUT)) return;
  ZudLogPrint(LOG_INFO, mTag, "Abort Download when switch 2");
  PauseDownload(true);
}

void CHalSourcerQueue::EnableSpeedLimit(bool enable) {
  mbSpeedLimitSuspended = !enable;
  // Enabling sets no limit by itself; the next report computes one through ConfigBufferSpeed.
  // Disabling acts at once, below.
  if (enable) return;
  mLimits.full = mDefaults.full;
  SetDownloadLimit(kNoLimit);
  set_property(kBufferControlProperty, "0");
  ZudLogPrint(LOG_INFO, mTag, "max buffer duration: %ld", mLimits.full);
}

void CHalSourcerQueue::SetDownloadLimit(int32_t speed) const {
  mvcache_config_by_player_id(mPlayerId, MV_SET_LIMIT_SPEED, &speed);
}

void CHalSourcerQueue::PauseDownload(bool pause) const {
  const int32_t unused = 0;
  mvcache_config_by_player_id(mPlayerId, pause ? MV_SET_STOP_DOWNLOAD : MV_SET_RESUME_DOWNLOAD,
                              &unused);
}
