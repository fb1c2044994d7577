#pragma once

#include "media/component/hal/hal_manager.h"
#include "media/modules/consumer/clocked_consumer.h"
#include "media/rezav/utils/dump_file.h"

// A consumer that hands its records to an output of the HAL manager. Its first record after a start
// or a reset is reported, and it then waits for CMD_BEGIN_PLAYBACK, so that all start together.
class CHALConsumer : public CClockedConsumer {
 public:
  using CClockedConsumer::CClockedConsumer;
  ~CHALConsumer() override;

  void Delete() override;

 protected:
  // What an output consumer bids, given whether it can serve the decoder before it.
  static int32_t Rate(const ModuleRequest& request, bool servesDecoder);

  int32_t ConstructBases();
  void OpenDumpFile(const char* path);
  void LogStep(const char* operation, const char* step) const;

  int32_t ProcessOwnCmd(SCmd& cmd) override;
  void DoPause() override;
  void DoResume() override;
  void DoFlush() override;
  void DoStop() override;
  void DoReset() override;
  // Playback was begun before this consumer had a first record.
  virtual void OnForcedBegin() {}
  // For a track that sets in later than the other, and is read long before its time: the next
  // record waits until the clock has reached it.
  void AwaitClock() { mbAwaitsClock = true; }
  void SyncCurrentBuffer() override;
  void ReportFirstSync(int64_t pts);
  // For a record that asks for another decoder. Nothing follows it.
  void AskForDecoder();
  // Tells the player how reading has ended, unless that is 0.
  void ReportEndCode(int32_t endCode);

  CManagerHAL* mpOutputs = nullptr;
  Owned<CFileWriter> mpDumpWriter;  // null unless the dump option asks for it

 private:
  void BeginOutput();
  bool IsAheadOfClock();

  bool mbAwaitsClock = false;
};
