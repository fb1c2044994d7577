#pragma once

#include <QObject>
#include <QPointer>
#include <QRectF>
#include <QVariant>

#include <functional>
#include <memory>
#include <optional>

#include "media/player_types/film_tracks.h"
#include "player/playercore/contracts/player_codes.h"
#include "player/playercore/contracts/player_items.h"
#include "player/playercore/support/core_utility.h"
#include "sdk/kit/weak.h"

class MXCoreCastingPlayer;
class MXCoreMsgDispatcher;
class MXCorePlayerDelegate;
class MXCorePlayerMsgManager;
class MXCorePlayerView;
class MXCoreSchemePlayerFeature;
class QWidget;
struct MXCoreMsg;
struct MXResult;

// The application's player. It plays an item with the scheme that the caller names, keeps the
// state of the play, and tells its delegate what happens. Times are seconds.
//
// Everything of an instance happens on the main thread; any thread may call the static operations.
// A new one is silent and shows no subtitles: call setVolume() and switchSubtitle().
class MXCorePlayer : public QObject {
 public:
  using Item = std::shared_ptr<MXCorePlayerItem>;
  using SchemePlayer = std::shared_ptr<MXCoreSchemePlayerFeature>;
  // When the item is prepared: false when it waits, paused.
  using Success = std::function<void(bool playing)>;
  // With the code of the stop that ends the play, also when that is no error.
  using Failure = std::function<void(uint64_t code)>;
  // Null when the item cannot be played.
  using SchemePlayerMaker =
      std::function<SchemePlayer(const MXCoreSchemePlayerItem&, uint64_t scheme)>;

  MXCorePlayer();
  ~MXCorePlayer() override;
  // No event follows.
  void deinit();

  kit::Weak<MXCorePlayerDelegate> delegate;
  // When set, it makes the scheme players of all facades in place of the two real ones.
  static inline SchemePlayerMaker schemePlayerMaker;

  // Playing.
  void playWithItem(Item item, uint64_t scheme, uint64_t quality, bool wantPreAd, bool isLivePlay,
                    bool isLocalPlay, Success success = {}, Failure failure = {});
  // The item's own slices and flags.
  void playWithItem(Item item, uint64_t scheme, Success success = {}, Failure failure = {});
  void playWithURL(const QString& url, uint64_t scheme, bool isLivePlay, bool isLocalPlay,
                   Success success = {}, Failure failure = {});
  void renewItem(Item item) { mPlayerItem = std::move(item); }
  MXCoreSchemePlayerFeature* internalPlayer() const { return mInternalPlayer.get(); }
  MXCoreSchemePlayerFeature* videoPlayer() const { return mVideoPlayer.get(); }
  uint64_t status = 0;

  // Switching. Before the feature has started, a quality or scheme is only noted.
  uint64_t quality() const { return mQuality; }
  void setQuality(uint64_t quality);
  void switchQuality(uint64_t quality, uint64_t scheme);
  void switchWithItem(Item item, uint64_t scheme, bool smoothly, Success success = {},
                      Failure failure = {});
  uint64_t scheme() const { return mCurrentScheme; }
  void setScheme(uint64_t scheme);
  // 1 for peer-to-peer addresses, any other for the CDN's.
  uint64_t playerSourceType() const { return mSourceType; }
  void setPlayerSourceType(uint64_t type);
  void switchDataSourceWithBranchPos(double milliseconds);
  void beginSmoothDownQuality(uint64_t quality);
  void endSmoothDownQuality(uint64_t quality);
  void cancelSmoothDownQuality(uint64_t quality);
  static bool isSwitchQualitysmooth();

  // Control.
  void play();
  void pause();
  void pause2();
  // Reports no stop.
  void stop();
  // Reports kStopStopped.
  void stopAndKeepingLastFrame();
  void releaseCorePlayer();
  void setEnableLoadData(bool enable);
  void seekToTime(double time);
  void seekToTime(double time, const std::function<void(bool finished)>& completionHandler);
  void seekToEnd();
  float volume() const { return mVolume; }
  void setVolume(float volume);
  void setAuiet(bool quiet);
  void setIsAdSetQuiet(bool) {}
  float rate() const { return mRate; }
  void setRate(float rate);
  double playbackSpeed() const { return mPlaybackSpeed; }
  void setPlaybackSpeed(double speed);
  bool enableStereoAudio() const { return mEnableStereoAudio; }
  void setEnableStereoAudio(bool enable);

  bool enableSkip = false;  // of the opening and closing credits
  bool enableLoop = false;
  bool enableStayLong = false;  // a software scheme player is kept for the next play
  bool isFeedMode = false;
  bool isElecFeedMode = false;

  // State.
  bool isPlaying() const { return !isPausing(); }
  bool isPausing() const { return mAirplaying ? playstate.airplaypausing : playstate.pausing; }
  bool isSeeking() const { return playstate.seeking; }
  bool isLoading() const { return playstate.loading; }
  bool isQualityChanging() const { return playstate.qualitychanging; }
  bool isStereoPlayingAudioMode() const { return playstate.stereomode; }
  bool isBackgroundMode() const { return playstate.backgroundmode; }
  bool isAudioPlayerMode() const;
  bool isPWStream() const;
  bool videoStart() const { return playstate.videostarting; }
  uint64_t currentShowType() const;
  // 0 while it is not known.
  double duration();
  // Where the play ends: at the closing credits when they are skipped.
  double tailDuration();
  double currentTime() const { return mCurrentTime; }
  double loadedTime() const { return mLoadedTime; }
  double startTime() const { return mStartTime; }
  int64_t readSize() const;

  // Advertisements.
  void skipCurrentAd();
  void skipAd(int32_t count);
  void startAdInteract();
  bool addPostAdURLItems(const MXCoreURLItems& items);
  bool addMidAdURLItems(const MXCoreURLItems& items);
  bool addStandarAdURLItems(const MXCoreURLItems& items);
  void playMidAdFromVideoPlayedTime(double playedTime, int64_t adStartTime);
  void playStandardAdVideoPlayedTime(double playedTime, int64_t adStartTime);
  void playBackupAD(const QString& url, int64_t duration);
  void playPostAD();

  // Subtitles, and the named messages of core_messages.h. Path, offset and switch reach the native
  // player only from the first picture on.
  QVariant sendMessage(const QString& name, const QVariantMap& userInfo);
  void switchSubtitle(bool enable);
  void setSubtitleOffset(double milliseconds);
  void setSubtitleUrl(const QString& url);
  // Of the feature that plays; none before it has started. Subtitles replace those of an address.
  std::vector<FilmTrack> filmTracks();
  void setFilmSubtitles(int track);
  void setFilmSound(int track);
  void setHlsCacheBufferEnd();
  bool enableSubtitle = false;  // of the next scheme player

  // Settings.
  void setBufferSize(int32_t size);
  void setDynamicBuffer(int32_t value);
  void setPlayerCheckTime(double checkTime, double timeFactor);
  void setPositionUpdateTimeInterval(int64_t milliseconds);
  void setBufferStateInfoUploadEnable(bool enable) { mTuning.bufferStateInfoUploadEnable = enable; }
  void setSeiInfoUploadEnable(bool enable);
  void setSeiInterval(int64_t milliseconds) { mTuning.seiInterval = milliseconds; }
  void setAdInterval(int64_t milliseconds) { mTuning.adInterval = milliseconds; }
  void setPursueVideoFrameType(int64_t type) { mTuning.pursueVideoFrameType = type; }
  void setBufferTimePlaying(int64_t playing, int64_t beforePlay);
  void setBrakkaTimeStampMode(int64_t mode);
  void setDolbyPara_isEarphones(const QVariant& value);
  void setNightMode(const QVariant& level);
  void setAdjectiveSourceUrls(const QStringList& urls, const QVariantMap& params,
                              const QStringList& nextUrls, const QVariantMap& nextParam);
  int32_t setVideoRendCutMode(int32_t mode, float xOffset, float yOffset);
  void setWaterMarkInfo(const QVariantMap& info);
  void setDomainAfterNetChanged(const QString& domain);
  void setVisionIndex(int64_t index);
  void setBrightness(float brightness);
  int64_t preAddDataSource(const QString& url);

  // Information; empty when there is none.
  QVariantMap getVideoInformation() const;
  QVariantMap getVideoDownloadInfo() const;
  QVariantMap getVideoFlowInfo();
  QVariantMap getCDNErrorInfo() const;
  QVariantMap getCoreSoftNotifyMsgInfo() const;
  QVariantMap getVpmCDNInfo() const;
  QString getIsPlayFromCacheStr() const;
  QString getHeartbeatDownloadSpeedStr() const;
  int64_t getHeartbeatIncome() const;
  int64_t getIsEnableAASC() const;
  void getPlayerInfoBeforeDestroy();

  // The picture. Give the view a parent and a size; it goes with that parent or with the facade.
  QWidget* view() const;
  QRectF playerViewRect() const;
  uint64_t gravity() const;
  void setGravity(uint64_t gravity);
  float scale() const;
  // By controls, from the lower edge.
  void setCoveredHeight(int height);
  void setScale(float scale);
  QWidget* playerLayer() const;

  // Panoramic pictures.
  void setRotationMatrix(const float* matrix, int64_t length);
  void changeMainPerspective(bool change);
  float getPerspectiveAngle() const;
  bool spheer() const { return mPanorama.spheer; }
  void setSpheer(bool on);
  int64_t spheerType() const { return mPanorama.spheerType; }
  void setSpheerType(int64_t type);
  void setScreenType(int64_t type);
  bool spheerAd() const { return mPanorama.spheerAd; }
  void setSpheerAd(bool on);
  bool gyroscope() const { return mPanorama.gyroscope; }
  void setGyroscope(bool on);
  bool spheerSplitSight() const { return false; }
  void setSpheerSplitSight(bool on);
  void setSpheerSplitSightVertical(bool on);
  bool spheerNormalized() const { return false; }
  void setSpheerNormalized(bool on);
  bool needSightEnhance() const { return mPanorama.needSightEnhance; }
  void setNeedSightEnhance(bool on);
  bool needSightEnhanceStatus() const { return mPanorama.needSightEnhanceStatus; }
  void setNeedSightEnhanceStatus(bool on);
  bool yellowLine() const { return mPanorama.yellowLine; }
  void setYellowLine(bool on);

  // Casting.
  MXCoreCastingPlayer* createAirPlayer();
  // A device's name, or a map with "device" and "qualitychanging".
  void startAirPlayOnDevice(const QVariant& device);
  void startAirPlayOnDeviceInfo(const QVariantMap& deviceInfo);
  void startAirplayWithUrl(const QString& url, const QString& ip, int64_t port, double start,
                           double total);
  void stopAirplay(bool backToPlayer);
  void stopAirPlayBackToPlayer();
  void sendAuthenticate(const QString& text);
  void destoryAirplay();
  bool isAirPlaying() const { return mAirplaying; }
  // Only an instance of the casting player knows devices: ask that.
  static QString currentPlayDevice() { return {}; }
  static QVariantList deviceList() { return {}; }
  static QVariantMap currentPlayDeviceInfo() { return {}; }
  static QVariantList deviceInfoList() { return {}; }
  static void beginSearchDevices() {}
  static void endSearchDevices() {}
  static bool isNeedDisableAd() { return false; }
  void clearAirplayProjState() {}

  // The file cache and what else all players share. Sizes are megabytes.
  static void loadDynamicLibAndInitNetcache();
  static void createMirvoFileCacheSystem();
  static QString getMirvoFileCacheSystemPath();
  // Backups leave the cache folder out as it is.
  static bool addSkipBackupAttributeToItemAtURL(const QString&) { return true; }
  static void configMirvoFileCacheSystem(const QString& path, int64_t diskSize, int64_t memorySize);
  static int32_t getMirvoFileCacheSize();
  static void clearMirvoFileCache();
  static int64_t preloadUrl(const QString& playlist);
  static int64_t cancelPreloadUrlWithIndex(int64_t index);
  static int64_t checkSource(const QString& path);
  static int64_t addPreloadTask(const QString& url, int64_t preloadSize);
  static int64_t addPreloadTask(const QString& url, const QString& header,
                                const QVariantMap& extraInfo);
  static int64_t preloadDownloadFile(const QString& path, int64_t startTime);
  static int64_t cancelPreloadDownloadFile(const QString& path);
  static int64_t cancelAllPreloadDownloadFile();
  static bool cacheVideoAdWithFileID(const QString& fileId, const QString& path);
  static void setHttpUserAgent(const QString& userAgent);
  static QString coreplayerNetworkSpeedInfo();
  static void setIsLoadCorvaPlayer(bool load);
  static int64_t playerCoreType();
  static bool loadDynamicPlayerBundle();
  static bool isShuttleOn() { return false; }
  static void enableHttpDns(bool) {}
  static void setLogCb();
  static void setP2PCb();

 private:
  class Notify;  // receives the scheme players' events
  using SchemeItem = std::optional<MXCoreSchemePlayerItem>;
  using Message = std::shared_ptr<const MXCoreMsg>;

  struct PlayState {
    bool preparenextsectiondone = false;
    bool pausing = false;
    bool seeking = false;
    bool loading = false;
    bool stoping = false;
    bool qualitychanging = false;
    bool schemechanging = false;
    bool videostarting = false;
    bool backgroundmode = false;
    bool airplaypausing = false;
    bool audiomode = false;
    bool backgroundswitching = false;
    bool stereomode = false;
  };

  // For each new scheme player item; -1 is not set.
  struct Tuning {
    int64_t liveAbsoluteTSFlag = -1;
    int64_t pursueVideoFrameType = -1;
    int64_t playingBufferTime = -1;
    int64_t beforePlayBufferTime = -1;
    int64_t bufferStateInfoUploadEnable = -1;
    int64_t seiInfoUploadEnable = -1;
    int64_t seiInterval = -1;
    int64_t adInterval = 0;
    int64_t positionUpdateInterval = 0;
  };

  // For each new video player.
  struct Panorama {
    bool spheer = false;
    int64_t spheerType = 0;
    int64_t screenType = 0;
    bool gyroscope = true;
    bool spheerSplitSight = false;
    bool spheerSplitSightVertical = false;
    bool spheerAd = false;
    bool needSightEnhance = false;
    bool needSightEnhanceStatus = false;
    bool yellowLine = false;
  };

  // Calls the delegate, if there is one.
  template <class... Parameters, class... Arguments>
  void tell(void (MXCorePlayerDelegate::*news)(MXCorePlayer*, Parameters...),
            Arguments&&... arguments) {
    if (auto* receiver = delegate.get()) {
      (receiver->*news)(this, std::forward<Arguments>(arguments)...);
    }
  }
  // Runs the step later, unless the play has been stopped or replaced by then.
  void laterInThisPlay(std::function<void()> step);

  // The road of a play.
  void beginPlay(Item item, uint64_t scheme, Success success, Failure failure);
  void resetPlayState();
  void internalPlayWithItem(const Item& item, uint64_t scheme, uint64_t quality, bool wantPreAd,
                            bool isLivePlay);
  void internalPlayWithItem(const Item& item);
  static void processM3U8Url(const MXCorePlayerItem& item);
  // Without video URLs these stop the play and answer nothing.
  SchemeItem schemePlayerItemWithCorePlayerItem(const Item& item, uint64_t quality, bool wantAd);
  SchemeItem schemePlayerItemWithCorePlayerItem(const Item& item);
  SchemeItem buildSchemeItem(MXCorePlayerItem& item, const MXCoreURLItems& videoURLs,
                             uint64_t quality, bool wantAd);
  double startTimeFromPlayerItem(MXCorePlayerItem& item);
  void playWithSchemeItem(const MXCoreSchemePlayerItem& item, uint64_t scheme, bool isLivePlay);
  SchemePlayer softwarePlayerWithPlayerItem(const MXCoreSchemePlayerItem& item, uint64_t scheme);
  SchemePlayer avplayerWithPlayerItem(const MXCoreSchemePlayerItem& item);
  void hostViewOf(const SchemePlayer& player);
  void p_setupVideoPlayer(bool isLivePlay);
  void setInternalPlayer(SchemePlayer player);
  void releaseInternalPlayerAsync();
  void dropVideoPlayer();
  bool playsOnSoftwareScheme() const;
  static bool isEnhanced(uint64_t quality);

  // Switching.
  void applyAtmosRule(uint64_t newQuality);
  void announceSwitch(uint64_t quality, uint64_t switchType);
  bool canSwitchSmoothly(uint64_t quality) const;
  bool isSwitchingSmoothly() const;
  void switchImmediately(uint64_t quality);
  void p_createPlayerAndPrepare();
  void smoothSwithWithItem(const SchemeItem& item);
  void p_finishSmoothSwitchQuatity();
  void p_failedSmoothSwitchQuality();
  void p_doWhenFinishSwitchQuality();
  void p_doWhenFailedSwitchQuality();
  void abandonSmoothDownSwitch(uint64_t quality);
  void reapplyPanorama();

  // Control.
  void internalPlay();
  void internalPause();
  void internalPause2();
  void stopInternalPlayer();
  void resetInternalPlayerVolume();
  bool needPlayInBackground() const { return !playstate.backgroundmode || playstate.audiomode; }
  // False when the time is past the end, where the play has gone instead.
  bool beginSeek(double time);
  bool isPastTheEnd(double time);
  void followGrowth();
  void registerSystemEvents();
  void deregisterSystemEvents();

  // Services.
  void loadMsgs();
  void registerHlxMsgs();
  Message msgWithName(const QString& name,
                      std::function<MXResult(const QVariantMap&, const void*)> handler = {});
  Message p_hlxMsgWithName(const QString& name);
  void registerCrashEvent();
  void deregisterCrashEvent();
  static void appCrashHappend();
  // The video player, and the casting player while that is in charge.
  void forBothPlayers(const std::function<void(MXCoreSchemePlayerFeature&)>& change);

  // Casting.
  struct CastSpan {
    double start = 0;
    double end = 0;
  };
  // Nothing inside the closing credits.
  std::optional<CastSpan> castSpan();
  std::function<void(bool)> castCompletion(bool keepsLocalPlayer);
  void handOverToCasting(bool keepsLocalPlayer);
  void takeBackFromCasting();
  void removeCastingView();

  PlayState playstate;
  Tuning mTuning;
  Panorama mPanorama;

  SchemePlayer mInternalPlayer;  // the one in charge: the video player or the casting player
  SchemePlayer mVideoPlayer;
  std::shared_ptr<MXCoreCastingPlayer> mAirplayPlayer;
  SchemePlayer mAudioPlayer;
  bool mIsUserSystemPlayer = false;  // the video player is the platform's
  QPointer<MXCorePlayerView> mPlayerView;
  const std::unique_ptr<Notify> mRelay;
  const std::unique_ptr<MXCorePlayerMsgManager> mMessageManager;
  std::shared_ptr<MXCoreMsgDispatcher> msgDispatcher;
  MXCPWConfig pwConfig;
  QMetaObject::Connection mSystemEvents;
  QMetaObject::Connection mCrashEvent;

  Item mPlayerItem;
  Success mPlaySucces;
  Failure mPlayFailed;
  uint64_t mPlayNumber = 0;  // rises with every play and every stop
  bool mLocalPlay = false;
  bool mIsLivePlaying = false;

  uint64_t mCurrentScheme = 0;
  uint64_t mInitialScheme = 0;
  uint64_t mQuality = 0;
  uint64_t mPreloadQuality = 0;  // the target of a smooth switch
  uint64_t mQualitySwitchType = kSwitchImmediate;
  uint64_t mSourceType = 0;
  bool mIsSmoothSwitch = true;        // allowed for the next switch
  bool bSwitchQualitySmooth = false;  // allowed also while loading or switching
  bool mRetriesSmoothly = false;      // the smooth switch under way follows one that failed
  bool mAutoQuality = false;
  bool mDisableLoading = false;

  double mDuration = 0;
  bool mGrows = false;  // the file is still being written, and ends where reading does
  double mCurrentTime = 0;
  double mLoadedTime = 0;
  double mStartTime = 0;

  bool hasPostAd = false;
  bool mAddedStanderAd = false;
  int64_t mAdIndex = -1;
  int64_t mCountForLoading = 0;
  int32_t mVideoPlayFailRelayTimeCount = 0;
  int32_t mSeekErrorsInARow = 0;
  bool mRestartIsDue = false;

  float mVolume = 0;
  float mRate = 1;
  double mPlaybackSpeed = 1;
  bool mEnableStereoAudio = false;

  bool mAirplaying = false;
  bool mUserAirplayDeviceInfo = false;
  QVariantMap mCurrentDeviceInfo;
  QString mCurrentDevice;
};
