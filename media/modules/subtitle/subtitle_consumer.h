#pragma once

#include "media/modules/consumer/clocked_consumer.h"

class NativeRenderer;

// Holds each subtitle until its time, then reports it as MSG_SUBTITLE_CONTEXT or, when "source
// subtitle native render" is 1, has it drawn. Only headers pass before CMD_BEGIN_PLAYBACK.
class CModuleSubtitleConsumer : public CClockedConsumer {
 public:
  static const SModuleRegEntry kEntry;
  static int32_t ParseModule(const ModuleRequest& request);

  explicit CModuleSubtitleConsumer(const ModuleRequest& request);
  ~CModuleSubtitleConsumer() override;
  int32_t Construct();
  void Delete() override;

  int32_t NotifyEOS() override;

 private:
  int32_t SetupContext();
  int32_t ForceStop() override;
  int64_t ClockTime();
  bool HoldsHeader() const { return (mCurBuffer.flags & EFLAG_SUBTITLE_HEADER) != 0; }

  void OnRunEnd() override;
  void OnBufferTaken() override;
  void SyncCurrentBuffer() override;
  int32_t ProcessCurrentBuffer() override { return ProcessBuffer(); }
  int32_t ProcessBuffer();
  // Cuts a late subtitle to the rest of its time. False when none is left.
  static bool FitToLateness(AVSubtitle& subtitle, int64_t lateness);
  int32_t OutputBuffer(const AVSubtitle& subtitle);
  int32_t NotifySubtitleContext(const AVSubtitle& subtitle);

  int32_t ProcessOwnCmd(SCmd& cmd) override;
  void DoPause() override;
  void DoResume() override;
  void DoFlush() override;
  void DoStop() override;
  void DoReset() override;
  int32_t SwitchSubtitle(const SCmd& cmd);
  int32_t SetSubtitleStyle(const SCmd& cmd);
  void DoOffsetTime(const SCmd& cmd);

  std::unique_ptr<NativeRenderer> mpRenderer;  // null while texts are reported
  bool mbLive = false;
  bool mbEnabled = true;
  int64_t mOffset = 0;
};
