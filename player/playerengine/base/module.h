#pragma once

#include <QVariant>

#include <cstdint>

class MXEngineController;
class MXEnginePlayState;

// Follows the plays of one engine, on the main thread. It hears of a change before the delegate.
class MXEngineModule {
 public:
  virtual ~MXEngineModule() = default;

  virtual void moduleControllerDidInstall(MXEngineController*) {}
  virtual void moduleContollerWillUninstall(MXEngineController*) {}
  virtual void moduleContollerInterrupted(MXEngineController*) {}
  virtual void moduleContollerResume(MXEngineController*) {}
  virtual void moduleControllerPlayerStateSwitchTo(MXEngineController*, const QString& /*to*/,
                                                   const QString& /*from*/,
                                                   const QVariantMap& /*userInfo*/) {}
  virtual void moduleControllerPlaybackStateSwitchTo(MXEngineController*, const QString& /*to*/,
                                                     const QString& /*from*/,
                                                     const QVariantMap& /*userInfo*/) {}
  // The type is an MXEngineShowType.
  virtual void moduleControllerStartPlayWithType(MXEngineController*, int /*showType*/,
                                                 int64_t /*index*/,
                                                 const QVariantMap& /*userInfo*/) {}
  // With "isFinished", or with "isStopAdFlag", "ErrorCode" and "ErrorInfo".
  virtual void moduleControllerEndPlayWithType(MXEngineController*, int /*showType*/,
                                               int64_t /*index*/, const QVariantMap& /*userInfo*/) {
  }
  virtual void moduleControllerCurrentTime(MXEngineController*, double /*seconds*/,
                                           double /*loadedSeconds*/) {}

  MXEngineController* moduleController = nullptr;  // while it is installed
};

// What the core measures while it plays, on the main thread.
class MXEnginePlayerExperienceDelegate {
 public:
  using Player = MXEnginePlayState*;

  virtual ~MXEnginePlayerExperienceDelegate() = default;

  // "param" tells why it loads: 0 for want of data, 1 for a seek, 2 at the start.
  virtual void enginePlayerCorvaCoreStartLoading(Player, const QVariantMap&) {}
  virtual void enginePlayerCorvaCoreEndLoading(Player, const QVariantMap&) {}
  virtual void enginePlayerOnPlayAbnormalDetail(Player, const QVariantMap&) {}
  virtual void enginePlayerBufferadaptCommit(Player, const QVariantMap&) {}
  virtual void enginePlayerSwitchCdnIPCommit(Player, const QVariantMap&) {}
  virtual void enginePlayerAdFlowInfoReport(Player, const QVariantMap&) {}
  virtual void enginePlayerSubtitleStatistics(Player, const QVariantMap&) {}
  // "msgId" and "paramStr".
  virtual void enginePlayerCorvaCoreStatisticsDataProcess(Player, const QVariantMap&) {}

  virtual void enginePlayerStartVideoClip(Player, const QString& /*cdnIp*/,
                                          const QVariant& /*index*/) {}
  virtual void enginePlayerStartP2P(Player, const QString& /*ip*/, const QVariant& /*index*/) {}
  virtual void enginePlayerRenderDelay(Player, double /*seconds*/) {}
  virtual void enginePlayerCdnToRenderDelay(Player, double /*milliseconds*/) {}
  virtual void enginePlayerPassiveSeekBegin(Player, bool /*ignore*/) {}
  virtual void enginePlayerStartAudioPlay(Player, bool) {}
  virtual void enginePlayerStartAirPlay(Player, bool) {}
  virtual void enginePlayerVideoLoopEnd(Player) {}
  virtual void enginePlayerSeekdoneParseParamStr(Player, const QString&) {}
  virtual void enginePlayerAutoBitRateSwitch(Player, const QString&) {}

  virtual void enginePlayerAdConnectDelay(Player, int64_t /*milliseconds*/) {}
  virtual void enginePlayerVideoConnectDelay(Player, int64_t /*milliseconds*/) {}
  virtual void enginePlayerAdHttp302Delay(Player, int64_t /*milliseconds*/) {}
  virtual void enginePlayerVideoHttp302Delay(Player, int64_t /*milliseconds*/) {}
  virtual void enginePlayerVideoInitial(Player, int64_t) {}
  virtual void enginePlayerCdnType(Player, int64_t) {}
  virtual void enginePlayerPlayList(Player, const QString&) {}
};
