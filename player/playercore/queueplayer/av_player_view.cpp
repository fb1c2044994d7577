/*
 * Hosts the layer into which the queue player draws, and keeps the gravity and the last reported
 * picture area. setMPlayer() replaces the layer when another item is to be shown and hands the
 * stored gravity to the new player, so gravity may be set before there is a player.
 */
#include "player/playercore/queueplayer/av_player_view.h"

#include "player/playercore/queueplayer/player_layer.h"
#include "player/playercore/queueplayer/queue_player.h"
#include "player/playercore/views/frame_store.h"

MXCoreAVPlayerView::MXCoreAVPlayerView() { doInit(); }

void MXCoreAVPlayerView::doInit() {
  setAttribute(Qt::WA_TransparentForMouseEvents);
  resize(0, 0);
}

void MXCoreAVPlayerView::setMPlayer(QueuePlayer& player) {
  if (mAVPlayer && mAVPlayer->currentItem() == player.currentItem()) return;
  // The old layer has to go before the new one is made, as a player can have only one.
  delete mAVPlayerLayer;
  mAVPlayer = &player;
  player.setVideoGravity(mGravity);
  mAVPlayerLayer = makePlayerLayer(player, this);
  mAVPlayerLayer->setGeometry(rect());
  mAVPlayerLayer->show();
}

void MXCoreAVPlayerView::setGravity(uint64_t gravity) {
  if (gravity != mGravity) setFocusGravity(gravity);
}

void MXCoreAVPlayerView::setFocusGravity(uint64_t gravity) {
  mGravity = gravity;
  if (mAVPlayer) mAVPlayer->setVideoGravity(gravity);
}

// Needs a player; the caller checks for one. Stretched or filling pictures cover the whole view,
// and so does the answer while there is no item.
QRectF MXCoreAVPlayerView::videoRect() const {
  const auto item = mAVPlayer->currentItem();
  if (!item || mGravity == kGravityStretch || mGravity == kGravityAspectFill) return rect();
  return aspectFit(item->presentationSize, size());
}

void MXCoreAVPlayerView::notifyDelegateRectChange() {
  if (!mAVPlayer || !mAVPlayer->isReady() || !delegate) return;
  // Stores the new area and keeps the previous one, as the delegate is told both.
  const QRectF old = std::exchange(mLastRect, videoRect());
  delegate->videoFrameSwitchTo(absoluteRectFromRelativeRect(mLastRect),
                               absoluteRectFromRelativeRect(old));
}

void MXCoreAVPlayerView::resizeEvent(QResizeEvent*) {
  // No layout manages the layer, so it has to follow the view's size by hand.
  if (mAVPlayerLayer) mAVPlayerLayer->setGeometry(rect());
}
