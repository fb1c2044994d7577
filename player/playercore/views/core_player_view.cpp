/*
 * Holds one child widget and passes settings on to it if it is a scheme player view. The covered
 * height is also kept here, so that a view set later receives it.
 */
#include "player/playercore/views/core_player_view.h"

#include "player/playercore/contracts/scheme_player_view.h"

// What lies under the picture handles clicks and hovering.
MXCorePlayerView::MXCorePlayerView(QWidget* parent) : QWidget(parent) {
  setAttribute(Qt::WA_TransparentForMouseEvents);
}

void MXCorePlayerView::setSchemePlayerView(QWidget* view) {
  // Without this check, setting the same view again would delete it and then use it.
  if (view == mSchemePlayerView) return;
  delete mSchemePlayerView;
  mSchemePlayerView = view;
  if (!view) return;
  view->setParent(this);
  view->setGeometry(rect());
  if (hosted()) hosted()->setCoveredHeight(mCoveredHeight);
  // setParent hides a widget, so it must be shown again.
  view->show();
}

void MXCorePlayerView::setCoveredHeight(int height) {
  mCoveredHeight = height;
  if (hosted()) hosted()->setCoveredHeight(height);
}

void MXCorePlayerView::resizeSchemePlayerViewWithRect(const QRect& rect) {
  if (mSchemePlayerView) mSchemePlayerView->setGeometry(rect);
}

MXCoreSchemePlayerView* MXCorePlayerView::hosted() const {
  // Null when there is no view or it is of another type, so each use checks it first.
  return dynamic_cast<MXCoreSchemePlayerView*>(mSchemePlayerView.data());
}

QRectF MXCorePlayerView::playerViewRect() const {
  return hosted() ? hosted()->eaglFrameRect() : QRectF();
}

void MXCorePlayerView::setGravity(uint64_t gravity) {
  if (gravity == mVideoGravity) return;
  mVideoGravity = gravity;
  // A new gravity drops the scale set before.
  mScale = 1;
  resizeSchemePlayerViewWithRect(rect());
  if (hosted()) hosted()->setGravity(gravity);
}

void MXCorePlayerView::setScale(float scale) {
  if (scale == mScale) return;
  mScale = scale;
  resizeSchemePlayerViewWithRect(rect());
}

void MXCorePlayerView::disableRender() {
  if (hosted()) hosted()->disableRender();
}

void MXCorePlayerView::enableRender() {
  if (hosted()) hosted()->enableRender();
}
