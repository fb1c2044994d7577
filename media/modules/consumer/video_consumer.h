#pragma once

#include "media/modules/consumer/hal_consumer.h"

// Paces decoded pictures against the clock and hands them to the video output.
class CModuleHALVideoConsumer : public CHALConsumer {
 public:
  static const SModuleRegEntry kEntry;
  static int32_t ParseModule(const ModuleRequest& request);

  explicit CModuleHALVideoConsumer(const ModuleRequest& request);
  int32_t Construct();

  // Answers MODULE_PARAM_AV_UNSYNC.
  int32_t GetModuleParam(int32_t kind, int32_t* first, int32_t* second) override;
  // The target of a CMD_SEEK counts at once, for the pictures that are on their way.
  int32_t SendModuleCmd(SCmd cmd, bool wait) override;
  int32_t NotifyEOS() override;

 private:
  static constexpr int64_t kNoTarget = -1;
  static constexpr int32_t kNoGear = -1;

  int32_t SetupContext();
  const VideoTrackInfo* Description() const;

  void OnRunBegin() override { CheckFirstSyncOnRunning(); }
  void OnBufferTaken() override;
  void PerformFirstSync();
  void FollowLateBeginning();
  void ReportFirstFrame();
  // False for a picture that lies too far from the target of an accurate seek.
  bool PassesAccurateSeek(int64_t pts);
  bool PicturesBeginAfter(int64_t target) const;
  // Shows the last picture from before the target, when the film goes on long after it or ends.
  bool ShowLastBeforeTarget();
  void SyncCurrentBuffer() override;
  // True, after a moment's sleep, for a picture whose time is still far off.
  bool HoldBackPicture();
  int32_t ProcessCurrentBuffer() override;
  void NotifyABRStreamType(int32_t gear);

  int32_t OutputBuffer();
  int32_t OpenDevice();
  // Sleeps until the picture's time, and returns the rate control's verdict.
  int32_t Pace(int64_t now);
  void FollowSpeed();
  void SetPaceRate();
  void DumpPicture();
  int32_t Render(int32_t announcedFrame);

  int32_t ProcessOwnCmd(SCmd& cmd) override;
  int32_t SetAccurateSeekPosition(const SCmd& cmd);
  void OnForcedBegin() override;
  void DoPause() override;
  void DoResume() override;
  void DoStop() override;
  void DoReset() override;

  std::atomic<int64_t> mRenderPos{kNoTarget};
  std::atomic<int32_t> mAVUnsyncCount{0};

  // Both since the last reset.
  CGBuffer mLastBeforeTarget;  // empty when none has come
  bool mbBegunWithoutPicture = false;

  sp<IVideoOutputHAL> mpOutput;
  bool mbDeviceOpened = false;
  int32_t mOpenFailures = 0;  // in a row
  int64_t mRenderedFrames = 0;
  std::optional<int64_t> mPausedSince;  // steady clock, microseconds
  ZudRational mPacedSpeed{1, 1};
  int32_t mDumpedFrames = 0;
  int64_t mMaxUnsyncInterval = 600 * kTicksPerMs;
  int32_t mLastGear = kNoGear;
};
