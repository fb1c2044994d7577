#pragma once

#include <atomic>
#include <string>

#include "media/rezav/base/records.h"
#include "media/rezav/config/tuning_groups.h"

class IModuleView;

// A source that plays or is queued. It is read and written in place; the engine's thread writes it
// only while no sourcer runs for it.
struct SourceContext {
  static constexpr size_t kMaxUrlLength = 8191;

  std::string url{};
  // Its sourcer; in the next context it means that a source is queued. Any thread may read this.
  std::atomic<IObject*> module{nullptr};
  AMessage options{};
};

enum DecoderFlag : uint32_t {
  EFLAG_DECODER_PREFER_SOFT = 2,  // while the graph is rebuilt after the hardware failed
  EFLAG_DECODER_NO_OMX_EXTRA = 8,
  EFLAG_DECODER_FORCE_HW = 0x20,
};

enum PlaybackFlag : uint32_t {
  EFLAG_PLAYBACK_DEFAULT = 2,
  EFLAG_PLAYBACK_SNAPSHOT = 4,  // the consumer takes pictures and shows none
};

enum NetPolicy : int32_t {
  NET_POLICY_FREE,
  NET_POLICY_NEVER_RAISE,
  NET_POLICY_NEVER_LOWER,
  NET_POLICY_FIXED_TARGET,
  NET_POLICY_NO_ADAPTION,
};

// Whether the engine follows the network's speed. Ask the environment for it.
class IConfigNetPolicy : public virtual IObject {
 public:
  static constexpr InterfaceId kId = interface_id::kConfigNetPolicy;

  virtual int32_t SetNetPolicy(int32_t policy) = 0;
  virtual int32_t SetNetAdaptSwitch(bool on) = 0;
  virtual int32_t GetNetPolicy() const = 0;
  // ME_NOT_NOW for a request to be ignored, ME_OK for one to be followed.
  virtual int32_t IgnoreNetAdaption(bool raise) const = 0;
};

// The settings and the state of one engine that belong to no single module. Any thread may call.
class IConfigEnvContext : public virtual IObject, public TuningGroups {
 public:
  static constexpr InterfaceId kId = interface_id::kConfigEnvContext;

  // What the message does not name stays as it is.
  virtual int32_t SetupContext(const sp<AMessage>& config) = 0;

  virtual SourceContext* GetSourceContext() = 0;
  virtual SourceContext* GetNextSourceContext() = 0;
  // The next source becomes the current one, and none is queued any more.
  virtual int32_t PromoteNextSource() = 0;

  // Whether a codec type is to be decoded in software, in hardware or either way.
  virtual int32_t QueryVideoDecoderType(int32_t codecType) const = 0;
  virtual int32_t QueryAudioDecoderType(int32_t codecType) const = 0;
  virtual bool IsMediaEnabled(MediaType type) const = 0;

  virtual int32_t SetLoopTimes(int32_t times) = 0;
  virtual int32_t GetLoopTimes() const = 0;
  virtual int32_t DecreaseLoopTimes() = 0;

  virtual int32_t SetDecoderFlag(uint32_t bits) = 0;
  virtual int32_t ClearDecoderFlag(uint32_t bits) = 0;
  virtual uint32_t GetDecoderFlags() const = 0;
  virtual int32_t SetPlaybackFlag(uint32_t bits) = 0;
  virtual int32_t ClearPlaybackFlag(uint32_t bits) = 0;
  virtual uint32_t GetPlaybackFlags() const = 0;

  // What the device can do. Set-top boxes have limits; a desktop has next to none.
  virtual bool IsOmxModule(const IModuleView* module) const = 0;
  virtual bool IsChipMt868() const = 0;
  virtual int32_t QueryAudioTransparentAndCapability(int32_t* transparent,
                                                     int32_t* capability) const = 0;
  virtual int32_t GetOmxTimeoutCount() = 0;
  virtual bool QueryOmxSurface(int32_t key) const = 0;
  virtual void SetOmxSurface(int32_t key, bool flag) = 0;
  virtual void RemoveOmxSurface(int32_t key) = 0;
  virtual bool IsSoftDecoderForbidden(const VideoCodecInfo& codec) const = 0;
  virtual bool IsAudioCodecSupported(int32_t codecType) const = 0;
  virtual bool IsVideoDecodeSupported(int32_t codecType, int32_t width, int32_t height,
                                      int32_t pixelFormat, int32_t profile,
                                      int32_t level) const = 0;

  virtual int32_t GetBufferPolicy() const = 0;
  // 1: subtitle files beside the film are not loaded by themselves.
  virtual int32_t GetLoadSubtitlePolicy() const = 0;
  // 1: the file lies on a network share.
  virtual int32_t GetAppPackageType() const = 0;
  // The player's number; -1 before the first SetupContext.
  virtual int32_t GetDataSourceId() const = 0;

  // Sourcers poll these to give up blocking reads.
  virtual void SetSourceInterrupt(bool interrupt) = 0;
  virtual bool GetSourceInterrupt() const = 0;
  virtual void SetSubtitleInterrupt(bool interrupt) = 0;
  virtual bool GetSubtitleInterrupt() const = 0;

  virtual void SetExtraContext(void* pointer, int32_t value) = 0;
  // Returns the value too.
  virtual int32_t GetExtraContext(void** pointer, int32_t* value) const = 0;
  virtual void SetPlaySpeed(double speed) = 0;
  virtual double GetPlaySpeed() const = 0;

  // False for an engine without a pipeline manager.
  virtual bool IsVideoPipelinesEmpty() const = 0;
  virtual bool IsAudioPipelinesEmpty() const = 0;
  virtual int32_t GetBufferedCounts(int32_t* video, int32_t* audio) const = 0;
};
