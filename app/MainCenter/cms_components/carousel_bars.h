#pragma once

#include "app/ComponentCenter/tabs/tab_views.h"

class MVTextField;
class NUVImageMaskView;

// The bars at the foot of the two kinds of carousel. Indexes count the carousel's items.

class NUVCarouselPageManagerBottomViewDelegate {
 public:
  virtual void selectIndexChange(int index) = 0;  // by an arrow
  virtual void indexSelect(int index) = 0;
  virtual void indexHover(int index) = 0;

 protected:
  ~NUVCarouselPageManagerBottomViewDelegate() = default;
};

// The titles of five items at a time, or of fewer in a narrow bar, and two arrows around the number
// of that page.
class NUVCarouselPageManagerBottomView : public QWidget, public MVTabViewDelegate {
 public:
  explicit NUVCarouselPageManagerBottomView(QWidget* parent);

  void loadPageManagerBottomViewlData(const QStringList& titles);
  // The titles of the page that holds the index.
  QStringList showDataByIndex(int index) const;
  void currentIndex(int index);
  void scrollToPrevious();
  void scrollToNext();

  void tabViewDidClickButtonAtIndex(MVTabView*, int index, CMSChannelButton*) override;
  void tabViewDidHoverAtIndex(MVTabView*, int index, CMSChannelButton*) override;

  kit::Weak<NUVCarouselPageManagerBottomViewDelegate> delegate;
  MVTabView* const tabView;
  BlockMouseEventView* const numberContainerView;
  MVTextField* const numberIndicateLabel;

 protected:
  void resizeEvent(QResizeEvent*) override;

 private:
  static constexpr int kMostItemsOfPage = 5;

  void layoutUI();
  void turnTo(int page);
  int pageOf(int index) const { return index / mItemsOfPage + 1; }
  int firstIndexOf(int page) const { return (page - 1) * mItemsOfPage; }

  QStringList mDataSource;
  int mItemsOfPage = kMostItemsOfPage;
  int mCurrentIndex = 0;
  int mCurrentPage = 1;
  int mPageCount = 1;
};

class CarouselComponentBottomViewDelegate {
 public:
  virtual void indexBannerSelect(int index) = 0;

 protected:
  ~CarouselComponentBottomViewDelegate() = default;
};

// The current item's texts, and a dot for each item.
class CarouselComponentBottomView : public QWidget {
 public:
  struct Banner {
    QString title;
    QString subtitle;
  };

  explicit CarouselComponentBottomView(QWidget* parent);

  // Without banners the bar is hidden.
  void loadBannerCarouselData(const QList<Banner>& banners);
  void currentIndex(int index);

  kit::Weak<CarouselComponentBottomViewDelegate> delegate;
  NUVImageMaskView* const gradientBacking;
  MVTextField* const titleTextField;
  MVTextField* const subtitleTextField;
  QWidget* const contentView;  // holds the dots

 private:
  void bannerSelect(int index);
  void lightDot(int index);

  QList<Banner> mTitleArray;
};
