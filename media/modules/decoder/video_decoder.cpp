/*
 * Sorts the records from the input pipe: packets and the end of the stream go to the derived
 * decoder, while handle records are dealt with here. Score works before a decoder exists; it rules
 * out unfit streams and leaves the bid for the rest to a function of the derived class. Pictures
 * leave through PostPicture, which counts them, and messages about the stream go to the engine.
 */
#include "media/modules/decoder/video_decoder.h"

#include "common/osal/ascii_text.h"
#include "common/osal/zud_log.h"
#include "media/rezav/config/config.h"
#include "media/rezav/utils/codec_tables.h"

namespace {

constexpr const char* kBitRateKey = "current bit rate";

bool IsFFMpegSourcer(const ModuleSpec& spec) {
  // The name may be null, and the match ignores case and place: "FFMpeg test sourcer" passes.
  return spec.kind == KIND_SOURCER && spec.name &&
         LowerCase(spec.name).find("ffmpeg") != std::string::npos;
}

}  // namespace

int32_t CVideoDecoder::Score(const Role& role, const ModuleRequest& request, Bid bid) {
  ZudLogPrint(LOG_VERBOSE, role.tag, "%s::ParseModule\n", role.className);
  IModuleSourcer* const sourcer = FindSourcer(request);
  if (!sourcer) return ME_FAILED;
  const int32_t score = [&]() -> int32_t {
    // Asked first: a source of sound alone describes no pictures, and that is no failure.
    if (request.mediaType != MEDIA_VIDEO) return SCORE_WRONG_STREAM;
    const VideoTrackInfo* const video = sourcer->GetCurVideoInfo();
    if (!IsDescribed(request, video)) return ME_FAILED;
    // Comes before the look at the sourcer's name, so a stream without a known codec gets this
    // score from whatever sourcer it comes.
    if (video->codec.codecType == ETYPE_VIDEO_CODEC_NONE) return SCORE_NO_CODEC;
    if (!IsFFMpegSourcer(*request.upstream->GetModuleSpec())) return SCORE_WRONG_STREAM;
    const auto* env = Query<IConfigEnvContext>(request.config);
    return bid((env->GetDecoderFlags() & EFLAG_DECODER_FORCE_HW) != 0,
               env->QueryVideoDecoderType(video->codec.codecType) == DECODER_TYPE_SOFT);
  }();
  ZudLogPrint(LOG_VERBOSE, role.tag, "%s ParseFile, Score:%d\n", role.className, score);
  return score;
}

// `second` is written only for the decode counts; for the other kinds it keeps what the caller had
// in it.
int32_t CVideoDecoder::GetModuleParam(int32_t kind, int32_t* first, int32_t* second) {
  switch (kind) {
    case MODULE_PARAM_VIDEO_DECODE:
      *first = mDecodedFrames;
      *second = mTakenPackets;
      return ME_OK;
    case MODULE_PARAM_HARDWARE:
      *first = mKind;
      return ME_OK;
    default:
      return ME_FAILED;
  }
}

void CVideoDecoder::RecordDecoderType(const char* text) {
  AppendStatisticString(mpConfig->GetStatisticsMessages(), "static prepared video dec type", text);
}

int32_t CVideoDecoder::ProcessBuffer() {
  // Having nothing to process counts as success.
  if (!HasCurrentBuffer()) return ME_OK;
  switch (mCurBuffer.GetBufferType()) {
    case ETYPE_BUFFER_EOS:
      return ProcessEndOfStream();
    case ETYPE_BUFFER_HANDLE:
      return ProcessHandle();
    default:
      return ProcessPacket();
  }
}

int32_t CVideoDecoder::PostPicture(CGBuffer picture, bool force, const char* step) {
  // A full pipe is reported before anything is counted. The picture came by value, so a caller who
  // wants to try again needs one of its own.
  if (!force && !CheckOutputPipe()) return ME_FAILED;
  mVideoStat.IncreaseOutCount();
  ZudLogPrint(LOG_INFO, mRole.tag,
              "Post to pipe%s(total:%d), input pipe free count:%d, out pipe free count:%d", step,
              mVideoStat.GetOutCount(), mpCurInPipe->GetPipeFreeCount(),
              mCurOutPipe->GetPipeFreeCount());
  return mCurOutPipe->PostToPipe(std::move(picture), force);
}

int32_t CVideoDecoder::ProcessHandle() {
  ZudLogPrint(LOG_INFO, mRole.tag, "Get handle buffer, flag%d", mCurBuffer.flags);
  const bool adapt = (mCurBuffer.flags & (EFLAG_REQUEST_ADAPT | EFLAG_PASS_ADAPT)) != 0;
  const int32_t result = adapt ? HandleAdapt() : ME_OK;
  // Given back last, because HandleAdapt still reads its flags and may post it. A handle with
  // neither flag is only given back.
  ReturnCurrentBuffer(mpCurInPipe);
  return result;
}

int32_t CVideoDecoder::HandleAdapt() {
  const VideoCodecInfo& codec = mpVideoInfo->codec;
  ZudLogPrint(LOG_VERBOSE, mRole.tag, "%s HandleAdapt, width=%d, height=%d", mRole.className,
              codec.width, codec.height);
  if (mCurBuffer.flags & EFLAG_PASS_ADAPT) {
    // The held pictures must enter the pipe before the handle, or they would come out after the
    // change. If both flags are set, this branch alone runs.
    PostHeldPictures();
    SMsg adapt(MSG_PROCESS_ADAPT);
    adapt.param.setPointer<IObject>("The module which post msg", this);
    NotifyAboutSourcer(std::move(adapt));
    // Forced, so that a full pipe cannot hold the handle up.
    mCurOutPipe->PostToPipe(mCurBuffer, true);
    return ME_END_OF_STREAM;
  }

  SMsg size(MSG_VIDEO_SIZE_CHANGED);
  size.param.setInt32("new width", codec.width);
  size.param.setInt32("new height", codec.height);
  NotifyAboutSourcer(std::move(size));
  NotifyBitRate();
  return ME_OK;
}

void CVideoDecoder::NotifyAboutSourcer(SMsg msg) {
  // A bare pointer that keeps no reference to the module.
  msg.cp_extra = mpUpModule.get();
  NotifyEngine(std::move(msg));
}

void CVideoDecoder::NotifyBitRate() {
  SMsg rate(MSG_MEDIA_CURRENT_BITRATE);
  // Preset, so the message has a rate even if the sourcer fills in none.
  rate.param.setInt64(kBitRateKey, 0);
  mpUpModule->QueryModuleInfo(&rate.param);
  NotifyEngine(std::move(rate));
}
