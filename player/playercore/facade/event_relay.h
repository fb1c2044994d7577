/*
 * Declares the receiver through which a scheme player's events reach the facade. Some handlers
 * steer the play, while the larger group hands its event on. Among the private helpers, stop leads
 * to recoverFrom, and from there either to a restart or to endPlay, while videoStart divides into
 * the screen and the cast. They work directly on the facade's members, which a nested class may
 * do.
 */
#pragma once

#include "player/playercore/contracts/core_player_delegate.h"
#include "player/playercore/contracts/scheme_player_delegate.h"
#include "player/playercore/facade/core_player.h"
#include "player/playercore/support/log_manager.h"

// The one place where the events of the scheme players become those of the facade. It has no state
// but the facade's. The facade's delegate may stop the play or begin another at any event.
class MXCorePlayer::Notify : public QObject, public MXCoreSchemePlayerDelegate {
 public:
  // Keeps a reference, so the facade must outlive this object. As a QObject it is also the context
  // of queued work, which Qt discards when the object is destroyed.
  explicit Notify(MXCorePlayer& facade) : core(facade) {}

  // Ends the play, or goes on with the feature where the failure allows it.
  void stop(uint64_t code, const QVariantList& extraInfo);
  // For a play that cannot begin in the wanted quality. No recovery is tried, even while an
  // advertisement is showing.
  void stopForLackOfStreams();

  // The turning points of a play.
  void schemeWirelessPlayerStartPlay(Sender) override;
  void schemeWirelessPlayerPausePlay(Sender) override;
  void schemeWirelessPlayerContinuePlay(Sender) override;
  void schemePlayerPrepareDone(Sender) override;
  void schemePlayerPrepareNextVideoDone(Sender) override;
  // Ignored while the play is stopping or a restart is due; otherwise it leads to stop.
  void schemePlayerStopWithErrorCode(Sender, uint64_t code, const QVariantList& extraInfo) override;
  void schemePlayerUpdateVideoLoadedTime(Sender, double seconds) override;
  // May end the play or lead to the post-roll when the position is past the end, besides passing
  // the position on.
  void schemePlayerUpdateVideoCurrentTime(Sender, double time, double bufferLength) override;
  void schemePlayerBeginLoading(Sender, uint64_t showType) override;
  void schemePlayerEndLoading(Sender) override;
  void schemePlayerSeekDone(Sender) override;
  // Index 0 of the feature is its real start and runs videoStart; a later index is just told to
  // the delegate.
  void schemePlayerStartPlayVideoWithType(Sender, uint64_t showType, int64_t index) override;
  void schemePlayerFinishPlayVideoWithType(Sender, uint64_t showType, int64_t index) override;
  void schemePlayerFinishSwitchVideo(Sender) override;
  void schemePlayerFailedSwitchVideo(Sender) override;

  // These are only passed on.
  bool answers(WirelessEvent event) const override {
    // False for three wireless events, for which this class declares no wireless handler, and true
    // for the others. A new handler for one of them needs a change here too.
    return event != WirelessEvent::Stop && event != WirelessEvent::UpdateVideoCurrentTime &&
           event != WirelessEvent::SeekDone;
  }
  void schemeWirelessPlayerPreparePlay(Sender) override;
  void schemeWirelessPlayerEndPlay(Sender) override;
  void schemeWirelessPlayerDeviceUpdate(Sender) override;
  void schemeWirelessPlayerExtend(Sender, const QVariantMap& extendInfo) override;
  void schemePlayerUpdateNetworkSpeed(Sender, int64_t value) override;
  void schemePlayerUpdateBufferStateInfo(Sender, const QVariantMap& info) override;
  void schemePlayerUpdateLiveStreamSeiInfo(Sender, const QString& text) override;
  void schemePlayerUpdateAdCutdownTime(Sender, double seconds) override;
  void schemePlayerVideoFrameSwitchTo(Sender, const QRectF& frame, const QRectF& from) override;
  void schemePlayerVideoSizeSwitchTo(Sender, const QSizeF& size) override;
  void schemePlayerSeekdoneParseParamStr(Sender, const QString& text) override;
  void schemePlayerDropVideoFrames(Sender) override;
  void schemePlayerVideoLoopEnd(Sender) override;
  void schemePlayerHardwareDecodeForegroundSeekBegin(Sender) override;
  void schemePlayerFinishSwitchInteractiveVideoBranch(Sender) override;
  void schemePlayerFailedSwitchInteractiveVideoBranch(Sender) override;
  void schemePlayerStartVideoClip(Sender, const QString& ip, const QString& index,
                                  const QString& cdnIpString) override;
  void schemePlayerNotifyVideoCurrentClipIndex(Sender, const QString& index,
                                               const QString& url) override;
  void schemePlayerNotifySliceBeginIndex(Sender, int64_t index, double curPosition,
                                         const QVariantMap& extraInfo) override;
  void schemePlayerNotifySliceEndIndex(Sender, int64_t index, double curPosition,
                                       const QVariantMap& extraInfo) override;
  void schemePlayerNotifyHlsSliceBeginIndex(Sender, int64_t index, double curPosition,
                                            const QVariantMap& extraInfo) override;
  void schemePlayerNotifyHlsSliceEndIndex(Sender, int64_t index, double curPosition,
                                          const QVariantMap& extraInfo) override;
  void schemePlayerVideoInitial(Sender, int64_t value) override;
  void schemePlayerStartP2P(Sender, const QString& ip, const QString& index) override;
  void schemePlayerAdConnectDelay(Sender, int64_t milliseconds) override;
  void schemePlayerVideoConnectDelay(Sender, int64_t milliseconds) override;
  void schemePlayerAdHttp302Delay(Sender, int64_t milliseconds) override;
  void schemePlayerVideoHttp302Delay(Sender, int64_t milliseconds) override;
  void schemePlayerRenderDelay(Sender, double seconds) override;
  void schemePlayerCdnToRenderDelay(Sender, double milliseconds) override;
  void schemePlayerCdnType(Sender, int64_t value) override;
  void schemePlayerPlayList(Sender, const QString& text) override;
  void schemePlayerInterstitialResult(Sender, bool success, const QVariantMap& extraInfo) override;
  void schemePlayerAutoBitRateSwitch(Sender, const QString& text) override;
  void schemePlayerGeneralCorvaCoreMsg(Sender, int32_t message,
                                       const QVariantMap& extraInfo) override;
  void schemePlayerCorvaCoreStatisticsDataProcess(Sender, const QVariantMap& info) override;
  void schemePlayerRenderSnapshotVideoEnd(Sender) override;
  void schemePlayerRenderSnapshotVideoProgress(Sender, int32_t value) override;
  void schemePlayerRenderSnapshotVideoError(Sender, int32_t value) override;
  void schemePlayerRenderSnapshotImageEnd(Sender) override;
  void schemePlayerRenderSnapshotImageNameUpload(Sender, const QString& text) override;

 private:
  using Delegate = MXCorePlayerDelegate;
  static constexpr UnitLog logLine{kCorePlayerBundle, "MXCorePlayer+Notify"};

  // True means that a restart is queued and the caller must not end the play. It counts errors as
  // it goes, so call it once for a failure.
  bool recoverFrom(uint64_t code, const QVariantList& extraInfo);
  void restart();
  // Writes the current position into the item's startTime first, so the item itself is changed.
  void restartAtCurrentPosition();
  // The delegate may begin another play during this call. Compare mPlayNumber before and after it
  // if more is to be done for the old one.
  void dropAdvertisement(uint64_t showType, uint64_t code, const QVariantList& extraInfo);
  // Make this the last step of a handler: when it returns, the state may already be that of the
  // next play.
  void endPlay(uint64_t code, const QVariantList& extraInfo);
  void videoStart();
  // Reports a finished change of quality or scheme, then pauses the player if it should not run
  // yet.
  void videoStartOnScreen();
  // Queues the start on the device instead of starting it within the event.
  void videoStartWhileCasting();

  // All the state that the handlers read and change lives behind this reference.
  MXCorePlayer& core;
};
