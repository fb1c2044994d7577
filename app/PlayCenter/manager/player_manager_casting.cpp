// Casting the loaded video, following the cast, and going on in the window after it.

#include "app/ComponentCenter/controls/alert.h"
#include "app/NUVNotification/commands.h"
#include "app/PlayCenter/cast_player/wireless_player.h"
#include "app/PlayCenter/cast_support/cast_source.h"
#include "app/PlayCenter/control_bar/control_bar.h"
#include "app/PlayCenter/error_page/error_page.h"
#include "app/PlayCenter/manager/player_manager.h"
#include "player/playerengine/engine/engine_player.h"
#include "player/playerengine/prerequest/prerequest_manager.h"
#include "sdk/values/safe_value.h"

MXCoreWirelessPlayer* PlayerManager::castPlayer() { return MXCoreWirelessPlayer::shardeInstance(); }

void PlayerManager::projCurrentVideo(const QVariantMap& deviceInfo) {
  // Before its first picture a film may have no address, and a file no length.
  if (mPlayer && mPlayer->state() != kStateVideoPlaying) {
    mChosenRenderer = deviceInfo;
    return;
  }
  double end = mPlayerModel.upsMediaInfo.duration;
  QString film = MVHD_stringValueForKey(mPlayerModel.playParam, command_keys::kFilepath);
  if (mPlayerModel.isOnlinePlayType()) {
    mCastStream = chosenStream();
    film = MVHD_stringValueForKey(mCastStream, "m3u8_url");
    end = MVHD_floatValueForKey(mCastStream, "milliseconds_video") / kMillisecondsPerSecond;
  }
  const QString url = addressForRenderer(film);
  if (url.isEmpty()) {
    // It plays in the window, and the renderer must not go on with the video before.
    if (mPlayerModel.isWireless) quitWirelessPlay(true);
    return;
  }

  mCastFilm = filmName();
  updateDuration(end);    // the end page has put the bar back
  mMediaErrorVC->hide();  // a finished video can be cast from its end page
  addPlayonlineRecord();  // it may be a minute behind the picture
  castPlayer()->playWithUrl(url, deviceInfo,
                            {{"videoId", presentText(mPlayerModel.upsMediaInfo.encodeid)}},
                            getCurrentProjPlayTime(), end, nullptr);
  // A cast that was refused has told nothing, but its overlay hides the picture all the same.
  pauseBeneathCast();
  wirelessModel(true);
  MXEPrerequestManager::sharedManager()->cancel();
}

void PlayerManager::recastIfCasting() {
  // Until a switch has ended, the model names the old stream. The first picture leads here again.
  if (mPlayer && mPlayer->state() != kStateVideoPlaying) return;
  const QVariantMap chosen = std::exchange(mChosenRenderer, {});
  if (!chosen.isEmpty()) return projCurrentVideo(chosen);
  if (!mPlayerModel.isWireless) return;
  if (castPlayer()->playsUnfollowed()) {
    if (mCastFilm == filmName()) return rejoinCast();
  } else if (castPlayer()->isPlaying() && mCastStream == chosenStream()) {
    return;  // a switch has failed
  }
  projCurrentVideo(castPlayer()->currentPlayDeviceInfo());
}

QVariantMap PlayerManager::chosenStream() const {
  return mPlayerModel.getProjVideoStream(mPlayerModel.currentQuality, mPlayerModel.currentLang());
}

// The window was closed, and the renderer has played on.
bool PlayerManager::isCastUnseen() const {
  return mPlayerModel.isWireless && !mPlayer && !mPlay.hasTime && mCastFilm == filmName() &&
         castPlayer()->currentTime() > 0;
}

void PlayerManager::rejoinCast() {
  castPlayer()->rejoin();
  updateDuration(castPlayer()->duration());
  updatePlayState(castPlayer()->isPausing() ? PlayState::Paused : PlayState::Playing);
  updateTime(castPlayer()->currentTime());
  addPlayonlineRecord();
}

// Empty when there is none, and then the viewer may be told why.
QString PlayerManager::addressForRenderer(const QString& film) const {
  if (film.isEmpty()) return {};
  const CastSource source = CastSource::of(film);
  if (!source.refusal.isEmpty()) showAlertWithMessageText(source.refusal, mRootLayerVC);
  return source.isOnlyHere ? castPlayer()->getHttpFileUrl(source.address) : source.address;
}

double PlayerManager::getCurrentProjPlayTime() const {
  const bool isKnown = mPlayerModel.isOnlinePlayType() && mWatched.place();
  return isKnown ? double(mWatched.place()->resumePoint()) : 0;
}

// Not by pausePlayer, which during a cast would pause the renderer.
void PlayerManager::pauseBeneathCast() {
  const QString state = playbackStates();
  if (state == kPlaybackStatePlaying || state == kPlaybackStateLoadingNextPlay) mPlayer->pause();
}

void PlayerManager::wirelessModel(bool casting) {
  if (!casting) mChosenRenderer.clear();
  mPlayerModel.isWireless = casting;
  mRootLayerVC->wirelessModel(casting);
  mTitleVC->wirelessModel(casting);
  mControllerVC->wirelessModel(casting);
}

void PlayerManager::schemeWirelessPlayerPreparePlay(Sender) {
  pauseBeneathCast();
  isWirelessPlayReady = true;
  mCastHasEnded = false;
  wirelessModel(true);
}

void PlayerManager::schemeWirelessPlayerStartPlay(Sender) {
  castPlayer()->setVolume(levelOf(savedVolume()));
}

void PlayerManager::schemeWirelessPlayerUpdateVideoCurrentTime(Sender, double time) {
  if (mPlayerModel.isWireless) updateTime(time);
}

void PlayerManager::schemeWirelessPlayerPausePlay(Sender) {
  if (mPlayerModel.isWireless) updatePlayState(PlayState::Paused);
}

void PlayerManager::schemeWirelessPlayerContinuePlay(Sender) {
  if (mPlayerModel.isWireless) updatePlayState(PlayState::Playing);
}

void PlayerManager::schemeWirelessPlayerStop(Sender, uint64_t, const QVariantList&) {
  isWirelessPlaying = false;
  addPlayonlineRecord();
  wirelessModel(false);
  startLocalPlayAfterWirelessPlay();
}

// The window has been closed. A cast that plays goes on, and the next video will follow it there.
// One that has failed is over: the next video plays in the window.
void PlayerManager::rlStopPlay() {
  stopPlayer();
  mChosenRenderer.clear();
  MXEPrerequestManager::sharedManager()->cancel();
  MXCoreWirelessPlayerView* overlay = castPlayer()->view();
  if (!mPlayerModel.isWireless || !overlay) return;
  if (overlay->curViewMode() == MXCoreWirelessPlayerView::kFailed) leaveCast();
}

void PlayerManager::leaveCast() {
  castPlayer()->stopEx(true);
  wirelessModel(false);
  if (QWidget* overlay = castPlayer()->view()) overlay->hide();
}

// The bar and the renderer may both tell of the end.
void PlayerManager::cbStopWirelessTrialPaly(const QString& trialTime) {
  if (!mPlayerModel.isWireless || std::exchange(mCastHasEnded, true)) return;
  const bool isWatched = trialTime.isNull();
  if (isWatched) mControllerVC->moveToEnd();
  addPlayonlineRecord();
  quitWirelessPlay(!isWatched);
}

void PlayerManager::quitWirelessPlay(bool backToWindow) {
  if (!backToWindow) return endByMultiScreen();
  leaveCast();
  startLocalPlayAfterWirelessPlay();
}

// A file has no play record, but the bar shows how far the renderer came. If that never began to
// play, the window goes on where it stands.
void PlayerManager::startLocalPlayAfterWirelessPlay() {
  if (!mPlayer) return restartPlayer();  // the video had ended here before it was cast
  const bool isOnline = mPlayerModel.isOnlinePlayType();
  const int position =
      MVHD_asInt(isOnline ? getCurrentProjPlayTime() : mControllerVC->currentTime());
  resumePlayer();
  if (isOnline || position > 0) seekPlayer(position);
}
