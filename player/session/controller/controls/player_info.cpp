// The statistics of a viewing, with those of the players that it has left behind.

#include <span>

#include "common/osal/saturated.h"
#include "media/libnetcache/tools/mv_codes.h"
#include "media/libnetcache/tools/mv_stat_info.h"
#include "player/session/controller/mirvo_player.h"
#include "player/session/tuning/core_keys.h"

namespace MirvoPlayerNS {
namespace {

using Monitor = PlayerMonitorInfo;

constexpr int64_t kUnknown = -2;

// In the order of the core's answer.
constexpr std::string_view kAbrCounters[] = {
    "gearCount",        "upGearCount",       "downGearCount",    "bweTimes",
    "switchTimes",      "switchBiasedTimes", "bweBiasedTimes",   "gear0PlayingTime",
    "gear1PlayingTime", "gear2PlayingTime",  "gear3PlayingTime", "gear4PlayingTime",
    "gear5PlayingTime", "gear6PlayingTime",  "gear7PlayingTime", "gear8PlayingTime",
    "gear9PlayingTime", "abrScheme",         "modelVersion",     "maxBufBytes",
    "hdupTime",         "hd2upTime",         "hd3upTime",        "hdupBuffer",
    "hd2upBuffer",      "hd3upBuffer",       "hdupTs",           "hd2upTs",
    "hd3upTs",          "sddownTime",        "hddownTime",       "hd2downTime",
    "sddownBuffer",     "hddownBuffer",      "hd2downBuffer",    "startGearMethod",
    "startGearIndex",   "streamTypeCode"};
constexpr size_t kShortAbrCounters = 26;

// The monitor's answer: three values, the counters, two rates, five averages.
constexpr int kFirstCounter = 3;
constexpr int kFrameRate = kFirstCounter + Monitor::kCount;
constexpr int kFirstAverage = kFrameRate + 2;

constexpr std::pair<const char*, Monitor::Counter> kCounterKeys[] = {
    {"playTimeTotal=", Monitor::kPlayTime},
    {"videoDecodeDroppedFramesTotal=", Monitor::kVideoDecoderDrops},
    {"videoRenderDroppedFramesTotal=", Monitor::kVideoRenderDrops},
    {"audioDecodeDroppedFramesTotal=", Monitor::kAudioDecoderDrops},
    {"audioRenderDroppedFramesTotal=", Monitor::kAudioRenderDrops},
    {"audioDecodeInputTotal=", Monitor::kAudioDecoderInput},
    {"audioDecodeOutputTotal=", Monitor::kAudioDecoderOutput},
    {"videoDecodeInputTotal=", Monitor::kVideoDecoderInput},
    {"videoDecodeOutputTotal=", Monitor::kVideoDecoderOutput},
    {"videoStuckTotal=", Monitor::kVideoStuck},
    {"imageStuckTotal=", Monitor::kAudioWithoutVideo},
    {"noVideoAudioTotal=", Monitor::kNeither},
    {"noAudioTotoal=", Monitor::kVideoWithoutAudio},
    {"audioStuckTotal=", Monitor::kAudioStuck},
    {"blackScreenTotal=", Monitor::kBlackScreen},
    {"greenScreenTotal=", Monitor::kGreenScreen},
    {"blurredScreenTotal=", Monitor::kBlurredScreen},
};

Monitor withCounters(Monitor totals, const Param& answer) {
  for (int i = 0; i < Monitor::kCount; ++i) {
    totals.counters[i] =
        Saturated(int64_t{totals.counters[i]} + answer.getInt32(kFirstCounter + i));
  }
  return totals;
}

void addMonitorItems(ReportText& report, const Monitor& carried, const Param& answer) {
  const Monitor totals = withCounters(carried, answer);
  report.add("eventType=", answer.getInt32(0))
      .add("avUnSynchronizedTotal=", totals.counters[Monitor::kUnsync])
      .add("videoCodec=", answer.getInt32(1))
      .add("decodingType=", answer.getInt32(2));
  for (const auto& [key, counter] : kCounterKeys) report.add(key, totals.counters[counter]);
  report.add("frameRate=", answer.getInt32(kFrameRate))
      .add("sampleRate=", answer.getInt32(kFrameRate + 1))
      .add("avgVideoDecodeFrameRate=", answer.getFloat(kFirstAverage))
      .add("avgAuidoDecodeFrameRate=", answer.getFloat(kFirstAverage + 2))
      .add("avgVideoRenderFrameRate=", answer.getFloat(kFirstAverage + 1))
      .add("avgAudioRenderFrameRate=", answer.getFloat(kFirstAverage + 3))
      .add("avgVideoRenderCost=", answer.getFloat(kFirstAverage + 4));
}

// A negative value says that it is unknown.
int64_t kilobytes(int64_t bytes) { return bytes < 0 ? bytes : bytes / 1000; }

std::string logged(const char* label, const std::string& text) {
  logInfo("%s: %s", label, text.c_str());
  return text;
}

}  // namespace

// The consumed values are those of the active player.
void MirvoPlayer::accumulateDownloadStats(int id) {
  mCarried.downloaded += cacheBytes(id, MV_PLAYER_TOTAL_BYTES);
  mCarried.fromCdn += cacheBytes(id, MV_PLAYER_DIRECT_BYTES);
  mCarried.fromPeers += cacheBytes(id, MV_PLAYER_PEER_BYTES);
  mCarried.fromStorage += cacheBytes(id, MV_PLAYER_STORAGE_BYTES);
  // Nobody has watched a switch target.
  const auto consumed = id == mSwitchPlayItem.playerid ? std::nullopt : getParameter(kKeyConsumed);
  if (!consumed) return;
  mCarried.consumed += consumed->getInt64();
  mCarried.playDuration += consumed->getInt64();
}

void MirvoPlayer::accumulateMonitorInfo() {
  if (const auto answer = getParameter(kKeyMonitorInfo))
    mCarried.monitor = withCounters(mCarried.monitor, *answer);
  const auto logTotals = [](auto... counters) {
    logInfo(
        "[ZMONITOR]:CManagerDaduzarur playtime(%d), unsync(%d), videoDecoderDropCount(%d), "
        "videoRenderDropCount(%d), \n"
        "        audioDecoderDropCount(%d), audioRenderDropCount(%d), audioDecoderInput(%d), "
        "audioDecoderOutput(%d), videoDecoderInput(%d), \n"
        "        videoDecoderOutput(%d), videoStuckTotal(%d), audioStuckTotal(%d), "
        "videoYAudioN(%d), videoNAudioN(%d), videoNAudioY(%d), \n"
        "        blackScreen(%d), greenScreen(%d), blurredScreen(%d)",
        counters...);
  };
  std::apply(logTotals, mCarried.monitor.counters);
}

std::string MirvoPlayer::getPlayerInfoByKey(int key) {
  logInfo("Enter getPlayerInfoByKey, key=%d", key);
  ReportText report;
  if (key == ZPLAYER_INFO_KEY_ALL) {
    report.add("avgKeyFrameSize=", getAvgKeyFrameSize())
        .add("avgVideoBitrate=", getAvgVideoBitrate())
        .add("videoFrameRate=", getVideoFrameRate());
  }
  awaitRunningOperation();
  const std::scoped_lock lock(mLock);
  switch (key) {
    case ZPLAYER_INFO_KEY_ALL:
      return logged("[ZMONITOR]:CManagerDaduzarur Get All PlayerInfo",
                    report.append(fullPlayerInfo()).str());
    case ZPLAYER_INFO_KEY_TOTAL_DOWNLOAD_SIZE:
      return reportValue(cacheBytes(countedPlayerId(), MV_PLAYER_TOTAL_BYTES) +
                         mCarried.downloaded);
    case ZPLAYER_INFO_KEY_CONSUMED_SIZE:
      if (!mCorvaPlayer) return "-1";
      return reportValue(getParameter(kKeyConsumed).value_or(Param{}).getInt64() +
                         mCarried.consumed);
    case ZPLAYER_INFO_KEY_HLS_PLAY_INFO:
      return logged("ZPLAYER_INFO_KEY_HLS_PLAY_INFO", hlsPlayInfo());
    case ZPLAYER_INFO_KEY_ABR_INFO:
      return report.add("isHls=", mMoviePlayItem.streamType == kStreamHls)
          .add("enableAdaptive=", isAdaptive())
          .add("abrScheme=", mSettings.mSourceAdaptiveMode)
          .str();
    case ZPLAYER_INFO_KEY_VPM_URL:
      return "nativemsg://vpm?" + mReports.mVpmInfos[mCurPlayerId];
    case ZPLAYER_INFO_KEY_STORAGE_CACHED_SIZE:
      return logged("Total Storage cached data size",
                    reportValue(cacheBytes(countedPlayerId(), MV_PLAYER_STORAGE_BYTES)));
    case ZPLAYER_INFO_KEY_BUFFER_ADAPT_INFO:
      return logged("Total buffer adaptive Info", bufferAdaptInfo().str());
    case ZPLAYER_INFO_KEY_CLASSIFIED_DOWNLOAD_SIZE:
      return logged("Classified download size", classifiedDownloadSize().unclosed());
    case ZPLAYER_INFO_KEY_FILM_TRACKS:
      return orEmpty(getParameter(KEY_PARAMETER_FILM_TRACKS).value_or(Param{}).getString(0));
    default:
      return "";
  }
}

// A completed viewing shows no player any more, but is asked for its figures then.
int MirvoPlayer::countedPlayerId() const {
  const int shown = mCurPlayerId;
  return shown >= 0 ? shown : mMovieId;
}

std::string MirvoPlayer::fullPlayerInfo() {
  const int64_t downloaded =
      cacheBytes(countedPlayerId(), MV_PLAYER_TOTAL_BYTES, kUnknown) + mCarried.downloaded;
  const int64_t stored =
      cacheBytes(countedPlayerId(), MV_PLAYER_STORAGE_BYTES, kUnknown) + mCarried.fromStorage;
  const Param consumed = getParameter(kKeyConsumed).value_or(Param{});
  const auto nextConsumed = [&] { return mCorvaPlayer ? consumed.getInt64() : kUnknown; };
  ReportText report;
  report.add("totalDownloadBufferSize=", kilobytes(downloaded))
      .add("unUsedBufferSize=", (downloaded - mCarried.consumed - nextConsumed()) / 1000)
      .add("userConsumeDuration=", nextConsumed() + mCarried.playDuration)
      .add("usedExternalBufferSize=", kilobytes(stored))
      .add("HLSInfo=", fullHlsInfo())
      .append(bufferAdaptInfo().str())
      .add("ipChangeTotalCnt=", mReports.mIpSwitchCount)
      .add("ipChangeSuccCnt=", mReports.mIpSwitchSuccessCount)
      .append(classifiedDownloadSize().str());
  addMonitorItems(report, mCarried.monitor, getParameter(kKeyMonitorInfo).value_or(Param{}));
  return report.add("hdrVersion=", mMoviePlayItem.hdrVersion).str();
}

std::string MirvoPlayer::hlsPlayInfo() {
  ReportText report;
  report.add("isHls=", mMoviePlayItem.streamType == kStreamHls)
      .add("enableAdaptive=", isAdaptive())
      .add("totalErrorCnt=", mReports.mErrorCount)
      .add("totalConnCnt=", mReports.mConnCount)
      .add("ipChangeTotalCnt:", mReports.mIpSwitchCount)
      .add("ipChangeSuccCnt:", mReports.mIpSwitchSuccessCount);
  addAbrCounters(report, kShortAbrCounters, '=');
  return report.str();
}

std::string MirvoPlayer::fullHlsInfo() {
  int32_t tasks = mSpeed.mCurTaskNum;
  int32_t timeouts = 0;
  MVDownloadStatInfo download;
  if (const int id = countedPlayerId(); id >= 0) {
    CorvaPlayer::getNetCacheInfo(id, MV_PLAYER_TASK_LIMIT, &tasks);
    CorvaPlayer::getNetCacheInfo(id, MV_PLAYER_ERROR_EVENTS, &timeouts);
    CorvaPlayer::getDownloadStatInfo(id, download);
  }
  ReportText list = ReportText::list();
  list.add("isHls:", mMoviePlayItem.streamType == kStreamHls)
      .add("enableAdaptive:", isAdaptive())
      .add("totalErrorCnt:", mReports.mErrorCount)
      .add("totalConnCnt:", mReports.mConnCount)
      .add("totalTaskChangeCnt:", mReports.mTaskChangeCount)
      .add("taskNum:", tasks)
      .add("timeoutTimes:", timeouts)
      .add("isMdl:", download.multi_connection)
      .add("taskCfgSession:", mSpeed.mTaskCfgSession);
  addAbrCounters(list, std::size(kAbrCounters), ':');
  return list.add("enableStrategyCenter:", 0)
      .add("enableSwitchIp:", mSettings.mEnableSwitchIpFlag)
      .add("enableSwitchIpBufferLow:", mSettings.mEnableSwitchIpBufferLow)
      .str();
}

void MirvoPlayer::addAbrCounters(ReportText& report, size_t count, char mark) {
  if (const auto counters = getParameter(kKeyAbrCounters)) {
    for (const std::string_view name : std::span(kAbrCounters).first(count)) {
      report.add(std::string(name) + mark, counters->getInt32());
    }
  }
  if (const auto late = getParameter(kKeyLateUrlUpdates)) {
    report.add(std::string("updateUrlLateTimes") + mark, late->getInt32());
  }
}

ReportText MirvoPlayer::bufferAdaptInfo() const {
  return ReportText()
      .add("bufferAdaptiveChangeCnt=", mReports.mBufferAdaptChangeCount)
      .add("curTargetBuffer=", mSpeed.mCurTargetBuffer);
}

ReportText MirvoPlayer::classifiedDownloadSize() {
  return ReportText()
      .add("cdn=", cacheBytes(countedPlayerId(), MV_PLAYER_DIRECT_BYTES) + mCarried.fromCdn)
      .add("p2p=", cacheBytes(countedPlayerId(), MV_PLAYER_PEER_BYTES) + mCarried.fromPeers);
}

}  // namespace MirvoPlayerNS
