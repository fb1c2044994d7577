// The turning points of a play, as the session tells them.

#include "player/playercore/software/outlets.h"
#include "player/playercore/support/core_utility.h"
#include "player/playercore/support/log_manager.h"
#include "player/playercore/views/frame_store.h"
#include "player/playercore/views/root_layer_view.h"
#include "player/session/base/notification_codes.h"

using namespace MirvoPlayerNS;

namespace {
using Delegate = MXCoreSchemePlayerDelegate;
constexpr UnitLog logLine{kSoftwarePlayerBundle, "MXCoreSoftwarePlayer+Notify"};
}  // namespace

void MXCoreSoftwarePlayer::p_onPrepared() {
  mPlay.status = Play::kPrepared;
  videoPreparedCallBack();
  raise(&Delegate::schemePlayerPrepareDone);
}

// The show type is stored here because p_onADEnd, which is told no type of its own, reads it back
// when the advertisement ends.
void MXCoreSoftwarePlayer::p_onADStart(uint64_t showType) {
  mPlay.showType = showType;
  later([this] { setVolume(mPlay.volume); });
  // The index goes up before it is passed on, so it now differs from sendEndAdIndex. That
  // difference is what lets endAdvertisement report the end of this advertisement.
  raise(&Delegate::schemePlayerStartPlayVideoWithType, showType, ++mPlay.currentAdIndex);
  videoStartCallBack();
}

void MXCoreSoftwarePlayer::p_onMidAdStart() { p_onADStart(kShowMidAd); }
void MXCoreSoftwarePlayer::p_onADEnd() { endAdvertisement(mPlay.showType); }
// Names its type itself, while p_onADEnd relies on the one that the last start has stored.
void MXCoreSoftwarePlayer::p_onMidAdEnd() { endAdvertisement(kShowMidAd); }

// The feature's start may overtake the end of the advertisement before it, and has reported it
// then.
void MXCoreSoftwarePlayer::endAdvertisement(uint64_t showType) {
  // p_onVideoStart sets kShowFeature only after its own call of p_onADEnd, so an end that comes
  // later stops here.
  if (mPlay.showType == kShowFeature) return;
  // Lets one end through for each index. With currentAdIndex 2 and sendEndAdIndex 1, the exchange
  // gives back 1 and leaves 2, and the end is reported; a second end for the same advertisement
  // gets 2 back and returns.
  if (std::exchange(mPlay.sendEndAdIndex, mPlay.currentAdIndex) == mPlay.currentAdIndex) return;
  p_onPrepareNextVideoDone();
  raise(&Delegate::schemePlayerFinishPlayVideoWithType, showType, mPlay.currentAdIndex);
}

void MXCoreSoftwarePlayer::p_onADCountDown(int32_t seconds) {
  // Drops a repeated count only while it is above zero: 5, 5, 4 is reported as 5 and 4, but a 0 is
  // passed on each time it comes.
  if (mPlay.adCutdown > 0 && mPlay.adCutdown == seconds) return;
  mPlay.adCutdown = seconds;
  upateCurrentTime();
  raise(&Delegate::schemePlayerUpdateAdCutdownTime, seconds);
}

void MXCoreSoftwarePlayer::p_onVideoStartParseParamStr(const QString& paramStr) {
  // The assignment yields the member itself, so pairs refers to vpmCDNInfoDic and not to a copy.
  // The former map is gone even if the new string holds fewer pairs.
  const QVariantMap& pairs = mReports.vpmCDNInfoDic = parsePairs(paramStr);
  // The former value serves as the default, so a string without the key leaves it as it was. The
  // same goes for HLSInfo below.
  isPlayFromCacheStr = pairs.value("isPlayFromCache", isPlayFromCacheStr).toString();
  mReports.HLSInfo = pairs.value("HLSInfo", mReports.HLSInfo).toString();
}

void MXCoreSoftwarePlayer::p_onVideoStart() {
  // Must come before showType becomes kShowFeature, or endAdvertisement would return at once and
  // the end would be lost. If the end has been reported already, the index check there keeps it
  // from going out twice.
  if (mPlay.currentAdIndex >= 0) p_onADEnd();
  mPlay.showType = kShowFeature;
  // Both indexes go back to those of a fresh Play, so the next advertisements are counted anew.
  // They belong together: a sendEndAdIndex left over from before could equal the index of a later
  // advertisement and swallow its end.
  mPlay.currentAdIndex = Play().currentAdIndex;
  mPlay.sendEndAdIndex = Play().sendEndAdIndex;
  logLine(QString("On video start size: {%1, %2}")
              .arg(mOriginalVideoSize.width())
              .arg(mOriginalVideoSize.height()));
  // The delegate learns the size before it hears that the feature starts.
  p_onVideoSizeChanged();
  raise(&Delegate::schemePlayerStartPlayVideoWithType, kShowFeature, ++mPlay.videoIndex);
  later([this] { videoStartCallBack(); });
}

void MXCoreSoftwarePlayer::p_onVideoEnd() {
  raise(&Delegate::schemePlayerFinishPlayVideoWithType, kShowFeature, mPlay.videoIndex);
}

// Windows take their shape from it, and the pixels of some films are no squares.
void MXCoreSoftwarePlayer::p_onVideoSizeChanged() {
  QSizeF size = mOriginalVideoSize;
  // Without a view the shape is a default QSizeF, which counts as empty, and the stored size goes
  // out unchanged. With one, the height is kept and the width follows: 720 x 576 with a shape of
  // 16 x 9 gives 576 * 16 / 9 = 1024, so 1024 x 576.
  const QSizeF shape = mPlayerView ? mPlayerView->frameStore()->shape() : QSizeF();
  // Only the shape: after a switch of quality, the view's last picture may be an old one.
  if (!shape.isEmpty()) size.setWidth(size.height() * shape.width() / shape.height());
  send(&Delegate::schemePlayerVideoSizeSwitchTo, size);
}

void MXCoreSoftwarePlayer::videoFrameSwitchTo(const QRectF& frame, const QRectF& oldFrame) {
  p_onVideoFrameSwitchto(frame, oldFrame);
}

void MXCoreSoftwarePlayer::p_onVideoSwitchFinish() {
  if (spheer() || isLivePlaying()) setRenderMode();
  raise(&Delegate::schemePlayerEndLoading);
  setOriginVideoWidthOnVideoStart();
  setOriginVideoHeightOnVideoStart();
  p_onVideoSizeChanged();
  // Reads the flag and clears it in one step, so it holds for a single switch. The delegate hears
  // of either a branch or an ordinary switch, not of both.
  if (std::exchange(mPlay.isSwitchInteractiveVideoBranch, false)) {
    return send(&Delegate::schemePlayerFinishSwitchInteractiveVideoBranch);
  }
  raise(&Delegate::schemePlayerFinishSwitchVideo);
}

void MXCoreSoftwarePlayer::p_onVideoSwitchFailed() {
  raise(&Delegate::schemePlayerEndLoading);
  // The flag has to be cleared on failure too; otherwise the next ordinary switch would be
  // reported as that of a branch.
  if (std::exchange(mPlay.isSwitchInteractiveVideoBranch, false)) {
    return send(&Delegate::schemePlayerFailedSwitchInteractiveVideoBranch);
  }
  raise(&Delegate::schemePlayerFailedSwitchVideo);
}

void MXCoreSoftwarePlayer::p_onStartLoading(int32_t reason) {
  constexpr int32_t kSeeking = 1;
  // The delegate is told twice: here with the reason and the show type, for its general messages,
  // and below by the plain call that loading begins.
  send(&Delegate::schemePlayerGeneralCorvaCoreMsg, MEDIA_INFO_BUFFERING_START,
       QVariantMap{{"param", reason}, {"showType", quint64{mPlay.showType}}});
  if (reason == kSeeking) send(&Delegate::schemePlayerHardwareDecodeForegroundSeekBegin);
  send(&Delegate::schemePlayerBeginLoading, mPlay.showType);
}

void MXCoreSoftwarePlayer::p_onEndLoading(int32_t reason) {
  send(&Delegate::schemePlayerGeneralCorvaCoreMsg, MEDIA_INFO_BUFFERING_END,
       QVariantMap{{"param", reason}, {"showType", quint64{mPlay.showType}}});
  send(&Delegate::schemePlayerEndLoading);
}

void MXCoreSoftwarePlayer::p_onCurrentPositionUpdate(int32_t position, int32_t bufferLength) {
  mPlay.currentPosition = position;
  // The position comes in milliseconds and is kept both as it is and in seconds: 61500 becomes
  // 61.5. The buffer length is converted in the same way.
  mPlay.currentTime = position / 1000.0;
  raise(&Delegate::schemePlayerUpdateVideoCurrentTime, mPlay.currentTime, bufferLength / 1000.0);
}

void MXCoreSoftwarePlayer::p_onBufferingUpdate(int32_t percent) {
  // Dividing by 100.0 keeps the fraction, which whole numbers would lose: 40 percent of a duration
  // of 5400 gives 2160.
  mPlay.loadedTime = percent / 100.0 * duration();
  raise(&Delegate::schemePlayerUpdateVideoLoadedTime, mPlay.loadedTime);
}

void MXCoreSoftwarePlayer::p_onPrepareNextVideoDone() {
  raise(&Delegate::schemePlayerPrepareNextVideoDone);
}

// Only stores the size. p_onVideoSizeChanged passes it to the delegate when the feature starts or
// a switch has finished.
void MXCoreSoftwarePlayer::p_updateVideoSizeWithWidth(int32_t width, int32_t height) {
  mOriginalVideoSize = mVideoSize = QSize(width, height);
}

void MXCoreSoftwarePlayer::p_onVideoInitial(int32_t value) {
  raise(&Delegate::schemePlayerVideoInitial, value);
}

void MXCoreSoftwarePlayer::p_onVideoLoopEnd() { send(&Delegate::schemePlayerVideoLoopEnd); }

void MXCoreSoftwarePlayer::p_onSeekCompleteParseParamStr(const QString& paramStr) {
  send(&Delegate::schemePlayerSeekdoneParseParamStr, paramStr);
}

void MXCoreSoftwarePlayer::p_onSeekComplete() { raise(&Delegate::schemePlayerSeekDone); }

void MXCoreSoftwarePlayer::saveCoreSoftNotifyMsg(const QString& paramStr) {
  // A null string keeps the last message, while one that is empty but not null replaces it.
  if (!paramStr.isNull()) mReports.coreSoftNotifyMsg = paramStr;
}

void MXCoreSoftwarePlayer::p_onVideoInterstitialComplete() {
  send(&Delegate::schemePlayerInterstitialResult, true, QVariantMap());
}

void MXCoreSoftwarePlayer::p_onVideoInterstitialError() {
  send(&Delegate::schemePlayerInterstitialResult, false, QVariantMap());
}

void MXCoreSoftwarePlayer::p_onVideoFrameSwitchto(const QRectF& frame, const QRectF& oldFrame) {
  raise(&Delegate::schemePlayerVideoFrameSwitchTo, frame, oldFrame);
}

void MXCoreSoftwarePlayer::p_onMidAdStartLoading() {
  raise(&Delegate::schemePlayerBeginLoading, kShowMidAd);
}

void MXCoreSoftwarePlayer::p_onAdStartLoading() {
  raise(&Delegate::schemePlayerBeginLoading, kShowPreAd);
}

void MXCoreSoftwarePlayer::p_onAdEndLoading() { raise(&Delegate::schemePlayerEndLoading); }

void MXCoreSoftwarePlayer::p_onPlayedCompletedWithMessage(const Message& message) {
  p_stopPlaybackWithCode(kStopCompleted, message);
}

void MXCoreSoftwarePlayer::p_ovIzudIrrorWithMessage(const Message& message) {
  p_stopPlaybackWithCode(kStopPlayError, message);
}

void MXCoreSoftwarePlayer::p_onDataSourceErrorWithMessage(const Message& message) {
  p_stopPlaybackWithCode(kStopDataSourceError, message);
}

void MXCoreSoftwarePlayer::p_onPrepareErrorWithMessage(const Message& message) {
  p_stopPlaybackWithCode(kStopPrepareError, message);
}

// Shares its code with p_onPrepareErrorWithMessage, so only the message id in the details tells a
// timeout from an error.
void MXCoreSoftwarePlayer::p_onPrepareTimeoutErrorWithMessage(const Message& message) {
  p_stopPlaybackWithCode(kStopPrepareError, message);
}

void MXCoreSoftwarePlayer::p_onPreparedADTimeoutWithMessage(const Message& message) {
  p_stopPlaybackWithCode(kStopPrepareError, message);
}

void MXCoreSoftwarePlayer::p_onNetworkDisconnectedWithMessage(const Message& message) {
  p_stopPlaybackWithCode(kStopNetworkError, message);
}

void MXCoreSoftwarePlayer::p_onNetworkErrorWithMessage(const Message& message) {
  p_stopPlaybackWithCode(kStopNetworkError, message);
}

void MXCoreSoftwarePlayer::p_onNetworkTimeoutWithMessage(const Message& message) {
  p_stopPlaybackWithCode(kStopNetworkError, message);
}

void MXCoreSoftwarePlayer::p_onSeekErrorWithMessage(const Message& message) {
  p_stopPlaybackWithCode(kStopSeekError, message);
}

void MXCoreSoftwarePlayer::p_onMidAdPrepareErrorWithMessage(const Message& message) {
  p_stopPlaybackWithCode(kStopMidAdError, message);
}

void MXCoreSoftwarePlayer::p_onMidAdDataErrorWithMessage(const Message& message) {
  p_stopPlaybackWithCode(kStopMidAdError, message);
}

// The common way out for the handlers above, the regular end of a play included. The details are a
// list whose order counts: id, param1, param2. The message's string is not among them.
void MXCoreSoftwarePlayer::p_stopPlaybackWithCode(uint64_t code, const Message& message) {
  send(&Delegate::schemePlayerStopWithErrorCode, code,
       QVariantList{message.id, message.param1, message.param2});
}
