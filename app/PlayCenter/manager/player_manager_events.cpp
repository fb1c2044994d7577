// What the engine tells, and what its play information changes in the window.

#include "app/ComponentCenter/controls/text_views.h"
#include "app/ComponentCenter/network/open_api.h"
#include "app/ComponentCenter/settings/data_manager.h"
#include "app/ComponentCenter/settings/settings_keys.h"
#include "app/PlayCenter/control_bar/control_bar.h"
#include "app/PlayCenter/error_page/error_texts.h"
#include "app/PlayCenter/manager/play_codes.h"
#include "app/PlayCenter/manager/play_tessel.h"
#include "app/PlayCenter/manager/player_manager.h"
#include "app/PlayCenter/manager/view_records.h"
#include "app/PlayCenter/play_record/play_log_items.h"
#include "app/PlayCenter/play_record/play_record_manage.h"
#include "app/UserCenter/session/user_manager.h"
#include "app/ZlogExt/play_log/play_log.h"
#include "player/playerengine/engine/engine_player.h"
#include "sdk/support/crash_report.h"
#include "sdk/values/safe_value.h"
#include "sdk/values/text_additions.h"

namespace {

// Follows the engine through a play and turns its messages into window updates, log records and
// the decision on what comes next. When play information is ready it is parsed into mPlayerModel,
// which then fills the title, the lists and the tracks; when the feature starts, the picture is
// set up; when the engine falls back to its initial state, the play is retried, followed by the
// next film, or ended with an error page. mPlay.playCodes links the start record to the end
// record. State and time callbacks from an engine that is no longer player() are dropped, and late
// network answers are checked against the current video.
int64_t playerCodeOf(const QVariantMap& userInfo) {
  const QVariantMap refusal = userInfo.value("UPSError").toMap();
  return MVHD_integerValueForKey(refusal.isEmpty() ? userInfo : refusal, "ErrorCode");
}

// playDidStop looks up the error text under this code when the usual text would blame the file of
// an online film.
constexpr int kFilmNotServed = 20400;

// For these codes the error page advises to download the film anew, which helps no online play.
bool blamesFile(int64_t playerCode) { return playerCode == 1002 || playerCode == 1006; }

// Only the first result counts. A video without any status is taken as allowed; one with a status
// needs ALLOW or VIP_ALLOW among its entries.
bool allowsDownload(const QVariantMap& answer) {
  const QVariant video = answer.value("results").toList().value(0);
  const QVariantList status = MVHD_arrayValueForKey(video, "download_status").toList();
  return status.isEmpty() || status.contains("ALLOW") || status.contains("VIP_ALLOW");
}

// A place beyond the list's end would ask for a page that is not there.
QVariant withinTotal(const QVariant& seq, const QVariant& total) {
  // Place 13 of 12 becomes an invalid value, which stands for no place, while 12 of 12 stays. With
  // a total of 0 a positive place is dropped as well.
  return MVHD_asLongLong(total) < MVHD_asLongLong(seq) ? QVariant() : seq;
}

bool isGone(const QVariantMap& playInformation) {
  constexpr int kNoSuchVideo = -1001;
  return MVHD_intValueForKey(playInformation.value("error"), "code") == kNoSuchVideo;
}

}  // namespace

void PlayerManager::enginePlayerPlayerStateSwitchTo(MXEnginePlayer* engine, const QString& to,
                                                    const QString& from,
                                                    const QVariantMap& userInfo) {
  if (engine != player()) return;
  // The start record is written on leaving the prepared state, whether an advertisement or the
  // feature comes first. The feature after an advertisement comes from another state, so it writes
  // no second one.
  if (from == kStatePrepared && (to == kStateAdvPlaying || to == kStateVideoPlaying)) {
    writeStartRecord(playCodeFromOldState(from, to, engine->errorCode()));
  }
  if (to == kStateInitial) {
    playDidStop(from, userInfo);
  } else if (to == kStateVideoInfoReady) {
    mPlay.isRetry = MVHD_boolValueForKey(userInfo, "isReplay");
    // A file has no play information to parse. If goOnWithKnownEpisode() returns true, the rest is
    // skipped for this answer.
    if (engine->isLocalPlay() || goOnWithKnownEpisode()) return;
    // The order matters: recallFilmTracks takes the film's id and its outside subtitles from the
    // model parsed here, and restoreSubtitleOffset reads the record that the recall has loaded.
    prasePlaylist(playInformation());
    follow(recallFilmTracks());
    restoreSubtitleOffset();
    updateDuration(engine->duration());
  } else if (to == kStateQualitySwitching) {
    qualitySwitchStart(MVHD_stringValueForKey(userInfo, "quality"));
    langSwitchStart(MVHD_stringValueForKey(userInfo, "language"));
  } else if (to == kStateVideoPlaying) {
    // In this order, a cast goes on with the new stream.
    if (from == kStateQualitySwitching) switchDidFinish(userInfo);
    // Reached again after a switch of quality or language, so what featureDidStart does has to
    // bear repeating; its message to the content service is held to one per play.
    featureDidStart();
  }
}

// Sorts out why the engine stopped. A replay by the engine leaves at once, before any record, so
// the end record is still due. Otherwise the log is written first, and only then come the returns
// for a retry, a stop under way and a deleted episode. The request for the show is passed as a
// copy, so it stays whole even if the new play resets mPlay.
void PlayerManager::playDidStop(const QString& from, const QVariantMap& userInfo) {
  if (MVHD_stringValueForKey(userInfo, "errorHandleType") == "replay") {
    updateBufferState(true);  // the picture has gone, and on a bad line stays away for long
    return qInfo("PlayerManager：%s %s", __func__, qUtf8Printable(toString(userInfo)));
  }
  const QVariant statistics = userInfo.value("StatisticsInfo");
  // A play that ends while its information is requested or just ready has shown nothing, so it
  // gets a start record with the failure's code instead of an end record. The code in the
  // statistics goes before the engine's own.
  if (from == kStateRequesting || from == kStateVideoInfoReady) {
    const QString code = MVHD_stringValueForKey(statistics, "play_codes");
    writeStartRecord(playCodeFromOldState(
        from, kStateInitial, code.isEmpty() ? mPlayer->errorCode() : MVHD_asLongLong(code)));
  } else {
    // The statistics count in milliseconds: 125900 is recorded as second 125.
    writeEndRecord(MVHD_integerValueForKey(statistics, "end_play_time") / kMillisecondsPerSecond);
  }
  if (MVHD_boolValueForKey(userInfo, "isReplay"))
    return TRDManagerService::shareInstance()->playlog("=>isReplay");
  // A stop that is already under way needs no error page, no next film and no second stopPlayer.
  if (mPlay.isStopping) return;
  // The episode that was watched last may have been deleted since.
  if (!mPlay.show.isEmpty() && isGone(mPlayer->upsInfo()))
    return playOnline(QVariantMap(mPlay.show));

  // With no ErrorInfo, or only one entry in it, value(1) is an invalid QVariant rather than a
  // failure.
  const int64_t level2 = MVHD_asLongLong(userInfo.value("ErrorInfo").toList().value(1));
  OPError error = endPlayCode(playerCodeOf(userInfo), level2, errorDescribe(),
                              mPlayerModel.upsMediaInfo.isTrial());
  if (error.message.isEmpty() && !mPlayer->isLocalPlay() && blamesFile(error.playerCode))
    error.message = getDetailErrorMsg(0, kFilmNotServed);
  // What is no UTF-8 in a name has become this sign, which finds no file.
  if (mPlayer->isLocalPlay() && mLocal.localPlayFilePath.contains(QChar::ReplacementCharacter))
    error.message = "无法读取文件名，请重命名后再播放";
  // A completed film goes on to the next without the stopPlayer below. A plain stop shows nothing;
  // a failure is reported first, because playDidFail still asks mPlayer for its state, video id
  // and network speed.
  if (error.playerCode == kEndCompleted) return cbPlayNext(true);
  if (error.playerCode != kEndStopped) playDidFail(error);
  stopPlayer();
}

void PlayerManager::playDidFail(const OPError& error) {
  addPlayonlineRecord();  // while the model still describes the film: a failed answer names none
  // The error page and the title are for an engine that is still in its initial state. In another
  // state the failure is only recorded and logged.
  if (mPlayer->state() == kStateInitial) {
    // A file has no play information, and keeps its title.
    if (!mPlayer->isLocalPlay()) {
      // A refused answer returns false before any list is loaded, so the list of the video before
      // is kept if it holds this one.
      if (!prasePlaylist(playInformation())) keepEpisodeList();
      showTitleOfRefused(mPlayer->vid());
    }
    showErrorPage(error);
  }
  logPlay("=>PlayerManager error " + toString(mPlayerModel.playParam) +
          QString(", errorcode %1,speed %2ks,local %3 ,")
              .arg(error.code)
              .arg(mPlayer->networkSpeed())
              .arg(int(mPlayer->isLocalPlay())) +
          versions());
  // Comes after logPlay, so that the error line is already written when the log is reported.
  CrashReportInterface4OC::reportPlaylog(TRDManagerService::shareInstance()->lastPlaylogPath());
}

// A refusal names no video, but the history may, and the content service does.
void PlayerManager::showTitleOfRefused(const QString& vid) {
  // Three sources in turn: a title already shown stays, then the watch history answers at once,
  // and only then is the content service asked.
  if (!mTitleVC->titleShow->text().isEmpty()) return;
  if (const auto record = PlayRecordManage::sharedInstance()->playlogItemWithVid(vid))
    return mTitleVC->setTitleText(record->videoTitle);
  const auto show = [self = QPointer(this), vid](const QVariantMap& answer) {
    // The answer may come when the manager is gone or another video has been asked for, hence the
    // weak pointer and the comparison of ids. The title is tested once more below, as it may have
    // arrived in the meantime.
    if (!self || MVHD_stringValueForKey(self->mPlayerModel.playParam, "vid") != vid) return;
    const QVariant video = answer.value("results").toList().value(0);
    if (self->mTitleVC->titleShow->text().isEmpty())
      self->mTitleVC->setTitleText(MVHD_stringValueForKey(video, "title"));
  };
  // No failure handler is given, so a failed request leaves the title empty.
  MirvoOpenApi_V3::sharedClient()->openapiVideoInfoByVideoId(vid, show, nullptr);
}

void PlayerManager::featureDidStart() {
  mPlay.playCodes = kFeatureStarted;  // After an advertisement the start record had no code yet.
  // For an online trial the length set when the play information arrived stays in the window.
  if (mPlayer->isLocalPlay() || !mPlayerModel.upsMediaInfo.isTrial())
    updateDuration(mPlayer->duration());
  // Only the engine knows it, and a cast from the end page needs it too.
  if (mPlayer->isLocalPlay()) mPlayerModel.upsMediaInfo.duration = mPlayer->duration();
  // Tracks inside a file can be read only now that it plays, so they are offered here and not when
  // it is opened.
  offerFilmTracks();
  notePlaceOfNewFilm();
  startRender(mPlayer->getVideoSize());
  showCoverOfMusic();
  // A return to the feature after a switch stops here: the exchange lets the message below out
  // once per play.
  if (std::exchange(mPlay.hasToldContentService, true)) return;
  QVariantMap started;
  MVHD_setObject(started, mPlayerModel.videoShowid(), "showid");
  MVHD_setObject(started, mPlayerModel.videoShowCategory(), "channel");
  MVHD_setObject(started, mPlayerModel.encodevid(), "vid");
  NUVPlayTesselManager::requestPlayTesselWithDictionary(started);
}

// The viewer may close the window before the first full second. The show would go on with the
// episode before, which has just ended.
void PlayerManager::notePlaceOfNewFilm() {
  // A place that is already known is left alone, so a switch in mid-film does not set it back to
  // where the play began.
  if (!mPlayerModel.isOnlinePlayType() || mWatched.place()) return;
  // The request gives its starting point in milliseconds: 90000 is noted as second 90.
  const double from = MVHD_doubleValueForKey(mPlayerModel.playParam, "point");
  mWatched.moveTo(initWithPlayModel(mPlayerModel, MVHD_asLongLong(from / kMillisecondsPerSecond)));
}

// Reports the outcome for whatever the message names; a null text means that this part was not
// switched. After a failure the bar is given the old quality or language, which goes on playing.
// The new play information has to be parsed last: it leads to updateCurrentQuality, which
// overwrites mPlay.oldquality, and the notice would then name the new quality as the old one.
void PlayerManager::switchDidFinish(const QVariantMap& userInfo) {
  const bool succeeded = MVHD_boolValueForKey(userInfo, "succeed");
  // The volume is set again for the new stream; a failed switch leaves it alone.
  if (succeeded) restoreVolume();
  if (const QString quality = MVHD_stringValueForKey(userInfo, "quality"); !quality.isNull()) {
    succeeded ? qualitySwitchEnd(quality) : qualitySwitchFailed(mPlay.oldquality);
  }
  if (const QString language = MVHD_stringValueForKey(userInfo, "language"); !language.isNull()) {
    succeeded ? langSwitchEnd(language) : langSwitchFailed(mPlay.oldLanguage);
    mPlay.oldLanguage = QString();
  }
  prasePlaylist(playInformation());
}

// Reduces the engine's playback states to stopped, paused and playing. Waiting for data before a
// pause shows as paused; waiting before playing shows as playing, together with the buffering
// sign.
void PlayerManager::enginePlayerPlaybackStateSwitchTo(MXEnginePlayer* engine, const QString& to,
                                                      const QString&, const QVariantMap&) {
  if (engine != player()) return;
  if (to == kPlaybackStateStoped) return updatePlayState(PlayState::Stopped);
  // What the viewer wishes shows at once, though it may have to wait for data.
  const bool pauses = to == kPlaybackStatePausing || to == kPlaybackStateLoadingNextPause;
  updatePlayState(pauses ? PlayState::Paused : PlayState::Playing);
  if (to == kPlaybackStatePlaying) mRootLayerVC->updateBufferState(false);
  if (to == kPlaybackStateLoadingNextPlay) updateBufferState(true);
}

// The time is handled from the event loop, after the engine's callback has returned. By then the
// engine may be gone or replaced, or a cast may have begun, so all three are tested when the
// update runs and not when it is queued.
void PlayerManager::enginePlayerCurrentTime(MXEnginePlayer* engine, double time, double) {
  const auto update = [this, time, sender = QPointer(engine)] {
    if (sender && sender == player() && !mPlayerModel.isWireless) updateTime(time);
  };
  QMetaObject::invokeMethod(this, update, Qt::QueuedConnection);
}

void PlayerManager::enginePlayerSwitchSubtitle(MXEnginePlayer*, bool,
                                               const QVariantMap& extraInfo) {
  qDebug("extraInfo: %s", qUtf8Printable(toString(extraInfo)));
}

QString PlayerManager::userId() const {
  const UserManager* user = UserManager::sharedInstance();
  return user->isLogin() ? user->userId() : "";
}

bool PlayerManager::isVipUser() const {
  const UserManager* user = UserManager::sharedInstance();
  // An mmid counts only together with a login.
  return user->isLogin() && !user->mmid.isEmpty();
}

// The code must be stored before viewedPlay() is called, which reads it from mPlay for the record.
void PlayerManager::writeStartRecord(int playCodes) {
  mPlay.playCodes = playCodes;
  creatVVStartLogParam(viewedPlay(), mLUCSessionID);
}

// Once, and only for a play whose feature has started.
void PlayerManager::writeEndRecord(int64_t position) {
  if (mPlay.playCodes != kFeatureStarted) return;
  // Set before viewedPlay(), which hands extInfo to the log; the position is in seconds.
  mPlay.extInfo["duration"] = QString::number(position);
  creatVVEndLogParam(viewedPlay(), mLUCSessionID);
  // With the code at 0, a second call returns at the check above.
  mPlay.playCodes = 0;
}

// Dereferences mPlayer, so records have to be written while the player still exists.
ViewedPlay PlayerManager::viewedPlay() const {
  return {mPlay.extInfo,   *mPlayer,      mPlayerModel,
          mPlay.playCodes, mPlay.isRetry, mPlayerWC->window()->isFullScreen()};
}

QString PlayerManager::errorDescribe() const {
  return flattenHTML(MVHD_stringValueForKey(mPlayer->upsInfo().value("error"), "note"), true);
}

QString PlayerManager::playInformation() const { return toString(mPlayer->upsInfo()); }

// Returns false when the service refused the video. The model has been overwritten by then, but
// title, lists and current choices keep what they showed, which is why a failed play is recorded
// before this call.
bool PlayerManager::prasePlaylist(const QString& json) {
  mPlayerModel.parseOnlineVideo(json);
  if (MVHD_asLongLong(mPlayerModel.upsMediaInfo.errorCode) != 0) return false;
  updateOnlinePlayInfo();
  // Follows updateOnlinePlayInfo, so that the current quality and language are named after their
  // lists have been renewed.
  updateCurrentQuality(mPlayer->quality());
  updateCurrentLang(VideoLangTool::sharedInstance()->langForLangCode(mPlayer->langcode()));
  return true;
}

void PlayerManager::updateOnlinePlayInfo() {
  const UpsMediaInfoModel& media = mPlayerModel.upsMediaInfo;
  mTitleVC->setTitleText(media.videoPlayInfoShowTitle);
  updateTitleBarDownloadBtnState();
  if (media.isTrial()) mControllerVC->updateTrialTime(MVHD_asDouble(media.trialTime));
  // During a cast the stored switch itself is set to 0, and this must come before the bar
  // refreshes its barrage setting.
  if (haveBarrage()) {
    if (mPlayerModel.isWireless)
      THDataManager::sharedManager()->importWithObject(0, settings_keys::BarrageSwitch);
    mControllerVC->updateBarrageSetting();
  }
  mTracks.offer(mPlayerModel.subtitlesOutside());
  updateLangCodeDic(media.langCodeDic);
  updateQualityDic(media.qualityDic);
  updateLangArray(media.langArray);
  loadEpisodeList();
}

// Chooses the list beside the picture: an album goes before a show, so a video with both ids gets
// the album, and one with neither stands alone. The list's vid, otherVids and source type are set
// before the load that relies on them.
void PlayerManager::loadEpisodeList() {
  const PlayerModel& model = mPlayerModel;
  if (model.upsMediaInfo.encodeid.isEmpty()) return keepEpisodeList();
  const QVariant seq = model.videoListSeq(model.upsMediaInfo.encodeid);
  mPlayerMediaListVC->vid = model.upsMediaInfo.encodeid;
  mPlayerMediaListVC->otherVids = model.upsMediaInfo.langDicByVid.keys();
  if (!model.videoAlbumid().isEmpty()) {
    mPlayerMediaListVC->dataSourceType = data_sources::kPlaylist;
    mPlayerMediaListVC->loadFidVideos(model.videoAlbumid(),
                                      withinTotal(seq, model.videoAlbumTotal()));
  } else if (!model.videoShowid().isEmpty()) {
    // Only a video of type 1 has its number used as a place in the show. Others are loaded without
    // a place, as their number would point at a different episode.
    const bool isEpisode = MVHD_asInt(model.videoShowVideoType()) == 1;
    mPlayerMediaListVC->dataSourceType = data_sources::kShow;
    mPlayerMediaListVC->loadShowVideos(
        model.videoShowid(), isEpisode ? withinTotal(seq, model.videoShowTotal()) : QVariant());
  } else {
    mPlayerMediaListVC->loadSingleVideo();
    mControllerVC->loadSingleVideo();
  }
}

// A video without play information names no list, but the one before may hold it: the viewer goes
// on to the next episode from there.
void PlayerManager::keepEpisodeList() {
  // If the present list holds the video, only its mark moves. Otherwise both the list and the bar
  // are told that the video stands alone.
  if (mPlayerMediaListVC->moveToVideo(mPlayer->vid())) return;
  mPlayerMediaListVC->loadSingleVideo();
  mControllerVC->loadSingleVideo();
}

void PlayerManager::updateOnlinePlayInfoFinish() {
  // During a cast the engine must not play along with the renderer. updatePlayState keeps this
  // pause from showing in the window.
  if (mPlayerModel.isWireless) mPlayer->pause();
  recastIfCasting();
  // Makes updateTime record the first time that arrives, with its count of seconds starting anew.
  mPlay.waitFirstUpdateTime = true;
  mPlay.lastUpdateTime = 0;
}

void PlayerManager::updateTitleBarDownloadBtnState() {
  const QString vid = mPlayerModel.encodevid();
  const auto allow = [self = QPointer(this), vid](bool allowed) {
    // An answer for a video that has been left must not change the button of the one now playing.
    if (self && self->mPlayerModel.encodevid() == vid) self->mTitleVC->downloadDisable(!allowed);
  };
  MirvoOpenApi_V3::sharedClient()->openapiVideoInfoByVideoId(
      vid, [allow](const QVariantMap& answer) { allow(allowsDownload(answer)); },
      [allow](const ServiceError& error) {
        // A failed request disables the download, while an empty error leaves the button as it
        // was.
        if (error) allow(false);  // Nonsense changes nothing.
      });
}
