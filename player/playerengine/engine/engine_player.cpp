/*
 * Passes commands and questions on to an internal player, which holds the state of the play. The
 * constructor with an item makes the controller from its configuration, then the player on top of
 * it, and links the two before the statistics module goes in. The delegate and the session id are
 * kept with the controller. Without an item neither object exists, so whatever is called on such
 * an engine has to be overridden.
 */
#include "player/playerengine/engine/engine_player.h"

#include "player/playerengine/base/controller.h"
#include "player/playerengine/engine/player_internal.h"
#include "player/playerengine/statistics/manager/statistics_module.h"
#include "player/playerengine/statistics/recorders/time_cost.h"

// A module that the item does not enable stays null, and whoever reads the configuration has to
// check for that.
MXEngineConfiguration MXEngineConfiguration::configurationInstanceWithItem(
    const MXEngineConfigurationItem& item) {
  MXEngineConfiguration made{.configItem = item};
  if (item.enableVPM) made.vmpManager = std::make_shared<NPVIzudirEngineStatisticsModule>();
  if (item.enableVPMTimeCostCollect) {
    made.timeCostCollectModule = std::make_shared<NPVIzudirEngineStatisticsTimeCollectModule>();
  }
  return made;
}

MXEnginePlayer::MXEnginePlayer() = default;

// The controller is declared before the player, so it exists when the player takes its reference,
// and it is destroyed after the player.
MXEnginePlayer::MXEnginePlayer(const MXEngineConfigurationItem& item)
    : mController(std::make_unique<MXEngineController>(
          MXEngineConfiguration::configurationInstanceWithItem(item))),
      mPlayer(std::make_unique<MXEnginePlayerInternal>(*this, *mController)) {
  // Set before the module is installed, so that the controller already has its player by then.
  mController->player = mPlayer.get();
  if (const auto& module = mController->configuration.vmpManager)
    mController->installModule(module);
}

MXEnginePlayer::~MXEnginePlayer() {
  // An engine made without an item has nothing to shut down.
  if (!mPlayer) return;
  // `deinit` ends a running play and would report that to the delegate, so the delegate is taken
  // away first. If `deinit` was called before, the second call only finishes an end that is still
  // being reported.
  mController->playerDelegate = nullptr;
  mPlayer->deinit();
}

void MXEnginePlayer::setPlayerDelegate(kit::Weak<MXEnginePlayerDelegate> delegate) {
  // The reference is weak and is looked up at each report, so a delegate may go away before the
  // engine does.
  mController->playerDelegate = delegate;
}

void MXEnginePlayer::playWithMirvoVid(const QString& vid, const QString& quality,
                                      uint64_t decodeScheme, const QVariantMap& extraInfo) {
  mPlayer->playWithMirvoVid(vid, quality, decodeScheme, extraInfo);
}

void MXEnginePlayer::playWithPlayItem(const QVariantMap& item, const QString& quality,
                                      uint64_t decodeScheme, bool isLocalPlay,
                                      const QVariantMap& extraInfo) {
  mPlayer->playWithPlayItem(item, quality, decodeScheme, isLocalPlay, extraInfo);
}

void MXEnginePlayer::prepareMirvoVid(const QString& vid, const QString& quality,
                                     const QVariantMap& extraInfo) {
  mPlayer->prepareMirvoVid(vid, quality, extraInfo);
}

// This also matters when no play is running: between an end and its replay it keeps the replay
// from beginning.
void MXEnginePlayer::stop() { mPlayer->stop(); }
void MXEnginePlayer::deinit() { mPlayer->deinit(); }
void MXEnginePlayer::pause() { mPlayer->setPausing(true); }
void MXEnginePlayer::play() { mPlayer->setPausing(false); }
void MXEnginePlayer::seekToTime(double seconds) { mPlayer->seekToTime(seconds); }
void MXEnginePlayer::setQuality(const QString& name) { mPlayer->setQuality(name); }
void MXEnginePlayer::setLangcode(const QString& code) { mPlayer->setLangcode(code); }
void MXEnginePlayer::setVolume(float volume) { mPlayer->setVolume(volume); }
void MXEnginePlayer::setPlaybackSpeed(double speed) { mPlayer->setPlaybackSpeed(speed); }
void MXEnginePlayer::switchSubtitle(bool on) { mPlayer->switchSubtitle(on); }
// Only sets a flag on the player, where the neighbouring commands call a method.
void MXEnginePlayer::enableWaterMark(bool on) { mPlayer->showsWaterMark = on; }

void MXEnginePlayer::setSubtitleUrl(const QString& pathOrUrl) {
  mPlayer->setSubtitleUrl(pathOrUrl);
}

void MXEnginePlayer::setSubtitleOffset(double milliseconds) {
  mPlayer->setSubtitleOffset(milliseconds);
}

void MXEnginePlayer::setCoveredHeight(int height) { mPlayer->setCoveredHeight(height); }
void MXEnginePlayer::setFilmSubtitles(int track) { mPlayer->setFilmSubtitles(track); }
void MXEnginePlayer::setFilmSound(int track) { mPlayer->setFilmSound(track); }
std::vector<FilmTrack> MXEnginePlayer::filmTracks() const { return mPlayer->filmTracks(); }

void MXEnginePlayer::switchScreenModeTo(const MXEngineScreenMode& mode, bool) {
  // Of a screen mode only the frame reaches the player.
  mPlayer->setFrame(mode.frame);
}

// The getters read what the player keeps. It lives as long as the engine, so they still answer
// after an end or after `deinit`.
QString MXEnginePlayer::state() const { return mPlayer->state; }
QString MXEnginePlayer::playBackState() const { return mPlayer->playBackState; }
bool MXEnginePlayer::isPausing() const { return mPlayer->isPausing(); }
bool MXEnginePlayer::isLocalPlay() const { return mPlayer->isLocalPlay; }
QWidget* MXEnginePlayer::view() const { return mPlayer->view(); }
QString MXEnginePlayer::vid() const { return mPlayer->vid; }
QString MXEnginePlayer::quality() const { return mPlayer->quality; }
QString MXEnginePlayer::langcode() const { return mPlayer->langcode; }
QVariantMap MXEnginePlayer::upsInfo() const { return mPlayer->upsInfo; }
double MXEnginePlayer::duration() const { return mPlayer->duration; }
QSizeF MXEnginePlayer::getVideoSize() const { return mPlayer->videoSize; }
int64_t MXEnginePlayer::networkSpeed() const { return mPlayer->networkSpeed; }
int MXEnginePlayer::errorCode() const { return mPlayer->errorCode; }
// Comes from the configuration, not from the player. A replay keeps it, so both parts of such a
// play share one id.
QString MXEnginePlayer::sessionid() const { return mController->configuration.onePlaySessionId; }
