/*
 * Reports what the player does to a receiver that overrides the events it needs, since every
 * default body is empty. No default forwards to another event, so closely related events have to
 * be overridden one by one. Each call passes the player first, which lets one receiver serve
 * several players. Texts, maps and lists come by reference, so a receiver that defers its work
 * must copy them first. Mark overrides with `override`: if a signature here changes, an unmarked
 * one would still compile but no longer be called.
 */
#pragma once

#include <QRectF>
#include <QVariant>

#include <cstdint>
#include <memory>

// Declared only, as the events pass them by pointer or inside a shared pointer; a receiver that
// looks into them includes their headers itself.
class MXCorePlayer;
class MXCorePlayerItem;

// The events of the facade, on the main thread. A receiver may call the facade, but must not delete
// it there. Times are seconds unless named otherwise; the codes are those of player_codes.h.
class MXCorePlayerDelegate {
 public:
  // Virtual, so that a receiver may be deleted through a pointer to this class.
  virtual ~MXCorePlayerDelegate() = default;

  virtual void corePlayerPrepareDone(MXCorePlayer*) {}
  // Despite the name, the codes include 100 for a completed play and 101 for a stopped one.
  // isErrorStop() tells them apart: it is false for 101 and true for 1002, and also for the
  // casting codes 9000 to 9002.
  virtual void corePlayerStopWithErrorCode(MXCorePlayer*, uint64_t /*code*/,
                                           const QVariantList& /*extraInfo*/) {}
  virtual void corePlayerUpdateNetworkSpeed(MXCorePlayer*, int64_t) {}
  virtual void corePlayerUpdateVideoLoadedTime(MXCorePlayer*, double) {}
  virtual void corePlayerUpdateBufferStateInfo(MXCorePlayer*, const QVariantMap&) {}
  virtual void corePlayerUpdateLiveStreamSeiInfo(MXCorePlayer*, const QString&) {}
  virtual void corePlayerUpdateVideoCurrentTime(MXCorePlayer*, double /*time*/,
                                                double /*bufferLength*/) {}
  virtual void corePlayerUpdateAdCutdownTime(MXCorePlayer*, double) {}
  // The new frame comes first and the old one second. Both have the same type, so the compiler
  // does not notice when an override swaps them.
  virtual void corePlayerVideoFrameSwitchTo(MXCorePlayer*, const QRectF& /*frame*/,
                                            const QRectF& /*from*/) {}
  virtual void corePlayerVideoSizeSwitchTo(MXCorePlayer*, const QSizeF&) {}
  // The show type is one of the kShow numbers: 1 is the feature and 2 to 7 are advertisements, so
  // a receiver can treat the loading of an advertisement differently.
  virtual void corePlayerBeginLoading(MXCorePlayer*, uint64_t /*showType*/) {}
  // Carries no show type; a receiver that needs it has to remember the one from
  // corePlayerBeginLoading.
  virtual void corePlayerEndLoading(MXCorePlayer*) {}
  virtual void corePlayerSeekDone(MXCorePlayer*) {}
  virtual void corePlayerSeekdoneParseParamStr(MXCorePlayer*, const QString&) {}
  virtual void corePlayerDropVideoFrames(MXCorePlayer*) {}
  virtual void corePlayerStartPlayVideoWithType(MXCorePlayer*, uint64_t /*showType*/,
                                                int64_t /*index*/) {}
  // Takes the same show type and index as the start event, so a receiver can match the two.
  virtual void corePlayerFinishPlayVideoWithType(MXCorePlayer*, uint64_t /*showType*/,
                                                 int64_t /*index*/) {}
  virtual void corePlayerVideoLoopEnd(MXCorePlayer*) {}
  // The advertisement failed, and the play goes on without it.
  virtual void corePlayerStopAdWithType(MXCorePlayer*, uint64_t /*showType*/, int64_t /*index*/,
                                        uint64_t /*code*/, const QVariantList& /*extraInfo*/) {}
  virtual void corePlayerEndLoadingEventProcess(MXCorePlayer*, const QString& /*userAction*/) {}
  virtual void corePlayerEndSeekEventProcess(MXCorePlayer*, const QString& /*userAction*/) {}
  virtual void corePlayerPassiveSeekBegin(MXCorePlayer*, bool /*ignore*/) {}
  // Separate from corePlayerSeekDone; overriding one does not catch the other.
  virtual void corePlayerSeekEnd(MXCorePlayer*) {}
  virtual void corePlayerBeginPause(MXCorePlayer*) {}
  virtual void corePlayerEndPause(MXCorePlayer*) {}

  // Switches.
  virtual void corePlayerWillSwitchToQuality(MXCorePlayer*, uint64_t /*quality*/,
                                             uint64_t /*switchType*/) {}
  // The switch type is one of the kSwitch numbers, such as 1 for a smooth switch. A receiver that
  // marks a switch as pending beforehand has to clear the mark here and in the failure event
  // alike.
  virtual void corePlayerDidSwitchToQuality(MXCorePlayer*, uint64_t /*quality*/,
                                            uint64_t /*switchType*/) {}
  virtual void corePlayerFailSwitchToQuality(MXCorePlayer*, uint64_t /*quality*/,
                                             uint64_t /*switchType*/) {}
  virtual void corePlayerDidSwitchInteractiveVideoBranch(MXCorePlayer*) {}
  virtual void corePlayerFailSwitchInteractiveVideoBranch(MXCorePlayer*) {}
  // The item is shared and not const, so a change made through it is seen by its other holders.
  // Copy the shared pointer to keep the item beyond the call.
  virtual void corePlayerWillSwitchItem(MXCorePlayer*, const std::shared_ptr<MXCorePlayerItem>&) {}
  // The number is one of the kScheme values: 3 is the platform player, 0 and 1 play on the native
  // stack.
  virtual void corePlayerWillSwitchToScheme(MXCorePlayer*, uint64_t) {}
  virtual void corePlayerDidSwitchToScheme(MXCorePlayer*, uint64_t) {}

  // For the statistics.
  virtual void corePlayerStartVideoClip(MXCorePlayer*, const QString& /*ip*/,
                                        const QString& /*index*/, const QString& /*cdnIpString*/) {}
  // The clip index is a text here, while the slice events below carry theirs as a number.
  virtual void corePlayerNotifyVideoCurrentClipIndex(MXCorePlayer*, const QString& /*index*/,
                                                     const QString& /*url*/) {}
  virtual void corePlayerNotifySliceBeginIndex(MXCorePlayer*, int64_t /*index*/,
                                               double /*curPosition*/,
                                               const QVariantMap& /*extraInfo*/) {}
  virtual void corePlayerNotifySliceEndIndex(MXCorePlayer*, int64_t /*index*/,
                                             double /*curPosition*/,
                                             const QVariantMap& /*extraInfo*/) {}
  // HLS slices have a pair of events of their own with the same parameters; a receiver that wants
  // both kinds overrides both pairs.
  virtual void corePlayerNotifyHlsSliceBeginIndex(MXCorePlayer*, int64_t /*index*/,
                                                  double /*curPosition*/,
                                                  const QVariantMap& /*extraInfo*/) {}
  virtual void corePlayerNotifyHlsSliceEndIndex(MXCorePlayer*, int64_t /*index*/,
                                                double /*curPosition*/,
                                                const QVariantMap& /*extraInfo*/) {}
  virtual void corePlayerVideoInitial(MXCorePlayer*, int64_t) {}
  virtual void corePlayerStartP2P(MXCorePlayer*, const QString& /*ip*/, const QString& /*index*/) {}
  virtual void corePlayerAdConnectDelay(MXCorePlayer*, int64_t /*milliseconds*/) {}
  virtual void corePlayerVideoConnectDelay(MXCorePlayer*, int64_t /*milliseconds*/) {}
  virtual void corePlayerAdHttp302Delay(MXCorePlayer*, int64_t /*milliseconds*/) {}
  virtual void corePlayerVideoHttp302Delay(MXCorePlayer*, int64_t /*milliseconds*/) {}
  // In seconds, unlike the delays around it: 1.5 here is as long as 1500 in the next event.
  virtual void corePlayerRenderDelay(MXCorePlayer*, double /*seconds*/) {}
  virtual void corePlayerCdnToRenderDelay(MXCorePlayer*, double /*milliseconds*/) {}
  virtual void corePlayerCdnType(MXCorePlayer*, int64_t) {}
  virtual void corePlayerPlayList(MXCorePlayer*, const QString&) {}
  virtual void corePlayerInterstitialResult(MXCorePlayer*, bool, const QVariantMap& /*extraInfo*/) {
  }
  virtual void corePlayerAutoBitRateSwitch(MXCorePlayer*, const QString&) {}
  virtual void corePlayerGeneralCorvaCoreMsg(MXCorePlayer*, int32_t /*message*/,
                                             const QVariantMap& /*extraInfo*/) {}
  virtual void corePlayerCorvaCoreStatisticsDataProcess(MXCorePlayer*, const QVariantMap&) {}

  // Snapshots.
  virtual void corePlayerRenderSnapshotVideoEnd(MXCorePlayer*) {}
  virtual void corePlayerRenderSnapshotVideoProgress(MXCorePlayer*, int32_t) {}
  virtual void corePlayerRenderSnapshotVideoError(MXCorePlayer*, int32_t) {}
  virtual void corePlayerRenderSnapshotImageEnd(MXCorePlayer*) {}
  virtual void corePlayerRenderSnapshotImageNameUpload(MXCorePlayer*, const QString&) {}

  // Casting.
  virtual void corePlayerAirPlayDeviceUpdate(MXCorePlayer*) {}
  // Distinct from corePlayerBeginPause, so a receiver that shows a paused state for both has to
  // override both.
  virtual void corePlayerAirPlayPausePlay(MXCorePlayer*) {}
  virtual void corePlayerAirPlayContinuePlay(MXCorePlayer*) {}
  virtual void corePlayerAirPlayPreparePlay(MXCorePlayer*) {}
  virtual void corePlayerAirPlayStartPlay(MXCorePlayer*) {}
  virtual void corePlayerAirPlayEndPlay(MXCorePlayer*) {}
  virtual void corePlayerAirPlayPlaySuccess(MXCorePlayer*, bool) {}
  virtual void corePlayerAirPlayExtend(MXCorePlayer*, const QVariantMap& /*extendInfo*/) {}

  // Sound without a picture.
  virtual void corePlayerAudioPlayerStartPlay(MXCorePlayer*) {}
  virtual void corePlayerAudioPlayerEndPlay(MXCorePlayer*) {}
  // Brings no code or extra information, unlike corePlayerStopWithErrorCode.
  virtual void corePlayerAudioPlayerPrepareError(MXCorePlayer*) {}
};
