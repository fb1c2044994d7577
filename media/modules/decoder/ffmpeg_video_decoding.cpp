// How the software video decoder turns packets into pictures.

extern "C" {
#include <libavcodec/avcodec.h>
}

#include <algorithm>
#include <array>
#include <utility>

#include "common/osal/clock_time.h"
#include "common/osal/zud_log.h"
#include "media/modules/decoder/ffmpeg_video_decoder.h"
#include "media/rezav/base/codec_context.h"
#include "media/rezav/base/seek_window.h"
#include "media/rezav/config/config.h"
#include "media/rezav/utils/bitstream.h"

using namespace std::chrono_literals;

namespace {

constexpr const char* kTag = kFFMpegVideoDecoderTag;
constexpr int32_t kMaxFailures = 8;
constexpr int32_t kInfoKeepsFailing = 13100;
constexpr int32_t kInfoDroppedFrames = 1008;
constexpr int32_t kNeverDropInDecoder = 1;  // in the drop-component mask
constexpr int32_t kIdrSlice = 5;
// Proceed counts one such pause for each round of draining, and FlushDecoderFrames gives up above
// kDrainLimit: counted from zero, that is after 101 rounds or 606 ms.
constexpr auto kDrainPause = 6ms;
constexpr auto kDrainLimit = 600ms;

// For the log. Zeros stand for what a short packet lacks.
std::array<uint8_t, 5> FirstBytes(const AVPacket& packet) {
  std::array<uint8_t, 5> bytes{};
  std::copy_n(packet.data, std::min<int64_t>(packet.size, std::ssize(bytes)), bytes.begin());
  return bytes;
}

}  // namespace

// ME_MORE comes from ProcessEndOfStream while pictures are being drained. ProcessPacket turns the
// ME_MORE of DecodeVideo into ME_OK, so a packet without a picture causes no pause.
void CModuleFFMpegVideoDecoder::Proceed(int32_t result) {
  if (result != ME_MORE) return CVideoDecoder::Proceed(result);
  ZudLogPrint(LOG_VERBOSE, kTag, "Flush remainder frames in decoder buffer.");
  CThread::Sleep(kDrainPause);
  mDrainTime += kDrainPause;
}

int32_t CModuleFFMpegVideoDecoder::ProcessPacket() {
  ++mTakenPackets;
  std::vector<CGBuffer> pictures;
  int32_t result = DecodeVideo(pictures);
  if (result == ME_OK) {
    result = PostPictures(pictures);
  } else {
    // ME_MORE means that the packet was skipped or gave no picture yet; that is no failure and
    // leaves mRetryCount alone.
    result = result == ME_MORE ? ME_OK : CountFailure();
  }
  // Comes last, since decoding and posting read the stamp and the identity of mCurBuffer.
  ReturnCurrentBuffer(mpCurInPipe);
  return result;
}

int32_t CModuleFFMpegVideoDecoder::DecodeVideo(std::vector<CGBuffer>& pictures) {
  const AVPacket* const packet = mCurBuffer.GetContent<AVPacket>();
  if (!packet) return ME_FAILED;
  const auto head = FirstBytes(*packet);
  ZudLogPrint(LOG_VERBOSE, kTag, "Decoder get data(%p):%d,%d,%d,%d====size:%d\n",
              static_cast<void*>(packet->data), head[0], head[1], head[2], head[3], packet->size);
  FollowCodec();
  const DecodingHaste::Wanted wanted = ChooseWanted(*packet);
  // A packet that mHaste rules out does not reach SkipsPacket, so it does not advance the count of
  // the lateness control.
  if (wanted == DecodingHaste::NO_PICTURES || SkipsPacket(*packet)) return ME_MORE;

  std::vector<sp<AVFrame>> frames;
  const int64_t start = SteadyUs();
  // May put pictures of the old decoder ahead of this packet's own and construct a new one, so
  // skip_frame is set only afterwards.
  EndHurry(*packet, frames);
  // Each thread takes the choice over with its packet.
  mpCodec->skip_frame =
      wanted == DecodingHaste::NEEDED_BY_OTHERS ? AVDISCARD_NONREF : AVDISCARD_DEFAULT;
  const int error = DecodePacket(*mpCodec, *packet, frames);
  const int64_t end = SteadyUs();
  mTotalDecodeUs += end - start;
  mLateness.AddDecodeCost(end - start);
  ++mDecodeCalls;

  // An error counts only if nothing came out; pictures obtained before it are still passed on.
  if (frames.empty() && error < 0) {
    ZudLogReport(LOG_ALWAYS, kTag, "Decode Failed!\n");
    return ME_FAILED;
  }
  if (frames.empty()) {
    ++mFramesHeld;
    ZudLogPrint(LOG_VERBOSE, kTag, "DecodeVideo got frame failed %d.", mFramesHeld);
    return ME_MORE;
  }
  for (sp<AVFrame>& frame : frames) {
    ZudLogPrint(LOG_VERBOSE, kTag, "MoniterFrameFinished cur decode cost%ldus.",
                mLateness.GetCurrentCost());
    // The first picture takes the whole cost and the rest none, but each adds its duration: two
    // from a packet that took 50 ms, at 25 a second, change the backlog by 50 - 80 = -30 ms.
    mLateness.MoniterFrameFinished(end);
    if (!mHaste.IsSettled(mDecodedFrames)) mLateness.Reset();
    // Needed before the frame is moved away and before MakePicture replaces mLastPts.
    const int64_t pts = ChoosePts(*frame);
    pictures.push_back(MakePicture(std::move(frame), pts, ""));
    ++mDecodedFrames;
  }
  return ME_OK;
}

int32_t CModuleFFMpegVideoDecoder::PostPictures(std::vector<CGBuffer>& pictures) {
  if (!std::exchange(mbFirstDecodeLogged, true)) {
    ZudLogPrint(LOG_VERBOSE, kTag, "first decode need time:%lld, mRetryCount:%d",
                static_cast<long long>((Clock::now() - mStartTime) / 1ms), mRetryCount);
  }
  // Only a packet with pictures clears the count, so failures add up across held or skipped
  // packets.
  mRetryCount = 0;
  if (!CheckOutputPipe()) return ME_FAILED;
  // The loop has seen room for one. Where a packet yields more, or the last pictures of the codec
  // before have just taken that room, they go in beyond the capacity.
  for (CGBuffer& picture : pictures) {
    picture.identity = mCurBuffer.identity;
    if (const int32_t error = PostPicture(std::move(picture), true)) return error;
  }
  return ME_OK;
}

// Nothing changes while the carried codec_id is the current one. Otherwise the held pictures go
// out first, as they are still in the decoder that ConstructFFMpeg replaces.
void CModuleFFMpegVideoDecoder::FollowCodec() {
  sp<AVCodecContext> carried = CarriedCodec();
  if (!carried || carried->codec_id == mCodecId) return;
  PostHeldPictures();
  mpOtherCodec = std::move(carried);
  ConstructFFMpeg();
}

// The first seven failures return ME_OK, so that the next packet is tried. The eighth is reported,
// and the count starts over.
int32_t CModuleFFMpegVideoDecoder::CountFailure() {
  ZudLogReport(LOG_ALWAYS, kTag, "%s, DecoderVideo Failed, Try next", GetModuleName());
  if (++mRetryCount < kMaxFailures) return ME_OK;
  mRetryCount = 0;
  NotifyInfoCode(kInfoKeepsFailing);
  return ME_VIDEO_KEEPS_FAILING;
}

int32_t CModuleFFMpegVideoDecoder::ProcessEndOfStream() {
  // Posts one picture a call. The end of the stream follows only when draining has finished,
  // failed or run out of time.
  if (FlushDecoderFrames() == ME_MORE) return ME_MORE;
  FlushCodec();  // a drained decoder takes no packets before
  return PostEndOfStream(mCurBuffer.parameter);
}

void CModuleFFMpegVideoDecoder::PostHeldPictures() {
  while (FlushDecoderFrames(true) == ME_MORE) {
  }
  FlushCodec();
}

// ME_MORE asks for another call. ME_FAILED ends the draining, be it by the regular AVERROR_EOF, an
// error or the time limit; the callers do not tell these apart.
int32_t CModuleFFMpegVideoDecoder::FlushDecoderFrames(bool force) {
  if (mDrainTime > kDrainLimit) return ME_FAILED;
  sp<AVFrame> frame = NewFrame();
  if (const int error = DrainFrame(*mpCodec, *frame); error < 0) {
    if (error != AVERROR_EOF) ZudLogReport(LOG_ALWAYS, kTag, "FlushDecoderFrames Failed!");
    return ME_FAILED;
  }
  --mFramesHeld;
  const int64_t pts = ChooseDrainedPts(*frame);
  return PostPicture(MakePicture(std::move(frame), pts, "2"), force, "2") == ME_FAILED ? ME_FAILED
                                                                                       : ME_MORE;
}

// A call while already hurrying leaves the decoder as it is. The flag changes before
// ConstructFFMpeg runs, here as in EndHurry.
int32_t CModuleFFMpegVideoDecoder::BeginHurry() {
  if (std::exchange(mbHurries, true)) return ME_OK;
  return ConstructFFMpeg();
}

bool CModuleFFMpegVideoDecoder::LeadsUpToTarget() const {
  const int64_t pts = mCurBuffer.pts;
  return mbHurries && pts != AV_NOPTS_VALUE && pts < mSeekTarget - kMaxBeforeTarget;
}

// Waits for a packet that is near the target and begins anew, because the new decoder knows no
// earlier pictures to refer to. The old one is drained first, or its pictures would be lost.
void CModuleFFMpegVideoDecoder::EndHurry(const AVPacket& packet, std::vector<sp<AVFrame>>& frames) {
  if (!mbHurries || LeadsUpToTarget() || !BeginsAnew(packet)) return;
  for (sp<AVFrame> frame = NewFrame(); DrainFrame(*mpCodec, *frame) >= 0; frame = NewFrame())
    frames.push_back(std::move(frame));
  mbHurries = false;
  ConstructFFMpeg();
}

DecodingHaste::Wanted CModuleFFMpegVideoDecoder::ChooseWanted(const AVPacket& packet) {
  // Without packets that wait, the source is late, and not the decoder.
  const bool mayLeaveOut = mpCurInPipe->GetPipeDataCount() > 0 &&
                           (ZudLogGetConfig().dropComponent & kNeverDropInDecoder) == 0;
  return mHaste.Choose({.key = (packet.flags & AV_PKT_FLAG_KEY) != 0,
                        .leadsUp = LeadsUpToTarget(),
                        .mayLeaveOut = mayLeaveOut,
                        .decoded = mDecodedFrames});
}

bool CModuleFFMpegVideoDecoder::SkipsPacket(const AVPacket& packet) {
  if (!mLateness.IsDropCandidate()) return false;
  const bool skip = CanDropFrame(packet);
  if (const auto candidates = mLateness.NoteCandidate(skip, mFrameCount, SteadyUs())) {
    SMsg report(MSG_DATASOURCE_INFO);
    report.param.setInt32("info_code", kInfoDroppedFrames);
    // Also counts the candidates that had to be decoded after all.
    report.param.setInt32("upload drop frame count", *candidates);
    NotifyEngine(std::move(report));
  }
  return skip;
}

// Only an H.264 packet with a reference value of 0 may go: no other picture is predicted from it,
// so none is spoiled.
bool CModuleFFMpegVideoDecoder::CanDropFrame(const AVPacket& packet) const {
  if (mpCodec->codec_id != AV_CODEC_ID_H264) return false;
  const auto head = FirstBytes(packet);
  ZudLogPrint(LOG_VERBOSE, kTag, "CModuleFFMpegVideoDecoder::CanDropFrame nal[%x, %x, %x, %x %x].",
              head[0], head[1], head[2], head[3], head[4]);
  const VideoCodecInfo& codec = mpVideoInfo->codec;
  const ByteSpan sample = SpanOf(packet.data, packet.size);
  int32_t type = 0;
  const int32_t reference =
      codec.annexB ? GetAnnexbStreamNalInfo(sample, &type)
                   : GetMP4StreamNalInfo(sample, SpanOf(codec.extradata, codec.extraSize), &type);
  ZudLogPrint(LOG_VERBOSE, kTag, "CModuleFFMpegVideoDecoder::CanDropFrame nalRef(%d), nalType(%d)",
              reference, type);
  return reference == 0 && (ZudLogGetConfig().dropComponent & kNeverDropInDecoder) == 0;
}

// The key flag alone is not enough, as it can mark an H.264 picture across which later ones refer
// back. After an IDR picture none does.
bool CModuleFFMpegVideoDecoder::BeginsAnew(const AVPacket& packet) const {
  if (mpCodec->codec_id != AV_CODEC_ID_H264 || (packet.flags & AV_PKT_FLAG_KEY) == 0) return false;
  const VideoCodecInfo& codec = mpVideoInfo->codec;
  const ByteSpan sample = SpanOf(packet.data, packet.size);
  if (codec.annexB) return HasIDRFrame(sample);
  int32_t type = 0;
  GetMP4StreamNalInfo(sample, SpanOf(codec.extradata, codec.extraSize), &type);
  return type == kIdrSlice;
}

int64_t CModuleFFMpegVideoDecoder::ConvertPts(int64_t pts) const {
  return Query<IConfigTimeStamp>(mpConfig)->ConvertPtsUnit(mpUpModule.get(), pts,
                                                           mpVideoInfo->stream);
}

int64_t CModuleFFMpegVideoDecoder::ChoosePts(const AVFrame& frame) {
  // A program stream stamps only some pictures. One is due when the packet that pushes it out is.
  const int64_t own = frame.pts != AV_NOPTS_VALUE ? frame.pts : frame.pkt_dts;
  // Without a picture before, the missing stamp goes on and, being negative, is not trusted; the
  // packet's stamp is used.
  if (own == AV_NOPTS_VALUE && mLastPts >= 0) return PtsAfterLastPicture();
  mPtsChooser.CheckPTSMode(mCurBuffer.pts, own);
  return mPtsChooser.TrustsDecoder(own) ? ConvertPts(own) : std::max<int64_t>(mCurBuffer.pts, 0);
}

// No packet comes with these. Where the container has no usable stamps, as in AVI, they follow the
// picture before.
int64_t CModuleFFMpegVideoDecoder::ChooseDrainedPts(const AVFrame& frame) const {
  const int64_t own = ConvertPts(frame.pts);
  // Keeps drained stamps rising: after 9000, an own stamp of 9000 gives way to 9000 plus one frame
  // duration.
  return own > mLastPts ? own : PtsAfterLastPicture();
}

int64_t CModuleFFMpegVideoDecoder::PtsAfterLastPicture() const {
  // Microseconds become ticks; multiplying first keeps the part below a millisecond.
  return av_sat_add64(mLastPts, mLateness.GetFrameDuration() * kTicksPerMs / 1000);
}

// Pictures from packets and from draining both pass here, which keeps mLastPts current for the
// next stamp.
CGBuffer CModuleFFMpegVideoDecoder::MakePicture(sp<AVFrame> frame, int64_t pts, const char* step) {
  ++mFrameCount;
  mLastPts = pts;
  ZudLogPrint(LOG_VERBOSE, kTag,
              "Video Decoded Done%s! Format:%d ConsumeOutput,pix_f:%d, linesize %d,%d,%d,%d, "
              "WxH:%d,%d, pts(ffmpeg:%ld, ori:%ld, curr:%ld), type:%d\n",
              step, frame->format, mpCodec->pix_fmt, frame->linesize[0], frame->linesize[1],
              frame->linesize[2], frame->linesize[3], mpCodec->width, mpCodec->height, frame->pts,
              mCurBuffer.pts, pts, frame->pict_type);
  return MakeFrameBuffer(std::move(frame), MEDIA_VIDEO, pts);
}
