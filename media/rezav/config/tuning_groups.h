/*
 * Keeps groups of tuning values behind one lock. The setters go through Store, which replaces a
 * whole group, and the getters through Load, which hands out a copy, so a caller can work on its
 * group without holding anything. Two getter calls in a row may still see the state before and
 * after another thread's setter. Some groups read as their defaults until they are set, others as
 * an empty optional.
 */
#pragma once

#include <mutex>
#include <optional>

#include "common/osal/osal.h"
#include "media/rezav/config/bitrate_tuning.h"
#include "media/rezav/config/buffer_tuning.h"

// The tuning values that the player passed down, kept as given: -1 stands for one that it did not
// name. Any thread may call; a group is always seen whole.
class TuningGroups {
 public:
  int32_t SetHalBufferConfig(const HalBufferConfig& group) { return Store(mHalBuffer, group); }
  HalBufferConfig GetHalBufferConfig() const { return Load(mHalBuffer); }
  // Seconds.
  int32_t GetHalLoadingBufferDuration() const { return GetHalBufferConfig().loadingBufferSec; }

  // The four speed control groups are stored independently. A caller that needs values from two of
  // them to match cannot rely on two separate reads.
  int32_t SetSpeedControlConfig(const SpeedControlConfig& group) {
    return Store(mSpeedControl, group);
  }
  SpeedControlConfig GetSpeedControlConfig() const { return Load(mSpeedControl); }

  int32_t SetSpeedControlBufferConfig(const SpeedControlBufferConfig& group) {
    return Store(mSpeedControlBuffer, group);
  }
  SpeedControlBufferConfig GetSpeedControlBufferConfig() const { return Load(mSpeedControlBuffer); }

  int32_t SetSpeedControlBoundaryConfig(const SpeedControlBoundaryConfig& group) {
    return Store(mSpeedControlBoundary, group);
  }
  SpeedControlBoundaryConfig GetSpeedControlBoundaryConfig() const {
    return Load(mSpeedControlBoundary);
  }

  int32_t SetSpeedControlAiConfig(const SpeedControlAiConfig& group) {
    return Store(mSpeedControlAi, group);
  }
  SpeedControlAiConfig GetSpeedControlAiConfig() const { return Load(mSpeedControlAi); }

  int32_t SetPlayerMonitorConfig(const PlayerMonitorConfig& group) {
    return Store(mPlayerMonitor, group);
  }
  PlayerMonitorConfig GetPlayerMonitorConfig() const { return Load(mPlayerMonitor); }
  // Copies the whole group under the lock and picks one field from the copy.
  int32_t GetMaxUnsyncInterval() const { return GetPlayerMonitorConfig().avUnsyncInterval; }

  int32_t SetLoadingControlConfig(const LoadingControlConfig& group) {
    return Store(mLoadingControl, group);
  }
  LoadingControlConfig GetLoadingControlConfig() const { return Load(mLoadingControl); }
  // A part of the loading control group without a setter of its own: it changes only with
  // SetLoadingControlConfig.
  DownloadSpeedControlConfig GetDownloadSpeedControlConfig() const {
    return GetLoadingControlConfig().s4;
  }

  // Takes its group by value, because it marks the copy as valid before storing it; the caller's
  // group stays as it was.
  int32_t SetMultiDownloadConfig(MultiDownloadConfig group);
  MultiDownloadConfig GetMultiDownloadConfig() const { return Load(mMultiDownload); }

  // The following getters answer nothing until their group was set.
  int32_t SetExtBufferConfig(const ExtBufferConfig& group) { return Store(mExtBuffer, group); }
  // The optional tells a group that was not set from one that was set to its defaults. No method
  // empties it again.
  std::optional<ExtBufferConfig> GetExtBufferConfig() const { return Load(mExtBuffer); }

  int32_t SetZeruvidValue1(const ZeruvidValue1& group) { return Store(mZeruvid1, group); }
  std::optional<ZeruvidValue1> GetZeruvidValue1() const { return Load(mZeruvid1); }
  // A later call replaces the group completely. Fields are not merged, so one left at its default
  // overwrites an earlier value.
  int32_t SetZeruvidValue2(const ZeruvidValue2& group) { return Store(mZeruvid2, group); }
  std::optional<ZeruvidValue2> GetZeruvidValue2() const { return Load(mZeruvid2); }
  int32_t SetZeruvidValue3(const ZeruvidValue3& group) { return Store(mZeruvid3, group); }
  std::optional<ZeruvidValue3> GetZeruvidValue3() const { return Load(mZeruvid3); }
  int32_t SetZeruvidValue4(const ZeruvidValue4& group) { return Store(mZeruvid4, group); }
  std::optional<ZeruvidValue4> GetZeruvidValue4() const { return Load(mZeruvid4); }
  int32_t SetZeruvidValue5(const ZeruvidValue5& group) { return Store(mZeruvid5, group); }
  std::optional<ZeruvidValue5> GetZeruvidValue5() const { return Load(mZeruvid5); }
  int32_t SetZeruvidValue6(const ZeruvidValue6& group) { return Store(mZeruvid6, group); }
  std::optional<ZeruvidValue6> GetZeruvidValue6() const { return Load(mZeruvid6); }
  int32_t SetZeruvidValue7(const ZeruvidValue7& group) { return Store(mZeruvid7, group); }
  std::optional<ZeruvidValue7> GetZeruvidValue7() const { return Load(mZeruvid7); }
  // By value, because the gear control text is cut to kMaxControlLength in the copy before it is
  // stored.
  int32_t SetZeruvidValue8(ZeruvidValue8 group);
  // The result is a temporary copy. A pointer into its text has to be used within the same
  // expression, or the copy kept in a local.
  std::optional<ZeruvidValue8> GetZeruvidValue8() const { return Load(mZeruvid8); }
  int32_t SetZeruvidValue9(const ZeruvidValue9& group) { return Store(mZeruvid9, group); }
  std::optional<ZeruvidValue9> GetZeruvidValue9() const { return Load(mZeruvid9); }
  int32_t SetZeruvidValue10(const ZeruvidValue10& group) { return Store(mZeruvid10, group); }
  std::optional<ZeruvidValue10> GetZeruvidValue10() const { return Load(mZeruvid10); }
  int32_t SetZeruvidValue11(const ZeruvidValue11& group) { return Store(mZeruvid11, group); }
  std::optional<ZeruvidValue11> GetZeruvidValue11() const { return Load(mZeruvid11); }
  int32_t SetZeruvidValue12(const ZeruvidValue12& group) { return Store(mZeruvid12, group); }
  std::optional<ZeruvidValue12> GetZeruvidValue12() const { return Load(mZeruvid12); }

  int32_t SetAIBitRateConfig(const AIBitRateConfig& group) { return Store(mAIBitRate, group); }
  std::optional<AIBitRateConfig> GetAIBitRateConfig() const { return Load(mAIBitRate); }

  int32_t SetABRImpairmentConfig(const ABRImpairmentConfig& group) {
    return Store(mABRImpairment, group);
  }
  std::optional<ABRImpairmentConfig> GetABRImpairmentConfig() const { return Load(mABRImpairment); }

  // Stored without a range check; the getter gives -1 until the first call, so 0 can be told from
  // a count that was not set.
  int32_t SetSourceOpenRetryCount(int32_t count) { return Store(mSourceOpenRetryCount, count); }
  int32_t GetSourceOpenRetryCount() const { return Load(mSourceOpenRetryCount); }
  int32_t SetIpTableTimeoutCoef(int32_t coefficient) {
    return Store(mIpTableTimeoutCoef, coefficient);
  }
  int32_t GetIpTableTimeoutCoef() const { return Load(mIpTableTimeoutCoef); }
  // For the switches, unlike the groups in an optional, a reader cannot tell off from not set.
  int32_t SetStartSeiCheck(bool on) { return Store(mbStartSeiCheck, on); }
  bool GetStartSeiCheck() const { return Load(mbStartSeiCheck); }
  int32_t SetEnableSeiInfo(bool on) { return Store(mbEnableSeiInfo, on); }
  bool GetEnableSeiInfo() const { return Load(mbEnableSeiInfo); }
  int32_t SetAdjustLiveBufferSize(bool on) { return Store(mbAdjustLiveBufferSize, on); }
  bool GetAdjustLiveBufferSize() const { return Load(mbAdjustLiveBufferSize); }
  // A flag and not a counter: two calls with true before a TakeForcePlay still yield one true. A
  // call with false withdraws a request that was not yet taken.
  int32_t SetForcePlay(bool on) { return Store(mbForcePlay, on); }
  // True once for each time it was set.
  bool TakeForcePlay();

 private:
  // The member and the value have separate types, so that a plain group can be assigned to an
  // optional member, which then counts as set. There is no failure to report, hence the constant
  // ME_OK.
  template <class Member, class Value>
  int32_t Store(Member& member, const Value& value) {
    const std::scoped_lock lock(mLock);
    member = value;
    return ME_OK;
  }
  // Returns by value, because a reference would let the caller read the member after the lock is
  // gone.
  template <class Member>
  Member Load(const Member& member) const {
    const std::scoped_lock lock(mLock);
    // The copy is complete before the lock is released, since the result is built before the
    // locals are destroyed.
    return member;
  }

  // Mutable so that the const getters can lock. No method here calls another one while holding it;
  // new code that needs several members at once should access them directly under one lock, as
  // TakeForcePlay does.
  mutable CMutex mLock;  // guards the rest
  // From here to the multi-download group, the getters return the default-constructed group until
  // a setter ran.
  HalBufferConfig mHalBuffer;
  SpeedControlConfig mSpeedControl;
  SpeedControlBufferConfig mSpeedControlBuffer;
  SpeedControlBoundaryConfig mSpeedControlBoundary;
  SpeedControlAiConfig mSpeedControlAi;
  PlayerMonitorConfig mPlayerMonitor;
  LoadingControlConfig mLoadingControl;
  MultiDownloadConfig mMultiDownload;
  // Empty until the first Store, which the caller sees as an answer without a value.
  std::optional<ExtBufferConfig> mExtBuffer;
  std::optional<ZeruvidValue1> mZeruvid1;
  std::optional<ZeruvidValue2> mZeruvid2;
  std::optional<ZeruvidValue3> mZeruvid3;
  std::optional<ZeruvidValue4> mZeruvid4;
  std::optional<ZeruvidValue5> mZeruvid5;
  std::optional<ZeruvidValue6> mZeruvid6;
  std::optional<ZeruvidValue7> mZeruvid7;
  std::optional<ZeruvidValue8> mZeruvid8;
  std::optional<ZeruvidValue9> mZeruvid9;
  std::optional<ZeruvidValue10> mZeruvid10;
  std::optional<ZeruvidValue11> mZeruvid11;
  std::optional<ZeruvidValue12> mZeruvid12;
  std::optional<AIBitRateConfig> mAIBitRate;
  std::optional<ABRImpairmentConfig> mABRImpairment;
  // -1 is the mark for a value that was not named, as in the groups.
  int32_t mSourceOpenRetryCount = -1;
  int32_t mIpTableTimeoutCoef = -1;
  bool mbStartSeiCheck = false;
  bool mbEnableSeiInfo = false;
  bool mbAdjustLiveBufferSize = false;
  // Cleared by being read, unlike the other switches.
  bool mbForcePlay = false;
};
