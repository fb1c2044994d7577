#pragma once

#include <optional>
#include <string_view>

#include "media/rezav/module/active_module.h"

// What a decoder bids for a stream.
enum DecoderScore : int32_t {
  SCORE_WRONG_STREAM = -100,
  SCORE_NO_CODEC = -90,
  SCORE_LAST_RESORT = 60,
  SCORE_ABLE = 90,
  SCORE_WANTED = 100,
};

// Results of ProcessBuffer beside the framework's.
enum : int32_t {
  ME_END_OF_STREAM = ME_NOT_NOW,
  ME_VIDEO_KEEPS_FAILING = 23,
  ME_AUDIO_KEEPS_FAILING = 31,
};

// The life that all decoders share: take a record from the input pipe, wait for room in the output
// pipe, process it, and obey commands in between. All but OnReleaseFromPipe runs on the module's
// thread, or after that thread has ended.
class CDecoderLoop : public CActiveDecoder {
 public:
  // How a kind of decoder appears in the log.
  struct Role {
    const char* className;
    const char* threadName;
    const char* tag;
    const char* commandText;  // stands before the code of each command
    uint32_t wrongTypeLevel;
    const char* exitText = "OnRun Exit.";
  };

  // For scoring: the sourcer that would feed the decoder. Null, and logged, when there is none.
  static IModuleSourcer* FindSourcer(const ModuleRequest& request);
  // False, and logged, when that sourcer does not describe itself or its stream.
  static bool IsDescribed(const ModuleRequest& request, const void* codecInfo);

  CDecoderLoop(const Role& role, const ModuleRequest& request)
      : CActiveDecoder(role.threadName, request), mRole(role) {}
  ~CDecoderLoop() override;

  void Delete() override;
  void OnRun() override;
  int32_t ProcessCmd(SCmd& cmd) override;
  int32_t OnReleaseFromPipe(PipeRecord& record) override;

 protected:
  // Works on mCurBuffer while mCurOutPipe has room.
  virtual int32_t ProcessBuffer() = 0;
  // Chooses the next state by what ProcessBuffer answered.
  virtual void Proceed(int32_t result);
  // The answer to a command that the loop does not know.
  virtual int32_t ProcessOwnCmd(SCmd& cmd);
  // Makes the codec forget all it holds.
  virtual void FlushCodec() = 0;
  virtual void DoRest();
  // The thread has ended by then.
  virtual void ReleaseCodec() = 0;

  // The first steps of Construct.
  int32_t StartThread();
  void DoFlush();
  void DoStop();
  // Lets go of what a record that came back holds. ME_NOT_EXIST for one without data.
  int32_t ReleaseRecord(PipeRecord& record) const;

  // False, and logged, when mCurBuffer is empty.
  bool HasCurrentBuffer() const;
  // False without mCurOutPipe. A full one is only logged.
  bool CheckOutputPipe() const;
  CGBuffer MakeFrameBuffer(sp<AVFrame> frame, MediaType type, int64_t pts);
  // To the first output pipe of each media type. Gives mCurBuffer back.
  int32_t PostEndOfStream(int32_t endCode = 0);

  // The settings of the codec that mCurBuffer needs, when its sourcer sent them along.
  sp<AVCodecContext> CarriedCodec() const;
  // An item of the options with which the source was opened.
  std::optional<int32_t> FindSourceParam(std::string_view name) const;
  const AMessage& GetSourceParam() const;

  const Role mRole;

 private:
  void WaitForWork();
  void WorkOnBuffer();
  int32_t Obey(SCmd& cmd);
  void DoPause();
};
