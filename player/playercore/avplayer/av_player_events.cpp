// The numbered events, and what the delegate is told of each.

#include "player/playercore/avplayer/av_player.h"
#include "player/playercore/contracts/scheme_player_delegate.h"
#include "player/playercore/support/core_utility.h"
#include "sdk/kit/notifications.h"

namespace {

using Delegate = MXCoreSchemePlayerDelegate;

// Added to a stop code to form its default second-level code: code 5 would give 90005.
constexpr uint64_t kLevel2Offset = 90000;

// The order matters to the receiver: first the stop code, then the second-level code.
QVariantList stopInfo(uint64_t code, uint64_t level2) { return {quint64{code}, quint64{level2}}; }

}  // namespace

// Calls a delegate method with this player as its first argument, or does nothing without a
// delegate. The delegate is looked up at each call, so once a stop has cleared it, later news is
// dropped. The other arguments are evaluated by the caller even when nobody listens.
template <class News, class... Arguments>
void MXCoreAVPlayer::tell(News news, Arguments&&... arguments) {
  if (delegate) (delegate.get()->*news)(this, std::forward<Arguments>(arguments)...);
}

void MXCoreAVPlayer::playerNotifyWithMessage(uint64_t event, double info) {
  playerNotifyWithMessage(event, 0, 0, info);
}

// Looks the event up in the two tables and calls its handler; an event found in neither is
// silently ignored, so a new one needs a row here. The error codes reach only kStopWithCodes, and
// info reaches only the handlers that take a number.
void MXCoreAVPlayer::playerNotifyWithMessage(uint64_t event, uint64_t errorCode,
                                             uint64_t level2ErrorCode, double info) {
  static constexpr std::pair<Event, void (MXCoreAVPlayer::*)()> kPlain[] = {
      {kSeekComplete, &MXCoreAVPlayer::p_onSeekComplete},
      {kPrepared, &MXCoreAVPlayer::p_onPrepared},
      {kStartLoading, &MXCoreAVPlayer::p_onStartLoading},
      {kEndLoading, &MXCoreAVPlayer::p_onEndLoading},
      {kAdStart, &MXCoreAVPlayer::p_onADStart},
      {kAdEnd, &MXCoreAVPlayer::p_onADEnd},
      {kMidAdStart, &MXCoreAVPlayer::p_onMidAdStart},
      {kMidAdEnd, &MXCoreAVPlayer::p_onMidAdEnd},
      {kVideoStart, &MXCoreAVPlayer::p_onVideoStart},
      {kVideoEnd, &MXCoreAVPlayer::p_onVideoEnd},
      {kMidAdStartLoading, &MXCoreAVPlayer::p_onMidAdStartLoading},
      {kAdStartLoading, &MXCoreAVPlayer::p_onAdStartLoading},
      {kAdEndLoading, &MXCoreAVPlayer::p_onAdEndLoading},
      {kPrepareNextVideoDone, &MXCoreAVPlayer::p_onPrepareNextVideoDone},
      {kMidAdPrepareError, &MXCoreAVPlayer::p_onMidAdPrepareError},
      {kMidAdDataError, &MXCoreAVPlayer::p_onMidAdDataError},
      {kCompleted, &MXCoreAVPlayer::p_onPlayedCompleted},
      {kPlayError, &MXCoreAVPlayer::p_ovIzudIrror},
      {kDataSourceError, &MXCoreAVPlayer::p_onDataSourceError},
      {kPrepareError, &MXCoreAVPlayer::p_onPrepareError},
      {kPrepareTimeout, &MXCoreAVPlayer::p_onPrepareTimeoutError},
      {kAdPrepareTimeout, &MXCoreAVPlayer::p_onPreparedADTimeout},
      {kNetworkDisconnected, &MXCoreAVPlayer::p_onNetworkDisconnected},
      {kNetworkError, &MXCoreAVPlayer::p_onNetworkError},
      {kNetworkTimeout, &MXCoreAVPlayer::p_onNetworkTimeout},
      {kSeekError, &MXCoreAVPlayer::p_onSeekError},
  };
  static constexpr std::pair<Event, void (MXCoreAVPlayer::*)(int32_t)> kWithNumber[] = {
      {kBufferingUpdate, &MXCoreAVPlayer::p_onBufferingUpdate},
      {kAdCountDown, &MXCoreAVPlayer::p_onADCountDown},
      {kPositionUpdate, &MXCoreAVPlayer::p_onCurrentPositionUpdate},
      {kNetworkSpeed, &MXCoreAVPlayer::p_onNetworkSpeedUpdate},
  };
  // Goes straight to the form with two codes, which tells the delegate but posts no notification.
  if (event == kStopWithCodes) return p_stopPlaybackWithCode(errorCode, level2ErrorCode);
  for (const auto& [known, handler] : kPlain) {
    if (event == known) return (this->*handler)();
  }
  for (const auto& [known, handler] : kWithNumber) {
    // The number arrives as a double and is cut to 32 bits for the delegate.
    if (event == known) return (this->*handler)(truncatedInt32(info));
  }
}

void MXCoreAVPlayer::p_onSeekComplete() { tell(&Delegate::schemePlayerSeekDone); }

void MXCoreAVPlayer::p_onPrepared() {
  // Set before the delegate is told, so that playBackgroundAudio() already works from within its
  // callback.
  mStatus = 2;
  tell(&Delegate::schemePlayerPrepareDone);
}

// Serves pre-rolls and post-rolls alike: mCurrentShowType tells the delegate which it is. Finding
// the index can itself report a play error when there is no current item, even before tell() looks
// for a delegate.
void MXCoreAVPlayer::p_onADStart() {
  tell(&Delegate::schemePlayerStartPlayVideoWithType, mCurrentShowType,
       curPlayerItemIndex(mCurrentShowType));
}

// Must run before mCurrentShowType moves on to the next block, or the type and index would no
// longer be those of the ad that ended.
void MXCoreAVPlayer::p_onADEnd() {
  tell(&Delegate::schemePlayerFinishPlayVideoWithType, mCurrentShowType,
       curPlayerItemIndex(mCurrentShowType));
}

void MXCoreAVPlayer::p_onMidAdStart() {
  tell(&Delegate::schemePlayerStartPlayVideoWithType, kShowMidAd,
       curPlayerItemIndex(mCurrentShowType));
}

void MXCoreAVPlayer::p_onMidAdEnd() {
  tell(&Delegate::schemePlayerFinishPlayVideoWithType, kShowMidAd,
       curPlayerItemIndex(mCurrentShowType));
}

void MXCoreAVPlayer::p_onVideoStart() {
  tell(&Delegate::schemePlayerStartPlayVideoWithType, kShowFeature, 0);
}

void MXCoreAVPlayer::p_onVideoEnd() {
  // The index is that of the last feature item, so a single item gives 0.
  tell(&Delegate::schemePlayerFinishPlayVideoWithType, kShowFeature, mFeature.items.size() - 1);
}

void MXCoreAVPlayer::p_onMidAdStartLoading() {
  tell(&Delegate::schemePlayerBeginLoading, kShowMidAd);
}

void MXCoreAVPlayer::p_onAdStartLoading() { tell(&Delegate::schemePlayerBeginLoading, kShowPreAd); }

void MXCoreAVPlayer::p_onAdEndLoading() { tell(&Delegate::schemePlayerEndLoading); }

void MXCoreAVPlayer::p_onBufferingUpdate(int32_t seconds) {
  tell(&Delegate::schemePlayerUpdateVideoLoadedTime, seconds);
}

void MXCoreAVPlayer::p_onPrepareNextVideoDone() {
  tell(&Delegate::schemePlayerPrepareNextVideoDone);
}

void MXCoreAVPlayer::p_onCurrentPositionUpdate(int32_t seconds) {
  tell(&Delegate::schemePlayerUpdateVideoCurrentTime, seconds, 0);
}

void MXCoreAVPlayer::p_onNetworkSpeedUpdate(int32_t speed) {
  tell(&Delegate::schemePlayerUpdateNetworkSpeed, speed);
}

// Sends a stop code but keeps the delegate, unlike p_stopPlaybackWithCode. A failed mid-roll
// therefore does not cut off the news of the feature that follows.
void MXCoreAVPlayer::p_onMidAdPrepareError() {
  tell(&Delegate::schemePlayerStopWithErrorCode, kStopMidAdError,
       stopInfo(kStopMidAdError, kStopMidAdError + kLevel2Offset));
}

void MXCoreAVPlayer::p_onMidAdDataError() { p_onMidAdPrepareError(); }

// A normal end takes the same path as an error: the delegate is told once and then let go.
void MXCoreAVPlayer::p_onPlayedCompleted() { p_stopPlaybackWithCode(kStopCompleted); }

void MXCoreAVPlayer::p_ovIzudIrror() { p_stopPlaybackWithCode(kStopPlayError); }

void MXCoreAVPlayer::p_onDataSourceError() { p_stopPlaybackWithCode(kStopDataSourceError); }

void MXCoreAVPlayer::p_onPrepareError() { p_stopPlaybackWithCode(kStopPrepareError); }

// Both timeouts of preparing share the code of a failed prepare, so the delegate cannot tell them
// apart by it.
void MXCoreAVPlayer::p_onPrepareTimeoutError() { p_stopPlaybackWithCode(kStopPrepareError); }

void MXCoreAVPlayer::p_onPreparedADTimeout() { p_stopPlaybackWithCode(kStopPrepareError); }

// The three network events likewise become one stop code.
void MXCoreAVPlayer::p_onNetworkDisconnected() { p_stopPlaybackWithCode(kStopNetworkError); }

void MXCoreAVPlayer::p_onNetworkError() { p_stopPlaybackWithCode(kStopNetworkError); }

void MXCoreAVPlayer::p_onNetworkTimeout() { p_stopPlaybackWithCode(kStopNetworkError); }

void MXCoreAVPlayer::p_onSeekError() { p_stopPlaybackWithCode(kStopSeekError); }

// The delegate hears of the loading twice, first as a general message whose param is 1 during a
// seek and 0 otherwise, then as the plain call. The notification carries the same flag to other
// listeners.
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
  // Time ticks can come several times within a second, and a number already told is dropped: with
  // 15 seconds to go, ticks at 3.2 and 3.7 both give 12, and the second is ignored. Starting a
  // block resets mADCutdown to 0, which lets its first number through.
  if (!playstate.playing || (mADCutdown > 0 && mADCutdown == seconds)) return;
  mADCutdown = seconds;
  tell(&Delegate::schemePlayerUpdateAdCutdownTime, seconds);
}

// The viewer has seen the film when a post-roll fails.
void MXCoreAVPlayer::p_stopPlayBack(uint64_t event) {
  // For example, a network timeout during a post-roll reaches the delegate as a completed
  // playback.
  playerNotifyWithMessage(mCurrentShowType == kShowPostAd ? kCompleted : event);
}

// Fills in the default second-level code and posts the notification, even if there was no delegate
// left to tell.
void MXCoreAVPlayer::p_stopPlaybackWithCode(uint64_t code) {
  p_stopPlaybackWithCode(code, code + kLevel2Offset);
  kit::Notifications::post("MXCoreAVPlayOvIzudIrror");
}

void MXCoreAVPlayer::p_stopPlaybackWithCode(uint64_t code, uint64_t level2ErrorCode) {
  // The delegate is taken away before it is called, so it hears of one stop at most, and a second
  // stop raised from within its callback finds nobody. No member is touched after the call, as the
  // receiver may let go of the player there.
  if (auto* const receiver = std::exchange(delegate, nullptr).get()) {
    receiver->schemePlayerStopWithErrorCode(this, code, stopInfo(code, level2ErrorCode));
  }
}

void MXCoreAVPlayer::uploadVPM() {
  // Sent once for a player, from the first item status that is not a failure. The time is in
  // milliseconds since initWithAVPlayerItems() began.
  if (std::exchange(mUploadedVPM, true)) return;
  const QString text = QString("cdnUrlReqDuration=%1;").arg(mAssetInitTime.elapsed());
  tell(&Delegate::schemePlayerCorvaCoreStatisticsDataProcess,
       QVariantMap{{"msgId", "1017"}, {"paramStr", text}});
}
