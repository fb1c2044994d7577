// What the queue player does, and the events that come of it.

#include "player/playercore/avplayer/av_player.h"
#include "player/playercore/contracts/scheme_player_delegate.h"
#include "player/playercore/queueplayer/queue_player.h"
#include "player/playercore/support/core_utility.h"
#include "player/playercore/support/log_manager.h"
#include "player/playercore/support/vantor_helper.h"
#include "sdk/kit/notifications.h"
#include "sdk/values/safe_value.h"

namespace {

using Delegate = MXCoreSchemePlayerDelegate;

constexpr int kTicksPerSecond = 10;
constexpr int64_t kTimeoutWithoutSwitches = 50;
constexpr int64_t kTimeoutWithoutKey = 15;
constexpr uint64_t kLevel2Offset = 90000;

// The events that end the play, with the code of their stop.
constexpr std::pair<uint64_t, uint64_t> kStops[] = {
    {MXCoreAVPlayer::kCompleted, kStopCompleted},
    {MXCoreAVPlayer::kPlayError, kStopPlayError},
    {MXCoreAVPlayer::kDataSourceError, kStopDataSourceError},
    {MXCoreAVPlayer::kPrepareError, kStopPrepareError},
    {MXCoreAVPlayer::kPrepareTimeout, kStopPrepareError},
    {MXCoreAVPlayer::kAdPrepareTimeout, kStopPrepareError},
    {MXCoreAVPlayer::kNetworkDisconnected, kStopNetworkError},
    {MXCoreAVPlayer::kNetworkError, kStopNetworkError},
    {MXCoreAVPlayer::kNetworkTimeout, kStopNetworkError},
    {MXCoreAVPlayer::kSeekError, kStopSeekError},
};

QVariantList stopInfo(uint64_t code, uint64_t level2) { return {quint64{code}, quint64{level2}}; }

void postChange(const QVariantMap& userInfo = {}) {
  kit::Notifications::post("MXCoreAVPlayOnKVOChanged", userInfo);
}

int64_t loadingTimeout() {
  const QVariant group = MXVantorHelper::valueForGroup("network_retry_config");
  if (!group.isValid()) return kTimeoutWithoutSwitches;
  const int32_t seconds = MVHD_intValueForKey(group, "avplayer_timeout");
  return seconds != 0 ? seconds : kTimeoutWithoutKey;
}

}  // namespace

template <class News, class... Arguments>
void MXCoreAVPlayer::tell(News news, Arguments&&... arguments) {
  if (delegate) (delegate.get()->*news)(this, std::forward<Arguments>(arguments)...);
}

bool MXCoreAVPlayer::isInRateChangeMode() {
  return booleanOf(MXVantorHelper::valueForKey("vpm_avplayer_new", "player_new_core"));
}

void MXCoreAVPlayer::p_addQueuePlayerObserver() {
  connect(avPlayer(), &QueuePlayer::rateChanged, this, [] { postChange(); });
  connect(avPlayer(), &QueuePlayer::currentItemChanged, this, [this] {
    if (!mQueuePlayer->currentItem()) return;
    mCurrentPlayerItem = mQueuePlayer->currentItem();
    playstate.changeing = true;
    mItemIsNew = mVideoPrepared;
    postChange();
  });
}

void MXCoreAVPlayer::p_addObserver() {
  connect(avPlayer(), &QueuePlayer::itemStatusChanged, this, &MXCoreAVPlayer::onItemStatus);
  connect(avPlayer(), &QueuePlayer::likelyToKeepUpChanged, this, &MXCoreAVPlayer::onLikelyToKeepUp);
  connect(avPlayer(), &QueuePlayer::didPlayToEnd, this, &MXCoreAVPlayer::currentItemReachEnd);
  connect(avPlayer(), &QueuePlayer::failedToPlayToEnd, this,
          [this] { playerStopPlayBack(kNetworkDisconnected); });
  connect(avPlayer(), &QueuePlayer::bufferEmptyChanged, this, [](bool empty) {
    postChange({{"playbackBufferEmpty", empty}});
  });
  connect(avPlayer(), &QueuePlayer::presentationSizeChanged, this, [this] {
    mVideoSize = currentItem()->presentationSize;
    postChange();
  });
  connect(avPlayer(), &QueuePlayer::loadedTimeRangesChanged, this, [this] {
    const Item item = currentItem();
    updateLoadedTime();
    postChange({{"loadedRangeStart", item->currentTime},
                {"loadedRangeDuration", item->loadedUntil - item->currentTime},
                {"playedTime", mCurrentTime}});
  });
}

void MXCoreAVPlayer::p_registerNotifications() {
  connect(avPlayer(), &QueuePlayer::playbackResumed, this, &MXCoreAVPlayer::onPlaybackResumed);
  connect(avPlayer(), &QueuePlayer::playbackStalled, this, [this] {
    if (!isInRateChangeMode() || playstate.loading) return;
    handleBufferEmptyEvent(true);
    consoleLog("AVPlayer vpm new start loading");
  });
}

void MXCoreAVPlayer::p_addTimeObserver() {
  connect(avPlayer(), &QueuePlayer::timeTick, this, [this] {
    if (!playstate.seeking) updateCurrentTime(currentItem()->currentTime);
  });
}

void MXCoreAVPlayer::onItemStatus() {
  const QueueItem::Status itemStatus = currentItem()->status;
  playstate.pending = playstate.changeing = false;
  if (std::exchange(playstate.seeking, false)) playerNotifyWithMessage(kSeekComplete);
  if (itemStatus == QueueItem::kFailed) {
    playerPrepareFaild();
  } else {
    uploadVPM();
    currentItemReadyToPlay();
  }
  postChange({{"status", int{itemStatus}}});
}

void MXCoreAVPlayer::onLikelyToKeepUp(bool likely) {
  playstate.pending = !likely;
  if (likely && mAudioPlayer && std::exchange(playstate.seeking, false)) {
    playerNotifyWithMessage(kSeekComplete);
  }
  // In that mode loading ends when the picture moves, but the delegate paused us as it began.
  if (likely && playstate.loading && isInRateChangeMode()) onPlaybackResumed();
  postChange({{"playbackLikelyToKeepUp", likely}});
}

void MXCoreAVPlayer::onPlaybackResumed() {
  if (!isInRateChangeMode()) return;
  if (!std::exchange(mVideStarted, true)) {
    consoleLog("AVPlayer vpm new start play");
    p_sendVideoStartMessage();
  }
  if (!std::exchange(playstate.loading, false)) return;
  handleBufferEmptyEvent(false);
  consoleLog("AVPlayer vpm new end loading");
}

void MXCoreAVPlayer::uploadVPM() {
  if (std::exchange(mUploadedVPM, true)) return;
  const QString text = QString("cdnUrlReqDuration=%1;").arg(mAssetInitTime.elapsed());
  tell(&Delegate::schemePlayerCorvaCoreStatisticsDataProcess,
       QVariantMap{{"msgId", "1017"}, {"paramStr", text}});
}

void MXCoreAVPlayer::playerStartCheckLoading() {
  player_timeout = loadingTimeout();
  connect(&mLoadingCheckTimer, &QTimer::timeout, this, &MXCoreAVPlayer::p_loadingTimeout);
  mLoadingCheckTimer.start(1000 / kTicksPerSecond);
}

void MXCoreAVPlayer::playerEndCheckLoading() {
  mLoadingTicks = 0;
  mLoadingCheckTimer.stop();
  if (playstate.loading && mVideoPrepared && !isInRateChangeMode()) handleBufferEmptyEvent(false);
}

// A new item loads for at least one tick: its start is reported by the play() after the loading.
void MXCoreAVPlayer::p_loadingTimeout() {
  const bool isLoading = std::exchange(mItemIsNew, false) || playstate.seeking ||
                         playstate.pending || playstate.changeing || !mVideoPrepared;
  mLoadingTicks = isLoading ? mLoadingTicks + 1 : 0;
  if (mVideoPrepared && playstate.loading != isLoading) {
    playstate.loading = isLoading;
    if (!isInRateChangeMode()) handleBufferEmptyEvent(isLoading);
  }
  if (!isLoading || mLoadingTicks < player_timeout * kTicksPerSecond) return;
  playstate.loading = false;
  playerEndCheckLoading();
  playerStopPlayBack(mVideoPrepared ? kNetworkTimeout : kPrepareTimeout);
}

void MXCoreAVPlayer::handleBufferEmptyEvent(bool start) {
  const uint64_t showType = mCurrentShowType;
  if (!blockOf(showType)) return;
  if (showType == kShowFeature) playerNotifyWithMessage(start ? kStartLoading : kEndLoading);
  if (!start) return playerNotifyWithMessage(kAdEndLoading);
  playerNotifyWithMessage(showType == kShowMidAd ? kMidAdStartLoading : kAdStartLoading);
}

void MXCoreAVPlayer::playerNotifyWithMessage(uint64_t event, double info) {
  playerNotifyWithMessage(event, 0, 0, info);
}

void MXCoreAVPlayer::playerNotifyWithMessage(uint64_t event, uint64_t errorCode,
                                             uint64_t level2ErrorCode, double info) {
  for (const auto& [ending, code] : kStops) {
    if (event == ending) return p_stopPlaybackWithCode(code);
  }
  const int32_t number = truncatedInt32(info);
  const uint64_t showType = mCurrentShowType;
  switch (event) {
    case kSeekComplete:
      return tell(&Delegate::schemePlayerSeekDone);
    case kPrepared:
      mStatus = 2;
      return tell(&Delegate::schemePlayerPrepareDone);
    case kStartLoading:
      return p_onStartLoading();
    case kEndLoading:
      return p_onEndLoading();
    case kAdStart:
    case kMidAdStart:
      return tell(&Delegate::schemePlayerStartPlayVideoWithType,
                  event == kAdStart ? showType : kShowMidAd, curPlayerItemIndex(showType));
    case kAdEnd:
    case kMidAdEnd:
      return tell(&Delegate::schemePlayerFinishPlayVideoWithType,
                  event == kAdEnd ? showType : kShowMidAd, curPlayerItemIndex(showType));
    case kVideoStart:
      return tell(&Delegate::schemePlayerStartPlayVideoWithType, kShowFeature, 0);
    case kVideoEnd:
      return tell(&Delegate::schemePlayerFinishPlayVideoWithType, kShowFeature,
                  mFeature.items.size() - 1);
    case kMidAdStartLoading:
      return tell(&Delegate::schemePlayerBeginLoading, kShowMidAd);
    case kAdStartLoading:
      return tell(&Delegate::schemePlayerBeginLoading, kShowPreAd);
    case kAdEndLoading:
      return tell(&Delegate::schemePlayerEndLoading);
    case kBufferingUpdate:
      return tell(&Delegate::schemePlayerUpdateVideoLoadedTime, number);
    case kAdCountDown:
      return p_onADCountDown(number);
    case kPrepareNextVideoDone:
      return tell(&Delegate::schemePlayerPrepareNextVideoDone);
    case kPositionUpdate:
      return tell(&Delegate::schemePlayerUpdateVideoCurrentTime, number, 0);
    case kNetworkSpeed:
      return tell(&Delegate::schemePlayerUpdateNetworkSpeed, number);
    case kStopWithCodes:
      return p_stopPlaybackWithCode(errorCode, level2ErrorCode);
    case kMidAdPrepareError:
    case kMidAdDataError:
      return tell(&Delegate::schemePlayerStopWithErrorCode, kStopMidAdError,
                  stopInfo(kStopMidAdError, kStopMidAdError + kLevel2Offset));
  }
}

void MXCoreAVPlayer::p_onStartLoading() {
  const int seeking = playstate.seeking;
  tell(&Delegate::schemePlayerGeneralCorvaCoreMsg, kStartLoading,
       QVariantMap{{"param", seeking}, {"showType", quint64{kShowFeature}}});
  tell(&Delegate::schemePlayerBeginLoading, kShowFeature);
  kit::Notifications::post("MXCoreAVPlayOnStartLoading", QVariantMap{{"seeking", seeking}});
}

void MXCoreAVPlayer::p_onEndLoading() {
  tell(&Delegate::schemePlayerGeneralCorvaCoreMsg, kEndLoading,
       QVariantMap{{"param", 0}, {"showType", quint64{kShowFeature}}});
  tell(&Delegate::schemePlayerEndLoading);
  kit::Notifications::post("MXCoreAVPlayOnEndLoading");
}

void MXCoreAVPlayer::p_onADCountDown(int32_t seconds) {
  if (!playstate.playing || (mADCutdown > 0 && mADCutdown == seconds)) return;
  mADCutdown = seconds;
  tell(&Delegate::schemePlayerUpdateAdCutdownTime, seconds);
}

// The viewer has seen the film when a post-roll fails.
void MXCoreAVPlayer::playerStopPlayBack(uint64_t event) {
  playerNotifyWithMessage(mCurrentShowType == kShowPostAd ? kCompleted : event);
}

void MXCoreAVPlayer::p_stopPlaybackWithCode(uint64_t code) {
  p_stopPlaybackWithCode(code, code + kLevel2Offset);
  kit::Notifications::post("MXCoreAVPlayOvIzudIrror");
}

void MXCoreAVPlayer::p_stopPlaybackWithCode(uint64_t code, uint64_t level2ErrorCode) {
  if (auto* const receiver = std::exchange(delegate, nullptr).get()) {
    receiver->schemePlayerStopWithErrorCode(this, code, stopInfo(code, level2ErrorCode));
  }
}

void MXCoreAVPlayer::shuttle_ResponseDidRead(int64_t) {
  QTimer::singleShot(50, avPlayer(), &QueuePlayer::play);
}
