/*
 * Shows the store's pictures on a black widget. News from the store creates the layer if there is
 * none, refreshes it and fits it to the picture's shape; it starts playing once, with the first
 * picture that it can draw. A resize changes the room at once, but the last picture is made anew
 * only after kResizeEndMs without another resize.
 */
#include "player/playercore/views/root_layer_view.h"

#include <QPainter>

#include "player/playercore/views/display_layer.h"
#include "player/playercore/views/frame_store.h"

namespace {
constexpr int kResizeEndMs = 100;
}

RootLayerView::RootLayerView(const QRect& frame)
    : mStore(std::make_shared<FrameStore>(videoSurfaceKind())) {
  setAttribute(Qt::WA_OpaquePaintEvent);
  setAttribute(Qt::WA_TransparentForMouseEvents);
  setGeometry(frame);
  mStore->setRoom(frame.size(), devicePixelRatio());
  mStore->onChange = [this] { showNews(); };
  mResizeEnd.setSingleShot(true);
  mResizeEnd.setInterval(kResizeEndMs);
  mResizeEnd.callOnTimeout(this, [this] { mStore->fitLastPicture(); });
}

// The store is shared and may outlive the view that its callback points to.
RootLayerView::~RootLayerView() { mStore->onChange = nullptr; }

void RootLayerView::stopPlay() {
  displayLayer.reset();
  mStore->clear();
  started = false;
}

void RootLayerView::showNews() {
  if (!displayLayer) displayLayer = std::make_unique<DisplayLayer>(mStore, this);
  displayLayer->refresh();
  if (!displayLayer->canDraw()) return;
  // Also the shape changes from item to item, and the pixel ratio from screen to screen.
  updateDisplayerLayerPosition();
  if (!std::exchange(started, true)) displayLayer->startPlay();
}

void RootLayerView::updateDisplayerLayerPosition() {
  mStore->setRoom(size(), devicePixelRatio());
  if (!displayLayer || !displayLayer->canDraw()) return;
  displayLayer->setFrame(aspectFit(displayLayer->getData().shape, size()));
}

void RootLayerView::resizeEvent(QResizeEvent*) {
  updateDisplayerLayerPosition();
  // Without a layer there is nothing to stretch meanwhile, so a picture that waited for a size is
  // made immediately.
  displayLayer ? mResizeEnd.start() : mStore->fitLastPicture();
}

void RootLayerView::setCoveredHeight(int height) { mStore->setCoveredHeight(height); }

void RootLayerView::paintEvent(QPaintEvent*) { QPainter(this).fillRect(rect(), Qt::black); }
