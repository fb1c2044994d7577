// Playing, seeking, and the settings.

#include <QSemaphore>

#include <cmath>

#include "player/playercore/avplayer/av_player.h"
#include "player/playercore/contracts/scheme_player_delegate.h"
#include "player/playercore/queueplayer/av_player_view.h"
#include "player/playercore/queueplayer/queue_player.h"
#include "player/playercore/support/log_manager.h"
#include "sdk/kit/serial_queue.h"

namespace {
constexpr UnitLog logLine{kCorePlayerBundle, "MXCoreAVPlayer"};
constexpr double kEndMargin = 0.5;  // a seek to within so many seconds of the end is one to the end
}  // namespace

// Applies the speed only when the queue player was found ready; the view is marked as playing in
// either case.
void MXCoreAVPlayer::play() {
  if (mPlayerView) mPlayerView->setCurrentIsPlayingVideo(true);
  if (continuePlayAudioPlayer()) checkPlayBackSpeed();
}

// mStatus becomes 2 in p_onPrepared, so before that this returns false and leaves the play flags
// untouched.
bool MXCoreAVPlayer::playBackgroundAudio() { return mStatus == 2 && continuePlayAudioPlayer(); }

// The flags are set before the readiness check, so a play asked for too early is still recorded in
// playstate although the call returns false.
bool MXCoreAVPlayer::continuePlayAudioPlayer() {
  playstate.pausing = false;
  playstate.playing = true;
  if (!mQueuePlayer->isReady()) return false;
  playInternal();
  // The delegate may have paused us at the news of the start.
  if (playstate.playing) mQueuePlayer->play();
  return true;
}

// In rate change mode onPlaybackResumed reports the start instead, once playback has really
// resumed.
void MXCoreAVPlayer::playInternal() {
  if (mVideoPrepared && !isInRateChangeMode()) p_sendVideoStartMessage();
}

void MXCoreAVPlayer::pause() {
  playstate.playing = false;
  if (mPlayerView) mPlayerView->setCurrentIsPlayingVideo(false);
  pause2();
}

// Unlike pause(), this leaves playstate.playing as it was, so a later checkPlayBackSpeed() may set
// a non-zero rate again.
void MXCoreAVPlayer::pause2() {
  playstate.pausing = true;
  mQueuePlayer->pause();
}

void MXCoreAVPlayer::checkPlayBackSpeed() {
  // With a speed of 1.5, the rate is 0 after pause() and 1.5 after play(). A speed chosen during a
  // pause is thus kept and takes effect at the next play().
  mQueuePlayer->setRate(playstate.pausing && !playstate.playing ? 0 : mPlaybackSpeed);
}

void MXCoreAVPlayer::setPlaybackSpeed(double speed) {
  if (mQueuePlayer->currentItem()) consoleLog("setPlaybackSpeed:" + QString::number(speed));
  mPlaybackSpeed = speed;
  checkPlayBackSpeed();
}

float MXCoreAVPlayer::rate() const { return mQueuePlayer->rate(); }
void MXCoreAVPlayer::setRate(float rate) { mQueuePlayer->setRate(rate); }

void MXCoreAVPlayer::setVolume(float volume) {
  if (std::exchange(mVolume, volume) != volume) mQueuePlayer->setVolume(volume);
}

bool MXCoreAVPlayer::isPlaying() const {
  return !playstate.seeking && !playstate.pending && rate() != 0;
}

void MXCoreAVPlayer::seekToTime(double time) {
  if (mCurrentShowType == kShowFeature) seekWithMargin(time, kEndMargin, mLocalPlay);
}

bool MXCoreAVPlayer::seekTime(double time) {
  return (mCurrentShowType == kShowFeature || isAudioMode) && seekWithMargin(time, 0, false);
}

// Returns true only if a seek was started. A target at the end counts as finishing the item and
// gives false: with a duration of 100 and a margin of 0.5, 99.5 is already the end. A duration of
// 0 means the length is unknown, and the end test is skipped.
bool MXCoreAVPlayer::seekWithMargin(double time, double endMargin, bool playsOnLocally) {
  const Item item = mQueuePlayer->currentItem();
  if (!item || item->status != QueueItem::kReadyToPlay || mPostAdWillPlay) return false;
  if (duration() > 0 && time >= duration() - endMargin) {
    // Set before the item is ended, so that a further seek is refused while the end is being
    // handled.
    mPostAdWillPlay = true;
    currentItemReachEnd();
    return false;
  }
  mQueuePlayer->cancelPendingSeeks();
  // Set after the old seeks are cancelled: if that runs an old handler, it cannot clear the flag
  // of the new seek.
  playstate.seeking = true;
  mSeekTicks = 0;
  playerSeekToTime(time, [this, playsOnLocally](bool finished) {
    // An interrupted seek leaves the flag set, since a newer one may be under way; local playback
    // does not wait for that.
    if (finished || playsOnLocally) playstate.seeking = false;
    checkPlayBackSpeed();
    if (!playstate.seeking) playerNotifyWithMessage(kSeekComplete);
  });
  return true;
}

void MXCoreAVPlayer::playerSeekToTime(double time, SeekHandler handler) {
  // Turns a time on the whole time line into one within the item, in whole seconds: 75.8 with a
  // base of 60 seeks to 15.
  mQueuePlayer->seekToTime(std::trunc(time - mPlayedBaseTime), std::move(handler));
}

// The view stays owned by the player until it gets a parent; deinit() deletes it only if it has
// none.
QWidget* MXCoreAVPlayer::view() const { return mPlayerView; }

QWidget* MXCoreAVPlayer::playerLayer() const {
  return mPlayerView ? mPlayerView->playerLayer() : nullptr;
}

void MXCoreAVPlayer::videoFrameSwitchTo(const QRectF& frame, const QRectF& oldFrame) {
  logLine("enter videoFrameSwitchTo");
  if (delegate) delegate->schemePlayerVideoFrameSwitchTo(this, frame, oldFrame);
}

void MXCoreAVPlayer::flushLastFrame() {
  if (mPlayerView) mPlayerView->flushLastFrame();
}

kit::SerialQueue& MXCoreAVPlayer::captureGifQueue() {
  static kit::SerialQueue queue;
  return queue;
}

QSemaphore& MXCoreAVPlayer::captureGifSemaphore() {
  // Shared by all players and created with no permits, so an acquire blocks until someone has
  // released.
  static QSemaphore semaphore;
  return semaphore;
}

void MXCoreAVPlayer::setSpheer(bool on) {
  mParonomic = on;
  if (mPlayerView) mPlayerView->setSpheer(on);
}

void MXCoreAVPlayer::setGyroscope(bool on) {
  if (mPlayerView) mPlayerView->setGyroscope(on);
}

void MXCoreAVPlayer::setSpheerNormalized(bool on) {
  if (mPlayerView) mPlayerView->setSpheerNormalized(on);
}

void MXCoreAVPlayer::setSpheerSplitSight(bool on) {
  if (mPlayerView) mPlayerView->setVRMode(on);
}

void MXCoreAVPlayer::setSpheerSplitSightVertical(bool on) {
  if (mPlayerView) mPlayerView->setVRModelVertical(on);
}

void MXCoreAVPlayer::setRotationMatrix(const float* matrix, int64_t length) {
  if (mPlayerView) mPlayerView->setRotationMatrix(matrix, length);
}

void MXCoreAVPlayer::setNeedSightEnhance(bool on) {
  if (mPlayerView) mPlayerView->setNeedSightEnhance(on);
  setYellowLine(on);
  // The gyroscope goes off whichever way the enhancement is switched.
  setGyroscope(false);
}

void MXCoreAVPlayer::setNeedSightEnhanceStatus(bool on) {
  if (mPlayerView) mPlayerView->setNeedSightEnhanceStatus(on);
}

void MXCoreAVPlayer::setYellowLine(bool on) {
  if (mPlayerView) mPlayerView->setYellowLine(on);
}

QVariantMap MXCoreAVPlayer::getVideoInformation() const {
  return {{"VIDEO_WIDTH_INPIXEL", mVideoSize.width()},
          {"VIDEO_HEIGHT_INPIXEL", mVideoSize.height()}};
}
