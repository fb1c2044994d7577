// What is told of the download while the movie plays.

#include <utility>

#include "common/osal/saturated.h"
#include "media/libnetcache/tools/mv_codes.h"
#include "media/libnetcache/tools/mv_stat_info.h"
#include "player/session/controller/mirvo_player.h"

namespace MirvoPlayerNS {
namespace {

// Reports on the download and the buffer at fixed intervals while the player runs.
// startPeriodicReports arms one timer per report, and each timer's body re-arms itself as long as
// isRunning holds. Network samples are collected in mNetworkSamples and leave together in
// postHeartbeat once a minute's worth is there; the other bodies send what they read at once.
constexpr int64_t kSecondUs = 1'000'000;
constexpr int64_t kBufferStatePeriodUs = 30 * kSecondUs;
constexpr int64_t kHeartbeatPeriodUs = 60 * kSecondUs;
constexpr int kBytesPerKilobit = 125;

// Joins samples with an ampersand and puts none in front of the first: "1.50" and then "2.00" give
// "1.50&2.00".
void appendSample(std::string& list, const std::string& sample) {
  list += (list.empty() ? "" : "&") + sample;
}

}  // namespace

// May be called repeatedly: a timer that is already pending keeps its schedule, and only those
// that have stopped are started again.
void MirvoPlayer::startPeriodicReports() {
  const auto ensure = [this](SessionTimer& timer, int64_t delayUs, void (MirvoPlayer::*body)()) {
    // An interval of zero or less switches its report off, since the timer is not started at all.
    if (!timer.pending() && delayUs > 0) timer.start(delayUs, [this, body] { (this->*body)(); });
  };
  logDebug("start network state notify event");
  ensure(mNetworkStateNotifyEvent, mSettings.mSpeedSampleInterval,
         &MirvoPlayer::onNetworkStateNotifyEvent);
  if (mSettings.mEnableReportBufferState) {
    ensure(mBufferStateNotifyEvent, kBufferStatePeriodUs, &MirvoPlayer::onBufferStateNotifyEvent);
  }
  // The setting is in milliseconds and the timer takes microseconds. The 64-bit factor keeps long
  // intervals from overflowing: 3,000,000 ms would already exceed 32 bits.
  ensure(mPcdnHeartBeatEvent, mSettings.mPcdnHeartbeatInterval * int64_t{1000},
         &MirvoPlayer::onPcdnHeartBeatEvent);
  ensure(mBufferDebugInfoEvent, kSecondUs, &MirvoPlayer::onBufferDebugInfoNotifyEvent);
  // A failed advertisement has ended this one.
  if (isRunning())
    ensure(mNetworkSpeedUpdateEvent, kSecondUs, &MirvoPlayer::onNetworkSpeedUpdateEvent);
}

// Takes one sample of bytes and speed for the movie, and sends the heartbeat when enough have
// gathered. The heartbeat comes before the test of isRunning, so a full minute is still sent when
// the player has just stopped.
void MirvoPlayer::onNetworkStateNotifyEvent() {
  int32_t income = 0;
  CorvaPlayer::getNetCacheInfo(mMovieId, MV_PLAYER_PERIOD_BYTES, &income);
  // The download time is in microseconds.
  const double seconds =
      static_cast<double>(cacheBytes(mMovieId, MV_PLAYER_DOWNLOAD_TIME)) / kSecondUs;
  // Bytes per second become units of 1,024 bits per second: 1,024,000 bytes in 4 s give 256,000 x
  // 8 / 1,024 = 2,000. Without download time the speed is 0 instead of a division by zero.
  appendSample(mNetworkSamples.speeds, FixedText(seconds > 0 ? income / seconds * 8 / 1024 : 0, 2));
  appendSample(mNetworkSamples.incomes, reportValue(income));
  // Adds the configured interval, not the time that really passed. At 5 s per sample the twelfth
  // one reaches the 60 s of a heartbeat.
  mNetworkSamples.sampledUs += mSettings.mSpeedSampleInterval;
  logDebug(
      "MirvoPlayer::onNetworkStateNotifyEvent, income = %d, time = %0.2f, speed_str = %s, "
      "income_str = %s",
      income, seconds, mNetworkSamples.speeds.c_str(), mNetworkSamples.incomes.c_str());
  if (mNetworkSamples.sampledUs >= kHeartbeatPeriodUs) postHeartbeat();
  if (!isRunning())
    return logTagged("MirvoPlayer::onNetworkSpeedNotifyEvent state %d, exit", mState);
  mNetworkStateNotifyEvent.again(mSettings.mSpeedSampleInterval);
}

void MirvoPlayer::postHeartbeat() {
  // Takes the samples and leaves an empty set with its time at 0, so the next minute starts clean
  // and no sample is sent twice.
  const NetworkSamples samples = std::exchange(mNetworkSamples, {});
  MVDownloadStatInfo download;
  CorvaPlayer::getDownloadStatInfo(mCurPlayerId, download);
  ReportText report;
  report.add("netWorkIncome=", samples.incomes)
      .add("netWorkSpeed=", samples.speeds)
      .add("isRTMPE=", boolText(mMoviePlayItem.isRtmp()))
      .add("taskNum=", download.task_num)
      .add("isMdl=", download.multi_connection)
      .add("taskNumCfg=", ReportText::list()
                              .add("curTaskNum:", mSpeed.mCurTaskNum)
                              .add("multiTaskSession:", mSpeed.mTaskCfgSession)
                              .unclosed())
      .add("playerBufferSet=", mImpairInfo.bufferLevelsText())
      .add("playerHealthSet=", mImpairInfo.healthScoresText());
  post(MEDIA_INFO_PLAY_HEARTBEAT, -1, -1, report.str());
  // Has to follow the report, which takes its buffer levels and health scores from these samples.
  mImpairInfo.resetSamples();
  logInfo("playheartbeat:%s", report.str().c_str());
}

void MirvoPlayer::onBufferStateNotifyEvent() {
  logDebug("[Buffer State Notify] enter notify event");
  // Re-armed before the buffer is asked for, so a failed answer costs one report and not the ones
  // after it.
  if (isRunning()) mBufferStateNotifyEvent.again(kBufferStatePeriodUs);
  const auto buffer = bufferState();
  if (!buffer) return logDebug("[Buffer State Notify] corvaplayer getParameter failed");
  MVDownloadStatInfo download;
  // A failure here is only logged; the buffer figures are still worth sending.
  if (CorvaPlayer::getDownloadStatInfo(mMovieId, download) != 0)
    logDebug("[Buffer State Notify] get download speed failed");
  ReportText report;
  // The values under the InBytes keys are in thousands of bytes, and the speeds and the bitrate
  // are in kilobits per second.
  report.add("currentBufferInMs=", buffer->levelMs)
      .add("maxBufferInMs=", buffer->maxMs)
      .add("minBufferInMs=", buffer->minMs)
      .add("currentBufferInBytes=", buffer->bytes / 1000)
      .add("maxBufferInBytes=", buffer->maxBytes / 1000)
      .add("configSpeed=", buffer->speedLimit / kBytesPerKilobit)
      .add("actualSpeed=", static_cast<int64_t>(download.speed / kBytesPerKilobit))
      .add("currentBitrateInKbps=", buffer->bitrate / kBytesPerKilobit);
  logDebug("[Buffer State Notify] state set string: %s", report.str().c_str());
  post(MEDIA_INFO_BUFFER_STATE, -1, -1, report.str());
}

void MirvoPlayer::onPcdnHeartBeatEvent() {
  // Without a buffer answer, or for the kSchemeRawMaster scheme, the beat is left out but the
  // timer goes on.
  if (const auto buffer = bufferState(); buffer && mMoviePlayItem.scheme != kSchemeRawMaster) {
    // HLS asks for the download id by the movie's own address, other streams by the session's
    // mCdnUrlInfo. The bitrate below is widened to 64 bits before it is turned from bytes into
    // bits.
    const bool isHls = mMoviePlayItem.streamType == kStreamHls;
    const std::string beat =
        ReportText::list()
            .add("speed=", buffer->speedLimit / 1000)
            .add("bit=", buffer->bitrate * int64_t{8})
            .add("bf-sz=", buffer->bytes)
            .add("bf-du=", buffer->levelMs)
            .add("did=", pcdnQuery("down-id", isHls ? mMoviePlayItem.url : mReports.mCdnUrlInfo))
            .unclosed();
    logInfo("pcdn heartbeat info: %s", beat.c_str());
    pcdnCommand("beat", beat);
  }
  // The interval is looked at on every beat, so setting it to zero or less ends the beats while
  // the player runs.
  if (!isRunning() || mSettings.mPcdnHeartbeatInterval <= 0) {
    return logTagged("MirvoPlayer::onPcdnHeartBeatEvent exit, state %d", mState);
  }
  mPcdnHeartBeatEvent.again(mSettings.mPcdnHeartbeatInterval * int64_t{1000});
}

// Without a buffer answer the text is empty, and it is posted all the same.
void MirvoPlayer::onBufferDebugInfoNotifyEvent() {
  std::string text;
  if (const auto buffer = bufferState()) {
    text = "[Buffer时长]: " + reportValue(buffer->levelMs / 1000) + "s\r\n" +
           "[Buffer大小]: " + reportValue(buffer->bytes / 1024) + "KB\r\n" +
           "[SpeedControl]: " + (mSpeed.mSpeedControlEnabled ? "True" : "False") + "\r\n";
  }
  logInfo("onBufferDebugInfoNotifyEvent: %s", text.c_str());
  post(MEDIA_INFO_BUFFER_DEBUG, -1, -1, text);
  if (isRunning()) mBufferDebugInfoEvent.again(kSecondUs);
}

void MirvoPlayer::onNetworkSpeedUpdateEvent() {
  if (!isRunning()) return logInfo("MirvoPlayer::onNetworkSpeedUpdateEvent state error, exit.");
  // Re-armed first because each return below skips only this second's update: an item not found, a
  // local file or a failed query may be different next time.
  mNetworkSpeedUpdateEvent.again(kSecondUs);
  const Item* item = getPlaylistItemByID(mCurPlayerId);
  if (!item)
    return logInfo(
        "MirvoPlayer::onNetworkSpeedUpdateEvent getPlaylistItemByID return nullptr, id %d",
        sessionLogId());
  if (item->scheme == kSchemeLocal)
    return logInfo("MirvoPlayer::onNetworkSpeedUpdateEvent item not online:%d, return",
                   item->scheme);
  MVDownloadStatInfo download;
  if (CorvaPlayer::getDownloadStatInfo(item->playerid, download) != 0) {
    return logInfo("MirvoPlayer::onNetworkSpeedUpdateEvent get null instance_info");
  }
  logVerbose(
      "MirvoPlayer::onNetworkSpeedUpdateEvent send MEDIA_INFO_NETWORK_SPEED_UPDATE speed %f, "
      "status %d",
      download.speed, download.download_status);
  // The speed goes out in thousands, cut to a whole number and never below 0: 1,250,900 becomes
  // 1,250.
  post(MEDIA_INFO_NETWORK_SPEED_UPDATE,
       std::max(Saturated(static_cast<int64_t>(download.speed / 1000)), 0), -1,
       "download_status=" + reportValue(download.download_status));
}

}  // namespace MirvoPlayerNS
