#pragma once

#include <atomic>
#include <map>
#include <mutex>
#include <string>

#include "common/foundation/a_message.h"
#include "media/rezav/base/object.h"
#include "media/rezav/config/hal_settings.h"

class ZudGeneralConfig;

enum ConsumerFlag : uint32_t {
  ECONFIG_CONSUMER_DISABLE_FIRST_SYNC = 1,
  ECONFIG_CONSUMER_POSITION_BY_TIME = 2,  // in place of the last rendered time stamp
};

// How an engine puts out picture and sound. Any thread may call.
class IConfigHAL : public virtual IObject {
 public:
  static constexpr InterfaceId kId = interface_id::kConfigHAL;

  virtual int32_t SetupContext(const sp<AMessage>& config) = 0;
  // With `apply` the outputs that are open get them too.
  virtual int32_t SetHalSettings(const HalSettings& settings, bool apply) = 0;
  virtual HalSettings GetHalSettings() const = 0;
  virtual int32_t SetHalFlag(uint8_t flag) = 0;
  virtual uint8_t GetHalFlag() const = 0;
  // Null for a media type that has none. Pictures go to the log folder, the others to the working
  // directory.
  virtual const char* GetDumpFileName(MediaType type) const = 0;
  virtual int32_t GetHalType(MediaType type) const = 0;
  // Milliseconds.
  static constexpr int32_t kUsualAudioLatency = 103;
  virtual int32_t GetAudioLatency() const = 0;

  virtual void SetConsumerFlag(uint32_t bits) = 0;
  virtual uint32_t GetConsumerFlags() const = 0;
  virtual void ClearConsumerFlag(uint32_t bits) = 0;

  // The first time stamp that was rendered; -1 before it.
  virtual void SetFirstPts(int64_t ticks) = 0;
  virtual int64_t GetFirstPts() const = 0;
  virtual void SetStreamStartTime(int64_t ticks) = 0;
  virtual int64_t GetStreamStartTime() const = 0;
};

class CConfigHAL : public virtual CObject, public IConfigHAL {
 public:
  static Owned<CConfigHAL> Create(ZudGeneralConfig* owner);
  explicit CConfigHAL(ZudGeneralConfig* owner);

  void* QueryInterface(const InterfaceId& id) override;

  int32_t SetupContext(const sp<AMessage>& config) override;
  int32_t SetHalSettings(const HalSettings& settings, bool apply) override;
  HalSettings GetHalSettings() const override;
  int32_t SetHalFlag(uint8_t flag) override;
  uint8_t GetHalFlag() const override { return mHalFlag; }
  const char* GetDumpFileName(MediaType type) const override;
  int32_t GetHalType(MediaType type) const override;
  int32_t GetAudioLatency() const override { return mAudioLatency; }

  void SetConsumerFlag(uint32_t bits) override { mConsumerFlags |= bits; }
  uint32_t GetConsumerFlags() const override { return mConsumerFlags; }
  void ClearConsumerFlag(uint32_t bits) override { mConsumerFlags &= ~bits; }

  void SetFirstPts(int64_t ticks) override { mFirstPts = ticks; }
  int64_t GetFirstPts() const override { return mFirstPts; }
  void SetStreamStartTime(int64_t ticks) override { mStreamStartTime = ticks; }
  int64_t GetStreamStartTime() const override { return mStreamStartTime; }

 private:
  const char* VideoDumpPath() const;
  void SetHalType(MediaType type, int32_t halType);

  ZudGeneralConfig* const mpOwner;
  std::atomic<uint8_t> mHalFlag{0};
  std::atomic<int32_t> mAudioLatency;
  std::atomic<uint32_t> mConsumerFlags{0};
  std::atomic<int64_t> mFirstPts{-1};
  std::atomic<int64_t> mStreamStartTime{0};
  mutable std::once_flag mVideoDumpPathMade;
  mutable std::string mVideoDumpPath;

  mutable CMutex mLock;  // guards the rest
  HalSettings mSettings;
  std::map<MediaType, int32_t> mHalTypes;
};
