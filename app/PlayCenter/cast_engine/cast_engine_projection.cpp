// Starting a cast, the viewer's commands, and finding the last cast again.

#include <QUrlQuery>

#include <cmath>

#include "app/PlayCenter/cast_engine/cast_engine.h"
#include "app/PlayCenter/cast_engine/cast_metadata.h"
#include "app/PlayCenter/cast_support/cast_defaults.h"
#include "app/PlayCenter/cast_support/vantor_manager.h"
#include "common/osal/truncated.h"
#include "sdk/values/safe_value.h"

namespace {

int64_t millisecondsOf(double seconds) { return Truncated(seconds * 1000); }

}  // namespace

bool MXCoreMultiScreevIzudirInternal::startPlayWithURL(const QString& url,
                                                       const QVariantMap& deviceInfo,
                                                       const QVariantMap& videoInfo, double start,
                                                       double length) {
  lastOriUrl = QString();  // after a refusal, a retry must not cast the video before
  if (url.isNull() || !deviceInfo.contains("type")) return false;
  const bool isDlna = deviceInfo["type"] == "dlna";
  mWantedUuid = MVHD_asString(deviceInfo["uuid"]);
  const auto* renderer = isDlna ? getMultiScreenDevByUuid(mWantedUuid) : nullptr;
  saveVideoInfo(videoInfo);
  projPage = textOf(deviceInfo["page"]);
  total = length;
  position = start;
  if (!renderer) {
    if (isDlna) lastOriUrl = url;  // a retry casts it once the renderer is back
    playingDevice.reset();
    sendError(MXCoreWirelessPlayerDelegate::kNotStarted);
    return false;
  }
  curPlayerType = 1;
  playingDevice = *renderer;
  isRetryProj = false;
  startProjection(url, textOf(videoInfo["title"]), start);
  return true;
}

void MXCoreMultiScreevIzudirInternal::retryPlay() {
  if (lastOriUrl.isNull()) return;
  const auto* renderer = getMultiScreenDevByUuid(mWantedUuid);
  if (!renderer) {
    playingDevice.reset();
    startSearchDevice();  // it may be back without having said so
    return postEvent({{"opType", "showToast"}, {"toast", "请检查电视端网络是否出现异常"}});
  }
  playingDevice = *renderer;
  isRetryProj = true;
  startProjection(lastOriUrl, textOf(videoInfoDic.value("video_title")), position);
}

void MXCoreMultiScreevIzudirInternal::startProjection(const QString& url, const QString& title,
                                                      double start) {
  // Nothing that the renderer says about the projection before counts for this one.
  ++mProjection;
  positionTimer.stop();
  mStoppedCount = 0;
  mPositionQuestion = mStateQuestion = {};
  mIsStartSeekInDoubt = false;

  MXCoreMultiScreenDevice renderer = *playingDevice;
  mMayTellOldPosition = !isRetryProj && isUserEverProjectVideo && renderer.uuid == lastProjUuid;
  mOldPosition.reset();
  const bool isBusy = mMayTellOldPosition && state != kStopped;
  if (isRetryProj || renderer.uuid != mTurn.uuid) mTurn = {};
  startPlayPosition = start * 1000;
  state = kPreparing;
  isGetSetAVUrlResult = false;
  if (delegateAnswers(Message::Preparing)) delegate->wirelessPlayerPreparing(this);

  curPlayingUrl = lastOriUrl = url;
  if (switches().isAddURLTag()) curPlayingUrl += castUrlTag(renderer, appVersion, tpUrlCount++);
  isEverGetPlayingState = false;
  currentZTDeviceInfo = renderer.toZTDictionary();
  notifyProjReqStart(std::exchange(isRetryProj, false));
  lastProjVid = presentText(textOf(videoInfoDic.value("video_id")));
  lastProjUuid = renderer.uuid;

  if (mTurn.holder != 0) {
    mTurn.next = [=, this] { sendStopAndStart(renderer, title, start); };
  } else if (isBusy) {
    sendStopAndStart(renderer, title, start);
  } else {
    sendStart(renderer, title, start);
  }
}

// Some renderers take a new address while they play, and play the old one on.
void MXCoreMultiScreevIzudirInternal::sendStopAndStart(const MXCoreMultiScreenDevice& renderer,
                                                       const QString& title, double start) {
  const auto goOn = [=, this](auto...) { sendStart(renderer, title, start); };
  player->stop(holdingTurn<>(renderer.uuid, goOn), holdingTurn<int>(renderer.uuid, goOn));
}

void MXCoreMultiScreevIzudirInternal::sendStart(const MXCoreMultiScreenDevice& renderer,
                                                const QString& title, double start) {
  if (state == kStopped) return;  // the viewer has left meanwhile
  player->startWithClient(
      renderer, curPlayingUrl,
      castMetadata(renderer, curPlayingUrl, title, videoInfoDic, appVersion), millisecondsOf(start),
      millisecondsOf(total),
      holdingTurn<>(renderer.uuid, [this, renderer] { startAccepted(renderer); }),
      holdingTurn<int>(renderer.uuid, [this](int code) { startRejected(code); }));
  lastGetStateTime = now();
  projAliveTime = std::chrono::seconds(switches().projAliveTimeout());
}

void MXCoreMultiScreevIzudirInternal::startAccepted(const MXCoreMultiScreenDevice& renderer) {
  isGetSetAVUrlResult = true;
  isNeedNotifyPlayingSuc = isNeedNotifySuccPlay = isNeedNotifyTPPlaySuc = true;
  isEverGetPlayingState = false;
  beginPlayEvent();
  notifyProjReqResult(0);
  saveLastDlnaProjInfo(renderer.uuid, lastProjVid, renderer.isRCSDev());
  tryNotifyProjSuccTimeout();
}

void MXCoreMultiScreevIzudirInternal::startRejected(int code) {
  isGetSetAVUrlResult = true;
  sendError(MXCoreWirelessPlayerDelegate::kNotStarted);
  notifyProjReqResult(code);
}

void MXCoreMultiScreevIzudirInternal::beginPlayEvent() {
  if (state == kStopped) return;
  airPlaying = true;
  state = kPlaying;
  player->setStateListener(this);
  isUserEverProjectVideo = true;
  p_startTimer();
  if (delegateAnswers(Message::BeginPlay)) delegate->wirelessPlayerContinuePlay(this);
  if (delegateAnswers(Message::BeginPlay)) delegate->wirelessPlayerBeginPlay(this);
}

void MXCoreMultiScreevIzudirInternal::sendError(MXCoreWirelessPlayerDelegate::ErrorCode code) {
  if (delegateAnswers(Message::Error)) delegate->wirelessPlayerError(this, code);
}

void MXCoreMultiScreevIzudirInternal::play() {
  if (state == kPlaying || !isGetSetAVUrlResult) return;
  airPlaying = true;
  state = kPlaying;
  player->play(nullptr, nullptr);
}

void MXCoreMultiScreevIzudirInternal::pause() {
  if (state == kPaused) return;
  airPlaying = true;
  state = kPaused;
  player->pause(nullptr, nullptr);
}

void MXCoreMultiScreevIzudirInternal::seekTo(double seconds) {
  if (state == kStopped || state == kPreparing) return;
  mIsStartSeekInDoubt = false;
  airPlaying = true;
  if (delegateAnswers(Message::SeekDone)) delegate->wirelessPlayerSeekDone(this);
  player->seekTo(millisecondsOf(seconds), nullptr, nullptr);
}

void MXCoreMultiScreevIzudirInternal::changeVolume(double fraction) {
  player->setVolumeTo(Truncated(std::round(fraction * 100)), nullptr, nullptr);
}

void MXCoreMultiScreevIzudirInternal::stop() {
  if (state != kStopped) delegate = nullptr;
}

void MXCoreMultiScreevIzudirInternal::stopEx(bool stopRenderer) {
  if (!stopRenderer) return stop();
  if (state == kStopped) return;
  deInit();
  player->stop(nullptr, nullptr);
}

void MXCoreMultiScreevIzudirInternal::deInit() {
  positionTimer.stop();
  playingDevice.reset();
  mTurn = {};
  airPlaying = false;
  state = kStopped;
  position = total = startPlayPosition = 0;
  delegate = nullptr;
}

void MXCoreMultiScreevIzudirInternal::saveLastDlnaProjInfo(const QString& uuid,
                                                           const QString& mirvoVid, bool isRcs) {
  if (uuid.isNull() || mirvoVid.isNull()) return;
  lastProjInfo = {{"tvdev_uuid", uuid}, {"video_id", mirvoVid}, {"rcs", isRcs}};
  lastProjUuid = uuid;
  lastProjVid = mirvoVid;
  cast_defaults::write(cast_defaults::kLastProjInfo, lastProjInfo);
}

void MXCoreMultiScreevIzudirInternal::checkAndSyncProjInfo(const QString& uuid) {
  if (lastProjUuid.isNull() || lastProjUuid != uuid) return;
  const auto stateAnswered = onMain<QString>([this, uuid](const QString& transportState) {
    if (transportState != "PLAYING" && transportState != "PAUSED_PLAYBACK") return;
    player->getCurrentURI(
        onMain<QString>([this, uuid](const QString& uri) { checkProjingUrl(uri, uuid); }),
        onMain<int>([this, uuid](int) { checkProjingUrl({}, uuid); }));
  });
  multiscreen_queue.async([this, uuid, stateAnswered, asked = mProjection.load()] {
    if (asked != mProjection) return;  // or the new cast's commands would go to this renderer
    player->setCurrentClient(uuid);
    player->getTransportState(stateAnswered, nullptr);
  });
}

void MXCoreMultiScreevIzudirInternal::checkProjingUrl(const QString& uri, const QString& uuid) {
  if (lastProjVid.isNull() || !getMultiScreenDevByUuid(uuid)) return;
  if (!uri.isNull()) {
    const QUrlQuery query{QUrl(uri)};
    if (!query.hasQueryItem("vid")) return;
    if (query.queryItemValue("vid", QUrl::FullyDecoded) != lastProjVid) return;
  }
  isEverGetPlayingState = true;
  lastGetStateTime = now();
  p_startTimer();
}
