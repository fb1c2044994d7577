#pragma once

#include <atomic>
#include <map>

#include "media/rezav/config/env_context.h"

class IManagerPipelines;
class ZudGeneralConfig;

class CConfigEnvContext : public virtual CObject,
                          public IConfigEnvContext,
                          public IConfigNetPolicy {
 public:
  static Owned<CConfigEnvContext> Create(ZudGeneralConfig* owner);
  explicit CConfigEnvContext(ZudGeneralConfig* owner) : mpOwner(owner) {}

  void* QueryInterface(const InterfaceId& id) override;

  int32_t SetupContext(const sp<AMessage>& config) override;

  SourceContext* GetSourceContext() override { return &mSource; }
  SourceContext* GetNextSourceContext() override { return &mNextSource; }
  int32_t PromoteNextSource() override;

  int32_t QueryVideoDecoderType(int32_t codecType) const override;
  int32_t QueryAudioDecoderType(int32_t codecType) const override;
  bool IsMediaEnabled(MediaType type) const override;

  int32_t SetLoopTimes(int32_t times) override;
  int32_t GetLoopTimes() const override { return mLoopTimes; }
  int32_t DecreaseLoopTimes() override;

  int32_t SetDecoderFlag(uint32_t bits) override;
  int32_t ClearDecoderFlag(uint32_t bits) override;
  uint32_t GetDecoderFlags() const override { return mDecoderFlags; }
  int32_t SetPlaybackFlag(uint32_t bits) override;
  int32_t ClearPlaybackFlag(uint32_t bits) override;
  uint32_t GetPlaybackFlags() const override { return mPlaybackFlags; }

  bool IsOmxModule(const IModuleView* module) const override;
  bool IsChipMt868() const override;
  int32_t QueryAudioTransparentAndCapability(int32_t* transparent,
                                             int32_t* capability) const override;
  int32_t GetOmxTimeoutCount() override;
  bool QueryOmxSurface(int32_t key) const override;
  void SetOmxSurface(int32_t key, bool flag) override;
  void RemoveOmxSurface(int32_t key) override;
  bool IsSoftDecoderForbidden(const VideoCodecInfo& codec) const override;
  bool IsAudioCodecSupported(int32_t codecType) const override;
  bool IsVideoDecodeSupported(int32_t codecType, int32_t width, int32_t height, int32_t pixelFormat,
                              int32_t profile, int32_t level) const override;

  int32_t GetBufferPolicy() const override { return kDefaultBufferPolicy; }
  int32_t GetLoadSubtitlePolicy() const override { return mLoadSubtitlePolicy; }
  int32_t GetAppPackageType() const override { return mAppPackageType; }
  int32_t GetDataSourceId() const override { return mDataSourceId; }

  void SetSourceInterrupt(bool interrupt) override { mbSourceInterrupt = interrupt; }
  bool GetSourceInterrupt() const override { return mbSourceInterrupt; }
  void SetSubtitleInterrupt(bool interrupt) override { mbSubtitleInterrupt = interrupt; }
  bool GetSubtitleInterrupt() const override { return mbSubtitleInterrupt; }

  void SetExtraContext(void* pointer, int32_t value) override;
  int32_t GetExtraContext(void** pointer, int32_t* value) const override;
  void SetPlaySpeed(double speed) override { mPlaySpeed = speed; }
  double GetPlaySpeed() const override { return mPlaySpeed; }

  bool IsVideoPipelinesEmpty() const override;
  bool IsAudioPipelinesEmpty() const override;
  int32_t GetBufferedCounts(int32_t* video, int32_t* audio) const override;

  int32_t SetNetPolicy(int32_t policy) override;
  int32_t SetNetAdaptSwitch(bool on) override;
  int32_t GetNetPolicy() const override { return mNetPolicy; }
  int32_t IgnoreNetAdaption(bool raise) const override;

 private:
  using DecoderTypes = std::map<int32_t, int32_t>;  // by codec type

  static constexpr int32_t kDefaultBufferPolicy = 2;

  void ReadSettings(const AMessage& config);
  void ReadCapabilities();
  void ReadDecoderTypes(int32_t aacInHardware);
  void LiftVideoLimits();
  void ReadEnabledMedia();
  int32_t QueryDecoderType(const DecoderTypes& types, int32_t codecType, int32_t wildcard) const;
  int32_t ComputeOmxTimeoutCount();
  // Logs which manager is missing.
  IManagerPipelines* FindPipelines() const;

  ZudGeneralConfig* const mpOwner;
  SourceContext mSource;
  SourceContext mNextSource;

  std::atomic<int32_t> mLoopTimes{0};
  std::atomic<int32_t> mNetPolicy{NET_POLICY_FREE};
  std::atomic<bool> mbNetAdaptSwitch{false};
  std::atomic<int32_t> mHdmiTransparent{0};
  std::atomic<int32_t> mHdmiCapability{0};
  std::atomic<int32_t> mDolbyRange{-1};
  std::atomic<uint32_t> mDecoderFlags{0};
  std::atomic<uint32_t> mPlaybackFlags{EFLAG_PLAYBACK_DEFAULT};
  std::atomic<int32_t> mLoadSubtitlePolicy{0};
  std::atomic<int32_t> mAppPackageType{0};
  std::atomic<int32_t> mOmxTimeoutCount{-1};  // -1 until it is first asked for
  std::atomic<int32_t> mOmxTimeoutExtra{0};
  std::atomic<bool> mbSourceInterrupt{false};
  std::atomic<bool> mbSubtitleInterrupt{false};
  std::atomic<double> mPlaySpeed{1.0};
  std::atomic<int32_t> mDataSourceId{-1};

  mutable CMutex mGeneralLock;  // guards the rest
  DecoderTypes mVideoDecoderTypes;
  DecoderTypes mAudioDecoderTypes;
  std::map<MediaType, bool> mMediaEnabled{
      {MEDIA_VIDEO, true}, {MEDIA_AUDIO, true}, {MEDIA_SUBTITLE, true}};
  std::map<int32_t, bool> mOmxSurfaces;
  void* mpExtraContext = nullptr;
  int32_t mExtraValue = 0;
};
