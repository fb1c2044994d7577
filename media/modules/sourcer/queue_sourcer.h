#pragma once

#include "media/modules/sourcer/hal_sourcer.h"
#include "media/rezav/config/env_context.h"
#include "media/rezav/module/active_module.h"
#include "media/rezav/utils/ffmpeg_glue.h"
#include "media/streams/interfaces/extractor.h"

// What the two sourcers of a playback have in common: their thread takes samples from the packet
// queue, posts them into the pipes of their tracks, and serves commands in between.
class CQueueSourcer : public CActiveSourcer, public IInterruptQuery {
 public:
  void* QueryInterface(const InterfaceId& id) override;
  void Dump() override;

  // Any thread.
  int32_t SeekSource(int64_t position, int32_t mode) override { return SeekTo(position, mode); }
  int32_t SetModuleParam(const AMessage& params) override { return SetModuleInfo(params); }
  bool HasNothingNear(MediaType type, int64_t pts) override;
  // With bit 0 of the flags it does not wait for the source.
  int32_t SeekTo(int64_t target, int32_t flags);
  int32_t SetModuleInfo(const AMessage& settings);
  int32_t MsgProc(SMsg& msg) override;
  bool IsInterrupted() override;
  int32_t OnReleaseFromPipe(PipeRecord& record) override;
  // Before the module runs. The source's messages then come to MsgProc.
  void SetupDataSource(sp<CDataSource> source);

  void OnRun() override;
  int32_t ProcessCmd(SCmd& cmd) override;

 protected:
  struct Names {
    const char* thread;
    const char* className;
    const char* tag;
    const char* description;
    const char* noSubtitleText;
  };

  CQueueSourcer(const Names& names, const ModuleRequest& request);

  // The module's thread. Fills in the time stamp of the current buffer and chooses its pipe.
  virtual void CoverToCGBuffer(const CMediaSample& sample) = 0;
  // Nothing for a command that is not known.
  virtual std::optional<int32_t> RunCommand(const SCmd& cmd);
  virtual int32_t DoSeek(const SCmd& cmd);
  virtual void DoStop();
  // After the track was found to exist and to have a pipe.
  virtual void ChangeTrack(int32_t command, int32_t track, MediaType type);
  virtual void BeforePost() {}

  int32_t ForceStop() override;
  void StopListening() override;

  // While it is constructed.
  void FillModuleSpec(int32_t liveType);
  void HandleCommonHeaders();
  // By their identities; kNoTrack for none.
  void ChooseTracks(int32_t video, int32_t audio);
  void RecordSourceStatistics();
  void SetErrorStatistic(const char* name, int32_t value = 1);

  // Each answers nothing for a query that is not its business.
  std::optional<int32_t> AnswerFromCodec(AMessage* query);
  std::optional<int32_t> AnswerFromCounts(AMessage* query) const;
  std::optional<int32_t> AnswerFromDataSource(AMessage* query) const;
  void AnswerStageTimes(const StartPlayTimes& times, AMessage* query) const;

  void ConfigHal(const char* name, int32_t value);
  void CheckNoPipes() const;

  const Names& mNames;
  const char* const mTag;
  const std::string mUrl;
  const AMessage mOptions;
  Owned<CHalSourcer> mpSourcerHal;  // from Construct until Delete

  // What was delivered.
  std::atomic<int64_t> mConsumedBytes{0};
  std::atomic<int64_t> mVideoBytes{0};
  std::atomic<int64_t> mVideoDuration{0};  // milliseconds
  std::atomic<int64_t> mVideoFrames{0};
  std::atomic<int64_t> mKeyFrameBytes{0};
  std::atomic<int64_t> mKeyFrames{0};
  std::atomic<int64_t> mFirstFrameTime{0};  // wall clock, milliseconds

 private:
  void Step();
  void WaitWhilePaused();
  // Converted, but its pipe had no room. One of a media type at most.
  struct WaitingBuffer {
    CGBuffer buffer;
    sp<IPipe> pipe;
    int64_t time;  // microseconds
  };

  int32_t Deliver();
  bool TakeWaitingBuffer();
  int32_t TakeNextSample();
  int32_t WaitForRoom();
  void Count(const CMediaSample& sample);
  void FillEos();
  int32_t FinalDataProcess(CGBuffer& buffer);
  void Flush();
  int32_t DoTrackCommand(const SCmd& cmd, const char* item);
  void DropBufferOfLeftTrack();
  int32_t DoBeginPlayback();
  void DetachDataSource();

  std::vector<WaitingBuffer> mWaiting;
  int64_t mCurTime = 0;  // of mCurBuffer; microseconds
  sp<CDataSource> mpDataSource;
  int32_t mDefaultAudioTrack = kNoTrack;
  // The engine's own interrupt would also hit a source that is queued behind this one.
  std::atomic<bool> mbClosing{false};
};
