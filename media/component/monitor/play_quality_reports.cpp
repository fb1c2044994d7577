// How a period is classed, and what is told about it.

#include <algorithm>

#include "common/osal/saturated.h"
#include "common/osal/zud_log.h"
#include "media/component/monitor/play_quality.h"

namespace {
constexpr const char* kTag = kMonitorTag;
}  // namespace

// Judges the playback once per period and opens the next one. Until the interval has passed it
// returns nothing and changes nothing. The baseline moves before the verdict, so a bad second is
// weighed in one period alone, whether or not it led to a finding.
std::optional<PlayQuality::Finding> PlayQuality::analyzePlayInfo(int64_t now) {
  if (now - mPeriodStart < mSettings.mCyclicityEventCheckInterval) return std::nullopt;
  const Counters period = mCurrent - mAtPeriodStart;
  mAtPeriodStart = mCurrent;
  mPeriodStart = now;
  // Rates and limits take mCheckTimeS as the length of the period, not the time that really
  // passed, so that setting and the interval above must describe the same span: 5 seconds go with
  // 5000 ms.
  mPeriodRates = Rates::Of(period, mSettings.mCheckTimeS);
  ZudLogPrint(LOG_VERBOSE, kTag,
              "CManagerDaduzarur::analyzePlayInfo, avgVDRate(%.2f), avgVRRate(%.2f), "
              "avgADRate(%.2f), avgARRate(%.2f)!",
              mPeriodRates.mAvgVDRate, mPeriodRates.mAvgVRRate, mPeriodRates.mAvgADRate,
              mPeriodRates.mAvgARRate);

  // All three are counted, and the first is reported.
  const auto video = AnalyzeVideo(period);
  // Video goes first because its verdict is needed here: when it has counted the period as both
  // stopped, the audio side must not count it again.
  const auto audio = AnalyzeAudio(period, video && video->event == MONITOR_BOTH_STOPPED);
  const auto sync = AnalyzeSync(period);
  if (video) return video;
  return audio ? audio : sync;
}

// Decides from the bad seconds whether the period is worth a finding, and from the pictures shown
// how bad it was. It adds to mImpairments as it goes, so a second call for the same period would
// count it twice.
std::optional<PlayQuality::Finding> PlayQuality::AnalyzeVideo(const Counters& period) {
  const int32_t exceptions = period.videoDecodeDrop + period.videoRenderDrop;
  if (exceptions < mSettings.mExceptionTolerance) return std::nullopt;

  const int64_t seconds = mSettings.mCheckTimeS;
  const int32_t shown = period.videoRendered;
  // On a tie the renderer is blamed. At 25 pictures a second over 5 seconds 125 are due, so 40
  // shown give 85 dropped. The variable seconds is 64 bits wide, which keeps the product from
  // overflowing before Saturated narrows it.
  Finding finding{.event = MONITOR_VIDEO_IMPAIRED,
                  .error = period.videoDecodeDrop > period.videoRenderDrop
                               ? MONITOR_ERROR_VIDEO_DECODE
                               : MONITOR_ERROR_VIDEO_RENDER,
                  .dropFrames = Saturated(mVideoFrameRate * seconds - shown)};
  const char* verdict = "shouldnt come here";
  if (shown <= mSettings.mVideoStopTolerance) {
    verdict = "render stop";
    const bool heard = period.audioRendered > mSettings.mAudioStopTolerance;
    finding.event = heard ? MONITOR_VIDEO_STOPPED : MONITOR_BOTH_STOPPED;
    ++(heard ? mImpairments.videoNoAudioYes : mImpairments.videoNoAudioNo);
  } else if (shown <= mSettings.mVideoFrameTolerance * seconds) {
    verdict = "render impairment";
    ++mImpairments.videoStuck;
  }
  ZudLogReport(LOG_ALWAYS, kTag,
               "CManagerDaduzarur::analyzePlayInfo video %s, vrInput(%d), durationS(%ld)!", verdict,
               shown, seconds);
  ZudLogReport(LOG_ALWAYS, kTag,
               "CManagerDaduzarur::analyzePlayInfo video render exception happened, drops(%d), "
               "videoExceptions(%d)!",
               finding.dropFrames, exceptions);
  return finding;
}

std::optional<PlayQuality::Finding> PlayQuality::AnalyzeAudio(const Counters& period,
                                                              bool bothStoppedCounted) {
  if (period.audioDecodeDrop + period.audioRenderDrop < mSettings.mExceptionTolerance)
    return std::nullopt;

  const int64_t seconds = mSettings.mCheckTimeS;
  const int64_t heard = period.audioRendered;
  const int64_t frame = mSamplesPerFrame;
  Finding finding{.event = MONITOR_AUDIO_IMPAIRED,
                  .error = period.audioDecodeDrop > period.audioRenderDrop
                               ? MONITOR_ERROR_AUDIO_DECODE
                               : MONITOR_ERROR_AUDIO_RENDER,
                  .dropFrames = Saturated(mAudioRenderRate * seconds - heard)};
  // The impairment limit below is the output rate less some frames for each second: at 44100
  // samples, with 1024 in a frame and a tolerance of 2 frames, that is 42052 a second, or 210260
  // in 5 seconds.
  const char* verdict = "shouldnt come here";
  if (heard <= mSettings.mAudioStopTolerance * frame) {
    verdict = "render stop";
    const bool shown = period.videoRendered > mSettings.mVideoStopTolerance;
    finding.event = shown ? MONITOR_AUDIO_STOPPED : MONITOR_BOTH_STOPPED;
    if (shown) ++mImpairments.videoYesAudioNo;
    // The flag is false here when the video side had too few bad seconds for a finding of its own;
    // the period is then counted on this side.
    if (!shown && !bothStoppedCounted) ++mImpairments.videoNoAudioNo;
  } else if (heard <= (mAudioRenderRate - frame * mSettings.mAudioFrameTolerance) * seconds) {
    verdict = "render impairment";
    ++mImpairments.audioStuck;
  }
  ZudLogReport(LOG_ALWAYS, kTag,
               "CManagerDaduzarur::analyzePlayInfo audio %s, arInput(%ld), durationS(%ld)!",
               verdict, heard, seconds);
  ZudLogReport(LOG_ALWAYS, kTag,
               "CManagerDaduzarur::analyzePlayInfo audio render exception happened, count(%d)!",
               finding.dropFrames);
  return finding;
}

std::optional<PlayQuality::Finding> PlayQuality::AnalyzeSync(const Counters& period) {
  if (period.unsyncEvents < mSettings.mExceptionTolerance) return std::nullopt;
  ++mImpairments.avUnsync;
  ZudLogReport(LOG_ALWAYS, kTag,
               "CManagerDaduzarur::analyzePlayInfo playback av unsync happened, count(%d)!",
               period.unsyncEvents);
  return Finding{.event = MONITOR_AV_UNSYNC,
                 .error = MONITOR_ERROR_AV_UNSYNC,
                 .unsyncCount = period.unsyncEvents};
}

// Holds reports back before the first start, past the limit, and for a while after a start or a
// resume. The times are compared strictly, so a reading exactly at the tolerance is still too
// early.
bool PlayQuality::CanReport(int64_t now) const {
  if (mFirstStartTime == kNever) return false;
  if (mReportIndex > mSettings.mMaxReportTolerance) {
    ZudLogPrint(LOG_ERROR, kTag, "CManagerDaduzarur:reached max report limit, current(%d), max(%d)",
                mReportIndex, mSettings.mMaxReportTolerance);
    return false;
  }
  if (now - mFirstStartTime <= mSettings.mMinStartToleranceMs) {
    ZudLogPrint(LOG_ERROR, kTag, "CManagerDaduzarur:cant report while just start");
    return false;
  }
  // Without a pause the first start alone counts; after one, the resume has to be old enough too.
  if (mPauseTime == kNever) return true;
  if (mResumeTime == kNever) {
    ZudLogPrint(LOG_ERROR, kTag, "CManagerDaduzarur:cant report while pause");
    return false;
  }
  return now - mResumeTime > mSettings.mMinStartToleranceMs;
}

std::optional<SMsg> PlayQuality::ReportEvent(const Finding& finding, int64_t now, bool forced) {
  // Findings that are held back use up an index as well, so the first report sent may carry 2, and
  // they count towards the limit in CanReport.
  ++mReportIndex;
  if (!CanReport(now) && !forced) return std::nullopt;
  SMsg report(MSG_PLAYER_MONITOR);
  AMessage& info = report.param;
  info.setInt32("player_monitor_msg_report_index", mReportIndex);
  info.setInt32("player_monitor_msg_event_type", finding.event);
  info.setInt32("player_monitor_msg_error_code", finding.error);
  info.setInt32("player_monitor_msg_current_drop_frames", finding.dropFrames);
  info.setInt32("player_monitor_msg_current_unsync_count", finding.unsyncCount);
  AddPlayback(info);
  AddTotals(info);
  // These rates are those of the period just closed, while the totals above cover the whole
  // playback.
  AddRates(info, mPeriodRates);
  return report;
}

// Fills the caller's message with averages from mRates and the counts of bad periods, and leaves
// the report index alone.
void PlayQuality::GetMonitorInfo(AMessage& info) const {
  info.setInt32("player_monitor_msg_event_type", MONITOR_SNAPSHOT);
  AddPlayback(info);
  // Here this item is the number of periods out of step; in a report the same name carries the
  // seconds out of step within one period.
  info.setInt32("player_monitor_msg_current_unsync_count", mImpairments.avUnsync);
  AddTotals(info);
  info.setInt32("player_monitor_msg_total_video_stuck", mImpairments.videoStuck);
  info.setInt32("player_monitor_msg_total_audio_stuck", mImpairments.audioStuck);
  info.setInt32("player_monitor_msg_total_videoy_audion", mImpairments.videoYesAudioNo);
  info.setInt32("player_monitor_msg_total_videon_audion", mImpairments.videoNoAudioNo);
  info.setInt32("player_monitor_msg_total_videon_audioy", mImpairments.videoNoAudioYes);
  info.setInt32("player_monitor_msg_total_black_screen", mImpairments.blackScreen);
  info.setInt32("player_monitor_msg_total_green_screen", mImpairments.greenScreen);
  info.setInt32("player_monitor_msg_total_blurred_screen", mImpairments.blurredScreen);
  AddRates(info, mRates);
}

void PlayQuality::AddPlayback(AMessage& info) const {
  info.setInt32("player_monitor_msg_is_265", mbHevc);
  info.setInt32("player_monitor_msg_is_hw", mHardware);
  info.setInt32("player_monitor_msg_play_time", mPlayTime);
}

// The drop items carry bad seconds, not pictures or samples lost; a report gives those as its
// current drop frames.
void PlayQuality::AddTotals(AMessage& info) const {
  info.setInt32("player_monitor_msg_total_video_decode_drop", mCurrent.videoDecodeDrop);
  info.setInt32("player_monitor_msg_total_video_render_drop", mCurrent.videoRenderDrop);
  info.setInt32("player_monitor_msg_total_audio_decode_drop", mCurrent.audioDecodeDrop);
  info.setInt32("player_monitor_msg_total_audio_render_drop", mCurrent.audioRenderDrop);
  info.setInt32("player_monitor_msg_total_audio_decode_input", mCurrent.audioDecode.input);
  info.setInt32("player_monitor_msg_total_audio_decode_output", mCurrent.audioDecode.output);
  info.setInt32("player_monitor_msg_total_video_decode_input", mCurrent.videoDecode.input);
  info.setInt32("player_monitor_msg_total_video_decode_output", mCurrent.videoDecode.output);
}

void PlayQuality::AddRates(AMessage& info, const Rates& rates) const {
  info.setInt32("player_monitor_msg_frame_rate", mVideoFrameRate);
  info.setInt32("player_monitor_msg_sample_rate", mAudioSrcSampleRate);
  info.setFloat("player_monitor_msg_avg_video_decode_rate", rates.mAvgVDRate);
  info.setFloat("player_monitor_msg_avg_video_render_rate", rates.mAvgVRRate);
  info.setFloat("player_monitor_msg_avg_audio_decode_rate", rates.mAvgADRate);
  info.setFloat("player_monitor_msg_avg_audio_render_rate", rates.mAvgARRate);
  // Not part of the rates passed in, so it is the same value whether a report or a snapshot is
  // being filled.
  info.setFloat("player_monitor_msg_avg_video_render_cost", mAvgVideoRenderCost);
}
