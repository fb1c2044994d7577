#include "app/MainCenter/cms_items/poster_view.h"

#include <QApplication>
#include <QSet>
#include <QTimer>

#include "app/kit/images.h"

namespace {

// Distances from the window, in its heights.
constexpr qreal kFetchWithin = 0.75;
constexpr qreal kKeepWithin = 2;
// A picture serves a view that is up to this much larger or smaller.
constexpr qreal kSizeTolerance = 0.03;
constexpr int kReviewDelayMs = 15;

QSet<PosterView*>& allPosters() {
  static auto* posters = new QSet<PosterView*>;
  return *posters;
}

qreal distanceFromWindow(const QWidget* view) {
  const QWidget* window = view->window();
  const int top = view->mapTo(window, QPoint()).y();
  const int windowHeight = std::max(1, window->height());
  return qreal(std::max({0, top - windowHeight, -top - view->height()})) / windowHeight;
}

bool serves(const QSize& pixels, const QSize& wanted) {
  const QSize off = pixels - wanted;
  return std::abs(off.width()) <= kSizeTolerance * wanted.width() &&
         std::abs(off.height()) <= kSizeTolerance * wanted.height();
}

}  // namespace

PosterView::PosterView(QWidget* parent) : MVHoverImageView(parent) { allPosters().insert(this); }

PosterView::~PosterView() { allPosters().remove(this); }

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

void PosterView::scheduleReview() {
  static bool scheduled = false;
  if (std::exchange(scheduled, true)) return;
  QTimer::singleShot(kReviewDelayMs, qApp, [] {
    scheduled = false;
    // The nearest ask first.
    std::vector<std::pair<qreal, PosterView*>> posters;
    for (PosterView* poster : std::as_const(allPosters()))
      posters.emplace_back(distanceFromWindow(poster), poster);
    std::ranges::sort(posters);
    for (const auto& [distance, poster] : posters) poster->review(distance);
  });
}

void PosterView::review(qreal distance) {
  if (distance > kKeepWithin && mRequestedPixels.isValid()) return dropPicture();
  const QSize pixels = size() * devicePixelRatioF();
  if (distance > kFetchWithin || !isVisible() || pixels.isEmpty() ||
      serves(mRequestedPixels, pixels))
    return;
  mRequestedPixels = pixels;
  sd_setImageWithURL(mUrl, image(), pixels);
}
