// The records from which the quality of a playback is judged.

#include "common/osal/clock_time.h"
#include "player/corvaplayer/instance/messages/engine_message.h"

using namespace corvaplayer;

namespace {
constexpr int32_t kExtraStopInfo = 409;
constexpr int32_t kExtraBitrate = 410;
constexpr int32_t kExtraAvSync = 416;
}  // namespace

void EngineMessage::onPreparedStatistics() {
  static constexpr struct {
    const char* item;
    int32_t extra;  // 0: not reported
    const char* logText;
  } kTexts[] = {
      {"static prepared invalid", 405, "Prepared Info, Unsupport(%s)"},
      {"static prepared video dec type", 406, "Prepared Info, Video codec type(%s)"},
      {"statis audio track info", 0, "Prepared Info, Audio Track(%s)"},
      {"statis video track info", 415, "Prepared Info, Video Track(%s)"},
  };
  log().verbose("ZudFramework MSG_STATISTICS_PREPARED.");
  for (const auto& [item, extra, logText] : kTexts) {
    if (FindString(mItems, item).value_or("").empty()) continue;
    beginRecord(kReportPrepared, extra);
    logValues(logText, write({CountedText(item)}));
    if (extra != 0) {
      report(kReportPrepared, extra);
    } else {
      mInstance.getCurAudioTrackInfo();
    }
  }
}

void EngineMessage::onStopStatistics() {
  beginRecord(kReportStopped, kExtraStopInfo);
  logValues("MSG_STATISTICS_STOPED, %s", write({CountedText("statis stop info")}));
  report(kReportStopped);
}

void EngineMessage::onBitrate() {
  if (const auto rate = FindInt64(mItems, "current bit rate"))
    log().verbose("MSG_MEDIA_CURRENT_BITRATE bitrate %ld kbs", *rate);
  if (const auto target = FindInt32(mItems, "current target"))
    log().verbose("MSG_MEDIA_CURRENT_BITRATE target %d", *target);
  beginRecord(kReportBitrate, kExtraBitrate);
  logValues("ZudFramwork report current bitrate:(%ld)", write({I64("current bit rate")}));
  report(kReportBitrate, kExtraBitrate);
}

void EngineMessage::onBitrateSwitch() {
  write({I32("switch_success"), I32("current_download_chunk_id")});
  mParcel.writeInt32(mInstance.mCurrentSliceIndex);
  write({I32("gear_before_switch"), I32("gear_after_switch"), I32("current_chunk_speed"),
         I32("current_chunk_avg_speed"), I32("current_chunk_variance"),
         I32("current_speed_shake_level"), I32("current_buffer_in_ms"),
         I32("safehold_buffer_in_ms"), I32("predict_chunk_bitrate"), I32("predict_chunk_speed")});

  const int64_t pausedAt = mInstance.mPauseStartTime;
  const int64_t soughtAt = mInstance.mLastSeekTime;
  const auto secondsSince = [now = pausedAt != 0 ? pausedAt : WallMs()](int64_t mark) {
    return static_cast<int32_t>((now - mark) / 1000);
  };
  mParcel.writeInt32(secondsSince(mInstance.mFirstStartTime + mInstance.mPausedTotal));
  mParcel.writeInt32(soughtAt > 0 ? secondsSince(soughtAt + mInstance.mPausedSinceSeek) : -1);

  write({I32("abrDownLoadM3u8Time"), F32("abrGearSwitchUpFactor"), F32("abrGearSwitchDwonFactor"),
         I32("abrGearImpairmentCount"), I32("maxBufferInMs"), I32("minBufferInMs"),
         I32("abrSwitchID"), I32("abrSwitchMethod"), I64("abrDurationFromStart"),
         I32("abrTimeoutIndex"), I32("abrTimeoutCount"), I64("abrTimeoutDurationFromStart"),
         I32("abrTimeoutCurrentSetting"), I32("abrChangeGearNumber"),
         I32("abrChangeGearOnSeekNumber"), I32("abr_scheme")});
  report(TYPE_MSG_ABR_SWITCH_INFO);
  ++mInstance.mAbrSwitchCount;
}

void EngineMessage::onMonitor() {
  const std::string prefix = "player_monitor_msg_";
  for (const char* name :
       {"report_index", "event_type", "error_code", "current_drop_frames", "current_unsync_count",
        "is_265", "is_hw", "play_time", "total_video_decode_drop", "total_video_render_drop",
        "total_audio_decode_drop", "total_audio_render_drop", "total_audio_decode_input",
        "total_audio_decode_output", "total_video_decode_input", "total_video_decode_output",
        "frame_rate", "sample_rate"})
    write({I32((prefix + name).c_str())});
  for (const char* name :
       {"avg_video_decode_rate", "avg_video_render_rate", "avg_audio_decode_rate",
        "avg_audio_render_rate", "avg_video_render_cost"})
    write({F32((prefix + name).c_str())});
  report(kReportMonitor, kReportMonitor);
}

void EngineMessage::onAvSync() {
  const int32_t type = int32("av_sync_info_type");
  std::string text = type == 1 ? "AVDetect abnormal" : "AVDetect error:" + std::to_string(type);
  const char* separator = " (";
  for (const char* name : {"count0", "count1", "count2", "count3", "count4", "dropratio"})
    text += std::exchange(separator, "-") + std::to_string(static_cast<uint32_t>(int32(name)));
  text += ")";
  if (const int64_t position = FindInt64(mItems, "av_sync_result").value_or(-1); position != -1)
    text += " Seek to positon:" + std::to_string(position);
  log().verbose("MSG_AVSYNC_DETECT, info type:%d, str:%s", type, text.c_str());
  beginRecord(kReportAvSync, kExtraAvSync);
  WriteCountedText(text, mParcel);
  report(kReportAvSync, kExtraAvSync);
}

void EngineMessage::onMultiDownloadSwitch() {
  write({I32("switch type"), I32("average bufferWater"), I32("average speed"),
         I32("reference bufferWater"), I32("reference speed"), I64("switch time")});
  reportInfo(MEDIA_INFO_TASK_CHANGE);
}

void EngineMessage::onBufferAdaptation() {
  write({I32("beforeTargetBuffer"), I32("afterTargetBuffer"), I32("currentBuffer"),
         I32("currentBitrate"), I64("playDuration")});
  report(TYPE_MSG_BUFFER_ADAPT_INFO);
}
