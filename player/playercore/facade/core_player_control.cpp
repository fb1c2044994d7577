// Playing, stopping, seeking, times and advertisements.

#include <QGuiApplication>
#include <QWidget>

#include "player/playercore/contracts/casting_player.h"
#include "player/playercore/facade/event_relay.h"
#include "player/playercore/support/log_manager.h"

namespace {
// Turns the caller's commands into calls on mInternalPlayer, the player in charge, and does
// without it when there is none. Play and pause first record the wish in playstate and then act,
// so that later steps can tell a wanted pause from a technical one. Seeks pass through
// beginSeek(), which may end the play through seekToEnd() instead. Ends reported through mRelay
// carry a stop code, and mPlayNumber shows whether a delegate has stopped or replaced the play
// during a callback.
constexpr UnitLog logLine{kCorePlayerBundle, "MXCorePlayer"};
}

void MXCorePlayer::play() {
  logLine("enter play");
  // Both flags change together because isPausing() reads one or the other, depending on
  // mAirplaying; the answer then stays right when casting starts or ends.
  playstate.pausing = playstate.airplaypausing = false;
  internalPlay();
  logLine("leave play");
}

void MXCorePlayer::internalPlay() {
  logLine(QString::asprintf("enter internalPlay :%d %d %d %d", playstate.pausing, playstate.stoping,
                            playstate.audiomode, playstate.backgroundmode));
  // Other callers than play() come here too, so a pause that the user asked for must still hold.
  // In background mode only audio mode goes on.
  if (!mInternalPlayer || !needPlayInBackground() || playstate.pausing || playstate.stoping) return;
  // The native player waits for data by itself; the others are held while they load.
  if (playstate.loading && !playsOnSoftwareScheme()) return;
  mInternalPlayer->play();
  logLine("leave play");
}

void MXCorePlayer::pause() {
  logLine("enter pause");
  playstate.pausing = playstate.airplaypausing = true;
  internalPause();
  logLine("leave pause");
}

void MXCorePlayer::pause2() {
  logLine("enter pause2");
  playstate.pausing = playstate.airplaypausing = true;
  internalPause2();
  logLine("leave pause2");
}

void MXCorePlayer::internalPause() {
  logLine("enter internalPause");
  if (mInternalPlayer) mInternalPlayer->pause();
}

void MXCorePlayer::internalPause2() {
  logLine("enter internalPause2");
  if (mInternalPlayer) mInternalPlayer->pause2();
}

void MXCorePlayer::stop() {
  logLine("enter stop");
  // The callbacks go first, so neither can be called for a play that the caller has given up.
  mPlaySucces = nullptr;
  mPlayFailed = nullptr;
  logLine("stop CurrentTime:" + fixedText(mCurrentTime) + " Duration:" + fixedText(mDuration),
          "episodejump");
  removeCastingView();
  playstate.stoping = true;
  // Steps that noted the earlier number now see that their play is over.
  ++mPlayNumber;
  // The local copy keeps the player alive through the call, even if mInternalPlayer is replaced
  // meanwhile.
  if (const SchemePlayer player = mInternalPlayer) {
    enableStayLong = true;
    playsOnSoftwareScheme() ? player->stop() : player->deinit();
    if (!playstate.stoping) {
      tell(&MXCorePlayerDelegate::corePlayerStopWithErrorCode, kStopStopped, QVariantList());
    }
    resetPlayState();
  }
  logLine("leave stop");
}

void MXCorePlayer::releaseCorePlayer() {
  if (!mInternalPlayer) return;
  removeCastingView();
  releaseInternalPlayerAsync();
  hostViewOf(nullptr);
  resetPlayState();
}

void MXCorePlayer::stopAndKeepingLastFrame() {
  if (!mInternalPlayer) return;
  // Unlike stop(), this leaves the callbacks in place and reports the end through the relay, after
  // the player has been paused and shut down.
  mInternalPlayer->pause();
  mInternalPlayer->deinit();
  stopInternalPlayer();
}

void MXCorePlayer::stopInternalPlayer() {
  logLine("enter stopInternalPlayer");
  mRelay->stop(kStopStopped, {});
}

void MXCorePlayer::setEnableLoadData(bool enable) {
  // Uses the internal calls, which leave playstate.pausing alone: a play that was paused before
  // loading was turned off stays paused when it is turned on again. The pause comes before the
  // player loses its data, and the play only after it may load again.
  if (!enable) internalPause();
  if (mInternalPlayer) mInternalPlayer->setEnableLoadData(enable);
  if (enable) internalPlay();
}

void MXCorePlayer::seekToTime(double time) {
  if (beginSeek(time) && mInternalPlayer) mInternalPlayer->seekToTime(std::max(time, 0.0));
}

void MXCorePlayer::seekToTime(double time, const std::function<void(bool)>& completionHandler) {
  if (beginSeek(time) && mInternalPlayer) {
    mInternalPlayer->seekToTime(std::max(time, 0.0), completionHandler);
  }
}

// Notes the target before the player moves, so currentTime() gives it at once; a negative time
// counts as 0. With a duration of 100, seeking to 120 in a started, ordinary play goes to
// seekToEnd() and returns false, and the caller must then not seek itself.
bool MXCorePlayer::beginSeek(double time) {
  playstate.seeking = true;
  mCurrentTime = std::max(time, 0.0);
  // A smooth switch under way does not survive a seek. The player drops it first, then the failure
  // path either tries the quality again or, for an automatic switch, lets it go.
  if (isSwitchingSmoothly() && mInternalPlayer) {
    mInternalPlayer->cancelSmoothSwitch();
    p_failedSmoothSwitchQuality();
  }
  if (!isPastTheEnd(time)) return true;
  seekToEnd();
  return false;
}

bool MXCorePlayer::isPastTheEnd(double time) {
  if (mIsLivePlaying || mGrows || enableLoop || !playstate.videostarting) return false;
  // An end of 0 means unknown and is never reached. With a tail of 2700 and a duration of 2760, a
  // seek to 2710 ends the play only when enableSkip is set.
  const auto hasReached = [time](double end) { return end > 0 && time >= end; };
  return (enableSkip && hasReached(tailDuration())) || hasReached(mDuration);
}

// Takes over a longer length from the player of a local file. If 60 seconds were known and it now
// reports 75, mDuration becomes 75 and mGrows keeps isPastTheEnd() from ending the play at a
// length that may still rise.
void MXCorePlayer::followGrowth() {
  if (!mLocalPlay || !playstate.videostarting || !mInternalPlayer) return;
  const double length = mInternalPlayer->duration();
  if (length <= mDuration) return;
  mDuration = length;
  mGrows = true;
}

void MXCorePlayer::seekToEnd() {
  using Delegate = MXCorePlayerDelegate;
  logLine(QString("enter seekToEnd hasPostAd:%1").arg(hasPostAd));
  // The delegate may stop or replace the play while it is being told. Comparing the number
  // afterwards keeps the seek or the stop below from hitting the next play.
  const uint64_t number = mPlayNumber;
  // With a closing advertisement still to come the play is not complete, so the player is moved to
  // the end of the video and no stop is reported.
  if (hasPostAd) {
    mCurrentTime = mDuration;
    tell(&Delegate::corePlayerUpdateVideoCurrentTime, mDuration, 0);
    if (number == mPlayNumber && mInternalPlayer) mInternalPlayer->seekToTime(mDuration);
    return;
  }
  tell(&Delegate::corePlayerUpdateVideoLoadedTime, mDuration);
  tell(&Delegate::corePlayerUpdateVideoCurrentTime, mDuration, 0);
  if (isAudioPlayerMode()) tell(&Delegate::corePlayerAudioPlayerEndPlay);
  if (number == mPlayNumber) mRelay->stop(kStopCompleted, {"jump_over_tail", ""});
}

// Adds up the slices of the current quality when no duration is known yet. Milliseconds win over
// seconds: slices of 300500 ms and, without milliseconds, 200 s give 500500 ms, thus 500.5. The
// result is kept; a sum of 0 is worked out again at the next call.
double MXCorePlayer::duration() {
  if (mDuration > 0 || !mPlayerItem) return mDuration;
  double milliseconds = 0;
  for (const auto& slice : mPlayerItem->videoURLsWithQuality(mQuality)) {
    milliseconds += slice->milliseconds > 0 ? slice->milliseconds : slice->seconds * 1000;
  }
  mDuration = milliseconds / 1000;
  logLine("duration CurrentTime:" + fixedText(mCurrentTime) + " Duration:" + fixedText(mDuration),
          "episodejump");
  return mDuration;
}

double MXCorePlayer::tailDuration() {
  return mPlayerItem && enableSkip && mPlayerItem->tail > 0 ? mPlayerItem->tail : duration();
}

bool MXCorePlayer::isAudioPlayerMode() const {
  return mAudioPlayer && mInternalPlayer == mAudioPlayer && playstate.audiomode;
}

uint64_t MXCorePlayer::currentShowType() const {
  return mInternalPlayer ? mInternalPlayer->currentShowType() : kShowNothing;
}

int64_t MXCorePlayer::readSize() const {
  return mInternalPlayer ? mInternalPlayer->currentReadSize() : 0;
}

void MXCorePlayer::setVolume(float volume) {
  // Kept even without a player, so that resetInternalPlayerVolume() can pass it on later.
  mVolume = volume;
  resetInternalPlayerVolume();
}

void MXCorePlayer::resetInternalPlayerVolume() {
  if (mInternalPlayer) mInternalPlayer->setVolume(mVolume);
}

void MXCorePlayer::setAuiet(bool quiet) {
  // Goes through setVolume(), so it overwrites mVolume: ending the quiet gives 1, not the level
  // from before.
  if (mInternalPlayer) setVolume(quiet ? 0 : 1);
}

void MXCorePlayer::setRate(float rate) {
  // The new rate is stored in any case, but the player hears of it only when it differs.
  if (std::exchange(mRate, rate) != rate && mInternalPlayer) mInternalPlayer->setRate(rate);
}

void MXCorePlayer::setEnableStereoAudio(bool enable) {
  // Without a player only the wish is stored; stereomode changes only when a player is there to be
  // told.
  if (std::exchange(mEnableStereoAudio, enable) == enable || !mInternalPlayer) return;
  playstate.stereomode = enable;
  mInternalPlayer->enhanceAudioPlay(enable);
}

void MXCorePlayer::skipCurrentAd() {
  if (mInternalPlayer) mInternalPlayer->skipCurrentVideo();
}

void MXCorePlayer::skipAd(int32_t count) {
  if (mInternalPlayer) mInternalPlayer->skipAd(count);
}

void MXCorePlayer::startAdInteract() {
  if (mInternalPlayer) mInternalPlayer->startAdInteract();
}

bool MXCorePlayer::addPostAdURLItems(const MXCoreURLItems& items) {
  // seekToEnd() relies on this flag, so it is true only when a player has accepted the items.
  hasPostAd = mInternalPlayer && mInternalPlayer->addPostAdURLItems(items);
  setHlsCacheBufferEnd();
  return hasPostAd;
}

bool MXCorePlayer::addMidAdURLItems(const MXCoreURLItems& items) {
  // The player gets both kinds through the same call; this flag alone keeps them apart.
  mAddedStanderAd = false;
  return mInternalPlayer && mInternalPlayer->addMidAdURLItems(items);
}

bool MXCorePlayer::addStandarAdURLItems(const MXCoreURLItems& items) {
  mAddedStanderAd = true;
  return mInternalPlayer && mInternalPlayer->addMidAdURLItems(items);
}

void MXCorePlayer::playMidAdFromVideoPlayedTime(double playedTime, int64_t adStartTime) {
  logLine(QString("enter playMidAdFromVideoPlayedTime played:%1 adStartTime:%2 ")
              .arg(playedTime)
              .arg(adStartTime));
  if (mInternalPlayer) mInternalPlayer->playMidAdFromVideoPlayedTime(playedTime, adStartTime);
}

void MXCorePlayer::playStandardAdVideoPlayedTime(double playedTime, int64_t adStartTime) {
  logLine(QString("enter playStandardAdVideoPlayedTime played:%1 adStartTime:%2 ")
              .arg(playedTime)
              .arg(adStartTime));
  if (mInternalPlayer) mInternalPlayer->playMidAdFromVideoPlayedTime(playedTime, adStartTime);
}

void MXCorePlayer::playBackupAD(const QString& url, int64_t duration) {
  if (mInternalPlayer) mInternalPlayer->playBackupAd(url, duration);
}

void MXCorePlayer::playPostAD() {
  if (mInternalPlayer) mInternalPlayer->playPostAD();
}

void MXCorePlayer::registerSystemEvents() {
  // Keep the returned connection, since deregisterSystemEvents() can only undo the latest one.
  // Every state but active counts as leaving, and the player is then notified unless the play is
  // live or in audio mode.
  mSystemEvents = connect(qGuiApp, &QGuiApplication::applicationStateChanged, this,
                          [this](Qt::ApplicationState state) {
                            if (state == Qt::ApplicationActive) {
                              playstate.backgroundmode = false;
                            } else if (mInternalPlayer && !mIsLivePlaying && !isAudioPlayerMode()) {
                              mInternalPlayer->appResignActiveNotify();
                            }
                          });
}

void MXCorePlayer::deregisterSystemEvents() { disconnect(mSystemEvents); }
