#pragma once

#include "media/component/hal/clip_file.h"
#include "media/modules/consumer/hal_consumer.h"

// Stands in for screen or sound card in a player that runs unseen. It rests on its first record
// until CMD_SNAPSHOT asks for a picture or a clip, makes that as fast as records come, and rests
// again. Its reports are those of SnapshotInfo.
class CModuleSnapshotConsumer : public CHALConsumer {
 public:
  static const SModuleRegEntry kVideoEntry;
  static const SModuleRegEntry kAudioEntry;

  explicit CModuleSnapshotConsumer(const ModuleRequest& request);
  int32_t Construct();

 private:
  bool IsBusy() const { return mPictureTime || mpClip; }

  void OnBufferTaken() override;
  void SyncCurrentBuffer() override;
  int32_t ProcessCurrentBuffer() override;
  int32_t ProcessOwnCmd(SCmd& cmd) override;
  void DoStop() override;
  void DoReset() override;

  void BeginJob(const SCmd& cmd, const ScreenShotInfo& output);
  void EndJob(const SCmd& cmd, const ScreenShotInfo& logo);
  void BeginClip(const SCmd& cmd);
  // Milliseconds of the film as a time stamp.
  int64_t StampOf(int64_t filmMs) const;
  PictureView View() const;

  void LookForPicture(bool ends);
  void SavePicture();
  ClipFile::Step WriteClip(bool ends);
  void ReportProgress(int32_t percent);
  void Follow(ClipFile::Step step);
  void ReportFailure();

  ScreenShotInfo mShot;
  std::optional<int64_t> mPictureTime;  // wanted is what is on screen then
  CGBuffer mOnScreen;                   // the latest picture before that

  sp<ClipFile> mpClip;
  int64_t mClipBegin = 0;
  int64_t mClipEnd = 0;
  bool mbTellsProgress = false;  // only one of the two does
  int32_t mProgress = 0;
};
