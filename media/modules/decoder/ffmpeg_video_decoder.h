#pragma once

#include <chrono>
#include <vector>

#include "media/modules/decoder/decoding_haste.h"
#include "media/modules/decoder/lateness_control.h"
#include "media/modules/decoder/pts_chooser.h"
#include "media/modules/decoder/video_decoder.h"
#include "media/rezav/utils/dump_file.h"

// Decodes pictures in software and posts FFmpeg's frames uncopied.
class CModuleFFMpegVideoDecoder : public CVideoDecoder {
 public:
  static int32_t ParseModule(const ModuleRequest& request);

  explicit CModuleFFMpegVideoDecoder(const ModuleRequest& request);
  int32_t Construct();
  void OnRun() override;

 private:
  using Clock = std::chrono::steady_clock;

  int32_t SetupContext();
  int32_t ParserHeaders();
  int32_t ConstructFFMpeg();
  sp<AVCodecContext> MakeContext() const;
  void ChooseOutputSize();
  void OpenDumpFile();

  int32_t ProcessOwnCmd(SCmd& cmd) override;
  void DoDropFrame(const SCmd& cmd);
  void DoRest() override;
  int32_t ForceStop() override;
  void FlushCodec() override;
  void ReleaseCodec() override;

  void Proceed(int32_t result) override;
  int32_t ProcessPacket() override;
  int32_t ProcessEndOfStream() override;
  void PostHeldPictures() override;
  // ME_MORE when no picture came out this time.
  int32_t DecodeVideo(std::vector<CGBuffer>& pictures);
  int32_t PostPictures(std::vector<CGBuffer>& pictures);
  // Changes to the codec that the current packet names: an advertisement may have another.
  void FollowCodec();
  int32_t CountFailure();
  // Posts one of the pictures that the decoder holds back: ME_MORE, or ME_FAILED with none left.
  int32_t FlushDecoderFrames(bool force = false);

  // Up to the target of an accurate seek, several threads decode only what other pictures need.
  // They take much memory, so they go with the next sequence of pictures; what they still hold is
  // added to `frames`.
  int32_t BeginHurry();
  void EndHurry(const AVPacket& packet, std::vector<sp<AVFrame>>& frames);
  bool LeadsUpToTarget() const;
  DecodingHaste::Wanted ChooseWanted(const AVPacket& packet);
  // True for a packet to pass over, because decoding takes longer than the film.
  bool SkipsPacket(const AVPacket& packet);
  bool CanDropFrame(const AVPacket& packet) const;
  // True when no picture from here on needs one before; false where that isn't known.
  bool BeginsAnew(const AVPacket& packet) const;

  int64_t ConvertPts(int64_t pts) const;
  int64_t ChoosePts(const AVFrame& frame);
  int64_t ChooseDrainedPts(const AVFrame& frame) const;
  int64_t PtsAfterLastPicture() const;
  CGBuffer MakePicture(sp<AVFrame> frame, int64_t pts, const char* step);

  sp<AVCodecContext> mpCodec;
  int32_t mCodecId = 0;             // as it was opened: a decoder may name another by what it finds
  sp<AVCodecContext> mpOtherCodec;  // the present one's parameters, once it is not the track's
  Owned<CFileWriter> mpDumpWriter;
  LatenessControl mLateness;
  PtsChooser mPtsChooser;
  int64_t mLastPts = -1;  // of the last picture
  int64_t mSeekTarget = 0;
  bool mbHurries = false;
  DecodingHaste mHaste{mLateTicks};

  int32_t mRetryCount = 0;  // packets that failed since the last picture
  int32_t mFramesHeld = 0;
  Clock::duration mDrainTime{};  // without the waits for room, or for the end of a pause

  Clock::time_point mStartTime;
  bool mbFirstDecodeLogged = false;
  int64_t mTotalDecodeUs = 0;
  int32_t mDecodeCalls = 0;
  uint64_t mFrameCount = 0;
};
