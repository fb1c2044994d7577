#pragma once

#include "media/modules/decoder/parameter_sets.h"
#include "media/modules/decoder/picture_map.h"
#include "media/modules/decoder/video_decoder.h"

// Decodes H.264 and H.265 in the platform's decompression session and posts hardware frames. No
// packet ends the playback: one that fails is passed over.
class CModuleVTBVideoDecoder : public CVideoDecoder {
 public:
  static int32_t ParseModule(const ModuleRequest& request);

  explicit CModuleVTBVideoDecoder(const ModuleRequest& request);
  int32_t Construct();

 private:
  // The module.
  int32_t ParserHeaders();
  void ReadSourceParams();
  int32_t ProcessOwnCmd(SCmd&) override { return ME_OK; }
  void DoRest() override;
  int32_t ForceStop() override;
  void ReleaseCodec() override;
  void Proceed(int32_t result) override;
  int32_t ProcessPacket() override;
  int32_t ProcessEndOfStream() override;
  void PostHeldPictures() override { FlushDataProcess(); }

  // The decoding core.
  int32_t SetupVTBDecodeContext();
  int32_t CreateSession();
  void ReleaseSession();
  void FlushCodec() override;
  void OnSessionOutput(int32_t status, sp<PixelBuffer> picture, int64_t pts);

  // ME_REOPENED: the session was lost and made anew. ME_MORE: the packet could not be decoded.
  int32_t DecodeVideo();
  // A stream may go on in another codec or container, as behind an advertisement.
  void FollowStream(ByteSpan packet);
  bool HasOtherForm(ByteSpan packet) const;
  // A packet may bring what the container has told of the codec anew.
  ByteSpan NewExtradata() const;
  void TakeNewExtradata();
  int32_t DecodeAnnexB(ByteSpan packet);
  // Fills mConverted. True when the packet has brought parameter sets.
  bool ConvertAnnexb2MP4(ByteSpan packet);
  int32_t CheckParameterSetChange();
  int32_t DecodeAccessUnit(ByteSpan units);

  std::optional<CGBuffer> TakePicture();
  CGBuffer MakePicture(TimedPicture picture);
  // At the end of the stream: posts every picture that is left.
  int32_t FlushDataProcess();

  size_t mFrameCapacity = 0;  // the bytes of a picture; no packet is as large
  int32_t mCodecId = 0;
  sp<AVCodecContext> mpOtherCodec;  // since the codec or the container has changed
  int32_t mIsLive = 0;
  int32_t mDisableDropFrame = 0;
  int32_t mDropFrameMaxInterval = 100000;

  ParameterSets mSets;
  std::vector<uint8_t> mConverted;
  PictureMap mPictures;
  std::unique_ptr<DecompressionSession> mpSession;  // delivers into mPictures until it is gone
  std::optional<int64_t> mLastOutputPts;
  bool mbFirstFrame = true;
};
