/*
 * Shows a line of items around a fractional position, mOffset, counted in items, and asks for
 * views just for those near the middle. Drags, clicks on a side item and scrolls from outside all
 * end in setOffset, which places the views and reports a change of the current index. A drag sets
 * the position directly, while mScroll feeds it step by step. With wrapping the position may leave
 * the range of indexes, and indexAt and distanceOf bring it back. Views that go out of sight wait
 * in mSpareViews until loadView offers them again.
 */
#include "app/ComponentCenter/tabs/carousel.h"

#include <QApplication>
#include <QMouseEvent>

#include <cmath>
#include <utility>

namespace {

constexpr int kScrollMs = 400;
constexpr qreal kMostVisibleItems = 30;
// A drag over this share of an item turns to the next.
constexpr qreal kTurningDrag = 0.1;

}  // namespace

CarouselView::CarouselView(QWidget* parent) : QWidget(parent) {
  mScroll.setDuration(kScrollMs);
  mScroll.setEasingCurve(QEasingCurve::InOutCubic);
  connect(&mScroll, &QVariantAnimation::valueChanged, this, [this](const QVariant& offset) {
    // The animation can also report a value while scrollToOffset sets its ends; the state check
    // drops those, or the items would jump.
    if (isScrolling()) setOffset(offset.toReal());
  });
  connect(&mScroll, &QVariantAnimation::finished, this, [this] {
    // After a wrapped scroll the position may be 5 for five items; this sets it back to 0, which
    // looks the same.
    setOffset(currentItemIndex());
    if (delegate) delegate->carouselDidEndScrollingAnimation(this);
  });
}

void CarouselView::reloadData() {
  const int current = currentItemIndex();
  mScroll.stop();
  while (!mViews.empty()) retireView(mViews.begin()->first);
  mCount = dataSource ? std::max(0, dataSource->numberOfItemsInCarousel(this)) : 0;
  mOffset = current < mCount ? current : 0;
  measure();
  placeItems();
}

void CarouselView::measure() {
  if (!delegate) return;
  const auto option = [this](CarouselOption name, qreal byDefault) {
    return delegate->carouselValueForOption(this, name, byDefault);
  };
  mWraps = option(CarouselOption::Wrap, 0) != 0;
  mItemSize = delegate->sizeOfItemsInCarousel(this);
  mPitch = std::max(1.0, delegate->carouselItemWidth(this) * option(CarouselOption::Spacing, 1));
  const qreal fitting = std::ceil(width() / mPitch) + 2;
  mVisibleItems =
      static_cast<int>(std::min(option(CarouselOption::VisibleItems, fitting), kMostVisibleItems));
}

void CarouselView::scrollToItemAtIndex(int index, bool animated) {
  if (mCount == 0) return;
  // From item 4 of five to item 0 the wrapped distance is 1, so the target is 5 rather than 0.
  // Rounding ends on a whole item even from the middle of a scroll.
  const qreal target = std::round(mOffset + distanceOf(indexAt(index)));
  if (animated) return scrollToOffset(target);
  mScroll.stop();
  setOffset(target);
}

void CarouselView::scrollToOffset(qreal offset) {
  mScroll.stop();
  mScroll.setStartValue(mOffset);
  mScroll.setEndValue(offset);
  mScroll.start();
}

void CarouselView::setOffset(qreal offset) {
  const int before = currentItemIndex();
  mOffset = mWraps ? offset : std::clamp(offset, 0.0, std::max(0.0, mCount - 1.0));
  placeItems();
  if (delegate && currentItemIndex() != before) delegate->carouselCurrentItemIndexDidChange(this);
}

int CarouselView::indexAt(qreal offset) const {
  if (mCount == 0) return 0;
  const int place = qRound(offset);
  return mWraps ? (place % mCount + mCount) % mCount : std::clamp(place, 0, mCount - 1);
}

qreal CarouselView::distanceOf(int index) const {
  const qreal distance = index - mOffset;
  // Half way round counts as ahead, so that two items turn forwards.
  return mWraps ? distance - mCount * std::ceil(distance / mCount - 0.5) : distance;
}

QWidget* CarouselView::itemViewAtIndex(int index) const {
  const auto found = mViews.find(index);
  return found == mViews.end() ? nullptr : found->second.data();
}

void CarouselView::placeItems() {
  const auto isVisible = [this](int index) {
    return std::abs(distanceOf(index)) <= mVisibleItems / 2.0;
  };
  // Retiring comes first, so that the views freed here can be used again for the items that come
  // into sight below.
  for (int index = 0; index < mCount; ++index) {
    if (!isVisible(index)) retireView(index);
  }
  for (int index = 0; index < mCount; ++index) {
    if (!isVisible(index)) continue;
    QWidget* view = mViews.contains(index) ? itemViewAtIndex(index) : loadView(index);
    if (!view) continue;
    QRectF frame({}, mItemSize);
    frame.moveCenter({width() / 2.0 + distanceOf(index) * mPitch, height() / 2.0});
    view->setGeometry({frame.topLeft().toPoint(), mItemSize.toSize()});
    view->show();
  }
  if (QWidget* current = itemViewAtIndex(currentItemIndex())) current->raise();
}

QWidget* CarouselView::loadView(int index) {
  if (!dataSource) return nullptr;
  mSpareViews.removeAll(nullptr);
  QWidget* view = dataSource->carouselViewForItemAtIndex(this, index, mSpareViews.value(0));
  // A null answer is kept as well, so placeItems does not ask for that item again until it is
  // retired.
  mViews[index] = view;
  if (!view) return nullptr;
  mSpareViews.removeAll(view);
  if (view->parentWidget() != this) view->setParent(this);
  view->setAttribute(Qt::WA_TransparentForMouseEvents);
  return view;
}

void CarouselView::retireView(int index) {
  QWidget* view = itemViewAtIndex(index);
  mViews.erase(index);
  if (!view) return;
  view->hide();
  mSpareViews.append(view);
}

void CarouselView::resizeEvent(QResizeEvent*) {
  measure();
  placeItems();
}

void CarouselView::mousePressEvent(QMouseEvent* event) {
  if (event->button() != Qt::LeftButton) return QWidget::mousePressEvent(event);
  if (mCount > 0) mPress = Press{event->position().x(), mOffset};
}

void CarouselView::mouseMoveEvent(QMouseEvent* event) {
  if (!mPress || !scrollEnabled || mCount < 2) return;
  const qreal moved = event->position().x() - mPress->x;
  if (!mDragging && std::abs(moved) < QApplication::startDragDistance()) return;
  if (!std::exchange(mDragging, true)) {
    mScroll.stop();
    // The animation may have moved on since the press, so the drag counts from the position at
    // which it was stopped.
    mPress->offset = mOffset;
  }
  setOffset(mPress->offset - moved / mPitch);
}

void CarouselView::mouseReleaseEvent(QMouseEvent* event) {
  if (event->button() != Qt::LeftButton || !mPress) return;
  const qreal start = std::exchange(mPress, std::nullopt)->offset;
  if (!std::exchange(mDragging, false)) return click(event->position().x());
  // From 2, a drag to 2.15 goes on to 3, since ceil(2.05) is 3, while one to 2.08 falls back to 2.
  scrollToOffset(mOffset > start ? std::ceil(mOffset - kTurningDrag)
                                 : std::floor(mOffset + kTurningDrag));
}

void CarouselView::click(qreal x) {
  const qreal distance = (x - width() / 2.0) / mPitch;
  const int index = indexAt(mOffset + distance);
  // indexAt wraps or clamps, so a click beside the items also yields an index; it counts only if
  // that item really lies within half a step of the click.
  if (!itemViewAtIndex(index) || std::abs(distanceOf(index) - distance) > 0.5) return;
  // The delegate may delete the carousel in its answer to the click.
  const QPointer<CarouselView> self(this);
  if (delegate) delegate->carouselDidSelectItemAtIndex(this, index);
  if (self && index != currentItemIndex()) scrollToItemAtIndex(index, true);
}
