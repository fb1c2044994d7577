#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "common/osal/clock_time.h"
#include "media/rezav/base/records.h"
#include "media/streams/interfaces/adaptive_speed.h"
#include "media/streams/speed/smart_speed_controller.h"

// The bits of "speed control adaptive mode" that the limiter reads or sets.
enum SpeedMode : int32_t {
  SPEED_PERIODIC = 0x001,
  SPEED_ADAPT_TARGET = 0x004,
  SPEED_REACH_TARGET = 0x008,
  SPEED_GROW_TARGET = 0x020,
  SPEED_BUFFER_FOLLOWS = 0x040,  // the sourcer's largest buffer follows the target
  SPEED_IN_URL = 0x080,
  SPEED_SMART = 0x100,
  SPEED_GROW_BY_BUFFER = 0x200,
};

// Keeps the buffer near a target, so that little is downloaded that nobody watches. Buffers and
// targets are in seconds.
class SpeedLimiter final : public CAdaptiveSpeed {
 public:
  static constexpr int32_t kNothingNew = -22;

  SpeedLimiter(IDataSourceListener* port, ZudGeneralConfig* config, IBufferQuery* buffer,
               std::function<int64_t()> nowMs = SteadyMs);
  ~SpeedLimiter() override;

  int32_t SetConfig(const AMessage& tunables) override;
  int32_t UpdateConfig(const AMessage& changes) override;
  int32_t GetInfo(AMessage* query) override;
  int32_t GetTargetBuffer() override;
  int32_t SetTargetBuffer(int32_t seconds) override;
  int32_t GetExpectSpeed(int32_t bitrate, int32_t bufferedSeconds, int32_t gapBytes, int32_t* speed,
                         double playSpeed) override;
  int32_t ConfigSpeedWithUriParam(std::string* url, int32_t bitrate) override;
  int32_t ConfigSpeedWithUriParam(std::string* url, int32_t bitrate, int32_t chunkSize,
                                  int32_t seconds, const AMessage& segments) override;

  void Pause() override;
  void Resume() override;
  void Reset() override;
  void Clear() override;

 private:
  static constexpr const char* kTag = "AdaptiveSpeed";

  struct Tunables {
    int32_t mode = SPEED_PERIODIC;
    int32_t hungryGap = 20;
    float hungryFactor = 0.1f;
    float pauseFactor = 2.0f;
    int32_t window = 3;
    int32_t periodSeconds = 3;
    float bitrateFactor = 1.2f;
    float bitrateChangeFactor = 0.4f;
    float bufferFactor = 0.3f;
    int32_t minBuffer = 30;
    int32_t maxBuffer = 300;
    int32_t growthPercent = 10;  // of the time played
    int32_t launchSeconds = 0;
    int32_t highWater = 10;
    int32_t lowBoundaryMin = 0;
    int32_t lowBoundaryPercent = 33;
    int32_t highBoundaryPercent = 67;
    int32_t ratioOfBitrate = 3;
  };
  struct Demand {
    int32_t bitrate;
    int32_t buffer;
    int32_t gapBytes;
    double playSpeed;
  };
  enum class PlayState : int32_t { kPlaying = 1, kPaused, kTargetReached };
  enum class Phase { kInitial, kStable, kTaxi };
  enum class Zone { kEmpty, kLow, kNearTarget, kHigh, kOverfull };

  // All but BufferedMs and PlaySpeed need the lock.
  bool HasMode(int32_t bits) const { return mTunables.mode > 0 && (mTunables.mode & bits); }
  bool IsOn() const;
  void InitDefaultConfig();
  void ReadAdaptiveFactors(const AMessage& tunables);
  std::optional<int32_t> ComputeSpeed(const Demand& demand, std::optional<SMsg>* notice);
  int32_t PauseSpeed(const Demand& demand) const;
  int32_t ReachTargetSpeed(const Demand& demand);
  std::optional<int32_t> PeriodicSpeed(const Demand& demand);
  int32_t SpeedNearTarget(const Demand& demand, float* abrFactor) const;
  Zone GetBufferZone(int32_t buffer) const;
  std::optional<int32_t> BufferedMs() const;
  double PlaySpeed() const;

  // speed_target.cpp
  int64_t PlayedInPeriodMs() const;
  void StopPlayTimer();
  // True while the first target is still to be reached, at full speed.
  bool UpdateTargetFsm(int32_t buffer, int32_t playSpeed);
  void GrowTarget(int32_t buffer, int32_t playSpeed);
  int32_t CalcTargetBuffer(int32_t buffer);
  SMsg TargetNotice(int32_t before, const Demand& demand) const;

  IDataSourceListener* const mpPort;
  ZudGeneralConfig* const mpConfig;
  IBufferQuery* const mpBuffer;
  const std::function<int64_t()> mNowMs;

  CMutex mMutex;  // guards the rest; never held while the port or the buffer is called
  Tunables mTunables;
  std::unique_ptr<SmartSpeedController> mpSmart;
  int32_t mTarget = 90;
  int32_t mBaseTarget = 90;
  int32_t mSafeTarget = 30;  // where the target begins after a seek
  int32_t mLastSpeed = -1;
  int32_t mAverageBitrate = 204800;
  bool mbUseStoredBitrate = true;
  std::vector<int32_t> mBitrates;  // two windows of samples, oldest first
  Phase mPhase = Phase::kInitial;

  // What Clear forgets.
  struct Run {
    int64_t startMs = 0;
    PlayState state = PlayState::kPlaying;
    bool reached = false;
    std::optional<int64_t> sampleMs{}, periodMs{}, adaptedMs{};
    bool overflowed = false;
    bool targetFixed = false;
    enum Practice : int32_t { NONE, HALF, TWO_THIRDS } practice = NONE;  // of the base target
  } mRun;
  struct {
    std::optional<int64_t> sinceMs;
    int64_t inPeriodMs = 0;
    int64_t totalMs = 0;  // of the periods before
  } mPlayed;
};
