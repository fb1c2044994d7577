/*
 * Works out how fast media should be downloaded, from the buffered seconds, a target buffer and
 * the stream's bitrate. The result leaves in one of two ways: GetExpectSpeed hands a number to its
 * caller, while ConfigSpeedWithUriParam writes it into the segment's URL. Mode bits from SetConfig
 * choose between the two, and between the rules for target and speed. mMutex guards the settings,
 * the bitrate samples and the playing state; the buffer is queried and the listener called without
 * it. When the predictor has no advice, the URL way is given up for the other.
 */
#include "media/streams/speed/speed_limiter.h"

#include <numeric>
#include <utility>

#include "common/osal/truncated.h"
#include "common/osal/zud_log.h"
#include "media/m3u/playlist_url.h"
#include "media/rezav/config/config.h"
#include "media/rezav/module/sourcer.h"

namespace {
constexpr int32_t kLeastSpeed = 1024;
constexpr int32_t kFullSpeed = 8388608;
constexpr int32_t kMostSpeed = 10485760;
constexpr int32_t kLeastBitrate = 15360;
constexpr int32_t kMostBitrate = 1048576;
constexpr int32_t kLargestWindow = 1000;
constexpr int64_t kSampleIntervalMs = 1000;

// The bounds hold before the play speed is applied: at double speed a caller's result can reach
// twice kMostSpeed, and at half speed it can fall to 512.
int32_t Limited(double speed) { return std::clamp(Truncated(speed), kLeastSpeed, kMostSpeed); }

double PlaySpeedFactor(double playSpeed) { return std::clamp(playSpeed, 0.5, 2.0); }

// The sum needs 64 bits: 2000 samples of 2000000 make 4000000000. The values must not be empty,
// which SetConfig ensures by switching the mode off when the window isn't positive.
int64_t Mean(std::span<const int32_t> values) {
  return std::accumulate(values.begin(), values.end(), int64_t{0}) / std::ssize(values);
}

// A missing or too small entry leaves the value as it was.
void TakeFrom(const AMessage& tunables, const char* name, int32_t least, int32_t* value) {
  if (int32_t given = 0; tunables.findInt32(name, &given) && given >= least) *value = given;
}

// In kilobytes per second.
void AddSpeedToUrl(std::string* url, int32_t speed) {
  // Zero and below mean no limit, and a local file has no server to tell. Otherwise 2500000
  // becomes sp=2501; the added 1 keeps speeds under 1000 from turning into 0.
  if (speed <= 0 || url->starts_with('/') || hasLocalContentSentinel(*url)) return;
  *url += url->find('?') == url->npos ? "?sp=" : "&sp=";
  *url += std::to_string(speed / 1000 + 1);
}
}  // namespace

SpeedLimiter::SpeedLimiter(IDataSourceListener* port, ZudGeneralConfig* config,
                           IBufferQuery* buffer, std::function<int64_t()> nowMs)
    : mpPort(port), mpConfig(config), mpBuffer(buffer), mNowMs(std::move(nowMs)) {
  Clear();
  InitDefaultConfig();
}

SpeedLimiter::~SpeedLimiter() { ZudLogPrint(LOG_DEBUG, kTag, "~CAdaptiveSpeed done."); }

void SpeedLimiter::InitDefaultConfig() {
  mTunables = {};
  // Two windows of samples: the newer half gives the recent bitrate, and the whole gives the mean
  // that it is compared with.
  mBitrates.assign(2 * mTunables.window, 0);
}

bool SpeedLimiter::IsOn() const {
  if (mTunables.mode <= 0) ZudLogPrint(LOG_WARNING, kTag, "adaptive mode not open");
  return mTunables.mode > 0;
}

int32_t SpeedLimiter::SetConfig(const AMessage& tunables) {
  const std::scoped_lock lock(mMutex);
  Tunables& t = mTunables;
  // The adaptive factors are read only from a message that also names the mode; other messages
  // leave them alone.
  if (tunables.findInt32("speed control adaptive mode", &t.mode)) ReadAdaptiveFactors(tunables);
  // A message without a window size arrives here with -1 and so switches the limiter off.
  if (t.mode > 0 && t.window <= 0) t.mode = 0;
  // The number of samples follows the window, so a message that finds a mode on starts them
  // afresh.
  if (t.mode > 0) mBitrates.assign(2 * t.window, 0);
  if (mpConfig) mpConfig->SetInt64("hal_min_buffer_ms", t.minBuffer * 1000L);
  // ConfigSpeedWithUriParam relies on mpSmart being there while this mode is on. Later messages
  // keep the same predictor, and with it its history.
  if (HasMode(SPEED_SMART) && !mpSmart) mpSmart = SmartSpeedController::create(mpConfig);

  // 1024 or less changes nothing; 5000 becomes 15360, and 2000000 becomes 1048576. Unless
  // mbUseStoredBitrate is set, the next GetExpectSpeed with a mode on puts its own bitrate in
  // place of this one.
  if (int32_t bitrate = 0;
      tunables.findInt32("current bit rate", &bitrate) && bitrate > kLeastSpeed)
    mAverageBitrate = std::clamp(bitrate, kLeastBitrate, kMostBitrate);
  tunables.findInt32("hal loading buffer duration sec", &t.highWater);
  // Zero is accepted here, unlike for the percentages: it leaves the boundary to
  // lowBoundaryPercent alone.
  TakeFrom(tunables, "speed_control_low_boundary_min", 0, &t.lowBoundaryMin);
  TakeFrom(tunables, "speed_control_low_boundary_rate", 1, &t.lowBoundaryPercent);
  TakeFrom(tunables, "speed_control_high_boundary_rate", 1, &t.highBoundaryPercent);
  TakeFrom(tunables, "speed_control_ratio_of_bitrate", 1, &t.ratioOfBitrate);
  return ME_OK;
}

// The caller holds mMutex. Entries read by the two helpers become -1 when the message lacks them,
// whatever they were before, while those read by TakeFrom keep their value. The users of the pause
// and hungry factors clamp them, so a missing pause factor acts as 1.1.
void SpeedLimiter::ReadAdaptiveFactors(const AMessage& tunables) {
  const auto integer = [&](const char* name) {
    int32_t value = -1;
    tunables.findInt32(name, &value);
    return value;
  };
  const auto real = [&](const char* name) {
    float value = -1;
    tunables.findFloat(name, &value);
    return value;
  };
  Tunables& t = mTunables;
  mBaseTarget = integer("speed control target buffer size");
  t.hungryGap = integer("speed control buffer hungry gap");
  t.hungryFactor = real("speed control buffer hungry gap factor");
  t.pauseFactor = real("speed control pause download factor");
  t.window = std::min(integer("speed control window size"), kLargestWindow);
  t.periodSeconds = integer("speed control frequency");
  // SpeedNearTarget divides by the period, so it must not be 0.
  if (t.periodSeconds <= 0) t.periodSeconds = Tunables().periodSeconds;
  t.bitrateFactor = real("speed control bitrate factor");
  t.bitrateChangeFactor = real("speed control bitrate change factor");
  t.bufferFactor = real("speed control buffer factor");
  TakeFrom(tunables, "speed control min buffer", 1, &t.minBuffer);
  TakeFrom(tunables, "speed control max buffer", 1, &t.maxBuffer);
  TakeFrom(tunables, "speed control buffer inc rate", 1, &t.growthPercent);
  TakeFrom(tunables, "speed control launch time", 1, &t.launchSeconds);
  // Has to follow the reading of minBuffer: a growing target starts from there, a fixed one at the
  // configured size.
  mSafeTarget = mTarget = HasMode(SPEED_GROW_TARGET) ? t.minBuffer : mBaseTarget;
  ZudLogPrint(LOG_INFO, kTag,
              "SetAdaptiveFactor. mode:%d, target:%d, hungry:%d, hungryFactor:%f, pauseFactor:%f, "
              "windowSize:%d, frequency:%d, bitrateFactor:%f, bitrateChangeFactor:%f, "
              "bufferFactor:%f,min:%d, max:%d, inc_rate:%d",
              t.mode, mTarget, t.hungryGap, t.hungryFactor, t.pauseFactor, t.window,
              t.periodSeconds, t.bitrateFactor, t.bitrateChangeFactor, t.bufferFactor, t.minBuffer,
              t.maxBuffer, t.growthPercent);
}

int32_t SpeedLimiter::UpdateConfig(const AMessage& changes) {
  int32_t bitrate = 0;
  if (!changes.findInt32("recent_slice_bitrate", &bitrate)) return ME_OK;
  const std::scoped_lock lock(mMutex);
  // A negative bitrate gives the choice back to the bitrate that comes with each GetExpectSpeed;
  // from 0 up, the stored one is used instead.
  mbUseStoredBitrate = bitrate >= 0;
  if (mbUseStoredBitrate) mAverageBitrate = bitrate;
  return ME_OK;
}

// The query is question and answer in one: the entry present tells what is asked, and its value is
// replaced. If both are present, only the speed is answered.
int32_t SpeedLimiter::GetInfo(AMessage* query) {
  const std::scoped_lock lock(mMutex);
  const bool on = mTunables.mode > 0;
  int32_t asked = 0;
  if (query->findInt32("adaptive speed limit", &asked))
    query->setInt32("adaptive speed limit", on ? mLastSpeed : 0);
  else if (query->findInt32("current target buffer", &asked))
    query->setInt32("current target buffer", on ? mTarget : 0);
  return ME_OK;
}

// Answers ME_OK only when a newly computed speed differs from the last one. The same speed twice
// gives kNothingNew the second time, though *speed is written both times.
int32_t SpeedLimiter::GetExpectSpeed(int32_t bitrate, int32_t bufferedSeconds, int32_t gapBytes,
                                     int32_t* speed, double playSpeed) {
  std::unique_lock lock(mMutex);
  if (!IsOn()) return kNothingNew;
  if (!mbUseStoredBitrate) mAverageBitrate = bitrate;
  std::optional<SMsg> notice;
  const std::optional<int32_t> value =
      ComputeSpeed({bitrate, bufferedSeconds, gapBytes, PlaySpeedFactor(playSpeed)}, &notice);
  const bool changed = value && *value != std::exchange(mLastSpeed, *value);
  // *speed stays untouched only when nothing was computed and the limit travels in the URL alone.
  // Before the first computed speed the caller gets kLeastSpeed.
  if (value || HasMode(SPEED_PERIODIC) || !HasMode(SPEED_IN_URL))
    *speed = mLastSpeed > 0 ? mLastSpeed : kLeastSpeed;
  // Unlocked first, so that a listener that calls GetInfo or SetConfig doesn't meet a mutex held
  // here.
  lock.unlock();
  if (notice && mpPort) mpPort->MsgProc(*notice);
  return changed ? ME_OK : kNothingNew;
}

std::optional<int32_t> SpeedLimiter::ComputeSpeed(const Demand& demand,
                                                  std::optional<SMsg>* notice) {
  // The order is the precedence: a pause overrides each mode, and SPEED_REACH_TARGET overrides the
  // modes that move the target. An empty result means that there is nothing new at this moment.
  if (mRun.state == PlayState::kPaused) return PauseSpeed(demand);
  if (HasMode(SPEED_REACH_TARGET)) return ReachTargetSpeed(demand);
  if (HasMode(SPEED_GROW_TARGET | SPEED_GROW_BY_BUFFER)) {
    const int32_t before = mTarget;
    // Full speed is returned as it is, without the play speed, and no notice is made of a target
    // changed in the same step.
    if (UpdateTargetFsm(demand.buffer, Truncated(demand.playSpeed))) return kFullSpeed;
    if (mTarget != before) *notice = TargetNotice(before, demand);
  } else if (HasMode(SPEED_ADAPT_TARGET)) {
    CalcTargetBuffer(demand.buffer);
  }
  // The target was still brought up to date above, because ConfigSpeedWithUriParam reads it for
  // the URL.
  if (HasMode(SPEED_IN_URL) && !HasMode(SPEED_PERIODIC)) return std::nullopt;
  return PeriodicSpeed(demand);
}

int32_t SpeedLimiter::PauseSpeed(const Demand& demand) const {
  // At an average of 200000, a factor of 2 gives 400000, and play speed 1.5 makes that 600000.
  const float factor = std::clamp(mTunables.pauseFactor, 1.1f, 5.0f);
  const int32_t speed = Truncated(demand.playSpeed * Limited(factor * mAverageBitrate));
  ZudLogPrint(LOG_DEBUG, kTag, "GetExpectSpeed in pause state. factor:%f, speed:%d,%d, duration:%d",
              factor, speed, mAverageBitrate, demand.buffer);
  return speed;
}

// Fills the buffer, lets it drain by the hungry gap, and fills it again.
int32_t SpeedLimiter::ReachTargetSpeed(const Demand& demand) {
  const int64_t buffer = demand.buffer;
  const int64_t target = mTarget;
  const float factor = std::clamp(mTunables.hungryFactor, 0.0f, 1.0f);
  int32_t value = Limited(factor * mAverageBitrate);
  // With a target of 60 and a gap of 10, draining goes on down to 50 seconds. At 49 the state
  // turns to kPlaying, and kMostSpeed then holds until the buffer is above 60, not merely at it.
  const bool draining =
      mRun.state == PlayState::kTargetReached && buffer >= target - mTunables.hungryGap;
  if (!mRun.reached && buffer < target) {
    // The first filling, for a target of 60: full speed below 20 seconds, five times the average
    // up to 39, three times up to 59.
    value = buffer < target / 3 ? kFullSpeed
                                : Limited((buffer < 2 * target / 3 ? 5.0 : 3.0) * mAverageBitrate);
  } else if (!mRun.reached || draining || buffer > target) {
    mRun.reached = true;
    mRun.state = PlayState::kTargetReached;
  } else {
    mRun.state = PlayState::kPlaying;
    value = kMostSpeed;
  }
  const int32_t speed = Truncated(demand.playSpeed * value);
  ZudLogPrint(LOG_DEBUG, kTag,
              "Adaptive Speed 1: state:%d, reached:%d, duration:%d, speed:%d,%d, factor:%f",
              static_cast<int>(mRun.state), mRun.reached, demand.buffer, speed, mAverageBitrate,
              factor);
  return speed;
}

SpeedLimiter::Zone SpeedLimiter::GetBufferZone(int32_t buffer) const {
  const int64_t target = mTarget;
  // For a target of 60, a minimum of 10 and boundaries of 50 and 90 percent: empty below 30, low
  // to 53, near the target to 79, high to 99, overfull from 100. The tests rely on this ascending
  // order.
  if (buffer < mTunables.lowBoundaryMin || buffer < target * mTunables.lowBoundaryPercent / 100)
    return Zone::kEmpty;
  if (buffer < target * mTunables.highBoundaryPercent / 100) return Zone::kLow;
  if (buffer < 4 * target / 3) return Zone::kNearTarget;
  return buffer < 5 * target / 3 ? Zone::kHigh : Zone::kOverfull;
}

// Far from the target every sample sets the speed; near it, only one in each period.
std::optional<int32_t> SpeedLimiter::PeriodicSpeed(const Demand& demand) {
  const int64_t now = mNowMs();
  // Exactly 1000 ms is still too early. The first call only starts the clock and the second sample
  // only starts the period, so with calls at 0, 1001 and 2002 ms the last is the first that can
  // give a speed.
  if (mRun.sampleMs && now - *mRun.sampleMs <= kSampleIntervalMs) return std::nullopt;
  if (!std::exchange(mRun.sampleMs, now)) return std::nullopt;
  // Oldest first: SpeedNearTarget takes the back half as the recent samples. The sample is stored
  // even when no speed comes of it.
  std::shift_left(mBitrates.begin(), mBitrates.end(), 1);
  mBitrates.back() = demand.bitrate;
  if (!mRun.periodMs) {
    mRun.periodMs = now;
    return std::nullopt;
  }
  const bool periodOver = now - *mRun.periodMs > mTunables.periodSeconds * 1000L;
  const Zone zone = GetBufferZone(demand.buffer);
  if (zone == Zone::kNearTarget && !periodOver) return std::nullopt;

  float abrFactor = 1;
  const int32_t value = zone == Zone::kEmpty ? kFullSpeed
                        : zone == Zone::kLow
                            ? Limited(double(mTunables.ratioOfBitrate) * mAverageBitrate)
                        : zone == Zone::kNearTarget ? SpeedNearTarget(demand, &abrFactor)
                        : zone == Zone::kHigh       ? Limited(mAverageBitrate / 3)
                                                    : kLeastSpeed;
  const int32_t speed = Truncated(demand.playSpeed * value);
  // Outside kNearTarget the end of a period changes no speed; it only starts the next period.
  if (periodOver) {
    mRun.periodMs = now;
    ZudLogPrint(LOG_DEBUG, kTag,
                "Adaptive Speed 2: speed:%d, bitrate:%d,%d, target:%d, dur:%d, abr_factor: %0.2f",
                speed, demand.bitrate, mAverageBitrate, mTarget, demand.buffer, abrFactor);
  } else {
    ZudLogPrint(LOG_DEBUG, kTag, "Adaptive Speed 3: speed:%d, bitrate:%d,%d, target:%d, dur:%d",
                speed, demand.bitrate, mAverageBitrate, mTarget, demand.buffer);
  }
  return speed;
}

int32_t SpeedLimiter::SpeedNearTarget(const Demand& demand, float* abrFactor) const {
  const Tunables& t = mTunables;
  // If the older half averages 200000 and the newer 300000, the whole averages 250000 and the
  // bitrate is rising by 50000. With both factors at 1 the estimate is 350000.
  const int64_t recent = Mean(std::span(mBitrates).last(mBitrates.size() / 2));
  const int32_t estimate =
      Truncated((recent + (recent - Mean(mBitrates)) * t.bitrateChangeFactor) * t.bitrateFactor);
  // Spreads the missing bytes over one period: 600000 bytes in 10 seconds add 60000 to the
  // estimate of 350000, which makes 410000.
  const int64_t wanted = Truncated(demand.gapBytes / t.periodSeconds * t.bufferFactor + estimate);
  // Keeps the speed between a third of the average bitrate and three times it, so that one odd
  // sample or a large gap can't carry it far off.
  const double speed =
      std::min(std::max<int64_t>(wanted, mAverageBitrate / 3), 3L * mAverageBitrate);
  // The bitrate controller shifts up only with this much speed to spare.
  if (mpConfig) mpConfig->FindFloat("zeruvid cur up gear factor", abrFactor);
  // 410000 with a factor of 1.25 becomes 328000. A factor of 0 or less is not applied.
  return Limited(*abrFactor > 0 ? speed / *abrFactor : speed);
}

std::optional<int32_t> SpeedLimiter::BufferedMs() const {
  int32_t milliseconds = -1;
  AMessage query;
  // The entry goes in as -1, so a missing mpBuffer or an unanswered query reads back as unknown,
  // while 0 is a valid, empty buffer.
  query.setInt32("buffer duration", milliseconds);
  if (mpBuffer) mpBuffer->GetBufferInfo(&query);
  query.findInt32("buffer duration", &milliseconds);
  if (milliseconds >= 0) return milliseconds;
  ZudLogPrint(LOG_WARNING, kTag, "cannot find cur_buffer");
  return std::nullopt;
}

double SpeedLimiter::PlaySpeed() const {
  const auto* env = Query<IConfigEnvContext>(mpConfig);
  return env ? env->GetPlaySpeed() : 1.0;
}

int32_t SpeedLimiter::ConfigSpeedWithUriParam(std::string* url, int32_t bitrate) {
  ZudLogPrint(LOG_VERBOSE, kTag, "Enter CAdaptiveSpeed::ConfigSpeedWithUriParam");
  std::unique_lock lock(mMutex);
  if (!HasMode(SPEED_IN_URL)) return -1;
  const int64_t target = mTarget;
  // The target is copied so that the buffer query below runs without the lock.
  lock.unlock();
  const std::optional<int32_t> milliseconds = BufferedMs();
  if (!milliseconds) return -1;

  const int32_t buffer = *milliseconds / 1000;
  // With a target of 60 and a bitrate of 200000: below 20 seconds no limit, up to 39 three times
  // the bitrate, from 80 to 99 a third of it, from 100 a fifth.
  const int64_t value = buffer < target / 3       ? -1
                        : buffer < 2 * target / 3 ? 3L * bitrate
                        : buffer < 4 * target / 3 ? bitrate * ((target - buffer) / target + 1)
                        : buffer < 5 * target / 3 ? bitrate / 3
                                                  : bitrate / 5;
  const double playSpeed = PlaySpeedFactor(PlaySpeed());
  // The -1 for no limit stays at or below 0 whatever the play speed, and AddSpeedToUrl then leaves
  // the URL as it is. The answer is ME_OK all the same.
  const int32_t limit = Truncated(value * playSpeed);
  ZudLogPrint(LOG_DEBUG, kTag,
              "CDN_Speed_Limit: %d BPS, cur_buffer: %d s, target_buffer: %ld s, bitrate: %d BPS, "
              "play_speed: %d",
              limit, buffer, target, bitrate, Truncated(playSpeed));
  AddSpeedToUrl(url, limit);
  return ME_OK;
}

int32_t SpeedLimiter::ConfigSpeedWithUriParam(std::string* url, int32_t bitrate, int32_t, int32_t,
                                              const AMessage& segments) {
  ZudLogPrint(LOG_VERBOSE, kTag, "Enter CAdaptiveSpeed::ConfigSpeedWithUriParam");
  const std::optional<int32_t> milliseconds = BufferedMs();
  if (!milliseconds) return -1;
  const bool normalSpeed = PlaySpeed() == 1.0;
  // The predictor is asked only at normal play speed. The lock lasts to the end of this block,
  // through the change of mode, and is gone before the call at the end, which takes mMutex itself.
  // The predictor's own mutex is taken inside this one.
  if (const std::scoped_lock lock(mMutex); normalSpeed && HasMode(SPEED_SMART)) {
    SmartSpeedController::Request request{.bitrate = double(bitrate),
                                          .bufferedSeconds = *milliseconds / 1000.0};
    segments.findDouble("last bit rate", &request.lastBitrate);
    segments.findDouble("last factual speed", &request.lastSpeed);
    for (size_t i = 0; i < request.sizes.size(); ++i)
      segments.findInt32("file size " + std::to_string(i), &request.sizes[i]);
    if (const int32_t speed = mpSmart->PredictSpeed(request);
        speed != SmartSpeedController::kNoAdvice) {
      AddSpeedToUrl(url, speed);
      return ME_OK;
    }
    // From here on the limit is our own download's, not the server's.
    int32_t& mode = mTunables.mode;
    ZudLogPrint(LOG_INFO, kTag,
                "[AI Smart Speed Control] expect_speed == -1 before mAdaptiveSpeedMode = %d", mode);
    // One answer without advice is enough, and the change lasts until SetConfig brings another
    // mode.
    mode = (mode & ~(SPEED_IN_URL | SPEED_SMART)) | SPEED_GROW_TARGET | SPEED_BUFFER_FOLLOWS;
    ZudLogPrint(LOG_INFO, kTag,
                "[AI Smart Speed Control] expect_speed == -1 after mAdaptiveSpeedMode = %d", mode);
  }
  // After the change of mode this returns -1 and leaves the URL alone, as SPEED_IN_URL is gone. At
  // other play speeds the rule by buffer and target applies.
  return ConfigSpeedWithUriParam(url, bitrate);
}
