#pragma once

#include <QObject>
#include <QVariant>

#include <cstdint>
#include <functional>
#include <optional>

#include "player/playercore/contracts/player_codes.h"
#include "player/playercore/contracts/player_items.h"
#include "sdk/kit/weak.h"

class MXCoreSchemePlayerDelegate;
class MXCoreSchemePlayerFeature;
class QWidget;

// The channel through which a scheme player posts its events, in place of calling its delegate.
class MXCoreSchemePlayerNotify {
 public:
  using Action = std::function<void(MXCoreSchemePlayerDelegate&)>;

  virtual ~MXCoreSchemePlayerNotify() = default;
  virtual void sendAction(MXCoreSchemePlayerFeature* sender, Action action) = 0;
};

// A way to play an item: the native stack, the platform's player, or a device on the network.
// What a player does not support does nothing and answers the empty value, or nothing where the
// result is optional. Times are seconds. All calls and all events are on the main thread.
class MXCoreSchemePlayerFeature : public QObject {
 public:
  using SeekHandler = std::function<void(bool finished)>;
  using PlayerBufferCallback = void (*)(void* buffer, int64_t timestamp, int32_t width,
                                        int32_t height);

  // Life cycle.
  virtual void resetWithPlayerItem(const MXCoreSchemePlayerItem&, uint64_t /*scheme*/) {}
  // Whether a reset can make it play again.
  virtual bool isReusable() const { return false; }
  // Ends with the prepare-done event, or with a stop.
  virtual void prepare() {}
  // No event follows.
  virtual void deinit() {}
  virtual void getPlayerInfoBeforeDestroy() {}
  // Whoever makes it a child owns it from then on, and may show it after deinit().
  virtual QWidget* view() const { return nullptr; }
  virtual QWidget* playerLayer() const { return nullptr; }

  // Control and state.
  virtual void play() {}
  virtual void pause() {}
  virtual void pause2() {}
  virtual void stop() {}
  virtual void pauseVideoRender() {}
  virtual void continueVideoRender() {}
  virtual bool isPlaying() const { return false; }
  virtual bool isSeeking() const { return false; }
  virtual bool isPausing() const { return false; }
  virtual bool isStoping() const { return false; }
  virtual void skipCurrentVideo() {}
  virtual void enhanceAudioPlay(bool) {}
  virtual void setPlaybackSpeed(double) {}
  virtual void setLooping(bool) {}
  virtual void setEnableLoadData(bool) {}
  virtual void appResignActiveNotify() {}
  virtual void appBecomeActiveNotify() {}
  virtual uint64_t currentShowType() const { return kShowNothing; }
  virtual int64_t currentReadSize() const { return 0; }
  virtual float rate() const { return 0; }
  virtual void setRate(float) {}
  virtual float volume() const { return 0; }
  virtual void setVolume(float) {}

  // Time.
  virtual double duration() { return 0; }
  virtual double currentTime() const { return 0; }
  virtual double loadedTime() const { return 0; }
  virtual void seekToTime(double) {}
  virtual void seekToTime(double, const SeekHandler&) {}
  virtual bool seekTime(double) { return false; }

  // Qualities and sources.
  virtual void smoothSwitchQualityWithItem(const MXCoreSchemePlayerItem&) {}
  virtual void cancelSmoothSwitch() {}
  virtual void switchDataSourceWithItem(const MXCoreSchemePlayerItem&, double /*branchPosMs*/) {}
  virtual std::optional<int64_t> preAddDataSource(const QString& /*url*/) { return {}; }
  virtual void setAdjectiveSourceUrls(const QStringList& /*urls*/, const QVariantMap& /*params*/,
                                      const QStringList& /*nextUrls*/,
                                      const QVariantMap& /*nextParam*/) {}
  virtual void setSubtitleUrl(const QString&) {}
  virtual bool enableSubtitle() const { return false; }
  virtual void setEnableSubtitle(bool) {}
  virtual void setVisionIndex(int64_t) {}
  virtual void setDomainAfterNetChanged(const QString&) {}
  // The names are in core_messages.h.
  virtual std::optional<QVariant> sendMessage(const QString& /*name*/, const QVariantMap&) {
    return {};
  }

  // Advertisements.
  virtual bool addMidAdURLItems(const MXCoreURLItems&) { return false; }
  virtual bool addPostAdURLItems(const MXCoreURLItems&) { return false; }
  virtual void playMidAdFromVideoPlayedTime(double /*playedTime*/, int64_t /*adStartTime*/) {}
  virtual void playPostAD() {}
  virtual void playBackupAd(const QString& /*url*/, int64_t /*duration*/) {}
  virtual void skipAd(int32_t) {}
  virtual void startAdInteract() {}

  // Buffering, network, reports, picture and sound.
  virtual void setBufferSize(int32_t) {}
  virtual void setDynamicBuffer(int32_t) {}
  virtual void setPlayerCheckTime(double /*checkTime*/, double /*timeFactor*/) {}
  virtual void setHttpUserAgent(const QString&) {}
  virtual void setBrakkaTimeStampMode(int64_t) {}
  virtual void realTimeSetSeiInfoUploadEnable(bool) {}
  virtual void setWaterMarkInfo(const QVariantMap&) {}
  virtual std::optional<int32_t> setVideoRendCutMode(int32_t /*mode*/, float /*xOffset*/,
                                                     float /*yOffset*/) {
    return {};
  }
  virtual void setDolbyPara_isEarphones(const QVariant&) {}
  virtual void setNightMode(const QVariant&) {}
  virtual bool isLivePlaying() const { return false; }
  virtual void setIsLivePlaying(bool) {}
  virtual bool localPlay() const { return false; }
  virtual void setLocalPlay(bool) {}
  virtual bool backgroundAudioPlaying() const { return false; }
  virtual void setBackgroundAudioPlaying(bool) {}

  // Panoramic pictures.
  virtual void setRotationMatrix(const float*, int64_t /*length*/) {}
  virtual void changeMainPerspective(bool) {}
  virtual std::optional<float> getPerspectiveAngle() const { return {}; }
  virtual bool spheer() const { return false; }
  virtual void setSpheer(bool) {}
  virtual bool spheerAd() const { return false; }
  virtual void setSpheerAd(bool) {}
  virtual bool gyroscope() const { return false; }
  virtual void setGyroscope(bool) {}
  virtual bool spheerNormalized() const { return false; }
  virtual void setSpheerNormalized(bool) {}
  virtual bool spheerSplitSight() const { return false; }
  virtual void setSpheerSplitSight(bool) {}
  virtual bool spheerSplitSightVertical() const { return false; }
  virtual void setSpheerSplitSightVertical(bool) {}
  virtual bool needSightEnhance() const { return false; }
  virtual void setNeedSightEnhance(bool) {}
  virtual bool needSightEnhanceStatus() const { return false; }
  virtual void setNeedSightEnhanceStatus(bool) {}
  virtual bool yellowLine() const { return false; }
  virtual void setYellowLine(bool) {}

  // Information; empty when there is none.
  virtual QVariantMap getVideoInformation() const { return {}; }
  virtual QVariantMap getVideoDownloadInfo() const { return {}; }
  virtual QVariantMap getVideoFlowInfo() { return {}; }
  virtual QVariantMap getCDNErrorInfo() const { return {}; }
  virtual QVariantMap getCoreSoftNotifyMsgInfo() const { return {}; }
  virtual QString getIsPlayFromCacheStr() const { return {}; }
  virtual QVariantMap getVpmCDNInfo() const { return {}; }

  // Hands a raw frame to the function that the class's setPlayerBufferCallback() installed.
  virtual void playerBuffer(void* /*buffer*/, int64_t /*frameTimestamp*/, int32_t /*width*/,
                            int32_t /*height*/) {}

  kit::Weak<MXCoreSchemePlayerDelegate> delegate;
  kit::Weak<MXCoreSchemePlayerNotify> notifyDelegate;
  // An event that was posted under another count belongs to an earlier item.
  uint64_t resetCount = 0;

  int64_t spheerType = 0;
  int64_t screenType = 0;
  QString playList;
  QString heartbeatDownloadSpeedStr;
  int64_t heartbeatIncome = 0;
  int64_t bEnableAASC = 0;
};
