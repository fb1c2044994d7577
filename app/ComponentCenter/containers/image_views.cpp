/*
 * Three widgets that show a picture. NUVImageMaskView paints its content layer, upside down if
 * asked, and lays the glass over it as a child widget that is resized along with it.
 * NSImageViewWithClick runs its action on a left press, and ImageTextFiled paints its picture
 * after the text field has drawn itself.
 */
#include "app/ComponentCenter/containers/image_views.h"

#include <QMouseEvent>
#include <QPainter>

#include <utility>

#include "app/ComponentCenter/containers/blurred_view.h"
#include "app/kit/layer.h"

void NUVImageMaskView::setImage(const QPixmap& image) {
  if (!mContentLayer) mContentLayer = {.gravity = contentGravity};
  mContentLayer->image = image;
  if (invertedImage) mContentLayer->inverted = true;
  update();
}

void NUVImageMaskView::setHasBlur(bool hasBlur) {
  mHasBlur = hasBlur;
  // Made even when the first call says false, and from then on hidden or shown, so later changes
  // to the glass must go through blurredView().
  if (!mBlurredView) addBlurredView();
  mBlurredView->setVisible(hasBlur);
}

void NUVImageMaskView::addBlurredView() {
  mBlurredView = new NUVBlurredView(this);
  mBlurredView->setGeometry(rect());
  if (blurRadius != 0) mBlurredView->setBlurRadius(blurRadius);
  if (saturationFactor != 0) mBlurredView->setSaturationFactor(saturationFactor);
  mBlurredView->setCoverColor(coverColor);
}

void NUVImageMaskView::resizeEvent(QResizeEvent*) {
  if (mBlurredView) mBlurredView->setGeometry(rect());
}

void NUVImageMaskView::paintEvent(QPaintEvent*) {
  if (!mContentLayer) return;
  QPainter painter(this);
  if (mContentLayer->inverted) {
    // Together these map y to height - y: in a view 100 high, the top edge at 0 goes to the bottom
    // edge at 100.
    painter.translate(0, height());
    painter.scale(1, -1);
  }
  drawImage(painter, mContentLayer->image, kit::Layer().outline(rect()), mContentLayer->gravity);
}

void NSImageViewWithClick::addTaget(QObject* target, Action selector) {
  aController = target;
  aSelector = std::move(selector);
}

void NSImageViewWithClick::mousePressEvent(QMouseEvent* event) {
  if (event->button() != Qt::LeftButton) return QLabel::mousePressEvent(event);
  // Calls a copy, as the action may set another one through addTaget().
  if (const Action action = aSelector; action && aController) action(this);
  setCursor(Qt::ArrowCursor);
}

void ImageTextFiled::setBackImage(const QPixmap& image) {
  mBackImage = image;
  update();
}

void ImageTextFiled::drawWithFrame(QPainter& painter, const QRect& frame) {
  MVTextField::drawWithFrame(painter, frame);
  painter.setRenderHint(QPainter::SmoothPixmapTransform);
  painter.drawPixmap(frame, mBackImage);
}
