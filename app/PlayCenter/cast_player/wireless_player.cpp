/*
 * Joins the player's side to the casting engine. Starting or rejoining a cast makes this object
 * the engine's delegate; the engine's events then come back here, are passed to wirelessDelegate
 * if it answers them, and in some cases switch the overlay's mode. The overlay's buttons return
 * through the same object to stop or retry. mPlayer is never set to null: once the engine is given
 * up it points to the inert base, so calls need no check.
 */
#include "app/PlayCenter/cast_player/wireless_player.h"

#include "app/PlayCenter/cast_engine/cast_engine.h"
#include "app/PlayCenter/cast_support/type_check.h"
#include "app/PlayCenter/cast_support/wireless_utility.h"

// This instance is never deleted, so the destructor runs only for instances made elsewhere.
MXCoreWirelessPlayer* MXCoreWirelessPlayer::shardeInstance() {
  static auto* facade = new MXCoreWirelessPlayer;
  return facade;
}

MXCoreBaseWirelessPlayer* MXCoreWirelessPlayer::InternalPlayerClass() {
  return MXCoreMultiScreevIzudirInternal::shardeInstance();
}

MXCoreWirelessPlayer::~MXCoreWirelessPlayer() {
  destroPlayerView();
  destroPlayer();
}

// The block, if there is one, is called exactly once and last, when the overlay is already in
// place. Without an engine it gets false and no overlay is made.
void MXCoreWirelessPlayer::playWithUrl(const QString& url, const QVariantMap& deviceInfo,
                                       const QVariantMap& videoInfo, double start, double end,
                                       const SuccessBlock& successBlock) {
  bool isSent = false;
  if (hasEngine()) {
    const int64_t quality = MVHD_asLongLong(videoInfo["quality"]);
    // The delegate is set before the start so that events sent during it already arrive here.
    mPlayer->delegate = this;
    mPlayer->isLivePlaying = mIsLivePlaying;
    mPlayer->saveProjReqInfo(TVHTypeCheck::valueForString(videoInfo["reason"]), quality);
    isSent = mPlayer->startPlayWithURL(url, deviceInfo, videoInfo, start, end);

    createPlayerViewWithDeviceName(textOf(deviceInfo["name"]), mPlayer->playerType());
    mPlayerView->setCurVideoQuality(quality);
    mPlayerView->setCurPageName(TVHTypeCheck::valueForString(deviceInfo["page"]),
                                TVHTypeCheck::valueForString(videoInfo["videoId"]));
    // A refused start still leaves the overlay up, from which the viewer can stop or retry.
    if (!isSent) showMode(MXCoreWirelessPlayerView::kFailed);
  }
  if (successBlock) successBlock(isSent);
}

// Nothing is sent to the renderer and no missed event is replayed. If the overlay has gone, only
// the events resume.
void MXCoreWirelessPlayer::rejoin() {
  mPlayer->delegate = this;
  showMode(MXCoreWirelessPlayerView::kCasting);
}

void MXCoreWirelessPlayer::notifyShowDeviceListEvent() const {
  MXCoreWirelessUtility::notifyCustomEvent(
      "tp_show_list", {{"dev_cnt", QString::number(mPlayer->getDlnaDevCount())}});
}

// A name such as "TV(DLNA)" is shown as "TV". An existing overlay is reused, which keeps the
// parent and size its host gave it; one that died with its host reads as null here and is made
// anew.
void MXCoreWirelessPlayer::createPlayerViewWithDeviceName(QString name, int64_t playerType) {
  name.remove("(DLNA)");
  if (mPlayerView) {
    mPlayerView->setCurPlayerType(playerType);
  } else {
    mPlayerView = new MXCoreWirelessPlayerView(name, playerType);
    mPlayerView->delegate = this;
  }
  mPlayerView->setDeviceName(name);
}

void MXCoreWirelessPlayer::destroPlayerView() {
  kit::syncOnMain([this] {
    if (!mPlayerView) return;
    // The delegate is cleared first, so that the overlay cannot call back while it is being taken
    // down.
    mPlayerView->delegate = nullptr;
    mPlayerView->hide();
    mPlayerView->deleteLater();  // its button's click may have led here
    // Deletion is deferred, so the pointer is cleared by hand: a cast begun before then must make
    // a new overlay, not reuse the dying one.
    mPlayerView = nullptr;
  });
}

// Clearing the delegate before stopEx() keeps the events of that stop from coming back here. After
// the swap hasEngine() is false, and playWithUrl() reports failure.
void MXCoreWirelessPlayer::destroPlayer() {
  mPlayer->delegate = nullptr;
  mPlayer->stopEx(false);
  mPlayer = MXCoreBaseWirelessPlayer::shardeInstance();
}

void MXCoreWirelessPlayer::showMode(MXCoreWirelessPlayerView::Mode mode) {
  if (mPlayerView) mPlayerView->changeViewMode(mode);
}

// An event that the delegate does not answer leaves the overlay unchanged too. The delegate may
// remove the overlay during its call; showMode() then does nothing.
void MXCoreWirelessPlayer::wirelessPlayerPreparing(Engine) {
  if (!isAnswered(Event::PreparePlay)) return;
  wirelessDelegate->schemeWirelessPlayerPreparePlay(this);
  showMode(MXCoreWirelessPlayerView::kConnecting);
}

void MXCoreWirelessPlayer::wirelessPlayerBeginPlay(Engine) {
  if (!isAnswered(Event::StartPlay)) return;
  wirelessDelegate->schemeWirelessPlayerStartPlay(this);
  // This extra event has its own check: a delegate that answers StartPlay but not Extend does not
  // get it.
  wirelessPlayerExtend({{"opType", "beginAirplay"}});
  showMode(MXCoreWirelessPlayerView::kCasting);
}

// From here to the device update the events are only relayed; the overlay keeps its mode, even
// when play ends.
void MXCoreWirelessPlayer::wirelessPlayerEndPlay(Engine) {
  if (isAnswered(Event::EndPlay)) wirelessDelegate->schemeWirelessPlayerEndPlay(this);
}

void MXCoreWirelessPlayer::wirelessPlayerPausePlay(Engine) {
  if (isAnswered(Event::PausePlay)) wirelessDelegate->schemeWirelessPlayerPausePlay(this);
}

void MXCoreWirelessPlayer::wirelessPlayerContinuePlay(Engine) {
  if (isAnswered(Event::ContinuePlay)) wirelessDelegate->schemeWirelessPlayerContinuePlay(this);
}

void MXCoreWirelessPlayer::wirelessPlayerUpdatePosition(Engine, double seconds) {
  if (!isAnswered(Event::UpdateVideoCurrentTime)) return;
  wirelessDelegate->schemeWirelessPlayerUpdateVideoCurrentTime(this, seconds);
}

void MXCoreWirelessPlayer::wirelessPlayerSeekDone(Engine) {
  if (isAnswered(Event::SeekDone)) wirelessDelegate->schemeWirelessPlayerSeekDone(this);
}

void MXCoreWirelessPlayer::wirelessPlayerUpdateDevices(Engine) {
  if (isAnswered(Event::DeviceUpdate)) wirelessDelegate->schemeWirelessPlayerDeviceUpdate(this);
}

// Event::Stop serves only as the condition here; no stop event is sent, and the error code is not
// passed on.
void MXCoreWirelessPlayer::wirelessPlayerError(Engine, int64_t) {
  if (isAnswered(Event::Stop)) showMode(MXCoreWirelessPlayerView::kFailed);
}

void MXCoreWirelessPlayer::wirelessPlayerExtend(const QVariantMap& info) {
  if (isAnswered(Event::Extend)) wirelessDelegate->schemeWirelessPlayerExtend(this, info);
}

// The delegate is told while the overlay still exists, so view() still works during its call. The
// overlay goes last, whether or not the delegate answers.
void MXCoreWirelessPlayer::wirelessStopPlay() {
  mPlayer->stopEx(true);
  if (isAnswered(Event::Stop))
    wirelessDelegate->schemeWirelessPlayerStop(this, kStoppedByViewer, {});
  destroPlayerView();
}
