// What both sourcers do while they are constructed, and the questions that both answer.

extern "C" {
#include <libavutil/rational.h>
}

#include "common/osal/ascii_text.h"
#include "common/osal/number_text.h"
#include "common/osal/zud_log.h"
#include "media/modules/sourcer/queue_sourcer.h"
#include "media/modules/sourcer/source_values.h"
#include "media/rezav/config/config.h"
#include "media/rezav/utils/codec_tables.h"
#include "media/rezav/utils/component_utils.h"

namespace {
constexpr int32_t kNetworkShare = 1;
// Used both as the largest term av_reduce may leave in an aspect ratio and as the key frame size
// answered before a key frame was counted.
constexpr int64_t kMebi = 1 << 20;
}  // namespace

// The order of the tests decides when several apply. A local URL gets the largest counts, and the
// only ones with subtitles, whatever liveType says; the package type comes next, so live play over
// a network share keeps 48 and 1024 rather than 6 and 10.
void CQueueSourcer::FillModuleSpec(int32_t liveType) {
  MediaCounts outputs{{MEDIA_VIDEO, 24}, {MEDIA_AUDIO, 512}};
  if (!IsNetworkUrl(mUrl) && !IsDsUrl(mUrl)) {
    outputs = {{MEDIA_VIDEO, 48}, {MEDIA_AUDIO, 1024}, {MEDIA_SUBTITLE, 10}};
  } else if (mpEnv->GetAppPackageType() == kNetworkShare) {
    ZudLogPrint(LOG_INFO, mTag,
                "CModuleFFMpegQueueSourcer::FillModuleSpec,for smb net source play");
    outputs = {{MEDIA_VIDEO, 48}, {MEDIA_AUDIO, 1024}};
  } else if (liveType >= 2) {
    ZudLogPrint(LOG_INFO, mTag, "CModuleFFMpegQueueSourcer::FillModuleSpec for live play");
    outputs = {{MEDIA_VIDEO, 6}, {MEDIA_AUDIO, 10}};
  }
  DescribeModule(mNames.description, KIND_SOURCER, {}, std::move(outputs));
}

// Must run before ChooseTracks, which reads the mDefaultAudioTrack stored here. Hardware decoding
// is forced if either the property or the option asks for it; the property counts when "yes"
// stands anywhere in it, in upper or lower case.
void CQueueSourcer::HandleCommonHeaders() {
  const std::string wanted = LowerCase(ZudGetProperty("debug.corvaplayer.hwdec").value_or(""));
  if (wanted.find("yes") != wanted.npos || Int32Or(mOptions, "source force hardware decode") > 0)
    mpEnv->SetDecoderFlag(EFLAG_DECODER_FORCE_HW);
  AString text;
  if (mOptions.findString("consumer type", &text) && std::string_view(text) == "snapshot")
    mpEnv->SetPlaybackFlag(EFLAG_PLAYBACK_SNAPSHOT);
  if (mOptions.findString("default_audio_track", &text)) {
    mDefaultAudioTrack = LeadingInt32(text);
    ZudLogPrint(LOG_INFO, mTag, "Got default_audio_track info: value:%s, track num:%d",
                text.c_str(), mDefaultAudioTrack);
  }
}

// Video is chosen before audio because the codec message in between reads the current video track.
// Both arguments are identities, while mDefaultAudioTrack is a track number and has to be
// translated first.
void CQueueSourcer::ChooseTracks(int32_t video, int32_t audio) {
  ZudLogPrint(LOG_INFO, mTag, "%s: FindMediaStream video[%d]audio[%d]subtitle[%d].\n",
              mNames.className, video, audio, kNoTrack);
  const auto choose = [this](int32_t identity, MediaType type, const char* name) {
    // A type that is left out here keeps its entry in mSpec.inputs untouched and gets no current
    // identity.
    if (identity == kNoTrack || !mpEnv->IsMediaEnabled(type))
      return ZudLogPrint(LOG_INFO, mTag, "Donot find %s or disabled", name);
    // From here on both numberings are in use: EnableTrack and SetSpecifiedIdentity take the track
    // number, SetCurIdentity the identity.
    const int32_t track = FindTrack(identity, type);
    EnableTrack(track, type);
    SetSpecifiedIdentity(track, type);
    SetCurIdentity(identity, type);
    mSpec.inputs[type] = 1;
  };
  choose(video, MEDIA_VIDEO, "video");
  // Without a current video track the engine gets no codec message. "1" stands for H.265, "0" for
  // every other codec.
  if (const VideoTrackInfo* const chosen = GetCurVideoInfo()) {
    SMsg codec(MSG_DATASOURCE_INFO);
    codec.param.setString("video codec",
                          chosen->codec.codecType == ETYPE_VIDEO_CODEC_H265 ? "1" : "0");
    NotifyEngine(std::move(codec));
  }
  // A default track that is found replaces the caller's choice, even if that was kNoTrack. One
  // that is not found leaves the caller's choice as it was.
  if (const int32_t wanted = FindIdentity(mDefaultAudioTrack, MEDIA_AUDIO); wanted != kNoTrack) {
    ZudLogPrint(LOG_INFO, mTag, "Set default audio track: Identity=%d, track num=%d.\n", wanted,
                mDefaultAudioTrack);
    audio = wanted;
  }
  choose(audio, MEDIA_AUDIO, "audio");
  ZudLogPrint(LOG_INFO, mTag, "%s", mNames.noSubtitleText);
}

// Needs the media info to be present already, as its pointer is dereferenced without a test.
void CQueueSourcer::RecordSourceStatistics() {
  StatisticsMessages* const statistics = mpConfig->GetStatisticsMessages();
  RecordTrackStatistics(statistics, *GetMediaInfo());
  statistics->GetPreparedReport()->param.setString("statis prepared filename", AString(mUrl));
}

void CQueueSourcer::SetErrorStatistic(const char* name, int32_t value) {
  mpConfig->GetStatisticsMessages()->GetErrorReport()->param.setInt32(name, value);
}

// All three questions are answered in "width" and "height", so a ratio comes back as its two
// terms. Nothing means that another method may answer; ME_NOT_EXIST means that the question
// belongs here but there is no video track. If several are asked at once, the resolution wins.
std::optional<int32_t> CQueueSourcer::AnswerFromCodec(AMessage* query) {
  const bool size = Asks(*query, "resolution");
  const bool display = Asks(*query, "display aspect ratio");
  if (!size && !display && !Asks(*query, "sample aspect ratio")) return std::nullopt;
  const VideoTrackInfo* const video = GetCurVideoInfo();
  if (!video) return ME_NOT_EXIST;

  const VideoCodecInfo& codec = video->codec;
  ZudRational answer = size ? ZudRational{codec.width, codec.height} : codec.sampleAspectRatio;
  if (display && !size) {
    // The display ratio is the picture's size times the ratio of its samples: 1440x1080 with
    // samples of 4:3 gives 5760:3240, reduced to 16:9. The products are formed in 64 bits because
    // two 32-bit factors could overflow.
    av_reduce(&answer.num, &answer.den, int64_t{codec.width} * answer.num,
              int64_t{codec.height} * answer.den, kMebi);
  }
  // A quarter turn, 90 or 270 degrees in either direction, exchanges the sides, so 16:9 becomes
  // 9:16. This applies to all three answers.
  if (codec.rotation % 180 != 0) std::swap(answer.num, answer.den);
  query->setInt32("width", answer.num);
  query->setInt32("height", answer.den);
  return ME_OK;
}

// Answers the first name that matches and ignores further ones in the same query. The counters go
// on changing while this runs, so a divisor is copied once, and the test against zero and the
// division see the same value.
std::optional<int32_t> CQueueSourcer::AnswerFromCounts(AMessage* query) const {
  const int64_t duration = mVideoDuration;
  const int64_t consumed = mConsumedBytes;
  if (Asks(*query, "current sourcer pts")) {
    query->setInt64("current sourcer pts", 0);
  } else if (Asks(*query, "variant bit rate")) {
    // Neither sourcer lists variants: the extractor chooses among them by itself.
    ZudLogPrint(LOG_WARNING, mTag, "Sourcer Qurey info for variant bitrate, invalid target:%d.",
                Int32Or(*query, "variant bit rate"));
    query->setInt64("current bit rate", -1);
  } else if (Asks(*query, "video frame rate")) {
    // The duration is in milliseconds: 50 frames in 2000 ms are 25 frames per second. Before there
    // is a duration the answer is 15.
    query->setDouble("video frame rate", duration > 0 ? mVideoFrames * 1000.0 / duration : 15);
  } else if (Asks(*query, "video key frame size")) {
    const int64_t keyFrames = mKeyFrames;
    query->setInt64("video key frame size", keyFrames > 0 ? mKeyFrameBytes / keyFrames : kMebi);
  } else if (Asks(*query, "avg video bitrate")) {
    // Bytes * 8000 / milliseconds gives bits per second, and the last division makes kilobits of
    // them: 2,500,000 bytes in 10,000 ms are 2000. Without a duration it is -1.
    const int64_t bitrate = duration > 0 ? consumed * 8000 / duration / 1000 : -1;
    ZudLogPrint(LOG_DEBUG, mTag,
                "mVideoFrameDuration:%ld, mVideoFrameSize:%ld, mConsumedDataSize:%ld, bitrate:%ld",
                duration, mVideoBytes.load(), consumed, bitrate);
    query->setInt64("avg video bitrate", bitrate);
  } else if (Asks(*query, "source consumed size")) {
    ZudLogPrint(LOG_DEBUG, mTag, "sourcer consumed size: %ld, videoDuraion: %ld", consumed,
                duration);
    query->setInt64("source consumed size", consumed);
    query->setInt64("play duration", duration);
  } else if (!Asks(*query, "subtitle track index")) {
    // A query for the subtitle track index does not come in here: it gets ME_OK with nothing
    // written.
    return std::nullopt;
  }
  return ME_OK;
}

// Each name is paired with the text that is written when there is no data source. With a source,
// the source fills in the query and its result is passed on, failures included.
std::optional<int32_t> CQueueSourcer::AnswerFromDataSource(AMessage* query) const {
  for (const auto& [name, none] :
       {std::pair{"current netsource url", ""}, {"current url response header", "null"}}) {
    if (!Asks(*query, name)) continue;
    if (mpDataSource) return mpDataSource->getInfo(query);
    query->setString(name, none);
    // The placeholder has been written all the same, so the caller finds the item in spite of this
    // result.
    return ME_NOT_EXIST;
  }
  return std::nullopt;
}

// The last item is not part of the given times: it is a wall clock moment, and 0 until the first
// frame time has been set.
void CQueueSourcer::AnswerStageTimes(const StartPlayTimes& times, AMessage* query) const {
  query->setInt64("prepare stage ffmpeg open", times.ffmpegOpen);
  query->setInt64("prepare stage avio open", times.avioOpen);
  query->setInt64("prepare stage probe", times.probe);
  query->setInt64("prepare stage read header", times.readHeader);
  query->setInt64("prepare stage find stream info", times.findStreamInfo);
  query->setInt64("read first frame time", mFirstFrameTime);
}
