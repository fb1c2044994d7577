#pragma once

#include <QTimer>
#include <QVariant>

#include <cstdint>
#include <functional>

#include "sdk/kit/weak.h"

class MXCoreBaseWirelessPlayer;

// Its object is a dictionary whose "opType" tells the event: "updateDeviceList", "showToast" with
// a "toast", or "endDeviceSearch".
inline constexpr char kMXWirelessPlayerEventNotification[] = "kMXWirelessPlayerEventNotification";

// The events of a cast, on the main thread.
class MXCoreWirelessPlayerDelegate {
 public:
  using Engine = MXCoreBaseWirelessPlayer*;

  enum class Message {
    Preparing,
    BeginPlay,
    EndPlay,
    PausePlay,
    ContinuePlay,
    UpdatePosition,
    SeekDone,
    Error
  };
  enum ErrorCode : int64_t {
    kNetworkChanged = 0,
    kRendererSilent = 3,
    kNotStarted = 4,  // the renderer is not listed, or refused
    kStoppedEarly = 5,
  };

  // A message that is not answered is not sent, and the engine's state does not follow it.
  virtual bool answers(Message) const { return true; }

  // From inside the call that starts a cast.
  virtual void wirelessPlayerPreparing(Engine) = 0;
  virtual void wirelessPlayerBeginPlay(Engine) = 0;
  virtual void wirelessPlayerEndPlay(Engine) = 0;
  virtual void wirelessPlayerPausePlay(Engine) = 0;
  virtual void wirelessPlayerContinuePlay(Engine) = 0;
  virtual void wirelessPlayerUpdatePosition(Engine, double seconds) = 0;
  // Before the renderer has been asked.
  virtual void wirelessPlayerSeekDone(Engine) = 0;
  virtual void wirelessPlayerUpdateDevices(Engine) = 0;
  virtual void wirelessPlayerError(Engine, int64_t code) = 0;

 protected:
  ~MXCoreWirelessPlayerDelegate() = default;
};

class MXCoreWirelessPlayerDeviceDelegate;

// What a casting engine can be asked, what it knows of the latest cast, and the statistics made of
// that. Times are seconds. Main thread only.
class MXCoreBaseWirelessPlayer : public QObject {
 public:
  static MXCoreBaseWirelessPlayer* shardeInstance();

  virtual void deInit() {}
  // True when the request went out; its outcome comes as events.
  virtual bool startPlayWithURL(const QString& /*url*/, const QVariantMap& /*deviceInfo*/,
                                const QVariantMap& /*videoInfo*/, double /*start*/,
                                double /*total*/) {
    return false;
  }
  virtual void play() {}
  virtual void pause() {}
  // Only ends the events: the renderer plays on.
  virtual void stop() {}
  virtual void stopEx(bool /*stopRenderer*/) {}
  // The program ends. A renderer that plays a film from here is stopped.
  virtual void quit() {}
  virtual void retryPlay() {}
  virtual void seekTo(double) {}
  // From 0 to 1.
  virtual void changeVolume(double) {}
  virtual void startSearchDevice() {}
  virtual void stopSearchDevice() {}
  // The address by which a local file can be cast. The null text when renderers could not fetch it.
  virtual QString getHttpFileUrl(const QString& /*path*/) { return {}; }

  virtual uint64_t getTotalDevCount() const { return 0; }
  virtual uint64_t getDlnaDevCount() const { return 0; }
  virtual bool isPlaying() const { return false; }
  virtual bool isPausing() const { return false; }
  virtual bool isSeeking() const { return false; }
  virtual double duration() const { return 0; }
  virtual double played() const { return 0; }
  virtual int64_t playerType() const { return 0; }
  // The first two start a search.
  virtual QStringList deviceList() { return {}; }
  virtual QVariantList deviceInfoList() { return {}; }
  virtual QVariantList rcsDeviceInfoList() { return {}; }
  virtual QString currentDevice() const { return {}; }
  virtual QVariantMap currentDeviceInfo() const { return {}; }

  // "ethernet" for every network without a name.
  static QString getWifiSSID();
  static QString getWifiBSSID() { return {}; }
  void clearProjState() {}
  bool isNeedDisableAd() const { return false; }
  void tryGetOneSegUrl(const QString& /*vid*/, const QString& /*quality*/,
                       const QString& /*language*/, const std::function<void(QString)>&) {}

  // Whether the manufacturer begins with an entry, in any letter case.
  static bool checkManufacture(const QString& manufacturer, const QStringList& list);
  static bool checkAddDlnaOpt(const QString& manufacturer);
  static bool checkGetOneSegUrl(const QString& manufacturer);
  static bool checkDisableKMirvoUrl(const QString& manufacturer);

  // The statistics.
  void saveVideoInfo(const QVariantMap& videoInfo);
  void saveProjReqInfo(const QString& reason, int64_t quality);
  void addAllCommonZTProperties(QVariantMap& properties);
  void notifyProjReqStart(bool isRetry);
  void notifyProjReqResult(int32_t code);
  void notifyProjSucc();
  void notifyProjSuccPlay() { notifyAboutCast("tp_succ_play"); }
  void notifyProjSuccEx(const QString& reason);
  void notifyProjSuccTimeout() { notifyAboutCast("tp_succ_timeout"); }
  void notifyProjAliveTimeout() { notifyAboutCast("tp_alive_timeout"); }
  void notifyZTNewDev(QVariantMap device);
  void notifyDlnaError(const QString& code, const QString& errorMessage);
  void notifyAirplayProjError(const QVariant&) {}
  // Reported a minute after the last call, unless a renderer has come.
  void notifyNoDevDetected();
  void doNotifyNoDevDetected();
  void tryNotifyProjSuccTimeout();
  void cancelTryNotifyProjSuccTimeout() { mSuccessTimer.stop(); }

  kit::Weak<MXCoreWirelessPlayerDelegate> delegate;
  kit::Weak<MXCoreWirelessPlayerDeviceDelegate> deviceInfoDelegate;

  double tpReqTime = 0;  // wall time, like the next
  double tpReqSuccTime = 0;
  bool isEverGetPlayingState = false;
  bool isHaveGetPlayReqResult = false;
  bool isNeedNotifyPlayingSuc = false;  // "tp_succ" is still due
  bool isNeedNotifySuccPlay = false;    // "tp_succ_play"
  bool isNeedNotifyTPPlaySuc = false;   // "tp_succ_ex"
  bool isTriggerFromNowbar = false;
  bool isEverSendProjReq = false;
  bool isLivePlaying = false;
  bool isOneSeg = false;
  QVariantMap currentZTDeviceInfo;
  QVariantMap videoInfoDic;
  QVariantMap projReqInfoDic;
  QString curPlayingUrl;  // as it was sent
  QString lastOriUrl;     // before it was tagged
  QVariantMap lastProjInfo;
  QString lastProjUuid;
  QString lastProjVid;
  QString appVersion;
  QString wifiSSID;
  QString wifiBSSID;
  QString projPage;

 protected:
  MXCoreBaseWirelessPlayer();

 private:
  void notifyAboutCast(const QString& event, const QVariantMap& own = {});
  int32_t requestState() const;

  QTimer mSuccessTimer;
  QTimer mNoDeviceTimer;
};
