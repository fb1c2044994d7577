/*
 * Lays a veil with one centred card over a base window and keeps both in place as that window
 * moves or resizes. The constructor watches the base through an event filter. From then on
 * follow() is the single place that sets positions, so showCard() sizes the card before calling
 * it.
 */
#include "app/MainCenter/top_cover/cover_window.h"

#include <QEvent>
#include <QPainter>
#include <QWindow>

#include "app/kit/desktop.h"
#include "app/kit/layer.h"

void TopCoverView::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  kit::Layer{.background = QColor(36, 36, 36, 179), .cornerRadius = 5}.paint(
      painter, rect() - (QMargins() + kInset));
}

TopCoverWindow::TopCoverWindow(QWidget* baseWindow)
    : QWidget(nullptr, Qt::Tool | Qt::FramelessWindowHint),
      mBaseWindow(baseWindow),
      mBacking(new TopCoverView(this)) {
  setAttribute(Qt::WA_TranslucentBackground, kit::windowsCanBeTranslucent());
  setAttribute(Qt::WA_ShowWithoutActivating);
  setAttribute(Qt::WA_QuitOnClose, false);
  follow();
  if (!baseWindow) return;
  baseWindow->installEventFilter(this);
  create();
  windowHandle()->setTransientParent(baseWindow->windowHandle());
}

void TopCoverWindow::showCard(QWidget* card) {
  if (mCard) mCard->hide();
  mCard = card;
  card->adjustSize();
  card->show();
  follow();
}

bool TopCoverWindow::eventFilter(QObject*, QEvent* event) {
  if (event->type() == QEvent::Move || event->type() == QEvent::Resize) follow();
  // A spontaneous hide comes from the window system, as when minimising; the veil closes just when
  // the program itself hides the base.
  if (event->type() == QEvent::Hide && !event->spontaneous()) close();
  return false;
}

void TopCoverWindow::follow() {
  const QRect base = mBaseWindow ? mBaseWindow->geometry() : QRect(0, 0, 0, 0);
  // A base of 800x600 gives a window of 808x608, and paintEvent() takes the 4 pixels off each side
  // again.
  setGeometry(base + (QMargins() + TopCoverView::kInset));
  mBacking->setGeometry(rect());
  if (!mCard) return;
  mCard->move((width() - mCard->width()) / 2, (height() - mCard->height()) / 2);
  if (!testAttribute(Qt::WA_TranslucentBackground)) setMask(mCard->geometry());
}
