// Which message becomes what; and those of the prepare, the seeks and the first picture.

#include "player/corvaplayer/instance/messages/engine_message.h"

#include "common/osal/clock_time.h"
#include "common/osal/log_text.h"
#include "common/osal/saturated.h"
#include "player/corvaplayer/instance/log_fill.h"

using namespace corvaplayer;

namespace {
// From one mark to another; 0 when either was not set.
int64_t Between(int64_t from, int64_t to) { return from != 0 && to != 0 ? to - from : 0; }
}  // namespace

void ProcessZudMsg(void* instance, SMsg& message) {
  const PlayerLog log = EngineMessage::log();
  log.verbose("Process msg(%d) from fw", message.code);
  if (!instance) return log.traceError("DidOzeviz in ProcessZudMsg is null, fatel error.");
  EngineMessage(*static_cast<CorvaPlayerInterface*>(instance), message.param)
      .dispatch(message.code);
  log.verbose("Process msg(%d) from fw done.\n", message.code);
}

void EngineMessage::dispatch(int32_t code) {
  switch (code) {
    case MSG_SEEK_COMPLETE:
      return onSeekDone();
    case MSG_PLAYBACK_PREPARED:
      return onPrepared();
    case MSG_SUBTITLE_CONTEXT:
      return onSubtitle();
    case MSG_AVSYNC_DETECT:
      return onAvSync();
    case MSG_FIRST_FRAME:
      return onFirstFrame();
    case MSG_DATASOURCE_INFO:
      return onInfo();
    case MSG_DATASOURCE_STATE:
      return onSourceState();
    case MSG_DATASOURCE_UNDERFLOW:
      return onUnderflow();
    case MSG_DATASOURCE_BUFFERDONE:
      return onBufferDone();
    case MSG_HAL_FIRST_PTS_AFTER_SEEK:
      return onFirstPtsAfterSeek();
    case MSG_STATISTICS_PREPARED:
      return onPreparedStatistics();
    case MSG_STATISTICS_STOPED:
      return report(kReportStopped, 0, "MSG_STATISTICS_STOPED, %s");
    case MSG_STATISTICS_ERROR:
      return onError();
    case MSG_STATISTICS_NETWORK:
      return onNetwork();
    case MSG_MULTI_DOWNLOAD_SWITCH:
      return reportInfo(MEDIA_INFO_TASK_CHANGE);
    case MSG_MEDIA_SET_VIDEO_SIZE:
      return onVideoSize();
    case MSG_MEDIA_CURRENT_BITRATE:
      return onBitrate();
    case MSG_PLAYER_MONITOR:
      return report(kReportMonitor, kReportMonitor);
    case MSG_GEAR_SWITCH_REPORT:
      return onBitrateSwitch();
    case MSG_TARGET_BUFFER_CHANGED:
      return report(TYPE_MSG_BUFFER_ADAPT_INFO);
    case MSG_SLICE_BITRATE:
      takeValue(I32("bitrate"));
      return reportInfo(kInfoBitrate);
    case MSG_PLAYBACK_EOS:
      log().trace("ZudFramework reach playback eos!");
      return mInstance.notify(MEDIA_EVENT_PLAYBACK_COMPLETE);
    case MSG_BEGIN_PLAYBACK:
      mInstance.mbWaiPtsFlag = false;
      return log().verbose("ZudFramework first sync done.");
    case MSG_PLAYBACK_LOOP_COMPLETE:
      log().error("Zud MSG_PLAYBACK_LOOP_EOS!\n");
      mInstance.mLastHistoryPosition = 0;  // answered until the consumers know a time again
      return report(TYPE_MSG_PLAYBACK_LOOP_COMPLETE);
    case MSG_FRAME_NOTIFY:
      log().verbose("Interface MSG_FRAME_NOTIFY notify.");
      return report(kReportFrame);
    case MSG_HAL_FIRST_PACKET_AFTER_SEEK:
      if (const auto time = FindInt64(mItems, "first pkt time after seek"))
        report(kReportFirstPacketAfterSeek, static_cast<int32_t>(*time));
      return;
    case MSG_ENGINE_THREAD_EXIT:
      log().verbose("release,notify jni detach thread !\n");
      return mInstance.notify(MEDIA_EVENT_ENGINE_RELEASED);
    case MSG_FFMPEG_LOCK_FAILED:
      log().error("Zud MSG_FFMPEG_LOCK_FAILED!\n");
      return mInstance.notify(MEDIA_EVENT_ERROR, kErrorRestartService, -881);
    case MSG_ACODEC_ERROR:
      log().error("Zud MSG_ACODEC_ERROR!\n");
      return mInstance.notify(MEDIA_EVENT_ERROR, kErrorHardwareDecoder,
                              int32("hw decoder error type") == 1 ? -880 : -882);
    case MSG_FFMPEG_NOTICE:
    case MSG_STATISTICS_SUBTITLE:
    case MSG_ADDSUBTITLE_FAILED:
      return;
    default:
      if (ZudLogLevel() < LOG_VERBOSE) return;
      log().verbose("Discard no handled msg(%d) param dump:%s", code,
                    LogText(mItems.debugString()).c_str());
  }
}

void EngineMessage::send(int32_t what, int32_t extra) {
  mInstance.notify(MEDIA_EVENT_INFO_EXTEND, what, extra, &mParcel);
  mParcel.setDataPosition(mParcel.dataSize());  // the listener has read it; more may be appended
}

void EngineMessage::report(int32_t what, int32_t extra, const char* logText) {
  logValues(logText, write(MEDIA_EVENT_INFO_EXTEND, what, extra));
  send(what, extra);
}

bool EngineMessage::takeValue(const Item& item) {
  const auto number = FindInt32(mItems, item.name);
  const auto text = FindString(mItems, item.name);
  if (item.type == Item::kInt32 && number) mItems.setInt32("value", *number);
  if (item.type == Item::kText && text) mItems.setString("value", text->c_str());
  return item.type == Item::kText ? text.has_value() : number.has_value();
}

void EngineMessage::logValues(const char* format, const Values& values) {
  if (format && ZudLogLevel() >= LOG_VERBOSE)
    log().verbose("%s", FillLogText(format, values).c_str());
}

void EngineMessage::onPrepared() {
  log().trace("RezAV have prepared !\n");
  mInstance.mPreparedTime = WallMs();
  resetDecoderReleaseRule();
  mInstance.updateStartPosition();
  mInstance.updateDuration();
  mInstance.notify(MEDIA_EVENT_PREPARED);
}

void EngineMessage::onSubtitle() {
  for (const char* time : {"subtitle start time", "subtitle duration time"})
    mItems.setInt64(time, int32(time));
  write(MEDIA_EVENT_SUBTITLE_DATA);
  mInstance.notify(MEDIA_EVENT_SUBTITLE_DATA, 0, 0, &mParcel);
}

void EngineMessage::onVideoSize() {
  log().verbose("Notify App video size %d x %d", int32("width"), int32("height"));
  mInstance.notify(MEDIA_EVENT_SET_VIDEO_SIZE, int32("width"), int32("height"));
}

void EngineMessage::onSeekDone() {
  log().trace("RezAV have done seek !\n");
  const int64_t ticks = int64("position");
  log().verbose("ZudFramework have done seek ,mStartPosition:(%ld), seekPosition:(%ld)",
                mInstance.mStartPosition.load(), ticks);
  mItems.setInt64("seek response time",
                  Between(mInstance.mLastSeekTime, int64("response start time")));
  report(kReportSeek);
  mInstance.notify(MEDIA_EVENT_SEEK_COMPLETE,
                   Saturated(ticks / kTicksPerMs - mInstance.startOffset()));
}

void EngineMessage::onFirstFrame() {
  log().verbose("ZudFramework video first frame notify.");
  const int64_t prepared = mInstance.mPreparedTime;
  const int64_t read = int64("read first frame time");
  mItems.setInt64("prepared after", Between(mInstance.mPrepareAsyncCallTime, prepared));
  mItems.setInt64("first frame after", Between(mInstance.mFirstStartTime, WallMs()));
  mItems.setInt64("first frame read after", Between(prepared, read));
  mItems.setInt64("first frame decoded after", Between(read, int64("decode first frame time")));
  mItems.setInt32("first frame late", mInstance.isFirstFrameLate());
  report(TYPE_MSG_FIRST_FRAME_TIME, 0,
         "MSG_FIRST_FRAME, total:(prepare:%lld,firstFrame:%lld), "
         "prepare:(fetchM3U8Playlist[%lld,%lld], open:%lld[%lld,%lld,%lld], find:%lld, "
         "drive:%lld), firstFrame:(%lld,%lld)");
}

void EngineMessage::onFirstPtsAfterSeek() {
  log().trace("ZudFramework report got first pts after seek!");
  const auto time = FindInt64(mItems, "first pts after seek");
  if (time) log().trace("seek done, first pts is %ld ms", *time);
  // As a position: the time stamps of a transport stream begin anywhere.
  const int64_t position = std::max<int64_t>(time.value_or(0) - mInstance.startOffset(), 0);
  report(TYPE_MSG_FIRST_PTS_AFTER_SEEK, Saturated(position));
}
