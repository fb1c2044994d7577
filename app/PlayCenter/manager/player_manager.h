#pragma once

#include <functional>
#include <stop_token>

#include "app/PlayCenter/error_page/error_page.h"
#include "app/PlayCenter/media_list/media_list.h"
#include "app/PlayCenter/models/player_model.h"
#include "app/PlayCenter/models/track_choice.h"
#include "app/PlayCenter/play_record/watched_film.h"
#include "app/PlayCenter/play_window/window_controller.h"
#include "player/playercore/contracts/scheme_player_delegate.h"
#include "player/playerengine/base/configuration.h"

class MXCoreWirelessPlayer;
struct ViewedPlay;

// Turns play requests into engines, one for each play, and keeps the play window in step with them.
// Times are seconds. Main thread only.
class PlayerManager : public QObject,
                      public RootLayerViewControllerDelegate,
                      public TitleViewControllerDelegate,
                      public ControllerBarViewControllerDelegate,
                      public PlayerMediaListViewControllerDelegate,
                      public MediaErrorViewControllerDelegate,
                      public MXCoreSchemeWirelesslayerDelegate,
                      public MXEnginePlayerDelegate,
                      public MXEnginePlayerAdDataSource {
  Q_OBJECT

 public:
  using EngineMaker =
      std::function<std::unique_ptr<MXEnginePlayer>(const MXEngineConfigurationItem&)>;

  // Without a maker it takes the real engine. The search for renderers begins here too.
  explicit PlayerManager(EngineMaker makeEngine = nullptr);
  ~PlayerManager() override;

  // The keys of a request are in commands.h and play_request.h. A request for the video that is
  // playing only brings the window to the front.
  void openNetFile(const QVariantMap& wanted);
  // A local file or a download, from the request's "point" or else its beginning.
  void openLocal(const QVariantMap& request);
  // Either of them, by the request's "dataSourceType".
  void playVideoWithParam(const QVariantMap& request) override;
  // False while the window is closed.
  bool showPlayWindow();
  void stopPlayer();
  // Plays the current video again from where it stood, with these keys added to its request.
  void restartPlayer(const QVariantMap& extra = {});
  void endByMultiScreen() { cbPlayNext(true); }
  // When the application quits.
  void destructor();

  void pausePlayer();
  void resumePlayer();
  // Also ends a pause.
  void seekPlayer(int seconds);
  // From 0 to 100. It is saved.
  void volumeChange(int volume);
  void playSpeed(double speed);
  void switchLang(const QString& name);
  void switchResolution(const QString& quality);
  void fullScreen();
  void addPlayonlineRecord();

  // Casts the video as soon as it plays: one of the service from its place, a file from its
  // beginning. Nothing happens when it has no address that a renderer could fetch.
  void projCurrentVideo(const QVariantMap& deviceInfo);
  // Either back to the window, or on to the next video.
  void quitWirelessPlay(bool backToWindow);
  bool isWirelessPlayReady = false;
  bool isWirelessPlaying = false;

  PlayerWindowController* playerWC() const { return mPlayerWC.get(); }
  // Null between two plays.
  MXEnginePlayer* player() const { return mPlayer.get(); }
  QString playbackStates() const;

  void rlStopPlay() override;
  void rlResumePlay() override { resumePlayer(); }
  void rlPausePlay() override { pausePlayer(); }
  void rlSeek(int seconds) override { seekPlayer(seconds); }
  void rlVolumeChange(int volume) override { volumeChange(volume); }
  void rlFullScreen() override { fullScreen(); }
  QString rlShareVideoParam() override;
  QVariantMap rlReportVideoParam() override;
  void rlUpdateViewSize() override;
  void rlCoveredHeightChanged(int height) override;
  void rlDidSelectedSubtitlePath(const QString& path) override;
  void rlProjCurrentVideo(const QVariantMap& deviceInfo) override { projCurrentVideo(deviceInfo); }
  QString currentVid() override { return mPlayerModel.upsMediaInfo.encodeid; }

  void tbZoomPlay() override { fullScreen(); }
  void tbHomepage() override;
  void tbDownload() override;
  void titleViewControllerPlayWindowTypeChanged(TitleViewController*, WindowType type) override {
    mPlayerWC->changeWindowType(type);
  }
  void tbWorkTypeChange(int preset) override { mPlayerWC->workTypeChange(preset); }

  void cbResumePlay() override { resumePlayer(); }
  void cbPausePlay() override { pausePlayer(); }
  void cbSeek(int seconds) override { seekPlayer(seconds); }
  void cbVolumeChange(int volume) override { volumeChange(volume); }
  void cbPlaySpeed(double speed) override { playSpeed(speed); }
  void cbSwitchLang(const QString& name) override { switchLang(name); }
  void cbSwitchResolution(const QString& quality) override { switchResolution(quality); }
  void cbFullScreen() override { fullScreen(); }
  void cbPlayNext(bool automatic) override;
  void cbRestartPlayer(const QString& quality) override;
  // The viewer points at the button for it.
  std::optional<QVariantMap> cbNextPlayParam() override;
  PlayerModel* cbPlayerModel() override { return &mPlayerModel; }
  void cbStopWirelessTrialPaly(const QString& trialTime) override;
  bool cbShowSubtitlesButton() override {
    return mPlayerModel.isLocalPlayType() || !mPlayerModel.subtitles().isEmpty();
  }
  bool cbSubtitleOn() override { return mTracks.subtitleOn(); }
  QString cbSubtitleName() override { return mTracks.subtitleName(); }
  bool cbSubtitlesAreInFilm() override {
    return mTracks.localPlaySubtitlePath().isEmpty() && !subtitlesIn(mPlayerModel.tracks).isEmpty();
  }
  float cbSubtitleDelayTime() override { return mLocal.subtitleDelayTime; }
  void cbSubtitleSwitchDidChanged(bool on) override { follow(mTracks.switchSubtitles(on)); }
  void cbSubtitleDelayTimeChanged(float seconds) override;

  void evReplay(const QVariantMap& extra) override;
  void evGohome() override;
  void evLogin() override;

  void schemeWirelessPlayerPreparePlay(Sender) override;
  void schemeWirelessPlayerStartPlay(Sender) override;
  void schemeWirelessPlayerEndPlay(Sender) override { cbStopWirelessTrialPaly({}); }
  void schemeWirelessPlayerStop(Sender, uint64_t errorCode, const QVariantList& extraInfo) override;
  void schemeWirelessPlayerUpdateVideoCurrentTime(Sender, double time) override;
  void schemeWirelessPlayerPausePlay(Sender) override;
  void schemeWirelessPlayerContinuePlay(Sender) override;

  // What an engine other than the current one tells is dropped.
  void enginePlayerPlayerStateSwitchTo(MXEnginePlayer* engine, const QString& to,
                                       const QString& from, const QVariantMap& userInfo) override;
  void enginePlayerPlaybackStateSwitchTo(MXEnginePlayer* engine, const QString& to,
                                         const QString& from, const QVariantMap& userInfo) override;
  void enginePlayerCurrentTime(MXEnginePlayer* engine, double time, double loadedTime) override;
  void enginePlayerSwitchSubtitle(MXEnginePlayer* engine, bool on,
                                  const QVariantMap& extraInfo) override;
  QString userId() const override;
  bool isVipUser() const override;

 private slots:
  void receiveSleepNote(bool fallsAsleep);

 private:
  // What ends with a play.
  struct Play {
    QVariantMap extInfo;  // its request, for the view records
    QVariantMap show;     // the request, when the history chose the episode
    int playCodes = 0;    // kFeatureStarted while its end record is due
    bool isRetry = false;
    bool isStopping = false;
    bool hasToldContentService = false;
    bool hasTime = false;  // before that, the bar's 0 must not replace the saved position
    bool waitFirstUpdateTime = false;
    bool nearsItsEnd = false;
    int64_t lastUpdateTime = 0;
    QString oldLanguage;  // the code and the quality before a switch
    QString oldquality;
  };

  struct LocalPlay {
    QString localPlayFilePath;
    float subtitleDelayTime = 0;  // online too
  };

  // player_manager.cpp
  void initData();
  void addListener();
  void setupPlayer();
  void unsetupPlayer();
  void tidyUp();
  void playOnline(const QVariantMap& request);
  bool goOnWithKnownEpisode();
  bool keepsPlaying(const QVariantMap& request);
  void beginPlay(PlayType type, const QVariantMap& request);
  void resetWndSize(bool toFront) { mPlayerWC->resetWndSize(toFront); }
  void updateUI(PlayType type);
  void updatePlayListView(const QString& pageSource);
  void openByDataSource(const QVariantMap& request);
  QVariantMap requestAgain(const char* source) const;
  void passOnChoices(QVariantMap& request, bool toSameFilm) const;
  QString languageToAskFor() const;
  std::optional<QVariantMap> nextRequest(bool automatic) const;
  void prepareNext();
  void followEnd(double secondsLeft);
  bool showsOnlineVideo() const;
  void loginAction();
  void logoutAction();
  void historyDidLoad();
  void replayAtOwnPlace(QVariantMap extra);
  static uint64_t chooseDecodeScheme(const char* logName);
  static QString versions();
  static void logPlay(const QString& line);

  // player_manager_local.cpp
  void loadDownloadList(const QVariantMap& request);
  QVariantMap creatLocalVideoParam(const QString& path) const;
  void restoreSubtitleOffset();
  void follow(const TrackChoice::Orders& orders);
  TrackChoice::Orders recallFilmTracks();
  void offerFilmTracks();
  void showCoverOfMusic();
  bool delaysChosenFile() const;
  QString filmName() const;
  void hashPlayedFile();
  QString localPlayFileTitle() const;

  // player_manager_casting.cpp
  static MXCoreWirelessPlayer* castPlayer();
  void recastIfCasting();
  QVariantMap chosenStream() const;
  bool isCastUnseen() const;
  void rejoinCast();
  QString addressForRenderer(const QString& film) const;
  double getCurrentProjPlayTime() const;
  void pauseBeneathCast();
  void wirelessModel(bool casting);
  void leaveCast();
  void startLocalPlayAfterWirelessPlay();

  // player_manager_events.cpp
  void playDidStop(const QString& from, const QVariantMap& userInfo);
  void playDidFail(const OPError& error);
  void showTitleOfRefused(const QString& vid);
  void featureDidStart();
  void notePlaceOfNewFilm();
  void switchDidFinish(const QVariantMap& userInfo);
  void writeStartRecord(int playCodes);
  void writeEndRecord(int64_t position);
  ViewedPlay viewedPlay() const;
  QString errorDescribe() const;
  QString playInformation() const;
  bool prasePlaylist(const QString& json);
  void updateOnlinePlayInfo();
  void updateOnlinePlayInfoFinish();
  void loadEpisodeList();
  void keepEpisodeList();
  void updateTitleBarDownloadBtnState();
  bool haveBarrage() const { return mPlayerModel.upsMediaInfo.type.contains("bullet"); }
  void showErrorPage(const OPError& error) { showPlayErrorView(error, mPlayerModel.encodevid()); }

  // player_manager_commands.cpp
  void startRender(const QSizeF& videoSize);
  void restoreVolume();
  // From 0 to 100. Without a saved one, the usual one is saved.
  static int savedVolume();
  // From 0 to 1, as the players take it.
  static float levelOf(int volume);
  void updateTime(double time);
  void updateCacheTime(double fraction);
  void updateDuration(double duration);
  void followGrowth();
  void updatePlayState(PlayState state);
  void updateBufferState(bool buffering);
  void updateCurrentQuality(const QString& quality);
  void updateCurrentLang(const QString& name);
  void updateQualityDic(const QualityDic& qualities);
  void updateLangArray(const QStringList& names);
  void updateLangCodeDic(const LangCodeDic& codes);
  void qualitySwitchStart(const QString& quality);
  void qualitySwitchEnd(const QString& quality);
  void qualitySwitchFailed(const QString& quality);
  void langSwitchStart(const QString& code);
  void langSwitchEnd(const QString& code);
  void langSwitchFailed(const QString& code);
  void showPlayErrorView(const OPError& error, const QString& vid);

  const EngineMaker mMakeEngine;
  const std::unique_ptr<PlayerWindowController> mPlayerWC;
  // These five belong to the window.
  RootLayerViewController* const mRootLayerVC;
  TitleViewController* const mTitleVC;
  ControllerBarViewController* const mControllerVC;
  PlayerMediaListViewController* const mPlayerMediaListVC;
  MediaErrorViewController* const mMediaErrorVC;

  PlayerModel mPlayerModel;
  std::unique_ptr<MXEnginePlayer> mPlayer;
  Play mPlay;
  WatchedFilm mWatched;
  LocalPlay mLocal;
  TrackChoice mTracks;
  QString mPlayedFile;  // until its checksum is being made
  std::stop_source mHashing;
  bool mCastHasEnded = false;
  QVariantMap mChosenRenderer;  // gets the film with its first picture
  QString mCastFilm;            // what the renderer got last
  QVariantMap mCastStream;
  QString mLUCSessionID;
  QTimer mPlayOnlineRecordTimer;
  QTimer mTidyTimer;
};
