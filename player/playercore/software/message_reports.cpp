// What the session measures, passed on for the statistics; and its snapshots.

#include "player/playercore/software/outlets.h"
#include "player/playercore/support/core_utility.h"

namespace {

using Delegate = MXCoreSchemePlayerDelegate;

// Gives the broadcast address when the report has no CDNIP pair, so the delegate gets a text in
// the form of an address even then. A pair that is there but empty comes back empty.
QString addressIn(const QString& report) {
  return parsePairs(report).value("CDNIP", "255.255.255.255").toString();
}

}  // namespace

void MXCoreSoftwarePlayer::p_generalCorvaCoreMsgForVPMReport(const Message& message) {
  send(&Delegate::schemePlayerGeneralCorvaCoreMsg, message.id, parsePairs(message.paramStr));
}

// The end of an advertisement is reported in the same form as the other messages: its id and the
// pairs of its string.
void MXCoreSoftwarePlayer::p_generalCorvaCoreMsgForAdFlowInfoReport(const Message& message) {
  p_generalCorvaCoreMsgForVPMReport(message);
}

void MXCoreSoftwarePlayer::p_generalCorvaCoreForBufferUpdateMsg(const Message& message) {
  QVariantMap pairs = parsePairs(message.paramStr);
  // Adds the unparsed string beside its pairs, and would replace a pair of that same name. A null
  // string adds no such entry, so the receiver can tell that none came.
  if (!message.paramStr.isNull()) pairs["kParamStr"] = message.paramStr;
  send(&Delegate::schemePlayerGeneralCorvaCoreMsg, message.id, pairs);
}

void MXCoreSoftwarePlayer::p_onVideoAutoBitRateSwitchDoneWithMsg(const Message& message) {
  // The new stream type comes in param1; the message's string is not used here.
  send(&Delegate::schemePlayerGeneralCorvaCoreMsg, message.id,
       QVariantMap{{"streamtype", message.param1}});
}

void MXCoreSoftwarePlayer::p_onVideoAutoBitRateSwitch(const QString& paramStr) {
  send(&Delegate::schemePlayerAutoBitRateSwitch, paramStr);
}

void MXCoreSoftwarePlayer::p_onBufferStateUpdate(const QString& paramStr) {
  // Only a null string is dropped. An empty one is still sent, with whatever pairs parsePairs
  // makes of it.
  if (!paramStr.isNull()) send(&Delegate::schemePlayerUpdateBufferStateInfo, parsePairs(paramStr));
}

void MXCoreSoftwarePlayer::p_onDropVideoFrames() { raise(&Delegate::schemePlayerDropVideoFrames); }

void MXCoreSoftwarePlayer::p_onNetworkSpeedUpdate(int32_t speed) {
  raise(&Delegate::schemePlayerUpdateNetworkSpeed, speed);
}

void MXCoreSoftwarePlayer::p_onCDNType(int32_t type) {
  raise(&Delegate::schemePlayerCdnType, type);
}

void MXCoreSoftwarePlayer::p_onLiveStreamSeiInfoUpdate(const QString& paramStr) {
  send(&Delegate::schemePlayerUpdateLiveStreamSeiInfo, paramStr);
}

void MXCoreSoftwarePlayer::p_onVideoClipStartWithCDNIP(const Message& message) {
  raise(&Delegate::schemePlayerStartVideoClip, addressIn(message.paramStr),
        QString::number(message.param1), message.paramStr);
}

void MXCoreSoftwarePlayer::p_onVideoClipStartWithP2PIP(const Message& message) {
  // Unlike the clip start above, this passes on the address and the number but not the string
  // itself.
  raise(&Delegate::schemePlayerStartP2P, addressIn(message.paramStr),
        QString::number(message.param1));
}

void MXCoreSoftwarePlayer::p_onVideoNotifyCurrentClipIndex(int32_t index, const QString& url) {
  raise(&Delegate::schemePlayerNotifyVideoCurrentClipIndex, QString::number(index), url);
}

void MXCoreSoftwarePlayer::p_onVideoNotifySliceBeginIndex(const Message& message) {
  send(&Delegate::schemePlayerNotifySliceBeginIndex, message.param1, message.param2,
       parsePairs(message.paramStr));
}

void MXCoreSoftwarePlayer::p_onVideoNotifySliceEndIndex(const Message& message) {
  // Sends an empty map whatever string came with the message, whereas the other three slice
  // reports send the parsed pairs.
  send(&Delegate::schemePlayerNotifySliceEndIndex, message.param1, message.param2, QVariantMap());
}

void MXCoreSoftwarePlayer::p_onVideoNotifyHlsSliceBeginIndex(const Message& message) {
  send(&Delegate::schemePlayerNotifyHlsSliceBeginIndex, message.param1, message.param2,
       parsePairs(message.paramStr));
}

void MXCoreSoftwarePlayer::p_onVideoNotifyHlsSliceEndIndex(const Message& message) {
  send(&Delegate::schemePlayerNotifyHlsSliceEndIndex, message.param1, message.param2,
       parsePairs(message.paramStr));
}

void MXCoreSoftwarePlayer::p_onAdConnectDelay(int32_t delay) {
  // Advertisements and films both note their delay, and the first that can be used counts for
  // p_onFirstRenderTime.
  noteConnectDelay(delay);
  raise(&Delegate::schemePlayerAdConnectDelay, delay);
}

void MXCoreSoftwarePlayer::p_onVideoConnectDelay(int32_t delay) {
  noteConnectDelay(delay);
  raise(&Delegate::schemePlayerVideoConnectDelay, delay);
}

void MXCoreSoftwarePlayer::p_renderSnapshotVideoEnd() {
  raise(&Delegate::schemePlayerRenderSnapshotVideoEnd);
}

void MXCoreSoftwarePlayer::p_renderSnapshotVideoProgress(int32_t progress) {
  raise(&Delegate::schemePlayerRenderSnapshotVideoProgress, progress);
}

void MXCoreSoftwarePlayer::p_renderSnapshotVideoError(int32_t error) {
  raise(&Delegate::schemePlayerRenderSnapshotVideoError, error);
}

void MXCoreSoftwarePlayer::p_renderSnapshotImageEnd() {
  raise(&Delegate::schemePlayerRenderSnapshotImageEnd);
}

void MXCoreSoftwarePlayer::p_RenderSnapshotImageNameUpload(const QString& name) {
  raise(&Delegate::schemePlayerRenderSnapshotImageNameUpload, name);
}

void MXCoreSoftwarePlayer::noteConnectDelay(int32_t delay) {
  const int64_t elapsed = mReports.sinceDataSource.elapsed();
  // Works back to when the connecting began: 900 ms after the data source was set, a delay of 300
  // gives 600. Since elapsed must be greater than delay, the result is above zero, which
  // p_onFirstRenderTime relies on. A delay that does not fit leaves kNotYet, so a later one may
  // still fill it.
  if (mReports.startCDNConnectTime == Reports::kNotYet && elapsed > delay) {
    mReports.startCDNConnectTime = elapsed - delay;
  }
}

void MXCoreSoftwarePlayer::p_onFirstRenderTime(int32_t milliseconds) {
  // Skipped when no connect time has been noted, since there is nothing to subtract then.
  if (mReports.startCDNConnectTime > 0) {
    // With a connect time of 600 and a first picture at 1500, the delegate gets 900. The exchange
    // leaves kReported behind, to mark the time as used. The difference holds only if both times
    // count from the same moment.
    raise(&Delegate::schemePlayerCdnToRenderDelay,
          milliseconds - std::exchange(mReports.startCDNConnectTime, Reports::kReported));
  }
  // This delay goes out in seconds, the one above in milliseconds.
  raise(&Delegate::schemePlayerRenderDelay, milliseconds / 1000.0);
}
