// What the viewer asks for in the window, and what the window is told in return.

#include "app/ComponentCenter/network/json_client.h"
#include "app/ComponentCenter/settings/data_manager.h"
#include "app/ComponentCenter/settings/settings_keys.h"
#include "app/NUVNotification/commands.h"
#include "app/PlayCenter/cast_player/wireless_player.h"
#include "app/PlayCenter/control_bar/control_bar.h"
#include "app/PlayCenter/manager/player_manager.h"
#include "app/PlayCenter/play_record/play_log_items.h"
#include "app/UserCenter/session/user_manager.h"
#include "player/playerengine/engine/engine_player.h"
#include "sdk/values/safe_value.h"

namespace {

// Carries the viewer's wishes to whatever is playing, and the news of the play back to the window.
// A command goes to the renderer while mPlayerModel.isWireless is set, and otherwise to the engine
// in mPlayer, which may be null. News reaches the root layer and the control bar through the
// update and switch methods. The film's clock runs through updateTime, which lets one time per
// second pass and asks for a watch record at intervals. The flags of the current play lie in mPlay
// and the last recorded place in mWatched, so a change in one command can alter what the next
// record says.
constexpr int kUsualVolume = 60;
constexpr int kFullVolume = 100;
// Counted in film time, since updateTime tests the position: at double speed a record comes twice
// as often by the clock.
constexpr int kSecondsBetweenRecords = 60;
constexpr std::chrono::milliseconds kFullScreenDelay{100};

void logCommand(const char* name) { qInfo("PlayerManager：%s", name); }

// The volume is kept as a double and written only when it differs from the stored one. With
// nothing stored yet the comparison fails too, so the first volume is written.
void saveVolume(int volume) {
  THDataManager* settings = THDataManager::sharedManager();
  const QVariant value = double(volume);
  if (settings->exportWithObjectForKey(settings_keys::kPlayerVolume) != value)
    settings->importWithObject(value, settings_keys::kPlayerVolume);
}

SwitchNotice qualityNotice(const QString& quality, const QString& oldQuality = {}) {
  return {.switchType = SwitchNotice::kQuality, .qualityParam = quality, .oldQuality = oldQuality};
}

SwitchNotice languageNotice(const QString& code) {
  return {.switchType = SwitchNotice::kLanguage, .languageParam = code};
}

}  // namespace

void PlayerManager::pausePlayer() {
  logCommand(__func__);
  mControllerVC->progressView->seekAtOnce();  // later it would end the pause
  if (mPlayerModel.isWireless) {
    // The renderer has to pause before the window is told: during a cast updatePlayState drops a
    // Paused unless castPlayer() itself reports a pause. The engine needs no such call, because
    // its own state callback updates the window.
    castPlayer()->pause();
    updatePlayState(PlayState::Paused);
  } else if (mPlayer) {
    mPlayer->pause();
  }
  addPlayonlineRecord();
}

void PlayerManager::resumePlayer() {
  logCommand(__func__);
  mWatched.takeOver();
  if (mPlayerModel.isWireless) {
    castPlayer()->play();
    updatePlayState(PlayState::Playing);
  } else if (mPlayer) {
    mPlayer->play();
  }
}

// In the engine a seek also resumes a paused film, which is why pausePlayer carries out a waiting
// seek before it pauses. Setting hasTime by hand lets the record at the end through, as
// addPlayonlineRecord refuses a play that has had no time yet.
void PlayerManager::seekPlayer(int seconds) {
  logCommand(__func__);
  mWatched.takeOver();
  if (mPlayerModel.isWireless) {
    castPlayer()->seekToTime(seconds);
  } else if (mPlayer) {
    mPlayer->seekToTime(seconds);
    // The first time may stay away for long, and the place would be forgotten.
    if (mPlayer->playBackState() != kPlaybackStateStoped) mPlay.hasTime = true;
    // A seek beyond the trial may have ended the play.
    if (mPlayer && mPlayer->isPausing()) mPlayer->play();
  }
  addPlayonlineRecord();
}

// The volume runs from 0 to 100. It must be saved before restoreVolume, which reads the stored
// value back and gives it to the engine and the bar; in the other order they would get the old
// one.
void PlayerManager::volumeChange(int volume) {
  logCommand(__func__);
  if (mPlayerModel.isWireless) castPlayer()->setVolume(levelOf(volume));
  saveVolume(volume);
  restoreVolume();
}

// Not a renderer's, which gets it as its cast begins: the viewer may have changed it there since.
void PlayerManager::restoreVolume() {
  const int volume = savedVolume();
  if (mPlayer) mPlayer->setVolume(levelOf(volume));
  mControllerVC->updateVolume(volume);
}

// The cast comes before the division: 60 gives 0.6, where whole numbers would give 0 for anything
// below 100.
float PlayerManager::levelOf(int volume) { return float(volume) / kFullVolume; }

// With nothing stored, 60 is both returned and saved, so later calls find it. A stored value out
// of range is bounded for the caller only: 130 is returned as 100, but stays 130 in the settings.
int PlayerManager::savedVolume() {
  const QVariant saved =
      THDataManager::sharedManager()->exportWithObjectForKey(settings_keys::kPlayerVolume);
  if (saved.isValid()) return std::clamp(MVHD_asInt(saved), 0, kFullVolume);
  saveVolume(kUsualVolume);
  return kUsualVolume;
}

void PlayerManager::playSpeed(double speed) {
  logCommand(__func__);
  if (mPlayer) mPlayer->setPlaybackSpeed(speed);
  // One decimal is kept, so 2 is reported as "mvmac_speed_open_2.0". The report goes out even when
  // there is no player.
  MVJsonClient::sharedInstance()->reportPV("mvmac_speed_open_" + QString::number(speed, 'f', 1));
}

// A language is either a sound track inside the film or a stream of its own. For a track, mTracks
// decides and follow() carries it out, with no new stream and no new cast. For a stream, the name
// is turned into a code; an unknown name changes no language, but the play information is still
// read again.
void PlayerManager::switchLang(const QString& name) {
  logCommand(__func__);
  if (!mPlayer) return;
  if (mPlayerModel.offersFilmSound()) return follow(mTracks.chooseSound(name));
  if (const QString code = VideoLangTool::sharedInstance()->langCodeForLang(name); !code.isNull()) {
    // Noted before setLangcode replaces it: if the switch fails, switchDidFinish gives this code
    // to the bar as the language that stays.
    mPlay.oldLanguage = mPlayer->langcode();
    mPlayerModel.wantedLang = code;
    mPlayer->setLangcode(code);
  }
  if (mPlayer) prasePlaylist(playInformation());
  recastIfCasting();
}

void PlayerManager::switchResolution(const QString& quality) {
  logCommand(__func__);
  // A null quality leaves the stream alone and only renews a cast. The old quality needs no note
  // here, as updateCurrentQuality has kept it in mPlay.oldquality.
  if (mPlayer && !quality.isNull()) mPlayer->setQuality(quality);
  recastIfCasting();
}

void PlayerManager::fullScreen() {
  logCommand(__func__);
  setWindowLevel(mPlayerWC->window(), kNormalWindowLevel);
  // The toggle comes 100 ms later from the event loop, after the window level has gone back to
  // normal. With the window controller as context, Qt drops the call if the controller is
  // destroyed before then.
  QTimer::singleShot(kFullScreenDelay, playerWC(), &PlayerWindowController::toggleFullScreen);
}

void PlayerManager::startRender(const QSizeF& videoSize) {
  mPlayerWC->startPlay(videoSize);
  // An upright picture, such as 720 by 1280, hides the episode list; a square one does not.
  if (videoSize.height() > videoSize.width()) mPlayerMediaListVC->hide();
  updateOnlinePlayInfoFinish();
  // The speed chosen in the bar is carried over to the new picture. Neither 0 nor 1 asks for a
  // change.
  if (const double speed = mControllerVC->currentPlaySpeed(); speed != 0 && speed != 1)
    mPlayer->setPlaybackSpeed(speed);
  restoreVolume();
  qInfo("startRender");
}

void PlayerManager::updateTime(double time) {
  const int64_t second = MVHD_asLongLong(time);
  // Times of 12.1 and 12.3 are both second 12, and only the first goes further. As lastUpdateTime
  // starts at 0 with each picture, a film played from its beginning counts as having a time only
  // from second 1 on.
  if (std::exchange(mPlay.lastUpdateTime, second) == second) return;
  mPlay.hasTime = true;
  mWatched.runOn();
  followGrowth();
  mRootLayerVC->updateTime(time);
  mControllerVC->updateTime(time);
  const double duration = mPlayer ? mPlayer->duration() : 0;
  // Takes the seconds that remain, and is left out while the length is unknown.
  if (duration > 0) followEnd(duration - time);
  // The first time after a picture starts is recorded wherever it lies, then each full minute of
  // the film: a play resumed at 95 records at 95, 120 and 180.
  if (std::exchange(mPlay.waitFirstUpdateTime, false) || second % kSecondsBetweenRecords == 0)
    addPlayonlineRecord();
}

// The place comes from the bar, or from the renderer for a cast that isCastUnseen() reports. A
// place equal to the last one recorded for such a cast is not written again, but the timer may
// still be started.
void PlayerManager::addPlayonlineRecord() {
  const bool isUnseen = isCastUnseen();
  if (!mPlay.hasTime && !isUnseen) return;
  const int time =
      MVHD_asInt(isUnseen ? castPlayer()->currentTime() : mControllerVC->currentTime());
  // An unseen cast may have ended long ago, and its entry may have been deleted or outrun since.
  const bool isKnown = isUnseen && mWatched.place() && mWatched.place()->point == time;
  if (mPlayerModel.isOnlinePlayType() && !isKnown)
    mWatched.moveTo(initWithPlayModel(mPlayerModel, time));
  // An unseen cast keeps the timer going while the renderer plays; otherwise it depends on the
  // viewer being logged in.
  if (isUnseen ? castPlayer()->isPlaying() : UserManager::sharedInstance()->is_login)
    mPlayOnlineRecordTimer.start();
}

void PlayerManager::updateCacheTime(double fraction) { mControllerVC->updateCacheTime(fraction); }

void PlayerManager::updateDuration(double duration) {
  mRootLayerVC->updateDuration(duration);
  mControllerVC->updateDuration(duration);
}

// A file may still be written while it plays.
void PlayerManager::followGrowth() {
  // Left alone while the viewer seeks, so that the scale does not change under the hand.
  if (!mPlayer || !mPlayer->isLocalPlay() || mPlayerModel.isWireless || mControllerVC->isSeeking())
    return;
  const double length = mPlayer->duration();
  // Stores and compares in one step: with 600 in the model and 605 from the engine, the model
  // takes 605 and the window is told once.
  if (std::exchange(mPlayerModel.upsMediaInfo.duration, length) != length) updateDuration(length);
}

void PlayerManager::updatePlayState(PlayState state) {
  // During a cast the engine pauses too, and that is not what the bar shows.
  if (mPlayerModel.isWireless && state == PlayState::Paused && !castPlayer()->isPausing()) return;
  mRootLayerVC->updateState(state);
  mControllerVC->updateState(state);
}

void PlayerManager::updateBufferState(bool buffering) {
  // The engine's waiting is not shown during a cast. The end of waiting does not pass through
  // here: the playback callback gives it to the root layer directly.
  if (!mPlayerModel.isWireless) mRootLayerVC->updateBufferState(buffering);
}

void PlayerManager::updateCurrentQuality(const QString& quality) {
  mPlay.oldquality = quality;
  mPlayerModel.currentQuality = quality;
  mControllerVC->updateCurrentQuality(quality);
}

void PlayerManager::updateCurrentLang(const QString& name) {
  const UpsMediaInfoModel& media = mPlayerModel.upsMediaInfo;
  // Without a name the bar gets the one listed for this video's id, or an empty text, and the
  // model keeps its current language.
  if (name.isEmpty())
    return mControllerVC->updateCurrentLang(media.langDicByVid.value(media.encodeid, ""));
  mPlayerModel.setCurrentLang(name);
  mControllerVC->updateCurrentLang(name);
}

void PlayerManager::updateQualityDic(const QualityDic& qualities) {
  mControllerVC->updateQualityDic(qualities);
}

void PlayerManager::updateLangArray(const QStringList& names) {
  mControllerVC->updateLangArrary(names);
}

void PlayerManager::updateLangCodeDic(const LangCodeDic& codes) {
  mControllerVC->updateLangCodeDic(codes);
}

// One engine message may name a quality, a language or both, and the caller passes on both. An
// empty text means that this part did not change, and the same holds for the language methods
// below.
void PlayerManager::qualitySwitchStart(const QString& quality) {
  if (!quality.isEmpty()) mControllerVC->switchStart(qualityNotice(quality));
}

void PlayerManager::qualitySwitchEnd(const QString& quality) {
  // The exchange reads the old quality and stores the new one together: going from A to B, the
  // notice names B with A as the old one, and oldquality is B afterwards.
  if (!quality.isEmpty())
    mControllerVC->switchEnd(qualityNotice(quality, std::exchange(mPlay.oldquality, quality)));
}

void PlayerManager::qualitySwitchFailed(const QString& quality) {
  if (!quality.isEmpty()) mControllerVC->switchFailed(qualityNotice(quality));
}

void PlayerManager::langSwitchStart(const QString& code) {
  if (code.isEmpty()) return;
  if (!mPlayerModel.isWireless) mRootLayerVC->showSwitchLangView();
  mControllerVC->switchStart(languageNotice(code));
}

void PlayerManager::langSwitchEnd(const QString& code) {
  if (!code.isEmpty()) mControllerVC->switchEnd(languageNotice(code));
}

void PlayerManager::langSwitchFailed(const QString& code) {
  if (!code.isEmpty()) mControllerVC->switchFailed(languageNotice(code));
}

void PlayerManager::showPlayErrorView(const OPError& error, const QString& vid) {
  mRootLayerVC->resetController();
  const QRect frame = mPlayerWC->window()->geometry();
  // The top left corner stays, and each side grows to the page's size only if it is smaller: were
  // the page 600 by 400, a window of 900 by 300 would become 900 by 400.
  mPlayerWC->resetWindowErrorPage(
      {frame.topLeft(), frame.size().expandedTo(PlayerWindowController::kErrorPageSize)});
  mRootLayerVC->showErrorPage(error, vid);
}

QString PlayerManager::rlShareVideoParam() {
  // A play without an id gives a null text, so callers must expect to have nothing to share. The
  // id "abc" ends in "/v_page/id_abc.html".
  const QString vid = mPlayerModel.encodevid();
  if (vid.isEmpty()) return {};
  return serviceUrl(services::kVideoPage, "/v_page/id_" + vid + ".html");
}

QVariantMap PlayerManager::rlReportVideoParam() {
  const UserManager* user = UserManager::sharedInstance();
  // The parent view travels as a bare QWidget pointer that the map does not own, so the map must
  // not be kept longer than the view.
  QVariantMap param{{"isLocal", mPlayerModel.isLocalPlayType()},
                    {"isLogin", user->is_login},
                    {"superView", QVariant::fromValue<QWidget*>(mRootLayerVC)}};
  MVHD_setObject(param, mPlayerModel.encodevid(), "vid");
  MVHD_setObject(param, user->user_info.mxid, "mxid");
  MVHD_setObject(param, mPlayerModel.videoTitle(), "title");
  return param;
}

void PlayerManager::rlUpdateViewSize() {
  if (mPlayer && mPlayer->view()) mPlayer->switchScreenModeTo({mPlayer->view()->rect()}, false);
}

void PlayerManager::rlCoveredHeightChanged(int height) {
  if (mPlayer) mPlayer->setCoveredHeight(height);
}

void PlayerManager::tbHomepage() { NUVNotification::asyncPostNotify(commands::kShowMainWindow); }

void PlayerManager::tbDownload() {
  QVariantMap video;
  // Until its play information comes, a show has only the id that it was asked for by.
  const QVariantMap& asked = mPlayerModel.playParam;
  if (MVHD_stringValueForKey(asked, command_keys::kType) == command_keys::kShowid)
    MVHD_setObject(video, MVHD_stringValueForKey(asked, command_keys::kVid), command_keys::kShowid);
  // The model's showid goes under the same key as the one asked for, and after it, so that what
  // the play information says takes precedence.
  MVHD_setObject(video, mPlayerModel.videoAlbumid(), command_keys::kFid);
  MVHD_setObject(video, mPlayerModel.videoShowid(), command_keys::kShowid);
  MVHD_setObject(video, mPlayerModel.encodevid(), command_keys::kVid);
  NUVNotification::asyncPostNotify(commands::kDownloadVideo, video);
}

void PlayerManager::evGohome() {
  // The stick ends before the request is posted; tbHomepage alone leaves it as it is.
  mTitleVC->cancelStick();
  tbHomepage();
}

void PlayerManager::evLogin() {
  mTitleVC->cancelStick();
  NUVNotification::asyncPostNotify(commands::kShowLogin);
}
