/*
 * Plays one item at a time through a unit of a shared pool. Calls go down to the pool together
 * with unitContext, while the session's messages come up through the Inbox, which queues them to
 * the main thread for playerNotifyHandleWithMessage(). Play and Reports hold what belongs to the
 * current item and are replaced as a whole when a new one comes; mItem and mCurrentScheme supply
 * settings for the session. A player is made by initWithPlayerItem(), then prepared, used and
 * ended by deinit(), and resetWithPlayerItem() starts over on the same unit.
 */
#pragma once

#include <QElapsedTimer>
#include <QPointer>
#include <QRectF>

#include <memory>

#include "player/playercore/contracts/scheme_player.h"
#include "player/playercore/contracts/scheme_player_view.h"
#include "player/playercore/native/software_statics.h"

class MXCoreSoftwarePlayerUnitContext;
class MXCoreSoftwarePlayerUnitPool;
// The forward declaration is enough here, but a source that deletes or calls the view needs its
// full header.
class RootLayerView;

// What a renderer may ask of the software player, or tell it.
class MXCoreSoftwarePlayerDelegate : public MXCoreAVPlayerViewDelegate {
 public:
  virtual int32_t getVideoPixWidth() const = 0;
  virtual int32_t getVideoPixHeight() const = 0;
  virtual void playerBuffer(void* buffer, int64_t pts) = 0;
  virtual void onSurfaceSizeChanged(QSizeF size) = 0;
};

// The scheme player on the native stack. It turns an item into a playlist text for one unit of the
// pool, and the session's messages into events. Main thread only: the messages are queued to it.
// play(), pause() and seekToTime() do nothing before the item is prepared.
class MXCoreSoftwarePlayer : public MXCoreSchemePlayerFeature,
                             public MXCoreSoftwarePlayerStatics,
                             public MXCoreSoftwarePlayerDelegate {
 public:
  static std::shared_ptr<MXCoreSoftwarePlayer> initWithPlayerItem(
      const MXCoreSchemePlayerItem& item, uint64_t scheme);
  ~MXCoreSoftwarePlayer() override;

  // Keeps the unit, but has a new view afterwards.
  void resetWithPlayerItem(const MXCoreSchemePlayerItem& item, uint64_t scheme) override;
  bool isReusable() const override;
  void prepare() override;
  // Clears both delegates and gives up the unit and the view, after which view() is null and
  // unitContext is empty.
  void deinit() override;
  // The view is the player's until it is given a parent. A reset replaces it, so callers must ask
  // again instead of keeping the pointer.
  QWidget* view() const override;
  QVariantMap createUserInfoWithPlayerItem(const MXCoreSchemePlayerItem& item) const;
  // Entry point for the session's messages, reached from the Inbox while its item is still the
  // current one.
  void playerNotifyHandleWithMessage(int32_t id, int32_t param1, int32_t param2,
                                     const QString& paramStr);

  // Sources.
  void smoothSwitchQualityWithItem(const MXCoreSchemePlayerItem& item) override;
  void cancelSmoothSwitch() override;
  void switchDataSourceWithItem(const MXCoreSchemePlayerItem& item, double branchPosMs) override;
  std::optional<int64_t> preAddDataSource(const QString& url) override;
  void setAdjectiveSourceUrls(const QStringList& urls, const QVariantMap& params,
                              const QStringList& nextUrls, const QVariantMap& nextParam) override;
  std::optional<QVariant> sendMessage(const QString& name, const QVariantMap& userInfo) override;

  // Control.
  void play() override;
  void pause() override;
  void pause2() override { pause(); }
  void stop() override;
  void pauseVideoRender() override;
  void continueVideoRender() override;
  void enhanceAudioPlay(bool enhance) override;
  using MXCoreSchemePlayerFeature::seekToTime;
  // To the nearest whole second.
  void seekToTime(double time) override;
  void appBecomeActiveNotify() override;
  bool isPlaying() const override;
  // Set at the end of stop() and cleared when a reset replaces mPlay.
  bool isStoping() const override { return mPlay.stoping; }
  uint64_t currentShowType() const override { return mPlay.showType; }
  double duration() override;
  double currentTime() const override;
  // The last value set, not one asked from the session; 0 after a reset.
  float volume() const override { return mPlay.volume; }
  void setVolume(float volume) override;
  // Only kept: the speed is setPlaybackSpeed().
  float rate() const override { return mPlay.rate; }
  void setRate(float rate) override { mPlay.rate = rate; }

  // Advertisements.
  void skipCurrentVideo() override;
  void skipAd(int32_t count) override;
  void startAdInteract() override;
  bool addPostAdURLItems(const MXCoreURLItems& items) override;
  bool addMidAdURLItems(const MXCoreURLItems& items) override;
  void playPostAD() override;
  void playMidAdFromVideoPlayedTime(double playedTime, int64_t adStartTime) override;
  void playBackupAd(const QString& url, int64_t duration) override;

  // Settings.
  void setPlaybackSpeed(double speed) override;
  void setLooping(bool on) override;
  void setDomainAfterNetChanged(const QString& domain) override;
  std::optional<int32_t> setVideoRendCutMode(int32_t mode, float xOffset, float yOffset) override;
  void setWaterMarkInfo(const QVariantMap& info) override;
  void setBufferSize(int32_t size) override;
  void setDynamicBuffer(int32_t value) override;
  void setPlayerCheckTime(double checkTime, double timeFactor) override;
  void setDolbyPara_isEarphones(const QVariant& value) override;
  void setNightMode(const QVariant& level) override;
  void setBrakkaTimeStampMode(int64_t mode) override;
  void realTimeSetSeiInfoUploadEnable(bool enable) override;
  void setEnableSubtitle(bool enable) override;
  void setSubtitleUrl(const QString& url) override;
  void setVisionIndex(int64_t index) override;
  void setSpheerNormalized(bool) override;
  std::optional<float> getPerspectiveAngle() const override;
  bool gyroscope() const override { return mGyroscope; }
  void setGyroscope(bool on) override;
  bool spheerAd() const override { return mSpheerAd; }
  // Kept for setRenderMode() and setGyroscope(), which read it when they run, so it has to be set
  // before the video starts.
  void setSpheerAd(bool on) override { mSpheerAd = on; }
  bool spheerSplitSightVertical() const override { return mSpheerSplitSightVertical; }
  void setSpheerSplitSightVertical(bool on) override { mSpheerSplitSightVertical = on; }
  bool localPlay() const override { return mItem.isLocalPlay; }
  // Changes mItem alone. It reaches the session with the next settings that
  // createUserInfoWithPlayerItem() builds.
  void setLocalPlay(bool local) override { mItem.isLocalPlay = local; }
  bool isLivePlaying() const override { return mItem.isLive; }
  // Affects playlists and settings built from now on; the play mode chosen at the reset stays, and
  // the next item brings its own flag.
  void setIsLivePlaying(bool live) override { mItem.isLive = live; }
  bool backgroundAudioPlaying() const override { return mBackgroundAudioPlaying; }
  void setBackgroundAudioPlaying(bool on) override { mBackgroundAudioPlaying = on; }
  QRectF viewportSize;

  // Information. The session's statistics are saved at the stop, and so outlive it.
  void getPlayerInfoBeforeDestroy() override;
  QVariantMap getVideoInformation() const override;
  QVariantMap getVideoDownloadInfo() const override;
  // The saved figures are given once.
  QVariantMap getVideoFlowInfo() override;
  QVariantMap getCoreSoftNotifyMsgInfo() const override;
  QString getIsPlayFromCacheStr() const override { return isPlayFromCacheStr; }
  QVariantMap getVpmCDNInfo() const override { return mReports.vpmCDNInfoDic; }

  // For a renderer.
  int32_t getVideoPixWidth() const override { return mVideoSize.width(); }
  int32_t getVideoPixHeight() const override { return mVideoSize.height(); }
  void videoFrameSwitchTo(const QRectF& frame, const QRectF& oldFrame) override;
  void playerBuffer(void* buffer, int64_t pts) override;
  void playerBuffer(void* buffer, int64_t frameTimestamp, int32_t width, int32_t height) override;
  void onSurfaceSizeChanged(QSizeF size) override;

 private:
  class Inbox;

  struct Message {
    int32_t id;
    int32_t param1;
    int32_t param2;
    QString paramStr;
  };

  // Of one item.
  struct Play {
    // logEntry() prints the number, so a prepared player shows as mStatus:2.
    enum Status : uint64_t { kNotPrepared = 0, kPrepared = 2 };

    // Gates play(), pause() and seekToTime(); stop() goes ahead without looking at it.
    Status status = kNotPrepared;
    // Anything but kShowFeature counts as an advertisement for reportEndOfCurrent() and
    // setRenderMode().
    uint64_t showType = kShowNothing;
    // Starts one above sendEndAdIndex, so the two do not match on a fresh item.
    int64_t currentAdIndex = -1;
    int64_t sendEndAdIndex = -2;  // the last advertisement whose end was reported
    int64_t videoIndex = -1;
    int32_t adCutdown = 0;
    // Seconds; begins at the item's start time and is refreshed by upateCurrentTime().
    double currentTime = 0;
    double historyPlayTime = 0;   // where it was to start
    // The neighbours currentTime and historyPlayTime are in seconds, so values compared or passed
    // between them need the factor 1000.
    int32_t currentPosition = 0;  // ms: the last one reported, or the last target of a seek
    double loadedTime = 0;
    float volume = 0;
    // Set to 0 by pause() and stop().
    float rate = 1;
    bool stoping = false;
    bool isSwitchInteractiveVideoBranch = false;
  };

  // For the statistics of one item.
  struct Reports {
    // Both markers are negative, so they cannot be taken for a measured time, which is 0 or more.
    static constexpr double kNotYet = -1;
    static constexpr double kReported = -2;

    // Restarted by p_resetPlayerState(), which makes the reset the zero point for times measured
    // with it.
    QElapsedTimer sinceDataSource;
    double startCDNConnectTime = kNotYet;  // ms after the data source was set
    // Lets the fetch run once per item, whichever of stop() and deinit() comes first.
    bool alreadyGetPlayerInfoBeforeDestroy = false;
    QString rawVideoInfo;
    // Text with semicolons, cut into named fields when getVideoDownloadInfo() is asked.
    QString videoDownloadString;
    QString coreSoftNotifyMsg;
    QString HLSInfo;
    QVariantMap vpmCDNInfoDic;
    QVariantMap vpmPlayerInfoDic;
    // Emptied by getVideoFlowInfo() once given out, whereas reading vpmPlayerInfoDic leaves it in
    // place.
    QVariantMap corvaPlayerFlowInfo;
  };

  // Leaves mInbox null. deinit() uses it without a test, so an object must go through
  // p_resetPlayerState() before it may be destroyed.
  MXCoreSoftwarePlayer() = default;
  static MXCoreSoftwarePlayerUnitPool& pool();

  // Touches the player's own state alone, so it serves the first item and later ones; the session
  // is told afterwards by createMirvoPlayer() or resetMirvoPlayer().
  void p_resetWithPlayerItem(const MXCoreSchemePlayerItem& item, uint64_t scheme);
  void p_resetPlayerState();
  void createMirvoPlayer(const MXCoreSchemePlayerItem& item);
  void resetMirvoPlayer(const MXCoreSchemePlayerItem& item);
  void updateDisplayView();
  void releaseView();
  // Gives the session the current view's frame store, so it has to be repeated whenever the view
  // is replaced.
  void handOverView();
  static bool tryUseMetalWithItem(const MXCoreSchemePlayerItem& item);
  // Guards the changes of source and the start of a mid advertisement, so that the player's state
  // is not altered for a unit that is gone.
  bool hasValidContext() const;
  // On the main thread, unless the item has been replaced by then.
  void later(std::function<void()> step);

  void logEntry(const char* operation) const;
  // Runs the end handler that fits showType, so the skip calls report the end themselves.
  void reportEndOfCurrent();
  void videoPreparedCallBack() {}
  void videoStartCallBack();
  void setRenderMode();
  void setOriginVideoWidthOnVideoStart();
  void setOriginVideoHeightOnVideoStart();
  void upateCurrentTime();

  // Through the channel alone; and to the delegate first.
  template <class News, class... Arguments>
  void send(News news, Arguments... arguments);
  // Both templates are defined in outlets.h, which a source has to include to call them.
  template <class News, class... Arguments>
  void raise(News news, Arguments... arguments);

  void corvaCoreStatisticsDataProcessWithMessage(int32_t message, const QString& paramStr);
  void processVideoDownloadStringWithMessage(int32_t message, const QString& paramStr);
  void handleStop(const Message& message);
  void handlePlayback(const Message& message);
  void handleAdvertisement(const Message& message);
  void handleSnapshot(const Message& message);
  void handleReport(const Message& message);

  // The turning points of a play.
  void p_onPrepared();
  void p_onADStart(uint64_t showType);
  // Reached from reportEndOfCurrent() too, before the session has been told to skip.
  void p_onADEnd();
  void p_onMidAdStart();
  void p_onMidAdEnd();
  void endAdvertisement(uint64_t showType);
  void p_onADCountDown(int32_t seconds);
  void p_onVideoStartParseParamStr(const QString& paramStr);
  void p_onVideoStart();
  void p_onVideoEnd();
  void p_onVideoSizeChanged();
  void p_onVideoSwitchFinish();
  void p_onVideoSwitchFailed();
  void p_onStartLoading(int32_t reason);
  void p_onEndLoading(int32_t reason);
  void p_onCurrentPositionUpdate(int32_t position, int32_t bufferLength);
  void p_onBufferingUpdate(int32_t percent);
  void p_onPrepareNextVideoDone();
  void p_updateVideoSizeWithWidth(int32_t width, int32_t height);
  void p_onVideoInitial(int32_t value);
  void p_onVideoLoopEnd();
  void p_onSeekCompleteParseParamStr(const QString& paramStr);
  void p_onSeekComplete();
  void saveCoreSoftNotifyMsg(const QString& paramStr);
  void p_onVideoInterstitialComplete();
  void p_onVideoInterstitialError();
  void p_onVideoFrameSwitchto(const QRectF& frame, const QRectF& oldFrame);
  void p_onMidAdStartLoading();
  void p_onAdStartLoading();
  void p_onAdEndLoading();

  // Its end.
  void p_onPlayedCompletedWithMessage(const Message& message);
  void p_ovIzudIrrorWithMessage(const Message& message);
  void p_onDataSourceErrorWithMessage(const Message& message);
  void p_onPrepareErrorWithMessage(const Message& message);
  void p_onPrepareTimeoutErrorWithMessage(const Message& message);
  void p_onPreparedADTimeoutWithMessage(const Message& message);
  void p_onNetworkDisconnectedWithMessage(const Message& message);
  void p_onNetworkErrorWithMessage(const Message& message);
  void p_onNetworkTimeoutWithMessage(const Message& message);
  void p_onSeekErrorWithMessage(const Message& message);
  void p_onMidAdPrepareErrorWithMessage(const Message& message);
  void p_onMidAdDataErrorWithMessage(const Message& message);
  void p_stopPlaybackWithCode(uint64_t code, const Message& message);

  // Reports and snapshots.
  void p_generalCorvaCoreMsgForVPMReport(const Message& message);
  void p_generalCorvaCoreMsgForAdFlowInfoReport(const Message& message);
  void p_generalCorvaCoreForBufferUpdateMsg(const Message& message);
  void p_onVideoAutoBitRateSwitchDoneWithMsg(const Message& message);
  void p_onVideoAutoBitRateSwitch(const QString& paramStr);
  void p_onBufferStateUpdate(const QString& paramStr);
  void p_onDropVideoFrames();
  void p_onNetworkSpeedUpdate(int32_t speed);
  void p_onCDNType(int32_t type);
  void p_onLiveStreamSeiInfoUpdate(const QString& paramStr);
  void p_onVideoClipStartWithCDNIP(const Message& message);
  void p_onVideoClipStartWithP2PIP(const Message& message);
  void p_onVideoNotifyCurrentClipIndex(int32_t index, const QString& url);
  void p_onVideoNotifySliceBeginIndex(const Message& message);
  void p_onVideoNotifySliceEndIndex(const Message& message);
  void p_onVideoNotifyHlsSliceBeginIndex(const Message& message);
  void p_onVideoNotifyHlsSliceEndIndex(const Message& message);
  void p_onAdConnectDelay(int32_t delay);
  void p_onVideoConnectDelay(int32_t delay);
  void p_renderSnapshotVideoEnd();
  void p_renderSnapshotVideoProgress(int32_t progress);
  void p_renderSnapshotVideoError(int32_t error);
  void p_renderSnapshotImageEnd();
  void p_RenderSnapshotImageNameUpload(const QString& name);
  void noteConnectDelay(int32_t delay);
  void p_onFirstRenderTime(int32_t milliseconds);

  // Empty before createMirvoPlayer() and after deinit(). The pool is given it to tell which unit a
  // call is for.
  std::shared_ptr<MXCoreSoftwarePlayerUnitContext> unitContext;
  std::shared_ptr<Inbox> mInbox;  // a new one for each item
  // Turns null by itself if a parent widget deletes the view, so it has to be tested before use.
  QPointer<RootLayerView> mPlayerView;

  MXCoreSchemePlayerItem mItem;  // the last one, in the quality of the last smooth switch
  uint64_t mCurrentScheme = 0;
  Play mPlay;
  Reports mReports;
  QString isPlayFromCacheStr;
  // Stands outside Play, so p_resetPlayerState() does not clear it. It supplies the size for
  // frames that arrive without one.
  QSize mVideoSize{0, 0};
  QSizeF mOriginalVideoSize{0, 0};

  bool mGyroscope = false;
  bool mSpheerAd = false;
  bool mSpheerSplitSightVertical = false;
  bool mBackgroundAudioPlaying = false;
};
