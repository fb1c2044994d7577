/*
 * Keeps the core's view as a child that fills it, on a black ground that lets the mouse through.
 */
#include "player/playerengine/engine/controller_view.h"

MXEView::MXEView() {
  setAttribute(Qt::WA_TransparentForMouseEvents);
  setAutoFillBackground(true);
  QPalette black = palette();
  black.setColor(QPalette::Window, Qt::black);
  setPalette(black);
}

MXEngineControllerView::MXEngineControllerView(QWidget* coreView) : mCoreView(coreView) {
  coreView->setParent(this);
  setFrame(rect());
}

MXEngineControllerView::~MXEngineControllerView() {
  // Qt deletes children with their parent, so the borrowed view is let go first.
  if (mCoreView) mCoreView->setParent(nullptr);
}

void MXEngineControllerView::setFrame(const QRect& frame) {
  if (mCoreView) mCoreView->setGeometry(frame);
}
