#include "app/kit/window_edge.h"

#include <QEvent>
#include <QPaintEvent>
#include <QPainter>

#include <cmath>

#include "app/kit/desktop.h"

namespace kit {
namespace {

constexpr int kCornerRadius = 10;
constexpr QColor kLineColor(255, 255, 255, 31);

}  // namespace

QRegion roundedRegion(const QRect& box, int radius) {
  QRegion region = box.adjusted(0, radius, 0, -radius);
  for (int row = 0; row < radius; ++row) {
    const qreal up = radius - row - 0.5;  // from the corner's centre
    const int inset = qRound(radius - std::sqrt(radius * radius - up * up));
    const QRect line(box.x() + inset, box.y() + row, box.width() - 2 * inset, 1);
    region += line;
    region += line.translated(0, box.height() - 1 - 2 * row);
  }
  return region;
}

WindowEdge::WindowEdge(QWidget* window) : QWidget(window) {
  setAttribute(Qt::WA_TransparentForMouseEvents);
  window->installEventFilter(this);
}

bool WindowEdge::eventFilter(QObject*, QEvent* event) {
  // A compositor may have come or gone since the window was last shown.
  if (event->type() == QEvent::Show) mIsRound = windowsCanBeTranslucent();
  if (event->type() == QEvent::Show || event->type() == QEvent::Resize ||
      event->type() == QEvent::WindowStateChange)
    follow();
  return false;
}

void WindowEdge::follow() {
  QWidget* const framed = window();
  const bool fillsScreen = framed->isMaximized() || framed->isFullScreen();
  setHidden(fillsScreen);
  if (fillsScreen || !mIsRound) framed->clearMask();
  if (fillsScreen) return;

  const QRect box = framed->rect();
  const int radius = mIsRound ? kCornerRadius : 0;
  const QRegion shape = roundedRegion(box, radius);
  if (mIsRound) framed->setMask(shape);
  setGeometry(box);
  // Only the line: a film beneath the whole widget would paint it with every picture.
  setMask(shape - roundedRegion(box.adjusted(1, 1, -1, -1), std::max(radius - 1, 0)));
}

void WindowEdge::paintEvent(QPaintEvent* event) {
  QPainter painter(this);
  for (const QRect& part : event->region()) painter.fillRect(part, kLineColor);
}

}  // namespace kit
