/*
 * Draws the two bars under a carousel and passes clicks on them to a delegate, with indexes that
 * count the carousel's items. The first bar cuts the titles into pages and converts between an
 * item's index and its place on a page; the second shows one item's texts beside a row of dots.
 * Load the data first, then call currentIndex, which brings the bar into line with the carousel.
 * Arrows and title clicks change nothing here themselves: the bar follows once the owner calls
 * currentIndex again.
 */
#include "app/MainCenter/cms_components/carousel_bars.h"

#include "app/ComponentCenter/containers/image_views.h"
#include "app/ComponentCenter/controls/buttons.h"
#include "app/ComponentCenter/controls/view_additions.h"
#include "app/MainCenter/cms_components/header_controls.h"
#include "app/MainCenter/cms_items/page_look.h"
#include "app/kit/pin_layout.h"

namespace {

constexpr int kNarrowestTitle = 66;  // four characters
constexpr int kNumberWidth = 90;
constexpr int kArrowInset = 6;
constexpr QColor kShade(0, 0, 0, 128);
constexpr QColor kDimWhite(255, 255, 255, 153);

constexpr int kBannerMargin = 10;
constexpr int kBannerLine = 22;
constexpr int kDotWidth = 15;
constexpr int kMostDots = 20;  // beside the titles

}  // namespace

NUVCarouselPageManagerBottomView::NUVCarouselPageManagerBottomView(QWidget* parent)
    : QWidget(parent),
      tabView(new MVTabView(this)),
      numberContainerView(new BlockMouseEventView(this)),
      numberIndicateLabel(
          look::label(numberContainerView, look::fonts().fontYaheiBold12(), kDimWhite)) {
  layoutUI();
}

void NUVCarouselPageManagerBottomView::layoutUI() {
  tabView->delegate = this;
  tabView->distribution = MVTabView::kEqualWidths;
  tabView->actionType = MVTabView::kClickAndHover;
  // The shade is painted by the tab view itself, so its buttons stay transparent; otherwise they
  // would cover it.
  tabView->setBackgroundColor(kShade);
  tabView->buttonBackgroundColor = tabView->buttonSelectedBackgroundColor = Qt::transparent;
  tabView->buttonTitleNormalColor = kDimWhite;
  tabView->buttonTitleSelectedColor = look::kAccent;
  tabView->normalFont = look::fonts().fontYaheiBold14();
  numberContainerView->setBackgroundColor(kShade);
  numberIndicateLabel->setAlignment(Qt::AlignCenter);

  auto* pins = new kit::PinLayout(this);
  pins->pin(numberContainerView).top().bottom().right().width(kNumberWidth);
  pins->pin(tabView).top().bottom().left().right(kNumberWidth);
  auto* inner = new kit::PinLayout(numberContainerView);
  inner->pin(numberIndicateLabel).left().right().centerY(-1);
  inner
      ->pin(makePictureButton(numberContainerView, "leftArrow", "上一页",
                              [this] { scrollToPrevious(); }))
      .left(kArrowInset)
      .centerY();
  inner
      ->pin(makePictureButton(numberContainerView, "rightArrow", "下一页",
                              [this] { scrollToNext(); }))
      .right(kArrowInset)
      .centerY();
}

void NUVCarouselPageManagerBottomView::resizeEvent(QResizeEvent*) {
  // A bar 400 wide leaves 310 for titles, and 310 / 66 gives 4 of them; from 420 on there are 5.
  // The lower bound of 1 also keeps pageOf from dividing by zero in a very narrow bar.
  const int items = std::clamp((width() - kNumberWidth) / kNarrowestTitle, 1, kMostItemsOfPage);
  if (std::exchange(mItemsOfPage, items) == items) return;
  // Pages have a new length now, so the page count and the buttons are made again before the same
  // item is selected. With item 4 current, going from 5 to 4 titles moves it from page 1 to page
  // 2.
  const int index = mCurrentIndex;
  loadPageManagerBottomViewlData(mDataSource);
  currentIndex(index);
}

void NUVCarouselPageManagerBottomView::loadPageManagerBottomViewlData(const QStringList& titles) {
  mDataSource = titles;
  mCurrentPage = 1;
  // Counts pages by the last item: 11 titles at 5 a page end at index 10, which is on page 3.
  // Without titles there is still one page.
  mPageCount = pageOf(std::max(0, int(titles.size()) - 1));
  tabView->setButtonWithTitleArray(showDataByIndex(0));
}

QStringList NUVCarouselPageManagerBottomView::showDataByIndex(int index) const {
  // Index 7 at 5 a page lies on page 2, so the titles from index 5 on are returned; the last page
  // may have fewer.
  return index < 0 ? QStringList() : mDataSource.mid(firstIndexOf(pageOf(index)), mItemsOfPage);
}

void NUVCarouselPageManagerBottomView::currentIndex(int index) {
  // A negative index means that no item is current, and the bar stays as it is.
  if (index < 0) return;
  mCurrentIndex = index;
  // The buttons get new titles only when the page changes, not at each step within it.
  if (std::exchange(mCurrentPage, pageOf(index)) != pageOf(index))
    tabView->updateButtonWithTitleArray(showDataByIndex(index));
  numberIndicateLabel->setText(QString("%1/%2").arg(mCurrentPage).arg(mPageCount));
  // The tab view counts from the start of the page: item 7 is its button 2.
  tabView->selectAtIndex(index % mItemsOfPage, false);
}

void NUVCarouselPageManagerBottomView::scrollToPrevious() {
  turnTo(mCurrentPage == 1 ? mPageCount : mCurrentPage - 1);
}

// Pages count from 1, so the remainder wraps the last to the first: 3 % 3 + 1 is 1.
void NUVCarouselPageManagerBottomView::scrollToNext() { turnTo(mCurrentPage % mPageCount + 1); }

// Asks for the first item of the page. With a single page the arrows do nothing, as they would
// only lead back to its start.
void NUVCarouselPageManagerBottomView::turnTo(int page) {
  if (mPageCount > 1 && delegate) delegate->selectIndexChange(firstIndexOf(page));
}

void NUVCarouselPageManagerBottomView::tabViewDidClickButtonAtIndex(MVTabView*, int index,
                                                                    CMSChannelButton*) {
  // The button's place becomes an item's index: button 2 on page 2 is item 7 at 5 a page.
  if (delegate) delegate->indexSelect(firstIndexOf(mCurrentPage) + index);
}

void NUVCarouselPageManagerBottomView::tabViewDidHoverAtIndex(MVTabView*, int index,
                                                              CMSChannelButton*) {
  if (delegate) delegate->indexHover(firstIndexOf(mCurrentPage) + index);
}

CarouselComponentBottomView::CarouselComponentBottomView(QWidget* parent)
    : QWidget(parent),
      gradientBacking(new NUVImageMaskView(this)),
      titleTextField(look::label(this, mv_systemFontOfSize(16), look::kOnPicture)),
      subtitleTextField(look::label(this, mv_systemFontOfSize(14), look::kOnPicture)),
      contentView(new QWidget(this)) {
  // The backing was created first and so lies beneath the texts and dots. It is stretched to the
  // bar, whatever its own shape.
  gradientBacking->contentGravity = ContentGravity::Resize;
  gradientBacking->setImage(kit::image("gradien_backing"));
  auto* pins = new kit::PinLayout(this);
  pins->pin(gradientBacking).fill();
  pins->pin(contentView).top().bottom().right(kBannerMargin);
  pins->pin(titleTextField)
      .top(kBannerMargin)
      .left(kBannerMargin)
      .height(kBannerLine)
      .to(kit::Edge::Right, contentView, kit::Edge::Left);
  pins->pin(subtitleTextField)
      .below(titleTextField)
      .left(kBannerMargin)
      .height(kBannerLine)
      .to(kit::Edge::Right, contentView, kit::Edge::Left);
}

void CarouselComponentBottomView::loadBannerCarouselData(const QList<Banner>& banners) {
  setHidden(banners.isEmpty());
  mTitleArray = banners;
  // Each dot holds its index, so all are made anew for a new list. The old layout must go too,
  // since a widget takes no second one.
  qDeleteAll(view::subviews(contentView));
  delete contentView->layout();
  // 25 banners get 20 dots in a width of 300. The texts end where the dots begin, so this limit
  // keeps room for them.
  const int dots = std::min(int(banners.size()), kMostDots);
  contentView->setFixedWidth(kDotWidth * dots);
  auto* pins = new kit::PinLayout(contentView);
  for (int index = 0; index < dots; ++index) {
    QAbstractButton* dot = makePictureButton(contentView, "posterPointGray", banners[index].title,
                                             [this, index] { bannerSelect(index); });
    pins->pin(dot).left(kDotWidth * index).centerY();
  }
}

void CarouselComponentBottomView::currentIndex(int index) {
  if (index < 0) return;
  // From index 20 on no dot matches and all turn gray, while the texts still follow the item.
  lightDot(index);
  if (index >= mTitleArray.size()) return;
  titleTextField->setText(mTitleArray[index].title);
  subtitleTextField->setText(mTitleArray[index].subtitle);
}

void CarouselComponentBottomView::bannerSelect(int index) {
  // Lights the dot at once, without waiting for the carousel to arrive and call currentIndex.
  lightDot(index);
  if (delegate) delegate->indexBannerSelect(index);
}

void CarouselComponentBottomView::lightDot(int index) {
  int place = 0;
  // Counts on the dots being the only children of contentView and coming in the order in which
  // they were made.
  for (QWidget* dot : view::subviews(contentView)) {
    static_cast<FlatButton*>(dot)->setImage(
        kit::image(place++ == index ? "posterPointBlue" : "posterPointGray"));
  }
}
