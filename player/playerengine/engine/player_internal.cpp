// The internal player's life, its reports and its commands.

#include "player/playerengine/engine/player_internal.h"

#include "player/playercore/facade/core_player.h"
#include "player/playercore/support/host.h"
#include "player/playerengine/base/controller.h"
#include "player/playerengine/engine/controller_view.h"
#include "player/playerengine/playinfo/play_model.h"
#include "player/playerengine/statistics/manager/statistics_module.h"
#include "player/playerengine/statistics/recorders/time_cost.h"
#include "sdk/kit/serial_queue.h"

// Owns the core and its view, and provides the reporting and posting that the rest of the player
// builds on. There are two states, that of the play and that of the picture; enter and
// updatePlaybackState store the new value, relay it to the modules, then tell the delegate unless
// a module's reaction has made the report stale. Commands test the state, remember what must
// outlast a start, and pass the value to the core. Readings shows modules a narrow side of the
// core through references, so it must not outlive the core or mTailDuration.
class MXEnginePlayerInternal::Readings : public MXEngineCoreReadings {
 public:
  Readings(MXCorePlayer& core, const double& tail) : mCore(core), mTailDuration(tail) {}

  uint64_t scheme() const override { return mCore.scheme(); }
  uint64_t quality() const override { return mCore.quality(); }
  bool isFeedMode() const override { return mCore.isFeedMode; }
  bool isShuttleOn() const override { return MXCorePlayer::isShuttleOn(); }
  double tailDuration() const override { return mTailDuration; }
  void getPlayerInfoBeforeDestroy() override { mCore.getPlayerInfoBeforeDestroy(); }
  QVariantMap getVideoInformation() const override { return mCore.getVideoInformation(); }
  QVariantMap getVideoDownloadInfo() const override { return mCore.getVideoDownloadInfo(); }
  QVariantMap getVideoFlowInfo() const override { return mCore.getVideoFlowInfo(); }

 private:
  MXCorePlayer& mCore;
  const double& mTailDuration;
};

// Relies on the order of the members: the readings and the view are made from mCore, which is
// therefore declared before them and destroyed after the readings.
MXEnginePlayerInternal::MXEnginePlayerInternal(MXEnginePlayer& face, MXEngineController& controller)
    : mFace(face),
      mController(controller),
      mCore(std::make_unique<MXCorePlayer>()),
      mReadings(std::make_unique<Readings>(*mCore, mTailDuration)),
      mView(new MXEngineControllerView(mCore->view())) {
  mCore->delegate = this;
}

// mView is a QPointer, so if Qt has already deleted the view with its parent, this deletes null,
// which does nothing. Otherwise the view goes while the core still exists.
MXEnginePlayerInternal::~MXEnginePlayerInternal() { delete mView; }

MXEngineCoreReadings* MXEnginePlayerInternal::player() { return mReadings.get(); }
QWidget* MXEnginePlayerInternal::view() const { return mView; }

// On false a caller must return at once, since the fields may belong to another play by then. An
// unchanged state is reported again, so a caller that doesn't want this tests first, as
// startAdvertisement does.
bool MXEnginePlayerInternal::enter(const QString& to, const QVariantMap& userInfo) {
  const uint64_t number = mPlayNumber;
  const QString from = std::exchange(state, to);
  logState(from);
  mController.relay(&MXEngineModule::moduleControllerPlayerStateSwitchTo, to, from, userInfo);
  if (auto* delegate = mController.playerDelegate.get(); delegate && number == mPlayNumber) {
    delegate->enginePlayerPlayerStateSwitchTo(&mFace, to, from, userInfo);
  }
  return number == mPlayNumber;
}

void MXEnginePlayerInternal::updatePlaybackState() {
  const QString& whileLoading =
      isPausing() ? kPlaybackStateLoadingNextPause : kPlaybackStateLoadingNextPlay;
  const QString& whileReady = isPausing() ? kPlaybackStatePausing : kPlaybackStatePlaying;
  const bool waits = isLoading() || (mSwitch && mSwitch->hasNoPicture);
  // No picture outranks waiting, and waiting outranks the pause. A viewer who pauses in a stall
  // gets kPlaybackStateLoadingNextPause, and kPlaybackStatePausing once loading ends.
  const QString& to = !mHasPicture ? kPlaybackStateStoped : waits ? whileLoading : whileReady;
  // Makes the method cheap to call after any change that might matter.
  if (to == playBackState) return;

  const QString from = std::exchange(playBackState, to);
  mController.relay(&MXEngineModule::moduleControllerPlaybackStateSwitchTo, to, from,
                    QVariantMap());
  // Compares the state, not the play number: if a module paused during the relay, the nested call
  // has already told the delegate the newer state, and this older one must not follow it.
  if (auto* delegate = mController.playerDelegate.get(); delegate && playBackState == to) {
    delegate->enginePlayerPlaybackStateSwitchTo(&mFace, to, from, {});
  }
}

void MXEnginePlayerInternal::laterInThisPlay(std::function<void()> step) {
  // The number is that of the moment of posting. A step is dropped if the play has changed since,
  // or if this object is gone.
  kit::postToMain([self = QPointer(this), number = mPlayNumber, step = std::move(step)] {
    if (self && self->mPlayNumber == number) step();
  });
}

void MXEnginePlayerInternal::logState(const QString& from) const {
  const auto host = PlayerHost::current();
  if (!host || !host->log) return;
  host->log("MXEnginePlayer_Log", 1, "",
            QString("%1 -> %2 session:%3 quality:%4 position:%5 code:%6")
                .arg(from, state, mController.configuration.onePlaySessionId, quality,
                     QString::number(currentTime, 'f', 1), QString::number(errorCode)));
}

bool MXEnginePlayerInternal::playsFeature() const {
  // A quality switch counts as playing, so pausing, seeking and positions go on working during it.
  return state == kStateVideoPlaying || state == kStateQualitySwitching;
}

double MXEnginePlayerInternal::trialLimit() const {
  return mModel && !isLivePlay ? mModel->trialTime : 0;
}

void MXEnginePlayerInternal::setPausing(bool pausing) {
  if (!playsFeature() && state != kStateAdvPlaying) return;
  setIsPausing(pausing);
  pausing ? mCore->pause() : mCore->play();
  updatePlaybackState();
}

void MXEnginePlayerInternal::seekToTime(double seconds) {
  if (!playsFeature() || isLivePlay) return;
  const double goal = seconds > 0 ? seconds : 0;
  // With a trial of 360 seconds, a seek to 360 or beyond ends the play instead of moving. The end
  // is posted so that its reports don't run inside the caller's call.
  if (trialLimit() > 0 && goal >= trialLimit()) {
    return laterInThisPlay([this] { end(kEndTrialLimit); });
  }
  // Closes a seek that may still be open. This must precede setIsSeeking(true), because closeSeek
  // clears that flag.
  if (!closeStallAndSeek("seek")) return;
  seekGoalTime = goal;
  if (auto* module = statistics()) module->playerStartSeekWithExtraInfo({});
  setIsSeeking(true);
  // Shows the goal at once. The next accepted position is measured from here, so the leap doesn't
  // count as time played.
  currentTime = goal;
  mCore->seekToTime(goal);
}

void MXEnginePlayerInternal::setVolume(float volume) {
  if (!mIsDeinited) mCore->setVolume(volume);
}

void MXEnginePlayerInternal::setPlaybackSpeed(double speed) {
  if (mIsDeinited) return;
  mCore->setPlaybackSpeed(speed);
  // Before the first call the setting is empty and equals no speed, so that call is recorded in
  // any case. Later a repeated speed isn't.
  if (std::exchange(mSettings.speed, speed) == speed) return;
  if (auto* module = statistics()) module->setPlaybackSpeedEvent(speed);
}

void MXEnginePlayerInternal::switchSubtitle(bool on) {
  if (mIsDeinited) return;
  mSettings.subtitlesOn = on;
  mCore->switchSubtitle(on);
  if (auto* delegate = mController.playerDelegate.get()) {
    delegate->enginePlayerSwitchSubtitle(&mFace, on, {});
  }
}

void MXEnginePlayerInternal::setSubtitleUrl(const QString& pathOrUrl) {
  if (mIsDeinited) return;
  mSettings.subtitleUrl = pathOrUrl;
  // An outside subtitle and a track of the film exclude each other, and the latest choice wins.
  // Without this, takeLengthsAndGiveSettings would give the core both at the next start.
  mCall.subtitleTrack.reset();
  mCore->setSubtitleUrl(pathOrUrl);
}

void MXEnginePlayerInternal::setSubtitleOffset(double milliseconds) {
  if (mIsDeinited) return;
  mSettings.subtitleOffset = milliseconds;
  mCore->setSubtitleOffset(milliseconds);
}

void MXEnginePlayerInternal::setFilmSubtitles(int track) {
  if (!playsFeature()) return;
  mSettings.subtitleUrl.reset();
  mCall.subtitleTrack = track;
  mCore->setFilmSubtitles(track);
}

void MXEnginePlayerInternal::setFilmSound(int track) {
  // Kept in any state: before the feature plays, startCore puts it into the item. A new play call
  // replaces it together with mCall.
  mCall.soundTrack = track;
  if (playsFeature()) mCore->setFilmSound(track);
}

std::vector<FilmTrack> MXEnginePlayerInternal::filmTracks() const {
  return playsFeature() ? mCore->filmTracks() : std::vector<FilmTrack>();
}

void MXEnginePlayerInternal::setCoveredHeight(int height) {
  if (!mIsDeinited) mCore->setCoveredHeight(height);
}

void MXEnginePlayerInternal::setFrame(const QRect& frame) {
  if (mView && !mIsDeinited) mView->setFrame(frame);
}

NPVIzudirEngineStatisticsModule* MXEnginePlayerInternal::statistics() const {
  return mController.configuration.vmpManager.get();
}

void MXEnginePlayerInternal::stamp(const char* event) const {
  if (const auto& collector = mController.configuration.timeCostCollectModule) {
    collector->addTimeCostCollectEvent(event, {});
  }
}

void MXEnginePlayerInternal::closeStall(const QString& userAction) {
  if (auto* module = statistics()) module->endloadingEventWithUserAction(userAction, {});
}

void MXEnginePlayerInternal::closeSeek(const QString& userAction) {
  if (auto* module = statistics()) module->playerEndSeekWithUserAction(userAction, {});
  // Cleared even when there are no statistics to tell.
  setIsSeeking(false);
}

// The delegate hears of a stall's end, and may do anything there.
bool MXEnginePlayerInternal::closeStallAndSeek(const QString& userAction) {
  const uint64_t number = mPlayNumber;
  closeStall(userAction);
  if (number != mPlayNumber) return false;
  closeSeek(userAction);
  return true;
}
