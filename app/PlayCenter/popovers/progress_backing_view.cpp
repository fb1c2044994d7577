#include "app/PlayCenter/popovers/progress_backing_view.h"

#include <QMouseEvent>
#include <QPainter>

#include "app/kit/images.h"

namespace {

constexpr QColor kTrackColor(79, 79, 79, 153);

}  // namespace

MVProgressBackingView::MVProgressBackingView(QWidget* parent) : QWidget(parent) {
  setMouseTracking(true);
  setCursor(Qt::PointingHandCursor);
}

void MVProgressBackingView::setPlayDoubleValue(double fraction) {
  mPlayDoubleValue = fraction;
  update();
}

void MVProgressBackingView::setCacheDoubleValue(double fraction) {
  mCacheDoubleValue = fraction;
  update();
}

void MVProgressBackingView::setLayerHeight(int height) {
  if (std::exchange(mLayerHeight, height) != height) update();
}

double MVProgressBackingView::progressValue(const QPointF& pointer) const {
  return std::max(0.0, mapFromGlobal(pointer).x() / std::max(1, width()));
}

double MVProgressBackingView::currentPlayPoint() const {
  return std::clamp(mPlayDoubleValue, 0.0, 1.0) * width();
}

void MVProgressBackingView::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  painter.setRenderHint(QPainter::Antialiasing);
  painter.setPen(Qt::NoPen);
  const auto drawBar = [&](double length, const QBrush& brush) {
    painter.setBrush(brush);
    painter.drawRoundedRect(QRectF(0, (height() - mLayerHeight) / 2, length, mLayerHeight),
                            mLayerHeight / 2.0, mLayerHeight / 2.0);
  };
  drawBar(width(), kTrackColor);
  drawBar(std::clamp(mCacheDoubleValue, 0.0, 1.0) * width(), kit::image("process_cache"));
  drawBar(currentPlayPoint(), kit::image("progress_red"));
}

void MVProgressBackingView::mousePressEvent(QMouseEvent* event) {
  if (!delegate || event->button() != Qt::LeftButton) return;
  delegate->progressBackingViewPlayPointDidChange(this, progressValue(event->globalPosition()));
}
