#pragma once

#include <QRectF>
#include <QVariant>

#include <cstdint>

class MXCoreSchemePlayerFeature;

// The events of the casting player, on the main thread.
class MXCoreSchemeWirelesslayerDelegate {
 public:
  using Sender = MXCoreSchemePlayerFeature*;

  enum class WirelessEvent {
    PreparePlay,
    StartPlay,
    EndPlay,
    Stop,
    UpdateVideoCurrentTime,
    SeekDone,
    DeviceUpdate,
    PausePlay,
    ContinuePlay,
    Extend,
  };

  virtual ~MXCoreSchemeWirelesslayerDelegate() = default;

  // An event that is not answered is not sent, and leaves the overlay as it is.
  virtual bool answers(WirelessEvent) const { return true; }

  virtual void schemeWirelessPlayerPreparePlay(Sender) {}
  virtual void schemeWirelessPlayerStartPlay(Sender) {}
  virtual void schemeWirelessPlayerEndPlay(Sender) {}
  virtual void schemeWirelessPlayerStop(Sender, uint64_t /*errorCode*/,
                                        const QVariantList& /*extraInfo*/) {}
  virtual void schemeWirelessPlayerUpdateVideoCurrentTime(Sender, double) {}
  virtual void schemeWirelessPlayerSeekDone(Sender) {}
  virtual void schemeWirelessPlayerDeviceUpdate(Sender) {}
  virtual void schemeWirelessPlayerPausePlay(Sender) {}
  virtual void schemeWirelessPlayerContinuePlay(Sender) {}
  virtual void schemeWirelessPlayerExtend(Sender, const QVariantMap& /*extendInfo*/) {}
};

// The events of a scheme player, on the main thread. Times are seconds unless named otherwise; the
// codes are those of player_codes.h.
class MXCoreSchemePlayerDelegate : public MXCoreSchemeWirelesslayerDelegate {
 public:
  virtual void schemePlayerPrepareDone(Sender) {}
  virtual void schemePlayerPrepareNextVideoDone(Sender) {}
  virtual void schemePlayerStopWithErrorCode(Sender, uint64_t /*code*/,
                                             const QVariantList& /*extraInfo*/) {}
  virtual void schemePlayerUpdateNetworkSpeed(Sender, int64_t) {}
  virtual void schemePlayerUpdateVideoLoadedTime(Sender, double) {}
  virtual void schemePlayerUpdateBufferStateInfo(Sender, const QVariantMap&) {}
  virtual void schemePlayerUpdateLiveStreamSeiInfo(Sender, const QString&) {}
  virtual void schemePlayerUpdateVideoCurrentTime(Sender, double /*time*/,
                                                  double /*bufferLength*/) {}
  virtual void schemePlayerUpdateAdCutdownTime(Sender, double) {}
  virtual void schemePlayerVideoFrameSwitchTo(Sender, const QRectF& /*frame*/,
                                              const QRectF& /*from*/) {}
  virtual void schemePlayerVideoSizeSwitchTo(Sender, const QSizeF&) {}
  virtual void schemePlayerBeginLoading(Sender, uint64_t /*showType*/) {}
  virtual void schemePlayerEndLoading(Sender) {}
  virtual void schemePlayerSeekDone(Sender) {}
  virtual void schemePlayerSeekdoneParseParamStr(Sender, const QString&) {}
  virtual void schemePlayerDropVideoFrames(Sender) {}
  virtual void schemePlayerStartPlayVideoWithType(Sender, uint64_t /*showType*/,
                                                  int64_t /*index*/) {}
  virtual void schemePlayerFinishPlayVideoWithType(Sender, uint64_t /*showType*/,
                                                   int64_t /*index*/) {}
  virtual void schemePlayerVideoLoopEnd(Sender) {}
  // A seek that the player began by itself.
  virtual void schemePlayerHardwareDecodeForegroundSeekBegin(Sender) {}

  // The ends of a smooth switch, and of a switch to another branch.
  virtual void schemePlayerFinishSwitchVideo(Sender) {}
  virtual void schemePlayerFailedSwitchVideo(Sender) {}
  virtual void schemePlayerFinishSwitchInteractiveVideoBranch(Sender) {}
  virtual void schemePlayerFailedSwitchInteractiveVideoBranch(Sender) {}

  // For the statistics.
  virtual void schemePlayerStartVideoClip(Sender, const QString& /*ip*/, const QString& /*index*/,
                                          const QString& /*cdnIpString*/) {}
  virtual void schemePlayerNotifyVideoCurrentClipIndex(Sender, const QString& /*index*/,
                                                       const QString& /*url*/) {}
  virtual void schemePlayerNotifySliceBeginIndex(Sender, int64_t /*index*/, double /*curPosition*/,
                                                 const QVariantMap& /*extraInfo*/) {}
  virtual void schemePlayerNotifySliceEndIndex(Sender, int64_t /*index*/, double /*curPosition*/,
                                               const QVariantMap& /*extraInfo*/) {}
  virtual void schemePlayerNotifyHlsSliceBeginIndex(Sender, int64_t /*index*/,
                                                    double /*curPosition*/,
                                                    const QVariantMap& /*extraInfo*/) {}
  virtual void schemePlayerNotifyHlsSliceEndIndex(Sender, int64_t /*index*/, double /*curPosition*/,
                                                  const QVariantMap& /*extraInfo*/) {}
  virtual void schemePlayerVideoInitial(Sender, int64_t) {}
  virtual void schemePlayerStartP2P(Sender, const QString& /*ip*/, const QString& /*index*/) {}
  virtual void schemePlayerAdConnectDelay(Sender, int64_t /*milliseconds*/) {}
  virtual void schemePlayerVideoConnectDelay(Sender, int64_t /*milliseconds*/) {}
  virtual void schemePlayerAdHttp302Delay(Sender, int64_t /*milliseconds*/) {}
  virtual void schemePlayerVideoHttp302Delay(Sender, int64_t /*milliseconds*/) {}
  virtual void schemePlayerRenderDelay(Sender, double /*seconds*/) {}
  virtual void schemePlayerCdnToRenderDelay(Sender, double /*milliseconds*/) {}
  virtual void schemePlayerCdnType(Sender, int64_t) {}
  virtual void schemePlayerPlayList(Sender, const QString&) {}
  virtual void schemePlayerInterstitialResult(Sender, bool, const QVariantMap& /*extraInfo*/) {}
  virtual void schemePlayerAutoBitRateSwitch(Sender, const QString&) {}
  virtual void schemePlayerGeneralCorvaCoreMsg(Sender, int32_t /*message*/,
                                               const QVariantMap& /*extraInfo*/) {}
  virtual void schemePlayerCorvaCoreStatisticsDataProcess(Sender, const QVariantMap&) {}

  // Snapshots.
  virtual void schemePlayerRenderSnapshotVideoEnd(Sender) {}
  virtual void schemePlayerRenderSnapshotVideoProgress(Sender, int32_t) {}
  virtual void schemePlayerRenderSnapshotVideoError(Sender, int32_t) {}
  virtual void schemePlayerRenderSnapshotImageEnd(Sender) {}
  virtual void schemePlayerRenderSnapshotImageNameUpload(Sender, const QString&) {}
};
