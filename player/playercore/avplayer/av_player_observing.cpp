// What the queue player does, and whether it is loading.

#include "player/playercore/avplayer/av_player.h"
#include "player/playercore/queueplayer/queue_player.h"
#include "player/playercore/support/core_utility.h"
#include "player/playercore/support/log_manager.h"
#include "player/playercore/support/vantor_helper.h"
#include "sdk/kit/notifications.h"
#include "sdk/values/safe_value.h"

namespace {

// The loading timer thus fires every 100 milliseconds, and the tick counts below are tenths of a
// second.
constexpr int kTicksPerSecond = 10;
// In ticks. A seek that finds its data in the buffer is over by then.
constexpr int64_t kSeekWithoutLoading = 3;
// This timeout and the next are in seconds, unlike the ticks above.
constexpr int64_t kTimeoutWithoutSwitches = 50;
constexpr int64_t kTimeoutWithoutKey = 15;

void postChange(const QVariantMap& userInfo = {}) {
  kit::Notifications::post("MXCoreAVPlayOnKVOChanged", userInfo);
}

// The result is in seconds. Without the group it is 50, with a group whose value is 0 it is 15,
// and otherwise it is the configured number.
int64_t loadingTimeout() {
  const QVariant group = MXVantorHelper::valueForGroup("network_retry_config");
  if (!group.isValid()) return kTimeoutWithoutSwitches;
  const int32_t seconds = MVHD_intValueForKey(group, "avplayer_timeout");
  return seconds != 0 ? seconds : kTimeoutWithoutKey;
}

}  // namespace

// Chooses who reports starts and loading. When it is on, the resuming and stalling of the queue
// player do; when it is off, play() and the loading timer do. It is looked up at each call, not
// stored here.
bool MXCoreAVPlayer::isInRateChangeMode() {
  return booleanOf(MXVantorHelper::valueForKey("vpm_avplayer_new", "player_new_core"));
}

template <class... Signals>
void MXCoreAVPlayer::stopObserving(Signals... observed) {
  (disconnect(avPlayer(), observed, this, nullptr), ...);
}

void MXCoreAVPlayer::p_addQueuePlayerObserver() {
  connect(avPlayer(), &QueuePlayer::rateChanged, this, [] { postChange(); });
  connect(avPlayer(), &QueuePlayer::currentItemChanged, this, [this] {
    // An emptied queue is ignored, so mCurrentPlayerItem keeps the last item and currentItem() can
    // still answer after the queue has run out.
    if (!mQueuePlayer->currentItem()) return;
    mCurrentPlayerItem = mQueuePlayer->currentItem();
    // Counts as loading until onItemStatus clears it.
    playstate.changeing = true;
    // Needed only after the first prepare; before that the timer treats the player as loading
    // anyway.
    mItemIsNew = mVideoPrepared;
    postChange();
  });
}

void MXCoreAVPlayer::p_addObserver() {
  connect(avPlayer(), &QueuePlayer::itemStatusChanged, this, &MXCoreAVPlayer::onItemStatus);
  connect(avPlayer(), &QueuePlayer::likelyToKeepUpChanged, this, &MXCoreAVPlayer::onLikelyToKeepUp);
  connect(avPlayer(), &QueuePlayer::didPlayToEnd, this, [this] {
    currentItemReachEnd();
    // Runs after the move to the next item. Panoramas and Dolby are left out, as in
    // attachOutput().
    if (!mParonomic && !mDolby) addPixelOutput();
  });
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
    // The copy keeps the item alive and the same throughout, even if the delegate changes the
    // current item while it is told of the loaded time. An item at 20 that is loaded until 50
    // gives a start of 20 and a duration of 30.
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
  connect(avPlayer(), &QueuePlayer::timeTick, this, &MXCoreAVPlayer::p_addPeriodicTimeObserver);
}

void MXCoreAVPlayer::p_addPeriodicTimeObserver() {
  // During a seek the ticks are held back, so the delegate does not see the old position again.
  if (!playstate.seeking) updateCurrentTime(currentItem()->currentTime);
}

void MXCoreAVPlayer::p_removeQueuePlayerObserver() {
  stopObserving(&QueuePlayer::rateChanged, &QueuePlayer::currentItemChanged);
}

// Must list the same signals as p_addObserver(), or a forgotten one would still reach the player
// after a reset.
void MXCoreAVPlayer::p_removeObserver() {
  stopObserving(&QueuePlayer::itemStatusChanged, &QueuePlayer::likelyToKeepUpChanged,
                &QueuePlayer::didPlayToEnd, &QueuePlayer::failedToPlayToEnd,
                &QueuePlayer::bufferEmptyChanged, &QueuePlayer::presentationSizeChanged,
                &QueuePlayer::loadedTimeRangesChanged);
}

void MXCoreAVPlayer::p_deregisterNotifications() {
  stopObserving(&QueuePlayer::playbackResumed, &QueuePlayer::playbackStalled);
}

void MXCoreAVPlayer::p_removeTimeObserver() { stopObserving(&QueuePlayer::timeTick); }

void MXCoreAVPlayer::onItemStatus() {
  const QueueItem::Status itemStatus = currentItem()->status;
  playstate.pending = playstate.changeing = false;
  // A status settles a seek still under way, and the delegate hears of that before it hears that
  // the item is ready or failed.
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
  // For an audio player, enough buffered data also counts as the end of a seek.
  if (likely && mAudioPlayer && std::exchange(playstate.seeking, false)) {
    playerNotifyWithMessage(kSeekComplete);
  }
  // In that mode loading ends when the picture moves, but the delegate paused us as it began.
  if (likely && playstate.loading && isInRateChangeMode()) onPlaybackResumed();
  postChange({{"playbackLikelyToKeepUp", likely}});
}

void MXCoreAVPlayer::onPlaybackResumed() {
  if (!isInRateChangeMode()) return;
  // mVideStarted is cleared when an item ends or a mid-roll begins, so each of those gets its own
  // start message.
  if (!std::exchange(mVideStarted, true)) {
    consoleLog("AVPlayer vpm new start play");
    p_sendVideoStartMessage();
  }
  if (!std::exchange(playstate.loading, false)) return;
  handleBufferEmptyEvent(false);
  consoleLog("AVPlayer vpm new end loading");
}

void MXCoreAVPlayer::p_startTimer() {
  player_timeout = loadingTimeout();
  connect(&mLoadingCheckTimer, &QTimer::timeout, this, &MXCoreAVPlayer::p_loadingTimeout);
  mLoadingCheckTimer.start(1000 / kTicksPerSecond);
}

void MXCoreAVPlayer::p_stopTimer() {
  mLoadingTicks = 0;
  mLoadingCheckTimer.stop();
  if (playstate.loading && mVideoPrepared && !isInRateChangeMode()) handleBufferEmptyEvent(false);
}

// A new item loads for at least one tick: its start is reported by the play() after the loading.
void MXCoreAVPlayer::p_loadingTimeout() {
  // Counts the ticks of one seek; loading is assumed from the fourth, about 0.4 seconds in.
  mSeekTicks = playstate.seeking ? mSeekTicks + 1 : 0;
  // The exchange stands first so that the flag is used up on this tick, whatever the other
  // conditions say.
  const bool isLoading = std::exchange(mItemIsNew, false) || mSeekTicks > kSeekWithoutLoading ||
                         playstate.pending || playstate.changeing || !mVideoPrepared;
  mLoadingTicks = isLoading ? mLoadingTicks + 1 : 0;
  // Before the first prepare nothing is reported, though the ticks still count towards the
  // timeout.
  if (mVideoPrepared && playstate.loading != isLoading) {
    playstate.loading = isLoading;
    if (!isInRateChangeMode()) handleBufferEmptyEvent(isLoading);
  }
  // With a timeout of 15 seconds this takes 150 loading ticks in a row; a single tick without
  // loading starts the count again.
  if (!isLoading || mLoadingTicks < player_timeout * kTicksPerSecond) return;
  // Cleared first, so that p_stopTimer() does not report an end of loading just before the stop.
  playstate.loading = false;
  p_stopTimer();
  p_stopPlayBack(mVideoPrepared ? kNetworkTimeout : kPrepareTimeout);
}

void MXCoreAVPlayer::handleBufferEmptyEvent(bool start) {
  const uint64_t showType = mCurrentShowType;
  // After a reset the show type is kShowNothing, which has no block, and no message goes out.
  if (!blockOf(showType)) return;
  if (showType == kShowFeature) playerNotifyWithMessage(start ? kStartLoading : kEndLoading);
  if (!start) return playerNotifyWithMessage(kAdEndLoading);
  playerNotifyWithMessage(showType == kShowMidAd ? kMidAdStartLoading : kAdStartLoading);
}

void MXCoreAVPlayer::shuttle_ResponseDidRead(int64_t) {
  // The queue player is the context of the timer, so the call is dropped if it is destroyed within
  // the 50 milliseconds.
  QTimer::singleShot(50, avPlayer(), &QueuePlayer::play);
}
