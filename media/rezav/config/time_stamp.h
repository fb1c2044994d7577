#pragma once

#include <atomic>
#include <map>
#include <optional>

#include "common/foundation/a_message.h"
#include "media/rezav/base/object.h"

class ZudGeneralConfig;

// Turns the time stamps of streams into ticks, and keeps the policy by which picture and sound are
// held together. Any thread may call. The owner of a track is the module that registered it.
class IConfigTimeStamp : public virtual IObject {
 public:
  static constexpr InterfaceId kId = interface_id::kConfigTimeStamp;

  virtual int32_t SetupContext(const sp<AMessage>& config) = 0;

  // A time stamp of the track counts num / den seconds.
  virtual int32_t SetTimeStampUnit(const IObject* owner, int32_t num, int32_t den, MediaType type,
                                   int32_t identity) = 0;
  // The first audio time base that the owner registered; else 0 / 1.
  virtual ZudRational GetAudioTimeBase(const IObject* owner, MediaType type) const = 0;
  // Unchanged for a track that was not registered, and for AV_NOPTS_VALUE.
  virtual int64_t ConvertPtsUnit(const IObject* owner, int64_t timeStamp,
                                 int32_t identity) const = 0;
  virtual void RemoveTimeStampUnits(const IObject* owner) = 0;

  virtual int32_t GetAVSyncPolicy() const = 0;
  virtual int32_t SetAVSyncPolicy(int32_t policy) = 0;
  virtual int32_t MarkPtsJump(MediaType type) = 0;
  // Falls back to appeasement unless picture and sound have both jumped.
  virtual int32_t CheckTimeStampJump() = 0;
  virtual int32_t ResetPtsJump() = 0;
};

class CConfigTimeStamp : public virtual CObject, public IConfigTimeStamp {
 public:
  static Owned<CConfigTimeStamp> Create(ZudGeneralConfig* owner);
  explicit CConfigTimeStamp(ZudGeneralConfig* owner);
  ~CConfigTimeStamp() override;

  void* QueryInterface(const InterfaceId& id) override;

  int32_t SetupContext(const sp<AMessage>& config) override;
  int32_t SetTimeStampUnit(const IObject* owner, int32_t num, int32_t den, MediaType type,
                           int32_t identity) override;
  ZudRational GetAudioTimeBase(const IObject* owner, MediaType type) const override;
  int64_t ConvertPtsUnit(const IObject* owner, int64_t timeStamp, int32_t identity) const override;
  void RemoveTimeStampUnits(const IObject* owner) override;

  int32_t GetAVSyncPolicy() const override { return mAVSyncPolicy; }
  int32_t SetAVSyncPolicy(int32_t policy) override;
  int32_t MarkPtsJump(MediaType type) override;
  int32_t CheckTimeStampJump() override;
  int32_t ResetPtsJump() override;

 private:
  // Ticks are stream time * multiplier / divisor.
  struct Unit {
    int64_t multiplier;
    int64_t divisor;
  };
  struct Tracks {
    std::map<int32_t, Unit> units;  // by identity
    std::optional<ZudRational> audioBase;
  };

  std::optional<Unit> FindUnit(const IObject* owner, int32_t identity) const;

  ZudGeneralConfig* const mpOwner;
  std::atomic<int32_t> mAVSyncPolicy;
  std::atomic<int32_t> mAVPtsJump{0};

  mutable CMutex mLock;  // guards the rest
  std::map<const IObject*, Tracks> mTracks;
};
