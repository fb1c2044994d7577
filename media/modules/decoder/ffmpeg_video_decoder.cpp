// How the software video decoder is chosen, made and commanded.

#include "media/modules/decoder/ffmpeg_video_decoder.h"

extern "C" {
#include <libavcodec/avcodec.h>
}

#include "common/osal/ascii_text.h"
#include "common/osal/product_folders.h"
#include "common/osal/zud_log.h"
#include "media/modules/decoder/decoders.h"
#include "media/rezav/base/codec_context.h"
#include "media/rezav/utils/bitstream.h"
#include "media/rezav/utils/component_utils.h"

namespace {

constexpr const char* kTag = kFFMpegVideoDecoderTag;
constexpr CDecoderLoop::Role kRole{.className = "CModuleFFMpegVideoDecoder",
                                   .threadName = "FFMgVDecoder",
                                   .tag = kTag,
                                   .commandText = "CModuleFFMpegVideoDecoder ::ProcessCmd",
                                   .wrongTypeLevel = LOG_ALWAYS};
constexpr int32_t kPipeDepth = 6;
constexpr int32_t kPriority = -20;
constexpr int32_t kInfoConstructFailed = 11110;
constexpr int32_t OMX_COLOR_FormatYUV420Planar = 19;

struct Size {
  int32_t width;
  int32_t height;
};

// The picture's shape as it is shown, as large as a full HD screen takes it.
Size FitIntoFullHd(const VideoCodecInfo& codec) {
  constexpr int64_t kWidth = 1920, kHeight = 1080;
  // Multiplying by the sample aspect ratio gives the shape on the screen. A 720x576 picture with a
  // ratio of 64:45 gives 46080 by 25920, which the common divisor 2880 reduces to 16:9.
  const int64_t wide = int64_t{codec.width} * codec.sampleAspectRatio.num;
  const int64_t high = int64_t{codec.height} * codec.sampleAspectRatio.den;
  // A size or ratio that is zero or negative has no usable shape, and the coded size is kept. The
  // upper bound keeps the products with kWidth and kHeight below from overflowing.
  if (std::min(wide, high) <= 0 || std::max(wide, high) > INT64_MAX / (2 * kWidth))
    return {codec.width, codec.height};
  const int64_t common = ComputeGcd(wide, high);
  const int64_t a = wide / common, b = high / common;
  // Rounds up to a multiple of the step, then holds to the limit, which need not be such a
  // multiple: for 16:9 a height of 1080 becomes 1088 and is brought back to 1080.
  const auto roundUp = [](int64_t value, int64_t step, int64_t limit) {
    return static_cast<int32_t>(std::min((value + step - 1) / step * step, limit));
  };
  // Shapes narrower than 16:9 fill the height, the others the width. 4:3 gives 1440x1080; 64:27
  // gives a height of 810, rounded up to 832.
  if (a * kHeight < b * kWidth) return {roundUp(a * kHeight / b, 16, kWidth), kHeight};
  return {kWidth, roundUp(b * kWidth / a, 32, kHeight)};
}

}  // namespace

const SModuleRegEntry kFFMpegVideoDecoderEntry{"Module FFMpeg Video Decoder",
                                               CreateModule<CModuleFFMpegVideoDecoder>,
                                               CModuleFFMpegVideoDecoder::ParseModule};

int32_t CModuleFFMpegVideoDecoder::ParseModule(const ModuleRequest& request) {
  // When hardware isn't wanted this decoder is the wanted one. Otherwise it is a fallback, whose
  // score depends on whether software is configured.
  return Score(kRole, request, [](bool hardwareWanted, bool softwareConfigured) -> int32_t {
    if (!hardwareWanted) return SCORE_WANTED;
    return softwareConfigured ? SCORE_ABLE : SCORE_LAST_RESORT;
  });
}

CModuleFFMpegVideoDecoder::CModuleFFMpegVideoDecoder(const ModuleRequest& request)
    : CVideoDecoder(kRole, DECODING_SOFTWARE, request) {}

int32_t CModuleFFMpegVideoDecoder::Construct() {
  if (!ZudCheck(mpUpModule != nullptr, "CHECK (mpUpModule != NULL) failed!")) return ME_FAILED;
  if (const int32_t error = StartThread()) {
    NotifyInfoCode(kInfoConstructFailed);
    return error;
  }
  DescribeModule("FFMpeg Video Decoder Module", KIND_DECODER, {{MEDIA_VIDEO, 1}},
                 {{MEDIA_VIDEO, kPipeDepth}});
  if (const int32_t error = SetupContext()) {
    ZudLogReport(LOG_ALWAYS, kTag, "CModuleFFMpegVideoDecoder Construct SetupContext failed!");
    NotifyInfoCode(kInfoConstructFailed);
    return error;
  }
  mpWorkQ->GetThread()->SetPriority(kPriority);
  // Dumping is only an aid: if the file can't be opened, construction still succeeds.
  if (ZudLogGetConfig().dumpOption == "ves") OpenDumpFile();
  ZudLogReport(LOG_ALWAYS, kTag, "Construct done.");
  return ME_OK;
}

int32_t CModuleFFMpegVideoDecoder::SetupContext() {
  mpVideoInfo = GetCurVideoInfo();
  if (!ZudCheck(mpVideoInfo != nullptr, "CHECK (mpVideoInfo != NULL) failed!")) return ME_FAILED;
  // The result is kept until the decoder type has been recorded, which happens even when the codec
  // failed to open.
  const int32_t result = ParserHeaders();
  RecordDecoderType("ffmpeg soft video dec");
  return result;
}

int32_t CModuleFFMpegVideoDecoder::ParserHeaders() {
  // Only a negative size is refused here; a size of zero goes on to MakeContext.
  if (mpVideoInfo->codec.extraSize < 0) {
    ZudLogPrint(LOG_VERBOSE, kTag, "Need SPS/PPS to construct FFMpeg.");
    return ME_FAILED;
  }
  if (const auto live = FindSourceParam("datasource_live_type"))
    ZudLogPrint(LOG_VERBOSE, kTag, "VideoDecoder ParserHeaders isLive(%d).", *live);
  if (ConstructFFMpeg() != ME_OK) {
    ZudLogReport(LOG_ALWAYS, kTag, "Construct Codec Context Failed!");
    return ME_FAILED;
  }

  mpVideoInfo->dec_process.mode = 0;
  mpVideoInfo->dec_process.omx_pixfmt = OMX_COLOR_FormatYUV420Planar;
  // Rebuilt from the track's frame rate, so the frame duration logged below is already that of
  // this stream.
  mLateness = LatenessControl(mpVideoInfo->codec.frameRate);
  ZudLogPrint(LOG_VERBOSE, kTag, "VideoDecoder ConstructFFMpeg, mFrameDuration(%ld), fps(%d).",
              mLateness.GetFrameDuration(), mLateness.GetFps());
  ChooseOutputSize();
  mbCodecOpened = true;
  return ME_OK;
}

sp<AVCodecContext> CModuleFFMpegVideoDecoder::MakeContext() const {
  // Once the stream has moved to another codec, the track's parameters no longer describe it, so
  // the kept ones are copied instead.
  if (mpOtherCodec) return CopyCodecContext(*mpOtherCodec);
  const VideoCodecInfo& codec = mpVideoInfo->codec;
  const sp<AVCodecContext> context =
      codec.streamContext ? CopyCodecContext(*codec.streamContext) : NewCodecContext();
  // The track's extradata, codec id and size replace whatever the stream's context brought along.
  // Without a stream context they fill a new one, and the pixel format below is supplied only
  // where none is known.
  if (!context || !SetExtradata(*context, SpanOf(codec.extradata, codec.extraSize))) return nullptr;
  context->codec_type = AVMEDIA_TYPE_VIDEO;
  context->codec_id = static_cast<AVCodecID>(codec.codecId);
  context->width = codec.width;
  context->height = codec.height;
  if (context->pix_fmt == AV_PIX_FMT_NONE) context->pix_fmt = AV_PIX_FMT_YUV420P;
  return context;
}

int32_t CModuleFFMpegVideoDecoder::ConstructFFMpeg() {
  const VideoCodecInfo& codec = mpVideoInfo->codec;
  sp<AVCodecContext> context = MakeContext();
  if (!context) {
    ZudLogPrint(LOG_ERROR, kTag, "avcodec_alloc_context failed.\n");
    return ME_FAILED;
  }
  // The thread count is settled in three steps, each overriding the one before: the count for this
  // size and frame rate, 1 if the property turns threads off, and 0 during a hurry. All must come
  // before avcodec_open2, which sets up the threads.
  context->thread_count = DecoderThreads(context->width, context->height, codec.frameRate);
  // Any value containing "no" in upper or lower case turns threading off, so "No" and "none" both
  // do.
  if (LowerCase(ZudGetProperty("debug.zud.dec.mthread").value_or("")).find("no") !=
      std::string::npos) {
    ZudLogPrint(LOG_VERBOSE, kTag, "d.zud.dec.mthread disable, no use mutli decode.");
    context->thread_count = 1;
  }
  const AVCodec* const decoder = avcodec_find_decoder(context->codec_id);
  if (!decoder) {
    ZudLogPrint(LOG_ERROR, kTag, "ffmpeg video decoder not found, mpCodec->codec_id=%x. \n",
                codec.codecId);
    return ME_FAILED;
  }
  ZudLogPrint(LOG_VERBOSE, kTag, "ConstructFFMpeg(%s) extradata:%p,%d,    wxh%dx%d\n",
              decoder->name, static_cast<void*>(codec.extradata), codec.extraSize, codec.width,
              codec.height);
  // Taken before the open, which may change the id in the context.
  const int32_t codecId = context->codec_id;
  if (mbHurries) context->thread_count = 0;  // as many as the machine has
  if (const int error = avcodec_open2(context.get(), decoder, nullptr); error < 0) {
    ZudLogPrint(LOG_ERROR, kTag, "avcodec_open failed %d\n", error);
    return ME_FAILED;
  }
  // Reached only with an open codec, so a failure above leaves the earlier one in place. The
  // track's info gets a bare pointer that does not keep the context alive, which is why it is set
  // again with each new codec.
  mpCodec = std::move(context);
  mCodecId = codecId;
  mpVideoInfo->dec_process.context = mpCodec.get();
  mHaste.BeginCodec(mDecodedFrames);
  return ME_OK;
}

void CModuleFFMpegVideoDecoder::ChooseOutputSize() {
  const VideoCodecInfo& codec = mpVideoInfo->codec;
  CodecInfoExt& output = mpVideoInfo->ext;
  Size size{codec.width, codec.height};
  // With resize, the scaled size and the output size are both the full HD fit. Without it, the
  // output size is the coded size and the scaled fields are left alone.
  if (output.resize) {
    size = FitIntoFullHd(codec);
    ZudLogPrint(LOG_VERBOSE, kTag,
                "Create FFMpeg Decode, width = %d, height =%d, org parm(%d, %d, %d, %d)",
                size.width, size.height, codec.width, codec.height, codec.sampleAspectRatio.num,
                codec.sampleAspectRatio.den);
    output.scaledOutput = true;
    output.scaledWidth = size.width;
    output.scaledHeight = size.height;
  } else {
    ZudLogPrint(LOG_VERBOSE, kTag, "Create FFMpeg Decode, size no change, width = %d, height =%d",
                size.width, size.height);
  }
  output.outputWidth = size.width;
  output.outputHeight = size.height;
}

void CModuleFFMpegVideoDecoder::OpenDumpFile() {
  ZudLogPrint(LOG_VERBOSE, kTag, "CModuleFFMpegVideoDecoder should dump video es data.");
  mpDumpWriter = CFileWriter::Create();
  // A writer is kept only if its file is open; after a failure the pointer is null again and no
  // dump is made.
  if (mpDumpWriter->Open(FolderPath(ProductFolder::kLog) / "v.es") == ME_OK) return;
  ZudLogReport(LOG_ALWAYS, kTag, "Cant createFile for writer");
  mpDumpWriter = nullptr;
}

void CModuleFFMpegVideoDecoder::OnRun() {
  mStartTime = Clock::now();
  CVideoDecoder::OnRun();
}

int32_t CModuleFFMpegVideoDecoder::ProcessOwnCmd(SCmd& cmd) {
  switch (cmd.code) {
    case CMD_SEEK:
      // The position is written straight into mSeekTarget, and the hurry towards it begins at
      // once. Without a position no hurry begins and the sender gets ME_NO_TARGET.
      if (cmd.param.findInt64("position", &mSeekTarget)) return BeginHurry();
      ZudLogReport(LOG_ALWAYS, kTag,
                   "CModuleFFMpegVideoDecoder find accurate seek position error!");
      return ME_NO_TARGET;
    case CMD_DROP_FRAME:
      DoDropFrame(cmd);
      return ME_OK;
    default:
      return CVideoDecoder::ProcessOwnCmd(cmd);
  }
}

void CModuleFFMpegVideoDecoder::DoDropFrame(const SCmd& cmd) {
  // A command without a level counts as level 0, which makes the lateness start anew. Other levels
  // are only logged here.
  int32_t level = 0;
  cmd.param.findInt32("drop_frame_level", &level);
  ZudLogPrint(LOG_VERBOSE, kTag, "CModuleFFMpegVideoDecoder DoDropFrame, level:%d", level);
  if (level == 0) mLateness.Reset();
}

// After a rest the old lateness, the history for choosing times and the seek target no longer
// apply, so each goes back to its starting state.
void CModuleFFMpegVideoDecoder::DoRest() {
  CVideoDecoder::DoRest();
  mLateness.Reset();
  mPtsChooser.Reset();
  mSeekTarget = 0;
}

int32_t CModuleFFMpegVideoDecoder::ForceStop() {
  ZudLogPrint(LOG_VERBOSE, kTag, "CModuleFFMpegVideoDecoder::ForceStop");
  DoStop();
  return ME_OK;
}

// The fields reset here describe what the codec holds. Once its buffers are flushed no picture is
// held back, so the held count and drain time return to zero, and mLastPts to -1, its value before
// any picture.
void CModuleFFMpegVideoDecoder::FlushCodec() {
  avcodec_flush_buffers(mpCodec.get());
  mHaste.Flush();
  mFramesHeld = 0;
  mDrainTime = {};
  mLastPts = -1;
}

void CModuleFFMpegVideoDecoder::ReleaseCodec() {
  mpDumpWriter = nullptr;
  mpCodec = nullptr;
  const unsigned long long frames = mFrameCount;
  // Without frames there is no average, and the division below would be by zero.
  if (frames == 0) {
    ZudLogReport(LOG_ALWAYS, kTag,
                 "CModuleFFMpegVideoDecoder: total time:%ld us, loop cnt:%d, frame cnt:%llu",
                 mTotalDecodeUs, mDecodeCalls, frames);
    return;
  }
  // The average is in whole milliseconds: 4000000 us over 200 frames is 20000 us each, logged as
  // 20 ms. Anything under a millisecond shows as 0.
  ZudLogReport(
      LOG_ALWAYS, kTag,
      "CModuleFFMpegVideoDecoder: total time:%ld us, loop cnt:%d, frame cnt:%llu, ave time:%d ms",
      mTotalDecodeUs, mDecodeCalls, frames, static_cast<int>(mTotalDecodeUs / frames / 1000));
}
