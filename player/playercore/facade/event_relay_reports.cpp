// The events that change nothing in the facade.

#include "player/playercore/facade/event_relay.h"

// Passes events from the players on to the facade's delegate. Each method names the matching
// delegate method and gives it to core.tell with the values it received, in the order it received
// them. The sender is left unnamed and is not read, so nothing here depends on which player
// reported. No state is kept between calls, so the methods need no order among themselves; what
// the delegate sees is the order in which the players report. Some of them write a log line first,
// and one adds a fixed argument of its own.
void MXCorePlayer::Notify::schemeWirelessPlayerPreparePlay(Sender) {
  core.tell(&Delegate::corePlayerAirPlayPreparePlay);
}

// The facade's stopAirplay calls this too, after it has restarted the local player and asked it to
// seek, so the delegate hears of the end when the way back is already under way. It passes a null
// pointer if no casting player was ever made, which does no harm because the sender is not read.
void MXCorePlayer::Notify::schemeWirelessPlayerEndPlay(Sender) {
  core.tell(&Delegate::corePlayerAirPlayEndPlay);
}

void MXCorePlayer::Notify::schemeWirelessPlayerDeviceUpdate(Sender) {
  core.tell(&Delegate::corePlayerAirPlayDeviceUpdate);
}

void MXCorePlayer::Notify::schemeWirelessPlayerExtend(Sender, const QVariantMap& extendInfo) {
  // The map goes on whole, and no key is looked up here. An empty map is therefore reported like
  // any other.
  core.tell(&Delegate::corePlayerAirPlayExtend, extendInfo);
}

void MXCorePlayer::Notify::schemePlayerUpdateNetworkSpeed(Sender, int64_t value) {
  core.tell(&Delegate::corePlayerUpdateNetworkSpeed, value);
}

void MXCorePlayer::Notify::schemePlayerUpdateBufferStateInfo(Sender, const QVariantMap& info) {
  core.tell(&Delegate::corePlayerUpdateBufferStateInfo, info);
}

void MXCorePlayer::Notify::schemePlayerUpdateLiveStreamSeiInfo(Sender, const QString& text) {
  core.tell(&Delegate::corePlayerUpdateLiveStreamSeiInfo, text);
}

void MXCorePlayer::Notify::schemePlayerUpdateAdCutdownTime(Sender, double seconds) {
  // The value stays a double all the way, so a part of a second reaches the delegate: 4.5 arrives
  // as 4.5 and not as 4.
  core.tell(&Delegate::corePlayerUpdateAdCutdownTime, seconds);
}

void MXCorePlayer::Notify::schemePlayerVideoFrameSwitchTo(Sender, const QRectF& frame,
                                                          const QRectF& from) {
  // Logged before the delegate is told, so this entry stands ahead of whatever the delegate logs
  // in answer.
  logLine("enter videoFrameSwitchTo");
  // Both rectangles have the same type, so the compiler would not notice a swap. The new frame
  // goes first and the one it comes from second.
  core.tell(&Delegate::corePlayerVideoFrameSwitchTo, frame, from);
}

void MXCorePlayer::Notify::schemePlayerVideoSizeSwitchTo(Sender, const QSizeF& size) {
  logLine("enter videoSizeSwitchTo");
  core.tell(&Delegate::corePlayerVideoSizeSwitchTo, size);
}

void MXCorePlayer::Notify::schemePlayerSeekdoneParseParamStr(Sender, const QString& text) {
  core.tell(&Delegate::corePlayerSeekdoneParseParamStr, text);
}

void MXCorePlayer::Notify::schemePlayerDropVideoFrames(Sender) {
  core.tell(&Delegate::corePlayerDropVideoFrames);
}

void MXCorePlayer::Notify::schemePlayerVideoLoopEnd(Sender) {
  core.tell(&Delegate::corePlayerVideoLoopEnd);
}

void MXCorePlayer::Notify::schemePlayerHardwareDecodeForegroundSeekBegin(Sender) {
  // The one event here that gets a value of its own: the delegate's method is about passive seeks
  // in general, and true marks the beginning of one. stopAirplay sends this just before it seeks
  // the local player to the position the cast had reached, so the delegate knows of the seek
  // before it happens.
  core.tell(&Delegate::corePlayerPassiveSeekBegin, true);
}

void MXCorePlayer::Notify::schemePlayerFinishSwitchInteractiveVideoBranch(Sender) {
  // Success and failure of a branch switch go to two different delegate methods without any
  // argument, so the choice of method is all that tells them apart.
  core.tell(&Delegate::corePlayerDidSwitchInteractiveVideoBranch);
}

void MXCorePlayer::Notify::schemePlayerFailedSwitchInteractiveVideoBranch(Sender) {
  core.tell(&Delegate::corePlayerFailSwitchInteractiveVideoBranch);
}

void MXCorePlayer::Notify::schemePlayerStartVideoClip(Sender, const QString& ip,
                                                      const QString& index,
                                                      const QString& cdnIpString) {
  // All three arguments are strings, so only their order says which is which. The index is text
  // here, unlike the integer index of the slice events.
  core.tell(&Delegate::corePlayerStartVideoClip, ip, index, cdnIpString);
}

void MXCorePlayer::Notify::schemePlayerNotifyVideoCurrentClipIndex(Sender, const QString& index,
                                                                   const QString& url) {
  core.tell(&Delegate::corePlayerNotifyVideoCurrentClipIndex, index, url);
}

void MXCorePlayer::Notify::schemePlayerNotifySliceBeginIndex(Sender, int64_t index,
                                                             double curPosition,
                                                             const QVariantMap& extraInfo) {
  // The begin and end events, plain and HLS, share one signature. A wrong member pointer in any of
  // the four would still compile and would report the wrong boundary.
  core.tell(&Delegate::corePlayerNotifySliceBeginIndex, index, curPosition, extraInfo);
}

void MXCorePlayer::Notify::schemePlayerNotifySliceEndIndex(Sender, int64_t index,
                                                           double curPosition,
                                                           const QVariantMap& extraInfo) {
  core.tell(&Delegate::corePlayerNotifySliceEndIndex, index, curPosition, extraInfo);
}

void MXCorePlayer::Notify::schemePlayerNotifyHlsSliceBeginIndex(Sender, int64_t index,
                                                                double curPosition,
                                                                const QVariantMap& extraInfo) {
  core.tell(&Delegate::corePlayerNotifyHlsSliceBeginIndex, index, curPosition, extraInfo);
}

void MXCorePlayer::Notify::schemePlayerNotifyHlsSliceEndIndex(Sender, int64_t index,
                                                              double curPosition,
                                                              const QVariantMap& extraInfo) {
  core.tell(&Delegate::corePlayerNotifyHlsSliceEndIndex, index, curPosition, extraInfo);
}

void MXCorePlayer::Notify::schemePlayerVideoInitial(Sender, int64_t value) {
  // The value is put into the log text as well as passed on, so a log alone is enough to see what
  // the delegate was told.
  logLine(QString("enter schemePlayer videoInitial:%1").arg(value));
  core.tell(&Delegate::corePlayerVideoInitial, value);
}

void MXCorePlayer::Notify::schemePlayerStartP2P(Sender, const QString& ip, const QString& index) {
  core.tell(&Delegate::corePlayerStartP2P, ip, index);
}

void MXCorePlayer::Notify::schemePlayerAdConnectDelay(Sender, int64_t milliseconds) {
  logLine(QString("enter schemePlayer adConnectDelay:%1").arg(milliseconds));
  core.tell(&Delegate::corePlayerAdConnectDelay, milliseconds);
}

void MXCorePlayer::Notify::schemePlayerVideoConnectDelay(Sender, int64_t milliseconds) {
  logLine(QString("enter schemePlayer videoConnectDelay:%1").arg(milliseconds));
  core.tell(&Delegate::corePlayerVideoConnectDelay, milliseconds);
}

void MXCorePlayer::Notify::schemePlayerAdHttp302Delay(Sender, int64_t milliseconds) {
  core.tell(&Delegate::corePlayerAdHttp302Delay, milliseconds);
}

void MXCorePlayer::Notify::schemePlayerVideoHttp302Delay(Sender, int64_t milliseconds) {
  core.tell(&Delegate::corePlayerVideoHttp302Delay, milliseconds);
}

void MXCorePlayer::Notify::schemePlayerRenderDelay(Sender, double seconds) {
  // This delay is in seconds, while the one from CDN to render below is in milliseconds. Neither
  // is converted, so a delegate that compares them must do it: 0.25 here equals 250 there.
  logLine(QString("enter schemePlayer renderDelay:%1").arg(seconds));
  core.tell(&Delegate::corePlayerRenderDelay, seconds);
}

void MXCorePlayer::Notify::schemePlayerCdnToRenderDelay(Sender, double milliseconds) {
  logLine(QString("enter schemePlayer cdnToRenderDelay:%1").arg(milliseconds));
  core.tell(&Delegate::corePlayerCdnToRenderDelay, milliseconds);
}

void MXCorePlayer::Notify::schemePlayerCdnType(Sender, int64_t value) {
  core.tell(&Delegate::corePlayerCdnType, value);
}

void MXCorePlayer::Notify::schemePlayerPlayList(Sender, const QString& text) {
  core.tell(&Delegate::corePlayerPlayList, text);
}

void MXCorePlayer::Notify::schemePlayerInterstitialResult(Sender, bool success,
                                                          const QVariantMap& extraInfo) {
  // Both outcomes come through this one method, so the delegate has to look at the flag before it
  // takes the event for a success.
  core.tell(&Delegate::corePlayerInterstitialResult, success, extraInfo);
}

void MXCorePlayer::Notify::schemePlayerAutoBitRateSwitch(Sender, const QString& text) {
  core.tell(&Delegate::corePlayerAutoBitRateSwitch, text);
}

void MXCorePlayer::Notify::schemePlayerGeneralCorvaCoreMsg(Sender, int32_t message,
                                                           const QVariantMap& extraInfo) {
  core.tell(&Delegate::corePlayerGeneralCorvaCoreMsg, message, extraInfo);
}

void MXCorePlayer::Notify::schemePlayerCorvaCoreStatisticsDataProcess(Sender,
                                                                      const QVariantMap& info) {
  core.tell(&Delegate::corePlayerCorvaCoreStatisticsDataProcess, info);
}

void MXCorePlayer::Notify::schemePlayerRenderSnapshotVideoEnd(Sender) {
  core.tell(&Delegate::corePlayerRenderSnapshotVideoEnd);
}

void MXCorePlayer::Notify::schemePlayerRenderSnapshotVideoProgress(Sender, int32_t value) {
  // Progress and error both carry a plain int32_t. The number itself does not show which it is,
  // only the delegate method does.
  core.tell(&Delegate::corePlayerRenderSnapshotVideoProgress, value);
}

void MXCorePlayer::Notify::schemePlayerRenderSnapshotVideoError(Sender, int32_t value) {
  core.tell(&Delegate::corePlayerRenderSnapshotVideoError, value);
}

void MXCorePlayer::Notify::schemePlayerRenderSnapshotImageEnd(Sender) {
  core.tell(&Delegate::corePlayerRenderSnapshotImageEnd);
}

void MXCorePlayer::Notify::schemePlayerRenderSnapshotImageNameUpload(Sender, const QString& text) {
  core.tell(&Delegate::corePlayerRenderSnapshotImageNameUpload, text);
}
