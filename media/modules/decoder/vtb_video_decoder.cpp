// How the hardware video decoder is chosen, made and commanded.

#include "media/modules/decoder/vtb_video_decoder.h"

#include "common/osal/zud_log.h"
#include "media/modules/decoder/decoders.h"

using namespace std::chrono_literals;

namespace {
constexpr const char* kTag = kVTBDecoderTag;
constexpr const char* kName = "IOS VTB Video Decoder Module";
constexpr CDecoderLoop::Role kRole{.className = "CModuleVTBVideoDecoder",
                                   .threadName = "iOS VTB Video Proceser Module",
                                   .tag = kTag,
                                   .commandText = "CModuleVTBVideoDecoder ::ProcessCmd",
                                   .wrongTypeLevel = LOG_ERROR,
                                   .exitText = "CModuleVTBVideoDecoder OnRun Exit.\n"};
constexpr int32_t kPipeDepth = 3;
// These come on top of the first attempt, so the packet of a key frame is decoded at most seven
// times.
constexpr int32_t kKeyFrameRetries = 6;
constexpr auto kForceStopPause = 100ms;
constexpr size_t kUltraHdPixels = 3840 * 2160;

}  // namespace

const SModuleRegEntry kVTBVideoDecoderEntry{kName, CreateModule<CModuleVTBVideoDecoder>,
                                            CModuleVTBVideoDecoder::ParseModule};

int32_t CModuleVTBVideoDecoder::ParseModule(const ModuleRequest& request) {
  // The wish for hardware is tested first, so it wins when software is configured as well. With
  // neither, the stream scores as a wrong one for this module.
  return Score(kRole, request, [](bool hardwareWanted, bool softwareConfigured) -> int32_t {
    if (hardwareWanted) return SCORE_WANTED;
    return softwareConfigured ? SCORE_ABLE : SCORE_WRONG_STREAM;
  });
}

CModuleVTBVideoDecoder::CModuleVTBVideoDecoder(const ModuleRequest& request)
    : CVideoDecoder(kRole, DECODING_HARDWARE, request) {}

int32_t CModuleVTBVideoDecoder::Construct() {
  ZudLogPrint(LOG_VERBOSE, kTag, "CModuleVTBVideoDecoder Construct!\n");
  if (!ZudCheck(mpUpModule != nullptr, "CHECK (mpUpModule != NULL) failed!")) return ME_FAILED;
  if (const int32_t error = StartThread()) return error;
  DescribeModule(kName, KIND_DECODER, {{MEDIA_VIDEO, 1}}, {{MEDIA_VIDEO, kPipeDepth}});
  if (const int32_t error = ParserHeaders()) {
    ZudLogPrint(LOG_ERROR, kTag, "CModuleVTBVideoDecoder Construct SetupContext failed!");
    return error;
  }
  mpWorkQ->GetThread()->SetPriority(0);
  return ME_OK;
}

// mFrameCapacity takes one and a half bytes a pixel and at least the ultra HD size: a 1920x1080
// stream still gets 3840 * 2160 * 3 / 2 = 12441600 bytes. DecodeVideo refuses a packet of that
// size or more.
int32_t CModuleVTBVideoDecoder::ParserHeaders() {
  mpVideoInfo = GetCurVideoInfo();
  if (!mpVideoInfo) {
    ZudLogPrint(LOG_ERROR, kTag, "CModuleVTBVideoDecoder:Invalid mpVideoInfo!");
    return ME_FAILED;
  }
  const VideoCodecInfo& codec = mpVideoInfo->codec;
  if (codec.width <= 0 || codec.height <= 0) {
    ZudLogPrint(LOG_ERROR, kTag, "CModuleVTBVideoDecoder:Invalid video width or height!");
    return ME_FAILED;
  }
  ReadSourceParams();
  // FollowStream compares the codec that a packet carries with this id.
  mCodecId = codec.codecId;
  // The stream may go on with larger pictures.
  mFrameCapacity =
      std::max(static_cast<size_t>(codec.width) * codec.height, kUltraHdPixels) * 3 / 2;
  if (const int32_t error = SetupVTBDecodeContext()) {
    ZudLogPrint(LOG_ERROR, kTag, "CModuleVTBVideoDecoder:SetupVTBDecodeContext Failed!");
    return error;
  }
  RecordDecoderType("iOS vtb video dec");
  return ME_OK;
}

void CModuleVTBVideoDecoder::ReadSourceParams() {
  const auto read = [this](const char* key, const char* name, int32_t& member) {
    if (GetSourceParam().findInt32(key, &member))
      ZudLogPrint(LOG_VERBOSE, kTag, "CModuleVTBVideoDecoder ParserHeaders %s(%d).", name, member);
  };
  read("datasource_live_type", "isLive", mIsLive);
  read("decoder disable drop frame", "mDisableDropFrame", mDisableDropFrame);
  read("decoder drop frame interval", "mDropFrameMaxInterval", mDropFrameMaxInterval);
  if (mIsLive != 0 && mDisableDropFrame != 0) mPictures.KeepLatePictures(mDropFrameMaxInterval);
}

// The session itself stays open for the packets that follow; what it and the picture map still
// hold is dropped.
void CModuleVTBVideoDecoder::DoRest() {
  ZudLogPrint(LOG_VERBOSE, kTag, "CModuleVTBVideoDecoder DoRest");
  mCurBuffer.Reset();
  FlushCodec();
}

// The session is released only after the flush, the stop and a pause of 100 ms, because
// DecodeAccessUnit uses it for as long as packets are processed.
int32_t CModuleVTBVideoDecoder::ForceStop() {
  ZudLogPrint(LOG_VERBOSE, kTag, "CModuleVTBVideoDecoder::ForceStop");
  DoFlush();
  DoStop();
  CThread::Sleep(kForceStopPause);
  ReleaseSession();
  return ME_OK;
}

void CModuleVTBVideoDecoder::ReleaseCodec() {
  ZudLogPrint(LOG_VERBOSE, kTag, "CModuleVTBVideoDecoder::Delete().\n");
  ReleaseSession();
}

void CModuleVTBVideoDecoder::Proceed(int32_t result) {
  // A failed packet arrives here as ME_FAILED, ME_MORE or ME_REOPENED. Such results become ME_OK,
  // so that the failure is not passed on to the base class as an error; the end of the stream
  // alone goes through unchanged.
  CVideoDecoder::Proceed(result == ME_END_OF_STREAM ? result : ME_OK);
}

int32_t CModuleVTBVideoDecoder::ProcessPacket() {
  int32_t result = DecodeVideo();
  // After a reset the new session has no reference pictures. A key frame can be decoded without
  // them, so it is tried again; other packets get no retry and are passed over.
  const int32_t retries = (mCurBuffer.flags & EFLAG_KEY_FRAME) ? kKeyFrameRetries : 0;
  for (int32_t retry = 0; result == ME_REOPENED && retry < retries; ++retry) {
    ZudLogPrint(LOG_WARNING, kTag, "CModuleVTBVideoDecoder, reset session and is key buffer.");
    result = DecodeVideo();
  }
  if (result != ME_OK)
    ZudLogPrint(LOG_ERROR, kTag, "%s, DecoderVideo Failed(%d), Try next", GetModuleName(), result);
  // This runs after a failure too, since pictures of earlier packets may still wait in the map.
  if (std::optional<CGBuffer> picture = TakePicture()) PostPicture(std::move(*picture), false);
  // The buffer goes back last, because the decoding, its retries and the check for a key frame
  // read mCurBuffer.
  ReturnCurrentBuffer(mpCurInPipe);
  return result;
}

// The held pictures must go out before the end mark, or the film would lose its last ones. A flush
// that fails does not hold the mark back.
int32_t CModuleVTBVideoDecoder::ProcessEndOfStream() {
  ZudLogPrint(LOG_INFO, kTag, "CModuleVTBVideoDecoder get EOS buffer.");
  FlushDataProcess();
  return PostEndOfStream(mCurBuffer.parameter);
}
