// Handing the video to the casting player, and taking it back.

#include <QEvent>

#include "player/playercore/avplayer/av_player.h"
#include "player/playercore/contracts/casting_player.h"
#include "player/playercore/facade/event_relay.h"
#include "player/playercore/queueplayer/queue_player.h"
#include "player/playercore/support/dictionary.h"
#include "player/playercore/support/host.h"
#include "player/playercore/views/core_player_view.h"

namespace {

// Keeps a widget as large as its parent, for as long as that is its parent.
class FillsParent : public QObject {
 public:
  // The filter is a child of the widget and goes when the widget does. The size is set once at the
  // start because the filter acts only on later resizes.
  static void apply(QWidget* widget) {
    widget->setGeometry(widget->parentWidget()->rect());
    widget->parentWidget()->installEventFilter(new FillsParent(widget));
  }

 private:
  explicit FillsParent(QWidget* widget) : QObject(widget), mWidget(widget) {}

  bool eventFilter(QObject* watched, QEvent* event) override {
    if (event->type() != QEvent::Resize) return false;
    if (watched == mWidget->parent()) {
      mWidget->setGeometry(mWidget->parentWidget()->rect());
    } else {
      // The widget has moved to another parent, so this filter has no more work. It is deleted
      // later, not at once, because it is still handling an event.
      deleteLater();
    }
    return false;
  }

  QWidget* const mWidget;
};

// Devices play the ordinary qualities only.
MXCoreURLItems slicesToCast(const MXCorePlayerItem& item, uint64_t quality) {
  MXCoreURLItems slices =
      item.videoURLsWithQuality(quality < kQualityDolby ? quality : kQualityHd3);
  if (slices.isEmpty() && quality >= kQualityDolby) slices = item.videoURLsWithQuality(kQualityHd2);
  return slices.isEmpty() ? item.topVideoURLsWithQuality(quality) : slices;
}

}  // namespace

MXCoreCastingPlayer* MXCorePlayer::createAirPlayer() {
  const auto host = PlayerHost::current();
  if (!mAirplayPlayer && host->makeCastingPlayer) mAirplayPlayer = host->makeCastingPlayer();
  if (!mAirplayPlayer) return nullptr;
  // Set on every call, not just when the player is made: takeBackFromCasting and destoryAirplay
  // clear the delegate but keep the player for the next cast.
  mAirplayPlayer->wirelessDelegate = mRelay.get();
  mAirplayPlayer->setIsLivePlaying(mIsLivePlaying);
  return mAirplayPlayer.get();
}

// The stream that is cast lacks the slices of the credits.
std::optional<MXCorePlayer::CastSpan> MXCorePlayer::castSpan() {
  // Needs an item; both callers make sure of it. With a duration of 100, a head of 10 and a tail
  // of 5 the cast lasts 85. At position 50 it starts at 40, because its stream begins after the
  // head; at position 4 it starts at 0. An empty result means that no cast is started.
  const double head = mPlayerItem->headVideoTime;
  const double tail = mPlayerItem->tailVideoTime;
  const double end = duration() - head - tail;
  if (mCurrentTime <= head) return CastSpan{0, end};
  if (mCurrentTime <= end - tail) return CastSpan{mCurrentTime - head, end};
  if (tail > 0) return {};
  return CastSpan{mCurrentTime, end};
}

void MXCorePlayer::startAirPlayOnDevice(const QVariant& device) {
  const QVariantMap request = device.toMap();
  MXCoreURLItems slices;
  if (mPlayerItem) {
    slices = mxc_boolForKey(request, "qualitychanging")
                 ? mPlayerItem->videoURLsWithQuality(mQuality)
                 : mPlayerItem->topVideoURLsWithQuality(mQuality);
  }
  // This route can cast only an m3u8 address. Having no item ends here as well, which is what
  // allows castSpan to be called below.
  if (slices.isEmpty() || slices.first()->m3u8URL.isEmpty()) {
    return mRelay->stop(kStopCastFailed, {});
  }
  mCurrentDevice = MVHD_asString(isText(device) ? device : request.value("device"));
  mUserAirplayDeviceInfo = false;
  MXCoreCastingPlayer* const player = createAirPlayer();
  const auto span = castSpan();
  if (!player || !span) return;
  player->playWithUrlOnDevice(slices.first()->m3u8URL, mCurrentDevice, span->start, span->end,
                              castCompletion(false));
}

void MXCorePlayer::startAirPlayOnDeviceInfo(const QVariantMap& deviceInfo) {
  mCurrentDeviceInfo = deviceInfo;
  mUserAirplayDeviceInfo = true;
  MXCoreCastingPlayer* const player = createAirPlayer();
  if (deviceInfo["from_src"] == "ad" && deviceInfo["mx_remove_from_src"] != "1") {
    mAirplaying = true;  // the relay asks again when the feature starts
    return;
  }
  if (!player || !mPlayerItem) return;
  const auto span = castSpan();
  if (!span) return;

  QString url;
  if (const auto slice = slicesToCast(*mPlayerItem, mQuality).value(0)) {
    url = slice->m3u8URL.isEmpty() ? slice->url : slice->m3u8URL;
  }
  QVariantMap videoInfo = mPlayerItem->videoInfo;
  videoInfo["quality"] = quint64{mQuality};
  videoInfo["reason"] = deviceInfo.value("reason", "DEVPICKER");
  const auto* const platform = dynamic_cast<MXCoreAVPlayer*>(internalPlayer());
  const bool isPlatformRoute = platform && deviceInfo["type"] == "airplay";
  // When the platform's player is itself the source of the cast, it is handed along and must go on
  // running. The same flag therefore tells castCompletion not to pause it.
  if (isPlatformRoute) videoInfo["avPlayer"] = QVariant::fromValue(platform->avPlayer());
  player->playWithUrl(url, deviceInfo, videoInfo, span->start, span->end,
                      castCompletion(isPlatformRoute));
}

std::function<void(bool)> MXCorePlayer::castCompletion(bool keepsLocalPlayer) {
  // The answer may come after the facade has been destroyed. The QPointer is then null and nothing
  // more is done.
  return [self = QPointer(this), keepsLocalPlayer](bool success) {
    if (!self) return;
    if (success) {
      self->handOverToCasting(keepsLocalPlayer);
    } else {
      if (self->mAirplaying) self->mAirplayPlayer->stop();
      self->takeBackFromCasting();
    }
    self->tell(&MXCorePlayerDelegate::corePlayerAirPlayPlaySuccess, success);
  };
}

void MXCorePlayer::handOverToCasting(bool keepsLocalPlayer) {
  mAirplaying = true;
  // Remembers whether the user had paused before the cast, for stopAirPlayBackToPlayer to restore.
  playstate.airplaypausing = playstate.pausing;
  if (!keepsLocalPlayer && mVideoPlayer) mVideoPlayer->pause();
  setInternalPlayer(mAirplayPlayer);
  mAirplayPlayer->wirelessDelegate = mRelay.get();

  QWidget* const overlay = mAirplayPlayer->view();
  if (!overlay || !mPlayerView || !mPlayerView->parentWidget()) return;
  overlay->setParent(mPlayerView->parentWidget());
  FillsParent::apply(overlay);
  // Qt hides a widget whose parent changes, so it has to be shown again. It shares its parent with
  // the player view and must be raised to lie above it.
  overlay->show();
  overlay->raise();
}

void MXCorePlayer::takeBackFromCasting() {
  mAirplaying = false;
  // Cleared before the local player returns, so that late events of the casting player no longer
  // reach the facade.
  if (mAirplayPlayer) mAirplayPlayer->wirelessDelegate = nullptr;
  removeCastingView();
  setInternalPlayer(mVideoPlayer);
  if (mVideoPlayer) hostViewOf(mVideoPlayer);
}

void MXCorePlayer::removeCastingView() {
  // Only takes the view out of the window; it is not deleted and can be shown again in the next
  // cast.
  if (mAirplayPlayer && mAirplayPlayer->view()) mAirplayPlayer->view()->setParent(nullptr);
}

void MXCorePlayer::stopAirplay(bool backToPlayer) {
  // A cast that never began has no position of its own.
  double time = mCurrentTime;
  if (mAirplayPlayer && mInternalPlayer == mAirplayPlayer) {
    // Read before the stop and before takeBackFromCasting changes the internal player. The cast
    // counts from after the head: 40 there with a head of 10 is 50 in the feature.
    time = mAirplayPlayer->currentTime() + (mPlayerItem ? mPlayerItem->headVideoTime : 0);
  }
  if (mAirplayPlayer) mAirplayPlayer->stopEx(true);
  takeBackFromCasting();
  if (!backToPlayer) return mRelay->stop(kStopCompleted, {});

  internalPlay();
  // A live stream is not sought, as it simply goes on from the present.
  if (const SchemePlayer player = mInternalPlayer; player && !mIsLivePlaying) {
    mRelay->schemePlayerHardwareDecodeForegroundSeekBegin(player.get());
    player->seekToTime(time);
  }
  mRelay->schemeWirelessPlayerEndPlay(mAirplayPlayer.get());
}

void MXCorePlayer::stopAirPlayBackToPlayer() {
  // Must come first, as stopAirplay starts the local player in any case. If the play was paused
  // before the cast, it is paused again afterwards.
  playstate.pausing = playstate.airplaypausing;
  stopAirplay(true);
  if (playstate.pausing) internalPause();
}

void MXCorePlayer::startAirplayWithUrl(const QString& url, const QString& ip, int64_t port,
                                       double start, double total) {
  if (createAirPlayer()) mAirplayPlayer->playWithUrlAtAddress(url, ip, port, start, total);
  mAirplaying = true;
}

void MXCorePlayer::sendAuthenticate(const QString& text) {
  if (mAirplayPlayer) mAirplayPlayer->sendAuthenticate(text);
}

void MXCorePlayer::destoryAirplay() {
  if (!mAirplayPlayer) return;
  // Cleared first, so the stop is not reported to the facade. The player object itself is kept,
  // and createAirPlayer connects it again.
  mAirplayPlayer->wirelessDelegate = nullptr;
  mAirplayPlayer->stop();
}
