// The records from which the quality of a playback is judged.

#include "common/osal/clock_time.h"
#include "player/corvaplayer/instance/messages/engine_message.h"

using namespace corvaplayer;

// Turns engine messages about prepared media, bitrate, stream switches and audio/video sync into
// reports and log lines. The handlers work on mItems: most look items up there, while the one for
// stream switches adds its own before it reports. That handler takes its figures from the
// instance's start, pause and seek times, and counts the switch afterwards. The sync handler fills
// mParcel itself and then sends it.
void EngineMessage::onPreparedStatistics() {
  static constexpr struct {
    const char* item;
    int32_t extra;  // 0: not reported
    const char* logText;
  } kTexts[] = {
      {"static prepared invalid", kPreparedInvalid, "Prepared Info, Unsupport(%s)"},
      {"static prepared video dec type", kPreparedDecoder, "Prepared Info, Video codec type(%s)"},
      {"statis audio track info", 0, "Prepared Info, Audio Track(%s)"},
      {"statis video track info", kPreparedVideoTrack, "Prepared Info, Video Track(%s)"},
  };
  log().verbose("ZudFramework MSG_STATISTICS_PREPARED.");
  for (const auto& [item, extra, logText] : kTexts) {
    const std::string text = FindString(mItems, item).value_or("");
    if (text.empty()) continue;
    // One message may carry several of these texts, so each one starts with an empty parcel.
    mParcel.clear();
    if (extra != 0) {
      report(kReportPrepared, extra, logText);
    } else {
      logValues(logText, {text});
      mInstance.getCurAudioTrackInfo();
    }
  }
}

void EngineMessage::onBitrate() {
  if (const auto rate = FindInt64(mItems, "current bit rate"))
    log().verbose("MSG_MEDIA_CURRENT_BITRATE bitrate %ld kbs", *rate);
  if (const auto target = FindInt32(mItems, "current target"))
    log().verbose("MSG_MEDIA_CURRENT_BITRATE target %d", *target);
  // The report is made even when neither item was there to be logged.
  report(kReportBitrate, kCurrentBitrate, "ZudFramwork report current bitrate:(%ld)");
}

void EngineMessage::onBitrateSwitch() {
  const int64_t pausedAt = mInstance.mPauseStartTime;
  const int64_t soughtAt = mInstance.mLastSeekTime;
  // During a pause the clock stands at the start of that pause; the time already spent in pauses
  // is added to the mark instead. A first start at 10000, 3000 ms of pauses and a clock at 25500
  // give 12500 / 1000, so 12 whole seconds.
  const auto secondsSince = [now = pausedAt != 0 ? pausedAt : WallMs()](int64_t mark) {
    return static_cast<int32_t>((now - mark) / 1000);
  };
  mItems.setInt32("current slice index", mInstance.mCurrentSliceIndex);
  mItems.setInt32("seconds played",
                  secondsSince(mInstance.mFirstStartTime + mInstance.mPausedTotal));
  if (soughtAt > 0)
    mItems.setInt32("seconds since seek", secondsSince(soughtAt + mInstance.mPausedSinceSeek));
  report(TYPE_MSG_ABR_SWITCH_INFO);
  ++mInstance.mAbrSwitchCount;
}

void EngineMessage::onAvSync() {
  const int32_t type = int32("av_sync_info_type");
  std::string text = type == 1 ? "AVDetect abnormal" : "AVDetect error:" + std::to_string(type);
  const char* separator = " (";
  // The exchange yields the opening bracket once and a dash from then on, as in "AVDetect abnormal
  // (3-0-0-0-0-7)". The cast prints a negative count as a large unsigned number.
  for (const char* name : {"count0", "count1", "count2", "count3", "count4", "dropratio"})
    text += std::exchange(separator, "-") + std::to_string(static_cast<uint32_t>(int32(name)));
  text += ")";
  // A position of -1 counts as missing and adds no text.
  if (const int64_t position = FindInt64(mItems, "av_sync_result").value_or(-1); position != -1)
    text += " Seek to positon:" + std::to_string(position);
  log().verbose("MSG_AVSYNC_DETECT, info type:%d, str:%s", type, text.c_str());
  // Listeners hear only that it came.
  mParcel.writeInt32(kReportAvSync);
  mParcel.writeInt32(kAvSyncInfo);
  WriteCountedText(text, mParcel);
  send(kReportAvSync, kAvSyncInfo);
}
