#include "app/MainCenter/cms_items/poster_view.h"

#include "app/kit/images.h"

namespace {

// Distances from the window, in its heights.
constexpr qreal kFetchWithin = 0.75;
constexpr qreal kKeepWithin = 2;
// A picture serves a view that is up to this much larger or smaller.
constexpr qreal kSizeTolerance = 0.03;

bool serves(const QSize& pixels, const QSize& wanted) {
  const QSize off = pixels - wanted;
  return std::abs(off.width()) <= kSizeTolerance * wanted.width() &&
         std::abs(off.height()) <= kSizeTolerance * wanted.height();
}

}  // namespace

PosterView::PosterView(QWidget* parent) : MVHoverImageView(parent), NearWindowView(this) {}

void PosterView::setPicture(const QUrl& url, const QString& placeholderName) {
  if (url == mUrl && placeholderName == mPlaceholderName) return;
  mUrl = url;
  mPlaceholderName = placeholderName;
  dropPicture();
  scheduleReview();
}

void PosterView::dropPicture() {
  mRequestedPixels = {};
  setImage(kit::image(mPlaceholderName));
}

void PosterView::paintEvent(QPaintEvent* event) {
  MVHoverImageView::paintEvent(event);
  // A carousel's turn brings no poster nearer to the window.
  const int top = mapTo(window(), QPoint()).y();
  const bool isServed = serves(mRequestedPixels, size() * devicePixelRatioF());
  if (std::exchange(mPaintedTop, top) != top || !isServed) scheduleReview();
}

void PosterView::review(qreal distance) {
  if (distance > 0) dropLook();
  if (distance > kKeepWithin && mRequestedPixels.isValid()) return dropPicture();
  const QSize pixels = size() * devicePixelRatioF();
  if (distance > kFetchWithin || !isVisible() || pixels.isEmpty() ||
      serves(mRequestedPixels, pixels))
    return;
  mRequestedPixels = pixels;
  sd_setImageWithURL(mUrl, image(), pixels);
}
