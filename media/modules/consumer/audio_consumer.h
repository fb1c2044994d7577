#pragma once

#include "media/modules/consumer/hal_consumer.h"

// Writes decoded sound to the audio output, whose room sets its pace. As the main consumer it sets
// the clock by what it writes.
class CModuleHALAudioConsumer : public CHALConsumer {
 public:
  static const SModuleRegEntry kEntry;
  static int32_t ParseModule(const ModuleRequest& request);

  explicit CModuleHALAudioConsumer(const ModuleRequest& request);
  int32_t Construct();

  // Returns once the device has played what it holds.
  int32_t NotifyEOS() override;

 private:
  // Asks for the output when this consumer has none. Null after a refusal, until the next reset.
  sp<IOutputHAL> GetAudioOut();

  void OnBufferTaken() override;
  int32_t PerformFirstSync();
  void ReadyOutput();
  void OnForcedBegin() override { AwaitClock(); }
  void SyncCurrentBuffer() override;
  std::optional<int64_t> PresentedTime(int64_t next) override;
  int32_t ProcessCurrentBuffer() override;
  int32_t OutputBuffer();
  // What the processing components still hold; they are empty afterwards.
  CGBuffer TakeHeldSound();
  // Plays that, while it can follow the rest.
  void DrainProcessor(IOutputHAL& hal);

  void NotifyPlaylistMarks();
  void NotifyPlaylistInfo(int32_t index);
  void NotifyPlaylistSlice(const char* operation, const char* item);

  void DoPause() override;
  void DoResume() override;
  void DoFlush() override;
  void DoStop() override;
  void DoReset() override;

  bool mbRequestFailed = false;
  int64_t mDeltaPTS = 0;      // of the first record since the last reset
  int64_t mLastOutputMs = 0;  // when the device was last given sound
  int32_t mLastSliceBegin = -1;
  int32_t mLastSliceEnd = -1;
};
