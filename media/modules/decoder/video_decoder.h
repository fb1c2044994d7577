#pragma once

#include "media/modules/decoder/decoder_loop.h"

// What the software and the hardware video decoder have in common.
class CVideoDecoder : public CDecoderLoop {
 public:
  CVideoDecoder(const Role& role, DecodingKind kind, const ModuleRequest& request)
      : CDecoderLoop(role, request), mKind(kind) {}

  int32_t GetModuleParam(int32_t kind, int32_t* first, int32_t* second) override;

 protected:
  // The bid for a stream that the decoder can take.
  using Bid = int32_t (*)(bool hardwareWanted, bool softwareConfigured);
  static int32_t Score(const Role& role, const ModuleRequest& request, Bid bid);

  int32_t ProcessBuffer() override;
  // Both give mCurBuffer back once they are done with it.
  virtual int32_t ProcessPacket() = 0;
  virtual int32_t ProcessEndOfStream() = 0;
  // All that the codec holds back, though the pipe be full.
  virtual void PostHeldPictures() = 0;

  // `step` tells the callers apart in the log.
  int32_t PostPicture(CGBuffer picture, bool force, const char* step = "");
  void RecordDecoderType(const char* text);

  VideoTrackInfo* mpVideoInfo = nullptr;  // the sourcer's

 private:
  int32_t ProcessHandle();
  int32_t HandleAdapt();
  void NotifyAboutSourcer(SMsg msg);
  void NotifyBitRate();

  const DecodingKind mKind;
};
