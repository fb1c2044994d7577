#include "app/PlayCenter/views/episode_button.h"

#include <QMouseEvent>
#include <QPainter>

namespace {

constexpr QRect kCorner(0, 0, 21, 21);
constexpr int kTextInset = 12;

}  // namespace

EpisodeBtn::EpisodeBtn(const QRect& frame, const QPixmap& img, QWidget* parent)
    : QAbstractButton(parent), mImage(img) {
  setGeometry(frame);
  setFocusPolicy(Qt::TabFocus);
}

void EpisodeBtn::setSelected(bool selected) {
  mSelected = selected;
  update();
}

void EpisodeBtn::setImage(const QPixmap& image) {
  mImage = image;
  update();
}

void EpisodeBtn::enterEvent(QEnterEvent*) {
  if (isEnabled()) setImage(highImage);
}

void EpisodeBtn::leaveEvent(QEvent*) {
  if (isEnabled()) setImage(norImage);
}

void EpisodeBtn::mousePressEvent(QMouseEvent* event) {
  if (!singleStype && event->button() == Qt::LeftButton) setSelected(!mSelected);
  QAbstractButton::mousePressEvent(event);
}

QColor EpisodeBtn::titleColor() const {
  if (!isEnabled()) return Qt::gray;
  if (mSelected) return selectedTextColor;
  if (mImage.isNull()) return palette().color(QPalette::ButtonText);
  return mImage.cacheKey() == highImage.cacheKey() ? highTextColor : normalTextColor;
}

void EpisodeBtn::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  painter.setRenderHint(QPainter::SmoothPixmapTransform);
  painter.drawPixmap(rect(), isEnabled() && mSelected ? selectedImage : mImage);
  painter.drawPixmap(kCorner, cornerImage);

  painter.setPen(titleColor());
  const QString title = text().remove('\n');
  if (midTextAlignment) {
    painter.drawText(rect(), Qt::AlignCenter, title);
    return;
  }
  const QRect room = rect().adjusted(kTextInset, 0, -kTextInset, 0);
  painter.drawText(room, Qt::AlignVCenter,
                   fontMetrics().elidedText(title, Qt::ElideRight, room.width()));
}
