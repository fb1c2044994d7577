#include "app/PlayCenter/views/backgrounds.h"

#include <QPainter>

namespace {

constexpr int kFadeHeight = 32;
constexpr qreal kDarkness = 0.65;

}  // namespace

BarShade::BarShade(Qt::Edge edge, int barHeight, QWidget* parent)
    : QWidget(parent), mEdge(edge), mBarHeight(barHeight) {
  setFixedHeight(barHeight + kFadeHeight);
  setAttribute(Qt::WA_TransparentForMouseEvents);
}

void BarShade::paintEvent(QPaintEvent*) {
  const bool isAtTop = mEdge == Qt::TopEdge;
  QLinearGradient shade(0, isAtTop ? 0 : height(), 0, isAtTop ? height() : 0);
  const QColor dark = play_look::withAlpha(Qt::black, kDarkness);
  shade.setColorAt(0, dark);
  shade.setColorAt(qreal(mBarHeight) / height(), dark);
  shade.setColorAt(1, Qt::transparent);
  QPainter(this).fillRect(rect(), shade);
}
