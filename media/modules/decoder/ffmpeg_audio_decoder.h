#pragma once

#include "media/modules/decoder/decoder_loop.h"
#include "media/modules/decoder/slice_marker.h"

// Decodes sound and posts FFmpeg's frames as they are, each with its time and its playlist marks.
class CModuleFFMpegAudioDecoder : public CDecoderLoop {
 public:
  static int32_t ParseModule(const ModuleRequest& request);

  explicit CModuleFFMpegAudioDecoder(const ModuleRequest& request);
  int32_t Construct();

  int32_t GetModuleParam(int32_t kind, int32_t* first, int32_t* second) override;
  int32_t OnReleaseFromPipe(PipeRecord& record) override;

 private:
  void FillModuleSpec();
  int32_t SetupContext();
  int32_t ConstructFFMpeg();
  // Both put a new decoder in the place of the present one, if it can be opened.
  void InitAudioCodec();
  void InitAudioCodec2(sp<AVCodecContext> carried);
  void AdoptContext(sp<AVCodecContext> context);

  int32_t ProcessOwnCmd(SCmd& cmd) override;
  void DoRest() override;
  int32_t ForceStop() override;
  void FlushCodec() override;
  void ReleaseCodec() override { mpCodec = nullptr; }

  int32_t ProcessBuffer() override;
  int32_t DecodeAudio2();
  void TakeNewParameters();
  // Changes to the codec that the current packet names.
  void FollowCodec();
  // At the end of a stream: what the codec has held back.
  void PostHeldSound();
  int32_t PostFrame(sp<AVFrame> frame, const AVPacket& packet, bool firstOfPacket);
  // Cuts off what lies before the target of an accurate seek, which may be the whole frame. Returns
  // the length of that, in ticks.
  int64_t CutBeforeTarget(AVFrame& frame, int64_t pts);
  int32_t CountFailure();

  AudioTrackInfo* mpAudioInfo = nullptr;  // the sourcer's
  sp<AVCodecContext> mpCodec;
  int32_t mCodecId = 0;  // as it was opened: a decoder may name another by what it finds
  SliceMarker mSlices;
  int64_t mCurPts = 0;                 // of the last frame
  int64_t mNextPts = 0;                // where that frame ends
  std::optional<int64_t> mSeekTarget;  // until sound has reached it
  int32_t mFailures = 0;               // packets in a row
  std::atomic<int32_t> mLastSampleCount{0};
};
