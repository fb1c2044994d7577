#pragma once

#include <QRect>
#include <QSizeF>

#include <memory>
#include <mutex>
#include <source_location>

#include "player/playercore/contracts/core_messages.h"
#include "player/playercore/native/native_listener.h"
#include "player/playercore/unit/source_parameters.h"
#include "player/playercore/unit/unit_operations.h"
#include "player/playercore/views/display_record.h"

namespace MirvoPlayerNS {
class MirvoPlayer;
}

class MXCoreSoftwarePlayerUnitDelegate {
 public:
  virtual ~MXCoreSoftwarePlayerUnitDelegate() = default;
  // On any thread, and perhaps under the session's lock: it must not call the unit.
  virtual void unitCallback(int32_t message, int32_t ext1, int32_t ext2, const QString& info) = 0;
};

// Owns one native session, with its listener and its display record. Any thread may call it.
//
// "Posted" operations run on the unit's queue when the remote switch "call_async" is on, and at
// once otherwise. Without a session, after a failed source or destory(), nothing happens and the
// answers are empty. The listener keeps the unit alive until then.
class MXCoreSoftwarePlayerUnit : public MXCoreSoftwarePlayerNotifyDelegate,
                                 public std::enable_shared_from_this<MXCoreSoftwarePlayerUnit> {
 public:
  using Delegate = std::weak_ptr<MXCoreSoftwarePlayerUnitDelegate>;
  using Completion = MXCoreSoftwarePlayerUnitOperationQueue::Completion;
  // The unit's own message, beside those of the session.
  static constexpr int32_t kForegroundSeekBegin = 30002;

  struct Logo {
    QString path = {};
    int32_t width = 0;
    int32_t height = 0;
    int32_t left = 0;
    int32_t top = 0;
  };

  // `contentURL` is a playlist text; with a null one the unit waits for a reset.
  static std::shared_ptr<MXCoreSoftwarePlayerUnit> initWithDelegate(Delegate delegate,
                                                                    const QString& contentURL,
                                                                    const QVariantMap& userInfo);
  // Another playlist for the same session. A null one changes nothing.
  void resetWithDelegate(Delegate delegate, const QString& contentURL, const QVariantMap& userInfo);
  // Drops the tasks that have not begun, and releases the session. A second call completes at once,
  // with false.
  void destory(const Completion& completion);
  bool hasSession() const { return session() != nullptr; }
  QVariant sendMessage(const QString& name, const QVariantMap& userInfo);

  const UnitContext unitContext = std::make_shared<MXCoreSoftwarePlayerUnitContext>();

  // Sources; all posted.
  int64_t preAddDataSource(const QString& url, const QVariantMap& userInfo);
  void selectDataSource(const QString& playlist, const QVariantMap& userInfo);
  void cancelSelectDataSource();
  void switchDataSource(const QString& playlist, double branchPosMs);
  void setAdjectiveSourceUrls(const QStringList& urls, const QVariantMap& params,
                              const QStringList& nextUrls, const QVariantMap& nextParam);
  void setDomainAfterNetChanged(const QString& domain);
  static QString generatePlaylistWithUrls(const QStringList& urls);

  // Posted commands. Positions are milliseconds.
  // Without a session the delegate gets the prepare error.
  void prepareAsync();
  void play();
  void pause();
  void stop();
  void seekToPosition(int64_t position);
  void foregroundSeekToPosition(int64_t position);
  void setLooping(bool on);
  void setSurfaceSize(QSizeF size);
  void setBrakkaTimeStampMode(int64_t mode);
  void realTimeSetSeiInfoUploadEnable(bool enable);
  void setAudioVolume(float volume);
  // Its "data" is a QByteArray of pixels.
  void setWaterMarkInfo(const QVariantMap& info);
  void skipCurrentPreviousAD() { skipAd(1); }
  void skipAd(int32_t count);
  void setDispalyView(std::weak_ptr<FrameStore> view);

  // Direct calls.
  void resumeVideoRender();
  void pauseVideoRender();
  void setDolbyPara(int32_t code, const QString& value);
  void setNightMode(const QVariant& level);
  void setVisionIndex(int64_t index);
  void setInterfaceOrientation(int32_t orientation);
  void setVideoRenderMode(int32_t mode, int32_t vrType);
  void setVideoEnhanceEnable(bool enable, float linePos, float weight);
  void setAudioEnhanceEnable(bool enable);
  void setPlaybackSpeed(double speed);
  // -1 without a session.
  int32_t setVideoRendCutMode(int32_t mode, float xOffset, float yOffset);
  void setRotationMatrix(int32_t count, const float* values, int32_t type);
  void setPanGesture(int32_t gesture, float offsetX, float offsetY);
  void setPinchForZoom(int32_t type, float ratio);
  void setBinocularMode(bool on);
  void setGyroscopActive(bool on);
  void resetPanoramic();
  void setTimeout(int32_t type, int32_t value);
  void setEnableSubtitle(bool enable);
  bool enableSubtitle() const { return display.enableSubtitle(); }
  void setSubtitleUrl(const QString& pairs);

  bool getIsPlaying();
  double getVideoWidth();
  double getVideoHeight();
  double getAvgVideoBitrate();
  double getVideoFrameRate();
  double getAvgKeyFrameSize();
  void getCurrentPosition(int64_t& milliseconds);
  void getDuration(int64_t& milliseconds);
  QString getPlayerInfoByKey(int32_t key);

  void startAdInteract();
  void playBackupAd(const QString& url, int64_t duration);
  bool addPostAD(const QString& url, double seconds);
  bool addMiddleAD(const QString& playlist);
  bool prepareMiddleAD();
  bool playPostAD();
  void playMiddleAD(double playedSeconds, int64_t startTime);

  void screenShotOneFrameWithOut_path(const QString& path, int32_t width, int32_t height,
                                      int32_t format, const Logo& logo);
  // Without a URL, of the unit's own playlist.
  void screenShotMultiFramesBeginWithOut_path(const QString& path, int32_t width, int32_t height,
                                              int32_t format, double startTime, double endTime,
                                              const QString& mp4M3u8Url);
  void screenShotFramesEnd(int32_t format, int32_t endType, double startTime, double endTime,
                           const QRect& crop, const Logo& logo);

  void notifyCallback(int32_t message, int32_t ext1, int32_t ext2, const QString& info) override;

 private:
  using Session = MirvoPlayerNS::MirvoPlayer;
  using Routine = std::function<void()>;

  MXCoreSoftwarePlayerUnit() = default;

  void p_resetWithDelegate(const QString& contentURL, const QVariantMap& userInfo);
  void p_initMirvoPlayer();
  void setDataSource(Delegate delegate, const QVariantMap& userInfo);
  void reportRefusal(int switchResult);
  void registerMsgs();
  void setPlaybackParam(int32_t code, const QString& value);
  QVariant addPostVipAds(const QVariantMap& userInfo);

  // The routine runs only while the unit lives.
  void postTaskWithName(const QString& name, bool async, Routine routine, const Completion& finish);
  void postTaskWithName(const QString& name, Routine routine);
  // A task under the caller's name that runs only when there is a session.
  void post(std::function<void(Session&)> command,
            std::source_location caller = std::source_location::current());

  MXCoreSoftwarePlayerUnitOperationQueue::Operation destoryUnitOperation();
  void p_destory();
  void destoryMirvoPlayer();
  void destoryNotify();

  // The copy keeps the session alive through a call that meets its release.
  std::shared_ptr<Session> session() const;
  UnitSettings settings() const;
  QString content() const;

  MXCoreSoftwarePlayerUnitOperationQueue taskQueue;
  MXCoreMsgDispatcher msgDispatcher;
  MXCoreSoftwarePlayerDisplay display;
  bool useAsyncCall = false;
  std::atomic<bool> needDesoryToken = false;
  std::atomic<bool> didDestoryToken = false;

  mutable std::mutex mLock;  // guards the rest; never held during a call
  Delegate mDelegate;
  QString mContentURL;
  UnitSettings mSettings;
  QByteArray mWatermark;  // the session borrows it
  std::shared_ptr<MXCoreSoftwarePlayerNotify> notify;
  std::shared_ptr<Session> mirvoPlayer;
};
