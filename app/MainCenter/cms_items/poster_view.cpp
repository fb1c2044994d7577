#include "app/MainCenter/cms_items/poster_view.h"

#include "app/kit/images.h"

namespace {

// Distances from the window, in its heights.
constexpr qreal kFetchWithin = 0.75;
constexpr qreal kKeepWithin = 2;
// A picture serves a view that is up to this much larger or smaller.
constexpr qreal kSizeTolerance = 0.03;
// More would only wait for their server, and hold up those that come into sight meanwhile.
constexpr int kMostLoads = 12;

int loads = 0;
bool isShort = false;  // a view in the window waits for its turn

bool serves(const QSize& pixels, const QSize& wanted) {
  const QSize off = pixels - wanted;
  return std::abs(off.width()) <= kSizeTolerance * wanted.width() &&
         std::abs(off.height()) <= kSizeTolerance * wanted.height();
}

}  // namespace

bool PosterView::Turn::isFree() { return loads < kMostLoads; }

PosterView::Turn::Turn() { ++loads; }

PosterView::Turn::~Turn() {
  --loads;
  isShort = false;
  scheduleReview();
}

PosterView::PosterView(QWidget* parent) : MVHoverImageView(parent), NearWindowView(this) {}

// What was seen stays in memory for longer than what only lay ahead.
PosterView::~PosterView() {
  if (!mIsBlank) kit::recentImage(mUrl, size());
}

void PosterView::setPicture(const QUrl& url, const QString& placeholderName) {
  if (url == mUrl && placeholderName == mPlaceholderName) return;
  mUrl = url;
  mPlaceholderName = placeholderName;
  dropPicture();
  scheduleReview();
}

void PosterView::dropPicture() {
  mRequestedPixels = {};
  mHasPicture = false;
  mTurn.reset();
  mIsBlank = true;
  setImage(kit::image(mPlaceholderName));
}

// For a page that returns, in its first frame. The picture is loaded all the same.
void PosterView::showRecentPicture() {
  const QImage recent = kit::recentImage(mUrl, size() * devicePixelRatioF());
  if (!recent.isNull()) showFrame(QPixmap::fromImage(recent));
}

void PosterView::paintEvent(QPaintEvent* event) {
  if (std::exchange(mIsBlank, false) && !mHasPicture) showRecentPicture();
  MVHoverImageView::paintEvent(event);
  // A carousel's turn brings no poster nearer to the window.
  const int top = mapTo(window(), QPoint()).y();
  const bool isServed = serves(mRequestedPixels, size() * devicePixelRatioF());
  if (std::exchange(mPaintedTop, top) != top || !isServed) scheduleReview();
}

void PosterView::loadEnded(bool succeeded) {
  mHasPicture |= succeeded;
  mTurn.reset();
}

void PosterView::review(qreal distance) {
  if (distance > 0) dropLook();
  const bool givesWay = isShort && mTurn && distance > 0;
  const bool isWanted = distance <= kFetchWithin && isVisible() && !givesWay;
  const bool isKept = mHasPicture ? distance <= kKeepWithin : isWanted;
  if (!isKept && mRequestedPixels.isValid()) return dropPicture();
  const QSize pixels = size() * devicePixelRatioF();
  if (!isWanted || pixels.isEmpty() || serves(mRequestedPixels, pixels)) return;
  if (!mTurn && !Turn::isFree()) {
    isShort |= distance == 0;
    return;
  }
  mRequestedPixels = pixels;
  if (!mUrl.isEmpty()) mTurn.emplace();
  sd_setImageWithURL(mUrl, image(), pixels);
}
