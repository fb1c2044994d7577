// Which handler takes which of the session's messages.

#include "player/playercore/software/outlets.h"
#include "player/playercore/unit/player_unit.h"
#include "player/session/base/notification_codes.h"

using namespace MirvoPlayerNS;

namespace {

using Delegate = MXCoreSchemePlayerDelegate;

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

// The strings of these messages are kept out of the statistics call. The two with addresses and
// the current index reach the delegate through handlers of their own in handleReport.
constexpr int32_t kNotForStatistics[] = {MEDIA_INFO_INDEX_AND_CDN_IP, MEDIA_INFO_INDEX_AND_REAL_IP,
                                         kSliceReport, MEDIA_INFO_CURRENT_INDEX};
// All of these also have a case in handleStop, so each ends in a stop whose string is worth
// keeping in videoDownloadString.
constexpr int32_t kWithDownloadRecord[] = {
    MEDIA_INFO_PLAYERROR,       MEDIA_INFO_DATA_SOURCE_ERROR, MEDIA_INFO_PREPARE_ERROR,
    MEDIA_INFO_PREPARE_TIMEOUT, MEDIA_INFO_MOVIE_HTTP_ERROR,  MEDIA_INFO_LOADING_TIMEOUT};

}  // namespace

// Takes each message in two rounds: first its string is passed on or kept, then the five handlers
// look for its id. An id that none of them has a case for is ignored without notice, though its
// string may already have gone to the statistics.
void MXCoreSoftwarePlayer::playerNotifyHandleWithMessage(int32_t id, int32_t param1, int32_t param2,
                                                         const QString& paramStr) {
  corvaCoreStatisticsDataProcessWithMessage(id, paramStr);
  // Comes before handleStop, so that the record is in place when the delegate hears of the stop
  // and may ask for it.
  processVideoDownloadStringWithMessage(id, paramStr);
  // One of these knows it, at most.
  const Message message{id, param1, param2, paramStr};
  // The order of these calls does not matter as long as each id has a case in only one of them. An
  // id added to two would be handled twice. The message lives only until this method returns, so
  // work that is put off needs its own copy.
  handleStop(message);
  handlePlayback(message);
  handleAdvertisement(message);
  handleSnapshot(message);
  handleReport(message);
}

void MXCoreSoftwarePlayer::corvaCoreStatisticsDataProcessWithMessage(int32_t message,
                                                                     const QString& paramStr) {
  // A message without a string has nothing for the statistics; the numbers param1 and param2 are
  // not sent there in any case.
  if (paramStr.isNull() || std::ranges::count(kNotForStatistics, message) > 0) return;
  send(&Delegate::schemePlayerCorvaCoreStatisticsDataProcess,
       QVariantMap{{"msgId", QString::number(message)}, {"paramStr", paramStr}});
}

void MXCoreSoftwarePlayer::processVideoDownloadStringWithMessage(int32_t message,
                                                                 const QString& paramStr) {
  // A null string leaves the record of an earlier failure in place.
  if (paramStr.isNull() || std::ranges::count(kWithDownloadRecord, message) == 0) return;
  mReports.videoDownloadString = paramStr;
}

void MXCoreSoftwarePlayer::handleStop(const Message& message) {
  switch (message.id) {
    // The regular end takes the same road as the failures and differs from them by its stop code.
    case MEDIA_INFO_PLAYLIST_COMPLETE:
      return p_onPlayedCompletedWithMessage(message);
    case MEDIA_INFO_PLAYERROR:
      return p_ovIzudIrrorWithMessage(message);
    // Five causes become one stop code here. The delegate can still tell them apart, since the
    // message id goes along in the details.
    case MEDIA_INFO_DATA_SOURCE_ERROR:
    case MEDIA_INFO_PLAYING_NET_ERROR:
    case MEDIA_INFO_AD_HTTP_ERROR:
    case MEDIA_INFO_MOVIE_HTTP_ERROR:
    case MEDIA_INFO_RENDER_ERROR:
      return p_onDataSourceErrorWithMessage(message);
    case MEDIA_INFO_PREPARE_ERROR:
      return p_onPrepareErrorWithMessage(message);
    case MEDIA_INFO_PREPARE_TIMEOUT:
      return p_onPrepareTimeoutErrorWithMessage(message);
    case MEDIA_INFO_PRE_AD_TIMEOUT:
    case MEDIA_INFO_PRE_AD_ERROR:
      return p_onPreparedADTimeoutWithMessage(message);
    case kNetworkDisconnected:
      return p_onNetworkDisconnectedWithMessage(message);
    case kNetworkError:
      return p_onNetworkErrorWithMessage(message);
    // A loading timeout counts as network trouble and not as a failed preparation, unlike the
    // timeouts above.
    case MEDIA_INFO_LOADING_TIMEOUT:
      return p_onNetworkTimeoutWithMessage(message);
    case MEDIA_INFO_SEEK_ERROR:
      return p_onSeekErrorWithMessage(message);
    case MEDIA_INFO_MID_AD_ERROR:
      return p_onMidAdPrepareErrorWithMessage(message);
    case MEDIA_INFO_MID_AD_DATA_ERROR:
      return p_onMidAdDataErrorWithMessage(message);
  }
}

void MXCoreSoftwarePlayer::handlePlayback(const Message& message) {
  switch (message.id) {
    case MEDIA_INFO_PREPARED:
      return p_onPrepared();
    case MEDIA_INFO_VIDEO_SIZE:
      return p_updateVideoSizeWithWidth(message.param1, message.param2);
    case MEDIA_INFO_VIDEO_START:
      // The string is read first, so that the delegate finds the new cache and HLS details when
      // p_onVideoStart tells it of the start. bEnableAASC is set before that call for the same
      // use.
      p_onVideoStartParseParamStr(message.paramStr);
      bEnableAASC = message.param2;
      p_onVideoStart();
      return p_onVideoInitial(0);
    case MEDIA_INFO_VIDEO_END:
      return p_onVideoEnd();
    case MEDIA_INFO_LOOP_COMPLETE:
      return p_onVideoLoopEnd();
    case MEDIA_INFO_CURRENT_POSITION_UPDATE:
      // The position arrives often with no string, and an empty one must not wipe the last raw
      // info. The check is for empty here, not for null as in saveCoreSoftNotifyMsg.
      if (!message.paramStr.isEmpty()) mReports.rawVideoInfo = message.paramStr;
      // Both numbers are in milliseconds: the position, then the length of the buffer.
      return p_onCurrentPositionUpdate(message.param1, message.param2);
    case MEDIA_INFO_BUFFERING_UPDATE:
      return p_onBufferingUpdate(message.param1);
    case MEDIA_INFO_BUFFERING_START:
      // Kept before the delegate is told that loading begins, so it can already be read during
      // that call.
      saveCoreSoftNotifyMsg(message.paramStr);
      return p_onStartLoading(message.param1);
    case MEDIA_INFO_BUFFERING_END:
      return p_onEndLoading(message.param1);
    case MEDIA_SEEK_COMPLETE:
      // The delegate gets the details of the seek before the news that it is done.
      p_onSeekCompleteParseParamStr(message.paramStr);
      return p_onSeekComplete();
    // An id of the player unit, not one of the session's codes. p_onStartLoading makes the same
    // call to the delegate when the reason for loading is a seek.
    case MXCoreSoftwarePlayerUnit::kForegroundSeekBegin:
      return raise(&Delegate::schemePlayerHardwareDecodeForegroundSeekBegin);
    case MEDIA_INFO_SWITCH_FINISH:
      // A finished switch brings the same kind of string as a start, so the cache and HLS details
      // now describe the new stream. A failed switch, below, leaves the old ones standing.
      p_onVideoStartParseParamStr(message.paramStr);
      return p_onVideoSwitchFinish();
    case MEDIA_INFO_SWITCH_FAILED:
      return p_onVideoSwitchFailed();
    case MEDIA_INFO_ADJECTIVE_SUCCESS:
      return p_onVideoInterstitialComplete();
    case MEDIA_INFO_ADJECTIVE_FAILED:
      return p_onVideoInterstitialError();
    case kNextVideoPrepared:
      // endAdvertisement makes this same report, so the delegate may hear it without this message.
      return p_onPrepareNextVideoDone();
  }
}

void MXCoreSoftwarePlayer::handleAdvertisement(const Message& message) {
  switch (message.id) {
    case MEDIA_INFO_PRE_AD_START:
      // The start cases differ only in the type they pass. p_onADStart stores it, which is why the
      // end cases below need not say which kind has ended.
      return p_onADStart(kShowPreAd);
    case MEDIA_INFO_PRE_VIP_AD_START:
      return p_onADStart(kShowVipPreAd);
    case MEDIA_INFO_MID_AD_START:
      return p_onMidAdStart();
    case MEDIA_INFO_POST_AD_START:
      return p_onADStart(kShowPostAd);
    case MEDIA_INFO_POST_VIP_AD_START:
      return p_onADStart(kShowVipPostAd);
    case MEDIA_INFO_PRE_AD_END:
    case MEDIA_INFO_PRE_VIP_AD_END:
    case MEDIA_INFO_POST_AD_END:
    case MEDIA_INFO_POST_VIP_AD_END:
      p_onADEnd();
      // Goes out even if endAdvertisement has ignored the end as already reported, so the flow
      // report does not depend on which message came first.
      return p_generalCorvaCoreMsgForAdFlowInfoReport(message);
    case MEDIA_INFO_MID_AD_END:
      // Has a case of its own because p_onMidAdEnd passes kShowMidAd whatever type is stored.
      p_onMidAdEnd();
      return p_generalCorvaCoreMsgForAdFlowInfoReport(message);
    case MEDIA_INFO_AD_COUNT_DOWN:
      return p_onADCountDown(message.param1);
    case MEDIA_INFO_MID_AD_LOADING:
      return p_onMidAdStartLoading();
    case kAdStartLoading:
      return p_onAdStartLoading();
    case kAdEndLoading:
      return p_onAdEndLoading();
  }
}

void MXCoreSoftwarePlayer::handleSnapshot(const Message& message) {
  // Progress and errors carry their value in param1, the image's name comes as the string, and the
  // two end messages carry nothing that is used.
  switch (message.id) {
    case MEDIA_INFO_SNAPSHOT_CLIP_END:
      return p_renderSnapshotVideoEnd();
    case MEDIA_INFO_SNAPSHOT_PROGRESS:
      return p_renderSnapshotVideoProgress(message.param1);
    case MEDIA_INFO_SNAPSHOT_ERROR:
      return p_renderSnapshotVideoError(message.param1);
    case MEDIA_INFO_SNAPSHOT_IMAGE_END:
      return p_renderSnapshotImageEnd();
    case MEDIA_INFO_SNAPSHOT_IMAGE_NAME:
      return p_RenderSnapshotImageNameUpload(message.paramStr);
  }
}

void MXCoreSoftwarePlayer::handleReport(const Message& message) {
  switch (message.id) {
    case MEDIA_INFO_AD_PREPARE_TIME:
      // Besides telling the delegate, this and the next case note the connect time that the first
      // picture is measured against. They have to come before that message to have an effect on
      // it.
      return p_onAdConnectDelay(message.param1);
    case MEDIA_INFO_MOVIE_PREPARE_TIME:
      return p_onVideoConnectDelay(message.param1);
    case kAdHttp302Delay:
      // Passed straight on, as there is nothing to convert or to keep.
      return raise(&Delegate::schemePlayerAdHttp302Delay, message.param1);
    case kVideoHttp302Delay:
      return raise(&Delegate::schemePlayerVideoHttp302Delay, message.param1);
    case MEDIA_INFO_FIRST_FRAME_AFTER_PREPARE:
      return p_onFirstRenderTime(message.param1);
    case MEDIA_INFO_URL_ERROR:
    case MEDIA_INFO_BUFFER_ADAPT:
    case STATIC_NETCACHE_SWITCH_IP_INFO:
      // These send only the parsed pairs; the next group adds the unparsed string to them.
      return p_generalCorvaCoreMsgForVPMReport(message);
    case MEDIA_INFO_BUFFER_DEBUG:
    case MEDIA_INFO_PLAYER_MONITOR_DETAIL:
    case STATIC_NETCACHE_CUR_DOWNLOAD_URL:
      return p_generalCorvaCoreForBufferUpdateMsg(message);
    case MEDIA_INFO_EXTEND_ABR_STREAM_TYPE:
      return p_onVideoAutoBitRateSwitchDoneWithMsg(message);
    case MEDIA_INFO_ABR_SWITCH:
      return p_onVideoAutoBitRateSwitch(message.paramStr);
    case MEDIA_INFO_BUFFER_STATE:
      return p_onBufferStateUpdate(message.paramStr);
    case MEDIA_INFO_DROP_FRAME:
      return p_onDropVideoFrames();
    case MEDIA_INFO_NETWORK_SPEED_UPDATE:
      return p_onNetworkSpeedUpdate(message.param1);
    case MEDIA_INFO_INDEX_AND_CDN_IP:
      return p_onVideoClipStartWithCDNIP(message);
    case MEDIA_INFO_INDEX_AND_REAL_IP:
      return p_onVideoClipStartWithP2PIP(message);
    case MEDIA_INFO_CURRENT_INDEX:
      // Here the string is the address of the clip, not a list of pairs, so it is not parsed.
      return p_onVideoNotifyCurrentClipIndex(message.param1, message.paramStr);
    case MEDIA_INFO_EXTEND_SLICE_BEGIN:
      return p_onVideoNotifySliceBeginIndex(message);
    case MEDIA_INFO_EXTEND_SLICE_END:
      return p_onVideoNotifySliceEndIndex(message);
    case MEDIA_INFO_EXTEND_HLS_SLICE_BEGIN:
      return p_onVideoNotifyHlsSliceBeginIndex(message);
    case MEDIA_INFO_EXTEND_HLS_SLICE_END:
      return p_onVideoNotifyHlsSliceEndIndex(message);
    case STATIC_SEI_INFO:
      return p_onLiveStreamSeiInfoUpdate(message.paramStr);
    case kCdnType:
      return p_onCDNType(message.param1);
    case MEDIA_INFO_PLAY_HEARTBEAT:
      // The two heartbeat messages only store their value and do not call the delegate; whoever
      // wants it has to read the member.
      heartbeatIncome = message.param1;
      return;
    case kHeartbeatSpeed:
      heartbeatDownloadSpeedStr = message.paramStr;
      return;
  }
}
