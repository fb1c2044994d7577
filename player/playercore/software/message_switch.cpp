// The session's messages become the scheme player's events.

#include "player/playercore/contracts/scheme_player_delegate.h"
#include "player/playercore/software/software_player.h"
#include "player/playercore/support/core_utility.h"
#include "player/playercore/support/log_manager.h"
#include "player/playercore/unit/player_unit.h"
#include "player/session/base/notification_codes.h"

using namespace MirvoPlayerNS;

namespace {

using Delegate = MXCoreSchemePlayerDelegate;

constexpr UnitLog logLine{kSoftwarePlayerBundle, "MXCoreSoftwarePlayer+Notify"};

// Messages that the session does not send at present.
constexpr int32_t kNetworkDisconnected = 1005;
constexpr int32_t kNetworkError = 1008;
constexpr int32_t kAdHttp302Delay = 1100;
constexpr int32_t kVideoHttp302Delay = 1101;
constexpr int32_t kNextVideoPrepared = 1120;
constexpr int32_t kAdStartLoading = 2101;
constexpr int32_t kAdEndLoading = 2102;
constexpr int32_t kCdnType = 2110;
constexpr int32_t kSliceReport = 2302;
constexpr int32_t kHeartbeatSpeed = 60002;

constexpr std::pair<int32_t, uint64_t> kStops[] = {
    {MEDIA_INFO_PLAYLIST_COMPLETE, kStopCompleted},
    {MEDIA_INFO_PLAYERROR, kStopPlayError},
    {MEDIA_INFO_DATA_SOURCE_ERROR, kStopDataSourceError},
    {MEDIA_INFO_PLAYING_NET_ERROR, kStopDataSourceError},
    {MEDIA_INFO_AD_HTTP_ERROR, kStopDataSourceError},
    {MEDIA_INFO_MOVIE_HTTP_ERROR, kStopDataSourceError},
    {MEDIA_INFO_RENDER_ERROR, kStopDataSourceError},
    {MEDIA_INFO_PREPARE_ERROR, kStopPrepareError},
    {MEDIA_INFO_PREPARE_TIMEOUT, kStopPrepareError},
    {MEDIA_INFO_PRE_AD_TIMEOUT, kStopPrepareError},
    {MEDIA_INFO_PRE_AD_ERROR, kStopPrepareError},
    {kNetworkDisconnected, kStopNetworkError},
    {kNetworkError, kStopNetworkError},
    {MEDIA_INFO_LOADING_TIMEOUT, kStopNetworkError},
    {MEDIA_INFO_SEEK_ERROR, kStopSeekError},
    {MEDIA_INFO_MID_AD_ERROR, kStopMidAdError},
    {MEDIA_INFO_MID_AD_DATA_ERROR, kStopMidAdError},
};

constexpr int32_t kNotForStatistics[] = {MEDIA_INFO_INDEX_AND_CDN_IP, MEDIA_INFO_INDEX_AND_REAL_IP,
                                         kSliceReport, MEDIA_INFO_CURRENT_INDEX};
constexpr int32_t kWithDownloadRecord[] = {
    MEDIA_INFO_PLAYERROR,       MEDIA_INFO_DATA_SOURCE_ERROR, MEDIA_INFO_PREPARE_ERROR,
    MEDIA_INFO_PREPARE_TIMEOUT, MEDIA_INFO_MOVIE_HTTP_ERROR,  MEDIA_INFO_LOADING_TIMEOUT};

QString addressIn(const QString& report) {
  return parsePairs(report).value("CDNIP", "255.255.255.255").toString();
}

QVariantMap pairsAndText(const QString& report) {
  QVariantMap pairs = parsePairs(report);
  if (!report.isNull()) pairs["kParamStr"] = report;
  return pairs;
}

}  // namespace

template <class News, class... Arguments>
void MXCoreSoftwarePlayer::send(News news, Arguments... arguments) {
  if (!notifyDelegate) return;
  notifyDelegate->sendAction(
      this, [=, this](Delegate& receiver) { (receiver.*news)(this, arguments...); });
}

template <class News, class... Arguments>
void MXCoreSoftwarePlayer::raise(News news, Arguments... arguments) {
  if (delegate) (delegate.get()->*news)(this, arguments...);
  send(news, arguments...);
}

void MXCoreSoftwarePlayer::playerNotifyHandleWithMessage(int32_t message, int32_t param1,
                                                         int32_t param2, const QString& paramStr) {
  corvaCoreStatisticsDataProcessWithMessage(message, paramStr);
  processVideoDownloadStringWithMessage(message, paramStr);
  if (handleStop(message, param1, param2)) return;
  if (handlePlayback(message, param1, param2, paramStr)) return;
  if (handleAdvertisement(message, param1, paramStr)) return;
  if (handleSnapshot(message, param1, paramStr)) return;
  if (handleDelay(message, param1)) return;
  handleReport(message, param1, param2, paramStr);
}

void MXCoreSoftwarePlayer::corvaCoreStatisticsDataProcessWithMessage(int32_t message,
                                                                     const QString& paramStr) {
  if (paramStr.isNull() || std::ranges::count(kNotForStatistics, message) > 0) return;
  send(&Delegate::schemePlayerCorvaCoreStatisticsDataProcess,
       QVariantMap{{"msgId", QString::number(message)}, {"paramStr", paramStr}});
}

void MXCoreSoftwarePlayer::processVideoDownloadStringWithMessage(int32_t message,
                                                                 const QString& paramStr) {
  if (paramStr.isNull() || std::ranges::count(kWithDownloadRecord, message) == 0) return;
  mReports.videoDownloadString = paramStr;
}

bool MXCoreSoftwarePlayer::handleStop(int32_t message, int32_t param1, int32_t param2) {
  const auto* const row = std::ranges::find(kStops, message, &std::pair<int32_t, uint64_t>::first);
  if (row == std::end(kStops)) return false;
  send(&Delegate::schemePlayerStopWithErrorCode, row->second,
       QVariantList{message, param1, param2});
  return true;
}

bool MXCoreSoftwarePlayer::handlePlayback(int32_t message, int32_t param1, int32_t param2,
                                          const QString& paramStr) {
  switch (message) {
    case MEDIA_INFO_PREPARED:
      p_onPrepared();
      return true;
    case MEDIA_INFO_VIDEO_SIZE:
      mOriginalVideoSize = mVideoSize = QSize(param1, param2);
      return true;
    case MEDIA_INFO_VIDEO_START:
      p_onVideoStartParseParamStr(paramStr);
      bEnableAASC = param2;
      p_onVideoStart();
      raise(&Delegate::schemePlayerVideoInitial, 0);
      return true;
    case MEDIA_INFO_VIDEO_END:
      p_onVideoEnd();
      return true;
    case MEDIA_INFO_LOOP_COMPLETE:
      send(&Delegate::schemePlayerVideoLoopEnd);
      return true;
    case MEDIA_INFO_CURRENT_POSITION_UPDATE:
      if (!paramStr.isEmpty()) mReports.rawVideoInfo = paramStr;
      p_onCurrentPositionUpdate(param1, param2);
      return true;
    case MEDIA_INFO_BUFFERING_UPDATE:
      p_onBufferingUpdate(param1);
      return true;
    case MEDIA_INFO_BUFFERING_START:
      if (!paramStr.isNull()) mReports.coreSoftNotifyMsg = paramStr;
      p_onStartLoading(param1);
      return true;
    case MEDIA_INFO_BUFFERING_END:
      p_onEndLoading(param1);
      return true;
    case MEDIA_SEEK_COMPLETE:
      send(&Delegate::schemePlayerSeekdoneParseParamStr, paramStr);
      raise(&Delegate::schemePlayerSeekDone);
      return true;
    case MXCoreSoftwarePlayerUnit::kForegroundSeekBegin:
      raise(&Delegate::schemePlayerHardwareDecodeForegroundSeekBegin);
      return true;
    case MEDIA_INFO_SWITCH_FINISH:
      p_onVideoStartParseParamStr(paramStr);
      p_onVideoSwitchFinish();
      return true;
    case MEDIA_INFO_SWITCH_FAILED:
      p_onVideoSwitchFailed();
      return true;
    case MEDIA_INFO_ADJECTIVE_SUCCESS:
    case MEDIA_INFO_ADJECTIVE_FAILED:
      send(&Delegate::schemePlayerInterstitialResult, message == MEDIA_INFO_ADJECTIVE_SUCCESS,
           QVariantMap());
      return true;
    case kNextVideoPrepared:
      raise(&Delegate::schemePlayerPrepareNextVideoDone);
      return true;
  }
  return false;
}

bool MXCoreSoftwarePlayer::handleAdvertisement(int32_t message, int32_t param1,
                                               const QString& paramStr) {
  switch (message) {
    case MEDIA_INFO_PRE_AD_START:
      p_onADStart(kShowPreAd);
      return true;
    case MEDIA_INFO_PRE_VIP_AD_START:
      p_onADStart(kShowVipPreAd);
      return true;
    case MEDIA_INFO_MID_AD_START:
      p_onMidAdStart();
      return true;
    case MEDIA_INFO_POST_AD_START:
      p_onADStart(kShowPostAd);
      return true;
    case MEDIA_INFO_POST_VIP_AD_START:
      p_onADStart(kShowVipPostAd);
      return true;
    case MEDIA_INFO_PRE_AD_END:
    case MEDIA_INFO_PRE_VIP_AD_END:
    case MEDIA_INFO_MID_AD_END:
    case MEDIA_INFO_POST_AD_END:
    case MEDIA_INFO_POST_VIP_AD_END:
      message == MEDIA_INFO_MID_AD_END ? p_onMidAdEnd() : p_onADEnd();
      send(&Delegate::schemePlayerGeneralCorvaCoreMsg, message, parsePairs(paramStr));
      return true;
    case MEDIA_INFO_AD_COUNT_DOWN:
      p_onADCountDown(param1);
      return true;
    case MEDIA_INFO_MID_AD_LOADING:
      raise(&Delegate::schemePlayerBeginLoading, kShowMidAd);
      return true;
    case kAdStartLoading:
      raise(&Delegate::schemePlayerBeginLoading, kShowPreAd);
      return true;
    case kAdEndLoading:
      raise(&Delegate::schemePlayerEndLoading);
      return true;
  }
  return false;
}

bool MXCoreSoftwarePlayer::handleSnapshot(int32_t message, int32_t param1,
                                          const QString& paramStr) {
  switch (message) {
    case MEDIA_INFO_SNAPSHOT_CLIP_END:
      raise(&Delegate::schemePlayerRenderSnapshotVideoEnd);
      return true;
    case MEDIA_INFO_SNAPSHOT_PROGRESS:
      raise(&Delegate::schemePlayerRenderSnapshotVideoProgress, param1);
      return true;
    case MEDIA_INFO_SNAPSHOT_ERROR:
      raise(&Delegate::schemePlayerRenderSnapshotVideoError, param1);
      return true;
    case MEDIA_INFO_SNAPSHOT_IMAGE_END:
      raise(&Delegate::schemePlayerRenderSnapshotImageEnd);
      return true;
    case MEDIA_INFO_SNAPSHOT_IMAGE_NAME:
      raise(&Delegate::schemePlayerRenderSnapshotImageNameUpload, paramStr);
      return true;
  }
  return false;
}

bool MXCoreSoftwarePlayer::handleDelay(int32_t message, int32_t param1) {
  switch (message) {
    case MEDIA_INFO_AD_PREPARE_TIME:
      noteConnectDelay(param1);
      raise(&Delegate::schemePlayerAdConnectDelay, param1);
      return true;
    case MEDIA_INFO_MOVIE_PREPARE_TIME:
      noteConnectDelay(param1);
      raise(&Delegate::schemePlayerVideoConnectDelay, param1);
      return true;
    case kAdHttp302Delay:
      raise(&Delegate::schemePlayerAdHttp302Delay, param1);
      return true;
    case kVideoHttp302Delay:
      raise(&Delegate::schemePlayerVideoHttp302Delay, param1);
      return true;
    case MEDIA_INFO_FIRST_FRAME_AFTER_PREPARE:
      p_onFirstRenderTime(param1);
      return true;
  }
  return false;
}

void MXCoreSoftwarePlayer::handleReport(int32_t message, int32_t param1, int32_t param2,
                                        const QString& paramStr) {
  const QString index = QString::number(param1);
  switch (message) {
    case MEDIA_INFO_URL_ERROR:
    case MEDIA_INFO_BUFFER_ADAPT:
    case STATIC_NETCACHE_SWITCH_IP_INFO:
      return send(&Delegate::schemePlayerGeneralCorvaCoreMsg, message, parsePairs(paramStr));
    case MEDIA_INFO_BUFFER_DEBUG:
    case MEDIA_INFO_PLAYER_MONITOR_DETAIL:
    case STATIC_NETCACHE_CUR_DOWNLOAD_URL:
      return send(&Delegate::schemePlayerGeneralCorvaCoreMsg, message, pairsAndText(paramStr));
    case MEDIA_INFO_EXTEND_ABR_STREAM_TYPE:
      return send(&Delegate::schemePlayerGeneralCorvaCoreMsg, message,
                  QVariantMap{{"streamtype", param1}});
    case MEDIA_INFO_BUFFER_STATE:
      if (paramStr.isNull()) return;
      return send(&Delegate::schemePlayerUpdateBufferStateInfo, parsePairs(paramStr));
    case MEDIA_INFO_DROP_FRAME:
      return raise(&Delegate::schemePlayerDropVideoFrames);
    case MEDIA_INFO_NETWORK_SPEED_UPDATE:
      return raise(&Delegate::schemePlayerUpdateNetworkSpeed, param1);
    case MEDIA_INFO_INDEX_AND_CDN_IP:
      return raise(&Delegate::schemePlayerStartVideoClip, addressIn(paramStr), index, paramStr);
    case MEDIA_INFO_INDEX_AND_REAL_IP:
      return raise(&Delegate::schemePlayerStartP2P, addressIn(paramStr), index);
    case MEDIA_INFO_CURRENT_INDEX:
      return raise(&Delegate::schemePlayerNotifyVideoCurrentClipIndex, index, paramStr);
    case MEDIA_INFO_EXTEND_SLICE_BEGIN:
      return send(&Delegate::schemePlayerNotifySliceBeginIndex, param1, param2,
                  parsePairs(paramStr));
    case MEDIA_INFO_EXTEND_SLICE_END:
      return send(&Delegate::schemePlayerNotifySliceEndIndex, param1, param2, QVariantMap());
    case MEDIA_INFO_EXTEND_HLS_SLICE_BEGIN:
      return send(&Delegate::schemePlayerNotifyHlsSliceBeginIndex, param1, param2,
                  parsePairs(paramStr));
    case MEDIA_INFO_EXTEND_HLS_SLICE_END:
      return send(&Delegate::schemePlayerNotifyHlsSliceEndIndex, param1, param2,
                  parsePairs(paramStr));
    case STATIC_SEI_INFO:
      return send(&Delegate::schemePlayerUpdateLiveStreamSeiInfo, paramStr);
    case kCdnType:
      return raise(&Delegate::schemePlayerCdnType, param1);
    case MEDIA_INFO_ABR_SWITCH:
      return send(&Delegate::schemePlayerAutoBitRateSwitch, paramStr);
    case MEDIA_INFO_PLAY_HEARTBEAT:
      heartbeatIncome = param1;
      return;
    case kHeartbeatSpeed:
      heartbeatDownloadSpeedStr = paramStr;
      return;
  }
}

void MXCoreSoftwarePlayer::p_onPrepared() {
  mPlay.status = Play::kPrepared;
  videoPreparedCallBack();
  raise(&Delegate::schemePlayerPrepareDone);
}

void MXCoreSoftwarePlayer::p_onADStart(uint64_t showType) {
  mPlay.showType = showType;
  later([this] { setVolume(mPlay.volume); });
  raise(&Delegate::schemePlayerStartPlayVideoWithType, showType, ++mPlay.currentAdIndex);
  videoStartCallBack();
}

void MXCoreSoftwarePlayer::p_onMidAdStart() { p_onADStart(kShowMidAd); }
void MXCoreSoftwarePlayer::p_onADEnd() { endAdvertisement(mPlay.showType); }
void MXCoreSoftwarePlayer::p_onMidAdEnd() { endAdvertisement(kShowMidAd); }

// The feature's start may overtake the end of the advertisement before it, and has reported it
// then.
void MXCoreSoftwarePlayer::endAdvertisement(uint64_t showType) {
  if (mPlay.showType == kShowFeature) return;
  if (std::exchange(mPlay.sendEndAdIndex, mPlay.currentAdIndex) == mPlay.currentAdIndex) return;
  raise(&Delegate::schemePlayerPrepareNextVideoDone);
  raise(&Delegate::schemePlayerFinishPlayVideoWithType, showType, mPlay.currentAdIndex);
}

void MXCoreSoftwarePlayer::p_onADCountDown(int32_t seconds) {
  if (mPlay.adCutdown > 0 && mPlay.adCutdown == seconds) return;
  mPlay.adCutdown = seconds;
  upateCurrentTime();
  raise(&Delegate::schemePlayerUpdateAdCutdownTime, seconds);
}

void MXCoreSoftwarePlayer::p_onVideoStartParseParamStr(const QString& paramStr) {
  const QVariantMap& pairs = mReports.vpmCDNInfoDic = parsePairs(paramStr);
  isPlayFromCacheStr = pairs.value("isPlayFromCache", isPlayFromCacheStr).toString();
  mReports.HLSInfo = pairs.value("HLSInfo", mReports.HLSInfo).toString();
}

void MXCoreSoftwarePlayer::p_onVideoStart() {
  if (mPlay.currentAdIndex >= 0) p_onADEnd();
  mPlay.showType = kShowFeature;
  mPlay.currentAdIndex = Play().currentAdIndex;
  mPlay.sendEndAdIndex = Play().sendEndAdIndex;
  logLine(QString("On video start size: {%1, %2}")
              .arg(mOriginalVideoSize.width())
              .arg(mOriginalVideoSize.height()));
  p_onVideoSizeChanged();
  raise(&Delegate::schemePlayerStartPlayVideoWithType, kShowFeature, ++mPlay.videoIndex);
  later([this] { videoStartCallBack(); });
}

void MXCoreSoftwarePlayer::p_onVideoEnd() {
  raise(&Delegate::schemePlayerFinishPlayVideoWithType, kShowFeature, mPlay.videoIndex);
}

void MXCoreSoftwarePlayer::p_onVideoSizeChanged() {
  send(&Delegate::schemePlayerVideoSizeSwitchTo, mOriginalVideoSize);
}

void MXCoreSoftwarePlayer::videoFrameSwitchTo(const QRectF& frame, const QRectF& oldFrame) {
  raise(&Delegate::schemePlayerVideoFrameSwitchTo, frame, oldFrame);
}

void MXCoreSoftwarePlayer::p_onVideoSwitchFinish() {
  if (spheer() || isLivePlaying()) setRenderMode();
  raise(&Delegate::schemePlayerEndLoading);
  setOriginVideoWidthOnVideoStart();
  setOriginVideoHeightOnVideoStart();
  p_onVideoSizeChanged();
  if (std::exchange(mPlay.isSwitchInteractiveVideoBranch, false)) {
    return send(&Delegate::schemePlayerFinishSwitchInteractiveVideoBranch);
  }
  raise(&Delegate::schemePlayerFinishSwitchVideo);
}

void MXCoreSoftwarePlayer::p_onVideoSwitchFailed() {
  raise(&Delegate::schemePlayerEndLoading);
  if (std::exchange(mPlay.isSwitchInteractiveVideoBranch, false)) {
    return send(&Delegate::schemePlayerFailedSwitchInteractiveVideoBranch);
  }
  raise(&Delegate::schemePlayerFailedSwitchVideo);
}

void MXCoreSoftwarePlayer::p_onStartLoading(int32_t reason) {
  constexpr int32_t kSeeking = 1;
  send(&Delegate::schemePlayerGeneralCorvaCoreMsg, MEDIA_INFO_BUFFERING_START,
       QVariantMap{{"param", reason}, {"showType", quint64{mPlay.showType}}});
  if (reason == kSeeking) send(&Delegate::schemePlayerHardwareDecodeForegroundSeekBegin);
  send(&Delegate::schemePlayerBeginLoading, mPlay.showType);
}

void MXCoreSoftwarePlayer::p_onEndLoading(int32_t reason) {
  send(&Delegate::schemePlayerGeneralCorvaCoreMsg, MEDIA_INFO_BUFFERING_END,
       QVariantMap{{"param", reason}, {"showType", quint64{mPlay.showType}}});
  send(&Delegate::schemePlayerEndLoading);
}

void MXCoreSoftwarePlayer::p_onCurrentPositionUpdate(int32_t position, int32_t bufferLength) {
  mPlay.currentPosition = position;
  mPlay.currentTime = position / 1000.0;
  raise(&Delegate::schemePlayerUpdateVideoCurrentTime, mPlay.currentTime, bufferLength / 1000.0);
}

void MXCoreSoftwarePlayer::p_onBufferingUpdate(int32_t percent) {
  mPlay.loadedTime = percent / 100.0 * duration();
  raise(&Delegate::schemePlayerUpdateVideoLoadedTime, mPlay.loadedTime);
}

void MXCoreSoftwarePlayer::noteConnectDelay(int32_t delay) {
  const int64_t elapsed = mReports.sinceDataSource.elapsed();
  if (mReports.startCDNConnectTime == Reports::kNotYet && elapsed > delay) {
    mReports.startCDNConnectTime = elapsed - delay;
  }
}

void MXCoreSoftwarePlayer::p_onFirstRenderTime(int32_t milliseconds) {
  if (mReports.startCDNConnectTime > 0) {
    raise(&Delegate::schemePlayerCdnToRenderDelay,
          milliseconds - std::exchange(mReports.startCDNConnectTime, Reports::kReported));
  }
  raise(&Delegate::schemePlayerRenderDelay, milliseconds / 1000.0);
}
