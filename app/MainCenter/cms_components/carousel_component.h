#pragma once

#include <QTimer>

#include "app/ComponentCenter/tabs/carousel.h"
#include "app/MainCenter/cms_components/carousel_bars.h"
#include "app/MainCenter/cms_components/component_view.h"

class QLabel;

// The large pictures that turn by themselves: one at a time over a bar of titles, or several side
// by side in their own shape.
class CMSCarouselComponentView : public CMSComponentView,
                                 public CarouselDataSource,
                                 public CarouselDelegate,
                                 public NUVCarouselPageManagerBottomViewDelegate,
                                 public CarouselComponentBottomViewDelegate {
 public:
  explicit CMSCarouselComponentView(QWidget* parent);

  int numberOfItemsInCarousel(CarouselView*) override { return int(items().size()); }
  QWidget* carouselViewForItemAtIndex(CarouselView*, int index, QWidget* reusingView) override;
  qreal carouselItemWidth(CarouselView*) override;
  QSizeF sizeOfItemsInCarousel(CarouselView*) override;
  qreal carouselValueForOption(CarouselView*, CarouselOption option, qreal byDefault) override;
  void carouselCurrentItemIndexDidChange(CarouselView*) override;
  void carouselDidEndScrollingAnimation(CarouselView*) override;
  void carouselDidSelectItemAtIndex(CarouselView*, int index) override;

  void selectIndexChange(int index) override;
  void indexSelect(int index) override;
  void indexHover(int index) override;
  void indexBannerSelect(int index) override { carouselView->scrollToItemAtIndex(index, true); }

  CarouselView* const carouselView;
  // One of these two is null.
  NUVCarouselPageManagerBottomView* carouselPageBottonView = nullptr;
  CarouselComponentBottomView* carouselBannerBottonView = nullptr;
  QLabel* const markImage;

 private:
  void loadSubviews() override { loadCarouselView(); }
  void showItems(const ItemViewModels& shown) override;
  void loadCarouselView();
  void layoutBottonPageTabBar();
  void layoutBottonTabBar();
  void fillBottomBar();
  void measureFirstPicture();
  QUrl pictureOf(CMSItemViewModel& item) const;
  // With its mark, and with its title for a screen reader.
  void introduce(int index);
  void updateNumberIndicateLabelWithIndex(int index);
  void autoscrollToNext();
  void reportIfSeen(int index);
  void open(int index);
  const ItemViewModels& items() const { return componentVM()->showingItemViewModels(); }

  QTimer mAutoscrollTimer;
  qreal mImageRatio = 0;  // of the first picture, width by height; 0 until it is known
};
