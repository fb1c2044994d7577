#pragma once

#include "media/rezav/module/active_module.h"
#include "media/rezav/module/registry.h"

// The run loop that the consumers of pictures, sound and subtitles share: take a record, ask the
// clock about it, and present it now or when its time is notified. Commands are served between any
// two steps. All that is protected belongs to the consumer's own thread.
class CClockedConsumer : public CActiveConsumer {
 public:
  struct Role {
    const char* tag;
    const char* className;
    const char* moduleName;
    const char* threadName;
    MediaType mediaType;
    bool skipsOverdue;  // of several records that are due, only the latest is presented
  };

  // `role` outlives the consumer.
  CClockedConsumer(const Role& role, const ModuleRequest& request)
      : CActiveConsumer(role.threadName, request), mRole(role) {}

  // Logs the bid of a consumer class. `rate` is only asked about an upstream module that is there.
  static int32_t Score(const Role& role, const ModuleRequest& request,
                       int32_t (*rate)(const ModuleRequest& request));

  void OnRun() override;
  int32_t ProcessCmd(SCmd& cmd) override;
  int32_t OnReleaseFromPipe(PipeRecord&) override;
  int32_t TimeNotify(int64_t now) override;
  int32_t ConsumerSyncQueue() override;
  int32_t CleanSyncQueue() override;

 protected:
  static constexpr int32_t kScoreFits = 90;
  static constexpr int32_t kScoreUnfit = -100;

  int32_t ConstructBases();
  // Deletes the consumer, which should have no pipes left.
  void DeleteBases();
  int32_t ForceStop() override;

  virtual void OnRunBegin() {}
  virtual void OnRunEnd();
  // mCurBuffer has just come. Unless this gives it back, the clock is asked about it next.
  virtual void OnBufferTaken() = 0;
  virtual void SyncCurrentBuffer();
  // Presents mCurBuffer and gives it back; with ME_MORE it stays, to be tried again.
  virtual int32_t ProcessCurrentBuffer() = 0;

  // Handles and answers a command that not all consumers know.
  virtual int32_t ProcessOwnCmd(SCmd& cmd);
  virtual void DoPause() { SetPending(ETYPE_PENDING_PAUSE); }
  virtual void DoResume() { ClearPending(ETYPE_PENDING_PAUSE); }
  virtual void DoFlush();
  virtual void DoStop();
  virtual void DoReset();

  // For a current record that is empty or ends the stream; nothing for any other.
  std::optional<int32_t> ProcessNonData();
  // Tells the engine, and takes no more input until a flush.
  int32_t ReportEndOfStream();
  void ReturnBuffer() { ReturnCurrentBuffer(mpCurInPipe); }
  SMsg MessageOfMedia(int32_t code) const;

  const Role& mRole;

 private:
  void Step();
  void DoClockNotify(const SCmd& cmd);
  // For a record out of the sync queue, which gets no second try.
  void ProcessHeldBuffer();
};
