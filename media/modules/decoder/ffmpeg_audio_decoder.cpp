/*
 * Turns compressed audio packets into frames of sound and posts them to the output pipe.
 * ParseModule scores how well the module suits a stream; Construct then starts the thread,
 * describes the pipes and opens a copy of the source's codec context. For each packet,
 * ProcessBuffer calls DecodeAudio2, which switches the codec if the packet asks for it, decodes,
 * splits long frames and passes the parts to PostFrame to be mixed, cut, timed and posted.
 * mNextPts carries the time from frame to frame, and mSeekTarget stays set until sound reaches it.
 * At the end of a stream the codec is drained before the end mark goes out.
 */
#include "media/modules/decoder/ffmpeg_audio_decoder.h"

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavutil/common.h>
}

#include <algorithm>
#include <utility>

#include "common/osal/zud_log.h"
#include "media/modules/decoder/decoders.h"
#include "media/modules/decoder/dolby_settings.h"
#include "media/modules/decoder/stereo_mix.h"
#include "media/rezav/base/codec_context.h"
#include "media/rezav/base/seek_window.h"
#include "media/rezav/config/config.h"
#include "media/rezav/utils/codec_tables.h"
#include "media/rezav/utils/component_utils.h"

namespace {

constexpr const char* kTag = kFFMpegAudioDecoderTag;
constexpr CDecoderLoop::Role kRole{.className = "CModuleFFMpegAudioDecoder",
                                   .threadName = "FFMgAudioDec",
                                   .tag = kTag,
                                   .commandText = "CModuleFFMpegAudioDecoder::ProcessCmd",
                                   .wrongTypeLevel = LOG_ERROR};
constexpr int32_t kPipeDepth = 64;
constexpr int32_t kLivePipeDepth = 6;
constexpr int32_t kFirstLiveType = 2;
constexpr int32_t kPriority = -15;
constexpr int32_t kMaxFailures = 15;
constexpr int32_t kInfoConstructFailed = 11090;
constexpr int32_t kInfoKeepsFailing = 13000;
constexpr int32_t kInfoOpenFailed = 13010;

const AVCodec* FindDecoder(int32_t codecId) {
  return avcodec_find_decoder(static_cast<AVCodecID>(codecId));
}

// Only some systems have a decoder of their own, and only for AAC.
const AVCodec* ChooseDecoder(const AudioCodecInfo& codec, const IConfigEnvContext& env) {
  // The lookup by name gives null where FFmpeg was built without that decoder. The check of the id
  // covers other codecs: an MP3 stream set to hardware finds the AAC decoder here, fails the
  // comparison and gets the default one for its id.
  const bool hardware = env.QueryAudioDecoderType(codec.codecType) == DECODER_TYPE_HW;
  const AVCodec* const own = hardware ? avcodec_find_decoder_by_name("aac_at") : nullptr;
  return own && own->id == codec.codecId ? own : FindDecoder(codec.codecId);
}

int32_t Score(const ModuleRequest& request, IModuleSourcer& sourcer) {
  if (request.mediaType != MEDIA_AUDIO) return SCORE_WRONG_STREAM;
  const AudioTrackInfo* const audio = sourcer.GetCurAudioInfo();
  if (!CDecoderLoop::IsDescribed(request, audio)) return ME_FAILED;
  const AudioCodecInfo& codec = audio->codec;
  // SetupContext later asks the upstream module itself for IModuleSourcer, and the codec id is
  // used as an AVCodecID, so both conditions must hold before this module can take the stream.
  if (request.upstream->GetModuleSpec()->kind != KIND_SOURCER || codec.codecTag != kFFmpegCodecTag)
    return SCORE_WRONG_STREAM;
  // Opus and other codecs have no type in the framework, and play all the same.
  if (codec.codecType == ETYPE_AUDIO_CODEC_NONE && !FindDecoder(codec.codecId))
    return SCORE_NO_CODEC;
  const auto* env = Query<IConfigEnvContext>(request.config);
  return env->QueryAudioDecoderType(codec.codecType) == DECODER_TYPE_SOFT ? SCORE_ABLE
                                                                          : SCORE_LAST_RESORT;
}

// A missing pipe does not count as empty, so OnReleaseFromPipe reports drained sound only when
// both pipes exist.
bool IsEmpty(const sp<IPipe>& pipe) { return pipe && pipe->GetPipeDataCount() == 0; }

void LogFailedPacket(const AVPacket& packet) {
  if (packet.size <= 8) return;
  const uint8_t* const bytes = packet.data;
  ZudLogReport(LOG_ALWAYS, kTag,
               "CModuleFFMpegAudioDecoder DecodeAudio Failed [%x %x %x %x %x %x %x %x]", bytes[0],
               bytes[1], bytes[2], bytes[3], bytes[4], bytes[5], bytes[6], bytes[7]);
}

// Drops samples from the front by moving pointers, without copying; the count must lie between 0
// and nb_samples. Packed sound has one pointer for all channels, planar sound one for each.
// Skipping 100 samples of 16-bit stereo moves the packed pointer by 100 * 4 = 400 bytes, but each
// of the two planar pointers by 200.
void SkipSamples(AVFrame& frame, int count) {
  const auto format = static_cast<AVSampleFormat>(frame.format);
  const int channels = frame.ch_layout.nb_channels;
  const bool planar = av_sample_fmt_is_planar(format) != 0;
  const ptrdiff_t step = av_get_bytes_per_sample(format) * (planar ? 1 : channels);
  for (int plane = 0; plane < (planar ? channels : 1); ++plane) {
    frame.extended_data[plane] += count * step;
    // In FFmpeg extended_data may be the data array itself or a separate one for many channels.
    // Assigning instead of adding again keeps the two in step and never moves a shared pointer
    // twice.
    if (plane < AV_NUM_DATA_POINTERS) frame.data[plane] = frame.extended_data[plane];
  }
  frame.nb_samples -= count;
}

// Some codecs pack a second of sound into a frame. The components hold back about a frame, by which
// the clock would be wrong after a seek. The parts share the frame's memory.
std::vector<sp<AVFrame>> SplitLongFrames(const std::vector<sp<AVFrame>>& frames) {
  // Only frames longer than a fifth of a second are split, into parts of a twentieth. At 48000 Hz
  // the limit is 9600 samples and a part has 2400: a frame of 48000 gives 20 parts, and one of
  // 10000 gives four of 2400 and a last one of 400.
  constexpr int kLongFramesPerSecond = 5, kPartsPerSecond = 20;
  std::vector<sp<AVFrame>> parts;
  for (const sp<AVFrame>& frame : frames) {
    const int length = frame->sample_rate / kPartsPerSecond;
    // A sample rate below 20, zero included, makes the length 0, and the loop below would never
    // advance.
    if (length < 1 || frame->nb_samples <= frame->sample_rate / kLongFramesPerSecond) {
      parts.push_back(frame);
      continue;
    }
    for (int begin = 0; begin < frame->nb_samples; begin += length) {
      sp<AVFrame> part = NewFrame();
      // Each part holds its own reference, so it can outlive the frame and the other parts. If one
      // can't be made, the rest of this frame is lost, but the frames after it still go through.
      if (!part || av_frame_ref(part.get(), frame.get()) < 0) break;
      // The skip leaves in nb_samples what remains from here to the end, so the minimum on the
      // next line also fits the shorter last part.
      SkipSamples(*part, begin);
      part->nb_samples = std::min(part->nb_samples, length);
      parts.push_back(std::move(part));
    }
  }
  return parts;
}

}  // namespace

const SModuleRegEntry kFFMpegAudioDecoderEntry{"Module FFMpeg Audio Decoder",
                                               CreateModule<CModuleFFMpegAudioDecoder>,
                                               CModuleFFMpegAudioDecoder::ParseModule};

int32_t CModuleFFMpegAudioDecoder::ParseModule(const ModuleRequest& request) {
  ZudLogPrint(LOG_VERBOSE, kTag, "CModuleFFMpegAudioDecoder::ParseModule\n");
  IModuleSourcer* const sourcer = FindSourcer(request);
  if (!sourcer) return ME_FAILED;
  const int32_t score = Score(request, *sourcer);
  ZudLogPrint(LOG_VERBOSE, kTag, "CModuleFFMpegAudioDecoder ParseModule, Score:%d\n", score);
  return score;
}

CModuleFFMpegAudioDecoder::CModuleFFMpegAudioDecoder(const ModuleRequest& request)
    : CDecoderLoop(kRole, request) {}

int32_t CModuleFFMpegAudioDecoder::Construct() {
  ZudLogReport(LOG_ALWAYS, kTag, "Begin Construct");
  if (!ZudCheck(mpUpModule != nullptr, "CHECK (mpUpModule != NULL) failed!")) return ME_FAILED;
  if (const int32_t error = StartThread()) {
    NotifyInfoCode(kInfoConstructFailed);
    return error;
  }
  FillModuleSpec();
  // A codec that fails to open is reported twice, by kInfoOpenFailed in SetupContext and by
  // kInfoConstructFailed here. When the sourcer or its audio info is missing, only the second is
  // sent.
  if (const int32_t error = SetupContext()) {
    ZudLogPrint(LOG_ERROR, kTag, "CModuleFFMpegAudioDecoder Construct SetupContext failed!");
    NotifyInfoCode(kInfoConstructFailed);
    return error;
  }
  mpAudioInfo->codec.context = mpCodec.get();
  mpWorkQ->GetThread()->SetPriority(kPriority);
  ZudLogReport(LOG_ALWAYS, kTag, "Construct done.");
  return ME_OK;
}

void CModuleFFMpegAudioDecoder::FillModuleSpec() {
  // Without the setting the type counts as 0, which is not live. From type 2 on, the output pipe
  // is described with a depth of 6 instead of 64, so less decoded sound can queue up.
  const bool live = FindSourceParam("datasource_live_type").value_or(0) >= kFirstLiveType;
  if (live)
    ZudLogPrint(LOG_VERBOSE, kTag, "CModuleFFMpegAudioDecoder::FillModuleSpec for live play");
  DescribeModule("FFMpeg Audio Decoder Module", KIND_DECODER, {{MEDIA_AUDIO, 1}},
                 {{MEDIA_AUDIO, live ? kLivePipeDepth : kPipeDepth}});
}

int32_t CModuleFFMpegAudioDecoder::SetupContext() {
  auto* sourcer = Query<IModuleSourcer>(mpUpModule.get());
  if (!ZudCheck(sourcer != nullptr, "CHECK (sourcer != NULL) failed!")) return ME_FAILED;
  mpAudioInfo = sourcer->GetCurAudioInfo();
  if (!ZudCheck(mpAudioInfo != nullptr, "CHECK (mpAudioInfo != NULL) failed!")) return ME_FAILED;
  const int32_t result = ConstructFFMpeg();
  if (result != ME_OK) NotifyInfoCode(kInfoOpenFailed);
  return result;
}

int32_t CModuleFFMpegAudioDecoder::ConstructFFMpeg() {
  AudioCodecInfo& codec = mpAudioInfo->codec;
  sp<AVCodecContext> context =
      codec.streamContext ? CopyCodecContext(*codec.streamContext) : nullptr;
  if (!context) return ME_FAILED;
  ZudLogPrint(LOG_VERBOSE, kTag, "Open Codec for audio codec");
  const AVCodec* const decoder = ChooseDecoder(codec, *mpEnv);
  if (!decoder) {
    ZudLogPrint(LOG_ERROR, kTag, "ffmpeg audio decoder not found, AVCodecID=%x. \n", codec.codecId);
    return ME_FAILED;
  }
  const int error =
      OpenWithDolbySettings(*context, decoder, GetSourceParam(), DolbyOpening::kFirst);
  if (error < 0) {
    ZudLogPrint(LOG_ERROR, kTag, "avcodec_open failed %d\n", error);
    return ME_FAILED;
  }
  // The members and the track's output fields are set only after the codec has opened, so every
  // failure above leaves them as they were.
  mpCodec = std::move(context);
  mCodecId = codec.codecId;
  codec.outputSampleFormat = mpCodec->sample_fmt;
  codec.outputReady = true;
  mbCodecOpened = true;
  return ME_OK;
}

// Serves a packet that announces new parameters but carries no codec: the present parameters are
// opened again as a fresh decoder.
void CModuleFFMpegAudioDecoder::InitAudioCodec() {
  ZudLogPrint(LOG_VERBOSE, kTag, "InitAudioCodec!");
  AdoptContext(CopyCodecContext(*mpCodec));
}

void CModuleFFMpegAudioDecoder::InitAudioCodec2(sp<AVCodecContext> carried) {
  ZudLogPrint(LOG_VERBOSE, kTag, "InitAudioCodec2!");
  AdoptContext(std::move(carried));
}

// Replaces mpCodec only with a context that is open. A null one, or one that can't be opened,
// leaves the present decoder at work, and one that arrives open is taken as it is.
void CModuleFFMpegAudioDecoder::AdoptContext(sp<AVCodecContext> context) {
  if (!context) return;
  // Read before the open, which may change the id in the context. FollowCodec compares the stored
  // id with the one that packets carry.
  const int32_t codecId = context->codec_id;
  if (!avcodec_is_open(context.get())) {
    // A replacement gets FFmpeg's default decoder for the id, whatever ChooseDecoder picked at the
    // start.
    const bool opened = OpenWithDolbySettings(*context, FindDecoder(context->codec_id),
                                              GetSourceParam(), DolbyOpening::kNewParameters) >= 0;
    ZudLogPrint(LOG_VERBOSE, kTag, opened ? "Open new Decoder Ok!" : "Open new Decoder Fail!");
    if (!opened) return;
  }
  ZudLogPrint(LOG_VERBOSE, kTag, "Close old Decoder!");
  mCodecId = codecId;
  mpCodec = std::move(context);
}

int32_t CModuleFFMpegAudioDecoder::GetModuleParam(int32_t kind, int32_t* first, int32_t* second) {
  switch (kind) {
    // The two counts need not match: a packet counts even if it fails or gives no sound, and a
    // long frame counts once for each part posted.
    case MODULE_PARAM_AUDIO_DECODE:
      *first = mDecodedFrames;
      *second = mTakenPackets;
      return ME_OK;
    case MODULE_PARAM_SAMPLES_PER_FRAME:
      *first = mLastSampleCount;
      return ME_OK;
    default:
      return ME_FAILED;
  }
}

int32_t CModuleFFMpegAudioDecoder::OnReleaseFromPipe(PipeRecord& record) {
  const int32_t result = ReleaseRecord(record);
  if (IsEmpty(GetInputPipe(MEDIA_AUDIO)) && IsEmpty(GetOutputPipe(MEDIA_AUDIO)))
    NotifyEngine(SMsg(MSG_AUDIO_DRAINED));
  // Posted whether or not the pipes are empty, since a returned buffer may be the room the
  // decoding loop waits for.
  PostCmd(SCmd(CMD_PIPE_SPACE));
  return result;
}

int32_t CModuleFFMpegAudioDecoder::ProcessOwnCmd(SCmd& cmd) {
  if (ApplyDolbyCmd(mpCodec.get(), cmd)) return ME_OK;
  if (cmd.code != CMD_SEEK) return CDecoderLoop::ProcessOwnCmd(cmd);
  // A seek without a position leaves an earlier target in place and returns ME_NO_TARGET.
  if (int64_t position = 0; cmd.param.findInt64("position", &position)) {
    mSeekTarget = position;
    return ME_OK;
  }
  ZudLogPrint(LOG_ERROR, kTag, "CModuleFFMpegAudioDecoder accurate seek position error!");
  return ME_NO_TARGET;
}

// Forgets the running time and the target, so a packet without a time does not go on from sound
// before the rest.
void CModuleFFMpegAudioDecoder::DoRest() {
  CDecoderLoop::DoRest();
  mCurPts = mNextPts = 0;
  mSeekTarget.reset();
}

int32_t CModuleFFMpegAudioDecoder::ForceStop() {
  ZudLogPrint(LOG_VERBOSE, kTag, "CModuleFFMpegAudioDecoder::ForceStop");
  DoFlush();
  DoStop();
  return ME_OK;
}

void CModuleFFMpegAudioDecoder::FlushCodec() { avcodec_flush_buffers(mpCodec.get()); }

int32_t CModuleFFMpegAudioDecoder::ProcessBuffer() {
  if (!HasCurrentBuffer()) return ME_OK;
  if (mCurBuffer.GetBufferType() == ETYPE_BUFFER_EOS) {
    // Held sound must go out before the end mark, or the last frames would come after the end of
    // the stream.
    PostHeldSound();
    return PostEndOfStream(mCurBuffer.parameter);
  }
  ++mTakenPackets;
  const bool decoded = DecodeAudio2() == ME_OK;
  // The packet goes back after success and failure alike, but not before DecodeAudio2 is done,
  // which reads its content, time and flags from mCurBuffer.
  ReturnCurrentBuffer(mpCurInPipe);
  if (!decoded) return CountFailure();
  mFailures = 0;
  return ME_OK;
}

int32_t CModuleFFMpegAudioDecoder::CountFailure() {
  ZudLogPrint(LOG_ERROR, kTag, "%s, DecoderAudio Failed, Try next", GetModuleName());
  // What no probe could describe may be scrambled: the pictures play without it.
  const bool unknown = mpAudioInfo->codec.sampleRate == 0 && mDecodedFrames == 0;
  // Unknown sound is tested first and so is not even counted. Otherwise fourteen failures in a row
  // pass with ME_OK; the fifteenth tells the engine, returns the error and starts the count again.
  if (unknown || ++mFailures < kMaxFailures) return ME_OK;
  mFailures = 0;
  SMsg info(MSG_DATASOURCE_INFO);
  info.param.setInt32("info_code", kInfoKeepsFailing);
  if (Query<INetAdaptor>(mpUpModule.get())) info.param.setInt32("upload current index", -1);
  NotifyEngine(std::move(info));
  return ME_AUDIO_KEEPS_FAILING;
}

void CModuleFFMpegAudioDecoder::TakeNewParameters() {
  if (const sp<AVCodecContext> carried = CarriedCodec()) return InitAudioCodec2(carried);
  InitAudioCodec();
}

// The flag brings a new decoder even if the codec stays the same. Without it only a different id
// does, and a copy is opened so that the carried context stays as it is. If that open fails,
// mCodecId keeps the old id and the next packet carrying the new one tries again.
void CModuleFFMpegAudioDecoder::FollowCodec() {
  if (mCurBuffer.flags & EFLAG_NEW_PARAMETERS) return TakeNewParameters();
  const sp<AVCodecContext> carried = CarriedCodec();
  if (carried && carried->codec_id != mCodecId) AdoptContext(CopyCodecContext(*carried));
}

int32_t CModuleFFMpegAudioDecoder::DecodeAudio2() {
  const AVPacket* const packet = mCurBuffer.GetContent<AVPacket>();
  if (!packet) return ME_FAILED;
  FollowCodec();
  // A packet without a time goes on where the one before has ended.
  if (mCurBuffer.pts != AV_NOPTS_VALUE) mNextPts = mCurBuffer.pts;

  std::vector<sp<AVFrame>> frames;
  const int error = DecodePacket(*mpCodec, *packet, frames);
  frames = SplitLongFrames(frames);
  if (frames.empty()) mSlices.NoteNoFrame(*packet);
  int32_t result = ME_OK;
  for (bool first = true; sp<AVFrame> & frame : frames)
    result = PostFrame(std::move(frame), *packet, std::exchange(first, false));
  // Frames that came out before an error have been posted by now, yet the packet still counts as
  // failed.
  if (error >= 0) return result;
  LogFailedPacket(*packet);
  return ME_FAILED;
}

// Drained frames belong to no packet, so an empty one is passed along for the slice marker. They
// are posted as further frames, without the check for room, and take their times from mNextPts.
void CModuleFFMpegAudioDecoder::PostHeldSound() {
  const sp<AVPacket> none = NewPacket();
  if (!none) return;
  std::vector<sp<AVFrame>> frames;
  for (sp<AVFrame> frame = NewFrame(); frame && DrainFrame(*mpCodec, *frame) >= 0;
       frame = NewFrame())
    frames.push_back(std::move(frame));
  for (sp<AVFrame>& frame : SplitLongFrames(frames)) PostFrame(std::move(frame), *none, false);
  FlushCodec();  // a drained decoder takes no packets before
}

int32_t CModuleFFMpegAudioDecoder::PostFrame(sp<AVFrame> frame, const AVPacket& packet,
                                             bool firstOfPacket) {
  MixToStereo(*frame);
  // A frame begins at mNextPts, moved on by whatever is cut from its front. With 1024 samples at
  // 48000 Hz and mNextPts at 90000, no cut gives a start of 90000 and an end of 91920. Cutting 480
  // samples gives a start of 90900 and, with 544 samples left, the same end.
  mCurPts = mNextPts + CutBeforeTarget(*frame, mNextPts);
  mNextPts = av_sat_add64(mCurPts, AudioFrameDuration90k(frame.get()));
  mLastSampleCount = frame->nb_samples;
  ZudLogPrint(LOG_VERBOSE, kTag,
              "Audio Decoded Done! frame pts:(%ld, %ld),format:%d, nb_samples:%d, "
              "sample_rate:%d,channels%d, mCurPts:%ld",
              frame->pts, packet.pts, frame->format, frame->nb_samples, frame->sample_rate,
              frame->ch_layout.nb_channels, mCurPts);

  // The whole frame lay before the seek target. Nothing is posted, but mNextPts has moved on, so
  // the next frame keeps its right time.
  if (frame->nb_samples == 0) {
    mSlices.NoteNoFrame(packet);
    return ME_OK;
  }
  CGBuffer sound = MakeFrameBuffer(std::move(frame), MEDIA_AUDIO, mCurPts);
  if (firstOfPacket && (mCurBuffer.flags & EFLAG_PLAYLIST_DISCONTINUITY)) {
    sound.flags = mCurBuffer.flags;
    sound.parameter = mCurBuffer.parameter;
    ZudLogPrint(LOG_VERBOSE, kTag,
                "Audio Decoded Got EFLAG_PLAYLIST_DISCONTINUITY, playlist index:%d",
                sound.parameter);
  }
  mSlices.Mark(packet, sound);
  // Unlike the playlist flags above, which go only to the first frame of a packet, this one is
  // added to each frame posted from it.
  sound.flags |= mCurBuffer.flags & EFLAG_NEW_PARAMETERS;

  // The further frames of a packet may well find the pipe full: that is what the force is for.
  if (firstOfPacket && !CheckOutputPipe()) return ME_FAILED;
  mAudioStat.IncreaseOutCount();
  ++mDecodedFrames;
  return mCurOutPipe->PostToPipe(std::move(sound), true);
}

// With the target at 93600 and a frame of 1024 samples at 90000, 48000 Hz, sound is 3600 ticks or
// 1920 samples early: the whole frame goes, 1920 ticks are returned and the target stays. The next
// frame, at 91920, is 1680 ticks or 896 samples early; these are cut, the target is cleared and
// the remaining 128 samples begin at exactly 93600.
int64_t CModuleFFMpegAudioDecoder::CutBeforeTarget(AVFrame& frame, int64_t pts) {
  if (!mSeekTarget || frame.sample_rate <= 0) return 0;
  const int64_t early = av_sat_sub64(*mSeekTarget, pts);
  // The sourcer sends nothing from further before: there the time stamps have jumped.
  const bool credible = early > 0 && early <= kMaxSoundBeforeTarget;
  const int64_t samples = credible ? av_rescale(early, frame.sample_rate, kTicksPerSecond) : 0;
  // A target already passed, or too far ahead to be credible, gives 0 samples: it is cleared here
  // and the frame stays whole.
  if (samples < frame.nb_samples) mSeekTarget.reset();
  const int cut = static_cast<int>(std::min<int64_t>(samples, frame.nb_samples));
  SkipSamples(frame, cut);
  // Computed from the samples really cut, not from the distance to the target, so that the time
  // matches the sound that is left.
  return av_rescale(cut, kTicksPerSecond, frame.sample_rate);
}
