/*
 * Shows a component's items in a carousel that turns by a timer, with one of two bars at its foot.
 * The component's type decides the bar once, in loadCarouselView, and the other methods then go by
 * which bar pointer is set. Input from the bars scrolls the carousel or opens an item; the
 * carousel's callbacks in turn update the mark, the bar and the exposure report. The mark and the
 * accessible name change as soon as another item becomes current, the bar only when the scrolling
 * has ended.
 */
#include "app/MainCenter/cms_components/carousel_component.h"

#include <QApplication>
#include <QLabel>
#include <QPainter>
#include <QWindow>

#include "app/ComponentCenter/containers/image_additions.h"
#include "app/ComponentCenter/controls/view_additions.h"
#include "app/MainCenter/cms_items/item_view.h"
#include "app/MainCenter/cms_links/native_protocol.h"
#include "app/MainCenter/cms_view_models/exposure_reporter.h"
#include "app/kit/pin_layout.h"

namespace {

// The timer runs on while a turn is skipped, so the next attempt comes one interval later.
constexpr std::chrono::seconds kAutoscrollInterval{4};
constexpr int kLeftmostTurningX = 30;
constexpr int kPageBarHeight = 36;
constexpr int kShadeRise = 36;  // above the bar
constexpr QColor kShade(0, 0, 0, 191);
constexpr QSize kBannerBarSize(400, 60);
constexpr int kMarkSide = 80;
constexpr int kMarkLeft = 50;
constexpr int kMarkGap = 10;  // above the bar
// A picture of another shape is cut to these.
constexpr qreal kNarrowestRatio = 0.5;
// A picture of 1000 by 100 has ratio 10 and is shown at 6; one of 100 by 400 has 0.25 and is shown
// at 0.5.
constexpr qreal kWidestRatio = 6;

// Darkens the picture under the page bar, whose titles would be lost on a bright one.
class BarShade : public QWidget {
 public:
  explicit BarShade(QWidget* parent) : QWidget(parent) {
    // The shade lies over the carousel, whose pictures must still get the clicks.
    setAttribute(Qt::WA_TransparentForMouseEvents);
  }

 protected:
  void paintEvent(QPaintEvent*) override {
    // The gradient ends at 36, but the widget is 72 high. Below its end a gradient keeps its last
    // colour, so the bar's own half is evenly dark.
    QLinearGradient shade(0, 0, 0, kShadeRise);
    shade.setColorAt(0, Qt::transparent);
    shade.setColorAt(1, kShade);
    QPainter(this).fillRect(rect(), shade);
  }
};

// Valid only for a view whose layout is a PinLayout, as the component's is from its constructor
// on.
kit::PinLayout& pinsOf(QWidget* view) { return *static_cast<kit::PinLayout*>(view->layout()); }

}  // namespace

CMSCarouselComponentView::CMSCarouselComponentView(QWidget* parent)
    : CMSComponentView(parent), carouselView(new CarouselView(this)), markImage(new QLabel(this)) {
  carouselView->dataSource = this;
  carouselView->delegate = this;
  // Reached by the Tab key but not by a click: focus left behind by a click would stop the
  // automatic turning.
  carouselView->setFocusPolicy(Qt::TabFocus);
  setCursor(Qt::PointingHandCursor);
  markImage->setAttribute(Qt::WA_TransparentForMouseEvents);
  markImage->setAlignment(Qt::AlignCenter);
  markImage->hide();
  (new kit::PinLayout(this))->pin(carouselView).fill();
  mAutoscrollTimer.callOnTimeout(this, &CMSCarouselComponentView::autoscrollToNext);
}

void CMSCarouselComponentView::loadCarouselView() {
  const bool hasPages = componentVM()->type == CMSComponentTypeTurns1;
  // The bar has to exist before showItems, which fills it and whose sizes depend on its kind.
  hasPages ? layoutBottonPageTabBar() : layoutBottonTabBar();
  const int barHeight = hasPages ? kPageBarHeight : kBannerBarSize.height();
  pinsOf(this)
      .pin(markImage)
      .left(kMarkLeft)
      .bottom(barHeight + kMarkGap)
      .width(kMarkSide)
      .height(kMarkSide);
  showItems(items());
  mAutoscrollTimer.start(kAutoscrollInterval);
}

void CMSCarouselComponentView::layoutBottonPageTabBar() {
  auto* shade = new BarShade(this);
  // Made later than the mark, the shade would otherwise cover it. The carousel, made before both,
  // stays at the bottom.
  shade->stackUnder(markImage);
  pinsOf(this).pin(shade).left().right().bottom().height(kPageBarHeight + kShadeRise);
  carouselPageBottonView = new NUVCarouselPageManagerBottomView(this);
  carouselPageBottonView->delegate = this;
  pinsOf(this).pin(carouselPageBottonView).left().right().bottom().height(kPageBarHeight);
}

void CMSCarouselComponentView::layoutBottonTabBar() {
  carouselBannerBottonView = new CarouselComponentBottomView(this);
  carouselBannerBottonView->delegate = this;
  carouselBannerBottonView->setFixedSize(kBannerBarSize);
  pinsOf(this).pin(carouselBannerBottonView).centerX().bottom();
}

void CMSCarouselComponentView::showItems(const ItemViewModels& shown) {
  for (const ItemViewModel& item : shown) item->type = CMSItemViewModel::kSlide;
  // Loading starts the page bar at its first page again, so the current index is passed on
  // afterwards. Without items, a negative index is harmless: the bars ignore it and no item is
  // found for it.
  fillBottomBar();
  carouselView->reloadData();
  updateNumberIndicateLabelWithIndex(carouselView->currentItemIndex());
  introduce(carouselView->currentItemIndex());
  if (carouselBannerBottonView && !shown.isEmpty()) measureFirstPicture();
}

void CMSCarouselComponentView::fillBottomBar() {
  QStringList titles;
  QList<CarouselComponentBottomView::Banner> banners;
  for (const ItemViewModel& item : items()) {
    titles.append(item->title);
    banners.append({item->title, item->subtitle});
  }
  if (carouselPageBottonView) carouselPageBottonView->loadPageManagerBottomViewlData(titles);
  if (carouselBannerBottonView) carouselBannerBottonView->loadBannerCarouselData(banners);
}

void CMSCarouselComponentView::measureFirstPicture() {
  kit::loadImage(items().first()->imgURL, this, [this](const QImage& picture, auto&) {
    // The null check also prevents a division by zero. At 1200 by 400 the ratio is 3, so a
    // carousel 300 high gets items 900 wide; the reload makes it ask for that size.
    mImageRatio = picture.isNull() ? 0
                                   : std::clamp(qreal(picture.width()) / picture.height(),
                                                kNarrowestRatio, kWidestRatio);
    carouselView->reloadData();
  });
}

QSizeF CMSCarouselComponentView::sizeOfItemsInCarousel(CarouselView*) {
  if (carouselPageBottonView) return size();
  // Until a picture is known, placeholders as wide as the bar stand in.
  return {mImageRatio > 0 ? std::round(height() * mImageRatio) : kBannerBarSize.width(),
          qreal(height())};
}

// Also fits the banner bar to the item, but never wider than the component: an item of 900 in a
// width of 800 gets a bar of 800. The extra pixel returned keeps neighbouring pictures apart.
qreal CMSCarouselComponentView::carouselItemWidth(CarouselView* carousel) {
  const qreal itemWidth = sizeOfItemsInCarousel(carousel).width();
  if (!carouselBannerBottonView) return itemWidth;
  carouselBannerBottonView->setFixedWidth(std::min(int(itemWidth), width()));
  return itemWidth + 1;
}

qreal CMSCarouselComponentView::carouselValueForOption(CarouselView*, CarouselOption option,
                                                       qreal byDefault) {
  // The carousel runs in a ring, so that a step beyond the last item reaches the first.
  return option == CarouselOption::Wrap ? 1 : byDefault;
}

QWidget* CMSCarouselComponentView::carouselViewForItemAtIndex(CarouselView* carousel, int index,
                                                              QWidget* reusingView) {
  const ItemViewModel item = items().value(index);
  if (!item) return nullptr;
  // The cast holds because this method hands the carousel no other kind of view.
  auto* slide = reusingView ? static_cast<PosterView*>(reusingView) : new PosterView(carousel);
  slide->enableImageMagnify = false;
  slide->setPicture(pictureOf(*item), "placeholderWhiteH");
  return slide;
}

QUrl CMSCarouselComponentView::pictureOf(CMSItemViewModel& item) const {
  if (MVOBXImageProcessor::canHandleURL(item.imgURL)) {
    // The height is cut to whole points before it is scaled to the screen's pixels: 300.6 at a
    // factor of 2 asks for 600.
    const qreal pixels =
        maxBackingScaleFactor() * std::trunc(componentVM()->initialMatrix().itemHeight);
    return MVOBXImageResizeConfig::configWithHeight(unsigned(pixels)).resizedURL(item.imgURL);
  }
  // Once for each item, not at every turn.
  if (std::exchange(item.resizeType, CMSItemViewModel::kToMaxHeight) !=
      CMSItemViewModel::kToMaxHeight) {
    qInfo("%s", qUtf8Printable(item.imgURL.toString()));
  }
  return item.resizedImageURL();
}

void CMSCarouselComponentView::carouselCurrentItemIndexDidChange(CarouselView*) {
  introduce(carouselView->currentItemIndex());
}

void CMSCarouselComponentView::introduce(int index) {
  const ItemViewModel item = items().value(index);
  // Set even when there is no item, so that the name of a former one doesn't linger.
  carouselView->setAccessibleName(item ? item->title : QString());
  const QUrl icon = item ? item->markImageURL() : QUrl();
  markImage->setVisible(icon.isValid());
  if (!icon.isValid()) return;
  obx_setResizedImageWithURL(
      markImage, icon, {}, {}, {.completed = [this](auto&, auto&) {
        const QPixmap mark = markImage->pixmap();
        // Pixmaps are measured in device pixels. At a ratio of 2 the room is 160 by 160: a mark
        // 200 wide is scaled down, one 120 wide stays as it is.
        const QSize room = QSize(kMarkSide, kMarkSide) * mark.devicePixelRatio();
        if (mark.size().boundedTo(room) == mark.size()) return;
        markImage->setPixmap(mark.scaled(room, Qt::KeepAspectRatio, Qt::SmoothTransformation));
      }});
}

void CMSCarouselComponentView::autoscrollToNext() {
  // A turn may take the title away that the keyboard has led to.
  const bool isInUse = underMouse() || isAncestorOf(QApplication::focusWidget());
  // The pointer over the component or the focus inside it holds the turning, and so does a
  // movement under way, which a new scroll would interrupt.
  const bool isBusy = isInUse || carouselView->isDragging() || carouselView->isScrolling();
  // To Qt the views of a window that is minimised or on another workspace are visible.
  const bool isSeen =
      view::isVisible(this) && !window()->isMinimized() && window()->windowHandle()->isExposed();
  // The left edge is measured within the window: at 29 the carousel stays, at 30 it turns.
  if (isBusy || !isSeen || mapTo(window(), QPoint()).x() < kLeftmostTurningX) return;
  carouselView->scrollToItemAtIndex(carouselView->currentItemIndex() + 1, true);
}

void CMSCarouselComponentView::carouselDidEndScrollingAnimation(CarouselView*) {
  const int index = carouselView->currentItemIndex();
  updateNumberIndicateLabelWithIndex(index);
  // The item is reported only after it has had time to be seen. With this as the context, the call
  // is dropped if the component is destroyed meanwhile.
  QTimer::singleShot(MVPageExposureReporter::exposureTime, this,
                     [this, index] { reportIfSeen(index); });
}

void CMSCarouselComponentView::updateNumberIndicateLabelWithIndex(int index) {
  if (carouselPageBottonView) carouselPageBottonView->currentIndex(index);
  if (carouselBannerBottonView) carouselBannerBottonView->currentIndex(index);
}

void CMSCarouselComponentView::reportIfSeen(int index) {
  MVPageExposureReporter* reporter = MVPageExposureReporter::sharedInstance();
  const ItemViewModel item = items().value(index);
  // The list may have changed during the delay, so the index may lead nowhere. An item the
  // reporter already holds is not reported twice.
  if (!item || item->spmString.isNull() || reporter->containItemViewModel(*item)) return;
  // A carousel that is partly scrolled out of view doesn't count as seen.
  if (view::visibleRect(carouselView) != carouselView->rect()) return;
  reportExposureOf(*item);
  reporter->addNewReportObjectWithItemViewModels({item});
}

void CMSCarouselComponentView::carouselDidSelectItemAtIndex(CarouselView*, int index) {
  qInfo("CMSCarouselComponentView：%s did select item index: %d", __func__, index);
  // Only the current picture opens; a click on one beside it doesn't follow its link.
  if (index == carouselView->currentItemIndex()) open(index);
}

void CMSCarouselComponentView::selectIndexChange(int index) {
  qInfo("carousel select index change %d", index);
  carouselView->scrollToItemAtIndex(index, true);
}

// A click on a title opens its item even if another picture is current, whereas an arrow or
// hovering only scrolls.
void CMSCarouselComponentView::indexSelect(int index) {
  qInfo("carousel select %d", index);
  open(index);
}

void CMSCarouselComponentView::indexHover(int index) {
  qInfo("carousel hover %d", index);
  carouselView->scrollToItemAtIndex(index, true);
}

void CMSCarouselComponentView::open(int index) {
  const ItemViewModel item = items().value(index);
  if (!item) return;
  // The click is reported before the link is followed.
  reportClickOf(*item);
  CMSNativeProtocol::parseNativeProtocol(*item);
}
