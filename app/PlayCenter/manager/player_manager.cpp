#include "app/PlayCenter/manager/player_manager.h"

#include <QDBusConnection>
#include <QWindow>

#include "app/ComponentCenter/network/json_client.h"
#include "app/ComponentCenter/network/op_error.h"
#include "app/ComponentCenter/settings/data_manager.h"
#include "app/ComponentCenter/settings/settings_keys.h"
#include "app/NUVNotification/commands.h"
#include "app/PlayCenter/cast_player/wireless_player.h"
#include "app/PlayCenter/control_bar/control_bar.h"
#include "app/PlayCenter/manager/play_codes.h"
#include "app/PlayCenter/play_record/play_log_items.h"
#include "app/PlayCenter/play_record/play_record_manage.h"
#include "app/PlayCenter/video_tools/video_tool.h"
#include "app/UserCenter/session/user_manager.h"
#include "app/ZlogExt/play_log/play_log.h"
#include "common/osal/log_text.h"
#include "common/osal/memory_arenas.h"
#include "common/xo/util/support_helpers.h"
#include "player/playerengine/engine/engine_player.h"
#include "sdk/kit/notifications.h"
#include "sdk/values/safe_value.h"
#include "sdk/values/text_additions.h"

using namespace command_keys;

namespace {

constexpr int kRecordIntervalMs = 60'000;
constexpr int kSecondsToPrepareNext = 30;
// By then the engine's threads have ended, and a viewer who only glanced elsewhere is back.
constexpr int kTidyDelayMs = 2'000;

QString savedText(const char* key) {
  return MVHD_asString(THDataManager::sharedManager()->exportWithObjectForKey(key));
}

bool namesShow(const QVariantMap& request) {
  return MVHD_stringValueForKey(request, kType) == kShowid;
}

bool isReplay(const QVariantMap& request) {
  const QString source = MVHD_stringValueForKey(request, kVvSource);
  return source == play_sources::kReplay || source == play_sources::kUserLogin;
}

QVariantMap withEpisode(QVariantMap request, const QString& vid) {
  request[kVid] = vid;
  request.remove(kType);
  return request;
}

std::optional<NUVPlayLogItemModel> recordOfShow(const QVariantMap& request) {
  return PlayRecordManage::sharedInstance()->playlogItemWithShowid(
      MVHD_stringValueForKey(request, kVid));
}

// A show goes on with the episode that was watched last: the place there belongs to no other.
QVariantMap withRecordedEpisode(const QVariantMap& request, const WatchedFilm& watched) {
  if (!namesShow(request)) return request;
  const auto record =
      isReplay(request) && watched.place() ? watched.place() : recordOfShow(request);
  return record && !record->videoid.isEmpty() ? withEpisode(request, record->videoid) : request;
}

// Of a show's play information, the episode that was watched last. Null when there is none.
QString newestRecorded(const QVariantMap& playInformation) {
  const QStringList vids = listedVideos(playInformation);
  for (const NUVPlayLogItemModel& item : PlayRecordManage::sharedInstance()->playRecordItems()) {
    if (!item.videoid.isEmpty() && vids.contains(item.videoid)) return item.videoid;
  }
  return {};
}

// An address may give a film's name in place of the id by which the history knows it.
std::optional<NUVPlayLogItemModel> recordOf(const QString& vid) {
  const PlayRecordManage* history = PlayRecordManage::sharedInstance();
  const auto record = history->playlogItemWithVid(vid);
  if (record || vid.isEmpty()) return record;
  for (const NUVPlayLogItemModel& item : history->playRecordItems()) {
    if (!namesShow(item.playParam) && MVHD_stringValueForKey(item.playParam, kVid) == vid)
      return item;
  }
  return {};
}

// The request with the saved quality, and with the position and language of the record.
QVariantMap playParamOf(QVariantMap request, const std::optional<NUVPlayLogItemModel>& record) {
  const QString quality = savedText(settings_keys::kPlayerQuality);
  request["quality"] = quality.isNull() ? "mp4" : quality;

  if (!record) return request;
  MVHD_setDoubleValue(request, double(record->resumePoint()) * kMillisecondsPerSecond, "point");
  if (MVHD_stringValueForKey(request, "lang").isEmpty() && !record->langName.isEmpty())
    request["lang"] = record->langName;
  return request;
}

QString langcodeOf(const QVariantMap& playParam) {
  if (const QString code = MVHD_stringValueForKey(playParam, "langcode"); !code.isNull())
    return code;
  // A name from the play before, or a code from the history.
  if (const QString lang = MVHD_stringValueForKey(playParam, "lang"); !lang.isEmpty()) {
    const QString code = VideoLangTool::sharedInstance()->langCodeForLang(lang);
    return code.isNull() ? lang : code;
  }
  const QString saved = savedText(settings_keys::kPlayerLangcode);
  return saved.isEmpty() ? QString() : saved;
}

QVariantMap extraInfoOf(const QVariantMap& playParam) {
  QVariantMap extra;
  if (namesShow(playParam)) extra["sequence"] = "0";
  MVHD_setObject(extra, langcodeOf(playParam), "langcode");
  MVHD_setObject(extra, MVHD_stringValueForKey(playParam, "password"), "password");
  if (MVHD_safeObjectForKey(playParam, "point").isValid())
    extra["from"] = QString::number(MVHD_asLongLong(MVHD_doubleValueForKey(playParam, "point")));
  return extra;
}

const QMap<QString, QString>& automaticSources() {
  static const QMap<QString, QString> kSources = {
      {data_sources::kShow, play_sources::kAutoShow},
      {data_sources::kPlaylist, play_sources::kAutoPlaylist},
      {data_sources::kDownloads, play_sources::kAutoDownload}};
  return kSources;
}

QString automaticSourceOf(const QVariantMap& next) {
  return automaticSources().value(MVHD_stringValueForKey(next, data_sources::kKey));
}

bool isAutomatic(const QVariantMap& request) {
  return automaticSources().values().contains(MVHD_stringValueForKey(request, kVvSource));
}

}  // namespace

PlayerManager::PlayerManager(EngineMaker makeEngine)
    : mMakeEngine(std::move(makeEngine)),
      mPlayerWC(std::make_unique<PlayerWindowController>()),
      mRootLayerVC(mPlayerWC->playerRootLayerController()),
      mTitleVC(mPlayerWC->playerTitleViewController()),
      mControllerVC(mPlayerWC->playerControllerBarController()),
      mPlayerMediaListVC(mPlayerWC->playerMediaListController()),
      mMediaErrorVC(mPlayerWC->playerErrorViewController()) {
  initData();
  addListener();
}

PlayerManager::~PlayerManager() {
  mHashing.request_stop();
  mRootLayerVC->delegate = nullptr;
  mControllerVC->playControllerDelegate = nullptr;
  mRootLayerVC->unSetupPlayView();
}

void PlayerManager::initData() {
  mRootLayerVC->delegate = this;
  mTitleVC->delegate = this;
  mControllerVC->playControllerDelegate = this;
  mPlayerMediaListVC->delegate = this;
  mMediaErrorVC->delegate = this;
  castPlayer()->wirelessDelegate = this;
  setUpOneShot(mPlayOnlineRecordTimer, kRecordIntervalMs, [this] { addPlayonlineRecord(); });
  setUpOneShot(mTidyTimer, kTidyDelayMs, [this] { tidyUp(); });
  connect(qApp, &QGuiApplication::focusWindowChanged, &mTidyTimer, qOverload<>(&QTimer::start));
}

void PlayerManager::addListener() {
  kit::Notifications::observe(commands::kUserStatusRefresh, this,
                              [this](const QVariant&) { loginAction(); });
  kit::Notifications::observe(commands::kLogout, this, [this](const QVariant&) { logoutAction(); });
  kit::Notifications::observe(kUsersHistoryLoaded, this,
                              [this](const QVariant&) { historyDidLoad(); });
  // The last chance to write the film's place for the viewer before the change.
  for (const char* change : {commands::kLoadCookieAfterLogin, commands::kCleanCookieAfterLogout})
    kit::Notifications::observe(change, this, [this](const QVariant&) { addPlayonlineRecord(); });
  kit::Notifications::observe(commands::kDownloadsChanged, this, [this](const QVariant&) {
    if (mPlayerModel.playType == PlayType::Downloaded) loadDownloadList(mPlayerModel.playParam);
  });
  QDBusConnection::systemBus().connect("org.freedesktop.login1", "/org/freedesktop/login1",
                                       "org.freedesktop.login1.Manager", "PrepareForSleep", this,
                                       SLOT(receiveSleepNote(bool)));
}

void PlayerManager::destructor() {
  mPlayerWC->window()->close();
  stopPlayer();
  if (mPlayerModel.isWireless) castPlayer()->quit();
  qInfo("PlayerManager：%s", __func__);
}

void PlayerManager::setupPlayer() {
  const MXEngineConfigurationItem item{.adDataSource = this};
  mPlayer = mMakeEngine ? mMakeEngine(item) : std::make_unique<MXEnginePlayer>(item);
  mPlayer->setPlayerDelegate(this);
  mPlayer->setVolume(levelOf(savedVolume()));  // or the first moment would be silent
  mRootLayerVC->setupPlayView(mPlayer->view());
  mHashing.request_stop();
}

void PlayerManager::unsetupPlayer() {
  mRootLayerVC->unSetupPlayView();
  MXEnginePlayer* engine = mPlayer.release();
  engine->setPlayerDelegate(nullptr);
  engine->deinit();
  // It may be the one that is calling.
  engine->setParent(this);
  engine->deleteLater();
}

void PlayerManager::stopPlayer() {
  if (mPlay.isStopping) return;  // The engine tells of its stop, which leads here again.
  if (mPlayer) {
    mPlay.isStopping = true;
    mControllerVC->keepPendingQuality();
    mPlayer->stop();
    writeEndRecord(MVHD_asLongLong(mControllerVC->currentTime()));
    unsetupPlayer();
    mTidyTimer.start();
    if (mPlayerModel.isLocalPlayType()) mPlayedFile = mLocal.localPlayFilePath;
    qInfo("PlayerManager：%s", __func__);
  }
  // A film that has ended here may still be cast.
  if (mPlayerModel.isWireless) castPlayer()->stop();
  addPlayonlineRecord();
  mPlay = {};
  isCastUnseen() ? mPlayOnlineRecordTimer.start() : mPlayOnlineRecordTimer.stop();
  mRootLayerVC->resetController();
}

void PlayerManager::tidyUp() {
  if (mPlayer) return;
  hashPlayedFile();
  // Returning memory would make the page stutter that a viewer scrolls. The application's state
  // says "active" even after its last window has closed.
  if (!QGuiApplication::focusWindow()) ReturnFreeMemory();
}

QString PlayerManager::playbackStates() const {
  return mPlayer ? mPlayer->playBackState() : QString();
}

bool PlayerManager::showPlayWindow() {
  if (!mPlayerWC->window()->isVisible()) return false;
  mPlayerWC->makeKeyAndOrderFront();
  return true;
}

void PlayerManager::playVideoWithParam(const QVariantMap& request) {
  QVariantMap param = request;
  passOnChoices(param, false);
  openByDataSource(param);
}

void PlayerManager::openByDataSource(const QVariantMap& request) {
  const QString source = MVHD_stringValueForKey(request, data_sources::kKey);
  if (source == data_sources::kDownloads) return openLocal(request);
  if (source.isNull() || source == data_sources::kShow || source == data_sources::kPlaylist)
    openNetFile(request);
}

void PlayerManager::openNetFile(const QVariantMap& wanted) {
  const QVariantMap request = withRecordedEpisode(wanted, mWatched);
  if (keepsPlaying(request)) return;
  playOnline(request);
  if (request != wanted) mPlay.show = wanted;
}

void PlayerManager::playOnline(const QVariantMap& request) {
  stopPlayer();
  const QString vid = MVHD_stringValueForKey(request, kVid);
  const auto record = recordOf(vid);
  // The renderer needs it anew: for its full length after a trial, or from another viewer's place.
  if (isReplay(request) || !mWatched.isViewersOwn()) mCastFilm.clear();
  if (isAutomatic(request)) {
    mWatched.follow(record);
  } else if (!isReplay(request) || !mWatched.place()) {
    mWatched.open(record);
  }
  const QVariantMap param = playParamOf(request, mWatched.place());
  beginPlay(PlayType::Online, request);
  MVHD_setObject(mPlayerModel.playParam, param.value("lang"), "lang");
  mPlayerModel.wantedLang = langcodeOf(param);
  // Until the service tells it.
  mTitleVC->setTitleText(record ? record->videoTitle : MVHD_stringValueForKey(request, "title"));
  if (const QString source = MVHD_stringValueForKey(request, kVvSource); !source.isEmpty())
    MVJsonClient::sharedInstance()->reportPV(source);

  const QString quality = param.value("quality").toString();
  const QVariantMap extra = extraInfoOf(param);
  mPlayer->enableWaterMark(false);
  mPlayer->enableWaterMark(true);
  mPlayer->playWithMirvoVid(vid, quality, chooseDecodeScheme("online"), extra);
  logPlay("=>PlayerManager playvid:" +
          QStringList{vid, quality, versions(), toString(extra)}.join(','));
}

// A show that has been renamed has another id than in the history, but its episodes keep theirs.
// False when the one that begins is the right one.
bool PlayerManager::goOnWithKnownEpisode() {
  const QVariantMap request = mPlayerModel.playParam;
  if (!namesShow(request) || recordOfShow(request)) return false;
  const QString vid = newestRecorded(mPlayer->upsInfo());
  if (vid.isNull()) return false;
  playOnline(withEpisode(request, vid));
  return true;
}

// Serves a request for the video that is playing.
bool PlayerManager::keepsPlaying(const QVariantMap& request) {
  // The viewer before has left it open, and this one has another place in it.
  if (isReplay(request) || !mWatched.isViewersOwn()) return false;
  const QString vid = MVHD_stringValueForKey(request, kVid);
  if (!mPlayer || mPlayer->state() == kStateInitial || vid.isEmpty()) return false;
  // The engine names the episode or the language that it plays.
  if (vid != mPlayer->vid() && vid != MVHD_stringValueForKey(mPlayerModel.playParam, kVid))
    return false;

  const QString code = MVHD_stringValueForKey(request, "langcode");
  if (!code.isNull() && code != mPlayer->langcode())
    switchLang(VideoLangTool::sharedInstance()->langForLangCode(code));
  showPlayWindow();
  return true;
}

void PlayerManager::beginPlay(PlayType type, const QVariantMap& request) {
  // The cast may have ended since the window was closed.
  const bool isReopened = !mPlayerWC->window()->isVisible();
  if (isReopened && mPlayerModel.isWireless && !castPlayer()->isPlaying()) leaveCast();
  setupPlayer();
  // The viewer may be typing elsewhere when the next episode starts by itself.
  resetWndSize(!isAutomatic(request));
  mPlay.extInfo = request;
  mLocal = {};
  mPlayerModel.resetPlayerModel();
  mPlayerModel.playType = type;
  mPlayerModel.playParam = request;
  mTracks = TrackChoice(request);
  updatePlayListView(MVHD_stringValueForKey(request, "pageSource"));
  updateUI(type);
}

void PlayerManager::updateUI(PlayType type) {
  if (!mPlayerModel.isWireless) mRootLayerVC->showStartPlayView();
  mRootLayerVC->resetController();
  mTitleVC->resetController();
  mControllerVC->resetController(type);
  mMediaErrorVC->hide();
  mMediaErrorVC->reset();
}

void PlayerManager::updatePlayListView(const QString& pageSource) {
  if (pageSource != "playlist") mPlayerMediaListVC->hide();
}

// What was asked for, with what the viewer has chosen since.
QVariantMap PlayerManager::requestAgain(const char* source) const {
  QVariantMap request = mPlayerModel.playParam;
  request[kVvSource] = source;
  passOnChoices(request, true);
  // "lang" follows the viewer, but counts only without a code.
  if (!mPlayerModel.currentLang().isEmpty()) request.remove("langcode");
  return request;
}

// Each episode of a show is the same film. A playlist goes on with another.
void PlayerManager::passOnChoices(QVariantMap& request, bool toSameFilm) const {
  MVHD_setObject(request, languageToAskFor(), "lang");
  const bool isPlaylist = mPlayerMediaListVC->dataSourceType == data_sources::kPlaylist;
  toSameFilm || !isPlaylist ? mTracks.passOn(request) : mTracks.passOnToOtherFilm(request);
}

void PlayerManager::restartPlayer(const QVariantMap& extra) {
  qInfo("PlayerManager：%s", __func__);
  QVariantMap request = requestAgain(play_sources::kReplay);
  if (mPlayerModel.isLocalPlayType())
    request["point"] = mControllerVC->currentTime() * kMillisecondsPerSecond;
  request.insert(extra);
  if (mPlayerModel.isOnlinePlayType()) return openNetFile(request);
  if (mPlayerModel.isLocalPlayType()) openLocal(request);
}

void PlayerManager::evReplay(const QVariantMap& extra) {
  const bool isAnothers = mPlayerModel.isOnlinePlayType() && !mWatched.isViewersOwn();
  isAnothers ? replayAtOwnPlace(extra) : restartPlayer(extra);
}

// The last request still has the place of the viewer before.
void PlayerManager::replayAtOwnPlace(QVariantMap extra) {
  extra["point"] = {};
  mWatched.open({});
  restartPlayer(extra);
}

void PlayerManager::cbRestartPlayer(const QString& quality) {
  if (!mPlayer) return;
  if (!quality.isEmpty())
    THDataManager::sharedManager()->importWithObject(quality, settings_keys::kPlayerQuality);
  openNetFile(requestAgain(play_sources::kUserLogin));
}

// The present one, unless the film lacks the one that the viewer wanted.
QString PlayerManager::languageToAskFor() const {
  const QString& wanted = mPlayerModel.wantedLang;
  if (!wanted.isEmpty() && !mPlayerModel.upsMediaInfo.langCodeDic.values().contains(wanted))
    return wanted;
  const QString playing = MVHD_stringValueForKey(mPlayerModel.playParam, "lang");
  return VideoLangTool::sharedInstance()->langCodeForLang(playing);
}

std::optional<QVariantMap> PlayerManager::nextRequest(bool automatic) const {
  std::optional<QVariantMap> next = mPlayerMediaListVC->nextVideoParam();
  if (!next) return next;
  MVHD_setObject(*next, automatic ? automaticSourceOf(*next) : play_sources::kNextButton,
                 kVvSource);
  passOnChoices(*next, false);
  return next;
}

// So that the next episode begins at once. Asked again, it follows what the viewer has changed.
void PlayerManager::prepareNext() {
  const auto next = nextRequest(true);
  if (!next || !mPlayer || mPlayerModel.isWireless || !mPlayerModel.isOnlinePlayType()) return;
  const QVariantMap param = playParamOf(*next, recordOf(MVHD_stringValueForKey(*next, kVid)));
  mPlayer->prepareMirvoVid(MVHD_stringValueForKey(param, kVid), param.value("quality").toString(),
                           extraInfoOf(param));
}

void PlayerManager::followEnd(double secondsLeft) {
  const bool isNear = secondsLeft <= kSecondsToPrepareNext;
  const bool comesNear = isNear && !mPlay.nearsItsEnd;
  mPlay.nearsItsEnd = isNear;
  if (comesNear) mPlayerMediaListVC->lookForNext();
  if (isNear) prepareNext();
}

std::optional<QVariantMap> PlayerManager::cbNextPlayParam() {
  mPlayerMediaListVC->lookForNext();
  prepareNext();
  return mPlayerMediaListVC->nextVideoParam();
}

void PlayerManager::cbPlayNext(bool automatic) {
  stopPlayer();
  if (const std::optional<QVariantMap> next = nextRequest(automatic)) {
    // Another click may come before the service has answered.
    mPlayerMediaListVC->moveToVideo(MVHD_stringValueForKey(*next, kVid));
    return openByDataSource(*next);
  }
  if (mPlayerModel.isWireless) {
    wirelessModel(false);
    castPlayer()->destroPlayerView();
  }
  mControllerVC->resetController(PlayType::None);
  showErrorPage(endPlayCode(kEndCompleted, 0, {}, false));
}

bool PlayerManager::showsOnlineVideo() const {
  return mPlayerWC->window()->isVisible() && mPlayerModel.isOnlinePlayType();
}

void PlayerManager::loginAction() {
  if (showsOnlineVideo() &&
      (mPlayerModel.upsMediaInfo.isPaid || UserManager::sharedInstance()->isPowerVip()))
    restartPlayer();
}

void PlayerManager::logoutAction() {
  if (showsOnlineVideo() && mPlayerModel.upsMediaInfo.isPaid) restartPlayer();
}

// A film that was opened just after the sign-in knew only the history before.
void PlayerManager::historyDidLoad() {
  if (!mPlayer || !mPlayerModel.isOnlinePlayType() || !mWatched.awaitsHistory()) return;
  // In a show, another episode may have been watched last.
  QVariantMap wanted = mPlay.show.isEmpty() ? mPlayerModel.playParam : mPlay.show;
  const QString id = MVHD_stringValueForKey(wanted, kVid);
  const bool hasOwnPlace =
      namesShow(wanted) ? PlayRecordManage::sharedInstance()->playlogItemWithShowid(id).has_value()
                        : recordOf(id).has_value();
  if (!hasOwnPlace) return mWatched.takeOver();
  wanted.remove(kVvSource);
  stopPlayer();
  replayAtOwnPlace(wanted);
}

void PlayerManager::receiveSleepNote(bool fallsAsleep) {
  if (fallsAsleep && !mPlayerModel.isWireless && mPlayer && mPlayer->state() == kStateVideoPlaying)
    mPlayer->pause();
}

uint64_t PlayerManager::chooseDecodeScheme(const char* logName) {
  const bool hardware = MirvoVideoTool::hardwareDecodeSupported();
  qInfo("%s decode type: %s", logName, hardware ? "hardware" : "software");
  return hardware ? 1 : 0;
}

QString PlayerManager::versions() {
  return QString::fromStdString(SystemInfor::appVersion() + ',' +
                                SystemInfor::appCFBundleVersion());
}

void PlayerManager::logPlay(const QString& line) {
  TRDManagerService::shareInstance()->playlog(line);
  qInfo("%s", LogText(line.toStdString()).c_str());
}
