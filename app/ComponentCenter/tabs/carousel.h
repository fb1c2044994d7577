#pragma once

#include <QPointer>
#include <QVariantAnimation>
#include <QWidget>

#include <map>
#include <optional>

#include "sdk/kit/weak.h"

class CarouselView;

enum class CarouselOption {
  Wrap,          // 0 or 1; off by default
  VisibleItems,  // by default as many as the width shows, up to 30
  Spacing,       // from middle to middle, in item widths; 1 by default
};

class CarouselDataSource {
 public:
  virtual int numberOfItemsInCarousel(CarouselView* carousel) = 0;
  // The carousel becomes the view's parent. `reusingView` is one that it shows no more, or null.
  virtual QWidget* carouselViewForItemAtIndex(CarouselView* carousel, int index,
                                              QWidget* reusingView) = 0;

 protected:
  ~CarouselDataSource() = default;
};

class CarouselDelegate {
 public:
  // These three are asked on a reload and after a resize.
  virtual qreal carouselItemWidth(CarouselView* carousel) = 0;
  virtual QSizeF sizeOfItemsInCarousel(CarouselView* carousel) = 0;
  virtual qreal carouselValueForOption(CarouselView*, CarouselOption, qreal byDefault) {
    return byDefault;
  }

  virtual void carouselCurrentItemIndexDidChange(CarouselView*) {}
  virtual void carouselDidEndScrollingAnimation(CarouselView*) {}
  // A click. An item at the side then moves to the middle.
  virtual void carouselDidSelectItemAtIndex(CarouselView*, int /*index*/) {}

 protected:
  ~CarouselDelegate() = default;
};

// Items in a line, the current one in the middle. Only the visible ones have views, and the mouse
// goes to the carousel, not to them.
class CarouselView : public QWidget {
 public:
  explicit CarouselView(QWidget* parent = nullptr);

  // Keeps the current index where it still exists.
  void reloadData();
  // With wrapping any index will do, and the shorter way is taken.
  void scrollToItemAtIndex(int index, bool animated);

  int numberOfItems() const { return mCount; }
  int currentItemIndex() const { return indexAt(mOffset); }
  // Null unless the item is visible.
  QWidget* itemViewAtIndex(int index) const;
  bool isDragging() const { return mDragging; }
  bool isScrolling() const { return mScroll.state() == QAbstractAnimation::Running; }

  kit::Weak<CarouselDataSource> dataSource;
  kit::Weak<CarouselDelegate> delegate;
  bool scrollEnabled = true;  // whether the viewer can drag it

 protected:
  void resizeEvent(QResizeEvent* event) override;
  void mousePressEvent(QMouseEvent* event) override;
  void mouseMoveEvent(QMouseEvent* event) override;
  void mouseReleaseEvent(QMouseEvent* event) override;

 private:
  struct Press {
    qreal x;
    qreal offset;
  };

  void measure();
  void setOffset(qreal offset);
  void scrollToOffset(qreal offset);
  void placeItems();
  QWidget* loadView(int index);
  void retireView(int index);
  void click(qreal x);
  int indexAt(qreal offset) const;
  // From the middle, in items.
  qreal distanceOf(int index) const;

  int mCount = 0;
  bool mWraps = false;
  int mVisibleItems = 0;
  qreal mPitch = 1;  // from one item's middle to the next one's
  QSizeF mItemSize;

  qreal mOffset = 0;  // the position in the middle, in items
  QVariantAnimation mScroll;
  std::optional<Press> mPress;
  bool mDragging = false;

  std::map<int, QPointer<QWidget>> mViews;  // by index
  QList<QPointer<QWidget>> mSpareViews;
};
