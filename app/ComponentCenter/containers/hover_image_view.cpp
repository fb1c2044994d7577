/*
 * Shows a picture that grows under the pointer. A new frame, corner radius, scale or size goes
 * through changeLook(), which discards the ready-made copy and asks for a repaint; paintEvent()
 * then has drawLook() build it anew. Enter, leave and resize events end in magnify(), which sets
 * the scale at once or lets mZoom drive it. Loads and GIFs deliver their frames through
 * showFrame(), while setImage() ends both first.
 */
#include "app/ComponentCenter/containers/hover_image_view.h"

#include <QMouseEvent>
#include <QPainter>

#include "app/ComponentCenter/containers/gif_animation.h"
#include "app/ComponentCenter/containers/image_additions.h"
#include "app/ComponentCenter/controls/view_additions.h"

namespace {

constexpr int kZoomMs = 250;

}  // namespace

MVHoverImageView::MVHoverImageView(QWidget* parent) : QWidget(parent) {
  mZoom.setDuration(kZoomMs);
  mZoom.setEasingCurve(QEasingCurve::OutQuad);
  // Changing the start and end values can emit valueChanged on a stopped animation too. After a
  // zoom to 1.1 the picture would jump when magnify() sets up the way back, so values count only
  // while it runs.
  connect(&mZoom, &QVariantAnimation::valueChanged, this, [this](const QVariant& scale) {
    if (mZoom.state() == QAbstractAnimation::Running) setScale(scale.toReal());
  });
}

// Stands here because the header knows GifAnimation by name alone, and the unique_ptr needs the
// whole type to delete it.
MVHoverImageView::~MVHoverImageView() = default;

void MVHoverImageView::setImage(const QPixmap& image) {
  mLoad.reset();
  mGif.reset();
  showFrame(image);
}

void MVHoverImageView::showFrame(const QPixmap& frame) {
  mImage = frame;
  changeLook();
}

void MVHoverImageView::changeLook() {
  dropLook();
  // Spares painting what lies behind.
  setAttribute(Qt::WA_OpaquePaintEvent,
               !mImage.isNull() && !mImage.hasAlphaChannel() && mLocalLayer.cornerRadius == 0);
  update();
}

void MVHoverImageView::sd_setImageWithURL(const QUrl& url, const QPixmap& placeholder,
                                          const QSize& pixels) {
  setImage(placeholder);
  if (url.isEmpty()) return;
  mLoad = std::make_unique<QObject>();
  kit::loadImage(url, pixels, mLoad.get(), [this](const QImage& image, const QByteArray& file) {
    if (image.isNull()) return loadEnded(false);
    const auto show = [this](const QImage& frame) { showFrame(QPixmap::fromImage(frame)); };
    show(image);
    // A very large GIF hands over no frame of its own, so the still picture shown before stays.
    if (GifAnimation::isGif(file)) mGif = std::make_unique<GifAnimation>(file, show);
    loadEnded(true);
  });
}

void MVHoverImageView::obx_setResizedImageWithURL(const QUrl& url, const QPixmap& placeholder,
                                                  const MVOBXImageResizeConfig& config) {
  sd_setImageWithURL(config.resizedURL(url), placeholder);
}

void MVHoverImageView::setCornerRadius(qreal radius) {
  mLocalLayer.cornerRadius = radius;
  changeLook();
}

void MVHoverImageView::setChangedCursor(bool changed) {
  if (changed) {
    setCursor(Qt::PointingHandCursor);
  } else {
    unsetCursor();
  }
}

void MVHoverImageView::enterEvent(QEnterEvent* event) {
  if (view::isTopViewWithEvent(this, *event)) mouseEntered();
}

void MVHoverImageView::leaveEvent(QEvent*) { mouseExited(); }

void MVHoverImageView::resizeEvent(QResizeEvent*) {
  changeLook();
  // Enter or exit may therefore reach the delegate several times in a row.
  if (underMouse()) {
    mouseEntered();
  } else {
    mouseExited();
  }
}

void MVHoverImageView::mouseEntered() {
  if (delegate) delegate->mvHoverImageMouseDidEnter(this);
  magnify(true);
}

void MVHoverImageView::mouseExited() {
  if (delegate) delegate->mvHoverImageMouseDidExit(this);
  magnify(false);
}

void MVHoverImageView::magnify(bool magnified) {
  if (!enableImageMagnify) return;
  mImageIsMagnified = magnified;
  const qreal scale = magnified ? imageMagnification : 1;
  mZoom.stop();
  if (animationType == AnimationType::Immediate) setScale(scale);
  if (animationType != AnimationType::Animated || scale == mScale) return;
  // Starts from where the last zoom stopped: leaving at 1.05 shrinks from 1.05 to 1, without a
  // jump.
  mZoom.setStartValue(mScale);
  mZoom.setEndValue(scale);
  mZoom.start();
}

void MVHoverImageView::setScale(qreal scale) {
  mScale = scale;
  changeLook();
}

// Taking the press is what brings the release here.
void MVHoverImageView::mousePressEvent(QMouseEvent* event) {
  event->setAccepted(event->button() == Qt::LeftButton);
}

void MVHoverImageView::mouseReleaseEvent(QMouseEvent* event) {
  if (event->button() != Qt::LeftButton) return QWidget::mouseReleaseEvent(event);
  if (const auto block = clickBlock) block();  // a copy, as it may replace itself
}

// Scrolling paints a view strip by strip, so each time must cost only a copy.
void MVHoverImageView::paintEvent(QPaintEvent*) {
  if (mImage.isNull()) return;
  // The ratio can change when the window moves to another screen, and the copy then has the wrong
  // number of pixels.
  if (mLook.devicePixelRatio() != devicePixelRatioF()) dropLook();
  if (mLook.isNull()) mLook = drawLook();
  QPainter(this).drawPixmap(0, 0, mLook);
}

QPixmap MVHoverImageView::drawLook() const {
  QPixmap look(size() * devicePixelRatioF());
  look.setDevicePixelRatio(devicePixelRatioF());
  // Without an alpha channel the copy needs no blending.
  look.fill(testAttribute(Qt::WA_OpaquePaintEvent) ? Qt::black : Qt::transparent);
  QPainter painter(&look);
  // At a scale of 1.1 a square picture in a view of 100 by 100 points is drawn from -5 to 105 and
  // loses 5 points at each side.
  drawImage(painter, mImage, mLocalLayer.outline(rect()), ContentGravity::ResizeAspectFill, mScale);
  return look;
}
