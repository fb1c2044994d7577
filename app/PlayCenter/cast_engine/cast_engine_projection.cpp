// Starting a cast, the viewer's commands, and finding the last cast again.

#include <QUrlQuery>

#include <cmath>
#include <future>

#include "app/PlayCenter/cast_engine/cast_engine.h"
#include "app/PlayCenter/cast_engine/cast_metadata.h"
#include "app/PlayCenter/cast_support/cast_defaults.h"
#include "app/PlayCenter/cast_support/vantor_manager.h"
#include "app/PlayCenter/cast_support/wireless_utility.h"
#include "common/osal/truncated.h"
#include "sdk/values/safe_value.h"

namespace {

// quit() blocks the caller no longer than this; when the time is up it returns whether or not the
// queued stop has gone out.
constexpr std::chrono::seconds kPatienceAtQuit{2};

// The product is cut, not the seconds: 1.5 becomes 1500, where cutting first would give 1000.
int64_t millisecondsOf(double seconds) { return Truncated(seconds * 1000); }

}  // namespace

// True means that the request has been sent or waits for its turn; a refusal by the renderer comes
// later, through startRejected(). On false the address and the video info are already stored, so
// retryPlay() can use them.
bool MXCoreMultiScreevIzudirInternal::startPlayWithURL(const QString& url,
                                                       const QVariantMap& deviceInfo,
                                                       const QVariantMap& videoInfo, double start,
                                                       double length) {
  // This comes first because it may take leave of the former renderer, and for that curPlayingUrl
  // and mCast must still describe the former cast. startProjection() overwrites both.
  choose(deviceInfo);
  saveVideoInfo(videoInfo);
  projPage = textOf(deviceInfo["page"]);
  lastOriUrl = url;
  if (startProjection({.position = start, .total = length})) return true;
  sendError(MXCoreWirelessPlayerDelegate::kNotStarted);
  return false;
}

void MXCoreMultiScreevIzudirInternal::retryPlay() {
  const QString server = fileServerAddress();  // another than before, after a change of network
  if (!server.isEmpty() && isFromHere(lastOriUrl))
    lastOriUrl = server + "/" + lastOriUrl.section('/', 3);
  // The position and length come from the cast that failed, so the film goes on where it was last
  // known to be.
  if (startProjection({.position = mCast.position, .total = mCast.total, .isRetryProj = true})) {
    return;
  }
  startSearchDevice();  // the renderer may be back without having said so
  postEvent({{"opType", "showToast"}, {"toast", "请检查电视端网络是否出现异常"}});
}

// The same DLNA renderer stays chosen and keeps playing for now. Another one, or a device of
// another type, makes the present one leave first. For a device that is not DLNA nothing is
// chosen, and startProjection() then returns false.
void MXCoreMultiScreevIzudirInternal::choose(const QVariantMap& deviceInfo) {
  const bool isDlna = deviceInfo["type"] == "dlna";
  const QString uuid = MVHD_asString(deviceInfo["uuid"]);
  if (playingDevice && (!isDlna || playingDevice->uuid != uuid)) leaveRenderer();
  if (!isDlna || playingDevice) return;
  // This holds only what the caller knew. startProjection() replaces it with the full entry from
  // the device list.
  playingDevice = MXCoreMultiScreenDevice::createDevice(
      {.type = ClientObject::kDlna, .name = textOf(deviceInfo["name"]), .uuid = uuid});
}

// The exchange lets the renderer be told once: a second call finds the flag cleared and only
// forgets the device.
void MXCoreMultiScreevIzudirInternal::leaveRenderer() {
  if (std::exchange(mMayRendererPlay, false)) {
    // Until it has taken the address, it tells of the one before.
    const QString url = mCast.isGetSetAVUrlResult ? curPlayingUrl : QString();
    // The uuid and the address are copied into the job, since playingDevice is reset before the
    // job need have run.
    multiscreen_queue.async(
        [this, url, uuid = playingDevice->uuid] { player->leaveClient(uuid, url); });
  }
  playingDevice.reset();
}

// Nothing that a renderer says about the cast counts from now on, and it gets no more of a file.
void MXCoreMultiScreevIzudirInternal::endCast() {
  // A job that has kept the earlier number sees the difference and gives up, as in
  // checkAndSyncProjInfo().
  ++mProjection;
  // A start that still waits is dropped, but the holder stays: a request under way keeps blocking
  // its renderer, so the next cast lines up behind it.
  mTurn.next = nullptr;
  positionTimer.stop();
  player->offerHttpFile({});
  mCast = {};
}

// Casts lastOriUrl to the chosen renderer. False when that is away, but the cast before has ended
// all the same, and a retry will find what it needs.
bool MXCoreMultiScreevIzudirInternal::startProjection(const Cast& next) {
  // `next` must not be a reference to mCast, which is emptied here. retryPlay() passes a temporary
  // that has already copied the position and length.
  endCast();
  mCast = next;
  auto* renderer = playingDevice ? getMultiScreenDevByUuid(playingDevice->uuid) : nullptr;
  // mCast already holds the wanted position and length at this point, and that is where a retry
  // takes them from.
  if (!renderer || lastOriUrl.isNull()) return false;

  curPlayerType = 1;
  curPlayingUrl = lastOriUrl;
  // Without a query, as in the address of a local file, the tag would name another file.
  if (switches().isAddURLTag() && lastOriUrl.contains('?')) {
    // The number rises with each tagged cast, so the same film cast twice gets two addresses: with
    // the count at 3 this one ends in tpseq=3 and the next in tpseq=4.
    curPlayingUrl += castUrlTag(*renderer, appVersion, tpUrlCount++);
  }
  // Copied after the tagging, so that the encoded manufacturer which castUrlTag() may have filled
  // in comes along.
  playingDevice = *renderer;
  // lastProjUuid still names the renderer of the cast before; further down it is overwritten with
  // this one.
  mCast.mayTellOldPosition = isUserEverProjectVideo && renderer->uuid == lastProjUuid;
  // A retry, or a cast to another renderer, doesn't wait for an answer that is still owed. A plain
  // new cast to the same renderer keeps the turn and so the order of its requests.
  if (mCast.isRetryProj || renderer->uuid != mTurn.uuid) mTurn = {};
  // Milliseconds, while mCast.position is in seconds: 42 becomes 42000.
  mCast.startPlayPosition = mCast.position * 1000;
  mCast.state = kPreparing;
  if (delegateAnswers(Message::Preparing)) delegate->wirelessPlayerPreparing(this);

  isEverGetPlayingState = false;
  currentZTDeviceInfo = playingDevice->toZTDictionary();
  // The exchange reports the retry once and clears the mark, so later readers of mCast see an
  // ordinary cast.
  notifyProjReqStart(std::exchange(mCast.isRetryProj, false));
  lastProjVid = presentText(textOf(videoInfoDic.value("video_id")));
  lastProjUuid = playingDevice->uuid;

  // Some renderers take a new address while they play, and play the old one on.
  const auto begin = [this, mayPlay = mMayRendererPlay] {
    mayPlay ? sendStopAndStart() : sendStart();
  };
  if (mTurn.holder == 0) {
    begin();
  } else {
    // There is one waiting place, and a later cast overwrites it. When a, b and c come quickly, b
    // is replaced by c while a is being answered.
    mTurn.next = begin;
  }
  return true;
}

// The start follows whether the stop succeeds or fails, so a renderer that refuses to stop still
// gets the new address. The generic lambda fits both callbacks, the one without arguments and the
// one with an error code.
void MXCoreMultiScreevIzudirInternal::sendStopAndStart() {
  const QString uuid = playingDevice->uuid;
  const auto goOn = [this](auto...) { sendStart(); };
  player->stop(holdingTurn<>(uuid, goOn), holdingTurn<int>(uuid, goOn));
}

void MXCoreMultiScreevIzudirInternal::sendStart() {
  const MXCoreMultiScreenDevice renderer = *playingDevice;
  // Set on sending and not on acceptance: if the viewer leaves while the request is under way, the
  // renderer may still begin to play and has to be told.
  mMayRendererPlay = true;
  // The file must be on offer before the address goes out, because the renderer may fetch it
  // before it answers.
  player->offerHttpFile(curPlayingUrl);
  player->startWithClient(
      renderer, curPlayingUrl,
      castMetadata(renderer, curPlayingUrl, textOf(videoInfoDic.value("video_title")), videoInfoDic,
                   appVersion),
      millisecondsOf(mCast.position), millisecondsOf(mCast.total),
      holdingTurn<>(renderer.uuid, [this] { startAccepted(); }),
      holdingTurn<int>(renderer.uuid, [this](int code) { startRejected(code); }));
  mCast.lastGetStateTime = now();
  mCast.projAliveTime = std::chrono::seconds(switches().projAliveTimeout());
}

void MXCoreMultiScreevIzudirInternal::startAccepted() {
  // From here play() is no longer ignored, and leaveRenderer() may pass curPlayingUrl along.
  mCast.isGetSetAVUrlResult = true;
  isNeedNotifyPlayingSuc = isNeedNotifySuccPlay = isNeedNotifyTPPlaySuc = true;
  isEverGetPlayingState = false;
  beginPlayEvent();
  notifyProjReqResult(0);
  saveLastDlnaProjInfo(playingDevice->uuid, lastProjVid, playingDevice->isRCSDev());
  tryNotifyProjSuccTimeout();
}

// A refusal is an answer too, so the flag is set as in startAccepted(). The file is withdrawn, but
// mCast keeps its position for a retry.
void MXCoreMultiScreevIzudirInternal::startRejected(int code) {
  mCast.isGetSetAVUrlResult = true;
  player->offerHttpFile({});
  sendError(MXCoreWirelessPlayerDelegate::kNotStarted);
  notifyProjReqResult(code);
}

void MXCoreMultiScreevIzudirInternal::beginPlayEvent() {
  // An acceptance that arrives after the cast has stopped doesn't bring it back.
  if (mCast.state == kStopped) return;
  mCast.airPlaying = true;
  mCast.state = kPlaying;
  player->setStateListener(this);
  isUserEverProjectVideo = true;
  p_startTimer();
  if (delegateAnswers(Message::BeginPlay)) delegate->wirelessPlayerContinuePlay(this);
  if (delegateAnswers(Message::BeginPlay)) delegate->wirelessPlayerBeginPlay(this);
}

void MXCoreMultiScreevIzudirInternal::sendError(MXCoreWirelessPlayerDelegate::ErrorCode code) {
  mCast.airPlaying = false;
  if (delegateAnswers(Message::Error)) delegate->wirelessPlayerError(this, code);
}

void MXCoreMultiScreevIzudirInternal::play() {
  // Before the renderer has answered to the address, a play command could set the former film
  // going.
  if (mCast.state == kPlaying || !mCast.isGetSetAVUrlResult) return;
  mCast.airPlaying = true;
  // The state changes at once and doesn't wait for the renderer, so the same command given twice
  // is sent once.
  mCast.state = kPlaying;
  player->play(asking<>(mCast.command, [] {}), nullptr);
}

void MXCoreMultiScreevIzudirInternal::pause() {
  if (mCast.state == kPaused || mCast.state == kStopped) return;
  mCast.airPlaying = true;
  mCast.state = kPaused;
  player->pause(asking<>(mCast.command, [] {}), nullptr);
}

void MXCoreMultiScreevIzudirInternal::seekTo(double seconds) {
  if (mCast.state == kStopped || mCast.state == kPreparing) return;
  // The viewer's own seek takes the place of the start position, which must not be sought again
  // afterwards.
  mCast.isStartSeekInDoubt = false;
  mCast.airPlaying = true;
  // The delegate hears this before the command is sent; it means that the seek was asked for, not
  // that the renderer has moved.
  if (delegateAnswers(Message::SeekDone)) delegate->wirelessPlayerSeekDone(this);
  player->seekTo(millisecondsOf(seconds), nullptr, nullptr);
}

void MXCoreMultiScreevIzudirInternal::changeVolume(double fraction) {
  // Rounding comes before the cut: 0.35f is slightly less than 0.35, and 34.999999 would otherwise
  // become 34.
  player->setVolumeTo(Truncated(std::round(fraction * 100)), nullptr, nullptr);
}

// Nothing is sent: the renderer plays on and only the delegate is let go. stopEx(true) is the one
// that stops the renderer.
void MXCoreMultiScreevIzudirInternal::stop() {
  if (mCast.state != kStopped) delegate = nullptr;
}

void MXCoreMultiScreevIzudirInternal::stopEx(bool stopRenderer) {
  if (!stopRenderer) return stop();
  // Read before deInit() clears both. While mMayRendererPlay is true a playingDevice is set, since
  // the two are cleared together.
  const QString uuid = mMayRendererPlay ? playingDevice->uuid : QString();
  deInit();
  if (uuid.isNull()) return;
  const auto nothing = [](auto...) {};  // but the next cast to this renderer waits for it
  player->stop(holdingTurn<>(uuid, nothing), holdingTurn<int>(uuid, nothing));
}

// It would play on until its buffer is empty. A film from elsewhere goes on.
void MXCoreMultiScreevIzudirInternal::quit() {
  if (!mMayRendererPlay || !isFromHere(curPlayingUrl)) return;
  // This has to precede deInit(), which clears the flag and the device, after which there would be
  // nobody to tell.
  leaveRenderer();
  deInit();
  // Shared with the job, because the wait may give up first; a promise on this stack would then be
  // gone when the job sets it.
  const auto left = std::make_shared<std::promise<void>>();
  multiscreen_queue.async([left] { left->set_value(); });
  left->get_future().wait_for(kPatienceAtQuit);
}

// Forgets the cast without a word to the renderer, so a caller that wants it stopped must copy the
// uuid first. Unlike endCast() it also gives up the turn.
void MXCoreMultiScreevIzudirInternal::deInit() {
  endCast();
  mTurn = {};
  mMayRendererPlay = false;
  playingDevice.reset();
  delegate = nullptr;
}

void MXCoreMultiScreevIzudirInternal::saveLastDlnaProjInfo(const QString& uuid,
                                                           const QString& mirvoVid, bool isRcs) {
  // With either value null, the record of the cast before stays as it is.
  if (uuid.isNull() || mirvoVid.isNull()) return;
  lastProjInfo = {{"tvdev_uuid", uuid}, {"video_id", mirvoVid}, {"rcs", isRcs}};
  lastProjUuid = uuid;
  lastProjVid = mirvoVid;
  cast_defaults::write(cast_defaults::kLastProjInfo, lastProjInfo);
}

// Takes up a cast that the last renderer is still playing or has paused. The steps are chained:
// first the transport state, then the address, then the comparison in checkProjingUrl().
void MXCoreMultiScreevIzudirInternal::checkAndSyncProjInfo(const QString& uuid) {
  if (lastProjUuid.isNull() || lastProjUuid != uuid) return;
  const auto stateAnswered = onMain<QString>([this, uuid](const QString& transportState) {
    if (transportState != "PLAYING" && transportState != "PAUSED_PLAYBACK") return;
    // If the address can't be read, a null one is passed on, and checkProjingUrl() then makes do
    // with the renderer being the last one used.
    player->getCurrentURI(
        onMain<QString>([this, uuid](const QString& uri) { checkProjingUrl(uri, uuid); }),
        onMain<int>([this, uuid](int) { checkProjingUrl({}, uuid); }));
  });
  // The cast's number is taken here, when the job is posted, and compared when it runs.
  multiscreen_queue.async([this, uuid, stateAnswered, asked = mProjection.load()] {
    if (asked != mProjection) return;  // or the new cast's commands would go to this renderer
    player->setCurrentClient(uuid);
    player->getTransportState(stateAnswered, nullptr);
  });
}

void MXCoreMultiScreevIzudirInternal::checkProjingUrl(const QString& uri, const QString& uuid) {
  if (lastProjVid.isNull() || !getMultiScreenDevByUuid(uuid)) return;
  // A renderer may come back with the video before a cast that it has missed.
  if (playingDevice && mCast.state == kStopped) return;
  if (!uri.isNull()) {
    // The id is compared decoded: vid=a%2Fb matches a stored a/b. An address without a vid is
    // taken for somebody else's film.
    const QUrlQuery query{QUrl(uri)};
    if (!query.hasQueryItem("vid")) return;
    if (query.queryItemValue("vid", QUrl::FullyDecoded) != lastProjVid) return;
  }
  // The renderer counts as heard from just now, so polling begins without an old silence on the
  // clock.
  isEverGetPlayingState = true;
  mCast.lastGetStateTime = now();
  p_startTimer();
}
