/*
 * Judges playback from running totals that the modules report, treating each Check as one second.
 * A total minus the one before gives the count for that second, which is held against a tolerance.
 * When too little comes out, the decoder's count of the same second decides whether decoder or
 * output gets the blame. The drops and unsync events add up in mCurrent, from which the average
 * rates are worked out, and the analysis at the end of Check may turn them into a report.
 */
#include "media/component/monitor/play_quality.h"

#include <algorithm>

#include "common/osal/zud_log.h"
#include "media/rezav/utils/codec_tables.h"

namespace {
constexpr const char* kTag = kMonitorTag;
constexpr int32_t kOutputSampleRate = 44100;
constexpr int64_t kUsualSamplesPerFrame = 1024;
constexpr int32_t kFrameRateSlack = 3;      // a film may miss that many pictures in any second
constexpr int32_t kFirstSecondFrames = 25;  // what was shown before them does not count
}  // namespace

PlayQuality::Counters PlayQuality::Counters::operator-(const Counters& earlier) const {
  // Of the decoders only the output is subtracted; their other counts keep the defaults in the
  // result.
  return {.videoDecodeDrop = videoDecodeDrop - earlier.videoDecodeDrop,
          .videoRenderDrop = videoRenderDrop - earlier.videoRenderDrop,
          .audioDecodeDrop = audioDecodeDrop - earlier.audioDecodeDrop,
          .audioRenderDrop = audioRenderDrop - earlier.audioRenderDrop,
          .videoDecode = {.output = videoDecode.output - earlier.videoDecode.output},
          .audioDecode = {.output = audioDecode.output - earlier.audioDecode.output},
          .videoRendered = videoRendered - earlier.videoRendered,
          .audioRendered = audioRendered - earlier.audioRendered,
          .unsyncEvents = unsyncEvents - earlier.unsyncEvents};
}

PlayQuality::Rates PlayQuality::Rates::Of(const Counters& counted, int32_t seconds) {
  // At least one second, so the division is by no less than 1: 50 pictures in 2 seconds give 25.0.
  const auto rate = [time = static_cast<float>(std::max(seconds, 1))](int64_t count) {
    return static_cast<float>(count) / time;
  };
  return {rate(counted.videoDecode.output), rate(counted.videoRendered),
          rate(counted.audioDecode.output), rate(counted.audioRendered)};
}

void PlayQuality::SetAudioCodecInfo(const AudioCodecInfo& audio) {
  mAudioSrcSampleRate = audio.sampleRate;
  // Output is judged at this fixed rate whatever the source has; the source's rate serves for the
  // decoder's frame rate.
  mAudioRenderRate = kOutputSampleRate;
  ZudLogReport(LOG_ALWAYS, kTag,
               "CManagerDaduzarur::SetAudioCodecInfo. codec:%d, samplerate:(%d), format(%d)",
               audio.codecType, audio.sampleRate, audio.sampleFormat);
}

void PlayQuality::SetVideoCodecInfo(const VideoCodecInfo& video) {
  // An unknown rate takes the tolerance below 0, where no count of pictures is too low.
  const ZudRational rate = video.frameRate;
  // Whole pictures per second, rounded down: 30000/1001 gives 29. The test on the denominator also
  // keeps the division from failing.
  mVideoFrameRate = rate.num > 0 && rate.den > 0 ? rate.num / rate.den : 0;
  mbHevc = video.codecType == ETYPE_VIDEO_CODEC_H265;
  int32_t& tolerance = mSettings.mVideoFrameTolerance;
  // The tolerance is lowered here, not raised. With 10 set, a film of 24 pictures keeps it, as 24
  // - 3 is 21, while one of 12 brings it down to 9.
  if (mVideoFrameRate - kFrameRateSlack < tolerance) {
    tolerance = mVideoFrameRate - kFrameRateSlack;
    ZudLogReport(LOG_ALWAYS, kTag,
                 "CManagerDaduzarur::change mVideoFrameTolerance to:%d, mVideoFrameRate(%d)",
                 tolerance, mVideoFrameRate);
  }
  ZudLogReport(LOG_ALWAYS, kTag,
               "CManagerDaduzarur::SetVideoCodecInfo. codec:%d, resolution:(%d,%d), "
               "framerate(%d,%d)， mVideoFrameTolerance(%d)",
               video.codecType, video.width, video.height, rate.num, rate.den, tolerance);
}

void PlayQuality::Start(int64_t now) {
  mPeriodStart = now;
  // Later starts begin a new period but leave the time of the first.
  if (mFirstStartTime == kNever) mFirstStartTime = now;
}

void PlayQuality::Pause(int64_t now) {
  mPauseTime = now;
  // Shows that no resume has followed this pause yet.
  mResumeTime = kNever;
}

void PlayQuality::Resume(int64_t now) {
  mResumeTime = now;
  // A new period, so that the time spent paused is not part of it.
  mPeriodStart = now;
}

std::optional<SMsg> PlayQuality::Check(const PlayReadings& readings, int64_t now) {
  mHardware = readings.hardware;
  // The decoders first: whether they kept up decides who is to blame for too little output.
  if (readings.videoDecoder) checkVideoDecoderFPS(*readings.videoDecoder);
  // Called even without decoder counts, because it also learns the samples per frame. The other
  // checks are skipped when their reading is absent, and their totals stay as they were.
  checkAudioDecoderFPS(readings);
  if (readings.audioOutput) checkAudioRenderFPS(*readings.audioOutput);
  if (readings.videoOutput) checkVideoRenderFPS(*readings.videoOutput);
  if (readings.unsyncCount) checkAVSync(*readings.unsyncCount);
  // Has to follow the checks: it raises mPlayTime, which checkVideoRenderFPS reads to recognise
  // the first second, and it uses the totals they have just stored.
  checkAverageRate();
  const std::optional<Finding> finding = analyzePlayInfo(now);
  return finding ? ReportEvent(*finding, now) : std::nullopt;
}

void PlayQuality::checkVideoDecoderFPS(const DecoderCounts& counts) {
  ZudLogPrint(LOG_VERBOSE, kTag, "CManagerDaduzarur::checkVideoDecoderFPS, input:%d, output:%d",
              counts.input, counts.output);
  // Taken before the stored total is replaced: 130 now after 105 gives 25 pictures.
  // checkVideoRenderFPS uses this count later in the same Check.
  mVideoDecodeCount = counts.output - mCurrent.videoDecode.output;
  mCurrent.videoDecode = counts;
  if (mVideoDecodeCount > mSettings.mVideoFrameTolerance) return;
  ZudLogReport(LOG_ALWAYS, kTag,
               "CManagerDaduzarur::checkVideoDecoderFPS, low video decode fps happened, count(%d)!",
               mVideoDecodeCount);
}

void PlayQuality::checkAudioDecoderFPS(const PlayReadings& readings) {
  // Tried in each check until the samples per frame are known, then kept. 44100 samples a second
  // at 1024 per frame give 43 frames. Until then the decoder is not judged.
  if (mAudioFrameRate <= 0) {
    mSamplesPerFrame = readings.samplesPerFrame;
    if (mSamplesPerFrame > 0) mAudioFrameRate = mAudioSrcSampleRate / mSamplesPerFrame;
    ZudLogPrint(
        LOG_ALWAYS, kTag,
        "CManagerDaduzarur::get audio frame rate(%d), mAudioSrcSampleRate(%d), sampleNb(%d)!",
        mAudioFrameRate, mAudioSrcSampleRate, mSamplesPerFrame);
  }
  if (mAudioFrameRate <= 0 || !readings.audioDecoder) return;

  const DecoderCounts& counts = *readings.audioDecoder;
  ZudLogPrint(LOG_VERBOSE, kTag, "CManagerDaduzarur::checkAudioDecoderFPS, input:%d, output:%d",
              counts.input, counts.output);
  mAudioDecodeCount = counts.output - mCurrent.audioDecode.output;
  mCurrent.audioDecode = counts;
  // With 43 frames a second and a tolerance of 8, a count of 35 or less is low.
  if (mAudioDecodeCount > mAudioFrameRate - mSettings.mAudioFrameTolerance) return;
  ZudLogReport(LOG_ALWAYS, kTag,
               "CManagerDaduzarur::checkAudioDecoderFPS, low audio decode fps happened, count(%d)!",
               mAudioDecodeCount);
}

void PlayQuality::checkAudioRenderFPS(const HalParam& output) {
  ZudLogPrint(LOG_VERBOSE, kTag, "CManagerDaduzarur::checkAudioRenderFPS, current:%ld",
              output.renderedSamples);
  const int64_t samples = output.renderedSamples - mCurrent.audioRendered;
  mCurrent.audioRendered = output.renderedSamples;
  const int32_t tolerance = mSettings.mAudioFrameTolerance;
  // The tolerance is in frames and is converted to samples. At 44100 and 8 frames of 1024 the
  // limit is 35908, and a count equal to it is low.
  if (samples > mAudioRenderRate - tolerance * kUsualSamplesPerFrame) return;

  ZudLogReport(LOG_ALWAYS, kTag, "CManagerDaduzarur::checkAudioRenderFPS is low(%ld)!", samples);
  // The same limit as in checkAudioDecoderFPS: a decoder that delivered enough leaves the output
  // to blame.
  const bool decoderKeptUp = mAudioDecodeCount > mAudioFrameRate - tolerance;
  ++(decoderKeptUp ? mCurrent.audioRenderDrop : mCurrent.audioDecodeDrop);
}

void PlayQuality::checkVideoRenderFPS(const HalParam& output) {
  // In the first second at most 25 pictures count. If 40 were shown by then, the base becomes 15;
  // if 10 were shown, it stays 0 and all 10 count. Later totals are measured from this base.
  if (mPlayTime == 0) mVideoRenderBase = std::max(output.renderedFrames - kFirstSecondFrames, 0);
  mAvgVideoRenderCost = output.averageRenderCost;
  const int32_t rendered = output.renderedFrames - mVideoRenderBase;
  ZudLogPrint(LOG_VERBOSE, kTag,
              "CManagerDaduzarur::checkVideoRenderFPS, current frames:%d, avgCost(%.3f)", rendered,
              mAvgVideoRenderCost);
  const int32_t count = rendered - mCurrent.videoRendered;
  mCurrent.videoRendered = rendered;
  const int32_t tolerance = mSettings.mVideoFrameTolerance;
  // A count equal to the tolerance is already low, as in checkVideoDecoderFPS, so both sides are
  // judged alike.
  if (count > tolerance) return;

  ZudLogReport(LOG_ALWAYS, kTag,
               "CManagerDaduzarur::checkVideoRenderFPS is low(%d), mVideoFrameRate(%d), "
               "mVideoFrameTolerance(%d)!",
               count, mVideoFrameRate, tolerance);
  const bool decoderKeptUp = mVideoDecodeCount > tolerance;
  ++(decoderKeptUp ? mCurrent.videoRenderDrop : mCurrent.videoDecodeDrop);
}

void PlayQuality::checkAVSync(int32_t unsyncCount) {
  ZudLogPrint(LOG_VERBOSE, kTag, "CManagerDaduzarur::checkAVSync, unsync count:%d", unsyncCount);
  // The raw total has its own member, since mCurrent holds the number of bad seconds instead. From
  // 12 to 18 is 6, which at a tolerance of 5 makes one event, however far it is exceeded.
  const int32_t count = unsyncCount - mLastUnsyncCount;
  mLastUnsyncCount = unsyncCount;
  if (count < mSettings.mAVUnsyncTolerance) return;
  ZudLogReport(LOG_ALWAYS, kTag,
               "CManagerDaduzarur::checkAVSync, playback av unsync happened, count(%d)!", count);
  ++mCurrent.unsyncEvents;
}

void PlayQuality::checkAverageRate() {
  // Raised before use, so the first check divides by 1. The rates are averages over the checks
  // counted so far, not those of the last second.
  mRates = Rates::Of(mCurrent, ++mPlayTime);
  ZudLogPrint(LOG_VERBOSE, kTag,
              "CManagerDaduzarur::checkAverageRate, mAvgVDRate(%.2f), mAvgVRRate(%.2f), "
              "mAvgADRate(%.2f), mAvgARRate(%.2f)!",
              mRates.mAvgVDRate, mRates.mAvgVRRate, mRates.mAvgADRate, mRates.mAvgARRate);
}
