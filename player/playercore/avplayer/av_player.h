#pragma once

#include <QElapsedTimer>
#include <QPointer>
#include <QSize>
#include <QTimer>

#include <memory>

#include "player/playercore/contracts/scheme_player.h"
#include "player/playercore/contracts/scheme_player_view.h"

class MXCoreAVPlayerView;
class QSemaphore;
class QueuePlayer;
struct QueueItem;
namespace kit {
class SerialQueue;
}

// The scheme player on the platform's media player. It queues the pre-rolls, the feature, the
// mid-rolls and the post-rolls, and keeps one time line over them. Playing begins with its
// creation. It calls its delegate directly, which may call deinit() but must not delete it there.
class MXCoreAVPlayer : public MXCoreSchemePlayerFeature, public MXCoreAVPlayerViewDelegate {
 public:
  // The events that the player raises on itself; they have the numbers of the native messages.
  enum Event : uint64_t {
    kSeekComplete = 4,
    kPrepared = 1000,
    kPlayError = 1002,
    kStartLoading = 1003,
    kEndLoading = 1004,
    kNetworkDisconnected = 1005,
    kDataSourceError = 1006,
    kPrepareError = 1007,
    kNetworkError = 1008,
    kSeekError = 1009,
    kPrepareTimeout = 1010,
    kAdStart = 1011,
    kAdEnd = 1012,
    kMidAdStart = 1013,
    kMidAdEnd = 1014,
    kVideoStart = 1017,
    kVideoEnd = 1018,
    kCompleted = 1019,
    kMidAdStartLoading = 1020,
    kBufferingUpdate = 1031,
    kAdCountDown = 1040,
    kPrepareNextVideoDone = 1120,
    kStopWithCodes = 1999,
    kPositionUpdate = 2000,
    kNetworkTimeout = 2004,
    kAdPrepareTimeout = 2005,
    kNetworkSpeed = 2006,
    kAdStartLoading = 2101,
    kAdEndLoading = 2102,
    kMidAdPrepareError = 2200,
    kMidAdDataError = 2201,
  };

  // Null when the item has nothing to play.
  static std::shared_ptr<MXCoreAVPlayer> initWithPlayerItem(const MXCoreSchemePlayerItem& item);
  static std::shared_ptr<MXCoreAVPlayer> initWithAudioPlayerItem(
      const MXCoreSchemePlayerItem& item);
  // It has a view, and nothing to play.
  static std::shared_ptr<MXCoreAVPlayer> initWithAudioPlayer();
  ~MXCoreAVPlayer() override;

  void deinit() override;
  bool isDeinit() const { return mIsDeinit; }
  // 2 once an item is prepared, 0 before.
  uint64_t status() const { return mStatus; }
  QueuePlayer* avPlayer() const { return mQueuePlayer.get(); }

  // Control.
  void play() override;
  void pause() override;
  void pause2() override;
  void setPlaybackSpeed(double speed) override;
  float rate() const override;
  void setRate(float rate) override;
  float volume() const override { return mVolume; }
  void setVolume(float volume) override;
  bool silenced() const { return false; }
  bool isPlaying() const override;
  bool isSeeking() const override { return playstate.seeking; }
  bool isPausing() const override { return playstate.pausing; }
  using MXCoreSchemePlayerFeature::seekToTime;
  void seekToTime(double time) override;
  bool seekTime(double time) override;

  // The time line.
  uint64_t currentShowType() const override { return mCurrentShowType; }
  uint64_t currentItemType() const { return mCurrentShowType; }
  double duration() override;
  double currentTime() const override { return mCurrentTime; }
  double loadedTime() const override { return mLoadedTime; }

  // Advertisements.
  bool addMidAdURLItems(const MXCoreURLItems& items) override;
  bool addPostAdURLItems(const MXCoreURLItems& items) override;
  // The feature goes on where it is now, whatever time is given.
  void playMidAdFromVideoPlayedTime(double, int64_t) override { playMidAd(); }
  void playMidAd();
  void skipCurrentVideo() override;
  void skipAd(int32_t index) override;

  // The picture.
  QWidget* view() const override;
  QWidget* playerLayer() const override;
  void videoFrameSwitchTo(const QRectF& frame, const QRectF& oldFrame) override;
  void flushLastFrame();
  static kit::SerialQueue& captureGifQueue();
  static QSemaphore& captureGifSemaphore();
  void setSpheer(bool on) override;
  void setGyroscope(bool on) override;
  void setSpheerNormalized(bool on) override;
  void setSpheerSplitSight(bool on) override;
  void setSpheerSplitSightVertical(bool on) override;
  void setRotationMatrix(const float* matrix, int64_t length) override;
  void setNeedSightEnhance(bool on) override;
  void setNeedSightEnhanceStatus(bool on) override;
  void setYellowLine(bool on) override;
  QVariantMap getVideoInformation() const override;

  // The variant for sound alone.
  bool isAudioPlayer() const { return mAudioPlayer; }
  bool playBackgroundAudio();
  void asyncPlayBackgroundAudio() { playBackgroundAudio(); }
  bool continuePlayAudioPlayer();
  static inline bool isAudioMode = false;

  // Settings.
  void setLocalPlay(bool local) override { mLocalPlay = local; }
  bool enableSubtitle() const override { return mEnableSubtitle; }
  void setEnableSubtitle(bool enable) override { mEnableSubtitle = enable; }
  bool adSetQuiet = false;
  bool isUseShuttle = false;
  int64_t player_timeout = 0;  // seconds of loading without a break

  // It preloads nothing.
  static void addPreloadTask(const QString& /*url*/, const QVariantMap& /*extraInfo*/ = {}) {}
  // For a cache proxy.
  void shuttle_ResponseDidRead(int64_t readSize);
  void shuttle_CacheRequestFail() {}

  void playerNotifyWithMessage(uint64_t event, double info = 0);
  void playerNotifyWithMessage(uint64_t event, uint64_t errorCode, uint64_t level2ErrorCode,
                               double info);

 private:
  using Item = std::shared_ptr<QueueItem>;

  // As a list of URLs states them.
  struct Totals {
    double duration = 0;
    int64_t number = 0;

    bool isPlayable() const { return number > 0 && duration > 0; }
  };

  // The items of one show type.
  struct Block {
    QList<Item> items;
    Totals total = {};          // of the last list that was added
    int64_t startedIndex = -1;  // the last advertisement whose start was reported
  };

  struct PlayState {
    bool playing = false;
    bool pausing = false;
    bool seeking = false;
    bool loading = false;    // as the delegate was told
    bool pending = false;    // the item has run out of data
    bool changeing = false;  // a new item is not ready yet
  };

  MXCoreAVPlayer();
  void becomeAudioPlayer();

  // The output. The view's layer takes and draws every picture, so nothing is left to do for the
  // hooks that would read them.
  void attachOutput();
  void addPixelOutput() {}
  void addVideoPixelBufferOutput() { addPeriodicObserverOpenGL(); }
  void addPeriodicObserverOpenGL();
  void removePeriodicalObserverOpenGL() { mPeriodicalTimer.reset(); }
  void p_displayOpenGL() {}

  // The queue.
  bool initWithAVPlayerItems(const QList<Item>& items);
  QList<Item> p_AVPlayerItemsWithSchemePlayerItem(const MXCoreSchemePlayerItem& item);
  bool p_addAVPlayerItems(Block& block, Totals& totals, const MXCoreURLItems& urls);
  void setPreAdDuration(Totals totals);
  void setVideoDuration(Totals totals) { mFeature.total = totals; }
  void setMidAdDuration(Totals totals) { mMidAds.total = totals; }
  void setPostAdDuration(Totals totals) { mPostAds.total = totals; }
  static QString convertToShuttleLocalURL(const QString& url) { return url; }  // there is no proxy
  QString playbackUrl(const MXCoreURLItem& item, bool isFeature) const;
  Block* blockOf(uint64_t showType);
  Item currentItem() const;
  int64_t curPlayerItemIndex(uint64_t showType);
  int64_t p_curPlayerItemIndex(uint64_t showType) { return curPlayerItemIndex(showType) + 1; }
  Item p_prepareNextPlayerItem();
  void changeTo(const Item& next);
  void currentItemReachEnd();
  void skipCurrentVideoInternal();
  void p_updateStatusWhenItemEnd(uint64_t showType);
  void endMidAd() {}
  void currentItemReadyToPlay();
  void p_updatePlayerShowType(const Item& item);
  void p_updateStatusWhenItemStart();
  void p_sendVideoStartMessage();
  void p_resetVideoState();

  // The time line.
  void initTimeControl() { mADCutdownBaseTime = mPreAds.total.duration; }
  void updatePlayedBaseTime(uint64_t showType, const Item& item);
  void updateCurrentTime(double itemTime);
  void p_updateVideoTime(double itemTime);
  void p_updateAdTime(double itemTime);
  void updateLoadedTime();
  double p_availableDuration();

  // Observation.
  void p_addQueuePlayerObserver();
  void p_addObserver();
  void p_registerNotifications();
  void p_addTimeObserver();
  void p_removeQueuePlayerObserver();
  void p_removeObserver();
  void p_deregisterNotifications();
  void p_removeTimeObserver();
  template <class... Signals>
  void stopObserving(Signals... observed);
  void p_addPeriodicTimeObserver();
  void onItemStatus();
  void onLikelyToKeepUp(bool likely);
  void onPlaybackResumed();
  void uploadVPM();
  void playerStartCheckLoading() { p_startTimer(); }
  void playerEndCheckLoading() { p_stopTimer(); }
  void p_startTimer();
  void p_stopTimer();
  void p_loadingTimeout();
  void handleBufferEmptyEvent(bool start);
  static bool isInRateChangeMode();

  // Events.
  template <class News, class... Arguments>
  void tell(News news, Arguments&&... arguments);
  void p_onSeekComplete();
  void p_onPrepared();
  void p_onADStart();
  void p_onADEnd();
  void p_onMidAdStart();
  void p_onMidAdEnd();
  void p_onVideoStart();
  void p_onVideoEnd();
  void p_onMidAdStartLoading();
  void p_onAdStartLoading();
  void p_onAdEndLoading();
  void p_onBufferingUpdate(int32_t seconds);
  void p_onPrepareNextVideoDone();
  void p_onCurrentPositionUpdate(int32_t seconds);
  void p_onNetworkSpeedUpdate(int32_t speed);
  void p_onMidAdPrepareError();
  void p_onMidAdDataError();
  void p_onPlayedCompleted();
  void p_ovIzudIrror();
  void p_onDataSourceError();
  void p_onPrepareError();
  void p_onPrepareTimeoutError();
  void p_onPreparedADTimeout();
  void p_onNetworkDisconnected();
  void p_onNetworkError();
  void p_onNetworkTimeout();
  void p_onSeekError();
  void p_onStartLoading();
  void p_onEndLoading();
  void p_onADCountDown(int32_t seconds);
  void playerStopPlayBack(uint64_t event) { p_stopPlayBack(event); }
  void p_stopPlayBack(uint64_t event);
  void playerPrepareFaild() { p_prepareFailed(); }
  void p_prepareFailed() { p_stopPlayBack(kPrepareError); }
  void p_stopPlaybackWithCode(uint64_t code);
  void p_stopPlaybackWithCode(uint64_t code, uint64_t level2ErrorCode);

  // Control.
  void playInternal();
  void checkPlayBackSpeed();
  bool seekWithMargin(double time, double endMargin, bool playsOnLocally);
  void playerSeekToTime(double time, SeekHandler handler);

  const std::unique_ptr<QueuePlayer> mQueuePlayer;
  QPointer<MXCoreAVPlayerView> mPlayerView;
  PlayState playstate;
  uint64_t mStatus = 0;
  bool mIsDeinit = false;

  Block mPreAds;
  Block mFeature;  // only its first item is played: its playlist is the whole film
  Block mMidAds;
  Block mPostAds;
  uint64_t mCurrentShowType = kShowNothing;
  Item mCurrentPlayerItem;  // stays when the queue runs empty
  bool mVideoPrepared = false;
  bool mSendVideoStarted = false;
  bool mVideStarted = false;  // of the current item, in the rate-change mode
  bool mMidAdHasPlayed = false;
  bool mPostAdWillPlay = false;  // a seek has ended the feature

  double mStartTime = 0;
  double mMidAdPlayTime = 0;  // where the feature goes on
  double mCurrentTime = 0;
  double mPlayedBaseTime = 0;
  double mLoadedTime = 0;
  double mADCutdownBaseTime = 0;  // what was left of the block when the current item began
  double mADCutdown = 0;

  QTimer mLoadingCheckTimer;
  int64_t mLoadingTicks = 0;
  int64_t mSeekTicks = 0;
  bool mItemIsNew = false;  // no tick has seen it yet
  QElapsedTimer mAssetInitTime;
  bool mUploadedVPM = false;

  std::unique_ptr<QTimer> mPeriodicalTimer;  // of a panorama
  QSize mVideoSize{0, 0};
  float mVolume = 0;
  double mPlaybackSpeed = 1;
  bool mParonomic = false;
  bool mDolby = false;
  bool mLocalPlay = false;
  bool mAudioPlayer = false;
  bool mEnableSubtitle = false;
};
