/*
 * Decodes subtitle packets with an FFmpeg codec context of its own and posts the results to the
 * output pipe. Construct starts the thread and opens the decoder for the stream that the sourcer
 * describes. OnRun posts the stream's header ahead of the packets, and FlushCodec posts it again
 * if needed: mbHeaderOwed says whether it is still to be delivered, and FinalDataProcess raises it
 * when a header comes back unread. Packets pass through ProcessBuffer, DecodeSubtitle and
 * PostSubtitle.
 */
#include "media/modules/subtitle/subtitle_decoder.h"

#include "common/osal/zud_log.h"
#include "media/modules/subtitle/decoded_subtitle.h"
#include "media/rezav/base/codec_context.h"
#include "media/rezav/utils/codec_tables.h"

namespace {
constexpr const char* kTag = "module_ffmpeg_subtitle_decoder";
constexpr CDecoderLoop::Role kRole{.className = "CModuleFFMpegSubtitleDecoder",
                                   .threadName = "FFMgSubtleDec",
                                   .tag = kTag,
                                   .commandText = "CModuleFFMpegSubtitleDecoder::ProcessCmd",
                                   .wrongTypeLevel = LOG_ERROR,
                                   .exitText = "CModuleFFMpegSubtitleDecoder OnRun Exit.\n"};
constexpr int32_t kPipeDepth = 5;

}  // namespace

const SModuleRegEntry CModuleFFMpegSubtitleDecoder::kEntry{
    "Module FFMpeg Subtitle Decoder", CreateModule<CModuleFFMpegSubtitleDecoder>, ParseModule};

int32_t CModuleFFMpegSubtitleDecoder::ParseModule(const ModuleRequest& request) {
  ZudLogPrint(LOG_VERBOSE, kTag, "CModuleFFMpegSubtitleDecoder::ParseModule\n");
  IModuleSourcer* sourcer = FindSourcer(request);
  if (!sourcer) return ME_FAILED;
  const SubtitleCodecInfo* info = sourcer->GetCurSubtitleInfo();
  if (!IsDescribed(request, info)) return ME_FAILED;

  // The stream must come straight from a sourcer and have an FFmpeg context to copy. One that fits
  // but has no codec type scores SCORE_NO_CODEC, not SCORE_WRONG_STREAM.
  const bool fits = request.mediaType == MEDIA_SUBTITLE &&
                    request.upstream->GetModuleSpec()->kind == KIND_SOURCER &&
                    info->codecTag == kFFmpegCodecTag && info->streamContext;
  const bool known = info->codecType != ETYPE_SUBTITLE_CODEC_NONE;
  const int32_t score = !fits ? SCORE_WRONG_STREAM : known ? SCORE_ABLE : SCORE_NO_CODEC;
  ZudLogPrint(LOG_VERBOSE, kTag, "CModuleFFMpegSubtitleDecoder ParseModule, Score:%d\n", score);
  return score;
}

CModuleFFMpegSubtitleDecoder::CModuleFFMpegSubtitleDecoder(const ModuleRequest& request)
    : CDecoderLoop(kRole, request) {}

int32_t CModuleFFMpegSubtitleDecoder::Construct() {
  ZudLogPrint(LOG_VERBOSE, kTag, "CModuleFFMpegSubtitleDecoder Construct!\n");
  if (!ZudCheck(mpUpModule != nullptr, "CHECK (mpUpModule != NULL) failed!")) return ME_FAILED;
  if (const int32_t error = StartThread()) return error;
  DescribeModule("FFMpeg Subtitle Decoder Module", KIND_DECODER, {{MEDIA_SUBTITLE, 1}},
                 {{MEDIA_SUBTITLE, kPipeDepth}});
  const int32_t result = SetupContext();
  if (result != ME_OK)
    ZudLogPrint(LOG_ERROR, kTag, "CModuleFFMpegSubtitleDecoder Construct SetupContext failed!");
  return result;
}

int32_t CModuleFFMpegSubtitleDecoder::SetupContext() {
  auto* sourcer = Query<IModuleSourcer>(mpUpModule.get());
  if (!ZudCheck(sourcer != nullptr, "CHECK (sourcer != NULL) failed!")) return ME_FAILED;
  mpSubtitleInfo = sourcer->GetCurSubtitleInfo();
  if (!ZudCheck(mpSubtitleInfo && mpSubtitleInfo->streamContext,
                "CHECK (mpSubtitleInfo != NULL) failed!"))
    return ME_FAILED;
  return OpenDecoder();
}

int32_t CModuleFFMpegSubtitleDecoder::OpenDecoder() {
  ZudLogPrint(LOG_VERBOSE, kTag, "Open Codec for subtitle codec");
  const AVCodec* codec = avcodec_find_decoder(static_cast<AVCodecID>(mpSubtitleInfo->codecId));
  if (!codec) {
    ZudLogPrint(LOG_ERROR, kTag, "ffmpeg subtitle decoder not found, AVCodecID=%x. \n",
                mpSubtitleInfo->codecId);
    return ME_FAILED;
  }
  // A failed copy takes the same branch as a failed open, as ENOMEM. mpDecoder is set only after
  // success, so a context that did not open is released on return.
  sp<AVCodecContext> decoder = CopyCodecContext(*mpSubtitleInfo->streamContext);
  const int result = decoder ? avcodec_open2(decoder.get(), codec, nullptr) : AVERROR(ENOMEM);
  if (result < 0) {
    ZudLogPrint(LOG_ERROR, kTag, "avcodec_open failed %d\n", result);
    return ME_FAILED;
  }
  mpDecoder = std::move(decoder);
  mbCodecOpened = true;
  return ME_OK;
}

void CModuleFFMpegSubtitleDecoder::ReleaseCodec() {
  ZudLogPrint(LOG_VERBOSE, kTag, "CModuleFFMpegSubtitleDecoder::Delete().\n");
  mpDecoder.reset();
}

int32_t CModuleFFMpegSubtitleDecoder::ForceStop() {
  ZudLogPrint(LOG_VERBOSE, kTag, "CModuleFFMpegSubtitleDecoder::ForceStop");
  DoStop();
  DoFlush();
  return ME_OK;
}

void CModuleFFMpegSubtitleDecoder::FlushCodec() {
  avcodec_flush_buffers(mpDecoder.get());
  // A header that the flush threw out of the pipe unread is owed again and goes out here; when not
  // running, that is left to OnRun.
  if (mbRun) PostHeader();
}

void CModuleFFMpegSubtitleDecoder::OnRun() {
  PostHeader();
  CDecoderLoop::OnRun();
}

// Needs an open mpDecoder. The exchange claims the header in one step, so that two calls cannot
// both send it; a stream without a header returns before touching the flag. The time of 0 is not
// waited for, as the consumer reads headers at once.
void CModuleFFMpegSubtitleDecoder::PostHeader() {
  if (mpDecoder->subtitle_header_size < 1 || !mbHeaderOwed.exchange(false)) return;
  mCurOutPipe = GetOutputPipe(MEDIA_SUBTITLE);
  if (!mCurOutPipe) {
    ZudLogPrint(LOG_ERROR, kTag, "Wrong cmd mediatype:%s", MediaTypeName(MEDIA_SUBTITLE));
    return;
  }
  const std::string_view header(reinterpret_cast<const char*>(mpDecoder->subtitle_header),
                                mpDecoder->subtitle_header_size);
  PostSubtitle(NewSubtitleWithText(header), 0, EFLAG_SUBTITLE_HEADER);
}

int32_t CModuleFFMpegSubtitleDecoder::ProcessBuffer() {
  if (!HasCurrentBuffer()) return ME_OK;
  if (mCurBuffer.GetBufferType() == ETYPE_BUFFER_EOS) return PostEndOfStream();
  // A packet that fails is given back like any other, and decoding goes on with the next.
  if (DecodeSubtitle() != ME_OK) ZudLogPrint(LOG_ALWAYS, kTag, "DecodeSubtitle Failed, Try next");
  ReturnCurrentBuffer(mpCurInPipe);
  return ME_OK;
}

// One packet may hold several subtitles, so each turn decodes from where the last one stopped: of
// 300 bytes with 120 used, the next turn gets the remaining 180. The result is that of the last
// subtitle posted, or ME_OK when none came out.
int32_t CModuleFFMpegSubtitleDecoder::DecodeSubtitle() {
  const AVPacket* input = mCurBuffer.GetContent<AVPacket>();
  if (!input) return ME_FAILED;
  ZudLogPrint(LOG_VERBOSE, kTag, "Decode Subtitle, data ptr:%p, size%d, pts%ld",
              static_cast<void*>(input->data), input->size, input->pts);
  // The loop moves data and size forward, which must not alter the packet in mCurBuffer.
  const sp<AVPacket> rest = NewPacket();  // with a data pointer of its own
  if (!rest || av_packet_ref(rest.get(), input) < 0) return ME_NO_MEMORY;

  for (int32_t result = ME_OK;;) {
    // New on each turn, as PostSubtitle gives the previous one away with its buffer.
    const sp<AVSubtitle> subtitle = NewSubtitle();
    if (!subtitle) return ME_NO_MEMORY;
    int decoded = 0;
    const int used =
        avcodec_decode_subtitle2(mpDecoder.get(), subtitle.get(), &decoded, rest.get());
    if (used < 0) {
      ZudLogPrint(LOG_ERROR, kTag, "DecodeSubtitle Failed:%d", used);
      return ME_FAILED;
    }
    if (decoded) {
      ConvertToDialogueLines(*subtitle, mCurBuffer.pts / kTicksPerMs);
      result = PostSubtitle(subtitle, mCurBuffer.pts, mCurBuffer.flags & EFLAG_SUBTITLE_HEADER);
    }
    ZudAssert(used <= rest->size, "usedSize == pPacket->size");
    // Without the test for 0, a decoder that uses nothing would be called forever.
    if (used == 0 || used >= rest->size) return result;
    rest->data += used;
    rest->size -= used;
  }
}

// Takes a null subtitle as a failure, so callers may pass on a failed allocation unchecked. The
// log must come before the move, which empties the pointer.
int32_t CModuleFFMpegSubtitleDecoder::PostSubtitle(sp<AVSubtitle> subtitle, int64_t pts,
                                                   int32_t flags) {
  if (!subtitle || !CheckOutputPipe()) return ME_FAILED;
  ZudLogPrint(LOG_VERBOSE, kTag,
              "Subtitle Decoded Done! frame pts:(%ld),format:%d, start time-end time(%d-%d), "
              "num_rects:%d.",
              subtitle->pts, subtitle->format, subtitle->start_display_time,
              subtitle->end_display_time, subtitle->num_rects);
  CGBuffer buffer = MakeFrameBuffer(nullptr, MEDIA_SUBTITLE, pts);
  buffer.SetContent(std::move(subtitle));
  // The consumer casts the extra to exactly this type when it has a picture to draw.
  buffer.SetExtra(SubtitleCanvas{mpDecoder->width, mpDecoder->height});
  buffer.flags = flags;
  mSubtitleStat.IncreaseOutCount();
  return mCurOutPipe->PostToPipe(std::move(buffer));
}

int32_t CModuleFFMpegSubtitleDecoder::OnReleaseFromPipe(PipeRecord& record) {
  FinalDataProcess(std::get<CGBuffer>(record));
  return CDecoderLoop::OnReleaseFromPipe(record);
}

void CModuleFFMpegSubtitleDecoder::FinalDataProcess(const CGBuffer& buffer) {
  if (buffer.GetBufferType() != ETYPE_BUFFER_DATA) return;
  ZudLogPrint(LOG_VERBOSE, kTag, "%s, release data", MediaTypeName(buffer.GetMediaType()));
  // The consumer sets the marker just before it reads a header. If a flush returns the header
  // first, the marker is still false, and the next PostHeader sends it again.
  if ((buffer.flags & EFLAG_SUBTITLE_HEADER) && !buffer.GetMarker()) mbHeaderOwed = true;
}
