// How the hardware video decoder keeps its session and turns packets into pictures.

#include <cstdint>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavutil/common.h>
#include <libavutil/frame.h>
}

#include <utility>

#include "common/osal/zud_log.h"
#include "media/modules/decoder/vtb_video_decoder.h"
#include "media/rezav/base/codec_context.h"

using namespace std::chrono_literals;

namespace {

constexpr const char* kTag = kVTBDecoderTag;
// Pictures come in decoding order, which may differ from display order. TakePicture therefore asks
// the map with 3 + 1 = 4 once the first picture has gone out.
constexpr size_t kReorderDepth = 3;
constexpr auto kDrainPause = 5ms;

// Writes the length in four bytes, highest first, then the unit: 300 bytes are 0x12C, so the
// prefix is 00 00 01 2C.
void AppendWithLength(std::vector<uint8_t>& out, ByteSpan unit) {
  for (const int shift : {24, 16, 8, 0}) out.push_back(static_cast<uint8_t>(unit.size() >> shift));
  out.insert(out.end(), unit.begin(), unit.end());
}

// The difference saturates, so time stamps at opposite ends of the range can't overflow it. A
// distance of exactly kSamePictureTicks still counts as too close.
bool AreTooClose(int64_t pts, int64_t other) {
  return av_sat_sub64(std::max(pts, other), std::min(pts, other)) <= PictureMap::kSamePictureTicks;
}

}  // namespace

int32_t CModuleVTBVideoDecoder::SetupVTBDecodeContext() {
  ZudLogPrint(LOG_VERBOSE, kTag, "CModuleVTBVideoDecoder SetupVTBDecodeContext begin.");
  if (const int32_t error = mSets.Extract(mpVideoInfo->codec)) return error;
  if (const int32_t error = CreateSession()) return error;
  mpVideoInfo->ext.outputWidth = mpVideoInfo->codec.width;
  mpVideoInfo->ext.outputHeight = mpVideoInfo->codec.height;
  if (const ZudRational rate = mpVideoInfo->codec.frameRate; rate.num > 0 && rate.den > 0)
    mPictures.SetInterval(kTicksPerSecond * rate.den / rate.num);
  mbCodecOpened = true;
  ZudLogPrint(LOG_VERBOSE, kTag, "CModuleVTBVideoDecoder SetupVTBDecodeContext done.");
  return ME_OK;
}

// Once FollowStream has set mpOtherCodec, the format and the size come from it and no longer from
// mSets and the container's codec.
int32_t CModuleVTBVideoDecoder::CreateSession() {
  const std::optional<VideoFormatDescription> format =
      mpOtherCodec ? VideoFormatDescription::CreateFromStream(mpOtherCodec) : mSets.Describe();
  if (!format) {
    ZudLogPrint(LOG_ERROR, kTag,
                "CMVideoFormatDescriptionCreateFromH264ParameterSets failed with status:%d",
                VIDEO_SESSION_BAD_PARAMETER);
    return ME_FAILED;
  }
  const VideoCodecInfo& codec = mpVideoInfo->codec;
  const int32_t width = mpOtherCodec ? mpOtherCodec->width : codec.width;
  const int32_t height = mpOtherCodec ? mpOtherCodec->height : codec.height;
  // The callback is bound to this object, so the session must not outlive it.
  const int32_t status = DecompressionSession::Create(
      *format, DecoderThreads(width, height, codec.frameRate),
      std::bind_front(&CModuleVTBVideoDecoder::OnSessionOutput, this), &mpSession);
  if (status == VIDEO_SESSION_OK) return ME_OK;
  ZudLogPrint(LOG_ERROR, kTag, "VTDecompressionSessionCreate failed with status:%d", status);
  return ME_FAILED;
}

// The flush empties the map as well, so pictures not yet posted are lost. Where they are to be
// kept, the code drops mpSession alone.
void CModuleVTBVideoDecoder::ReleaseSession() {
  FlushCodec();
  mpSession = nullptr;
}

// The last output time is forgotten too. Otherwise a jump back to the same place could have its
// first picture dropped as too close to the one posted before.
void CModuleVTBVideoDecoder::FlushCodec() {
  if (mpSession) mpSession->flush();
  mPictures.Release();
  mLastOutputPts.reset();
}

void CModuleVTBVideoDecoder::OnSessionOutput(int32_t status, sp<PixelBuffer> picture, int64_t pts) {
  if (status != VIDEO_SESSION_OK || !picture) return;
  ++mDecodedFrames;
  mPictures.Insert({pts, std::move(picture)});
}

int32_t CModuleVTBVideoDecoder::DecodeVideo() {
  if (!mCurBuffer.PureDataPtr()) {
    ZudLogPrint(LOG_ERROR, kTag, "CModuleVTBVideoDecoder:Invalid CGBuffer");
    return ME_FAILED;
  }
  const ByteSpan packet = SpanOf(mCurBuffer.PureDataPtr(), mCurBuffer.PureDataSize());
  // A packet must hold at least one length prefix. HasOtherForm also relies on this when it reads
  // packet[2].
  if (packet.size() < AccessUnit::kLengthSize || packet.size() >= mFrameCapacity) {
    ZudLogPrint(LOG_ERROR, kTag, "CModuleVTBVideoDecoder:Invalid CGBuffer size(%d)",
                mCurBuffer.PureDataSize());
    return ME_FAILED;
  }
  // This must come before the choice below: it may set mpOtherCodec, and from then on packets go
  // to the session unconverted.
  FollowStream(packet);
  if (!mpOtherCodec) TakeNewExtradata();
  const bool converts = mpVideoInfo->codec.annexB && !mpOtherCodec;
  const int32_t result = converts ? DecodeAnnexB(packet) : DecodeAccessUnit(packet);
  ZudLogPrint(LOG_VERBOSE, kTag, "CModuleVTBVideoDecoder DecodeVideo return %d.", result);
  return result;
}

// A new codec id opens a new session each time. With the same id, a change of form does so just
// once, since mpOtherCodec is set from then on.
void CModuleVTBVideoDecoder::FollowStream(ByteSpan packet) {
  sp<AVCodecContext> carried = CarriedCodec();
  if (!carried) return;
  if (carried->codec_id == mCodecId && (mpOtherCodec || !HasOtherForm(packet))) return;
  mCodecId = carried->codec_id;
  mpOtherCodec = std::move(carried);
  mpSession = nullptr;  // the pictures that it held back are in the map then
  // If no format can be made, mpSession stays null and DecodeAccessUnit fails the packet.
  CreateSession();
}

bool CModuleVTBVideoDecoder::HasOtherForm(ByteSpan packet) const {
  // The length of a unit of 256 to 511 bytes begins like a start code of three bytes, so only one
  // of four bytes tells.
  if (!mpVideoInfo->codec.annexB) return packet[2] == 0 && IsAnnexBStart(packet);
  const ByteSpan extradata = NewExtradata();
  return !IsAnnexBStart(packet) || (!extradata.empty() && !IsAnnexBStart(extradata));
}

// The span points into the packet of mCurBuffer and is valid only as long as that packet. It is
// empty when there is no packet or no such side data.
ByteSpan CModuleVTBVideoDecoder::NewExtradata() const {
  const AVPacket* const packet = mCurBuffer.GetContent<AVPacket>();
  if (!packet) return {};
  size_t size = 0;
  const uint8_t* const data = av_packet_get_side_data(packet, AV_PKT_DATA_NEW_EXTRADATA, &size);
  return {data, size};
}

void CModuleVTBVideoDecoder::TakeNewExtradata() {
  const ByteSpan extradata = NewExtradata();
  // A copy is changed, so mpVideoInfo keeps the container's own extradata and is not left pointing
  // into a packet.
  VideoCodecInfo codec = mpVideoInfo->codec;
  if (extradata.empty() || codec.annexB) return;
  codec.extradata = const_cast<uint8_t*>(extradata.data());  // it is only read
  codec.extraSize = static_cast<int32_t>(extradata.size());
  if (mSets.Extract(codec) == ME_OK) CheckParameterSetChange();
}

int32_t CModuleVTBVideoDecoder::DecodeAnnexB(ByteSpan packet) {
  const bool setsSeen = ConvertAnnexb2MP4(packet);
  if (mConverted.empty()) return ME_OK;
  // The session must fit the new sets before the units that depend on them are decoded.
  if (setsSeen) CheckParameterSetChange();
  return DecodeAccessUnit(mConverted);
}

// Puts a four-byte length in place of each start code: units of 10 and 300 bytes become 4 + 10 + 4
// + 300 = 318 bytes. Parameter sets are offered to mSets and also stay in the output.
bool CModuleVTBVideoDecoder::ConvertAnnexb2MP4(ByteSpan packet) {
  const uint8_t* const end = packet.data() + packet.size();
  mConverted.clear();
  bool setsSeen = false;
  for (const ByteSpan unit : SplitAnnexB({FindNextStartCode(packet.data(), end), end})) {
    if (unit.empty()) continue;
    // A three-byte start code grows to a length of four bytes, so the output can be larger than
    // the packet. The units that fit are still decoded, the rest is left out.
    if (mConverted.size() + AccessUnit::kLengthSize + unit.size() > mFrameCapacity) break;
    AppendWithLength(mConverted, unit);
    setsSeen |= mSets.SaveVPSSPSPPS(unit);
  }
  return setsSeen;
}

int32_t CModuleVTBVideoDecoder::CheckParameterSetChange() {
  const std::optional<VideoFormatDescription> format = mSets.Describe();
  if (!format) return ME_OK;
  // Without a session this test fails too, so new sets can bring back one that could not be made
  // before.
  if (mpSession && mpSession->CanAcceptFormatDescription(*format)) {
    ZudLogPrint(LOG_VERBOSE, kTag,
                "CModuleVTBVideoDecoder::DecodeVideo() find sps/pps but no change!");
    return ME_OK;
  }
  ZudLogPrint(LOG_INFO, kTag, "CModuleVTBVideoDecoder::DecodeVideo() find sps/pps change large!");
  mpSession = nullptr;  // the pictures that it held back are in the map then
  return CreateSession();
}

int32_t CModuleVTBVideoDecoder::DecodeAccessUnit(ByteSpan units) {
  if (!mpSession) {
    ZudLogPrint(LOG_ERROR, kTag, "CModuleVTBVideoDecoder:decoder invalid param!");
    return ME_FAILED;
  }
  ++mTakenPackets;
  const AVPacket* const packet = mCurBuffer.GetContent<AVPacket>();
  // A packet marked for discard is decoded all the same, because other pictures may refer to it;
  // it is just passed on as not shown.
  const bool isShown = !packet || (packet->flags & AV_PKT_FLAG_DISCARD) == 0;
  const int32_t status = mpSession->DecodeFrame({units, mCurBuffer.pts, isShown, NewExtradata()});
  if (status == VIDEO_SESSION_OK) {
    // The wait lets OnSessionOutput run for this packet before TakePicture looks into the map.
    mpSession->WaitForAsynchronousFrames();
    return ME_OK;
  }
  if (status != VIDEO_SESSION_INVALID) {
    ZudLogPrint(LOG_ERROR, kTag, "Decode failed status: %d, just ignore it.", status);
    return ME_MORE;
  }
  ZudLogPrint(LOG_ERROR, kTag, "Invalid session, reset decoder session.");
  ReleaseSession();
  if (CreateSession() == ME_OK) return ME_REOPENED;
  ZudLogPrint(LOG_ERROR, kTag, "Failed to reset decoder session.");
  return ME_FAILED;
}

std::optional<CGBuffer> CModuleVTBVideoDecoder::TakePicture() {
  std::optional<TimedPicture> picture = mPictures.Take(mbFirstFrame ? 1 : kReorderDepth + 1);
  if (!picture) {
    ZudLogPrint(LOG_WARNING, kTag, "%s, No decoded image here.", GetModuleName());
    return std::nullopt;
  }
  // Only a picture that goes out counts as the last: else none would, above 90 a second.
  if (mLastOutputPts && AreTooClose(picture->pts, *mLastOutputPts)) return std::nullopt;
  mLastOutputPts = picture->pts;
  if (std::exchange(mbFirstFrame, false))
    ZudLogPrint(LOG_INFO, kTag, "CModuleVTBVideoDecoder first frame, pts:%ld", picture->pts);
  return MakePicture(std::move(*picture));
}

CGBuffer CModuleVTBVideoDecoder::MakePicture(TimedPicture picture) {
  // The reference is taken before the move. It stays valid because the pointer moves and not the
  // object, and the size is read before the frame is handed on.
  const PixelBuffer& pixels = *picture.pixels;
  sp<AVFrame> frame = NewHardwareFrame(std::move(picture.pixels));
  frame->width = pixels.GetWidthOfPlane(0);
  frame->height = pixels.GetHeightOfPlane(0);
  CGBuffer buffer = MakeFrameBuffer(std::move(frame), MEDIA_VIDEO, picture.pts);
  buffer.SetDataType(ETYPE_BUFFER_DATA_HARDWARE);
  return buffer;
}

// What is left is taken without passing the reorder depth and without the check against the last
// output time, so no picture is skipped for being close to another.
int32_t CModuleVTBVideoDecoder::FlushDataProcess() {
  if (!CheckOutputPipe()) return ME_FAILED;
  if (mpSession) mpSession->drain();
  while (std::optional<TimedPicture> picture = mPictures.Take()) {
    CThread::Sleep(kDrainPause);
    PostPicture(MakePicture(std::move(*picture)), true);  // more are left than the pipe holds
  }
  ZudLogPrint(LOG_WARNING, kTag, "%s, No decoded image here.", GetModuleName());
  return ME_OK;
}
